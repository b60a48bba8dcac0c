/**
 * The scripts of this folder run inside pages. Each is one function that uses nothing but its arguments and
 * the page's globals, so that its own text can be sent there.
 */

// biome-ignore lint/suspicious/noExplicitAny: any function whose text is wanted
type PageFunction = (...args: any[]) => unknown;

/** The text of a call: plain data goes over as JSON, functions as their own text. */
export function callText(run: PageFunction, ...args: unknown[]): string {
  const given = args.map((arg) => (typeof arg === "function" ? `(${arg})` : JSON.stringify(arg)));
  // Bundlers that keep function names call this helper of theirs in the text.
  return `{ const __name = (f) => f; (${run})(${given.join(", ")}); }`;
}

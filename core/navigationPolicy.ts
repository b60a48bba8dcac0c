/** Where the window's page and its frames may go, and which links leave for the system browser. */
import { settings } from "./settings.ts";

const SIGN_IN_PATH = /^\/(?:v1\/oauth\/[a-z]+|(?:login|register|auth\/local|oauth\/callback)(?:\/|$))/;

function withoutFragment(address: URL): string {
  const copy = new URL(address);
  copy.hash = "";
  return copy.href;
}

/**
 * The entry page itself with any fragment, or any page of a development server. The scheme counts beside the
 * origin: a `blob:` page has its maker's origin, and two opaque origins both read "null".
 */
export function isTopLevelNavigationAllowed(rendererEntry: string, url: string): boolean {
  if (!URL.canParse(rendererEntry) || !URL.canParse(url)) return false;
  const entry = new URL(rendererEntry);
  const target = new URL(url);
  if (entry.protocol !== target.protocol) return false;
  if (entry.protocol === "file:") return !target.host && withoutFragment(entry) === withoutFragment(target);
  return entry.origin !== "null" && entry.origin === target.origin;
}

/** The address to open in the system browser when a framed page leads to a sign-in page of ours, else null. */
export function signInUrlForBrowser(url: string, extraHosts: readonly string[] = []): string | null {
  if (!URL.canParse(url)) return null;
  const target = new URL(url);
  const ours = [...settings.signInHosts, ...extraHosts].includes(target.hostname);
  const plain = target.protocol === "https:" && !target.username && !target.password;
  return ours && plain && SIGN_IN_PATH.test(target.pathname) ? target.href : null;
}

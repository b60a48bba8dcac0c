/** The web pages that a searching model drew on. Its answer refers to them by number. */
import { asRecord, capList, cutText } from "#common/normalise.ts";

export interface WebSource {
  readonly url: string;
  readonly title: string;
}

/** From a whole reply or one event of a stream: `search_results` has titles, the older `citations` only links. */
export function readSources(reply: unknown): WebSource[] {
  const { search_results, citations } = asRecord(reply);
  const results = capList(search_results, 50, (result) => {
    const { url, title } = asRecord(result);
    return { url: cutText(url, 2_000), title: cutText(title, 200) };
  });
  const cited = capList(citations, 50, (url) => (typeof url === "string" ? url : undefined));
  if (cited.length === 0) return results;
  return cited.map((url) => ({ url, title: results.find((result) => result.url === url)?.title ?? "" }));
}

/** What to append to the answer: a numbered list, in the order of its "[1]", "[2]". */
export function formatSourceList(sources: readonly WebSource[]): string {
  if (sources.length === 0) return "";
  const lines = sources.map(({ url, title }, at) => `${at + 1}. ${title ? `${title}: ` : ""}${url}`);
  return `\n\nSources:\n\n${lines.map((line) => line.replace(/\s+/g, " ")).join("\n")}`;
}

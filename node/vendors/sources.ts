/** The web pages that a searching model drew on, from the replies of all vendors. */
import { asRecord, cutText, isRecord } from "#common/normalise.ts";

export interface WebSource {
  readonly url: string;
  readonly title: string;
}

const MAX_SOURCES = 50;
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/** Each page once, in the order of its first mention, with the title that came with any of them. */
export function dedupeSources(sources: readonly WebSource[]): WebSource[] {
  const titles = new Map<string, string>();
  for (const { url, title } of sources) titles.set(url, titles.get(url) || title);
  return Array.from(titles, ([url, title]) => ({ url, title })).slice(0, MAX_SOURCES);
}

/** Of OpenAI's forms, the router's too: in a message, or in one piece of a stream. */
const annotationsIn = (holder: unknown) =>
  records(asRecord(holder).annotations).map((annotation) => annotation.url_citation ?? annotation);

/** From a whole reply or one event of a stream. */
export function readSources(replyOrEvent: unknown): WebSource[] {
  const event = asRecord(replyOrEvent);
  const reply = asRecord(event.response ?? event);
  const [choice, candidate] = [records(reply.choices)[0], records(reply.candidates)[0]];
  const output = records(reply.output);
  const found: unknown[] = [
    // Perplexity: its answer refers to them by number.
    ...output.flatMap(({ type, results }) => (type === "search_results" ? records(results) : [])),
    ...records(reply.search_results),
    ...output.flatMap(({ content }) => records(content).flatMap(annotationsIn)),
    event.annotation,
    ...[choice, choice?.message, choice?.delta].flatMap(annotationsIn),
    // Anthropic
    ...records(reply.content).flatMap(({ citations }) => records(citations)),
    asRecord(event.delta).citation,
    // Google
    ...records(asRecord(candidate?.groundingMetadata).groundingChunks).map(({ web }) => web),
  ];
  const sources = found.map((source) => {
    const { url, uri, title } = asRecord(source);
    return { url: cutText(url ?? uri, 2_000), title: cutText(title, 200) };
  });
  return dedupeSources(sources.filter(({ url }) => /^https?:/.test(url)));
}

/** Whether the model begins a search with this event of a stream. Claude mostly says so first: "I'll look for that." */
export function beginsSearch(event: unknown): boolean {
  const { type, content_block, item } = asRecord(event);
  return (
    (type === "content_block_start" && asRecord(content_block).type === "server_tool_use") ||
    (type === "response.output_item.added" && asRecord(item).type === "web_search_call")
  );
}

/** What to append to the answer: a numbered list, in the order of its "[1]", "[2]". */
export function formatSourceList(sources: readonly WebSource[]): string {
  if (sources.length === 0) return "";
  const lines = sources.map(({ url, title }, at) => `${at + 1}. ${title ? `${title}: ` : ""}${url}`);
  return `\n\nSources:\n\n${lines.map((line) => line.replace(/\s+/g, " ")).join("\n")}`;
}

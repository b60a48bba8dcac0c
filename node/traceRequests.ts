/** A `fetch` that asks before a request leaves this computer and hands it to the trace ledger, for core and daemon. */

import { asRecord, parseJson } from "#common/normalise.ts";
import { isLoopbackHost } from "./privateAddress.ts";
import { readBody } from "./vendors/longBody.ts";
import type { Fetch } from "./wayOut.ts";

export type Plane = "private" | "cloud";

export interface TraceLedgerEntry {
  readonly id: string;
  readonly timestamp: string;
  readonly destination: string;
  readonly plane: Plane;
  readonly summary: string;
  readonly preview?: string;
  readonly status?: number | "failed";
}

export interface TraceLedger {
  record(request: Pick<TraceLedgerEntry, "destination" | "plane" | "summary" | "preview">): TraceLedgerEntry;
  complete(id: string, status: number | "failed"): void;
  /** Newest first. */
  list(options?: { limit?: number }): TraceLedgerEntry[];
}

const PREVIEW_MAX = 240;

export interface TraceOptions {
  readonly classify?: (url: URL) => Plane;
}

/** Undefined for what never leaves this computer. */
export function destinationOf(address: string): URL | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && !isLoopbackHost(url.hostname) ? url : undefined;
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  const { text, content, parts } = asRecord(value);
  if (typeof text === "string") return [text];
  return content !== undefined || parts !== undefined ? textsIn(content ?? parts) : [];
}

/** Private mode's prompt is one text, in which the question stands after instructions and excerpts. */
const [QUESTION_BEGIN, QUESTION_END] = ["<user-question>", "</user-question>"];
/** What a chat's question alone is told stands before it. */
const TOLD = /^<(context(?:-[a-p]{8})?)>\n[\s\S]*?\n<\/\1>\s*/;
function splitPrompt(prompt: string): { question: string; around: string } {
  const [begin, end] = [prompt.indexOf(QUESTION_BEGIN), prompt.lastIndexOf(QUESTION_END)];
  if (begin < 0 || end < begin) {
    const [told = ""] = TOLD.exec(prompt) ?? [];
    return { question: prompt.slice(told.length), around: told };
  }
  return {
    question: prompt.slice(begin + QUESTION_BEGIN.length, end),
    around: prompt.slice(0, begin) + prompt.slice(end + QUESTION_END.length),
  };
}

/** The beginning of the last thing that a request asks a model. */
function previewOf({ messages, contents, input, prompt }: Record<string, unknown>): string | undefined {
  const last = textsIn(messages ?? contents ?? input ?? prompt).at(-1) ?? "";
  const asked = splitPrompt(last).question.replace(/\s+/g, " ").trim();
  if (!asked) return undefined;
  return asked.length > PREVIEW_MAX ? `${asked.slice(0, PREVIEW_MAX)}…` : asked;
}
export const previewPrompt = (body: string) => previewOf(asRecord(parseJson(body)));

/** The preview, and how much goes along with it: instructions, context and earlier messages. */
function describeBody(body: string): string | undefined {
  // Once: with pictures in it, a body weighs up to 40 MB.
  const request = asRecord(parseJson(body));
  const preview = previewOf(request);
  const { system, systemInstruction, instructions, messages, contents, input } = request;
  const texts = textsIn(messages ?? contents ?? input);
  const before = [...textsIn(system ?? systemInstruction ?? instructions), ...texts.slice(0, -1)];
  const more = before.join("").length + splitPrompt(texts.at(-1) ?? "").around.trim().length;
  return preview && more > 0
    ? `${preview} [and ${more.toLocaleString("en-US")} characters of instructions, context and earlier messages]`
    : preview;
}

export const recordOf = (url: URL, method: string, { classify = () => "cloud" }: TraceOptions) => ({
  destination: url.host,
  plane: classify(url),
  summary: `${method.toUpperCase()} ${url.pathname}`,
});

export function createTracedFetch({
  fetchImpl,
  ledger,
  admit,
  ...options
}: TraceOptions & {
  fetchImpl: Fetch;
  ledger: Pick<TraceLedger, "record" | "complete">;
  /** Throws to keep a request from leaving. */
  admit?: () => void | Promise<void>;
}): Fetch {
  return async (input, init) => {
    const request = typeof input === "object" && "url" in input ? input : undefined;
    const url = destinationOf(request?.url ?? String(input));
    if (!url) return fetchImpl(input, init);
    await admit?.();
    const body = readBody(init?.body);
    const preview = body && describeBody(body);
    const { id } = ledger.record({
      ...recordOf(url, init?.method ?? request?.method ?? "GET", options),
      ...(preview && { preview }),
    });
    try {
      const response = await fetchImpl(input, init);
      ledger.complete(id, response.status);
      return response;
    } catch (failure) {
      ledger.complete(id, "failed");
      throw failure;
    }
  };
}

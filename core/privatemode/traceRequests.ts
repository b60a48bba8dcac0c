/** Hands every request of the core process and of the window to the trace ledger before it is sent. */
import { asRecord, parseJson } from "../../common/normalise.ts";
import { isLoopbackHost } from "../shared/privateAddress.ts";
import type { Session } from "../shell/types.ts";
import type { Plane, TraceLedger } from "./traceLedger.ts";

const WINDOW_SCHEMES = ["http:", "https:", "ws:", "wss:"];
const PREVIEW_MAX = 240;

export interface TraceOptions {
  readonly classify?: (url: URL) => Plane;
}

/** Undefined for what never leaves this computer. */
function destinationOf(address: string): URL | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && !isLoopbackHost(url.hostname) ? url : undefined;
}

/**
 * Collects the texts in the order in which they stand, so that the last one is the latest: parts
 * with "a" and "b" give ["a", "b"]. A string under text ends the descent, and content goes before
 * parts.
 */
function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  const { text, content, parts } = asRecord(value);
  if (typeof text === "string") return [text];
  return content !== undefined || parts !== undefined ? textsIn(content ?? parts) : [];
}

/** The beginning of the last thing that the body of a request asks a model. */
export function previewPrompt(body: string): string | undefined {
  const { messages, contents, prompt } = asRecord(parseJson(body));
  const last = textsIn(messages ?? contents ?? prompt)
    .at(-1)
    ?.replace(/\s+/g, " ")
    .trim();
  // A last text of nothing but whitespace gives no preview; no earlier text is taken in its place.
  if (!last) return undefined;
  return last.length > PREVIEW_MAX ? `${last.slice(0, PREVIEW_MAX)}…` : last;
}

/**
 * The host keeps a port that is not the scheme's default, and pathname leaves out the query, where
 * keys may stand.
 */
const recordOf = (url: URL, method: string, { classify = () => "cloud" }: TraceOptions) => ({
  destination: url.host,
  plane: classify(url),
  summary: `${method.toUpperCase()} ${url.pathname}`,
});

export function createTracedFetch({
  fetchImpl,
  ledger,
  ...options
}: TraceOptions & {
  fetchImpl: typeof fetch;
  ledger: Pick<TraceLedger, "record" | "complete">;
}): typeof fetch {
  return async (input, init) => {
    // A URL object has href but no url, so it is not taken for a Request here; it goes through
    // String, as a plain address does.
    const request = typeof input === "object" && "url" in input ? input : undefined;
    const url = destinationOf(request?.url ?? String(input));
    if (!url) return fetchImpl(input, init);
    // Only a body given as a string is read. Reading a stream or a Request's body would use it up
    // before it is sent.
    const preview = typeof init?.body === "string" ? previewPrompt(init.body) : undefined;
    const { id } = ledger.record({
      ...recordOf(url, init?.method ?? request?.method ?? "GET", options),
      ...(preview && { preview }),
    });
    // The entry is there before fetchImpl runs, so a request that fails still shows, as "failed",
    // and the caller gets the same error.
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

/** Answers a function that puts the process's own fetch back. */
export function installLedgerOnGlobalFetch(ledger: TraceLedger, options: TraceOptions = {}): () => void {
  // Taken before the global is replaced: looked up at call time, it would be the traced fetch
  // calling itself.
  const fetchImpl = globalThis.fetch;
  globalThis.fetch = createTracedFetch({ fetchImpl, ledger, ...options });
  return () => {
    globalThis.fetch = fetchImpl;
  };
}

export function attachRendererRequestLedger(
  requests: Pick<Session, "onBeforeRequest">,
  ledger: TraceLedger,
  options: TraceOptions = {},
): void {
  requests.onBeforeRequest(({ url: address, method }) => {
    const url = destinationOf(address);
    // Nothing here completes these entries, so they are left without a status.
    if (url && WINDOW_SCHEMES.includes(url.protocol)) ledger.record(recordOf(url, method || "GET", options));
    return true;
  });
}

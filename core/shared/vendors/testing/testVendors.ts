/** For tests: one local server that answers, refuses and streams in each vendor protocol. */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createTlsServer } from "node:https";
import type { AddressInfo } from "node:net";
import { asRecord } from "../../../../common/normalise.ts";
import { VENDOR_IDS, type VendorId } from "../vendors.ts";

export const TEST_KEY = "key-of-the-test-user";

/**
 * The common form into which each protocol's body is read, so a test can compare questions without
 * knowing how they were sent.
 */
export interface ReceivedQuestion {
  readonly protocol: "openai" | "anthropic" | "google" | "cohere" | "azure";
  readonly model: string;
  readonly system: string;
  readonly turns: readonly { role: string; content: string }[];
}

/**
 * A string is sent as a whole reply or a stream, whichever was asked for. An object is sent as
 * JSON with its status, and with `{}` where it has no body.
 */
type Answer = string | { status: number; body?: unknown };

type Json = Record<string, unknown>;
/**
 * The server's side of a protocol: where the key stands, how a body is read, and how a reply looks
 * whole and in events. When `read` gives undefined, the question is refused with status 400.
 */
interface Manner {
  readonly key: (request: IncomingMessage) => unknown;
  readonly read: (body: Json, url: URL) => Omit<ReceivedQuestion, "protocol"> | undefined;
  readonly whole: (text: string, model: string) => Json;
  readonly events: (pieces: readonly string[], model: string) => Json[];
}

const bearer = (request: IncomingMessage) => request.headers.authorization?.replace(/^Bearer /, "");
/**
 * What is no array counts as an empty list, so a missing field doesn't throw.
 */
const list = (value: unknown) => (Array.isArray(value) ? value.map(asRecord) : []);
const turnsOf = (messages: unknown) =>
  list(messages).map(({ role, content }) => ({ role: String(role), content: String(content) }));

const openai: Manner = {
  key: bearer,
  read(body) {
    const turns = turnsOf(body.messages);
    // Only a system message in first place is taken out of the turns; one further down stays among
    // them.
    const system = turns[0]?.role === "system" ? (turns.shift()?.content ?? "") : "";
    return { model: String(body.model ?? ""), system, turns };
  },
  // The token counts are fixed, whatever the text, so a test can expect exact numbers: 1,000 in
  // and 100 out.
  whole: (text, model) => ({
    model,
    choices: [{ index: 0, message: { role: "assistant", content: text }, finish_reason: "stop" }],
    usage: { prompt_tokens: 1_000, completion_tokens: 100, total_tokens: 1_100 },
  }),
  // The counts come in a last event with empty `choices`, whether or not the question asked for
  // them. A reader must cope with an event that has no first choice.
  events: (pieces, model) => [
    ...pieces.map((content) => ({ model, choices: [{ index: 0, delta: { content } }] })),
    { model, choices: [], usage: { prompt_tokens: 1_000, completion_tokens: 100, total_tokens: 1_100 } },
  ],
};

const MANNERS: Record<ReceivedQuestion["protocol"], Manner> = {
  openai,
  azure: { ...openai, key: (request) => request.headers["api-key"] },
  anthropic: {
    // Without the version header this gives undefined, which can't equal the key, so the question
    // is refused with 401. A bearer token is accepted where `x-api-key` is absent.
    key: (request) =>
      request.headers["anthropic-version"] && (request.headers["x-api-key"] ?? bearer(request)),
    read(body) {
      const turns = turnsOf(body.messages);
      // Even positions must be the user's and odd ones the assistant's, so a conversation that the
      // assistant opens is refused, as are two turns of one side in a row.
      const alternate = turns.every(({ role }, at) => role === (at % 2 === 0 ? "user" : "assistant"));
      if (!alternate || typeof body.max_tokens !== "number") return undefined;
      return { model: String(body.model), system: String(body.system ?? ""), turns };
    },
    // The thinking part comes first: a reader that joins all parts, or takes the first, would not
    // get the given text.
    whole: (text, model) => ({
      type: "message",
      model,
      content: [
        { type: "thinking", thinking: "…" },
        { type: "text", text },
      ],
      usage: { input_tokens: 1_000, output_tokens: 100 },
    }),
    // The input count comes only in the first event and the final output count only near the end.
    // The 1 at the start is replaced by 100, not added to it.
    events: (pieces, model) => [
      { type: "message_start", message: { model, usage: { input_tokens: 1_000, output_tokens: 1 } } },
      ...pieces.map((text) => ({ type: "content_block_delta", delta: { type: "text_delta", text } })),
      { type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: 100 } },
      { type: "message_stop" },
    ],
  },
  google: {
    key: (request) => request.headers["x-goog-api-key"],
    read(body, url) {
      const textOf = (parts: unknown) =>
        list(parts)
          .map(({ text }) => text)
          .join("");
      // The model stands in the path: `/v1beta/models/m-1:generateContent` gives "m-1". Roles are
      // turned back, "model" into "assistant", to match the other protocols.
      return {
        model: decodeURIComponent(url.pathname.split("/").at(-1)?.split(":")[0] ?? ""),
        system: textOf(asRecord(body.systemInstruction).parts),
        turns: list(body.contents).map(({ role, parts }) => ({
          role: role === "model" ? "assistant" : String(role),
          content: textOf(parts),
        })),
      };
    },
    whole: (text, model) => ({
      modelVersion: model,
      candidates: [{ content: { role: "model", parts: [{ text: "…", thought: true }, { text }] } }],
      usageMetadata: { promptTokenCount: 1_000, candidatesTokenCount: 100, totalTokenCount: 1_100 },
    }),
    // Each event repeats the same full counts, so a reader must keep one of them: adding up three
    // events would give 3,000 instead of 1,000.
    events: (pieces, model) =>
      pieces.map((text) => ({
        modelVersion: model,
        candidates: [{ content: { role: "model", parts: [{ text }] } }],
        usageMetadata: { promptTokenCount: 1_000, candidatesTokenCount: 100, totalTokenCount: 1_100 },
      })),
  },
  cohere: {
    key: bearer,
    read: openai.read,
    whole: (text) => ({
      message: { role: "assistant", content: [{ type: "text", text }] },
      usage: { billed_units: { input_tokens: 1_000, output_tokens: 100 } },
    }),
    // The counts stand under `delta` here, but at the top level in a whole reply.
    events: (pieces) => [
      ...pieces.map((text) => ({ type: "content-delta", delta: { message: { content: { text } } } })),
      {
        type: "message-end",
        delta: { usage: { billed_units: { input_tokens: 1_000, output_tokens: 100 } } },
      },
    ],
  },
};

function protocolOf({ pathname, searchParams }: URL): ReceivedQuestion["protocol"] | undefined {
  if (pathname === "/v1/messages") return "anthropic";
  if (pathname === "/v2/chat") return "cohere";
  if (/^\/v1beta\/models\/[^/]+:(streamG|g)enerateContent$/.test(pathname)) return "google";
  // Asked before the general ending below, because such an address may end in `/chat/completions`
  // too. Without `api-version` it is refused instead of passing for `openai`.
  if (pathname.startsWith("/openai/deployments/"))
    return searchParams.has("api-version") ? "azure" : undefined;
  return pathname.endsWith("/chat/completions") ? "openai" : undefined;
}

/**
 * `answer` decides what each question gets; what was asked stands in `questions`. With a certificate for
 * 127.0.0.1 the server speaks https.
 */
export async function startTestVendors(
  answer: (question: ReceivedQuestion) => Answer | Promise<Answer>,
  certificate?: { key: string; cert: string },
) {
  const questions: ReceivedQuestion[] = [];

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The request holds only path and query; the base is there just so that they can be parsed.
    const url = new URL(request.url ?? "", "http://localhost");
    const json = (status: number, body: unknown) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    const protocol = protocolOf(url);
    // The refusals come in a fixed order: unknown address 404, wrong key 401, unreadable question
    // 400. None of these reaches `answer` or `questions`.
    if (!protocol) return void json(404, { error: { message: "no such address" } });
    const manner = MANNERS[protocol];
    if (manner.key(request) !== TEST_KEY) return void json(401, { error: { message: "bad key" } });
    const body = asRecord(JSON.parse(Buffer.concat(pieces).toString()));
    const read = manner.read(body, url);
    if (!read) return void json(400, { error: { message: "roles must alternate" } });
    const question = { protocol, ...read };
    // Noted before the answer is known, so questions that get an error status are in the list as
    // well.
    questions.push(question);
    const given = await answer(question);
    if (typeof given !== "string") return void json(given.status, given.body ?? {});
    // A stream is asked for by `stream` in the body or by an `alt` parameter in the address, since
    // Google's body doesn't say it.
    if (!body.stream && !url.searchParams.has("alt")) return void json(200, manner.whole(given, read.model));
    response.writeHead(200, { "content-type": "text/event-stream" });
    // Splits after each blank and keeps it: "one two three" becomes "one ", "two " and "three",
    // which join to the same text again. Lines end in CRLF here but in a bare LF at the closing
    // mark below, so a reader has to accept both.
    for (const event of manner.events(given.split(/(?<= )/), read.model))
      response.write(`event: any\r\ndata: ${JSON.stringify(event)}\r\n\r\n`);
    response.end(protocol === "openai" ? "data: [DONE]\n\n" : "");
  }

  const listener = (request: IncomingMessage, response: ServerResponse) => {
    // A body that is no JSON, or an `answer` that throws, ends in a broken connection instead of
    // an unhandled rejection.
    serve(request, response).catch(() => response.destroy());
  };
  const server = certificate ? createTlsServer(certificate, listener) : createServer(listener);
  // Port 0 lets the system choose a free one, so the address can be read only after the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const origin = `${certificate ? "https" : "http"}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    questions,
    origins: Object.fromEntries(VENDOR_IDS.map((id) => [id, origin])) as Record<VendorId, string>,
    stop: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        // `close` only stops new connections and waits for the open ones; ending those here keeps
        // `stop` from hanging on one that is kept alive.
        server.closeAllConnections();
      }),
  };
}

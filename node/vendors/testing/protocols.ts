/** For tests: the vendor's side of each protocol. How a request is read, and how a reply and a stream are written. */
import type { IncomingHttpHeaders } from "node:http";
import { asRecord } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import type { VendorProtocol } from "../vendors.ts";

/** Every key that begins with this one is accepted, so that a test can tell whose key was used. */
export const TEST_KEY = "key-of-the-test-user";

type Json = Record<string, unknown>;

/**
 * One form for what the protocols send differently: as a data URL, or as bare base64 with the type
 * beside it or not given at all.
 */
export interface ReceivedFile {
  readonly mediaType: string;
  readonly base64: string;
}

/**
 * What a request says, whatever its protocol. Each `read` below moves the system text out of its
 * own place and names the model's turns "assistant" where the protocol has another word.
 */
export interface ReadRequest {
  readonly model: string;
  readonly system: string;
  readonly turns: readonly { role: string; content: string }[];
  /** The pictures and PDFs of all turns. */
  readonly files: readonly ReceivedFile[];
}

/**
 * A tool call is no reason of its own here: `call` in the reply stands for it, and most protocols
 * then let it replace the stop reason.
 */
export type StopReason = "complete" | "length" | "filtered";

/** Its arguments are JSON, which a stream sends in these pieces. */
export interface CalledTool {
  readonly id: string;
  readonly name: string;
  /**
   * One piece need not be valid JSON, but all of them joined must be, since several writers below
   * parse the joined text and would throw.
   */
  readonly input: readonly string[];
}

export interface Reply {
  /** Comes after the text. */
  readonly call?: CalledTool | undefined;
  readonly model: string;
  readonly stop: StopReason;
  readonly inputTokens: number;
  readonly outputTokens: number;
}

/**
 * A stream's events are made to go out as opening, text, call, closing. The optional methods are
 * left out where a protocol has no such events. The reply is passed to each method because counts,
 * model and stop reason stand in different events from protocol to protocol.
 */
interface Protocol {
  readKey(headers: IncomingHttpHeaders): unknown;
  read(body: Json, url: URL): ReadRequest;
  whole(text: string, reply: Reply): Json;
  openingEvents?(reply: Reply): Json[];
  textEvent(text: string, reply: Reply): Json;
  callEvents?(call: CalledTool, reply: Reply): Json[];
  closingEvents(reply: Reply): Json[];
}

/**
 * Whatever is no array counts as an empty list, so a malformed body reads as one without messages
 * instead of throwing.
 */
const list = (value: unknown) => (Array.isArray(value) ? value.map(asRecord) : []);
const readBearer = (headers: IncomingHttpHeaders) => headers.authorization?.replace(/^Bearer /, "");

/**
 * Parts without text, such as a picture, add nothing, and the texts are joined with no separator.
 */
const textOf = (content: unknown) =>
  typeof content === "string"
    ? content
    : list(content)
        .map(({ text }) => text ?? "")
        .join("");

function filesIn(content: unknown): ReceivedFile[] {
  return list(content).flatMap((part) => {
    // Anthropic's `source` and Google's `inlineData` carry the data and its type in separate
    // fields, written media_type by the one and mimeType by the other.
    const { media_type, mimeType, data } = asRecord(part.source ?? part.inlineData);
    if (data) return [{ mediaType: String(media_type ?? mimeType), base64: String(data) }];
    // The nested url must be tried before `image_url` itself: the other way round an object would
    // be taken as the address and match no data URL. The bare string is the form of the Responses
    // protocol.
    const address =
      asRecord(part.image_url).url ?? part.image_url ?? asRecord(part.file).file_data ?? part.file_data;
    // Only data URLs yield a file. A link to a picture elsewhere, or a part with no address at
    // all, fails the pattern and is dropped without an error.
    const [, mediaType, base64] = /^data:([^;]+);base64,(.*)$/.exec(String(address)) ?? [];
    return mediaType && base64 ? [{ mediaType, base64 }] : [];
  });
}

const readMessages = (messages: Json[]) => ({
  turns: messages.map(({ role, content }) => ({ role: String(role), content: textOf(content) })),
  files: messages.flatMap(({ content }) => filesIn(content)),
});

const OPENAI_STOPS = { complete: "stop", length: "length", filtered: "content_filter" };
const openaiUsage = ({ inputTokens, outputTokens }: Reply) => ({
  prompt_tokens: inputTokens,
  completion_tokens: outputTokens,
  total_tokens: inputTokens + outputTokens,
});

/**
 * A call outranks the stop reason: with a call, even "length" is told as "tool_calls".
 */
const openaiStop = ({ call, stop }: Reply) => (call ? "tool_calls" : OPENAI_STOPS[stop]);
/**
 * The arguments stay JSON text here, not an object. That lets a stream begin with an empty string
 * and send the rest piece by piece.
 */
const openaiCall = ({ id, name }: CalledTool, input: string) => ({
  id,
  type: "function",
  function: { name, arguments: input },
});

const openai: Protocol = {
  readKey: readBearer,
  read(body) {
    // `list` builds a new array, so taking the system message off it below leaves the request's
    // body as it arrived.
    const messages = list(body.messages);
    // Only a system message in first place becomes the system text. A later one stays among the
    // turns with its role.
    const system = messages[0]?.role === "system" ? textOf(messages.shift()?.content) : "";
    return { model: String(body.model ?? ""), system, ...readMessages(messages) };
  },
  whole: (content, reply) => ({
    model: reply.model,
    choices: [
      {
        index: 0,
        message: {
          role: "assistant",
          content,
          ...(reply.call && { tool_calls: [openaiCall(reply.call, reply.call.input.join(""))] }),
        },
        finish_reason: openaiStop(reply),
      },
    ],
    usage: openaiUsage(reply),
  }),
  openingEvents: ({ model }) => [
    { model, choices: [{ index: 0, delta: { role: "assistant", content: "" } }] },
  ],
  textEvent: (content, { model }) => ({ model, choices: [{ index: 0, delta: { content } }] }),
  // The first event carries the id, the name and empty arguments, the others only a piece each.
  // Two pieces, {"a": and 1}, thus make three events, which the shared index 0 ties to one call.
  callEvents: (call, { model }) =>
    [openaiCall(call, ""), ...call.input.map((piece) => ({ function: { arguments: piece } }))].map(
      (given) => ({ model, choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...given }] } }] }),
    ),
  // The counts come in an event of their own after the stop reason, with empty `choices`, so a
  // reader may not count on a first choice in every event.
  closingEvents: (reply) => [
    { model: reply.model, choices: [{ index: 0, delta: {}, finish_reason: openaiStop(reply) }] },
    { model: reply.model, choices: [], usage: openaiUsage(reply) },
  ],
};

const ANTHROPIC_STOPS = { complete: "end_turn", length: "max_tokens", filtered: "refusal" };

const anthropic: Protocol = {
  // Without the version header the result is undefined, even if a key was sent. With it, a bearer
  // token serves where x-api-key is missing.
  readKey: (headers) => headers["anthropic-version"] && (headers["x-api-key"] ?? readBearer(headers)),
  read(body) {
    const { turns, files } = readMessages(list(body.messages));
    return { model: String(body.model), system: textOf(body.system), turns, files };
  },
  // A thinking block stands before the text, so a reader that takes the first block for the answer
  // gets the wrong one. The tool's input is an object here, hence the parsing.
  whole: (text, { model, call, stop, inputTokens, outputTokens }) => ({
    type: "message",
    role: "assistant",
    model,
    content: [
      { type: "thinking", thinking: "…" },
      { type: "text", text },
      ...(call
        ? [{ type: "tool_use", id: call.id, name: call.name, input: JSON.parse(call.input.join("")) }]
        : []),
    ],
    stop_reason: call ? "tool_use" : ANTHROPIC_STOPS[stop],
    usage: { input_tokens: inputTokens, output_tokens: outputTokens },
  }),
  // A stream tells the input tokens only here. The single output token is provisional: the closing
  // message_delta brings the real count.
  openingEvents: ({ model, inputTokens }) => [
    {
      type: "message_start",
      message: {
        id: "msg_1",
        type: "message",
        role: "assistant",
        model,
        content: [],
        usage: { input_tokens: inputTokens, output_tokens: 1 },
      },
    },
    { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
  ],
  textEvent: (text) => ({ type: "content_block_delta", index: 0, delta: { type: "text_delta", text } }),
  // Blocks may not overlap: the text's block 0 is closed before the tool's block 1 opens. Block 1
  // stays open, and `closingEvents` closes it.
  callEvents: ({ id, name, input }) => [
    { type: "content_block_stop", index: 0 },
    { type: "content_block_start", index: 1, content_block: { type: "tool_use", id, name, input: {} } },
    ...input.map((piece) => ({
      type: "content_block_delta",
      index: 1,
      delta: { type: "input_json_delta", partial_json: piece },
    })),
  ],
  // The index is that of the block still open: 1 after a call, 0 after text alone. So `callEvents`
  // must have gone out before this if the reply has a call.
  closingEvents: ({ call, stop, outputTokens }) => [
    { type: "content_block_stop", index: call ? 1 : 0 },
    {
      type: "message_delta",
      delta: { stop_reason: call ? "tool_use" : ANTHROPIC_STOPS[stop] },
      usage: { output_tokens: outputTokens },
    },
    { type: "message_stop" },
  ],
};

const GOOGLE_STOPS = { complete: "STOP", length: "MAX_TOKENS", filtered: "SAFETY" };
/**
 * Every event repeats the full counts, so a reader must keep the last ones and not add them up. An
 * undefined `finishReason` vanishes when the reply is turned into JSON, which is how an event in
 * mid-answer looks.
 */
const googleReply = (parts: Json[], { model, inputTokens, outputTokens }: Reply, finishReason?: string) => ({
  modelVersion: model,
  candidates: [{ content: { role: "model", parts }, finishReason }],
  usageMetadata: {
    promptTokenCount: inputTokens,
    candidatesTokenCount: outputTokens,
    totalTokenCount: inputTokens + outputTokens,
  },
});

/**
 * The arguments go out as one object, never in pieces, and the call's id is not sent.
 */
const googleCall = ({ name, input }: CalledTool) => ({
  functionCall: { name, args: JSON.parse(input.join("")) },
  thoughtSignature: "c2lnbmF0dXJl",
});

const google: Protocol = {
  readKey: (headers) => headers["x-goog-api-key"],
  // The model stands in the path, not in the body: /v1beta/models/some-model:generateContent gives
  // "some-model". It is decoded after the splitting, so that an encoded slash or colon in a name
  // does not cut it.
  read: (body, url) => ({
    model: decodeURIComponent(url.pathname.split("/").at(-1)?.split(":")[0] ?? ""),
    system: textOf(asRecord(body.systemInstruction).parts),
    ...readMessages(
      list(body.contents).map(({ role, parts }) => ({
        role: role === "model" ? "assistant" : role,
        content: parts,
      })),
    ),
  }),
  // The first part is a thought, marked as such, and not the answer. A call leaves the finish
  // reason as it is: a complete reply with a call still says "STOP".
  whole: (text, reply) =>
    googleReply(
      [{ text: "…", thought: true }, { text }, ...(reply.call ? [googleCall(reply.call)] : [])],
      reply,
      GOOGLE_STOPS[reply.stop],
    ),
  textEvent: (text, reply) => googleReply([{ text }], reply),
  callEvents: (call, reply) => [googleReply([googleCall(call)], reply)],
  // The finish reason comes with an empty text, so that reading this event like the others adds
  // nothing to the answer.
  closingEvents: (reply) => [googleReply([{ text: "" }], reply, GOOGLE_STOPS[reply.stop])],
};

const COHERE_STOPS = { complete: "COMPLETE", length: "MAX_TOKENS", filtered: "ERROR_TOXIC" };
/**
 * A whole reply has these fields at its top level, a stream inside the `delta` of its last event.
 */
const cohereEnding = ({ call, stop, inputTokens, outputTokens }: Reply) => ({
  finish_reason: call ? "TOOL_CALL" : COHERE_STOPS[stop],
  usage: { billed_units: { input_tokens: inputTokens, output_tokens: outputTokens } },
});

const cohere: Protocol = {
  readKey: readBearer,
  read: openai.read,
  whole: (text, reply) => ({
    message: {
      role: "assistant",
      content: [{ type: "text", text }],
      ...(reply.call && { tool_calls: [openaiCall(reply.call, reply.call.input.join(""))] }),
    },
    ...cohereEnding(reply),
  }),
  textEvent: (text) => ({ type: "content-delta", delta: { message: { content: { text } } } }),
  // In a stream `tool_calls` is a single object, while a whole reply has a list under the same
  // name.
  callEvents: (call) => [
    { type: "tool-call-start", index: 0, delta: { message: { tool_calls: openaiCall(call, "") } } },
    ...call.input.map((piece) => ({
      type: "tool-call-delta",
      index: 0,
      delta: { message: { tool_calls: { function: { arguments: piece } } } },
    })),
  ],
  closingEvents: (reply) => [{ type: "message-end", delta: cohereEnding(reply) }],
};

/**
 * A filtered answer ends with "stop" like a complete one, so a reader cannot tell the two apart by
 * this field.
 */
const OLLAMA_STOPS = { complete: "stop", length: "length", filtered: "stop" };
const ollamaEnding = ({ model, stop, inputTokens, outputTokens }: Reply) => ({
  model,
  done: true,
  done_reason: OLLAMA_STOPS[stop],
  prompt_eval_count: inputTokens,
  eval_count: outputTokens,
});

/**
 * The arguments are an object, not JSON text, and the call has no id. `ollamaEnding` does not
 * mention a call either, so only `tool_calls` gives it away.
 */
const ollamaCall = ({ name, input }: CalledTool) => ({
  tool_calls: [{ function: { name, arguments: JSON.parse(input.join("")) } }],
});

const ollama: Protocol = {
  // It asks for none.
  readKey: () => TEST_KEY,
  read(body) {
    const messages = list(body.messages);
    // Only the turns and the system text are used from this. The address merely fills the
    // parameter, as `openai.read` does not look at it.
    const { turns, system } = openai.read({ messages }, new URL("http://localhost"));
    const images = messages.flatMap((message) => (Array.isArray(message.images) ? message.images : []));
    return {
      model: String(body.model),
      system,
      turns,
      files: images.map((base64) => ({ mediaType: "image/*", base64: String(base64) })),
    };
  },
  whole: (content, reply) => ({
    message: { role: "assistant", content, thinking: "…", ...(reply.call && ollamaCall(reply.call)) },
    ...ollamaEnding(reply),
  }),
  textEvent: (content, { model }) => ({ model, message: { role: "assistant", content }, done: false }),
  callEvents: (call, { model }) => [
    { model, message: { role: "assistant", content: "", ...ollamaCall(call) }, done: false },
  ],
  closingEvents: (reply) => [{ message: { role: "assistant", content: "" }, ...ollamaEnding(reply) }],
};

const RESPONSE_ENDINGS = {
  complete: { status: "completed" },
  length: { status: "incomplete", incomplete_details: { reason: "max_output_tokens" } },
  filtered: { status: "incomplete", incomplete_details: { reason: "content_filter" } },
};
const responseCall = ({ id, name }: CalledTool, input: string) => ({
  type: "function_call",
  call_id: id,
  name,
  arguments: input,
});
/**
 * The search comes first in the output, so the message is not its first item. A call does not
 * change the status: a complete reply with one is "completed".
 */
const wholeResponse = (text: string, { model, call, stop, inputTokens, outputTokens }: Reply) => ({
  object: "response",
  error: null,
  model,
  ...RESPONSE_ENDINGS[stop],
  output: [
    { type: "web_search_call", status: "completed" },
    { type: "message", role: "assistant", content: [{ type: "output_text", text, annotations: [] }] },
    ...(call ? [responseCall(call, call.input.join(""))] : []),
  ],
  usage: { input_tokens: inputTokens, output_tokens: outputTokens },
});

const responses: Protocol = {
  readKey: readBearer,
  read(body) {
    // A plain string counts as one turn of the user. The system text comes from `instructions`, so
    // a system message in the list stays a turn.
    const input = typeof body.input === "string" ? [{ role: "user", content: body.input }] : list(body.input);
    // The prefix goes only where it is Perplexity's own: "perplexity/sonar" becomes "sonar", while
    // "openai/some-model" stays whole.
    const model = String(body.model).replace(/^perplexity\//, "");
    return { model, system: String(body.instructions ?? ""), ...readMessages(input) };
  },
  whole: wholeResponse,
  textEvent: (delta) => ({ type: "response.output_text.delta", delta }),
  // Index 2 is the call's place in the output of `wholeResponse`, after the search at 0 and the
  // message at 1. The last event repeats the arguments in full, so a reader that appends them to
  // the pieces has them twice.
  callEvents: (call) => [
    { type: "response.output_item.added", output_index: 2, item: responseCall(call, "") },
    ...call.input.map((delta) => ({
      type: "response.function_call_arguments.delta",
      output_index: 2,
      delta,
    })),
    { type: "response.output_item.done", output_index: 2, item: responseCall(call, call.input.join("")) },
  ],
  // The closing response has the counts and any call again, but an empty text: in a stream the
  // answer's words come only from the delta events.
  closingEvents: (reply) => [
    {
      type: reply.stop === "complete" ? "response.completed" : "response.incomplete",
      response: wholeResponse("", reply),
    },
  ],
};

/**
 * Azure differs from OpenAI only in the header that holds the key.
 */
export const PROTOCOLS: Record<VendorProtocol, Protocol> = {
  openai,
  azure: { ...openai, readKey: (headers) => headers["api-key"] },
  anthropic,
  google,
  cohere,
  ollama,
  responses,
};

const CHAT = /^\/v1\/chat\/completions$/;
const RESPONSES = /^\/v1\/responses$/;

/** Where each vendor takes questions, and some also texts to count. */
const ADDRESSES: Record<VendorId, Partial<Record<VendorProtocol, RegExp>>> = {
  anthropic: { anthropic: /^\/v1\/messages(?:\/count_tokens)?$/ },
  openai: { openai: CHAT, responses: RESPONSES },
  google: { google: /^\/v1beta\/models\/[^/]+:(?:streamGenerateContent|generateContent|countTokens)$/ },
  deepseek: { openai: /^(?:\/v1)?\/chat\/completions$/ },
  openrouter: { openai: /^\/api\/v1\/chat\/completions$/ },
  mistral: { openai: CHAT },
  xai: { openai: CHAT, responses: RESPONSES },
  groq: { openai: /^\/openai\/v1\/chat\/completions$/ },
  perplexity: { responses: RESPONSES },
  together: { openai: CHAT },
  fireworks: { openai: /^\/inference\/v1\/chat\/completions$/ },
  cerebras: { openai: CHAT },
  cohere: { cohere: /^\/v2\/chat$/ },
  azure: {
    azure: /^\/openai\/(?:deployments\/[^/]+|v1)\/chat\/completions$/,
    responses: /^\/openai\/v1\/responses$/,
  },
  ollama: { ollama: /^\/api\/chat$/ },
};

/**
 * The path alone decides, not the body: for OpenAI, /v1/responses gives "responses" and
 * /v1/chat/completions gives "openai". An address where the vendor takes no questions gives
 * undefined. The cast is needed because `Object.entries` types its keys as plain strings.
 */
export const protocolAt = (vendor: VendorId, { pathname }: URL): VendorProtocol | undefined =>
  (Object.entries(ADDRESSES[vendor]) as [VendorProtocol, RegExp][]).find(([, path]) =>
    path.test(pathname),
  )?.[0];

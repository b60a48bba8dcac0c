/** How vendors of each protocol are asked and answer, with a whole reply and with a stream of events. */
import { asRecord, isRecord } from "#common/normalise.ts";
import type { VendorProtocol } from "./vendors.ts";

/** A picture or a PDF. */
export interface MediaFile {
  readonly name: string;
  readonly mediaType: string;
  readonly base64: string;
  /** A PDF's text. It goes to a model that reads no PDFs. */
  readonly text?: string | undefined;
  /** Sent along again with a later question. Where a model can't read it, the question goes without it. */
  readonly isEarlier?: boolean | undefined;
}

export interface Message {
  readonly role: "user" | "assistant";
  readonly content: string;
  readonly files?: readonly MediaFile[];
}

export interface Question {
  readonly model: string;
  readonly system?: string;
  /** How `system` begins in the next questions too. The vendor is asked to keep that part in its cache. */
  readonly cachedPrefix?: string | undefined;
  readonly messages: readonly Message[];
  readonly stream: boolean;
  /** Whether a stream must be asked to end with its token counts. */
  readonly countStream?: boolean;
  /** Whether the vendor may search the web for the answer. */
  readonly searchesWeb?: boolean;
}

interface Dialect {
  headers(credential: string): Record<string, string>;
  body(question: Question): object;
  /** The text of a whole reply. */
  text(reply: unknown): string;
  /** The text that one event of a stream adds. */
  piece(event: unknown): string;
  /** Why the model stopped, where a whole reply or an event says so. */
  stopReason(replyOrEvent: unknown): string;
  /** Why it declined to answer, where a whole reply or an event says so. */
  refusal(replyOrEvent: unknown): string;
}

/** Each is paid for. */
const MAX_SEARCHES = 5;

/** Anthropic requires a limit in every request. All its current models can write this much. */
const ANTHROPIC_MAX_TOKENS = 32_000;

export const isPdf = ({ mediaType }: Pick<MediaFile, "mediaType">): boolean =>
  mediaType === "application/pdf";

export const at = (value: unknown, ...path: (string | number)[]): unknown =>
  path.reduce<unknown>(
    (held, key) => (Array.isArray(held) ? held[key as number] : asRecord(held)[key]),
    value,
  );
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
const texts = (parts: unknown): string =>
  (Array.isArray(parts) ? parts : [])
    .filter((part) => isRecord(part) && (part.type === undefined || part.type === "text") && !part.thought)
    .map((part) => (typeof part.text === "string" ? part.text : ""))
    .join("");
/** Some vendors give a list of chunks where others give a text. */
const text = (value: unknown): string => (typeof value === "string" ? value : texts(value));

/** The messages with their files in front of the text, each in the form that `block` gives it. */
const withFiles = (messages: readonly Message[], block: (file: MediaFile) => object) =>
  messages.map(({ role, content, files }) => ({
    role,
    content: files?.length ? [...files.map(block), { type: "text", text: content }] : content,
  }));

function openaiFile(file: MediaFile) {
  const url = `data:${file.mediaType};base64,${file.base64}`;
  return isPdf(file)
    ? { type: "file", file: { filename: file.name, file_data: url } }
    : { type: "image_url", image_url: { url } };
}

const anthropicFile = (file: MediaFile) => ({
  type: isPdf(file) ? "document" : "image",
  source: { type: "base64", media_type: file.mediaType, data: file.base64 },
});

/** Anthropic caches only what is marked. The other vendors cache the beginning of a request by themselves. */
function anthropicSystem(system: string, cachedPrefix: string | undefined) {
  if (!cachedPrefix || !system.startsWith(cachedPrefix)) return system;
  const cached = { type: "text", text: cachedPrefix, cache_control: { type: "ephemeral" } };
  const rest = system.slice(cachedPrefix.length);
  return [cached, ...(rest.trim() ? [{ type: "text", text: rest }] : [])];
}

const withSystem = ({ system, messages }: Question) => [
  ...(system ? [{ role: "system", content: system }] : []),
  ...withFiles(messages, openaiFile),
];

const streaming = ({ stream, countStream }: Question) => ({
  ...(stream && { stream }),
  ...(stream && countStream && { stream_options: { include_usage: true } }),
});

const openai: Dialect = {
  headers: (credential) => ({ authorization: `Bearer ${credential}` }),
  body: (question) => ({
    model: question.model,
    messages: withSystem(question),
    // Of the vendors in this form only the router searches in it.
    ...(question.searchesWeb && { tools: [{ type: "openrouter:web_search" }] }),
    ...streaming(question),
  }),
  text: (reply) => text(at(reply, "choices", 0, "message", "content")),
  piece: (event) => text(at(event, "choices", 0, "delta", "content")),
  // A router puts the failure of the vendor behind it into the choice.
  stopReason: (reply) =>
    at(reply, "choices", 0, "error") ? "error" : text(at(reply, "choices", 0, "finish_reason")),
  refusal: (reply) =>
    text(at(reply, "choices", 0, "message", "refusal") ?? at(reply, "choices", 0, "delta", "refusal")),
};

const responsesFile = (file: MediaFile) => {
  const url = `data:${file.mediaType};base64,${file.base64}`;
  return isPdf(file)
    ? { type: "input_file", filename: file.name, file_data: url }
    : { type: "input_image", image_url: url };
};

/** The texts of one kind in a whole reply. */
const responseParts = (reply: unknown, type: string, field: string): string =>
  recordsIn(at(reply, "output"))
    .flatMap(({ content }) => recordsIn(content))
    .filter((part) => part.type === type)
    .map((part) => text(part[field]))
    .join("");

export const DIALECTS: Record<VendorProtocol, Dialect> = {
  openai,
  azure: {
    ...openai,
    headers: (credential) => ({ "api-key": credential }),
    body: (question) => ({ messages: withSystem(question), ...streaming(question) }),
  },
  anthropic: {
    headers: (credential) => ({ "x-api-key": credential, "anthropic-version": "2023-06-01" }),
    body: ({ model, system, cachedPrefix, messages, stream, searchesWeb }) => ({
      model,
      ...(searchesWeb && {
        tools: [{ type: "web_search_20250305", name: "web_search", max_uses: MAX_SEARCHES }],
      }),
      max_tokens: ANTHROPIC_MAX_TOKENS,
      ...(system && { system: anthropicSystem(system, cachedPrefix) }),
      messages: withFiles(messages, anthropicFile),
      ...(stream && { stream }),
    }),
    text: (reply) => texts(at(reply, "content")),
    piece: (event) => text(at(event, "delta", "text")),
    stopReason: (reply) => text(at(reply, "stop_reason") ?? at(reply, "delta", "stop_reason")),
    refusal: () => "",
  },
  google: {
    headers: (credential) => ({ "x-goog-api-key": credential }),
    body: ({ system, messages, searchesWeb }) => ({
      ...(searchesWeb && { tools: [{ google_search: {} }] }),
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      contents: messages.map(({ role, content, files = [] }) => ({
        role: role === "assistant" ? "model" : "user",
        parts: [
          ...files.map(({ mediaType, base64 }) => ({ inlineData: { mimeType: mediaType, data: base64 } })),
          { text: content },
        ],
      })),
    }),
    text: (reply) => texts(at(reply, "candidates", 0, "content", "parts")),
    piece: (event) => texts(at(event, "candidates", 0, "content", "parts")),
    stopReason: (reply) => text(at(reply, "candidates", 0, "finishReason")),
    refusal: (reply) => text(at(reply, "promptFeedback", "blockReason")),
  },
  cohere: {
    headers: openai.headers,
    body: (question) => openai.body({ ...question, countStream: false }),
    text: (reply) => texts(at(reply, "message", "content")),
    piece: (event) => text(at(event, "delta", "message", "content", "text")),
    stopReason: (reply) => text(at(reply, "finish_reason") ?? at(reply, "delta", "finish_reason")),
    refusal: () => "",
  },
  responses: {
    headers: openai.headers,
    body: ({ model, system, messages, stream, searchesWeb }) => ({
      model,
      ...(system && { instructions: system }),
      input: messages.map(({ role, content, files }) => ({
        role,
        content: files?.length
          ? [...files.map(responsesFile), { type: "input_text", text: content }]
          : content,
      })),
      ...(searchesWeb && { tools: [{ type: "web_search" }] }),
      ...(stream && { stream }),
    }),
    text: (reply) => responseParts(reply, "output_text", "text"),
    piece: (event) => (at(event, "type") === "response.output_text.delta" ? text(at(event, "delta")) : ""),
    stopReason(replyOrEvent) {
      const reply = at(replyOrEvent, "response") ?? replyOrEvent;
      const status = text(at(reply, "status"));
      if (status === "completed") return "complete";
      if (status === "incomplete") return text(at(reply, "incomplete_details", "reason")) || "length";
      return status === "failed" || status === "cancelled" ? "error" : "";
    },
    refusal: (reply) => responseParts(reply, "refusal", "refusal"),
  },
  ollama: {
    headers: () => ({}),
    body: ({ model, system, messages, stream }) => ({
      model,
      messages: [
        ...(system ? [{ role: "system", content: system }] : []),
        ...messages.map(({ role, content, files }) => ({
          role,
          content,
          ...(files?.length && { images: files.map(({ base64 }) => base64) }),
        })),
      ],
      // It streams unless it is told not to.
      stream,
    }),
    text: (reply) => text(at(reply, "message", "content")),
    piece: (event) => text(at(event, "message", "content")),
    stopReason: (reply) => text(at(reply, "done_reason")),
    refusal: () => "",
  },
};

/** Vendors refuse a conversation that the assistant opens, and some refuse two turns of one side in a row. */
export function toAlternatingTurns(messages: readonly Message[]): Message[] {
  const turns: Message[] = [];
  for (const message of messages) {
    const last = turns.at(-1);
    if (last?.role === message.role)
      turns[turns.length - 1] = {
        role: last.role,
        content: `${last.content}\n\n${message.content}`,
        files: [...(last.files ?? []), ...(message.files ?? [])],
      };
    else if (last || message.role === "user") turns.push(message);
  }
  return turns;
}

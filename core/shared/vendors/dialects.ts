/** How vendors of each protocol are asked and answer, with a whole reply and with a stream of events. */
import { asRecord, isRecord } from "../../../common/normalise.ts";
import type { VendorProtocol } from "./vendors.ts";

export interface Message {
  readonly role: "user" | "assistant";
  readonly content: string;
}

/**
 * The same question for all dialects. `system` stands apart from the messages because its place
 * differs: a first message, a field of its own, or `systemInstruction`.
 */
export interface Question {
  readonly model: string;
  readonly system?: string;
  readonly messages: readonly Message[];
  readonly maxTokens: number;
  readonly stream: boolean;
  /** Whether a stream must be asked to end with its token counts. */
  readonly countStream?: boolean;
}

interface Dialect {
  headers(credential: string): Record<string, string>;
  body(question: Question): object;
  /** The text of a whole reply. */
  text(reply: unknown): string;
  /** The text that one event of a stream adds. */
  piece(event: unknown): string;
}

/**
 * Walks into parsed JSON of unknown shape: arrays are indexed directly, anything else is read
 * through asRecord. With `choices: []`, index 0 gives undefined and the next key is read from
 * asRecord(undefined).
 */
export const at = (value: unknown, ...path: (string | number)[]): unknown =>
  path.reduce<unknown>(
    (held, key) => (Array.isArray(held) ? held[key as number] : asRecord(held)[key]),
    value,
  );
/**
 * Keeps only what is meant as the answer: `[{ type: "thinking" }, { type: "text", text: "Hi" }]`
 * gives "Hi". Parts without a type pass too, as Google's have none, unless they are marked as
 * `thought`.
 */
const texts = (parts: unknown): string =>
  (Array.isArray(parts) ? parts : [])
    .filter((part) => isRecord(part) && (part.type === undefined || part.type === "text") && !part.thought)
    .map((part) => (typeof part.text === "string" ? part.text : ""))
    .join("");
const text = (value: unknown): string => (typeof value === "string" ? value : "");

const withSystem = ({ system, messages }: Question) =>
  system ? [{ role: "system", content: system }, ...messages] : messages;

/**
 * Keys are left out rather than sent as false, and the token counts are asked for only together
 * with a stream.
 */
const streaming = ({ stream, countStream }: Question) => ({
  ...(stream && { stream }),
  ...(stream && countStream && { stream_options: { include_usage: true } }),
});

const openai: Dialect = {
  headers: (credential) => ({ authorization: `Bearer ${credential}` }),
  body: (question) => ({
    model: question.model,
    messages: withSystem(question),
    ...streaming(question),
  }),
  text: (reply) => text(at(reply, "choices", 0, "message", "content")),
  piece: (event) => text(at(event, "choices", 0, "delta", "content")),
};

export const DIALECTS: Record<VendorProtocol, Dialect> = {
  openai,
  azure: {
    ...openai,
    headers: (credential) => ({ "api-key": credential }),
    // Names no model, unlike the body of `openai`.
    body: (question) => ({ messages: withSystem(question), ...streaming(question) }),
  },
  anthropic: {
    headers: (credential) => ({ "x-api-key": credential, "anthropic-version": "2023-06-01" }),
    // The one body here that carries `maxTokens`.
    body: ({ model, system, messages, maxTokens, stream }) => ({
      model,
      max_tokens: maxTokens,
      ...(system && { system }),
      messages,
      ...(stream && { stream }),
    }),
    text: (reply) => texts(at(reply, "content")),
    piece: (event) => text(at(event, "delta", "text")),
  },
  google: {
    headers: (credential) => ({ "x-goog-api-key": credential }),
    // The assistant's role is called "model" here. Neither the model nor the wish for a stream is
    // in this body, so the address has to tell both.
    body: ({ system, messages }) => ({
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      contents: messages.map(({ role, content }) => ({
        role: role === "assistant" ? "model" : "user",
        parts: [{ text: content }],
      })),
    }),
    text: (reply) => texts(at(reply, "candidates", 0, "content", "parts")),
    piece: (event) => texts(at(event, "candidates", 0, "content", "parts")),
  },
  cohere: {
    headers: openai.headers,
    body: openai.body,
    text: (reply) => texts(at(reply, "message", "content")),
    piece: (event) => text(at(event, "delta", "message", "content", "text")),
  },
};

/** Vendors refuse a conversation that the assistant opens, and some refuse two turns of one side in a row. */
export function alternating(messages: readonly Message[]): Message[] {
  const turns: Message[] = [];
  for (const { role, content } of messages) {
    const last = turns.at(-1);
    // Assistant "a", user "b", user "c", assistant "d" become user "b\n\nc" and assistant "d": the
    // opening "a" meets no branch and is dropped. A merged turn is a new object, so the caller's
    // messages stay unchanged. The result may be empty.
    if (last?.role === role) turns[turns.length - 1] = { role, content: `${last.content}\n\n${content}` };
    else if (last || role === "user") turns.push({ role, content });
  }
  return turns;
}

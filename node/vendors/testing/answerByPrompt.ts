/**
 * For tests and sample data: an answer that words in the prompt decide. They can be combined.
 *
 *   [[say: Some text]]  answers that text          [[long]]    some 20,000 characters
 *   [[slow]]            a word every 120 ms        [[stall]]   falls silent after half the text
 *   [[silent]]          never answers              [[break]]   drops the connection after half the text
 *   [[length]]          stops at the length limit  [[filtered]] is stopped by the vendor's filter
 *   [[refuse]]          status 400; [[refuse 429]] another status
 */
import type { VendorId } from "#common/vendors.ts";
import type { VendorProtocol } from "../vendors.ts";
import type { CalledTool, ReadRequest, StopReason } from "./protocols.ts";

export interface ReceivedQuestion extends ReadRequest {
  readonly vendor: VendorId;
  readonly protocol: VendorProtocol;
  readonly key: string;
  readonly stream: boolean;
  /** The request's body as it arrived: the place to look for what must not have left. */
  readonly raw: string;
  readonly body: Record<string, unknown>;
  /** "aborted" when the caller hung up before the answer's end. */
  readonly outcome: Promise<"answered" | "aborted">;
}

export interface ScriptedAnswer {
  /** A stream sends it word by word, or in the pieces of a list. */
  readonly text: string | readonly string[];
  /** After the text, "stall" keeps the connection open for ever, "break" drops it, "eof" closes it properly. */
  readonly ending?: StopReason | "stall" | "break" | "eof";
  /** The model calls this tool after its text. */
  readonly call?: CalledTool;
  readonly pieceDelayMs?: number;
  /** A stream waits for this between its text and its ending, a whole reply before it is sent. */
  readonly holdUntil?: Promise<unknown>;
  /** 1,000 and 100 when left out. */
  readonly inputTokens?: number;
  readonly outputTokens?: number;
  /** Further fields of a whole reply, or of a stream's closing events. */
  readonly extra?: object;
  /** Further events of a stream, between its text and its closing ones. */
  readonly events?: readonly object[];
}

export type Answer =
  | string
  | ScriptedAnswer
  | { status: number; body?: unknown; headers?: Record<string, string> }
  /** Goes out as it stands. */
  | { contentType: string; pieces: readonly string[] };

const SLOW_PIECE_MS = 120;
const ENDINGS = ["stall", "break", "length", "filtered"] as const;

const sampleAnswer = (model: string) =>
  [
    `This is a sample answer from the local test vendor, standing in for **${model || "a deployment"}**.`,
    "- It reads no question and knows nothing.\n- It writes Markdown, so that a page has something to draw.",
    '```ts\nconst greeting = "Hello";\n```',
  ].join("\n\n");

export function answerByPrompt({ turns, model }: ReceivedQuestion): Answer | Promise<Answer> {
  // What the question is told besides may quote an earlier one with its own marks.
  const prompt = (turns.at(-1)?.content ?? "")
    .replace(/^<(context\S*)>\n[\s\S]*?\n<\/\1>\s*/, "")
    .replace(/^[\s\S]*<user-question>/, "");
  const says = (word: string) => prompt.includes(`[[${word}]]`);
  const refusal = /\[\[refuse(?: (\d{3}))?\]\]/.exec(prompt);
  if (refusal)
    return { status: Number(refusal[1] ?? 400), body: { error: { message: "The test vendor says no." } } };
  if (says("silent")) return new Promise<never>(() => {});

  const once = /\[\[say: (.*?)\]\](?!\])/s.exec(prompt)?.[1] ?? sampleAnswer(model);
  const text = says("long") ? `${once}\n\n`.repeat(Math.ceil(20_000 / (once.length + 2))) : once;
  const ending = ENDINGS.find(says);
  return {
    text: ending ? text.slice(0, Math.ceil(text.length / 2)) : text,
    ...(ending && { ending }),
    ...(says("slow") && { pieceDelayMs: SLOW_PIECE_MS }),
  };
}

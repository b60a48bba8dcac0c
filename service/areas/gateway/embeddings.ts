/**
 * Texts as vectors, by which programs search. Another vendor's vectors would not fit those that a program has stored, so
 * the request goes to the vendor whose model it names, or to nobody.
 */
import { sumBy } from "#common/figures.ts";
import { modelOf } from "#node/models/askModels.ts";
import { estimateTokens, priceTokens } from "#node/vendors/catalogue.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import { FORMATS } from "#node/vendors/formats/formats.ts";
import { addressOf } from "#node/vendors/request.ts";
import { VENDORS, type VendorProtocol } from "#node/vendors/vendors.ts";
import { createYielder } from "#node/yielder.ts";
import { refuse } from "../../errors.ts";
import type { KeyedCandidate } from "../../services/assistant/models.ts";
import type { Relay } from "../../services/assistant/relay.ts";
import { setField } from "../../services/assistant/screening/jsonText.ts";
import { MAX_CHARACTERS, tooLong } from "../../services/heavyWork/tasks.ts";
import { passHeaders } from "./answers.ts";
import type { Json } from "./dialects/dialect.ts";

/** What Google's packages call at the end of a model's address. */
export const GOOGLE_EMBEDDINGS = ["embedContent", "batchEmbedContents"];

interface TokenQuestion {
  readonly raw: string;
  readonly body: Json;
}

/** The bytes that each number stands for, in base64. The package's own decoder takes a second to set up. */
let encoding: Promise<readonly string[]> | undefined;

const isTokens = (part: unknown): part is number[] =>
  Array.isArray(part) && part.length > 0 && part.every((token) => typeof token === "number");

/**
 * Some packages send the numbers of a text's tokens in its place. They become the text again, in which a secret can be
 * found. All models that take them count in this encoding.
 */
export async function writeTokensAsTexts<Question extends TokenQuestion>(
  question: Question,
): Promise<Question> {
  const { input } = question.body;
  const texts = isTokens(input) ? [input] : input;
  if (!Array.isArray(texts) || !texts.some(isTokens)) return question;
  encoding ??= import("js-tiktoken/ranks/cl100k_base").then(({ default: { bpe_ranks } }) =>
    // Two words stand before the first token.
    bpe_ranks.split(" ").slice(2),
  );
  const known = await encoding;
  const yieldIfDue = createYielder();
  const written: unknown[] = [];
  // One number can stand for a hundred blanks.
  let room = MAX_CHARACTERS;
  for (const part of texts) {
    const bytes = isTokens(part) && part.map((token) => Buffer.from(known[token] ?? "", "base64"));
    if (bytes) room -= sumBy(bytes, ({ length }) => length);
    if (room < 0) throw tooLong();
    written.push(bytes ? Buffer.concat(bytes).toString() : part);
    await yieldIfDue();
  }
  return {
    ...question,
    raw: setField(question.raw, "input", written),
    body: { ...question.body, input: written },
  };
}

/** How each protocol's address of a question becomes that of its embeddings, and in whose form they are asked for. */
const ADDRESSES: Partial<Record<VendorProtocol, readonly [form: "openai" | "google", RegExp, string]>> = {
  openai: ["openai", /\/chat\/completions$/, "/embeddings"],
  azure: ["openai", /\/chat\/completions(?=\?|$)/, "/embeddings"],
  ollama: ["openai", /\/api\/chat$/, "/v1/embeddings"],
  google: ["google", /:generateContent$/, ""],
};

export function writeEmbeddingRequest(
  { connection, modelId }: KeyedCandidate,
  { json, action, origin }: { json: string; action: string | undefined; origin: string | undefined },
) {
  const { protocol } = VENDORS[connection.vendor];
  const [form, ending, other] = ADDRESSES[protocol] ?? [];
  if (!ending || form !== (action ? "google" : "openai"))
    throw refuse(
      400,
      "not_supported",
      `${vendorOf(connection.vendor).label} takes no request for embeddings in this form. Use a model of the vendor that your program was written for.`,
    );
  const address = addressOf(connection, { model: modelId, origin });
  return {
    url: address.replace(ending, action ? `:${action}` : String(other)),
    headers: { "content-type": "application/json", ...FORMATS[protocol].headers(connection.credential) },
    body: action ? json : setField(json, "model", modelId),
  };
}

const TAIL_BYTES = 1_000;
/** Behind the vectors. A longer number counts no tokens, and could not be booked. */
const COUNTED = /"(?:prompt_tokens|promptTokenCount)"\s*:\s*(\d{1,15})\b/;

/** Passes the vectors on while they arrive, as they can be 200 MB of numbers, and books what they have cost. */
export function passEmbeddings(relay: Relay, response: Response, sentLength: number): Response {
  let tail = Buffer.alloc(0);
  function book(errorCode: string | undefined): void {
    const told = Number(COUNTED.exec(tail.toString())?.[1] ?? Number.POSITIVE_INFINITY);
    // No text has more tokens than bytes.
    const inputTokens = told <= 3 * sentLength ? told : estimateTokens(sentLength);
    const price = priceTokens(modelOf(relay.candidate), inputTokens, 0);
    relay.finish({ inputTokens, outputTokens: 0, ...price, errorCode });
  }
  // A program may hang up before it has read anything.
  relay.signal.addEventListener("abort", () => book("ABORTED"), { once: true });
  async function* pass(): AsyncGenerator<Uint8Array> {
    let errorCode: string | undefined = "PROVIDER_BROKE_OFF";
    try {
      for await (const piece of response.body ?? []) {
        tail = Buffer.concat([tail, piece.subarray(-TAIL_BYTES)]).subarray(-TAIL_BYTES);
        yield piece;
      }
      errorCode = undefined;
    } catch (failure) {
      if (!relay.signal.aborted) throw failure;
    } finally {
      book(errorCode);
    }
  }
  return new Response(ReadableStream.from(pass()), {
    status: response.status,
    headers: passHeaders(response),
  });
}

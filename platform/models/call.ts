/** One question to one vendor, with the user's own key. */

import { asRecord } from "../../common/normalise.ts";
import { CodedError, isCodedError } from "../../core/shared/errors.ts";
import { createLineReader, parseLine } from "../../core/shared/jsonLines.ts";
import { isLoopbackHost } from "../../core/shared/privateAddress.ts";
import { alternating, at, DIALECTS, type Message } from "../../core/shared/vendors/dialects.ts";
import { assertHttps, questionAddress, type VendorConnection } from "../../core/shared/vendors/vendors.ts";
import { type ModelRef, type TokenUsage, usageOf } from "./catalogue.ts";
import { type VendorId, vendorOf } from "./vendors.ts";

export type { VendorConnection };

export interface VendorCall {
  readonly connection: VendorConnection;
  /** The vendor's default model when left out. */
  readonly modelId?: string;
  readonly system?: string;
  readonly messages: readonly Message[];
  /** How freely the model chooses its words, from 0; its own way when left out. */
  readonly temperature?: number;
  /** The longest answer; the model's own limit when left out, where the vendor allows that. */
  readonly maxTokens?: number;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  /** Receives the answer piece by piece while it is written. */
  readonly onText?: (piece: string) => void;
  /** Other addresses for the vendors, see `originsFromEnvironment`. */
  readonly origins?: Partial<Record<VendorId, string>>;
  readonly fetch?: typeof fetch;
}

export interface VendorAnswer extends TokenUsage, ModelRef {
  readonly text: string;
  readonly latencyMs: number;
}

const REPLY_CAP = 16 * 1024 * 1024;
const ANSWER_CAP = 200_000;
const TIMEOUT_MS = 110_000;
/** These count without being asked, and refuse a question that asks them to. */
const COUNT_UNASKED: readonly VendorId[] = ["mistral", "perplexity"];

export const defaultModelOf = ({ vendor, deployment }: VendorConnection): string =>
  vendor === "azure" ? (deployment ?? "") : (vendorOf(vendor).models[0] ?? "");

function addressOf(connection: VendorConnection, model: string, stream: boolean, origin?: string): string {
  const address = questionAddress(connection, { model, stream, origin });
  // A server on this computer needs no encryption.
  const { protocol, hostname } = new URL(address);
  if (protocol !== "http:" || !isLoopbackHost(hostname)) assertHttps(address);
  return address;
}

async function* piecesOf(response: Response): AsyncGenerator<Buffer> {
  let received = 0;
  for await (const piece of response.body ?? []) {
    received += piece.length;
    if (received > REPLY_CAP) throw new CodedError("PROVIDER_REFUSED", "The provider's answer is too large.");
    yield Buffer.from(piece);
  }
}

async function readWhole(response: Response): Promise<unknown> {
  const pieces: Buffer[] = [];
  for await (const piece of piecesOf(response)) pieces.push(piece);
  try {
    return JSON.parse(Buffer.concat(pieces).toString("utf8"));
  } catch {
    return undefined;
  }
}

/** The events of a stream, also a last one that no line feed ends. */
async function* eventsOf(response: Response): AsyncGenerator<Record<string, unknown>> {
  const reader = createLineReader();
  const parsed = (piece: Buffer) =>
    (reader.push(piece) ?? []).flatMap((line) => {
      const event = line.startsWith("data:") ? parseLine(line.slice(5)) : undefined;
      return event === undefined || event === "blank" ? [] : [event];
    });
  for await (const piece of piecesOf(response)) yield* parsed(piece);
  yield* parsed(Buffer.from("\n"));
}

/** Hands on each event of the stream and gives back what its events said about models and token counts. */
async function readStream(response: Response, onEvent: (event: unknown) => void): Promise<unknown> {
  let counts: Record<string, unknown> = {};
  for await (const event of eventsOf(response)) {
    if (event.error) throw new CodedError("PROVIDER_REFUSED", "The provider broke off its answer.");
    const usage = at(event, "message", "usage") ?? event.usage ?? at(event, "delta", "usage");
    counts = {
      ...counts,
      ...event,
      model: event.model ?? at(event, "message", "model") ?? counts.model,
      usage: { ...asRecord(counts.usage), ...asRecord(usage) },
    };
    onEvent(event);
  }
  return counts;
}

function refusal({ vendor, credential }: VendorConnection, status: number, reply: unknown): CodedError {
  const { label } = vendorOf(vendor);
  if (status === 401 || status === 403)
    return new CodedError(
      "PROVIDER_AUTH",
      `${label} does not accept the stored key. Replace it in Connections.`,
    );
  if (status === 429)
    return new CodedError("PROVIDER_RATE_LIMITED", `${label} asks to wait before the next question.`);
  if (status >= 500) return new CodedError("PROVIDER_UNAVAILABLE", `${label} cannot answer at the moment.`);
  const reason = [at(reply, "error", "message"), at(reply, "message"), at(reply, 0, "error", "message")]
    .find((text) => typeof text === "string")
    ?.toString()
    .replaceAll(credential, "…")
    .slice(0, 300);
  return new CodedError("PROVIDER_REFUSED", `${label} refused the question: ${reason ?? `status ${status}`}`);
}

/** The settings of an answer under the vendor's names. What is undefined stays out of the request. */
function settingsFor(vendor: VendorId, { temperature, maxTokens }: VendorCall): object {
  const { protocol } = vendorOf(vendor);
  // Anthropic's questions always carry their limit.
  if (protocol === "anthropic") return { temperature };
  if (protocol === "google") return { generationConfig: { temperature, maxOutputTokens: maxTokens } };
  const limit = protocol === "azure" || vendor === "openai" ? "max_completion_tokens" : "max_tokens";
  return { temperature, [limit]: maxTokens };
}

/**
 * Fails with a coded error whose text is for the user: PROVIDER_AUTH, PROVIDER_RATE_LIMITED,
 * PROVIDER_UNAVAILABLE, PROVIDER_TIMEOUT, PROVIDER_REFUSED, PROVIDER_EMPTY_RESPONSE, PROVIDER_NOT_CONNECTED,
 * PROVIDER_INSECURE_URL.
 */
export async function callVendor(call: VendorCall): Promise<VendorAnswer> {
  const { temperature, maxTokens, ...asItIs } = call;
  if (temperature === undefined && maxTokens === undefined) return ask(call);
  const deadline = performance.now() + (call.timeoutMs ?? TIMEOUT_MS);
  let written = false;
  const onText = (piece: string) => {
    written = true;
    call.onText?.(piece);
  };
  try {
    return await ask({ ...call, ...(call.onText && { onText }) });
  } catch (failure) {
    // Some models refuse such settings, and some use the whole limit up with thinking.
    const isUnsuited =
      isCodedError(failure) && ["PROVIDER_REFUSED", "PROVIDER_EMPTY_RESPONSE"].includes(failure.code);
    if (written || !isUnsuited) throw failure;
    return ask({ ...asItIs, timeoutMs: Math.max(Math.floor(deadline - performance.now()), 1) });
  }
}

async function ask(call: VendorCall): Promise<VendorAnswer> {
  const { connection, system, messages, onText, signal, origins } = call;
  const { timeoutMs = TIMEOUT_MS, maxTokens = 4_096, fetch: send = fetch } = call;
  const { vendor, credential } = connection;
  const { label, protocol } = vendorOf(vendor);
  const modelId = call.modelId || defaultModelOf(connection);
  const dialect = DIALECTS[protocol];
  const stream = onText !== undefined;
  const url = addressOf(connection, modelId, stream, origins?.[vendor]);
  const timeout = AbortSignal.timeout(timeoutMs);
  const started = performance.now();
  let text = "";
  let counted: unknown;

  try {
    const response = await send(url, {
      method: "POST",
      headers: { "content-type": "application/json", ...dialect.headers(credential) },
      body: JSON.stringify({
        ...dialect.body({
          model: modelId,
          ...(system && { system }),
          messages: alternating(messages),
          maxTokens,
          stream,
          countStream: !COUNT_UNASKED.includes(vendor),
        }),
        ...settingsFor(vendor, call),
      }),
      // A redirect would carry the key to another host.
      redirect: "error",
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
    if (!response.ok) throw refusal(connection, response.status, await readWhole(response));
    if (onText)
      counted = await readStream(response, (event) => {
        const piece = dialect.piece(event);
        text += piece;
        if (piece) onText(piece);
      });
    else {
      counted = await readWhole(response);
      text = dialect.text(counted);
    }
  } catch (failure) {
    if (isCodedError(failure)) throw failure;
    if (signal?.aborted) throw failure;
    if (timeout.aborted)
      throw new CodedError("PROVIDER_TIMEOUT", `${label} did not answer in time.`, { cause: failure });
    throw new CodedError("PROVIDER_UNAVAILABLE", `${label} cannot be reached.`, { cause: failure });
  }
  if (text.trim() === "")
    throw new CodedError("PROVIDER_EMPTY_RESPONSE", "The provider returned an empty answer.");
  return {
    vendor,
    modelId,
    text: text.slice(0, ANSWER_CAP),
    ...usageOf({ vendor, modelId }, counted),
    latencyMs: Math.round(performance.now() - started),
  };
}

/** Whether the vendor takes the key, found out with the shortest question there is. */
export async function acceptsKey(
  connection: VendorConnection,
  options: Pick<VendorCall, "origins" | "fetch" | "signal"> = {},
): Promise<boolean> {
  try {
    await callVendor({
      ...options,
      connection,
      messages: [{ role: "user", content: "Reply with OK." }],
      timeoutMs: 12_000,
    });
    return true;
  } catch (failure) {
    const answered = ["PROVIDER_EMPTY_RESPONSE", "PROVIDER_RATE_LIMITED"];
    return isCodedError(failure) && answered.includes(failure.code);
  }
}

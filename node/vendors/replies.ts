/** Reads a vendor's reply: a whole one, a stream of events, or a refusal. */

import { asRecord, parseJson } from "#common/normalise.ts";
import { CodedError } from "../errors.ts";
import { createLineReader } from "../jsonLines.ts";
import { vendorOf } from "./chatModels.ts";
import { readRefusalCode } from "./refusals.ts";
import { DIALECTS } from "./requestFormats.ts";
import { dedupeSources, readSources, type WebSource } from "./sources.ts";
import { mergeCounts, readResponseCounts } from "./spent.ts";
import { brokeOffError, readErrorReason } from "./stopReasons.ts";
import type { VendorConnection, VendorProtocol } from "./vendors.ts";

const REPLY_CAP = 16 * 1024 * 1024;

export type ReplyReader = ReturnType<typeof createReplyReader>;

async function* chunksOf(response: Response): AsyncGenerator<Buffer> {
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > REPLY_CAP) throw new CodedError("PROVIDER_REFUSED", "The vendor's answer is too large.");
    yield Buffer.from(chunk);
  }
}

async function readJson(response: Response): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of chunksOf(response)) chunks.push(chunk);
  return parseJson(Buffer.concat(chunks).toString("utf8"));
}

/** The data of a stream's events, also of a last one that no line feed ends. Ollama writes them as bare lines. */
async function* eventDataOf(response: Response, isBare: boolean): AsyncGenerator<string> {
  const reader = createLineReader();
  const dataIn = (chunk: Buffer) =>
    (reader.push(chunk) ?? []).flatMap((line) =>
      isBare ? line.trim() || [] : line.startsWith("data:") ? [line.slice(5).trim()] : [],
    );
  for await (const chunk of chunksOf(response)) yield* dataIn(chunk);
  yield* dataIn(Buffer.from("\n"));
}

/** `received` holds what has arrived so far, also after a failure: the vendor bills that too. */
export function createReplyReader({ vendor, credential }: VendorConnection, protocol: VendorProtocol) {
  const { label } = vendorOf(vendor);
  const dialect = DIALECTS[protocol];
  const received = {
    text: "",
    stopReason: "",
    refusal: "",
    sources: [] as WebSource[],
    /** The model and the token counts, in the shape of a whole reply. */
    counts: {} as Record<string, unknown>,
  };

  const reasonIn = (reply: unknown) => readErrorReason(reply, credential);
  const brokeOff = (reason?: string) => brokeOffError(label, reason);

  function take(part: Record<string, unknown>, text: string): void {
    if (part.error) throw brokeOff(reasonIn(part));
    const sources = readSources(part);
    received.text += text;
    received.refusal += dialect.refusal(part);
    received.stopReason = dialect.stopReason(part) || received.stopReason;
    // A stream names them one by one, or all of them again and again.
    received.sources = dedupeSources([...received.sources, ...sources]);
    received.counts = mergeCounts(
      received.counts,
      protocol === "responses" ? readResponseCounts(part) : part,
    );
  }

  return {
    received,
    brokeOff,

    async readWhole(response: Response): Promise<void> {
      const reply = await readJson(response);
      if (reply === undefined) throw brokeOff();
      take(asRecord(reply), dialect.text(reply));
    },

    /** `onEvent` gets the text that each event adds, which may be none. */
    async readStream(response: Response, onEvent: (text: string) => void): Promise<void> {
      let isDone = false;
      for await (const data of eventDataOf(response, protocol === "ollama")) {
        isDone ||= data === "[DONE]";
        const event = asRecord(parseJson(data));
        const text = dialect.piece(event);
        take(event, text);
        onEvent(text);
      }
      if (!isDone && !received.stopReason && !received.refusal) throw brokeOff();
    },

    /** The error for a reply whose status is not a success. */
    async readRefusal(response: Response): Promise<CodedError> {
      const { status } = response;
      const reply = await readJson(response);
      const reason = reasonIn(reply);
      const code = readRefusalCode(status, reply);
      if (code === "PROVIDER_QUOTA")
        return new CodedError(code, `The quota at ${label} is used up. ${reason ?? ""}`.trim());
      if (code === "PROVIDER_AUTH" || (status === 403 && !reason))
        return new CodedError(
          "PROVIDER_AUTH",
          `${label} does not accept the stored key. Replace it in Connections.`,
        );
      if (code === "PROVIDER_RATE_LIMITED")
        return new CodedError(code, `${label} asks to wait before the next question.`);
      if (code === "PROVIDER_UNAVAILABLE")
        return new CodedError(code, `${label} cannot answer at the moment.`);
      return new CodedError(code, `${label} refused the question: ${reason ?? `status ${status}`}`);
    },
  };
}

/** Turns a sentence into a proposed command, an answer or a question back. Carries nothing out. */

import { asRecord, cutText, oneOf } from "#common/normalise.ts";
import { fitAnswer } from "#node/vendors/stopReasons.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { ReplyOf, Unread } from "../daemonCommands.ts";
import { createDriftwellIpcClient, type IpcClient, MODEL_TIMEOUT_MS } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

type Resolution = Result<"commands.resolve">;
type Processing = NonNullable<Resolution["processing"]>;

const MESSAGE_MAX = 20_000;
/**
 * Room kept free for the processing line, so an answer is fitted into 19,700 characters. Provider,
 * separator and model take at most 64 + 3 + 128 = 195 of the 300, and the rest holds the wording
 * and the price.
 */
const PROCESSING_LINE_MAX = 300;

function processingOf(value: unknown): Processing | undefined {
  const { location, provider, model, cost_usd: cost } = asRecord(value);
  // Without a known place nothing can be said about the processing, so the whole entry is dropped.
  // A wrong cost drops only the cost.
  const place = oneOf(location, ["local", "cloud"], undefined);
  if (!place) return undefined;
  const name = cutText(model, 128);
  return {
    location: place,
    provider: cutText(provider, 64),
    ...(name && { model: name }),
    ...(typeof cost === "number" && Number.isFinite(cost) && cost >= 0 && { cost_usd: cost }),
  };
}

/**
 * `cost` is compared with `undefined` because 0 is a real price and has to read "$0.000000". If
 * provider and model are both empty, the line says "AI".
 */
function processingLine({ location, provider, model, cost_usd: cost }: Processing): string {
  const source = [provider, model].filter(Boolean).join(" · ") || "AI";
  if (location === "local") return `Processed locally by ${source}; no API cost.`;
  const price = cost === undefined ? "estimated cost unavailable" : `estimated cost $${cost.toFixed(6)}`;
  return `Processed in the cloud by ${source}; ${price}.`;
}

/**
 * Lifts `commandId` and `args` out of the daemon's nested `request` to the top level, where the
 * contract has them, and then builds the one message the window shows. A status that is unknown or
 * absent becomes "rejected", so a doubtful reply proposes nothing.
 */
export function normalizeNaturalCommandResult(value: unknown): Resolution {
  const given: Unread<ReplyOf<"RESOLVE_COMMAND">["result"]> = asRecord(value);
  const { request, question, answer, message } = given;
  const result = readReply(
    "commands.resolve",
    { ...given, commandId: request?.commandId, args: request?.args },
    {
      status: "rejected",
      // A confidence of 0 is kept; a text or a number that is not finite is left out.
      confidence: (sure) => (typeof sure === "number" && Number.isFinite(sure) ? sure : undefined),
      processing: processingOf,
    },
  );
  const { commandId = "", processing } = result;
  // The preview uses the arguments as they arrived, not the reduced `result.args`, so arguments
  // the contract does not know are visible before anyone confirms. Otherwise a question goes
  // before an answer, and an answer before a message.
  const text =
    result.status === "confirmation_required"
      ? `Command preview: ${commandId} ${JSON.stringify(request?.args ?? {})}\nConfirmation is required. This preview was not executed.`
      : fitAnswer(
          cutText(question ?? answer ?? message ?? "No supported command was found.", MESSAGE_MAX),
          MESSAGE_MAX - PROCESSING_LINE_MAX,
        );
  return { ...result, message: processing ? `${text}\n${processingLine(processing)}` : text };
}

export function createNaturalCommandProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 30_000 }),
): Provider<"commands", "resolve"> {
  return {
    async resolve({ prompt, model, withoutModel }) {
      const asked = { prompt, model, withoutModel };
      // The time limit given here replaces the client's 30 seconds for this request, since a model
      // may have to read the sentence. Just the three named fields go out, whatever else the
      // caller passed.
      const { result } = await client.request("RESOLVE_COMMAND", asked, MODEL_TIMEOUT_MS);
      return normalizeNaturalCommandResult(result);
    },
  };
}

/** Turns a sentence into a proposed command, an answer or a question back. Carries nothing out. */

import { asRecord, cutText, isRecord, oneOf } from "#common/normalise.ts";
import { fitAnswer } from "#node/vendors/stopReasons.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";

type Resolution = Result<"commands.resolve">;
type Processing = NonNullable<Resolution["processing"]>;

const MESSAGE_MAX = 20_000;
const PROCESSING_LINE_MAX = 300;
const STATUSES = ["confirmation_required", "clarification", "text", "unavailable", "rejected"] as const;

function processingOf(value: unknown): Processing | undefined {
  const { location, provider, model, cost_usd: cost } = asRecord(value);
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

function processingLine({ location, provider, model, cost_usd: cost }: Processing): string {
  const source = [provider, model].filter(Boolean).join(" · ") || "AI";
  if (location === "local") return `Processed locally by ${source}; no API cost.`;
  const price = cost === undefined ? "estimated cost unavailable" : `estimated cost $${cost.toFixed(6)}`;
  return `Processed in the cloud by ${source}; ${price}.`;
}

export function normalizeNaturalCommandResult(value: unknown): Resolution {
  const result = asRecord(value);
  const request = asRecord(result.request);
  const status = oneOf(result.status, STATUSES, "rejected");
  const commandId = cutText(request.commandId, 64);
  const args = isRecord(request.args) ? request.args : undefined;
  const processing = processingOf(result.processing);
  const text =
    status === "confirmation_required"
      ? `Command preview: ${commandId} ${JSON.stringify(args ?? {})}\nConfirmation is required. This preview was not executed.`
      : fitAnswer(
          cutText(
            result.question ?? result.answer ?? result.message ?? "No supported command was found.",
            MESSAGE_MAX,
          ),
          MESSAGE_MAX - PROCESSING_LINE_MAX,
        );
  const field = (name: string, max: number) => {
    const given = cutText(args?.[name], max);
    return given && { [name]: given };
  };
  return {
    status,
    message: processing ? `${text}\n${processingLine(processing)}` : text,
    ...(commandId && { commandId }),
    ...(args && { args: { ...field("vendor", 64), ...field("model", 128), ...field("strategy", 64) } }),
    ...(typeof result.confidence === "number" &&
      Number.isFinite(result.confidence) && { confidence: result.confidence }),
    ...(processing && { processing }),
  };
}

export function createNaturalCommandProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 30_000 }),
): Provider<"commands", "resolve"> {
  return {
    async resolve({ prompt, model, withoutModel }) {
      const { result } = await client.request("RESOLVE_COMMAND", { prompt, model, withoutModel });
      return normalizeNaturalCommandResult(result);
    },
  };
}

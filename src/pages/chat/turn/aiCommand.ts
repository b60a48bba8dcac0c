/** A prompt that begins with "/ai" is resolved as a command of the app. The chat previews it and never executes it. */
import { formatFixedUsd } from "#common/figures.ts";
import { apiClient } from "../../../lib/api/client.ts";
import type { ApiRequestOptions } from "../../../lib/api/types.ts";
import { askIntentModel, type CommandPlace } from "../api.ts";

/**
 * Both resolver calls answer in this shape. Every field is optional, and `status` decides which
 * ones matter: "model_required" is read with `model_request`, "confirmation_required" with
 * `request`, "clarification" with `question`.
 */
export interface CommandResult {
  status?: string;
  blocked?: boolean;
  message?: string;
  request?: { commandId: string; args?: unknown };
  question?: string;
  answer?: string;
  model_request?: { purpose?: string; prompt?: string };
  processing?: {
    location?: string;
    provider?: string | null;
    model?: string | null;
    cost_usd?: number | null;
  };
}

/** The request after "/ai", which may be empty; null when the prompt is no command. */
export const parseAiCommand = (prompt: string): string | null =>
  /^\/ai(\s|$)/i.test(prompt) ? prompt.slice("/ai".length).trim() : null;

/** Any other field is dropped, so that the resolver can't choose the mode or the model. */
export function commandModelRequest(request: CommandResult["model_request"]) {
  // An empty prompt is refused like a wrong purpose, before any model is asked.
  if (request?.purpose !== "command_resolution" || !request.prompt)
    throw new Error("The command resolver returned an invalid model request.");
  return { prompt: request.prompt, purpose: "command_resolution" as const };
}

function processingLine({
  location,
  provider,
  model,
  cost_usd,
}: NonNullable<CommandResult["processing"]>): string {
  // Null and empty parts drop out: provider "ollama" without a model gives "ollama", and neither
  // gives "AI".
  const who = [provider, model].filter(Boolean).join(" · ") || "AI";
  if (location !== "cloud") return `Processed locally by ${who}; no API cost.`;
  // A cost of 0 is still a number and gets formatted; only a missing one reads "unavailable", so
  // an unknown cost never looks free.
  const cost = typeof cost_usd === "number" ? formatFixedUsd(cost_usd) : "unavailable";
  return `Processed in the cloud by ${who}; estimated cost ${cost}.`;
}

function outcomeText({ status, request, blocked, message, question, answer }: CommandResult): string {
  // Without a `request` there is nothing to preview, and the result falls through to the texts
  // below.
  if (status === "confirmation_required" && request)
    return `Command preview: ${request.commandId} ${JSON.stringify(request.args ?? {})}\nConfirmation is required. This preview was not executed.`;
  if (blocked || status === "rejected") return message || "This request cannot be used as a command.";
  // A question counts only under "clarification". `||` also passes over empty strings, so the user
  // always gets some text.
  return (status === "clarification" && question) || answer || message || "No supported command was found.";
}

export const formatCommandResult = (result: CommandResult): string =>
  result.processing ? `${outcomeText(result)}\n${processingLine(result.processing)}` : outcomeText(result);

/** Undefined when the session has ended. */
export async function resolveAiCommand(
  place: CommandPlace,
  request: string,
  options: ApiRequestOptions,
): Promise<CommandResult | undefined> {
  const first = await apiClient.resolveCommand<CommandResult>(request, options);
  // Settled without a model, or undefined because the session has ended: both go back as they are.
  if (first?.status !== "model_required") return first;

  // The command's prompt and purpose are spread last, so they win over fields of the same name in
  // `place`.
  const reply = await askIntentModel({ ...place, ...commandModelRequest(first.model_request) }, options);
  const providerOutput = reply.content || reply.answer || reply.text;
  if (!providerOutput) throw new Error("The intent model returned an empty response.");
  // The same request goes out again, now with the model's text. This result is final: a second
  // "model_required" starts no further round.
  const result = await apiClient.resolveCommand<CommandResult>(request, { ...options, providerOutput });
  const earlier = result?.processing ?? first.processing;
  // The model's reply comes first, and the resolver's details only fill in a missing provider or
  // model. The cost is the first finite number of the three: null, then 0.002, gives 0.002, and 0
  // counts too.
  const processing = {
    location: reply.vendor === "ollama" ? "local" : "cloud",
    provider: reply.vendor || earlier?.provider || "managed AI",
    model: reply.model || earlier?.model || null,
    cost_usd:
      [reply.usage?.cost_usd, reply.summary?.total_cost_usd, reply.cost_usd].find(Number.isFinite) ?? null,
  };
  return result && { ...result, processing };
}

/**
 * Asks the account's service for an answer where no vendor is connected on this computer: a team's key or the operator's
 * may answer there. The service keeps to its limits and counts the cost, and saves nothing of the question.
 */
import { setTimeout as delay } from "node:timers/promises";
import { ANSWERING_MODEL_HEADER, COST_CONFIRMED_HEADER, PROJECT_HEADER } from "#common/api/gateway.ts";
import type { CutReason } from "#common/chat/cutNotes.ts";
import { asRecord, asText, cutText } from "#common/normalise.ts";
import { isVendorId } from "#common/vendors.ts";
import { CodedError, isCodedError, noteUse } from "#node/errors.ts";
import { type ModelRef, priceTokens, type TokenUsage, usageOf } from "#node/vendors/catalogue.ts";
import type { Message } from "#node/vendors/messages.ts";
import { dropRefused } from "#node/vendors/readableMessages.ts";
import { isTooLong, readReason } from "#node/vendors/refusals.ts";
import { findPause } from "#node/vendors/send.ts";
import { checkEnding } from "#node/vendors/stopReasons.ts";
import { withoutHurry } from "#node/wayOut.ts";
import { unreachable } from "./accountService.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";

export interface AccountAnswer {
  readonly text: string;
  readonly cut?: CutReason;
  readonly model: ModelRef;
  readonly usage: TokenUsage;
}

interface Asked {
  readonly model: ModelRef | undefined;
  readonly projectId: string | undefined;
  readonly incognito: boolean;
  /** Whether the user may agree to go over the limit for one message, and whether they have. */
  readonly mayConfirmCost: boolean;
  readonly isCostConfirmed: boolean;
  readonly signal: AbortSignal;
}

export type AccountModels = ReturnType<typeof createAccountModels>;

/** The service's own name for whichever model it finds fitting. */
const ANY_MODEL = "corvane/auto";
const NO_KEY = "byok_key_missing";
const OVER_MESSAGE_LIMIT = "cost_cap_exceeded";
/** The document that tells whether the service has answered this account before. */
const HAS_ANSWERED = "account-has-answered";

export function createAccountModels(
  documents: Documents,
  session: Pick<Session, "cloud" | "isSignedOut" | "onChange">,
  privacy: Pick<Privacy, "settings">,
) {
  const hasAnswered = () => documents.get(HAS_ANSWERED, false);
  function noteAnswered(next: boolean): void {
    if (hasAnswered() !== next) noteUse(() => documents.set(HAS_ANSWERED, next));
  }
  session.onChange(() => noteAnswered(false));

  /** Undefined where the service has no key for this account either. */
  async function ask(
    system: string,
    messages: readonly Message[],
    asked: Asked,
    repeats = 0,
  ): Promise<AccountAnswer | undefined> {
    const { model: wanted, incognito, projectId, mayConfirmCost, isCostConfirmed, signal } = asked;
    const { cloudMode, localPrivateMode } = privacy.settings();
    if (session.isSignedOut() || localPrivateMode || cloudMode === "private") return undefined;
    const request = {
      method: "POST",
      headers: {
        "content-type": "application/json",
        "x-dw-privacy-mode": incognito ? "incognito" : "smart",
        ...(projectId && { [PROJECT_HEADER]: projectId }),
        ...(isCostConfirmed && { [COST_CONFIRMED_HEADER]: "yes" }),
      },
      // Who has selected a model on this computer asks no vendor. The service may have the same one.
      body: JSON.stringify({
        model: wanted?.vendor === "ollama" ? `ollama:${wanted.modelId}` : ANY_MODEL,
        messages: [...(system ? [{ role: "system", content: system }] : []), ...messages],
      }),
      signal,
    };
    const response = await session
      .cloud("/v1/chat/completions", await withoutHurry(request))
      .catch((failure) => {
        if (signal.aborted || isCodedError(failure)) throw failure;
        return undefined;
      });
    const reply = asRecord(await response?.json().catch(() => undefined));
    if (!response?.ok) {
      const { code } = asRecord(reply.error);
      // The service passes a vendor's refusal on as it came, and each vendor puts its words elsewhere.
      const message = readReason(reply);
      // Only the line is lost, or a proxy answers for a service that starts anew. Who was never answered there is told what
      // else would help.
      if (!message && hasAnswered()) throw unreachable();
      if (!response || code === NO_KEY || !message) return undefined;
      // The service leaves a vendor's busy moment to whoever has asked.
      const pause = findPause(response, JSON.stringify(reply), repeats);
      if (pause !== undefined) {
        await delay(pause, undefined, { signal });
        return ask(system, messages, asked, repeats + 1);
      }
      // The window asks its user, as it does for a question on a key of its own.
      if (code === OVER_MESSAGE_LIMIT)
        throw new CodedError("SPEND_LIMIT_EXCEEDED", cutText(message, 600), {
          details: { exceeded: "per_message", overridable: mayConfirmCost },
        });
      const refusal = asText(message);
      const fewer = isTooLong(refusal) && dropRefused(messages, { system, refusal });
      if (fewer) return ask(system, fewer, asked);
      throw new CodedError("CLOUD_REFUSED", cutText(message, 600), {
        details: { status: response.status },
      });
    }
    noteAnswered(true);
    const choice = asRecord(Array.isArray(reply.choices) ? reply.choices[0] : undefined);
    const [vendor = "", ...name] = (response.headers.get(ANSWERING_MODEL_HEADER) ?? "").split(":");
    const model = { vendor: isVendorId(vendor) ? vendor : "openai", modelId: name.join(":") } as const;
    const { content, refusal } = asRecord(choice.message);
    const ending = {
      text: asText(content),
      stopReason: asText(choice.finish_reason),
      refusal: asText(refusal),
    };
    // The reply has this form whoever wrote it.
    const counts = usageOf({ ...model, vendor: "openai" }, reply);
    const { inputTokens, outputTokens } = counts;
    const usage = { inputTokens, outputTokens, ...priceTokens(model, inputTokens, outputTokens) };
    return { ...checkEnding("The model", ending), model, usage };
  }

  return { ask };
}

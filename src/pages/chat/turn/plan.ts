/** Fixes everything that a turn is run with at the moment it is sent, so that a retry runs the same turn. */

import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import type { ChatMode, ModelPin } from "#common/chat/wire.ts";
import { classifyPrompt } from "#common/classifier/classifyPrompt.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import type { Attachment } from "../../../lib/chat/attachments.ts";
import { autoTemperature } from "../../../lib/chat/composerOptions.ts";
import type { ChatMessage, TurnPlan } from "../../../lib/chat/messages.ts";
import { estimateTurnCost } from "../../../lib/chat/modeCosts.ts";
import { FREE_ROUTER_MODEL, modelOfPin, pinOf, VENDOR_CHOICES } from "../../../lib/chat/models.ts";
import { effectiveChatMode, type ModeConfig } from "../../../lib/chat/modes.ts";
import { randomId } from "../../../lib/randomId.ts";
import { expectMode, priceOf, settleModelPin } from "../state/modelPin.ts";
import type { PageState } from "../state/page.ts";

/** Who is expected to answer, for the route line of the plan. */
export function vendorHintText(route: {
  mode: ChatMode;
  pin: ModelPin | null;
  favorites: readonly { id: string; label?: string | undefined }[];
  modeConfig: ModeConfig;
}): string {
  const { mode, pin } = route;
  if (pin && pin !== "auto") return route.favorites.find(({ id }) => id === pin)?.label ?? modelOfPin(pin);
  if (mode === "auto") return "Corvane will pick the best model and mode";
  if (mode === "drift") return "Multi-stage: draft → critique → refined";
  if (mode !== "council") return "Anthropic (auto-selected for this task)";
  const { vendors = [], count } = route.modeConfig.council ?? {};
  return vendors.length > 0
    ? `${vendors.join(" + ")} (consensus × ${count ?? vendors.length})`
    : `${CHAT_MODE_NAMES.council} × ${count ?? 3} (consensus)`;
}

export function planTurn(state: PageState, typed = state.input): TurnPlan {
  const prompt = dropInvisible(typed);
  const { prefs, freeRouter, account } = state;
  const { settings } = state.conversation.getState();
  const { chatMode, composerPrivacy } = settings;
  const chosen = { ...prefs, ...state.conversationOverrides, ...state.lockedPrefs };
  const classified = classifyPrompt(prompt);
  const modelPin = settleModelPin(state, settings);
  const turnModelOverride = freeRouter ? FREE_ROUTER_MODEL : settings.model;
  const mode = effectiveChatMode({ freeRouterEnabled: freeRouter, turnModelOverride, chatMode });
  const pin = turnModelOverride ?? modelPin;
  const expectedMode = expectMode(state, mode, pin);
  const favorites = [
    ...(account?.favorite_models ?? []).map((model) => ({ id: pinOf(model), label: model.label })),
    ...VENDOR_CHOICES,
  ];
  return {
    ...chosen,
    id: randomId(),
    prompt,
    attachments: [...state.attachments],
    classified,
    mode,
    expectedMode,
    modelPin,
    turnModelOverride,
    modelOptions: settings.model && !freeRouter ? settings.modelOptions : {},
    temperature: prefs.temperatureAuto ? autoTemperature(classified) : prefs.temperature,
    ephemeral: composerPrivacy === "incognito" || prefs.ephemeral,
    privacyMode: composerPrivacy,
    vendorHint: freeRouter
      ? "Free (auto)"
      : vendorHintText({
          mode,
          pin,
          favorites,
          modeConfig: account?.mode_config ?? {},
        }),
    estCostUsd: estimateTurnCost(prompt, expectedMode, chosen.maxTokens, 0, priceOf(state, pin)),
    freeRouter,
  };
}

/** A turn for a question that was asked before, with those of its files that are still at hand. */
function planForQuestion(state: PageState, question: ChatMessage): TurnPlan {
  const files = question.attachments ?? [];
  return {
    ...planTurn(state, question.content),
    ...(question._privacy && { privacyMode: question._privacy }),
    attachments: files.filter((file): file is Attachment => file.dataUrl !== undefined),
    lostFiles: files.filter(({ dataUrl }) => dataUrl === undefined),
  };
}

/** Its answer stands under the same question, and in the place of the same earlier answers. */
export const planAgain = (state: PageState, question: ChatMessage): TurnPlan => ({
  ...planForQuestion(state, question),
  ...(question.id && { id: question.id }),
  // One that was only asked aside names itself, and no question above.
  ...(question.repeats !== question.id && { repeats: question.repeats }),
});

/** The same text again for another model; without a pin the service chooses. */
export const planWithAnotherModel = (
  state: PageState,
  question: ChatMessage,
  pin: ModelPin | null,
): TurnPlan => ({
  ...planForQuestion(state, question),
  repeats: question.repeats ?? question.id,
  modelPin: "auto",
  modelOptions: {},
  showPreview: false,
  autoAccept: true,
  approvalPolicy: "never",
  ...(!state.freeRouter && { turnModelOverride: pin, vendorHint: pin ?? "" }),
  ...(pin && { mode: "single", expectedMode: "single" }),
});

/** The same turn again, by the model and in the mode that the composer shows now, and with its web search. */
export function planRetry(state: PageState, plan: TurnPlan): TurnPlan {
  const {
    mode,
    expectedMode,
    modelPin,
    turnModelOverride,
    modelOptions,
    vendorHint,
    estCostUsd,
    freeRouter,
    webSearch,
  } = planTurn(state, plan.prompt);
  return {
    ...plan,
    ...{ mode, expectedMode, modelPin, turnModelOverride, modelOptions, vendorHint, estCostUsd, freeRouter },
    webSearch,
  };
}

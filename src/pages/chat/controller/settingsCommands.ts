/** Changes of model and mode that come from the pickers, the command palette or a spoken command. */
import type { ChatMode, ModelPin } from "#common/chat/wire.ts";
import { apiClient } from "../../../lib/api/client.ts";
import { continueModelInNewChats } from "../../../lib/chat/conversationSettings.ts";
import { firstPinOf, pinOfDefault } from "../../../lib/chat/models.ts";
import { isChatMode } from "../../../lib/chat/modes.ts";
import type { VoiceCommand } from "../../../lib/chat/voiceCommands.ts";
import { sessionLogStore } from "../../../lib/inspector/sessionLog.ts";
import { changeSettings, patchMessage } from "../state/conversation.ts";
import { saveChange } from "../state/history.ts";
import { type ChatPage, replaceComposerDraft } from "../state/page.ts";

const MODE_BY_STRATEGY = new Map<string, ChatMode>([
  ["ensemble", "drift"],
  ["standard", "auto"],
  ["multi-perspective", "council"],
  ["adversarial", "debate"],
]);

export const modeOfStrategy = (strategy: string | undefined): ChatMode | null =>
  MODE_BY_STRATEGY.get(strategy ?? "") ?? (isChatMode(strategy) ? strategy : null);

export const pinOfVendor = (page: ChatPage, vendor: string | undefined): ModelPin | null =>
  vendor ? (firstPinOf(vendor, page.getState().catalog?.models) ?? vendor) : null;

/** For this conversation and the next new one. The options of one model don't fit the next. */
export function chooseModel(page: ChatPage, model: ModelPin | null): void {
  const { conversation, account } = page.getState();
  const { chatMode } = conversation.getState().settings;
  // Who picks a model wants its answer, and not those of several.
  const leavesMode = model !== null && chatMode !== "single";
  changeSettings(conversation, { model, modelOptions: {}, ...(leavesMode && { chatMode: "auto" }) });
  continueModelInNewChats(model, account && pinOfDefault(account));
}

/** Of several answers side by side, the chat goes on with this model's alone. */
export function continueWith(page: ChatPage, answerId: string, model: ModelPin): void {
  const { conversation } = page.getState();
  patchMessage(conversation, answerId, { continued_with: model });
  saveChange(conversation, answerId);
  chooseModel(page, model);
}

export function chooseMode(page: ChatPage, chatMode: ChatMode): void {
  changeSettings(page.getState().conversation, { chatMode });
  sessionLogStore.getState().append("info", `Mode → ${chatMode}`);
}

export function appendVoiceTranscript(page: ChatPage, transcript: string): void {
  const typed = page.getState().input.trim();
  replaceComposerDraft(page, typed ? `${typed} ${transcript}` : transcript);
}

export function applyVoiceCommand(page: ChatPage, { commandId, args }: VoiceCommand): void {
  const { conversation } = page.getState();
  const pin = pinOfVendor(page, args.vendor) ?? args.model;
  const chatMode = modeOfStrategy(args.strategy);
  if (pin) chooseModel(page, pin);
  if (chatMode) changeSettings(conversation, { chatMode });
  sessionLogStore.getState().append("info", `Voice command applied: ${commandId}`);
  apiClient.executeCommand({ commandId, args, surface: "voice" }).catch(() => {
    conversation.setState({
      notice: "The change applies here but could not be synced to your other devices.",
    });
  });
}

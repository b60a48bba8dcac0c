/** The composer's settings of one conversation, and the defaults that a new one starts with. */
import type { ChatMode, ModelPin } from "#common/chat/wire.ts";
import { asRecord } from "#common/normalise.ts";
import { localStore, readStoredObject, sessionStore } from "#ui/helpers/storage.ts";
import { COMPOSER_PRIVACY_KEY, type PrivacyMode } from "../api/privacyMode.ts";
import { CONTINUE_MODEL_KEY, CONVERSATION_SETTINGS_PREFIX, PICKED_DESPITE_KEY } from "./accountTraces.ts";
import { isPrivacyMode, readLength } from "./composerOptions.ts";
import { type ContextPins, normalizeContextPins } from "./contextPins.ts";
import type { ModelOptionValues } from "./messages.ts";
import { isChatMode } from "./modes.ts";

type RephraseMode = "none" | "light" | "full";

export interface ConversationSettings {
  rephraseMode: RephraseMode;
  contextStrategy: string;
  contextPins: ContextPins;
  tone: string;
  lengthTarget: string;
  composerPrivacy: PrivacyMode;
  chatMode: ChatMode;
  verifyMode: boolean;
  /** The model that the user has picked; null leaves the choice to the defaults. */
  model: ModelPin | null;
  /** For the picked model. */
  modelOptions: ModelOptionValues;
  /** The default model that answered first. It stays with the conversation whatever becomes of the defaults. */
  usualModel: ModelPin | null;
  /** The last answer's `picked_model` as this browser knows it. Another one in history was picked on another device. */
  storedPick: ModelPin | null;
  /** The same for the mode of the last answer. */
  storedPrivacy: PrivacyMode | null;
  /** And for how much memory went along with it. */
  storedMemory: string | null;
}

/** Where the chat defaults of the settings pages lie. */
export const CHAT_DEFAULT_KEYS = {
  rephraseMode: "dw_rephrase_mode",
  contextStrategy: "dw_context_strategy",
  tone: "dw_tone",
  lengthTarget: "dw_length_target",
  composerPrivacy: COMPOSER_PRIVACY_KEY,
  chatMode: "dw_chat_mode",
  verifyMode: "dw_verify_mode",
} as const;

export const readConversationSettings = (sessionId: string | null): Record<string, unknown> =>
  sessionId ? readStoredObject(localStore, CONVERSATION_SETTINGS_PREFIX + sessionId) : {};

export function writeConversationSettings(
  sessionId: string | null,
  patch: Partial<ConversationSettings>,
): void {
  if (!sessionId) return;
  const merged = { ...readConversationSettings(sessionId), ...patch };
  localStore.set(CONVERSATION_SETTINGS_PREFIX + sessionId, JSON.stringify(merged));
}

const isRephraseMode = (value: unknown): value is RephraseMode =>
  value === "none" || value === "light" || value === "full";
const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

const keepInTab = (key: string, pin: ModelPin | null): void =>
  pin ? sessionStore.set(key, pin) : sessionStore.remove(key);

/** A new conversation goes on with the model that this tab picked last. `despite` is the default of that moment, if known. */
export function continueModelInNewChats(pin: ModelPin | null, despite: ModelPin | null = null): void {
  keepInTab(CONTINUE_MODEL_KEY, pin);
  keepInTab(PICKED_DESPITE_KEY, pin && despite);
}

/** Whether another default has been chosen since that pick. */
export const isPickOutdated = (defaultPin: ModelPin): boolean =>
  (sessionStore.get(PICKED_DESPITE_KEY) ?? defaultPin) !== defaultPin;

export const settingsOfNewChat = (id: string): ConversationSettings => ({
  ...resolveConversationSettings(id),
  model: sessionStore.get(CONTINUE_MODEL_KEY),
});

/**
 * Each setting from the conversation, else from the chat defaults, else the built-in one. The defaults are for new chats: in a
 * stored one that began on another device, they have no further models asked, who would cost and read all of it.
 */
export function resolveConversationSettings(
  sessionId: string | null,
  { isStored = false } = {},
): ConversationSettings {
  const own = readConversationSettings(sessionId);
  const findDefault = (key: keyof typeof CHAT_DEFAULT_KEYS) =>
    isStored && (key === "chatMode" || key === "verifyMode") ? null : localStore.get(CHAT_DEFAULT_KEYS[key]);
  const pick = <T>(
    key: keyof typeof CHAT_DEFAULT_KEYS,
    isValid: (value: unknown) => value is T,
    builtIn: T,
  ) => [own[key], findDefault(key)].find(isValid) ?? builtIn;
  return {
    rephraseMode: pick<RephraseMode>("rephraseMode", isRephraseMode, "light"),
    contextStrategy: pick("contextStrategy", isText, "smart"),
    contextPins: normalizeContextPins(own.contextPins),
    tone: pick("tone", isText, "match"),
    lengthTarget: readLength(pick("lengthTarget", isText, "auto")),
    composerPrivacy: pick<PrivacyMode>("composerPrivacy", isPrivacyMode, "smart"),
    chatMode: pick<ChatMode>("chatMode", isChatMode, "auto"),
    verifyMode: typeof own.verifyMode === "boolean" ? own.verifyMode : findDefault("verifyMode") === "1",
    model: isText(own.model) ? own.model : null,
    modelOptions: asRecord(own.modelOptions),
    usualModel: isText(own.usualModel) ? own.usualModel : null,
    storedPick: isText(own.storedPick) ? own.storedPick : null,
    storedPrivacy: isPrivacyMode(own.storedPrivacy) ? own.storedPrivacy : null,
    storedMemory: isText(own.storedMemory) ? own.storedMemory : null,
  };
}

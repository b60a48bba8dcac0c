/** What a new conversation starts with: seven keys of this browser's storage, which the chat page reads. */
import { localStore } from "#ui/index.ts";
import {
  LENGTH_OPTIONS,
  MEMORY_STRATEGY_OPTIONS,
  PRIVACY_MODE_OPTIONS,
  type SettingOption,
  TONE_OPTIONS,
} from "../../../lib/chat/composerOptions.ts";
import {
  CHAT_DEFAULT_KEYS as KEYS,
  resolveConversationSettings,
} from "../../../lib/chat/conversationSettings.ts";
import { CHAT_MODES } from "../../../lib/chat/modes.ts";

/** As the composer names them. */
const choicesOf = (options: readonly SettingOption[]) =>
  options.map(({ value: id, label }) => ({ id, label }));

export const NEW_CHAT_CHOICES = [
  { label: "Mode", setting: "chatMode", options: CHAT_MODES.map(({ id, label }) => ({ id, label })) },
  { label: "Tone", setting: "tone", options: choicesOf(TONE_OPTIONS) },
  { label: "Length", setting: "lengthTarget", options: choicesOf(LENGTH_OPTIONS) },
  { label: "Privacy", setting: "composerPrivacy", options: choicesOf(PRIVACY_MODE_OPTIONS) },
  { label: "Memory", setting: "contextStrategy", options: choicesOf(MEMORY_STRATEGY_OPTIONS) },
  { label: "Rephrase", setting: "rephraseMode", options: ["none", "light", "full"] },
] as const;

/** By storage key. The privacy is missing while it was never chosen here: the account's default counts then. */
export type NewChatDefaults = Record<string, string>;

export function readNewChatDefaults(): NewChatDefaults {
  const ofChat = resolveConversationSettings(null);
  const values: NewChatDefaults = { [KEYS.verifyMode]: ofChat.verifyMode ? "1" : "0" };
  for (const { setting } of NEW_CHAT_CHOICES) {
    const value = setting === "composerPrivacy" ? localStore.get(KEYS[setting]) : ofChat[setting];
    if (value !== null) values[KEYS[setting]] = value;
  }
  return values;
}

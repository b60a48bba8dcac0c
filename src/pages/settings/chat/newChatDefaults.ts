/** What a new conversation starts with: seven keys of this browser's storage, which the chat page reads. */
import { localStore } from "#ui/index.ts";
import {
  CHAT_DEFAULT_KEYS as KEYS,
  resolveConversationSettings,
} from "../../../lib/chat/conversationSettings.ts";

export const NEW_CHAT_CHOICES = [
  { label: "Mode", setting: "chatMode", options: ["auto", "single", "council", "ensemble", "compare"] },
  { label: "Tone", setting: "tone", options: ["match", "formal", "casual", "brief"] },
  { label: "Length", setting: "lengthTarget", options: ["auto", "short", "medium", "long"] },
  { label: "Privacy", setting: "composerPrivacy", options: ["smart", "private", "incognito"] },
  { label: "Context strategy", setting: "contextStrategy", options: ["smart", "full", "minimal", "off"] },
  { label: "Rephrase", setting: "rephraseMode", options: ["none", "light", "full"] },
] as const;

/** By storage key. The privacy is missing while it was never chosen here: the account's default counts then. */
export type NewChatDefaults = Record<string, string>;

export function readNewChatDefaults(): NewChatDefaults {
  const ofChat = resolveConversationSettings(null);
  const values: NewChatDefaults = { [KEYS.verifyMode]: ofChat.verifyMode ? "1" : "0" };
  for (const { setting } of NEW_CHAT_CHOICES) {
    const value = localStore.get(KEYS[setting]) ?? (setting === "composerPrivacy" ? null : ofChat[setting]);
    if (value !== null) values[KEYS[setting]] = value;
  }
  return values;
}

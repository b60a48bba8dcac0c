/** The chat's mode, and the one that the text in the composer was written for. */
import type { DataPlane } from "../../planes/planes.ts";
import { storeDraft } from "./draft.ts";
import type { OpenChat } from "./openChat.ts";
import { type ChatMode, chatModeDefaults, DESKTOP_CHAT_MODES, planeToChatMode } from "./preferences.ts";

export function createChatMode({ store, draft, append }: OpenChat) {
  const { getState: get, setState: set } = store;
  /** What stood in the composer when another conversation changed the mode. It was written for the mode before. */
  let carried: { text: string; plane: DataPlane } | undefined;
  const planeOfDraft = () => (carried?.text === draft.get() ? carried.plane : get().contextPlane);

  /** In Incognito, nothing that is typed is kept. */
  const keepDraft = () => storeDraft(planeOfDraft() !== "session-only");

  function changeMode(mode: ChatMode): void {
    const { contextPlane, thread } = get();
    if (mode === planeToChatMode(contextPlane)) return;
    set(chatModeDefaults(mode));
    if (thread.length > 0)
      append("divider", `Switched to ${DESKTOP_CHAT_MODES.find(({ id }) => id === mode)?.label}`);
  }

  return {
    planeOfDraft,
    changeMode,
    keepDraft,
    /** Other words than those that were carried along are for the present mode. */
    followDraft(): void {
      if (carried) keepDraft();
    },
    /** For another conversation, which may have a mode of its own. */
    changeForConversation(mode: ChatMode | undefined): void {
      carried = { text: draft.get(), plane: planeOfDraft() };
      if (mode) changeMode(mode);
    },
  };
}

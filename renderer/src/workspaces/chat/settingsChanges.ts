/** Keeps the settings that all of the user's devices share current in the chat, and changes them on its user's word. */
import { errorText } from "#ui/index.ts";
import { commandsBridge } from "../../lib/bridge/index.ts";
import { keepIfEqual } from "../../lib/daemonStatus.ts";
import { newSessionId } from "./chatState.ts";
import type { OpenChat } from "./openChat.ts";
import { asStrategy, isPrivatePlane } from "./preferences.ts";
import { type SettingsChange, sharedSettingsResultText } from "./sharedSettings.ts";

export function createSettingsChanges({ store, draft, append }: OpenChat) {
  const { getState: get, setState: set } = store;
  let sharedSettingsAsked = 0;

  async function askSharedSettings(): Promise<void> {
    sharedSettingsAsked += 1;
    const mine = sharedSettingsAsked;
    const { state } = await commandsBridge.state();
    if (mine === sharedSettingsAsked) set({ shared: keepIfEqual(get().shared, state) });
  }

  async function applySharedSettings(args: SettingsChange): Promise<void> {
    const reply = await commandsBridge.execute({
      args,
      expectedRevision: get().shared?.revision,
      idempotencyKey: newSessionId(),
      isForPrivateMode: isPrivatePlane(get().contextPlane),
    });
    // An older answer that is still on its way must not undo this one.
    sharedSettingsAsked += 1;
    // Who asks for the strategy that is shared already wants it in place of the pill's.
    const strategy = args.strategy === reply.state.strategy && asStrategy(args.strategy);
    set({ shared: reply.state, ...(strategy && { strategy }) });
    if (args.vendor !== undefined || args.model !== undefined) draft.store.setState({ keptModel: undefined });
    append("assistant", sharedSettingsResultText(reply));
  }

  return {
    askSharedSettings,
    applySharedSettings,

    async applyPendingChange(): Promise<void> {
      const { busy, pendingChange } = get();
      if (busy || !pendingChange) return;
      set({ pendingChange: null, busy: true, error: "" });
      try {
        await applySharedSettings(pendingChange);
      } catch (error) {
        set({ error: errorText(error), missing: "turn", pendingChange });
      }
      set({ busy: false });
    },
  };
}

/** The mode that the draft will run in: what "auto" is going to make of it, before it is sent. */
import type { ChatMode } from "#common/vocabulary.ts";
import { effectiveChatMode } from "../../../lib/chat/modes.ts";
import { useConversationState, usePageState } from "../state/context.ts";
import { expectMode, settleModelPin } from "../state/modelPin.ts";

export function useExpectedMode(): ChatMode {
  const settings = useConversationState((state) => state.settings);
  return usePageState((state) => {
    const { freeRouter: freeRouterEnabled } = state;
    const { model: turnModelOverride, chatMode } = settings;
    const mode = effectiveChatMode({ freeRouterEnabled, turnModelOverride, chatMode });
    return expectMode(state, mode, turnModelOverride ?? settleModelPin(state, settings));
  });
}

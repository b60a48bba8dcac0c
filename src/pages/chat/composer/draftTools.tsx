/** Dictation, refining and the sheet that holds both, bound to the draft. The composer loads them when it shows one. */

import { nameConversation, nameReader } from "../../../lib/chat/outbound.ts";
import type { VoiceCommand } from "../../../lib/chat/voiceCommands.ts";
import { appendVoiceTranscript, applyVoiceCommand } from "../controller/settingsCommands.ts";
import { PromptRefine } from "../refine/PromptRefine.tsx";
import {
  useChatPage,
  useConversation,
  useConversationSettings,
  useConversationState,
  usePageState,
} from "../state/context.ts";
import { settleModelPin } from "../state/modelPin.ts";
import { replaceComposerDraft } from "../state/page.ts";
import { ComposerToolsSheet } from "../tools/ComposerToolsSheet.tsx";
import { VoiceDictation } from "../voice/VoiceDictation.tsx";

function useVoiceProps() {
  const page = useChatPage();
  const conversation = useConversation();
  return {
    disabled: useConversationState(({ phase }) => phase === "loading" || phase === "preparing"),
    onTranscript(text: string) {
      // The last words can come when another conversation has taken this one's place.
      if (page.getState().conversation === conversation) appendVoiceTranscript(page, text);
    },
    onCommand: (command: VoiceCommand) => applyVoiceCommand(page, command),
  };
}

function useDraftProps() {
  const page = useChatPage();
  return {
    input: usePageState((state) => state.input),
    disabled: useConversationState(({ phase }) => phase === "loading"),
    nameDraft() {
      const state = page.getState();
      const { id, getState } = state.conversation;
      const { messages, settings } = getState();
      const reader = nameReader(settings.model ?? settleModelPin(state, settings));
      return { ...nameConversation(id, messages), ...reader };
    },
    onReplace: (text: string) => replaceComposerDraft(page, text),
  };
}

/** What is said for one conversation must not reach another, nor the browser's maker once the mode is private. */
export function Dictation() {
  const { id } = useConversation();
  const [{ composerPrivacy }] = useConversationSettings();
  const isPrivate = composerPrivacy === "private";
  return <VoiceDictation key={`${id} ${isPrivate}`} {...useVoiceProps()} isPrivate={isPrivate} />;
}

/** A proposal for one conversation's draft must not take the place of another's. */
export function Refine(props: { onBusyChange(busy: boolean): void }) {
  const { id } = useConversation();
  const [{ composerPrivacy }] = useConversationSettings();
  return <PromptRefine key={id} {...useDraftProps()} {...props} privacyMode={composerPrivacy} />;
}

export function ToolsSheet(props: {
  onClose(): void;
  onAttach(): void;
  onOptions: (() => void) | undefined;
  onBusyChange(busy: boolean): void;
}) {
  const [settings, change] = useConversationSettings();
  return (
    <ComposerToolsSheet
      open
      {...useVoiceProps()}
      {...useDraftProps()}
      {...props}
      privacy={settings.composerPrivacy}
      onPrivacyChange={(composerPrivacy) => change({ composerPrivacy })}
    />
  );
}

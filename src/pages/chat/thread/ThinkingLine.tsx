/** Says who is at work until the first words of an answer arrive. */
import { useStore } from "zustand";
import { entityModelDownload } from "../../../lib/chat/privacy/ner.ts";
import { personaStore } from "../../../lib/stores/personas.ts";
import { useConversationState, usePageState } from "../state/context.ts";

/** The first private question on a slow line waits for minutes, and looked as if nobody answered. */
function DownloadLine({ megabytes }: { megabytes: number }) {
  return (
    <div className="turn">
      <p className="thinking" role="status">
        Getting the model that hides names, some 100 MB. This browser needs it once, and sends your question
        then.
      </p>
      {/* A figure that changes all the time is not read out. */}
      <p className="note" aria-live="off">{`${megabytes} MB so far`}</p>
    </div>
  );
}

export function ThinkingLine() {
  const isLoading = useConversationState(({ phase }) => phase === "loading");
  const isPrivate = useConversationState(({ settings }) => settings.composerPrivacy === "private");
  const behavior = usePageState((state) => state.activeBehavior);
  const { activeName, activeEmoji } = personaStore();
  const { megabytes } = useStore(entityModelDownload);
  if (!isLoading) return null;
  if (isPrivate && megabytes !== null) return <DownloadLine megabytes={megabytes} />;
  const who = behavior ? [behavior.emoji, behavior.display_name] : [activeEmoji, activeName || "Corvane"];
  return (
    <div className="turn">
      <p className="thinking" role="status">{`${who.filter(Boolean).join(" ")} is thinking…`}</p>
    </div>
  );
}

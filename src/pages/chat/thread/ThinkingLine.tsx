/** Says who is at work until the first words of an answer arrive. */
import { personaStore } from "../../../lib/stores/personas.ts";
import { useConversationState, usePageState } from "../state/context.ts";

export function ThinkingLine() {
  const isLoading = useConversationState(({ phase }) => phase === "loading");
  const behavior = usePageState((state) => state.activeBehavior);
  const { activeName, activeEmoji } = personaStore();
  if (!isLoading) return null;
  const who = behavior ? [behavior.emoji, behavior.display_name] : [activeEmoji, activeName || "Corvane"];
  return (
    <div className="turn">
      <p className="thinking" role="status">{`${who.filter(Boolean).join(" ")} is thinking…`}</p>
    </div>
  );
}

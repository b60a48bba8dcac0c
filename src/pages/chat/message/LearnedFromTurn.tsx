/** Under the latest answer, once the chat has rested: what memory has learned from it, with "Undo". */
import { useEffect, useState } from "react";
import { LearnedFacts } from "../../../components/LearnedFacts.tsx";
import { type LearnedFact, listLearnedFacts } from "../../../lib/memory/learned.ts";

/** The chat rests for a minute, and then a model reads it, which may take a while. */
const LOOKS_AFTER_MS = [75_000, 100_000, 150_000];

export default function LearnedFromTurn({
  conversationId,
  answeredAt,
}: {
  conversationId: string | undefined;
  answeredAt: string;
}) {
  const [facts, setFacts] = useState<LearnedFact[]>([]);
  useEffect(() => {
    if (!conversationId) return;
    const age = Date.now() - Date.parse(answeredAt);
    const look = () =>
      listLearnedFacts(conversationId).then(
        (learned) => setFacts(learned.filter(({ learned_at }) => learned_at > answeredAt)),
        () => {},
      );
    const timers = LOOKS_AFTER_MS.filter((after) => after > age).map((after) =>
      window.setTimeout(look, after - age),
    );
    // Whoever comes back to the chat later sees it at once.
    if (timers.length < LOOKS_AFTER_MS.length) void look();
    return () => {
      for (const timer of timers) window.clearTimeout(timer);
    };
  }, [conversationId, answeredAt]);

  if (facts.length === 0) return null;
  return (
    <div className="flow" role="status">
      <p className="note">Remembered from this chat</p>
      <LearnedFacts facts={facts} />
    </div>
  );
}

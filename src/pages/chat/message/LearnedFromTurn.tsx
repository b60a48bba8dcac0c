/** Under the latest answer, once the chat has rested: what memory has learned from it, and what waits for a decision. */
import { useEffect, useState } from "react";
import type { MemoryReview } from "#common/memory.ts";
import { ToldFacts } from "../../../components/ToldFacts.tsx";
import { type LearnedFact, listToldFacts } from "../../../lib/memory/learned.ts";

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
  const [waiting, setWaiting] = useState<MemoryReview[]>([]);
  useEffect(() => {
    if (!conversationId) return;
    const age = Date.now() - Date.parse(answeredAt);
    const look = () =>
      listToldFacts(conversationId).then(
        (told) => {
          setFacts(told.learned.filter(({ learned_at }) => learned_at > answeredAt));
          // What was decided on here stays, and says so.
          setWaiting((shown) => [
            ...shown,
            ...told.waiting.filter(({ id }) => !shown.some((known) => known.id === id)),
          ]);
        },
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

  if (facts.length === 0 && waiting.length === 0) return null;
  return (
    <div className="flow" role="status">
      <ToldFacts
        heading={(text) => <p className="note">{text}</p>}
        title="Remembered from this chat"
        learned={facts}
        waiting={waiting}
      />
    </div>
  );
}

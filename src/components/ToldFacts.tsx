/** What one conversation has told memory: what was learned, with "Undo", and what waits for the user's decision. */
import type { MemoryReview } from "#common/memory.ts";
import type { LearnedFact } from "../lib/memory/learned.ts";
import { LearnedFacts } from "./LearnedFacts.tsx";
import { WaitingFacts } from "./WaitingFacts.tsx";

interface ToldFactsProps {
  title: string;
  learned: readonly LearnedFact[];
  waiting: readonly MemoryReview[];
}

export const ToldFacts = ({ title, learned, waiting }: ToldFactsProps) => (
  <>
    {learned.length > 0 && (
      <section className="flow">
        <h2 className="named">{title}</h2>
        <LearnedFacts facts={learned} />
      </section>
    )}
    {waiting.length > 0 && (
      <section className="flow">
        <h2 className="named">Shall Corvane remember this, too?</h2>
        <WaitingFacts reviews={waiting} />
      </section>
    )}
  </>
);

/** What one conversation has told memory: what was learned, with "Undo", and what waits for the user's decision. */
import type { ReactNode } from "react";
import type { MemoryReview } from "#common/memory.ts";
import type { LearnedFact } from "../lib/memory/learned.ts";
import { LearnedFacts } from "./LearnedFacts.tsx";
import { WaitingFacts } from "./WaitingFacts.tsx";

interface ToldFactsProps {
  /** A page's section has a heading; below an answer a note will do. */
  heading: (text: string) => ReactNode;
  title: string;
  learned: readonly LearnedFact[];
  waiting: readonly MemoryReview[];
}

export const ToldFacts = ({ heading, title, learned, waiting }: ToldFactsProps) => (
  <>
    {learned.length > 0 && (
      <section className="flow">
        {heading(title)}
        <LearnedFacts facts={learned} />
      </section>
    )}
    {waiting.length > 0 && (
      <section className="flow">
        {heading("Shall Corvane remember this, too?")}
        <WaitingFacts reviews={waiting} />
      </section>
    )}
  </>
);

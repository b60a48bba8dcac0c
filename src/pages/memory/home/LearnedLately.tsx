/** What the last week's chats have taught memory. Absent when that is nothing. */
import { useState } from "react";
import { Button, useLoad } from "#ui/index.ts";
import { LearnedFacts } from "../../../components/LearnedFacts.tsx";
import { listLearnedFacts } from "../../../lib/memory/learned.ts";
import { Section } from "../parts.tsx";

const SHOWN = 4;

/** A change of `revision` loads them again. What was undone here stays, and says so. */
export function LearnedLately({ revision, onUndone }: { revision: number; onUndone(): void }) {
  const { data: facts = [] } = useLoad(() => listLearnedFacts(), { revision });
  const [showsAll, setShowsAll] = useState(false);
  if (facts.length === 0) return null;
  return (
    <Section
      title="Learned from your chats this week"
      text="Corvane remembered this by itself, from your own words. What is wrong goes with one click."
    >
      <LearnedFacts facts={showsAll ? facts : facts.slice(0, SHOWN)} onUndone={onUndone} />
      {!showsAll && facts.length > SHOWN && (
        <Button small onClick={() => setShowsAll(true)}>
          Show all {facts.length}
        </Button>
      )}
    </Section>
  );
}

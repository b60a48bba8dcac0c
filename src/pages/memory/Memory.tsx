/** The entry to the memory centre: what waits for a decision, what is remembered, and a box for a new fact. */
import { CirclePause } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { Badge, Button, Skeleton, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { getActivePrivacyMode } from "../../lib/api/privacyMode.ts";
import { useMemoryGate } from "../../lib/memory/gate.ts";
import { listReviews } from "./api.ts";
import { LearnedLately } from "./home/LearnedLately.tsx";
import { ProjectChoice } from "./home/ProjectChoice.tsx";
import { RecentMemories } from "./home/RecentMemories.tsx";
import { RememberThis } from "./home/RememberThis.tsx";
import { ImportReadings } from "./learning/ImportReadings.tsx";

function PausedMemory({ onOpen }: { onOpen(): void }) {
  // Only incognito has its own wording; whatever other mode closes the gate gets the text about
  // Private mode.
  const text =
    getActivePrivacyMode() === "incognito"
      ? "Incognito chats are never remembered. Switch back to Smart mode to see and add memory."
      : "In Private mode, memory is not used and nothing new is remembered.";
  return (
    <>
      <PageIntro title="Memory" />
      <EmptyPanel icon={CirclePause} title="Memory is paused" text={text}>
        <Button onClick={onOpen}>Open memory for changes</Button>
        <Link to="/app/memory/library">See everything Corvane remembers</Link>
      </EmptyPanel>
    </>
  );
}

/**
 * Two counters tell the child panels when to load again. Remembering, undoing and importing raise
 * the saves; correcting a recent memory raises the corrections.
 */
function OpenMemory() {
  const [saves, setSaves] = useState(0);
  const countSave = () => setSaves((count) => count + 1);
  const [corrections, setCorrections] = useState(0);
  // Tied to the saves, because a save can change what waits for a decision; a correction does not
  // ask again.
  const reviews = useLoad(() => listReviews("pending"), { revision: saves });
  // Adds the reviews that the answer counts but does not list: 20 listed and 5 unlisted make 25.
  // Without data the sum is 0 and the banner stays away.
  const waiting = (reviews.data?.reviews.length ?? 0) + (reviews.data?.unlisted ?? 0);
  // Waits only for the first outcome. If loading fails, the page still appears, with the error and
  // a retry above the box for a new fact.
  if (!reviews.data && !reviews.error) return <Skeleton lines={6} label="Loading Memory…" />;

  return (
    <>
      <PageIntro title="Memory" action={<Link to="/app/memory/settings">Memory settings</Link>}>
        What Corvane knows about you and your work. Every assistant you use here can draw on it, and you can
        fix anything that is wrong.
      </PageIntro>
      {waiting > 0 && (
        <Link className="notice notice--warning memory-banner" to="/app/memory/reviews">
          {waiting === 1
            ? "Corvane is not sure about one thing. Check before it is remembered."
            : `Corvane is not sure about ${waiting} things. Check before they are remembered.`}
          <Badge>{waiting}</Badge>
        </Link>
      )}
      <ProjectChoice />
      <RecentMemories
        revision={saves + corrections}
        onCorrected={() => setCorrections((count) => count + 1)}
      />
      <LearnedLately revision={corrections} onUndone={countSave} />
      <ImportReadings onLearned={countSave} />
      <QueryError error={reviews.error} onRetry={reviews.reload} />
      <RememberThis onSaved={countSave} />
    </>
  );
}

/**
 * OpenMemory is mounted only once the gate is open, so no reviews are requested while memory is
 * paused.
 */
export default function Memory() {
  const [isOpen, open] = useMemoryGate();
  return <div className="page flow">{isOpen ? <OpenMemory /> : <PausedMemory onOpen={open} />}</div>;
}

/** What the user has said and memory does not take by itself: one click remembers it, one drops it. */
import { useState } from "react";
import { type MemoryReview, memoryBodyText } from "#common/memory.ts";
import { Button, useAction } from "#ui/index.ts";
import { decideReview } from "../lib/memory/reviews.ts";
import { ActionError } from "./ActionError.tsx";

/**
 * The keys are the decisions that `decideReview` takes, and the texts replace the buttons
 * afterwards. A new decision needs an entry here to be accepted by `decide`.
 */
const DECIDED = { approve: "Remembered", merge: "Both remembered", reject: "Not remembered" };

/**
 * Each row has its own action state, so a slow or failed decision disables or marks only that row.
 * The decision is kept here too, and is forgotten when the row unmounts.
 */
function WaitingFactRow({ review }: { review: MemoryReview }) {
  const [decided, setDecided] = useState<keyof typeof DECIDED>();
  const { busy, error, run } = useAction();
  const text = memoryBodyText(review.candidate?.content);
  // The remembered text that this one would replace. Only when there is one do the "takes the
  // place of" note and the "Keep both" button appear.
  const known = memoryBodyText(review.candidate?.known?.content);
  const decide = (decision: keyof typeof DECIDED) =>
    run(async () => {
      // A review without a target memory sends an empty string, not undefined.
      const targetId = review.candidate?.targetMemoryId ?? "";
      await decideReview(review, decision, { targetId }, "under the answer");
      // Reached only when the request succeeded. After a failure `decided` stays unset, so the
      // buttons remain and the user can choose again.
      setDecided(decision);
    });
  return (
    <li>
      <div className="ruled-list__main">
        <bdi>{text}</bdi>
        {known && !decided && (
          <p className="note">
            It takes the place of: “<bdi>{known}</bdi>”
          </p>
        )}
        {review.scopeType === "team" && !decided && <p className="note">Your team will read it.</p>}
        <ActionError text={error} />
      </div>
      {decided ? (
        <span className="note" role="status">
          {DECIDED[decided]}
        </span>
      ) : (
        <span className="row">
          <Button small disabled={busy} aria-label={`Remember: ${text}`} onClick={() => decide("approve")}>
            Remember
          </Button>
          {known && (
            <Button small disabled={busy} aria-label={`Keep both: ${text}`} onClick={() => decide("merge")}>
              Keep both
            </Button>
          )}
          <Button
            small
            variant="quiet"
            disabled={busy}
            aria-label={`Do not remember: ${text}`}
            onClick={() => decide("reject")}
          >
            No
          </Button>
        </span>
      )}
    </li>
  );
}

export const WaitingFacts = ({ reviews }: { reviews: readonly MemoryReview[] }) => (
  <ul className="ruled-list" aria-label="Waiting for your decision">
    {reviews.map((review) => (
      <WaitingFactRow key={review.id} review={review} />
    ))}
  </ul>
);

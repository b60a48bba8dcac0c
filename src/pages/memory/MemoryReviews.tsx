/** The inbox of candidates that are not remembered before the user has decided. */
import { Inbox } from "lucide-react";
import { useState } from "react";
import type { MemoryReviewState } from "#common/memory.ts";
import { pluralize } from "#common/text.ts";
import { AlertLine, Select, Skeleton, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { listReviews } from "./api.ts";
import { MemoryTrail } from "./parts.tsx";
import { MemoryReviewCard } from "./reviews/MemoryReviewCard.tsx";

/**
 * Lists the review candidates of one state and takes each card away once it is decided. The picked
 * state is both the argument and the key of the request, so each choice loads its own list. A
 * decision first edits the loaded list, then loads it again, because it can settle more than the
 * one card.
 */
const STATES = [
  ["pending", "Pending"],
  ["processing", "Processing"],
  ["failed", "Needs retry"],
  ["approved", "Approved"],
  ["rejected", "Rejected"],
] as const;

export default function MemoryReviews() {
  // The inbox opens on the candidates that still wait for the user.
  const [state, setState] = useState<MemoryReviewState>("pending");
  const { data, error, reload, setData } = useLoad(() => listReviews(state), { key: state });
  // Before the first reply `reviews` is undefined, which shows the skeleton; an empty array means
  // that the reply held none, which shows the empty panel. `unlisted` falls back to 0, so its note
  // is left out.
  const { reviews, unlisted = 0 } = data ?? {};

  // Only these two states are final. "processing" and "failed" fall on the other side and appear
  // under "Decision required", with the note that older candidates will follow.
  const isDecided = state === "approved" || state === "rejected";

  // The selector sits in the intro, outside the conditions below, so another state can be picked
  // while a list loads, fails or is empty.
  return (
    <div className="page flow">
      <PageIntro
        title="Reviews and imports"
        trail={<MemoryTrail here="Reviews and imports" />}
        action={
          <Select
            aria-label="Review state"
            value={state}
            options={STATES}
            onPick={(picked) => setState(picked)}
          />
        }
      >
        Sensitive, ambiguous, and low-confidence candidates wait for your decision.
      </PageIntro>
      {!reviews && !error && <Skeleton label="Loading review candidates…" />}
      {error && <AlertLine onRetry={reload}>{error.message}</AlertLine>}
      {reviews?.length === 0 && (
        <EmptyPanel
          icon={Inbox}
          title="Nothing needs your attention"
          text="Candidates appear here only when the engine cannot safely decide."
        />
      )}
      {reviews && reviews.length > 0 && (
        <section className="flow">
          <div className="memory-section__head">
            <div>
              <h2 className="heading">{isDecided ? "Decided" : "Decision required"}</h2>
              <p>Corvane will not choose truth between conflicting sources.</p>
            </div>
          </div>
          <ul className="memory-reviews">
            {reviews.map((review) => (
              <MemoryReviewCard
                key={review.id}
                listed={review}
                onDecided={() => {
                  // The card goes at once, without waiting for the reload. The spread keeps
                  // `unlisted` until the fresh reply brings a new number. If this was the last
                  // card, the empty panel shows in the meantime, and older candidates that move up
                  // replace it.
                  setData((listed) => ({
                    ...listed,
                    reviews: listed.reviews.filter(({ id }) => id !== review.id),
                  }));
                  // Older statements on the same matter are decided with it.
                  void reload();
                }}
              />
            ))}
          </ul>
          {unlisted > 0 && (
            <p className="note">
              {isDecided
                ? `${pluralize(unlisted, "older decision")} ${unlisted === 1 ? "is" : "are"} not listed here. Your data export has all.`
                : `${pluralize(unlisted, "older candidate")} will follow as you decide on these.`}
            </p>
          )}
        </section>
      )}
    </div>
  );
}

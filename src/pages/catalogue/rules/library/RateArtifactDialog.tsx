/** One to five stars for an artifact, with a comment. */
import { useState } from "react";
import { REVIEW_MAX } from "#common/catalogue/kinds.ts";
import { Button, Dialog, StarRatingInput, TextAreaField, useAction } from "#ui/index.ts";
import { useOutgoingText } from "../../../../lib/drafts/useDraft.ts";
import { useDelay } from "../../../../lib/useDelay.ts";
import { type LibraryRow, rateRow } from "../api.ts";

/**
 * In milliseconds: the thanks stay for 1.2 seconds before the dialog closes by itself.
 */
const THANKS_MS = 1_200;

/**
 * Has two faces: the form, and after a successful submit the thanks. The footer goes with the
 * form, so the same rating cannot be submitted again while the thanks are shown.
 */
export function RateArtifactDialog({ row, onClose }: { row: LibraryRow; onClose(): void }) {
  // Zero means that no star was chosen yet, and keeps Submit disabled.
  const [stars, setStars] = useState(0);
  // Named after the row, so a comment on one artifact does not turn up under another.
  const [comment, setComment, removeSent] = useOutgoingText(`library-rating:${row.id}`);
  const [isThanked, setIsThanked] = useState(false);
  const [sending, closing] = [useAction(), useDelay()];
  // The order matters: if rateRow rejects, the comment is not removed and no thanks appear, so the
  // user can submit again.
  async function submit() {
    await rateRow(row, stars, comment);
    // Passes the comment that was sent, as this call captured it, and not what the field may hold
    // by now.
    removeSent(comment);
    setIsThanked(true);
    closing.start(onClose, THANKS_MS);
  }
  const foot = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button
        variant="primary"
        busy={sending.busy && "Submitting…"}
        disabled={stars === 0}
        onClick={() => sending.run(submit)}
      >
        Submit
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={onClose} size="sm" title="Rate this template" foot={!isThanked && foot}>
      {isThanked ? (
        <p role="status">Thanks for your rating!</p>
      ) : (
        <div className="stack">
          <StarRatingInput value={stars} onRate={setStars} />
          <TextAreaField
            label="Comment"
            rows={3}
            maxLength={REVIEW_MAX}
            placeholder="Optional comment…"
            value={comment}
            onChange={({ target }) => setComment(target.value)}
          />
        </div>
      )}
    </Dialog>
  );
}

/** An item's average, the form for one's own rating, and the reviews of others. */

import { useState } from "react";
import type { RatingSummary, TemplateItem, TemplateReview } from "#common/api/marketplace.ts";
import { REVIEW_MAX } from "#common/catalogue/kinds.ts";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import {
  Avatar,
  Button,
  Card,
  cx,
  LoadingState,
  LoadMore,
  StarRating,
  StarRatingInput,
  useAction,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { usePagedList } from "../../../lib/usePagedList.ts";
import { addressOf, listReviews, rateItem } from "./api.ts";
import { DrawerSection } from "./DrawerSection.tsx";

/**
 * From 451 characters on the counter is marked, as a notice before the input is cut at REVIEW_MAX.
 */
const WARN_REVIEW_LENGTH = 450;

/** The cursor is the number of the next page. */
export function useReviews(item: TemplateItem) {
  // The first call comes without a cursor and so asks for page 1.
  return usePagedList(async (cursor = "1") => {
    // What is left besides the reviews, such as the total, is passed on with the page because
    // Reviews needs it.
    const { reviews, ...figures } = await listReviews(item, Number(cursor));
    // A page with content always names a next one: page 1 with 20 reviews gives "2", and a last
    // page with 2 gives "3". Only an empty page ends the list, which is why Reviews also compares
    // the total.
    return { ...figures, items: reviews, cursor: reviews.length > 0 ? String(Number(cursor) + 1) : null };
  });
}

interface OwnRating {
  /**
   * 0 means that no stars were given yet, and the submit button stays disabled.
   */
  readonly rating: number;
  readonly review: string;
}

/**
 * Holds the unsent rating and reports it through onSubmitted only after the request has succeeded.
 * RatingBox decides whether the form is shown.
 */
function RatingForm({
  item,
  initial,
  onSubmitted,
}: {
  item: TemplateItem;
  initial: OwnRating;
  onSubmitted(own: OwnRating): void;
}) {
  // The draft is keyed by slug, so an unsent text for one item does not turn up under another.
  const [typed, change, removeSent] = useFormDraft(`rating:${item.slug}`, initial);
  const { rating, review } = typed;
  const send = useAction();

  async function submit(): Promise<void> {
    // The address is checked before anything is sent, because an item without one has no route for
    // ratings; the user then reads a message in place of an error from the service.
    const address = addressOf(item);
    if (!address) return send.setError("Rating is unavailable for this item.");
    // This form does not know what was written on an earlier day.
    const written = review.trim() || (initial.review && "") || undefined;
    // Without a truthy result the draft stays and the form remains open, so nothing has to be
    // typed again.
    if (!(await send.run(() => rateItem(address, rating, written)))) return;
    // `typed` is the state from the moment of the click, the same that was sent, and not what may
    // have been typed since.
    removeSent(typed);
    onSubmitted({ rating, review: review.trim() });
  }

  return (
    <>
      <div>
        <p className="field__label">Rate this</p>
        <StarRatingInput label="Rate this" value={rating} onRate={(given) => change({ rating: given })} />
      </div>
      <textarea
        className="input"
        rows={2}
        aria-label="Review"
        placeholder="Optional review… (500 chars max)"
        value={review}
        onChange={(event) => change({ review: event.target.value.slice(0, REVIEW_MAX) })}
      />
      <div className="market-spread">
        <Button small disabled={rating === 0} busy={send.busy && "Submitting…"} onClick={submit}>
          Submit rating
        </Button>
        <span className={cx("note", review.length > WARN_REVIEW_LENGTH && "market-warning")}>
          {review.length}/{REVIEW_MAX}
        </span>
      </div>
      <ActionError text={send.error} />
    </>
  );
}

/**
 * Shows one of three states: read-only for a built-in item, a note for one's own, and for the rest
 * either the form or the confirmation.
 */
export function RatingBox({
  item,
  summary,
  onRated,
}: {
  item: TemplateItem;
  /**
   * Takes precedence over the figures in the item; while it is undefined, the item's own average
   * and count are shown.
   */
  summary: RatingSummary | undefined;
  onRated(): void;
}) {
  const { avg_rating: average, rating_count: count = 0 } = summary ?? item;
  // Kept here because RatingForm leaves the page once the rating is sent. "Edit" mounts it again
  // with these values as its start.
  const [own, setOwn] = useState<OwnRating>({ rating: 0, review: "" });
  const [rated, setRated] = useState(false);
  const isBuiltIn = item.source === "builtin";
  const isOpen = !isBuiltIn && !item.is_own;
  // The average needs a count above 0 and a value other than null or 0. The double negation
  // matters, as React would print a bare 0.
  return (
    <Card padding="sm" className="stack">
      {count > 0 && !!average && (
        <div className="row">
          <span className="named">{formatDecimal(average)}</span>
          <StarRating value={average} count={count} />
          <span className="note">{pluralize(count, "rating")}</span>
        </div>
      )}
      {isBuiltIn && <p className="note">Built-in — ratings are read-only</p>}
      {item.is_own && <p className="note">You published this, so others rate it.</p>}
      {isOpen && rated && (
        <div className="market-spread">
          <span className="market-good" role="status">
            You've rated this ✓
          </span>
          <Button small variant="quiet" onClick={() => setRated(false)}>
            Edit
          </Button>
        </div>
      )}
      {isOpen && !rated && (
        <RatingForm
          item={item}
          initial={own}
          onSubmitted={(given) => {
            setOwn(given);
            setRated(true);
            // Tells the parent that the average and the reviews may have changed.
            onRated();
          }}
        />
      )}
    </Card>
  );
}

/**
 * An empty handle gets "??" as initials and "user" as name, so the row does not look broken.
 */
function Review({ rating, review, author_handle }: TemplateReview) {
  return (
    <li className="market-remark">
      <div className="row">
        <Avatar name={author_handle} initials={author_handle.slice(0, 2) || "??"} size={24} />
        <StarRating value={rating} />
        <span className="note">{author_handle || "user"}</span>
      </div>
      {review && <p className="market-prose">{review}</p>}
    </li>
  );
}

export function Reviews({ reviews }: { reviews: ReturnType<typeof useReviews> }) {
  // The defaults hold until the first page is there. With a total of 22 and 20 items loaded the
  // button says "2 remaining"; once the two are equal it goes, even if the cursor still names a
  // page.
  const { items = [], total = 0 } = reviews.data ?? {};
  return (
    <DrawerSection title="Reviews">
      {reviews.loading && !reviews.data && <LoadingState inline />}
      <QueryError error={reviews.error} onRetry={reviews.reload} />
      {reviews.data && items.length === 0 && <p className="note">No reviews yet. Be the first!</p>}
      {items.length > 0 && (
        <ul>
          {items.map((review) => (
            <Review key={`${review.author_handle} ${review.created_at}`} {...review} />
          ))}
        </ul>
      )}
      <LoadMore
        hasMore={reviews.hasMore && total > items.length}
        loading={reviews.loadingMore}
        onLoadMore={reviews.loadMore}
        label={`Load more (${total - items.length} remaining)`}
      />
    </DrawerSection>
  );
}

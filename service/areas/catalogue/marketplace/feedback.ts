/** What users say of an item: one rating each, with its review, and comments. */
import { randomUUID } from "node:crypto";
import type { MarketplaceComment, RatingSummary, TemplateReview } from "#common/api/marketplace.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { forbidden, notFound } from "../../../errors.ts";
import { createAccessLog } from "../../../services/accessLog.ts";
import { createAccountExport, createRowReader } from "../../../services/accountExport.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { createItems } from "./items.ts";
import { type Item, publicHandleOf } from "./listing.ts";

/**
 * Older comments stay stored and are still exported, but are not listed.
 */
const SHOWN_COMMENTS = 200;

/**
 * The triggers keep each item's sum and count in step with its ratings. Ratings of 4 and 5 give 9
 * and 2; when the 4 becomes a 2, the delete leaves 5 and 1 and the insert makes it 7 and 2. There
 * is no trigger for UPDATE, so changing a rating in place would leave the sum wrong. Ratings that
 * go with a deleted account fire the delete trigger as well.
 */
const STEPS = [
  `CREATE TABLE market_ratings (
    item_key INTEGER NOT NULL REFERENCES market_items ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, rating INTEGER NOT NULL, review TEXT,
    created_at TEXT NOT NULL, PRIMARY KEY (item_key, account_id)
  ) STRICT;
  CREATE INDEX market_ratings_by_account ON market_ratings (account_id);
  CREATE TRIGGER market_rated AFTER INSERT ON market_ratings BEGIN
    UPDATE market_items SET rating_sum = rating_sum + new.rating, rating_count = rating_count + 1 WHERE key = new.item_key;
  END;
  CREATE TRIGGER market_rating_deleted AFTER DELETE ON market_ratings BEGIN
    UPDATE market_items SET rating_sum = rating_sum - old.rating, rating_count = rating_count - 1 WHERE key = old.item_key;
  END;
  CREATE TABLE market_comments (
    id TEXT PRIMARY KEY, item_key INTEGER NOT NULL REFERENCES market_items ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, comment_text TEXT NOT NULL, created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX market_comments_by_item ON market_comments (item_key);
  CREATE INDEX market_comments_by_account ON market_comments (account_id)`,
];

type RatingRow = Omit<TemplateReview, "author_handle"> & { readonly account_id: string };
type CommentRow = Pick<MarketplaceComment, "id" | "comment_text" | "created_at"> & {
  readonly account_id: string;
};

export function createFeedback({ db, now, use }: ServiceContext) {
  const [items, accounts, accessLog] = [use(createItems), use(createAccounts), use(createAccessLog)];
  // Has to come before the statements below, because SQLite cannot prepare one for a table that
  // does not exist yet.
  migrate(db, "market-feedback", STEPS);
  // Yields the bare text: null for a rating without a review, undefined where there is no rating.
  const selectReview = db
    .prepare<[number, string], string | null>(
      "SELECT review FROM market_ratings WHERE item_key = ? AND account_id = ?",
    )
    .pluck();
  const deleteRating = db.prepare("DELETE FROM market_ratings WHERE item_key = ? AND account_id = ?");
  const insertRating = db.prepare("INSERT INTO market_ratings VALUES (?, ?, ?, ?, ?)");
  // Ordered by rowid, not by time. Rating again deletes and inserts the row, so a changed rating
  // moves to the top.
  const selectRatings = db.prepare<[number, number, number], RatingRow>(
    "SELECT account_id, rating, review, created_at FROM market_ratings WHERE item_key = ? ORDER BY rowid DESC LIMIT ? OFFSET ?",
  );
  const insertComment = db.prepare(
    "INSERT INTO market_comments VALUES ($id, $key, $account_id, $comment_text, $created_at)",
  );
  const selectComments = db.prepare<[number], CommentRow>(
    `SELECT id, account_id, comment_text, created_at FROM market_comments WHERE item_key = ? ORDER BY rowid DESC LIMIT ${SHOWN_COMMENTS}`,
  );
  // Asks for the item as well as the id, so a comment cannot be reached through another item.
  const selectCommenter = db
    .prepare<[number, string], string>("SELECT account_id FROM market_comments WHERE item_key = ? AND id = ?")
    .pluck();
  const deleteComment = db.prepare("DELETE FROM market_comments WHERE id = ?");

  // The export names an item by its slug, as the numeric key means nothing outside the database.
  // `table` and `columns` become part of the SQL text, so they must be constants, as in the two
  // calls below.
  const readOwn = (table: string, columns: string) =>
    createRowReader(
      db,
      table,
      `(SELECT slug FROM market_items WHERE key = item_key) AS slug, ${columns}, created_at`,
    );
  const [readRatings, readComments] = [
    readOwn("market_ratings", "rating, review"),
    readOwn("market_comments", "comment_text"),
  ];
  use(createAccountExport).add((accountId) => ({
    marketplace_ratings: readRatings(accountId),
    marketplace_comments: readComments(accountId),
  }));

  const timestamp = () => new Date(now()).toISOString();
  const summarise = ({ avg_rating, rating_count }: Item): RatingSummary => ({ avg_rating, rating_count });

  // The account's id goes out as `user_id`, and name and handle are looked up at each reading, not
  // stored with the comment. The status is fixed because a removed comment is deleted, not marked.
  function toComment({ account_id, ...row }: CommentRow): MarketplaceComment {
    const author = accounts.get(account_id);
    return {
      ...row,
      user_id: account_id,
      display_name: author.name,
      handle: publicHandleOf(author),
      status: "visible",
    };
  }

  return {
    /** A second rating replaces the first. Without a `review` the written one stays; an empty one takes it back. */
    rate(accountId: string, item: Item, stars: number, review?: string): RatingSummary {
      // A null `accountId` marks an item of the built-in catalogue.
      if (item.accountId === null) throw forbidden("Built-in items cannot be rated.");
      if (item.accountId === accountId) throw forbidden("You cannot rate your own item.");
      // One transaction, so that a failed insert also brings back the deleted rating and its
      // review.
      db.transaction(() => {
        // Must be read before the delete, which removes the old review too. Only a missing
        // `review` falls back to it: "" passes through `??`, and `|| null` below then stores null.
        const written = review ?? selectReview.get(item.key, accountId);
        deleteRating.run(item.key, accountId);
        insertRating.run(item.key, accountId, stars, written || null, timestamp());
      })();
      // The item passed in still holds the totals from before; the triggers have changed its row,
      // so it is read again.
      return summarise(items.get(item));
    },

    /** The newest first. */
    listReviews: (item: Item, { page, limit }: { page: number; limit: number }) => ({
      ...summarise(item),
      total: item.rating_count,
      reviews: selectRatings.all(item.key, limit, (page - 1) * limit).map(
        ({ account_id, ...row }): TemplateReview => ({
          ...row,
          author_handle: publicHandleOf(accounts.get(account_id)),
        }),
      ),
    }),

    listComments: ({ key }: Item): MarketplaceComment[] => selectComments.all(key).map(toComment),

    addComment(accountId: string, { key }: Item, text: string): MarketplaceComment {
      // The same row is stored and returned, so the answer needs no second read.
      const row = { id: randomUUID(), account_id: accountId, comment_text: text, created_at: timestamp() };
      insertComment.run({ ...row, key });
      return toComment(row);
    },

    /** Checks the right: the comment's author, or an administrator. */
    removeComment(account: Account, { key }: Item, id: string): void {
      const authorId = selectCommenter.get(key, id);
      if (!authorId) throw notFound();
      if (authorId !== account.id && !account.is_admin)
        throw forbidden("Only its author or an administrator can hide a comment.");
      deleteComment.run(id);
      // Only a removal by somebody other than the author is logged, which here means an
      // administrator.
      if (authorId !== account.id) accessLog.addChange(account.id, "comment.remove");
    },
  };
}

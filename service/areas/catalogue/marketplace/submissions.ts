/** The way of an item into the marketplace: a draft, the review queue, and an administrator's decision. */
import type { ModerationQueueItem } from "#common/api/admin/moderation.ts";
import type { SavedSubmission, TemplateSubmission } from "#common/api/marketplace.ts";
import { isOffered, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { asRecord } from "#common/normalise.ts";
import { migrate } from "#node/database.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, notFound, refuse } from "../../../errors.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { BUILT_IN_ARTIFACTS } from "../../../services/artifacts/builtIn.ts";
import { readPlaybook } from "../../../services/artifacts/playbook.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createQueueNotices } from "../../../services/notifications/queueNotices.ts";
import { createListLimit } from "../../../services/wholeLists.ts";
import { createItems } from "./items.ts";
import { type Listing, publicHandleOf } from "./listing.ts";
import type { UnsignedListing } from "./readListing.ts";

const MAX_PENDING_PER_ACCOUNT = 50;
const FIRST_PROMPT_VERSION = "1.0.0";
/** The oldest make room. */
const KEPT_DRAFTS = 50;
const MAX_UNLISTED_PER_ACCOUNT = 200;

interface Row {
  readonly account_id: string;
  readonly is_pending: 0 | 1;
  readonly listing: string;
}

/** `given` is what the author sent, which the submission form opens again. */
type StoredListing = Listing & { readonly given?: TemplateSubmission };

function listingOf(row: Row): Listing {
  const { given: _, ...listing } = JSON.parse(row.listing) as StoredListing;
  return listing;
}
const slugTaken = (slug: string) =>
  refuse(409, "SLUG_TAKEN", `The id "${slug}" is taken. Choose another one.`);

function pathOf({ kind, slug }: Listing): string {
  if (kind === PROMPT_KIND) return `/app/prompts/${slug}`;
  return kind === PRIVACY_PACK_KIND ? `/app/marketplace?kind=${kind}` : "/app/marketplace?source=community";
}

export function createSubmissions(context: ServiceContext) {
  const { db, use } = context;
  const [accounts, items, notifications] = [use(createAccounts), use(createItems), use(createNotifications)];
  const notices = createQueueNotices(context, {
    kind: "review_request",
    title: "A submission waits for your review",
    body: "Nothing is in the marketplace before you approve it.",
    path: "/app/admin/moderation",
  });
  migrate(db, "market-submissions", [
    `CREATE TABLE market_submissions (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, slug TEXT NOT NULL, is_pending INTEGER NOT NULL,
      listing TEXT NOT NULL, PRIMARY KEY (account_id, slug)
    ) STRICT;
    CREATE UNIQUE INDEX market_submissions_pending ON market_submissions (slug) WHERE is_pending`,
  ]);
  const select = <Params extends unknown[]>(where: string) =>
    db.prepare<Params, Row>(`SELECT * FROM market_submissions WHERE ${where} ORDER BY rowid`);
  const selectOwn = select<[string]>("account_id = ?");
  const selectOne = select<[string, string]>("account_id = ? AND slug = ?");
  const selectPending = select<[string]>("is_pending AND slug = ?");
  const selectQueue = select<[]>("is_pending");
  const countPending = db
    .prepare<[string], number>("SELECT count(*) FROM market_submissions WHERE account_id = ? AND is_pending")
    .pluck();
  const trimDrafts = db.prepare(
    `DELETE FROM market_submissions WHERE rowid IN (
       SELECT rowid FROM market_submissions WHERE account_id = ? AND NOT is_pending ORDER BY rowid DESC LIMIT -1 OFFSET ${KEPT_DRAFTS}
     )`,
  );
  const countUnlisted = db
    .prepare<[string], number>("SELECT count(*) FROM market_items WHERE account_id = ? AND NOT is_listed")
    .pluck();
  const put = db.prepare("INSERT OR REPLACE INTO market_submissions VALUES (?, ?, ?, ?)");
  const requireRoom = createListLimit<[string]>(db, {
    table: "(SELECT slug AS id, account_id, listing FROM market_submissions)",
    content: "listing",
    which: "account_id = ?",
  });
  const removeOwn = db.prepare("DELETE FROM market_submissions WHERE account_id = ? AND slug = ?");
  const remove = db.prepare("DELETE FROM market_submissions WHERE is_pending AND slug = ?");

  use(createAccountExport).add((accountId) => ({
    marketplace_submissions: selectOwn
      .all(accountId)
      .map((row) => ({ ...listingOf(row), status: row.is_pending ? "pending_review" : "draft" })),
  }));

  function requireFreeSlug(accountId: string, { slug, kind, version }: UnsignedListing): void {
    const pending = selectPending.get(slug);
    // What waits cannot be replaced, or an administrator could approve other content than they read.
    if (pending?.account_id === accountId && (kind !== PROMPT_KIND || version !== FIRST_PROMPT_VERSION))
      throw refuse(409, "in_review", `"${slug}" is waiting for review already.`);
    if (pending) throw slugTaken(slug);
    const published = items.find(slug);
    if (!published) return;
    // A prompt's slug comes from its name, so a second one of that name is no new version.
    const isNewPrompt = kind === PROMPT_KIND && version === FIRST_PROMPT_VERSION;
    if (published.accountId !== accountId || published.kind !== kind || isNewPrompt) throw slugTaken(slug);
    if (
      version.localeCompare(published.version, "en", { numeric: true }) <= 0 &&
      !published.version.startsWith(`${version}-`)
    )
      throw refuse(
        409,
        "version_taken",
        `Version ${published.version} is published. Give this one a higher number.`,
      );
  }

  function requireMembers({ members }: UnsignedListing): void {
    if (members?.length === 0)
      throw badRequest('A pack needs "constituent_slugs": the ids of marketplace items.');
    for (const slug of members ?? []) {
      const member = items.find(slug);
      if (!member?.isListed || member.kind === "pack" || !isOffered(member.kind))
        throw badRequest(`"${slug}" is not a marketplace item that a pack can hold.`);
    }
  }

  /** A playbook's steps name artifacts by their ids, which lead to nothing in another library. */
  function requireWholePlaybook({ kind, body }: UnsignedListing): void {
    if (kind !== "playbook") return;
    const { steps } = readPlaybook(asRecord(body), createReport());
    const own = steps.filter(
      ({ kind, ref_id }) =>
        !BUILT_IN_ARTIFACTS.some(
          (builtIn) => builtIn.kind === kind && [builtIn.id, builtIn.artifact_id].includes(ref_id),
        ),
    );
    if (own.length > 0)
      throw badRequest(
        `Others would get nothing of ${own.map(({ name, ref_id }) => `"${name || ref_id}"`).join(", ")}: only your library holds that. Take these steps out, and write their words, which "Run preview" shows, into the playbook's "prompt".`,
      );
  }

  function store(
    author: Account,
    listing: UnsignedListing,
    isPending: boolean,
    given?: TemplateSubmission,
  ): void {
    requireFreeSlug(author.id, listing);
    if (isPending) requireMembers(listing);
    if (isPending) requireWholePlaybook(listing);
    if (isPending && (countPending.get(author.id) ?? 0) >= MAX_PENDING_PER_ACCOUNT)
      throw refuse(
        409,
        "too_many_submissions",
        `An account may have ${MAX_PENDING_PER_ACCOUNT} submissions in review.`,
      );
    // Nobody could review it, nor read it before they install it.
    const stored = dropInvisible(JSON.stringify({ ...listing, author: publicHandleOf(author), given }));
    requireRoom(listing.slug, Buffer.byteLength(stored), author.id);
    put.run(author.id, listing.slug, Number(isPending), stored);
    trimDrafts.run(author.id);
    if (isPending) notices.tell(accounts.listAdministrators());
  }

  function getPending(slug: string): Row {
    const row = selectPending.get(slug);
    if (!row) throw notFound("This submission is not waiting for review.");
    return row;
  }
  /** Its author has no other copy, and may mend it. */
  const toDraft = ({ account_id, listing }: Row, slug: string) => put.run(account_id, slug, 0, listing);

  return {
    /** Replaces the author's own draft of that slug. A draft reserves nothing. */
    saveDraft: (author: Account, listing: UnsignedListing, given?: TemplateSubmission): void =>
      store(author, listing, false, given),
    submit: (author: Account, listing: UnsignedListing): void => store(author, listing, true),
    submitDraft(author: Account, slug: string): void {
      const row = selectOne.get(author.id, slug);
      if (!row) throw notFound("There is no such draft.");
      const { given } = JSON.parse(row.listing) as StoredListing;
      if (!row.is_pending) store(author, listingOf(row), true, given);
    },

    /** The last saved first. */
    listOwn: (accountId: string): SavedSubmission[] =>
      selectOwn
        .all(accountId)
        .reverse()
        .map((row) => {
          const { given, slug, kind, name, body, yaml } = JSON.parse(row.listing) as StoredListing;
          const text = given ? undefined : kind === PROMPT_KIND ? String(body) : yaml;
          return { id: slug, kind, name, status: row.is_pending ? "pending_review" : "draft", given, text };
        }),
    /** Deletes a draft. What waits for review becomes one. */
    takeBack(accountId: string, slug: string): void {
      const row = selectOne.get(accountId, slug);
      if (!row) throw notFound("There is no such draft.");
      if (row.is_pending) toDraft(row, slug);
      else removeOwn.run(accountId, slug);
    },

    /** Without a review: only who is given its address finds it. */
    publishUnlisted(author: Account, listing: UnsignedListing): void {
      requireFreeSlug(author.id, listing);
      if ((countUnlisted.get(author.id) ?? 0) >= MAX_UNLISTED_PER_ACCOUNT)
        throw refuse(
          409,
          "too_many_submissions",
          `An account may have ${MAX_UNLISTED_PER_ACCOUNT} unlisted items.`,
        );
      items.publish(author.id, { ...listing, author: publicHandleOf(author), isListed: false });
    },

    /** The oldest first. */
    listQueue(): ModerationQueueItem[] {
      notices.noteLook();
      return selectQueue.all().map((row) => {
        const { slug, kind, name, author, version, description, body } = listingOf(row);
        return {
          id: slug,
          slug,
          kind,
          name,
          description,
          body,
          author_handle: `@${author}`,
          current_version: version,
          content_hash: sha256Hex(row.listing),
        };
      });
    },

    /** With the hash of what the administrator has read, nothing else is published. */
    approve(slug: string, contentHash?: string): void {
      const pending = getPending(slug);
      if (contentHash && sha256Hex(pending.listing) !== contentHash)
        throw refuse(
          409,
          "submission_changed",
          "Its author has sent another one since. Reload the page to read it.",
        );
      const listing = listingOf(pending);
      db.transaction(() => {
        remove.run(slug);
        items.publish(pending.account_id, listing);
      })();
      notifications.notify(pending.account_id, {
        kind: "submission_reviewed",
        title: "Your submission was approved",
        body: `"${listing.name}" ${listing.version} is now in the marketplace.`,
        path: pathOf(listing),
      });
    },

    reject(slug: string, reason = ""): void {
      const pending = getPending(slug);
      toDraft(pending, slug);
      const { kind, name, version } = listingOf(pending);
      notifications.notify(pending.account_id, {
        kind: "submission_reviewed",
        title: "Your submission was rejected",
        body: `"${name}" ${version} was not published, and is among your drafts. ${reason}`.trim(),
        path: kind === PROMPT_KIND ? "/app/prompts" : "/app/marketplace",
      });
    },
  };
}

/** The published items, each in its newest version, with who installed or saved them. Built-in ones are rows like any other. */
import type { ItemSort } from "#common/api/marketplace.ts";
import { findBuiltInItem } from "#common/catalogue/builtIn.ts";
import { OFFERED_KINDS } from "#common/catalogue/kinds.ts";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { forbidden, notFound } from "../../../errors.ts";
import { createAccessLog } from "../../../services/accessLog.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { isIndexedByTrigrams, matchPieces } from "../../../services/search/trigrams.ts";
import { BUILT_IN_LISTINGS } from "./builtInListings.ts";
import { type Item, type Listing, publicHandleOf } from "./listing.ts";

/**
 * Keeps each item in three tables under one key: `market_items` has the columns that searches
 * filter and sort on, `market_listings` the whole listing as JSON, and `market_words` the
 * lower-case text for searching. `publish` writes all three, and every read joins the first two
 * and goes through `fromRow`. A search finds only keys, in order, and the items are then loaded
 * one by one. Before anything is returned to callers, the tables are migrated, the statements
 * prepared and the built-in listings brought up to date, in that order.
 */
const WEEK_MS = 7 * DAY_MS;
/**
 * Words after the twelfth are dropped, so a longer search is decided by its first twelve.
 */
const MAX_SEARCH_WORDS = 12;

// Triggers keep the counts, so they also follow when an account is deleted.
const STEPS = [
  `CREATE TABLE market_items (
    key INTEGER PRIMARY KEY, slug TEXT NOT NULL UNIQUE, account_id TEXT REFERENCES accounts ON DELETE CASCADE,
    kind TEXT NOT NULL, is_listed INTEGER NOT NULL, is_featured INTEGER NOT NULL, is_verified INTEGER NOT NULL,
    published_at INTEGER NOT NULL, install_count INTEGER NOT NULL DEFAULT 0, rating_sum INTEGER NOT NULL DEFAULT 0,
    rating_count INTEGER NOT NULL DEFAULT 0, tags TEXT NOT NULL, audience TEXT NOT NULL, categories TEXT NOT NULL
  ) STRICT;
  CREATE INDEX market_items_by_account ON market_items (account_id);
  CREATE TABLE market_listings (
    item_key INTEGER PRIMARY KEY REFERENCES market_items ON DELETE CASCADE, listing TEXT NOT NULL
  ) STRICT;
  CREATE VIRTUAL TABLE market_words USING fts5(words, tokenize = 'trigram');
  CREATE TRIGGER market_item_deleted AFTER DELETE ON market_items BEGIN
    DELETE FROM market_words WHERE rowid = old.key;
  END;
  CREATE TABLE market_installs (
    item_key INTEGER NOT NULL REFERENCES market_items ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, installed_at INTEGER NOT NULL,
    PRIMARY KEY (item_key, account_id)
  ) STRICT;
  CREATE INDEX market_installs_by_account ON market_installs (account_id);
  CREATE TRIGGER market_installed AFTER INSERT ON market_installs BEGIN
    UPDATE market_items SET install_count = install_count + 1 WHERE key = new.item_key;
  END;
  CREATE TRIGGER market_install_deleted AFTER DELETE ON market_installs BEGIN
    UPDATE market_items SET install_count = install_count - 1 WHERE key = old.item_key;
  END`,
  `ALTER TABLE market_items ADD COLUMN score_sum INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE market_items ADD COLUMN score_count INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE market_scores (
    key INTEGER PRIMARY KEY, item_key INTEGER NOT NULL REFERENCES market_items ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, model TEXT NOT NULL, score INTEGER NOT NULL,
    grades TEXT NOT NULL, graded_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX market_scores_by_item ON market_scores (item_key);
  CREATE INDEX market_scores_by_account ON market_scores (account_id);
  CREATE TRIGGER market_scored AFTER INSERT ON market_scores BEGIN
    UPDATE market_items SET score_sum = score_sum + new.score, score_count = score_count + 1 WHERE key = new.item_key;
  END;
  CREATE TRIGGER market_score_deleted AFTER DELETE ON market_scores BEGIN
    UPDATE market_items SET score_sum = score_sum - old.score, score_count = score_count - 1 WHERE key = old.item_key;
  END`,
];

const MOST_INSTALLED = "install_count DESC";
/**
 * `key` is the column of the outer `market_items` row, as installs have none of that name. It
 * serves both as an order and as a filter, and needs `$weekAgo` bound.
 */
const WEEKLY_INSTALLS =
  "(SELECT count(*) FROM market_installs WHERE item_key = key AND installed_at > $weekAgo)";
/**
 * The factor 1.0 keeps SQLite from dividing whole numbers: a sum of 9 from 2 ratings gives 4.5,
 * not 4. Without ratings the division by zero gives NULL, which sorts last when descending. At
 * equal averages, 50 from 10 stands before 5 from 1.
 */
const BEST_RATED = "1.0 * rating_sum / rating_count DESC, rating_count DESC";
/**
 * Built-in items are stored with the time 0, so they come after what accounts have published, and
 * the key decides among them.
 */
const NEWEST = "published_at DESC, key DESC";
/** Items of other kinds were published while the catalogue still listed them. */
const IS_OFFERED = `kind IN (${OFFERED_KINDS.map((kind) => `'${kind}'`).join(", ")})`;
/**
 * These texts are put into the SQL as they are, so they must stay constants. An item without
 * scores has NULL as its quotient and falls behind all that have one.
 */
const ORDERS: Record<ItemSort, string> = {
  popular: MOST_INSTALLED,
  downloads: MOST_INSTALLED,
  trending: `${WEEKLY_INSTALLS} DESC`,
  rating: BEST_RATED,
  // Among those that nobody has tested, the ratings decide.
  score: `1.0 * score_sum / score_count DESC, ${BEST_RATED}, ${NEWEST}`,
  newest: NEWEST,
  recent: NEWEST,
  verified: `is_verified DESC, ${MOST_INSTALLED}`,
};

/**
 * A filter that is left out adds no condition, and those given must all hold. An empty `kinds`
 * list still counts as given and finds nothing, while an empty `exceptKinds` excludes nothing.
 */
export interface ItemQuery {
  readonly kinds?: readonly string[] | undefined;
  readonly exceptKinds?: readonly string[] | undefined;
  readonly source?: "builtin" | "community" | undefined;
  readonly onlyFeatured?: boolean;
  /**
   * Installed by anybody, not by `accountId`. With the order `trending`, only installs of the last
   * seven days count.
   */
  readonly onlyInstalled?: boolean;
  readonly audience?: string | undefined;
  /**
   * Compared whole and with its case, unlike the words of `search`.
   */
  readonly tag?: string | undefined;
  readonly category?: string | undefined;
  /** Each word must stand in the slug, name, description or tags. An item's exact slug finds it first, also an unlisted one. */
  readonly search?: string | undefined;
  /** The unlisted items that are theirs, or that they saved, stand in front. */
  readonly accountId?: string | undefined;
  readonly sort?: ItemSort;
  readonly limit: number;
  readonly offset?: number;
}

/**
 * Flags come from SQLite as 0 or 1. The counts are columns because triggers change them, while
 * `listing` stays as it was last published.
 */
interface Row {
  readonly key: number;
  readonly account_id: string | null;
  readonly is_featured: 0 | 1;
  readonly install_count: number;
  readonly rating_sum: number;
  readonly rating_count: number;
  readonly score_sum: number;
  readonly score_count: number;
  readonly listing: string;
}

/**
 * Callers append their own WHERE. The inner join leaves out an item that has no listing yet, which
 * `publish` relies on for a new one.
 */
const SELECT = `SELECT key, account_id, is_featured, install_count, rating_sum, rating_count, score_sum, score_count, listing
  FROM market_items JOIN market_listings ON item_key = key`;

/**
 * Without the checks for a count of zero, the mean would be NaN instead of null. Scores are
 * rounded, so 250 from 3 runs gives 83; the average rating keeps its fraction.
 */
const fromRow = (row: Row): Item => ({
  ...(JSON.parse(row.listing) as Listing),
  key: row.key,
  accountId: row.account_id,
  isFeatured: row.is_featured === 1,
  installCount: row.install_count,
  rating_count: row.rating_count,
  score: row.score_count > 0 ? Math.round(row.score_sum / row.score_count) : null,
  avg_rating: row.rating_count > 0 ? row.rating_sum / row.rating_count : null,
});

/** Only fixed texts go into the SQL; every value is a parameter. */
function buildSearch(query: ItemQuery, now: number) {
  const { kinds, exceptKinds, source, audience, tag, category, sort = "popular", limit, offset = 0 } = query;
  // Control characters become spaces, so a tab or line break separates words too. Lower case is
  // needed because `instr` heeds case and the stored words are in lower case.
  const search =
    query.search
      ?.replace(/\p{Cc}/gu, " ")
      .trim()
      .toLowerCase() ?? "";
  // Splitting an empty text gives one empty string. Filtering it out leaves no words, and then the
  // word table is not joined at all.
  const words = search.split(/\s+/).filter(Boolean).slice(0, MAX_SEARCH_WORDS);
  // The index only narrows the candidates. Words that it cannot serve are left out here and are
  // still checked by `instr` below; if none remains, the MATCH condition is dropped.
  const match = words.filter(isIndexedByTrigrams).map(matchPieces).join(" ");
  // The first two conditions always apply, and filters that were not given are falsy and fall out.
  // The last one demands that no word is missing: for "tax de", an item whose text holds "tax" but
  // not "de" is dropped.
  const conditions = [
    "(is_listed OR slug = $search OR account_id = $accountId OR key IN (SELECT item_key FROM market_installs WHERE account_id = $accountId))",
    IS_OFFERED,
    kinds && "kind IN (SELECT value FROM json_each($kinds))",
    exceptKinds && "kind NOT IN (SELECT value FROM json_each($exceptKinds))",
    source && (source === "builtin" ? "account_id IS NULL" : "account_id IS NOT NULL"),
    query.onlyFeatured && "is_featured",
    query.onlyInstalled && `${sort === "trending" ? WEEKLY_INSTALLS : "install_count"} > 0`,
    audience && "$audience IN (SELECT value FROM json_each(audience))",
    tag && "$tag IN (SELECT value FROM json_each(tags))",
    category && "$category IN (SELECT value FROM json_each(categories))",
    match && "market_words MATCH $match",
    words.length > 0 && "NOT EXISTS (SELECT 1 FROM json_each($words) WHERE instr(words, value) = 0)",
  ].filter(Boolean);
  // In SQLite, CROSS JOIN fixes the order of the loops, so the word table is read first and the
  // items are looked up by key. `match` is empty whenever `words` is, so no condition names the
  // word table without this join.
  const from =
    words.length > 0 ? "market_words CROSS JOIN market_items ON key = market_words.rowid" : "market_items";
  // An exact slug comes first, then unlisted items, as 0 sorts before 1. The closing `key` makes
  // the order total, so that items with equal counts do not change places between pages.
  return {
    sql: `SELECT key FROM ${from} WHERE ${conditions.join(" AND ")}
      ORDER BY slug = $search DESC, is_listed, ${ORDERS[sort]}, key LIMIT $limit OFFSET $offset`,
    values: {
      search,
      audience,
      tag,
      category,
      accountId: query.accountId,
      limit,
      offset,
      kinds: JSON.stringify(kinds),
      exceptKinds: JSON.stringify(exceptKinds),
      match,
      words: JSON.stringify(words),
      weekAgo: now - WEEK_MS,
    },
  };
}

export function createItems({ db, now, use }: ServiceContext) {
  const accounts = use(createAccounts);
  const accessLog = use(createAccessLog);
  // Must come before the statements below: SQLite cannot prepare one whose tables do not exist
  // yet.
  migrate(db, "market-items", STEPS);
  const selectBySlug = db.prepare<[string], Row>(`${SELECT} WHERE slug = ?`);
  const selectByKey = db.prepare<[number], Row>(`${SELECT} WHERE key = ?`);
  const selectOwn = db.prepare<[string], Row>(`${SELECT} WHERE account_id = ? ORDER BY key`);
  // Installs of a pack can share a millisecond. The rowid then puts the later insert first, so the
  // pack, counted after its members, stands above them.
  const selectInstalledKeys = db
    .prepare<[string], number>(
      "SELECT item_key FROM market_installs WHERE account_id = ? ORDER BY installed_at DESC, rowid DESC",
    )
    .pluck();
  const selectTags = db
    .prepare<[number], string>(
      "SELECT value FROM market_items, json_each(tags) WHERE is_listed GROUP BY value ORDER BY count(*) DESC, value LIMIT ?",
    )
    .pluck();
  // An update rather than a replacement, since replacing the row would delete it and its installs
  // and scores with it. `IS` also matches NULL with NULL, which `=` would not, so built-in items
  // can be updated. When the slug belongs to somebody else, nothing is changed and no key comes
  // back.
  const upsertItem = db
    .prepare<Record<string, unknown>, number>(
      `INSERT INTO market_items (slug, account_id, kind, is_listed, is_featured, is_verified, published_at, tags, audience, categories)
       VALUES ($slug, $accountId, $kind, $isListed, $isFeatured, $isVerified, $publishedAt, $tags, $audience, $categories)
       ON CONFLICT (slug) DO UPDATE SET is_listed = $isListed, is_featured = $isFeatured, is_verified = $isVerified,
         published_at = $publishedAt, tags = $tags, audience = $audience, categories = $categories
       WHERE account_id IS $accountId
       RETURNING key`,
    )
    .pluck();
  // The delete trigger takes each score out of `score_sum` and `score_count`, so nothing has to be
  // reset by hand.
  const forgetScores = db.prepare("DELETE FROM market_scores WHERE item_key = ?");
  const putListing = db.prepare("INSERT OR REPLACE INTO market_listings VALUES (?, ?)");
  // The rowid is the item's key; the search join and the trigger that clears deleted items depend
  // on that.
  const putWords = db.prepare("INSERT OR REPLACE INTO market_words (rowid, words) VALUES (?, ?)");
  // A repeated install is ignored, so the trigger does not count it again and `installed_at` keeps
  // the time of the first.
  const insertInstall = db.prepare("INSERT OR IGNORE INTO market_installs VALUES (?, ?, ?)");

  /** A new version keeps the item's installs, ratings and comments. Another author's slug is left alone. */
  function publish(accountId: string | null, listing: Listing): void {
    const { slug, kind, name, description, tags } = listing;
    const key = upsertItem.get({
      slug,
      kind,
      accountId,
      isListed: Number(listing.isListed),
      isVerified: Number(listing.isVerified),
      isFeatured: Number(accountId === null && findBuiltInItem(slug)?.featured),
      publishedAt: accountId === null ? 0 : now(),
      tags: JSON.stringify(tags),
      audience: JSON.stringify(listing.audience),
      categories: JSON.stringify(listing.categories),
    });
    // The slug is another author's: leave before their listing, words or scores are touched.
    if (key === undefined) return;
    // The runs have graded the version before.
    const earlier = selectByKey.get(key);
    // Has to run before `putListing`, while the stored listing is still the previous one.
    // Publishing the same version again keeps its scores.
    if (earlier && fromRow(earlier).version !== listing.version) forgetScores.run(key);
    putListing.run(key, JSON.stringify(listing));
    putWords.run(key, [slug, name, description, ...tags].join(" ").toLowerCase());
  }
  const selectBuiltIn = db
    .prepare<[], string>("SELECT slug FROM market_items WHERE account_id IS NULL")
    .pluck();
  // Listing, installs and scores go by cascade, and the words by a trigger.
  const remove = db.prepare("DELETE FROM market_items WHERE slug = ?");
  /** Most starts change nothing. Whoever changes what `publish` makes of a listing forgets the stored ones in a step. */
  function isStored(listing: Listing): boolean {
    // The JSON is compared as text, so even a changed order of keys counts as a change. The
    // featured flag is compared separately because the listing does not contain it.
    const row = selectBySlug.get(listing.slug);
    const isFeatured = findBuiltInItem(listing.slug)?.featured === true;
    return row?.listing === JSON.stringify(listing) && (row.is_featured === 1) === isFeatured;
  }
  // Brings the built-in rows in line with the code: new or changed listings are published, and
  // those no longer shipped are removed with their installs. `all` reads every slug before the
  // first deletion.
  db.transaction(() => {
    for (const listing of BUILT_IN_LISTINGS) if (!isStored(listing)) publish(null, listing);
    const present = new Set(BUILT_IN_LISTINGS.map(({ slug }) => slug));
    for (const slug of selectBuiltIn.all()) if (!present.has(slug)) remove.run(slug);
  })();

  /** Signed with the author's present name: one that they have given up must not stay in public. */
  function signItem(row: Row): Item {
    const item = fromRow(row);
    return item.accountId ? { ...item, author: publicHandleOf(accounts.get(item.accountId)) } : item;
  }
  // Only for keys just read from the tables; there is no check for a missing row.
  const getByKey = (key: number) => signItem(selectByKey.get(key) as Row);
  // Finds unlisted items too, so callers that care must look at `isListed`.
  function find(slug: string): Item | undefined {
    const row = selectBySlug.get(slug);
    return row && signItem(row);
  }
  /** All that installing it puts into a library. A pack's own document only names its members. */
  const readDocuments = ({ yaml, members = [] }: Item): string =>
    [yaml, ...members.flatMap((slug) => find(slug)?.yaml ?? [])]
      .map((text) => text.trimEnd())
      .join("\n---\n");
  /** The newest first. */
  const listInstalled = (accountId: string): Item[] => selectInstalledKeys.all(accountId).map(getByKey);

  use(createAccountExport).add((accountId) => ({
    marketplace_items: selectOwn.all(accountId).map(({ listing }) => JSON.parse(listing)),
    marketplace_installs: listInstalled(accountId).map(({ slug }) => slug),
  }));

  return {
    find,
    readDocuments,
    // One transaction, so that an item never stands there with the listing or words of another
    // version.
    publish: (accountId: string, listing: Listing): void => db.transaction(publish)(accountId, listing),
    listInstalled,

    /** Checks the right. Its saves, ratings and comments go with it; copies in other libraries stay. */
    withdraw({ id, is_admin }: Account, item: Item): void {
      // Applies to administrators as well. The next start would publish a shipped item again
      // anyway.
      if (item.accountId === null) throw forbidden("Built-in items cannot be withdrawn.");
      if (item.accountId !== id && !is_admin)
        throw forbidden("Only its author or an administrator can withdraw this.");
      remove.run(item.slug);
      // Only an administrator acting on somebody else's item is logged, not authors withdrawing
      // their own.
      if (item.accountId !== id) accessLog.addChange(id, "marketplace_item.withdraw");
    },

    /** A version that has been replaced is not found: nobody installs other content than they were shown. */
    get({ slug, version = "latest", kind }: { slug: string; version?: string; kind?: string }): Item {
      // With 1.2.0 stored, a request for 1.1.0 is refused, while "latest" takes whatever is there.
      // A wrong kind gets the same answer as an unknown slug.
      const item = find(slug);
      if (!item || (kind !== undefined && kind !== item.kind)) throw notFound("There is no such item.");
      if (version !== "latest" && version !== item.version)
        throw notFound("This version is not the item's current one. Reload the page.");
      return item;
    },

    search(query: ItemQuery): Item[] {
      // The SQL depends on the filters given, so it is prepared anew for each search.
      const { sql, values } = buildSearch(query, now());
      return db.prepare<object, number>(sql).pluck().all(values).map(getByKey);
    },

    /** The most used first. */
    listTags: (limit: number): string[] => selectTags.all(limit),

    /** An account counts once. */
    countInstall: (accountId: string, { key }: Item): void => void insertInstall.run(key, accountId, now()),
  };
}

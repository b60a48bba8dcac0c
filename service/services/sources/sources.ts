/** Texts and web pages that the user has added for answers to draw on. Their content is stored encrypted. */

import { randomUUID } from "node:crypto";
import type { SourceRecord } from "#common/api/sources.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { hideSecretsInTitle } from "#common/redaction/titles.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, notFound, Refusal, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createEncryption } from "../encryption.ts";
import { createGradualDeletion } from "../gradualDeletion.ts";
import { createAccountPeople } from "../people.ts";
import { createProjects } from "../projects.ts";
import { createScheduler } from "../scheduler.ts";
import { INDEXED_LENGTH } from "../search/blindIndex.ts";
import { createSourceReader } from "./reader.ts";

/**
 * Deleting a project deletes the sources in it, so those that should outlive it have to be moved
 * out first. The second step drops the trigger together with the word table that it deletes from.
 */
const STEPS = [
  `CREATE TABLE sources (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    project_id TEXT REFERENCES projects (id) ON DELETE CASCADE, type TEXT NOT NULL, title TEXT, url TEXT,
    status TEXT NOT NULL, error TEXT, size INTEGER NOT NULL DEFAULT 0, ingested_at INTEGER, content BLOB
  ) STRICT;
  CREATE INDEX sources_by_account ON sources (account_id, key);
  CREATE INDEX sources_by_project ON sources (project_id) WHERE project_id IS NOT NULL;
  CREATE VIRTUAL TABLE source_words USING fts5(tokens, content = '', contentless_delete = 1);
  CREATE TRIGGER sources_deleted AFTER DELETE ON sources BEGIN
    DELETE FROM source_words WHERE rowid = old.key;
  END`,
  "DROP TRIGGER sources_deleted; DROP TABLE source_words",
  // For those who had left a team before `releaseOfLeavers` was there.
  `UPDATE sources SET project_id = NULL WHERE project_id IN (
    SELECT id FROM projects WHERE team_id NOT NULL AND NOT EXISTS (
      SELECT 1 FROM space_members WHERE space_id = projects.team_id AND account_id = sources.account_id))`,
];

/**
 * A source without its content, which is fetched separately by `key`, so that lists don't load the
 * encrypted texts.
 */
export interface SourceRow {
  readonly key: number;
  readonly id: string;
  readonly account_id: string;
  readonly project_id: string | null;
  readonly project_title: string | null;
  readonly type: string;
  readonly title: string | null;
  readonly url: string | null;
  readonly status: string;
  readonly error: string | null;
  /**
   * Bytes of the text in UTF-8 before encryption; 0 until a text has been stored.
   */
  readonly size: number;
  readonly ingested_at: number | null;
}

export interface NewSource {
  readonly type: string;
  readonly projectId: string | null;
  readonly title?: string | undefined;
  /** Either an address to read, or the text itself. */
  readonly from: { readonly url: string } | { readonly text: string };
}

const COLUMNS = `key, id, account_id, project_id, type, title, url, status, error, size, ingested_at,
  (SELECT projects.title FROM projects WHERE projects.id = sources.project_id) AS project_title`;
const JOB = "source";
const MAX_SOURCES = 500;
const ONLY_BEGINNING = `Only its first ${INDEXED_LENGTH.toLocaleString("en")} characters were read. Answers know nothing of the rest: paste it as further sources.`;

/**
 * Leaves out the internal key and the account. A source without a project has the scope "user".
 */
const toRecord = (row: SourceRow): SourceRecord => ({
  id: row.id,
  title: row.title,
  source_url: row.url,
  type: row.type,
  status: row.status,
  scope: row.project_id ? "project" : "user",
  project_title: row.project_title,
  content_size: row.size,
  ingested_at: row.ingested_at === null ? null : isoDate(row.ingested_at),
  error_message: row.error,
});

/**
 * A source starts as "pending". Pasted text makes it "ready" at once; an address goes through a
 * scheduled job, which sets "ingesting" and then "ready" or "error". The migration has to come
 * before the statements below, since preparing them needs the table.
 */
export function createSources({ db, now, use }: ServiceContext) {
  const encryption = use(createEncryption);
  const [scheduler, reader] = [use(createScheduler), use(createSourceReader)];
  const projects = use(createProjects);
  migrate(db, "sources", STEPS);
  const readListeners: ((source: SourceRow) => void)[] = [];

  const insert = db.prepare(
    "INSERT INTO sources (id, account_id, project_id, type, title, url, status) VALUES (?, ?, ?, ?, ?, ?, 'pending')",
  );
  const one = db.prepare<[string], SourceRow>(`SELECT ${COLUMNS} FROM sources WHERE id = ?`);
  const ofAccount = db.prepare<[string], SourceRow>(
    `SELECT ${COLUMNS} FROM sources WHERE account_id = ? ORDER BY key DESC`,
  );
  const content = db.prepare<[number], Buffer | null>("SELECT content FROM sources WHERE key = ?").pluck();
  const setStatus = db.prepare("UPDATE sources SET status = ?, error = ? WHERE id = ?");
  // The title is filled in only where there is none, so neither the user's title nor that of an
  // earlier reading is overwritten. A source can be "ready" and still have an `error`: the note
  // that its text was cut.
  const setContent = db.prepare(
    `UPDATE sources SET status = 'ready', error = ?, title = coalesce(title, ?), size = ?, ingested_at = ?, content = ?
     WHERE key = ?`,
  );
  const drop = db.prepare("DELETE FROM sources WHERE key = ?");

  const repeat = use(createGradualDeletion);
  /** The account's own project of that name. Null where it has no room for one more. */
  function openHome(accountId: string, title: string): string | null {
    // An own project of the same title is used again, so sources from two team projects called
    // "Pond" end up in one.
    const known = projects.list(accountId).find((project) => !project.team_id && project.title === title);
    try {
      return (known ?? projects.add({ accountId }, { title })).id;
    } catch (failure) {
      // With null as their new project, the sources stay with the account but belong to no
      // project. Other failures are passed on.
      if (failure instanceof Refusal) return null;
      throw failure;
    }
  }
  /**
   * Into a project of their owner's own: what was added for one client must not begin to answer the questions of all others.
   * A few at a time: each is written anew with its text, and together they can have hundreds of megabytes.
   */
  function createRelease(condition: string) {
    // One row for each pair of account and project, however many sources are to be moved. The
    // condition gets its team or project as `$id`.
    const selectLeft = db.prepare<[object], { accountId: string; projectId: string; title: string }>(
      `SELECT DISTINCT account_id AS accountId, project_id AS projectId,
         (SELECT title FROM projects WHERE projects.id = sources.project_id) AS title
       FROM sources WHERE ${condition}`,
    );
    // Moves ten at most, even if `rows` allows 500. Moved sources no longer match `$projectId`, so
    // the next run takes others and the work comes to an end.
    const moveSome = db.prepare<[object]>(
      `UPDATE sources SET project_id = $homeId WHERE key IN (SELECT key FROM sources
         WHERE account_id = $accountId AND project_id = $projectId LIMIT min($rows, 10))`,
    );
    return async (id: string): Promise<void> => {
      // All pairs are loaded before the first wait, so no query stays open on the database while
      // other work has its turn.
      for (const { accountId, projectId, title } of selectLeft.all({ id })) {
        const homeId = openHome(accountId, title);
        await repeat(
          (rows) => moveSome.run({ accountId, projectId, homeId, rows }).changes,
          () => db.open,
        );
      }
    };
  }
  // Only the account that added one can read it, so the end of a team's project takes it from nobody.
  projects.onRemoval(
    createRelease("project_id = $id AND (SELECT team_id FROM projects WHERE id = $id) IS NOT NULL"),
  );
  // Whoever has left a team can open its projects no more, and the team's end would delete what is still in them.
  const releaseOfLeavers = createRelease(
    `project_id IN (SELECT id FROM projects WHERE team_id = $id)
       AND account_id NOT IN (SELECT account_id FROM space_members WHERE space_id = $id)`,
  );
  // Runs on without being waited for, after any change of members. Where nobody has left sources
  // behind, the query finds nothing to move.
  use(createAccountPeople).members.onChange((teamId) => void releaseOfLeavers(teamId));
  // A restart or a full disk may have cut one off.
  const listTeams = db
    .prepare<[], string>(
      `SELECT DISTINCT team_id FROM projects WHERE team_id NOT NULL
         AND id IN (SELECT project_id FROM sources WHERE project_id NOT NULL)`,
    )
    .pluck();
  for (const teamId of listTeams.all()) void releaseOfLeavers(teamId);

  /** The source may have been removed while its page was read. */
  const storeText = db.transaction((id: string, text: string) => {
    const row = one.get(id);
    if (!row) return;
    // Cutting at 80 can split a character made of two code units; `toWellFormed` replaces the half
    // that is left.
    const firstLine = cutBeforeSecret(text.trim().split("\n", 1)[0] ?? "", 80).toWellFormed();
    // A text of exactly the greatest length gets the note too, because it can't be told from one
    // that was cut there.
    setContent.run(
      // Readers stop there.
      text.length < INDEXED_LENGTH ? null : ONLY_BEGINNING,
      hideSecretsInTitle(firstLine),
      Buffer.byteLength(text),
      now(),
      encryption.encrypt(row.account_id, text),
      row.key,
    );
    // Listeners run within the transaction, so one that throws undoes the storing as well. Their
    // row was read before the update: status, title and size are the earlier ones, while `textOf`
    // finds the new text by the key.
    for (const listener of readListeners) listener(row);
  });

  // Clears the error of an earlier attempt, but leaves the old text readable until a new one
  // replaces it.
  function scheduleReading({ id, account_id }: SourceRow): void {
    setStatus.run("pending", null, id);
    scheduler.schedule({ kind: JOB, key: id, dueAt: now(), accountId: account_id });
  }

  scheduler.handle(JOB, async ({ key: id }) => {
    const row = one.get(id);
    if (!row?.url) return;
    setStatus.run("ingesting", null, id);
    // The last `catch` also covers a failure to store the text, so the source ends as "error"
    // rather than staying "ingesting". If it has been removed meanwhile, the update touches no
    // row.
    await reader
      .read(row.account_id, row.type, row.url)
      .then((text) => storeText(id, text))
      .catch((failure) => setStatus.run("error", messageOf(failure), id));
  });
  // A job is gone once it has started, so a reading that a restart broke off is planned again.
  for (const row of db
    .prepare<[], SourceRow>(`SELECT ${COLUMNS} FROM sources WHERE status = 'ingesting'`)
    .all())
    scheduleReading(row);

  // A foreign source and a missing one get the same answer, so nobody learns which ids exist.
  function requireSource(accountId: string, id: string): SourceRow {
    const row = one.get(id);
    if (row?.account_id !== accountId) throw notFound("That source no longer exists.");
    return row;
  }

  // Undefined until a text has been stored. After a failed second reading it still gives the text
  // of the first.
  function textOf(row: SourceRow): string | undefined {
    const sealed = content.get(row.key);
    return sealed ? encryption.decrypt(row.account_id, sealed) : undefined;
  }

  // Decrypts a text when its turn comes, so the export needn't hold all of them in memory at once.
  function* exportOf(accountId: string) {
    for (const row of ofAccount.all(accountId)) yield { ...toRecord(row), content: textOf(row) };
  }
  use(createAccountExport).add((accountId) => ({ sources: exportOf(accountId) }));

  return {
    textOf,
    list: (accountId: string): SourceRecord[] => ofAccount.all(accountId).map(toRecord),

    add(accountId: string, { type, projectId, title, from }: NewSource): SourceRecord {
      // With 499 sources one more is accepted; with 500 it is refused.
      if (ofAccount.all(accountId).length >= MAX_SOURCES)
        throw badRequest(`There can be at most ${MAX_SOURCES} sources. Remove one first.`);
      const id = randomUUID();
      // If storing or scheduling fails, the inserted row is undone too, and no source is left
      // "pending" without a job.
      db.transaction(() => {
        // An empty title becomes null, because `coalesce` would otherwise keep it and never take
        // the first line.
        insert.run(id, accountId, projectId, type, title || null, "url" in from ? from.url : null);
        if ("text" in from) storeText(id, from.text);
        else scheduleReading(requireSource(accountId, id));
      })();
      // Read once more, since the status has changed by now: "ready" for a pasted text, "pending"
      // for an address.
      return toRecord(requireSource(accountId, id));
    },

    readAgain(accountId: string, id: string): void {
      const row = requireSource(accountId, id);
      if (!row.url) throw badRequest("Only a source with an address can be read again.");
      // While a reading is under way, the request is passed over without an error, so a second one
      // doesn't run beside it.
      if (row.status !== "ingesting") scheduleReading(row);
    },

    getText(accountId: string, id: string): string {
      const text = textOf(requireSource(accountId, id));
      if (text === undefined) throw refuse(409, "not_ready", "This source has not been read yet.");
      return text;
    },

    remove(accountId: string, id: string): void {
      // The owner is checked before anything is deleted. A reading that has already begun isn't
      // stopped by `cancel`, but `storeText` then finds no row and drops its result.
      drop.run(requireSource(accountId, id).key);
      scheduler.cancel(JOB, id);
    },

    // For callers to whom a missing source is no error: it answers undefined where `requireSource`
    // throws.
    find(accountId: string, id: string): SourceRow | undefined {
      const row = one.get(id);
      return row?.account_id === accountId ? row : undefined;
    },
    /** Hears of every source whose text came in. */
    onRead: (listener: (source: SourceRow) => void) => void readListeners.push(listener),
  };
}

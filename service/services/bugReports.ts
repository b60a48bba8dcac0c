/** The bug reports of users, which the operator reads. */
import type { BugReport } from "#common/api/help.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { createAccountExport } from "./accountExport.ts";
import { createAccounts } from "./accounts.ts";
import { createEncryption } from "./encryption.ts";
import { createQueueNotices } from "./notifications/queueNotices.ts";

export interface StoredBugReport {
  readonly at: number;
  readonly email: string;
  readonly report: BugReport;
}

/**
 * Bounds only the operator's list: older reports stay stored, and `exportOf` still yields them.
 */
const LISTED = 200;

export function createBugReports(context: ServiceContext) {
  const { db, now, use } = context;
  const [accounts, encryption] = [use(createAccounts), use(createEncryption)];
  const notices = createQueueNotices(context, {
    kind: "review_request",
    title: "Somebody has reported a bug",
    body: "Others that come before you look may have no notice of their own.",
    path: "/app/admin/bug-reports",
  });
  // `client_id` is unique within an account only, so a report sent twice is stored once, while two
  // accounts may use the same one. Deleting the account's row takes its reports along.
  migrate(db, "bug-reports", [
    `CREATE TABLE bug_reports (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      client_id TEXT NOT NULL, at INTEGER NOT NULL, report TEXT NOT NULL, UNIQUE (account_id, client_id)
    ) STRICT`,
    encryption.encryptColumn("bug_reports", "report"),
  ]);
  const insert = db.prepare(
    "INSERT OR IGNORE INTO bug_reports (account_id, client_id, at, report) VALUES (?, ?, ?, ?)",
  );
  // `id` is the account's, for `bug_reports` has no such column; `open` needs it to decrypt the
  // cell. `key` grows with each insert, so the newest come first.
  const selectLatest = db.prepare<[], { id: string; at: number; email: string; report: string }>(
    `SELECT id, at, email, report FROM bug_reports JOIN accounts ON accounts.id = account_id
     ORDER BY bug_reports.key DESC LIMIT ${LISTED}`,
  );
  const selectOwn = db
    .prepare<[string], number>("SELECT key FROM bug_reports WHERE account_id = ? ORDER BY key")
    .pluck();
  const selectOne = db.prepare<[number], { at: number; report: string }>(
    "SELECT at, report FROM bug_reports WHERE key = ?",
  );
  const open = (accountId: string, cell: string): BugReport =>
    JSON.parse(encryption.decryptCell(accountId, cell));
  // Takes the keys at the start, but reads and decrypts one report at a time as the export
  // consumes them. One that was deleted in between is skipped.
  function* exportOf(accountId: string) {
    for (const key of selectOwn.all(accountId)) {
      const row = selectOne.get(key);
      if (row) yield { at: row.at, report: open(accountId, row.report) };
    }
  }
  use(createAccountExport).add((accountId) => ({ bug_reports: exportOf(accountId) }));

  return {
    /** A conversation is kept only when the user said so. */
    add(accountId: string, report: BugReport): void {
      // `JSON.stringify` leaves out what is undefined, so without consent the stored cell has no
      // `context` at all.
      const kept = { ...report, context: report.include_context ? report.context : undefined };
      const cell = encryption.encryptCell(accountId, JSON.stringify(kept));
      // A repeated `client_id` changes no row: a retry neither replaces the first text nor tells
      // the operators again.
      if (insert.run(accountId, report.client_id, now(), cell).changes === 0) return;
      // An operator who reports a bug is not told of their own report; the other operators are.
      notices.tell(accounts.listOperators().filter(({ id }) => id !== accountId));
    },
    listLatest(): StoredBugReport[] {
      notices.noteLook();
      return selectLatest.all().map(({ id, report, ...row }) => ({ ...row, report: open(id, report) }));
    },
  };
}

/**
 * Who got at whose data and when. An account's own list holds its sign-ins, exports, deletions, and programs with an API
 * key. What reaches beyond one account stands in the audit log: every change that an administrator or operator makes,
 * and every look at other people's data.
 */
import { type Endpoint, type RouteKey, splitRouteKey } from "#common/api/contract.ts";
import type { AccessEvent } from "#common/api/usage/activity.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../context.ts";
import { createAccountExport } from "./accountExport.ts";
import { createAccounts } from "./accounts.ts";
import { createAudit } from "./audit.ts";

const KEPT = 1_000;
/** A program that calls all the time stands in the log once in this time. */
const SAME_PROGRAM_MS = 60 * 60_000;
/** A page asks more than once, and a long file comes in pieces: together they are one look. */
const SAME_LOOK_MS = 60_000;

export function createAccessLog({ db, now, use }: ServiceContext) {
  use(createAccounts);
  const audit = use(createAudit);
  migrate(db, "access-log", [
    `CREATE TABLE access_log (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL,
      action TEXT NOT NULL, program TEXT
    ) STRICT;
    CREATE INDEX access_log_by_account ON access_log (account_id, key)`,
  ]);
  const insert = db.prepare("INSERT INTO access_log (account_id, at, action, program) VALUES (?, ?, ?, ?)");
  const trim = db.prepare(
    `DELETE FROM access_log WHERE account_id = $id AND key <= (
       SELECT key FROM access_log WHERE account_id = $id ORDER BY key DESC LIMIT 1 OFFSET ${KEPT}
     )`,
  );
  const selectAll = db.prepare<
    [string],
    { at: number; action: AccessEvent["action"]; program: string | null }
  >("SELECT at, action, program FROM access_log WHERE account_id = ? ORDER BY key DESC");
  const selectLastUse = db
    .prepare<[string, string], number | null>(
      "SELECT max(at) FROM access_log WHERE account_id = ? AND program = ?",
    )
    .pluck();

  /** For the audit log. `action` says what was looked at, or taken along as a file. */
  function addLook(accountId: string, action: string): void {
    const last = audit.findLastTime(accountId, "data_access", action) ?? Number.NEGATIVE_INFINITY;
    if (now() - last >= SAME_LOOK_MS) audit.append({ accountId, kind: "data_access", action });
  }

  /** For the audit log: what only an administrator or operator may change. */
  const addChange = (accountId: string, action: string) =>
    audit.append({ accountId, kind: "admin_change", action });

  function add(accountId: string, action: AccessEvent["action"], program?: string): void {
    insert.run(accountId, now(), action, program ?? null);
    trim.run({ id: accountId });
    if (action === "export") addLook(accountId, "account.export");
  }
  /** The newest first. */
  const list = (accountId: string): AccessEvent[] =>
    selectAll.all(accountId).map(({ at, action, program }) => ({
      at: isoDate(at),
      action,
      ...(program !== null && { program }),
    }));
  use(createAccountExport).add((accountId) => ({ access_log: list(accountId) }));

  return {
    add,
    addLook,
    addChange,
    /** Called by the router for each request that was served, so that no endpoint can be forgotten. */
    addRequest(accountId: string, key: RouteKey, { access, audit: name }: Endpoint): void {
      if ((access !== "admin" && access !== "operator") || name === false) return;
      const [method] = splitRouteKey(key);
      if (method === "GET") addLook(accountId, name ?? key);
      else addChange(accountId, name ?? key);
    },
    /** On a full disk a program is served all the same, as a sign-in is. */
    addProgram(accountId: string, program: string): void {
      if (now() - (selectLastUse.get(accountId, program) ?? 0) >= SAME_PROGRAM_MS)
        noteUse(() => add(accountId, "program", program));
    },
    list,
  };
}

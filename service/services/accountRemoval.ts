/**
 * Deletes an account without holding up the others. Its rows go a few at a time, and then the account itself with the
 * rest: one statement for all of them would keep everybody waiting for seconds.
 */
import { MINUTE_MS } from "#common/periods.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";
import { createAccounts } from "./accounts.ts";
import { createScheduler } from "./scheduler.ts";

const JOB = "remove-account";
const ROWS = 20;

/**
 * All columns by which a row belongs to an account. The sign-ins go first, so that nobody adds to the rest, and the
 * pseudonym last: what outlasts the account stays under it.
 */
const SELECT_OWNED = `
  SELECT tables.name AS name, "from" AS owner FROM sqlite_master AS tables JOIN pragma_foreign_key_list(tables.name)
  WHERE tables.type = 'table' AND "table" = 'accounts' AND on_delete = 'CASCADE' AND tables.sql NOT LIKE '%WITHOUT ROWID%'
    AND tables.name <> 'audit_actors'
  ORDER BY tables.name <> 'sessions'`;

/** Takes the person out of so many rows at most, and answers how many there were. */
type ReleaseSome = (accountId: string, rows: number) => number;

export function createAccountRemoval({ db, now, use }: ServiceContext) {
  const [accounts, scheduler] = [use(createAccounts), use(createScheduler)];
  const releases: ReleaseSome[] = [];

  async function removeAccount(accountId: string): Promise<void> {
    // Stands from the start, so that a service that is killed meanwhile goes on by itself.
    scheduler.schedule({ kind: JOB, key: accountId, dueAt: now() + MINUTE_MS });
    const yieldIfDue = createYielder();
    for (const { name, owner } of db.prepare<[], { name: string; owner: string }>(SELECT_OWNED).all()) {
      const removeSome = db.prepare(
        `DELETE FROM ${name} WHERE rowid IN (SELECT rowid FROM ${name} WHERE ${owner} = ? LIMIT ${ROWS})`,
      );
      while (db.open && removeSome.run(accountId).changes > 0) await yieldIfDue();
    }
    for (const releaseSome of releases)
      while (db.open && releaseSome(accountId, ROWS) > 0) await yieldIfDue();
    if (!db.open) return;
    accounts.remove(accountId);
    scheduler.cancel(JOB, accountId);
  }
  scheduler.handle(JOB, ({ key }) => removeAccount(key));

  return {
    removeAccount,
    /** For rows that outlast the account without the person. */
    addRelease: (releaseSome: ReleaseSome): void => void releases.push(releaseSome),
  };
}

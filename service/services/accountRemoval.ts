/**
 * Deletes an account without holding up the others. Most of its rows go a few at a time, and then the account
 * itself with the rest: one statement for all of them would keep everybody waiting for seconds.
 */
import { MINUTE_MS } from "#common/periods.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";
import { createAccounts } from "./accounts.ts";
import { createScheduler } from "./scheduler.ts";

const JOB = "remove-account";
const ROWS = 20;

/**
 * What an account can have many of. The sign-ins go first, so that nobody adds to the rest. What others share with the
 * account stays until the end, when its successors are found.
 */
const LARGE_TABLES = {
  sessions: "account_id",
  conversations: "account_id",
  passage_texts: "owner",
  conversation_turns: "account_id",
  turn_notes: "account_id",
  attached_texts: "account_id",
  sources: "account_id",
  memories: "account_id",
  notifications: "account_id",
};

/** Takes the person out of so many rows at most, and answers how many there were. */
type ReleaseSome = (accountId: string, rows: number) => number;

export function createAccountRemoval({ db, now, use }: ServiceContext) {
  const [accounts, scheduler] = [use(createAccounts), use(createScheduler)];
  const releases: ReleaseSome[] = [];

  async function removeAccount(accountId: string): Promise<void> {
    // Stands from the start, so that a service that is killed meanwhile goes on by itself.
    scheduler.schedule({ kind: JOB, key: accountId, dueAt: now() + MINUTE_MS });
    const yieldIfDue = createYielder();
    for (const [name, owner] of Object.entries(LARGE_TABLES)) {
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

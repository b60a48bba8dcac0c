/**
 * Deletes an account without holding up the others. Most of its rows go a few at a time, and then the account
 * itself with the rest: one statement for all of them would keep everybody waiting for seconds.
 */
import { HOUR_MS } from "#common/periods.ts";
import type { ServiceContext } from "../context.ts";
import { type Account, createAccounts } from "./accounts.ts";
import { createOneTimeTokens } from "./auth/tokens.ts";
import { createDiskReserve } from "./diskReserve.ts";
import { createErasure } from "./erasure.ts";
import { createDeepDeletion, createGradualDeletion } from "./gradualDeletion.ts";
import { createOpenConnections } from "./openConnections.ts";
import { createScheduler } from "./scheduler.ts";
import { FIRST_TIES, GRADUAL_TIES } from "./ties.ts";

/** The job that ends an account, or goes on with it after a restart. `departure.ts` handles it. */
export const REMOVAL_JOB = "remove-account";

/**
 * Whom the settings name nobody for: the one with the most rights in the teams and spaces of whoever leaves, if their
 * address is confirmed.
 */
const HEIR = `SELECT id FROM accounts WHERE id != $accountId
  ORDER BY email_verified_at IS NULL, is_child, coalesce((
    SELECT min(CASE role WHEN 'project_admin' THEN 1 WHEN 'member' THEN 2 WHEN 'viewer' THEN 4 WHEN 'guest' THEN 4 ELSE 0 END)
    FROM space_members WHERE account_id = accounts.id
      AND space_id IN (SELECT spaces.id FROM spaces WHERE owner_id = $accountId)), 3), created_at, rowid
  LIMIT 1`;

const withoutOthers = (table: string, members: string, column: string) =>
  [
    table,
    `id IN (SELECT ${column} FROM ${members} WHERE account_id = $accountId)
      AND NOT EXISTS (SELECT 1 FROM ${members} WHERE ${column} = ${table}.id AND account_id != $accountId)`,
  ] as const;
/** What nobody else takes part in goes with the account, and everything in it. */
const LEFT_ALONE = [
  withoutOthers("spaces", "space_members", "space_id"),
  withoutOthers("whiteboards", "whiteboard_participants", "board_id"),
  withoutOthers("social_groups", "social_group_members", "group_id"),
];

/** Takes the person out of so many rows at most, and answers how many there were. */
type ReleaseSome = (accountId: string, rows: number) => number;

export function createAccountRemoval({ db, now, use }: ServiceContext) {
  const [accounts, scheduler, tokens] = [use(createAccounts), use(createScheduler), use(createOneTimeTokens)];
  const [repeat, openDeletion] = [use(createGradualDeletion), use(createDeepDeletion)];
  const connections = use(createOpenConnections);
  const [reserve, erasure] = [use(createDiskReserve), use(createErasure)];
  const farewells: ((accountId: string) => unknown)[] = [];
  const releases: ReleaseSome[] = [];
  let isStopped = false;
  const mayGoOn = () => db.open && !isStopped;
  const hasOtherOwner = db.prepare<[string]>("SELECT 1 FROM accounts WHERE is_admin = 1 AND id != ?");
  const makeOwner = db.prepare("UPDATE accounts SET is_admin = 1 WHERE id = ?");

  /** Whoever runs the service next is chosen before the last one goes, or the account of longest standing would be it. */
  function passOnService(accountId: string): void {
    if (hasOtherOwner.get(accountId)) return;
    const isOther = ({ id }: Account) => id !== accountId;
    const heir = accounts.listOperators().find(isOther) ?? accounts.listAdministrators().find(isOther);
    // The spaces' table comes with another module.
    makeOwner.run(heir?.id ?? db.prepare<[object], string>(HEIR).pluck().get({ accountId }));
  }

  /** From here on nobody can sign in to the account or come back with its address, and nothing runs for it. */
  const markAndRevoke = db.transaction(({ id, email }: Pick<Account, "id" | "email">) => {
    if (id) accounts.markShutOut(id);
    for (const tie of FIRST_TIES) {
      const [table, column] = tie.split(".");
      db.prepare(`DELETE FROM ${table} WHERE ${column} = ?`).run(column === "email" ? email : id);
    }
    tokens.revokeWith("whiteboard-invite", "$.guest.email", email, () => true);
    if (id) scheduler.schedule({ kind: REMOVAL_JOB, key: id, dueAt: now() + HOUR_MS });
  });
  /** Also on a disk that this person has filled. */
  const shutOut = (person: Pick<Account, "id" | "email">) => reserve.spend(() => markAndRevoke(person));

  async function removeAccount(accountId: string): Promise<void> {
    const account = accounts.findById(accountId);
    if (!account) return;
    shutOut(account);
    for (const sayFarewell of farewells) if (mayGoOn()) await sayFarewell(accountId);
    for (const releaseSome of releases) await repeat((rows) => releaseSome(accountId, rows), mayGoOn);
    const endings = [
      ...GRADUAL_TIES.map((tie) => tie.split(".")).map(
        ([table = "", column]) => [table, `${column} = $accountId`] as const,
      ),
      ...LEFT_ALONE,
    ];
    const { deleteRows } = openDeletion(mayGoOn);
    for (const [table, condition] of endings) await deleteRows(table, condition, { accountId });
    // As long as anything is left, whoever repeats the removal must find the account.
    if (mayGoOn()) await erasure.sweepAll();
    if (!mayGoOn()) return;
    passOnService(accountId);
    accounts.remove(accountId);
    scheduler.cancel(REMOVAL_JOB, accountId);
  }
  // A service that was killed meanwhile goes on with it.
  for (const id of accounts.listShutOut()) scheduler.schedule({ kind: REMOVAL_JOB, key: id, dueAt: now() });

  return {
    shutOut(person: Pick<Account, "id" | "email">): void {
      shutOut(person);
      connections.cutEnded();
    },
    removeAccount,
    /** The service ends, and would else wait for minutes. Its next start goes on. */
    stop(): void {
      isStopped = true;
    },
    /** For what has to end before its rows do. The account can no longer be signed in to. */
    onRemoval: (sayFarewell: (accountId: string) => unknown): void => void farewells.push(sayFarewell),
    /** For rows that outlast the account without the person. */
    addRelease: (releaseSome: ReleaseSome): void => void releases.push(releaseSome),
  };
}

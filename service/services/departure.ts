/** Ends an account: for the user who deletes it, and for the operator, who removes somebody and is told what that did. */
import { pluralize } from "#common/text.ts";
import type { VendorId } from "#common/vendors.ts";
import { isDiskFull, messageOf, noteUse } from "#node/errors.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";
import { createAccountRemoval, REMOVAL_JOB } from "./accountRemoval.ts";
import { type Account, createAccounts } from "./accounts.ts";
import { createKeys } from "./assistant/keys.ts";
import { createFirstAccount } from "./auth/firstAccount.ts";
import { createBucketCopies } from "./buckets/copies.ts";
import { createConversations } from "./conversations/conversations.ts";
import { createErasure } from "./erasure.ts";
import { createNotifications } from "./notifications/notifications.ts";
import { plainWords } from "./plainWords.ts";
import { createRemovedAccounts, REMOVED_FILE } from "./removedAccounts.ts";
import { createScheduler } from "./scheduler.ts";

/** What an operator is told of, in its singular and plural. The tables come with other modules. */
const TOLD = [
  ["sign-in", "sign-ins", "sessions WHERE account_id = ? AND platform NOT IN ('application-key', 'program')"],
  ["API key or program", "API keys and programs", "application_keys WHERE account_id = ?"],
  ["routine", "routines", "routines WHERE account_id = ?"],
  [
    "agent's run",
    "agents' runs",
    "agent_runs WHERE account_id = ? AND status IN ('running', 'awaiting_approval')",
  ],
  ["Telegram chat", "Telegram chats", "telegram_links WHERE account_id = ?"],
] as const;

const TEAM_KEYS = `SELECT vendor AS id, '"' || name || '"' AS name FROM team_keys
  JOIN spaces ON spaces.id = team_id WHERE account_id = ? ORDER BY team_keys.rowid`;

/** What is locked in a team outlasts its owner, but for the owner's rules, and holds in all chats of its members. */
const SPACES = `SELECT id, '"' || name || '"' || iif(
    coalesce(json_remove(locked_fields, '$.apply_policy'), '{}') = '{}', '', ', with its locked settings,') AS name
  FROM spaces LEFT JOIN team_policies ON team_id = id WHERE owner_id = ?`;

/** Each published item with those who have installed it. */
const INSTALLED = `SELECT slug AS id, group_concat(email, ', ') AS name
  FROM market_items JOIN market_installs ON item_key = key JOIN accounts ON accounts.id = market_installs.account_id
  WHERE market_items.account_id = $id AND accounts.id != $id GROUP BY slug`;

const TEAMS = "SELECT id, name FROM spaces WHERE owner_id = ? AND team_type NOT NULL";

type Owned = { id: string; name: string };

export function createDeparture({ db, log, config, use, onClose }: ServiceContext) {
  const removed = use(createRemovedAccounts);
  const [accounts, removal, erasure] = [use(createAccounts), use(createAccountRemoval), use(createErasure)];
  const [bucketCopies, conversations, keys] = [
    use(createBucketCopies),
    use(createConversations),
    use(createKeys),
  ];
  const [firstAccount, notifications] = [use(createFirstAccount), use(createNotifications)];
  const count = (rows: string, accountId: string) =>
    db.prepare<[string], number>(`SELECT count(*) FROM ${rows}`).pluck().get(accountId) ?? 0;
  const listOwned = (sql: string, accountId: string) => db.prepare<[string], Owned>(sql).all(accountId);

  /** Whoever has a team now may not have asked for it, and without the keys that ended, nothing may answer there. */
  function tellNewOwner({ id, name }: Owned, formerId: string): void {
    const ownerId = db.prepare<[string], string>("SELECT owner_id FROM spaces WHERE id = ?").pluck().get(id);
    if (!ownerId || ownerId === formerId) return;
    notifications.notify(ownerId, {
      kind: "team_taken_over",
      title: `The team “${plainWords(name)}” is yours now`,
      body: "The account of its owner was deleted, and the vendor keys that they had entered for the team with it. The team's tab Keys shows which are left.",
      path: "/app/team",
    });
  }

  /** Resolves with the number of copies that could not be deleted, when nothing else is left of the account. */
  const finish = (accountId: string): Promise<number> =>
    bucketCopies.removeAll(accountId, async (copiesLeft) => {
      const teams = listOwned(TEAMS, accountId);
      await removal.removeAccount(accountId);
      for (const team of teams) noteUse(() => tellNewOwner(team, accountId));
      await erasure.eraseDeleted();
      // Of the last account. The link at the start is only printed while there is none.
      const path = firstAccount.findPath();
      if (path) log(`Create the first account with this link: ${config.webOrigin}${path}`);
      return copiesLeft;
    });
  // Before the buckets' copies end, which wait for the account's removal.
  onClose(removal.stop);
  use(createScheduler).handle(REMOVAL_JOB, ({ key }) => finish(key));

  /** When this returns, nobody can use the account any more, and its end is certain, also after a restart. */
  function end(account: Account) {
    const conversationCount = conversations.count(account.id);
    removal.shutOut(account);
    removed.add(account.id);
    keys.forget(account.id);
    return { conversationCount, finished: finish(account.id) };
  }

  /** Says for each thing who has it now. What nobody else had a part in has gone. */
  function tellHeirs(owned: readonly Owned[], table: "spaces" | "whiteboards", column: string): string[] {
    const selectHeir = db
      .prepare<[string], string>(
        `SELECT email FROM ${table} JOIN accounts ON accounts.id = ${column} WHERE ${table}.id = ?`,
      )
      .pluck();
    return owned.flatMap(({ id, name }) => {
      const heir = selectHeir.get(id);
      return heir ? `${name} now belongs to ${heir}.` : [];
    });
  }

  return {
    end,

    /** After a start: a restored backup can have people who were removed since. Elsewhere it is there for its own user. */
    repeatAll(): void {
      if (!isPublicOrigin(config.webOrigin)) return;
      const underWay = accounts.listShutOut();
      const ids = db.prepare<[], string>("SELECT id FROM accounts").pluck().all();
      for (const id of removed.find(ids)) {
        const account = accounts.findById(id);
        if (!account || underWay.includes(id)) continue;
        log(
          `${account.email} was removed after this backup had been made, and is removed again. To bring them back, restore the backup once more and delete the file "${REMOVED_FILE}" first.`,
        );
        end(account).finished.catch((failure) =>
          log(`An account's removal is tried again later: ${messageOf(failure)}`),
        );
      }
    },

    /** Removes whoever has this address, and says in lines what that did. */
    async remove(address: string): Promise<string[]> {
      const email = address.trim().toLowerCase();
      const account = accounts.find(email) ?? accounts.findShutOut(email);
      if (!account) {
        removal.shutOut({ id: "", email });
        return [
          `${email} has no account here. Nobody can register with an invitation to this address any more.`,
        ];
      }
      const { id } = account;
      const ended = TOLD.flatMap(([one, many, rows]) => {
        const number = count(rows, id);
        return number > 0 ? pluralize(number, one, many) : [];
      });
      const spaces = listOwned(SPACES, id);
      // A whiteboard's title is for those who take part in it.
      const boards = listOwned("SELECT id, 'A whiteboard' AS name FROM whiteboards WHERE account_id = ?", id);
      const teamKeys = listOwned(TEAM_KEYS, id);
      const installed = db.prepare<[object], Owned>(INSTALLED).all({ id });
      const operators = new Set(accounts.listOperators().map((one) => one.id));
      const invited = accounts.listInvitedBy(id);
      const hadSingleSignOn = count("records WHERE account_id = ? AND kind = 'sso-config'", id);

      const { finished } = end(account);
      const copiesLeft = await finished.catch((failure) => {
        if (!isDiskFull(failure)) throw failure;
        throw new Error(
          `${email} can't get in any more, but the disk is full: what they have stored is not deleted yet. Make some room, and give this command again.`,
          { cause: failure },
        );
      });
      return [
        `${email} is removed.`,
        ...(ended.length > 0 ? [`Ended: ${ended.join(", ")}.`] : []),
        ...tellHeirs(spaces, "spaces", "owner_id"),
        ...tellHeirs(boards, "whiteboards", "account_id"),
        ...teamKeys.map(
          (key) =>
            `${key.name} has lost its key for ${vendorOf(key.id as VendorId).label}: they had entered it, and could read there what the team asks.`,
        ),
        ...accounts
          .listOperators()
          .flatMap((one) => (operators.has(one.id) ? [] : `${one.email} now runs this service.`)),
        ...(invited.length > 0
          ? [
              `They, or whoever had let them in, had let in ${invited.join(", ")}. Remove whom you do not know, too.`,
            ]
          : []),
        ...installed.map(
          (item) =>
            `"${item.id}", which they had published in the marketplace, still works for whoever has installed it: ${item.name}.`,
        ),
        ...(hadSingleSignOn ? ["The single sign-on that they had set up has ended. Set it up anew."] : []),
        ...(copiesLeft > 0
          ? [`${pluralize(copiesLeft, "copy", "copies")} could not be deleted from their bucket.`]
          : []),
        "What they have written in rooms, tasks and groups, and into teams' memory and instructions, stays there without their name.",
      ];
    },
  };
}

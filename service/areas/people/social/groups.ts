/** Groups, their members and their threads. When the owner's account is deleted, the member of longest standing takes over. */
import { randomUUID } from "node:crypto";
import type { SocialGroupDetail, SocialGroupMember, SocialGroupThread } from "#common/api/people/social.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { FORMER_COLLEAGUES } from "#node/people/members.ts";
import type { ServiceContext } from "../../../context.ts";
import { forbidden, notFound, refuse } from "../../../errors.ts";
import { createAccountExport, createRowReader } from "../../../services/accountExport.ts";
import { createDirectory, HANDLE, NAME } from "../../../services/directory.ts";
import { createDeepDeletion } from "../../../services/gradualDeletion.ts";
import { createAccountPeople } from "../../../services/people.ts";

/**
 * Stores groups, their members and their threads, and decides who may do what in them. Ownership
 * isn't stored: the owner is the member whose row has the lowest key, so it passes on by itself
 * when that row goes. `admit` turns an account and a group id into a Group, and most other methods
 * take that Group as proof that the caller was admitted. They don't check membership themselves,
 * so a Group should come from `admit` in the same request.
 */
export type Group = Omit<SocialGroupDetail, "members">;

/**
 * Limits the listing, not the storage: older threads stay in the table.
 */
const LISTED_THREADS = 500;
/** Of one owner. Those that others have added somebody to don't keep them from making their own. */
const MAX_GROUPS = 500;

export function createGroups({ db, now, use }: ServiceContext) {
  const [directory, openDeletion] = [use(createDirectory), use(createDeepDeletion)];
  // Deleting an account deletes its member rows. The next lowest key then marks the new owner, and
  // when the last row goes the trigger deletes the group. The second migration rebuilds the
  // threads table because SQLite can't change a column's constraints in place. It copies with
  // SELECT *, so both tables need the same column order, and it keeps the keys, which give the
  // threads their order. The old index goes with the old table and has to be created again.
  migrate(db, "social-groups", [
    `CREATE TABLE social_groups (id TEXT PRIMARY KEY, name TEXT NOT NULL, description TEXT NOT NULL) STRICT;
    CREATE TABLE social_group_members (
      key INTEGER PRIMARY KEY, group_id TEXT NOT NULL REFERENCES social_groups ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, UNIQUE (group_id, account_id)
    ) STRICT;
    CREATE INDEX social_group_members_by_account ON social_group_members (account_id);
    CREATE TRIGGER social_groups_without_members AFTER DELETE ON social_group_members
    WHEN NOT EXISTS (SELECT 1 FROM social_group_members WHERE group_id = old.group_id) BEGIN
      DELETE FROM social_groups WHERE id = old.group_id;
    END;
    CREATE TABLE social_threads (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL, group_id TEXT NOT NULL REFERENCES social_groups ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, title TEXT NOT NULL, content TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX social_threads_by_group ON social_threads (group_id, key)`,
    // A thread outlasts its author's account, since others have read and quoted it.
    `CREATE TABLE earlier_threads AS SELECT * FROM social_threads;
    DROP TABLE social_threads;
    CREATE TABLE social_threads (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL, group_id TEXT NOT NULL REFERENCES social_groups ON DELETE CASCADE,
      account_id TEXT REFERENCES accounts ON DELETE SET NULL, title TEXT NOT NULL, content TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;
    INSERT INTO social_threads SELECT * FROM earlier_threads;
    DROP TABLE earlier_threads;
    CREATE INDEX social_threads_by_group ON social_threads (group_id, key);
    CREATE INDEX social_threads_by_account ON social_threads (account_id)`,
  ]);
  // The owner is the first member, and cannot leave.
  const GROUPS = `SELECT id, name, description,
      (SELECT count(*) FROM social_group_members WHERE group_id = id) AS member_count,
      (SELECT account_id FROM social_group_members WHERE group_id = id ORDER BY key LIMIT 1) AS ownerId
    FROM social_groups JOIN social_group_members ON group_id = id WHERE account_id = ?`;
  // The key is that of the reader's own member row, so the group joined last comes first.
  const selectAll = db.prepare<[string], Group>(`${GROUPS} ORDER BY key DESC`);
  // Finds nothing both for a missing group and for one the account isn't in. `admit` and
  // `isMember` rest on this.
  const selectOne = db.prepare<[string, string], Group>(`${GROUPS} AND id = ?`);
  // By key, so the owner comes first and the others follow in the order they joined.
  const selectMembers = db.prepare<[string], SocialGroupMember>(
    `SELECT id AS userId, ${NAME} AS displayName, ${HANDLE} AS handle
     FROM social_group_members JOIN accounts ON id = account_id WHERE group_id = ? ORDER BY key`,
  );
  // Nothing replies to a thread.
  const THREAD =
    "id, coalesce(account_id, '') AS accountId, title, content, 0 AS replyCount, created_at AS createdAt";
  // The account id is there to work out the author's name and `mayDelete`; `listThreads` takes it
  // out again before the threads leave.
  const selectThreads = db.prepare<
    [string],
    Omit<SocialGroupThread, "author" | "mayDelete"> & { accountId: string }
  >(`SELECT ${THREAD} FROM social_threads WHERE group_id = ? ORDER BY key DESC LIMIT ${LISTED_THREADS}`);
  const readThreadsOfAuthor = createRowReader(db, "social_threads", THREAD);
  const insertGroup = db.prepare("INSERT INTO social_groups VALUES (?, ?, ?)");
  // Adding a member twice changes nothing, because of the UNIQUE pair, and `addMember` reads that
  // from the count of changes.
  const insertMember = db.prepare(
    "INSERT OR IGNORE INTO social_group_members (group_id, account_id) VALUES (?, ?)",
  );
  const insertThread = db.prepare(
    `INSERT INTO social_threads (id, group_id, account_id, title, content, created_at)
     VALUES ($id, $groupId, $accountId, $title, $content, $createdAt)`,
  );
  // Asks for the group too, so the id of a thread in another group finds nothing, even for a
  // member of both.
  const selectThread = db.prepare<[string, string], { authorId: string; title: string }>(
    `SELECT coalesce(account_id, '') AS authorId, title FROM social_threads WHERE group_id = ? AND id = ?`,
  );
  const deleteThread = db.prepare("DELETE FROM social_threads WHERE group_id = ? AND id = ?");
  const deleteMember = db.prepare("DELETE FROM social_group_members WHERE group_id = ? AND account_id = ?");

  // Takes the account out of the groups whose owner, the member with the lowest key, is among the
  // accounts that FORMER_COLLEAGUES selects. Other groups stay as they are. The shown SQL doesn't
  // use `$spaceId` itself; it is bound for that fragment.
  const removeFromColleagues = db.prepare(
    `DELETE FROM social_group_members WHERE account_id = $accountId AND group_id IN (
       SELECT group_id FROM social_group_members GROUP BY group_id
       HAVING min(key) IN (SELECT key FROM social_group_members WHERE account_id IN (${FORMER_COLLEAGUES})))`,
  );
  use(createAccountPeople).onDeparture((spaceId, accountId) =>
    removeFromColleagues.run({ spaceId, accountId }),
  );

  use(createAccountExport).add((accountId) => ({
    groups: selectAll.all(accountId),
    group_threads: readThreadsOfAuthor(accountId),
  }));

  /** A stranger gets 404, a member who is not the owner 403. */
  function admit(accountId: string, groupId: string, role: "member" | "owner"): Group {
    // Membership is part of the query, so a stranger can't tell a hidden group from one that
    // doesn't exist.
    const group = selectOne.get(accountId, groupId);
    if (!group) throw notFound("Group not found.");
    if (role === "owner" && group.ownerId !== accountId)
      throw forbidden("Only the group's owner can do this.");
    return group;
  }

  return {
    admit,
    isMember: (accountId: string, groupId: string): boolean =>
      selectOne.get(accountId, groupId) !== undefined,
    list: (accountId: string): Group[] => selectAll.all(accountId),
    add(accountId: string, { name, description }: Pick<Group, "name" | "description">): Group {
      // `selectAll` also returns groups the account was merely added to, so those are filtered out
      // before counting. With 500 of its own the next is refused, however many others there are.
      if (selectAll.all(accountId).filter(({ ownerId }) => ownerId === accountId).length >= MAX_GROUPS)
        throw refuse(409, "too_many_groups", `You can have at most ${MAX_GROUPS} groups. Delete one first.`);
      const id = randomUUID();
      // Both rows or neither. A group without members would be seen by nobody, and the trigger
      // wouldn't clear it away, as it only fires when a member row is deleted.
      db.transaction(() => {
        insertGroup.run(id, name, description);
        // The first member row of the group, which makes this account the owner.
        insertMember.run(id, accountId);
      })();
      // Read back rather than put together here, so that `member_count` and `ownerId` come from
      // the same query as elsewhere.
      return admit(accountId, id, "owner");
    },
    /** With its threads, whose number has no limit. */
    remove: ({ id }: Group): Promise<void> => openDeletion().deleteRows("social_groups", "id = $id", { id }),

    listMembers: (group: Group): SocialGroupMember[] => selectMembers.all(group.id),
    addMember(group: Group, accountId: string): void {
      if (insertMember.run(group.id, accountId).changes === 0)
        throw refuse(409, "already_member", "This person is a member already.");
    },
    removeMember(group: Group, accountId: string): void {
      // Without this check, deleting the owner's row would silently hand the group to the next
      // member.
      if (accountId === group.ownerId) throw forbidden("The owner cannot leave a group, only delete it.");
      if (deleteMember.run(group.id, accountId).changes === 0) throw notFound("This person is not a member.");
    },

    /** The newest first, as a member sees them. */
    listThreads(group: Group, readerId: string): SocialGroupThread[] {
      const nameOf = directory.nameAuthors();
      // `mayDelete` follows the rule that `removeThread` enforces, author or group owner. Change
      // both together, or pages will offer a deletion that is then refused.
      return selectThreads.all(group.id).map(({ accountId, ...thread }) => ({
        ...thread,
        author: nameOf(accountId),
        mayDelete: [accountId, group.ownerId].includes(readerId),
      }));
    },
    /** Answers what has gone. */
    removeThread(group: Group, accountId: string, threadId: string): { authorId: string; title: string } {
      // Read before deleting, because the caller needs the author and title afterwards to take the
      // event out of the feed.
      const thread = selectThread.get(group.id, threadId);
      if (!thread) throw notFound("This thread is gone already.");
      if (![thread.authorId, group.ownerId].includes(accountId))
        throw forbidden("Somebody else has written this thread.");
      deleteThread.run(group.id, threadId);
      return thread;
    },
    addThread(group: Group, accountId: string, text: { title: string; content: string }): SocialGroupThread {
      const thread = { id: randomUUID(), ...text, replyCount: 0, createdAt: isoDate(now()) };
      // The group and account ids are added for the insert only; the thread returned below doesn't
      // carry them.
      insertThread.run({ ...thread, groupId: group.id, accountId });
      // The writer is the author, so `mayDelete` needs no check here.
      return { ...thread, author: directory.callName(accountId), mayDelete: true };
    },
  };
}

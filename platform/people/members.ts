/** Who belongs to which space, and what each may do there. Every access to anything in a space asks here. */
import type { SPACE_TYPES, SPACE_VISIBILITIES, TEAM_TYPES } from "../../common/vocabulary.ts";
import { isoDate, refuse } from "../commands.ts";
import { type Database, migrate } from "../database.ts";

/**
 * Keeps spaces and their memberships and decides, for an account and a space, which rights the
 * account has there. `admit` is the gate: `find` fetches the space joined with the account's own
 * membership, so one query yields both the space and the role, and `may` compares that role with
 * the right asked for. RIGHTS runs from the weakest to the strongest, and the comparison depends
 * on that order. `add` and `remove` are given no caller and check no right; that is left to the
 * code that calls them.
 */
const RIGHTS = ["read", "write", "manage"] as const;
export type Right = (typeof RIGHTS)[number];

/** The most that a role may do. */
export const RIGHT_OF_ROLE = {
  admin: "manage",
  parent: "manage",
  lead: "manage",
  member: "write",
  viewer: "read",
  guest: "read",
} as const satisfies Record<string, Right>;
export type Role = keyof typeof RIGHT_OF_ROLE;
export const ROLES = Object.keys(RIGHT_OF_ROLE) as Role[];

/**
 * A right includes those before it in RIGHTS, so positions are compared: a lead has "manage" (2)
 * and passes for "write" (1), a viewer has "read" (0) and does not.
 */
const may = (role: Role, right: Right) => RIGHTS.indexOf(RIGHT_OF_ROLE[role]) >= RIGHTS.indexOf(right);

/**
 * There is no text for "read", because `admit` refuses that right to no member.
 */
const NOT_ALLOWED = {
  write: "You can read here, but not write.",
  manage: "Only an administrator can change this.",
};
const MAX_MEMBERS = 500;

/** As one of its members sees it. */
export interface Space {
  readonly id: string;
  readonly name: string;
  readonly type: (typeof SPACE_TYPES)[number];
  readonly description: string;
  readonly visibility: (typeof SPACE_VISIBILITIES)[number];
  /** Null unless the space is a team's. */
  readonly teamType: (typeof TEAM_TYPES)[number] | null;
  /**
   * The checks here go by `role`; this field gives its holder no right of its own.
   */
  readonly ownerId: string;
  readonly createdAt: string;
  readonly role: Role;
}

/**
 * `id` is that of the account, not of the membership. An account without a name has an empty
 * `displayName`, and a longer one is cut to 160 characters.
 */
export interface Member {
  readonly id: string;
  readonly email: string;
  readonly displayName: string;
  readonly role: Role;
  readonly joinedAt: string;
}

export const personOf = ({ joinedAt: _, ...person }: Member) => person;

export type Members = ReturnType<typeof createMembers>;

export function createMembers(db: Database, now: () => number) {
  // The trigger fires on deletion alone, so a new space can stand without members until its first
  // one is added. The foreign key asks for the space to be stored before that member.
  migrate(db, "people-members", [
    `CREATE TABLE IF NOT EXISTS spaces (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, type TEXT NOT NULL, description TEXT NOT NULL, visibility TEXT NOT NULL,
    team_type TEXT, owner_id TEXT NOT NULL, created_at TEXT NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS space_members (
    key INTEGER PRIMARY KEY, space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, role TEXT NOT NULL, joined_at TEXT NOT NULL,
    UNIQUE (space_id, account_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS space_members_by_account ON space_members (account_id);
  CREATE TRIGGER IF NOT EXISTS spaces_without_members AFTER DELETE ON space_members
  WHEN NOT EXISTS (SELECT 1 FROM space_members WHERE space_id = old.space_id) BEGIN
    DELETE FROM spaces WHERE id = old.space_id;
  END`,
  ]);
  // The inner join gives no row to an account that is not a member. Column names stand without
  // their table, so a column `id` in `space_members` would make them ambiguous.
  const SPACES = `SELECT id, name, type, description, visibility, team_type AS teamType, owner_id AS ownerId,
    created_at AS createdAt, role FROM spaces JOIN space_members ON space_id = id WHERE account_id = ?`;
  // A new `key` is higher than those present, so it gives the order of joining even where two
  // times are equal.
  const ofAccount = db.prepare<[string], Space>(`${SPACES} ORDER BY key DESC`);
  const one = db.prepare<[string, string], Space>(`${SPACES} AND id = ?`);
  const ofSpace = db.prepare<[string], Member>(
    `SELECT id, email, substr(coalesce(name, ''), 1, 160) AS displayName, role, joined_at AS joinedAt
     FROM space_members JOIN accounts ON id = account_id WHERE space_id = ? ORDER BY key`,
  );
  const insert = db.prepare(
    "INSERT INTO space_members (space_id, account_id, role, joined_at) VALUES (?, ?, ?, ?)",
  );
  const drop = db.prepare("DELETE FROM space_members WHERE space_id = ? AND account_id = ?");

  const find = (accountId: string, spaceId: string) => one.get(accountId, spaceId);

  return {
    find,
    /** The one that was joined last comes first. */
    spacesOf: (accountId: string): Space[] => ofAccount.all(accountId),
    of: (spaceId: string): Member[] => ofSpace.all(spaceId),

    /** To a stranger a space, and whatever lies in it, looks like one that is gone. */
    admit(accountId: string, spaceId: string, right: Right, what = "space"): Space {
      const space = find(accountId, spaceId);
      if (!space) throw refuse("NOT_FOUND", `That ${what} no longer exists.`);
      // Being a member is enough to read, since each role includes it. The test for "read" also
      // narrows the type to the rights that have a text in NOT_ALLOWED.
      if (right !== "read" && !may(space.role, right)) throw refuse("FORBIDDEN", NOT_ALLOWED[right]);
      return space;
    },

    add(spaceId: string, accountId: string, role: Role): void {
      // With 499 members one more gets in; with 500 it is refused. An account that is a member
      // already runs into the UNIQUE constraint: its role is not changed by adding it again.
      if (ofSpace.all(spaceId).length >= MAX_MEMBERS)
        throw refuse("TOO_MANY_MEMBERS", `There can be at most ${MAX_MEMBERS} members.`);
      insert.run(spaceId, accountId, role, isoDate(now()));
    },

    /** With its last member a space goes, and everything in it. */
    remove(spaceId: string, accountId: string): boolean {
      const all = ofSpace.all(spaceId);
      // Two managers are enough to know whether there is more than one. With an admin A and a
      // member B, A is refused while B is there; once B has left, `all.length` is 1 and A can go.
      const [onlyManager, another] = all.filter(({ role }) => may(role, "manage"));
      if (onlyManager?.id === accountId && !another && all.length > 1)
        throw refuse("LAST_ADMINISTRATOR", "The last administrator can only leave after everybody else.");
      return drop.run(spaceId, accountId).changes > 0;
    },
  };
}

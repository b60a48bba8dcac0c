/** Who belongs to which space, and what each may do there. Every access to anything in a space asks here. */
import type { SPACE_TYPES, SPACE_VISIBILITIES, TEAM_TYPES } from "#common/vocabulary.ts";
import { isoDate, refuseCommand } from "../commands.ts";
import { type Database, migrate } from "../database.ts";

const RIGHTS = ["read", "write", "manage"] as const;
export type Right = (typeof RIGHTS)[number];

/** The most that a role may do. */
export const RIGHT_OF_ROLE = {
  admin: "manage",
  parent: "manage",
  lead: "manage",
  /** In a team: a member who may also invite members and viewers. */
  project_admin: "write",
  member: "write",
  viewer: "read",
  guest: "read",
} as const satisfies Record<string, Right>;
export type Role = keyof typeof RIGHT_OF_ROLE;
export const ROLES = Object.keys(RIGHT_OF_ROLE) as Role[];

const may = (role: Role, right: Right) => RIGHTS.indexOf(RIGHT_OF_ROLE[role]) >= RIGHTS.indexOf(right);

const NOT_ALLOWED = {
  write: "You can read here, but not write.",
  manage: "Only an administrator can change this.",
};
const MAX_MEMBERS = 500;

/** Whoever was removed reads the same as a stranger, and both must find it true. */
export const refuseAsGone = (what: string) =>
  refuseCommand("NOT_FOUND", `That ${what} no longer exists, or you no longer take part in it.`);

/** As one of its members sees it. */
export interface Space {
  readonly id: string;
  readonly name: string;
  readonly type: (typeof SPACE_TYPES)[number];
  readonly description: string;
  readonly visibility: (typeof SPACE_VISIBILITIES)[number];
  /** Null unless the space is a team's. */
  readonly teamType: (typeof TEAM_TYPES)[number] | null;
  readonly ownerId: string;
  readonly createdAt: string;
  readonly role: Role;
}

export interface Member {
  readonly id: string;
  readonly email: string;
  readonly displayName: string;
  readonly role: Role;
  readonly joinedAt: string;
}

export type Person = Omit<Member, "joinedAt">;

/** When a space loses its last manager or its owner, a member takes over. */
const writeSuccession = (next: string) => `
  UPDATE space_members SET role = 'admin'
  WHERE key = (SELECT ${next}) AND NOT EXISTS (
    SELECT 1 FROM space_members WHERE space_id = old.space_id AND role IN ('admin', 'parent', 'lead'));
  UPDATE spaces SET owner_id = coalesce((SELECT account_id FROM space_members
    WHERE space_id = old.space_id AND role IN ('admin', 'parent', 'lead') ORDER BY key LIMIT 1), owner_id)
  WHERE id = old.space_id AND owner_id = old.account_id;`;
const OLDEST_MEMBER = "min(key) FROM space_members WHERE space_id = old.space_id";
/** The one with the most rights, and among equals the one of longest standing. */
const HIGHEST_MEMBER = `key FROM space_members WHERE space_id = old.space_id
  ORDER BY CASE role WHEN 'project_admin' THEN 1 WHEN 'member' THEN 2 ELSE 3 END, key LIMIT 1`;

const writeSuccessionTriggers = (next: string) => `
  CREATE TRIGGER spaces_succession_on_leave AFTER DELETE ON space_members BEGIN ${writeSuccession(next)} END;
  CREATE TRIGGER spaces_succession_on_demotion AFTER UPDATE OF role ON space_members
  WHEN new.role NOT IN ('admin', 'parent', 'lead') BEGIN ${writeSuccession(next)} END`;

/** The members of a space with whom somebody who has left it shares no other one. */
export const FORMER_COLLEAGUES = `
  SELECT colleague.account_id FROM space_members AS colleague WHERE colleague.space_id = $spaceId AND NOT EXISTS (
    SELECT 1 FROM space_members AS theirs JOIN space_members AS own ON own.space_id = theirs.space_id
    WHERE theirs.account_id = colleague.account_id AND own.account_id = $accountId)`;

export type Members = ReturnType<typeof createMembers>;

export function createMembers(db: Database, now: () => number) {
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
    writeSuccessionTriggers(OLDEST_MEMBER),
    `DROP TRIGGER spaces_succession_on_leave; DROP TRIGGER spaces_succession_on_demotion;
    ${writeSuccessionTriggers(HIGHEST_MEMBER)}`,
  ]);
  const SPACES = `SELECT id, name, type, description, visibility, team_type AS teamType, owner_id AS ownerId,
    created_at AS createdAt, role FROM spaces JOIN space_members ON space_id = id WHERE account_id = ?`;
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

  const updateRole = db.prepare("UPDATE space_members SET role = ? WHERE space_id = ? AND account_id = ?");
  const listeners: ((spaceId: string, change: string) => void)[] = [];
  const farewells: ((spaceId: string, accountId: string) => unknown)[] = [];

  const find = (accountId: string, spaceId: string) => one.get(accountId, spaceId);

  function announce(spaceId: string, change: string): void {
    for (const listener of listeners) listener(spaceId, change);
  }

  /** To a stranger a space, and whatever lies in it, looks like one that is gone. */
  function admit(accountId: string, spaceId: string, right: Right, what = "space"): Space {
    const space = find(accountId, spaceId);
    if (!space) throw refuseAsGone(what);
    if (right !== "read" && !may(space.role, right)) throw refuseCommand("FORBIDDEN", NOT_ALLOWED[right]);
    return space;
  }

  const sayFarewell = (spaceId: string, accountId: string) =>
    Promise.all(farewells.map((listener) => listener(spaceId, accountId)));

  function isLastManager(spaceId: string, accountId: string): boolean {
    const [only, another] = ofSpace.all(spaceId).filter(({ role }) => may(role, "manage"));
    return only?.id === accountId && !another;
  }

  function protectTeamOwner({ teamType, ownerId }: Space, actorId: string, accountId: string): void {
    if (teamType && accountId === ownerId && actorId !== ownerId)
      throw refuseCommand("FORBIDDEN", "The owner of a team cannot be removed or demoted by anybody else.");
  }

  return {
    find,
    admit,
    /** The one that was joined last comes first. */
    spacesOf: (accountId: string): Space[] => ofAccount.all(accountId),
    of: (spaceId: string): Member[] => ofSpace.all(spaceId),
    /** As one of them sees them: the addresses are for whoever manages the space. */
    listFor(accountId: string, spaceId: string): Person[] {
      const { role = "guest" } = find(accountId, spaceId) ?? {};
      const all = ofSpace.all(spaceId).map(({ joinedAt: _, ...person }) => person);
      return may(role, "manage") ? all : all.map((person) => ({ ...person, email: "" }));
    },
    /**
     * Of a team, whose members know each other's addresses. Whoever may only read there can be a stranger, and gets their
     * own alone.
     */
    listInTeam(accountId: string, { id, role }: Pick<Space, "id" | "role">): Member[] {
      const all = ofSpace.all(id);
      return may(role, "write")
        ? all
        : all.map((person) => (person.id === accountId ? person : { ...person, email: "" }));
    },
    onChange: (listener: (typeof listeners)[number]): void => void listeners.push(listener),
    /** For what a member has under way in a space, which ends when they leave it or may only read there. */
    onLossOfRight: (listener: (typeof farewells)[number]): void => void farewells.push(listener),

    add(spaceId: string, accountId: string, role: Role): void {
      if (ofSpace.all(spaceId).length >= MAX_MEMBERS)
        throw refuseCommand("TOO_MANY_MEMBERS", `There can be at most ${MAX_MEMBERS} members.`);
      insert.run(spaceId, accountId, role, isoDate(now()));
      announce(spaceId, "member joined");
    },

    /** Checks the actor's right. False when the account is no member. */
    changeRole(actorId: string, spaceId: string, accountId: string, role: Role): boolean {
      const space = admit(actorId, spaceId, "manage");
      if (!may(role, "manage")) {
        protectTeamOwner(space, actorId, accountId);
        if (isLastManager(spaceId, accountId))
          throw refuseCommand("LAST_ADMINISTRATOR", "The last administrator cannot be demoted.");
      }
      const isChanged = updateRole.run(role, spaceId, accountId).changes > 0;
      if (isChanged) {
        if (!may(role, "write")) void sayFarewell(spaceId, accountId);
        announce(spaceId, "role changed");
      }
      return isChanged;
    },

    /** Ends what somebody whose account is being deleted has under way in their spaces. */
    async endAllOf(accountId: string): Promise<void> {
      for (const { id } of ofAccount.all(accountId)) await sayFarewell(id, accountId);
    },

    /**
     * Checks the actor's right; everybody may leave. Only whoever runs the service can remove a team's owner. With its
     * last member a space goes, and everything in it.
     */
    remove(actorId: string, spaceId: string, accountId: string, mayRemoveOwner = false): boolean {
      const space = admit(actorId, spaceId, actorId === accountId ? "read" : "manage");
      if (!mayRemoveOwner) protectTeamOwner(space, actorId, accountId);
      if (isLastManager(spaceId, accountId) && ofSpace.all(spaceId).length > 1)
        throw refuseCommand(
          "LAST_ADMINISTRATOR",
          "The last administrator can't leave. Make somebody else one first: in the web app, under Rooms, in the space's Members.",
        );
      // Before the last member takes the space along, and with it what tells of their work there.
      void sayFarewell(spaceId, accountId);
      const isRemoved = drop.run(spaceId, accountId).changes > 0;
      if (isRemoved) announce(spaceId, "member left");
      return isRemoved;
    },
  };
}

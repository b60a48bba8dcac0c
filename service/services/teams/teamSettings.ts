/** What a team shares and enforces: its vendor keys, encrypted, and the settings that it locks for its members. */
import type { TeamVendorKey } from "#common/api/people/teams.ts";
import type { OverrideRole, RoleOverrideMatrix, TeamLockedFields } from "#common/people/teams.ts";
import type { VendorId } from "#common/vendors.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { Role, Space } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { createEncryption } from "../encryption.ts";
import { createAccountPeople } from "../people.ts";

/** The column of the override matrix that speaks for a role. Viewers override nothing. */
const OVERRIDE_ROLES: Partial<Record<Role, OverrideRole>> = {
  admin: "admin",
  parent: "admin",
  lead: "admin",
  project_admin: "member",
  member: "member",
  guest: "external",
};

export function createTeamSettings({ db, now, use }: ServiceContext) {
  const [accounts, encryption, { teams }] = [
    use(createAccounts),
    use(createEncryption),
    use(createAccountPeople),
  ];
  migrate(db, "team-settings", [
    `CREATE TABLE team_keys (
      team_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, vendor TEXT NOT NULL, sealed_key BLOB NOT NULL,
      label TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, PRIMARY KEY (team_id, vendor)
    ) STRICT;
    CREATE TABLE team_policies (
      team_id TEXT PRIMARY KEY REFERENCES spaces ON DELETE CASCADE, locked_fields TEXT NOT NULL DEFAULT '{}',
      overrides TEXT NOT NULL DEFAULT '{}'
    ) STRICT`,
    // Whoever entered a key may read at its vendor what the team asks, also after they have left.
    "ALTER TABLE team_keys ADD COLUMN account_id TEXT REFERENCES accounts ON DELETE CASCADE",
    // With this lock an owner's own rules hold for all members. Whoever gets the team from somebody has not chosen that, and
    // their rules can tell of what they keep to themselves.
    `CREATE TRIGGER team_rules_of_earlier_owner AFTER UPDATE OF owner_id ON spaces WHEN new.owner_id != old.owner_id BEGIN
      UPDATE team_policies SET locked_fields = json_remove(locked_fields, '$.apply_policy') WHERE team_id = new.id;
    END`,
  ]);
  const selectKeys = db.prepare<[string], TeamVendorKey>(
    "SELECT vendor, label, created_at, updated_at FROM team_keys WHERE team_id = ? ORDER BY updated_at, rowid",
  );
  // The team of longest standing comes first: whoever invites somebody later doesn't get their questions at a vendor's.
  const selectKeysOfMember = db.prepare<[string], { teamId: string; vendor: VendorId; sealed: Buffer }>(
    `SELECT team_id AS teamId, vendor, sealed_key AS sealed FROM team_keys JOIN space_members ON space_id = team_id
     WHERE space_members.account_id = ? ORDER BY key`,
  );
  const upsertKey = db.prepare(
    `INSERT INTO team_keys VALUES ($teamId, $vendor, $sealed, $label, $at, $at, $accountId)
     ON CONFLICT DO UPDATE SET sealed_key = $sealed, label = $label, updated_at = $at, account_id = $accountId`,
  );
  const deleteKey = db.prepare("DELETE FROM team_keys WHERE team_id = ? AND vendor = ?");
  const deleteKeysOf = db.prepare("DELETE FROM team_keys WHERE account_id = ?");
  const selectEntered = db
    .prepare<[string, string], string>(
      "SELECT vendor FROM team_keys WHERE team_id = ? AND account_id = ? ORDER BY rowid",
    )
    .pluck();
  const selectGiven = db.prepare<[string], TeamVendorKey & { team_id: string }>(
    "SELECT team_id, vendor, label, created_at, updated_at FROM team_keys WHERE account_id = ? ORDER BY rowid",
  );
  use(createAccountExport).add((accountId) => ({ team_keys: selectGiven.all(accountId) }));

  function policyColumn<Value extends object>(column: string) {
    const select = db
      .prepare<[string], string>(`SELECT ${column} FROM team_policies WHERE team_id = ?`)
      .pluck();
    const upsert = db.prepare(
      `INSERT INTO team_policies (team_id, ${column}) VALUES (?, ?) ON CONFLICT DO UPDATE SET ${column} = excluded.${column}`,
    );
    return {
      read: (teamId: string): Value => JSON.parse(select.get(teamId) ?? "{}"),
      write: (teamId: string, value: Value): void => void upsert.run(teamId, JSON.stringify(value)),
    };
  }
  const lockedFields = policyColumn<TeamLockedFields>("locked_fields");
  const overrides = policyColumn<RoleOverrideMatrix>("overrides");

  function findBindingLocks({ id, role, ownerId }: Space, accountId: string): TeamLockedFields {
    if (ownerId === accountId) return {};
    const column = OVERRIDE_ROLES[role];
    const exempt = (column && overrides.read(id)[column]) ?? [];
    return Object.fromEntries(
      Object.entries(lockedFields.read(id)).filter(([field]) => !exempt.includes(field)),
    );
  }

  return {
    lockedFields,
    overrides,
    /**
     * For each team of the account, the locks that hold for it. The owner is bound by none. They hold in all its chats, so
     * it is told whose they are: another team can bear the same name, but no other owner the same address.
     */
    listBindingLocks: (accountId: string) =>
      teams.list(accountId).map((team) => ({
        teamId: team.id,
        ownerId: team.ownerId,
        title: [`"${team.name}"`, accounts.findById(team.ownerId)?.email].filter(Boolean).join(" of "),
        locks: findBindingLocks(team, accountId),
      })),

    listKeys: (teamId: string): TeamVendorKey[] => selectKeys.all(teamId),
    listKeysEnteredBy: (teamId: string, accountId: string): string[] => selectEntered.all(teamId, accountId),
    /** It ends with the account of whoever entered it. */
    saveKey(accountId: string, teamId: string, vendor: string, key: string, label: string | null): void {
      const sealed = encryption.encryptShared(key);
      upsertKey.run({ accountId, teamId, vendor, sealed, label, at: isoDate(now()) });
    },
    removeKey: (teamId: string, vendor: string): boolean => deleteKey.run(teamId, vendor).changes > 0,
    /** Those that the account has entered, in whatever team. */
    removeKeysOf: (accountId: string): void => void deleteKeysOf.run(accountId),
    /** In the clear: for the assistant's calls alone, never for a reply. */
    openKeysOfMember: (accountId: string) =>
      selectKeysOfMember
        .all(accountId)
        .map(({ sealed, ...key }) => ({ ...key, credential: encryption.decryptShared(sealed) })),
  };
}

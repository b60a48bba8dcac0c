/** Invitations into a space. One ends when it is accepted, revoked or too old, or when its sender may no longer send it. */
import { randomUUID } from "node:crypto";
import { isEmailAddress } from "#common/normalise.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate, refuseCommand } from "../commands.ts";
import { type Database, migrate } from "../database.ts";
import { type Members, RIGHT_OF_ROLE, type Role, type Space } from "./members.ts";

export interface Invitation {
  readonly id: string;
  readonly spaceId: string;
  readonly inviterId: string;
  readonly email: string;
  readonly role: Role;
  readonly expiresAt: string;
}

/** Brings it to its receiver. When this throws, there is no invitation. */
export type SendInvitation = (invitation: Invitation, space: Space) => void;

export const INVITATION_DAYS = 7;
const MAX_PENDING = 200;

/** A project administrator may invite members and viewers. */
const isDelegated = (sender: Role | undefined, invited: Role) =>
  sender === "project_admin" && (invited === "member" || invited === "viewer");

export type SpaceInvitations = ReturnType<typeof createSpaceInvitations>;

export function createSpaceInvitations(options: {
  db: Database;
  now: () => number;
  members: Members;
  sendInvitation: SendInvitation;
}) {
  const { db, now, members, sendInvitation } = options;
  // The foreign key points at the sender's membership, so their invitations go when they leave the
  // space. The unique pair of space and address is what lets `store` replace an older invitation,
  // whose id then finds nothing.
  migrate(db, "people-invitations", [
    `CREATE TABLE IF NOT EXISTS space_invitations (
    id TEXT PRIMARY KEY, space_id TEXT NOT NULL, account_id TEXT NOT NULL, email TEXT NOT NULL, role TEXT NOT NULL,
    expires_at TEXT NOT NULL, UNIQUE (space_id, email),
    FOREIGN KEY (space_id, account_id) REFERENCES space_members (space_id, account_id) ON DELETE CASCADE
  ) STRICT`,
  ]);
  // Expired rows stay stored and are merely passed over. The time is the first placeholder, so it
  // comes first in each call.
  const PENDING = `SELECT id, space_id AS spaceId, account_id AS inviterId, email, role, expires_at AS expiresAt
    FROM space_invitations WHERE expires_at > ?`;
  const ofSpace = db.prepare<[string, string], Invitation>(`${PENDING} AND space_id = ? ORDER BY rowid`);
  const one = db.prepare<[string, string], Invitation>(`${PENDING} AND id = ?`);
  const toAddress = db.prepare<[string, string], Invitation>(`${PENDING} AND email = ?`);
  const store = db.prepare(
    "INSERT OR REPLACE INTO space_invitations VALUES ($id, $spaceId, $inviterId, $email, $role, $expiresAt)",
  );
  const drop = db.prepare("DELETE FROM space_invitations WHERE space_id = ? AND id = ?");

  // Asked at each reading, with the sender's role of that moment. If a project administrator who
  // invited a viewer becomes a plain member, the invitation disappears from view, but its row
  // stays and counts again once the role is restored.
  function isBackedBySender({ inviterId, spaceId, role }: Invitation): boolean {
    const sender = members.find(inviterId, spaceId)?.role;
    return sender !== undefined && (RIGHT_OF_ROLE[sender] === "manage" || isDelegated(sender, role));
  }

  const pendingIn = (spaceId: string): Invitation[] =>
    ofSpace.all(isoDate(now()), spaceId).filter(isBackedBySender);
  // Checks no right. False when no invitation has this id in this space.
  const revoke = (spaceId: string, id: string): boolean => drop.run(spaceId, id).changes > 0;

  return {
    pendingIn,
    revoke,
    // Matches exactly, and `invite` stores addresses trimmed and in lower case, so pass them that
    // way.
    pendingFor: (email: string): Invitation[] =>
      toAddress.all(isoDate(now()), email).filter(isBackedBySender),
    find: (id: string): Invitation | undefined => one.all(isoDate(now()), id).find(isBackedBySender),

    /** A new one to the same address takes the place of the old one. */
    invite(inviterId: string, spaceId: string, address: string, role: Role): Invitation {
      // A project administrator has only "write", which suffices for inviting a member or viewer.
      // For a guest "manage" is asked, and `admit` refuses them.
      const right = isDelegated(members.find(inviterId, spaceId)?.role, role) ? "write" : "manage";
      const space = members.admit(inviterId, spaceId, right);
      const email = address.trim().toLowerCase();
      if (!isEmailAddress(email)) throw refuseCommand("INVALID_EMAIL", "Enter a valid email address.");
      if (members.of(spaceId).some((member) => member.email === email))
        throw refuseCommand("ALREADY_MEMBER", "This person is a member already.");
      // The address itself is left out of the count, so with 200 pending one of those can still be
      // renewed: 199 others remain.
      if (pendingIn(spaceId).filter((pending) => pending.email !== email).length >= MAX_PENDING)
        throw refuseCommand("TOO_MANY_INVITES", "Revoke an invitation before you send another one.");
      const expiresAt = isoDate(now() + INVITATION_DAYS * DAY_MS);
      const invitation = { id: randomUUID(), spaceId, inviterId, email, role, expiresAt };
      // If sending throws, the new row is undone and a replaced one comes back. That holds only
      // for errors thrown before `sendInvitation` returns.
      db.transaction(() => {
        store.run(invitation);
        sendInvitation(invitation, space);
      })();
      return invitation;
    },

    // Doesn't check expiry or the sender again, so take the invitation from `find` just before.
    accept({ id, spaceId, role }: Invitation, accountId: string): void {
      // A member who only follows the link, the sender above all, must not use it up.
      if (members.find(accountId, spaceId)) return;
      // When the space is full `add` throws, and the invitation stays open for another try.
      db.transaction(() => {
        members.add(spaceId, accountId, role);
        revoke(spaceId, id);
      })();
    },
  };
}

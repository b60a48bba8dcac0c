/** Teams as this computer knows them. An invitation stays pending until its receiver joins. */
import { randomUUID } from "node:crypto";
import { oneOf } from "../../../core/shared/normalise.ts";
import { TEAM_ROLES, TEAM_TYPES } from "../../../core/shared/vocabulary.ts";
import { type CreateFamily, fitting, isoDate, refuse, requiredText } from "../family.ts";
import type { Person } from "../services/people.ts";
import { createRecords } from "../services/records.ts";

/**
 * Keeps teams as records on this computer, with their members and pending invitations. Commands
 * that change a team load it through one check of the administrator role, build a changed copy and
 * store it whole. The exception is a user who leaves, which needs no such role and removes the
 * team here. Replies that show a team refresh the user's own details, add the user's role and hide
 * expired invitations, none of which alters the record.
 */
type Role = (typeof TEAM_ROLES)[number];

interface Team {
  readonly id: string;
  readonly name: string;
  readonly teamType: (typeof TEAM_TYPES)[number];
  readonly ownerId: string;
  readonly members: readonly (Person & { readonly role: Role; readonly joinedAt: string })[];
  readonly invites: readonly {
    readonly id: string;
    readonly email: string;
    readonly role: Role;
    readonly status: string;
    readonly expiresAt: string;
  }[];
  readonly createdAt: string;
}

/**
 * 14 days, or 1,209,600,000 milliseconds, counted from the moment of the invitation.
 */
const INVITATION_LIFETIME_MS = 14 * 24 * 60 * 60_000;
const MAX_TEAMS = 50;
const MAX_INVITES = 200;

const typeOf = (value: unknown) => oneOf(value, TEAM_TYPES, "team");

export const teams: CreateFamily = ({ db, people, now }) => {
  const stored = createRecords<Team>(db, "teams", "That team no longer exists.");
  // A user who is not among the members counts as a viewer, the role that cannot pass the check
  // for administrators.
  const roleIn = (team: Team) => team.members.find(({ id }) => id === people.ownId())?.role ?? "viewer";

  /** The user's own name and address are those of the account now, not of the day the team was made. */
  function shown(team: Team, self: Person) {
    const members = team.members.map((member) => (member.id === self.id ? { ...member, ...self } : member));
    // Expiry is judged at each reply, and an invitation that ends at exactly this moment is
    // already hidden. The stored record keeps it.
    const invites = team.invites.filter(({ expiresAt }) => Date.parse(expiresAt) > now());
    return { ...team, role: roleIn(team), members, invites };
  }

  // Loads a team for a change and refuses anyone but an administrator. Callers take the team from
  // here, so they cannot skip the check.
  function administered(args: Readonly<Record<string, unknown>>): Team {
    const team = stored.get(requiredText(args, "id", 128));
    if (roleIn(team) !== "admin") throw refuse("FORBIDDEN", "Only an administrator can change this team.");
    return team;
  }

  return {
    commands: {
      async LIST_TEAMS() {
        // The user's details are fetched once and used for all the teams in the list.
        const self = await people.self();
        const listed = stored.list().slice(0, MAX_TEAMS);
        return { teams: fitting(listed.map((team) => shown(team, self))) };
      },
      async GET_TEAM(args) {
        return { team: shown(stored.get(requiredText(args, "id", 128)), await people.self()) };
      },
      async CREATE_TEAM(args) {
        const name = requiredText(args, "name", 160);
        if (stored.list().length >= MAX_TEAMS)
          throw refuse("TOO_MANY_TEAMS", `There can be at most ${MAX_TEAMS} teams.`);
        const self = await people.self();
        const createdAt = isoDate(now());
        const team: Team = {
          id: randomUUID(),
          name,
          teamType: typeOf(args.teamType),
          ownerId: self.id,
          members: [{ ...self, role: "admin", joinedAt: createdAt }],
          invites: [],
          createdAt,
        };
        stored.put(team.id, team);
        // The creation time is stored but left out of this reply.
        const { createdAt: _, ...answer } = shown(team, self);
        return { team: answer };
      },
      UPDATE_TEAM(args) {
        const team = administered(args);
        stored.put(team.id, {
          ...team,
          ...(args.name !== undefined && { name: requiredText(args, "name", 160) }),
          ...(args.teamType !== undefined && { teamType: typeOf(args.teamType) }),
        });
        return { id: team.id, updated: true };
      },
      INVITE_TEAM_MEMBER(args) {
        const team = administered(args);
        // Lower case here lets the address be compared with the members, whose addresses are
        // lowered for the comparison, and with earlier invitations, which were stored this way.
        const email = requiredText(args, "email", 320).toLowerCase();
        // Asks only for one "@" with something on both sides and no white space, so "a@b" passes.
        if (!/^[^\s@]+@[^\s@]+$/.test(email)) throw refuse("INVALID_EMAIL", "Enter a valid e-mail address.");
        if (team.members.some((member) => member.email.toLowerCase() === email))
          throw refuse("ALREADY_MEMBER", "This person is already in the team.");
        // A second invitation to the same address replaces the first, with a new id, role and
        // expiry. Because the old one is taken out before the count, inviting again also works
        // when the list is full.
        const others = team.invites.filter((invite) => invite.email !== email);
        if (others.length >= MAX_INVITES)
          throw refuse("TOO_MANY_INVITES", "Revoke an invitation before you send another one.");
        const invite = {
          id: randomUUID(),
          email,
          role: oneOf(args.role, TEAM_ROLES, "member"),
          status: "pending",
          expiresAt: isoDate(now() + INVITATION_LIFETIME_MS),
        };
        stored.put(team.id, { ...team, invites: [...others, invite] });
        return { ok: true, invite_id: invite.id };
      },
      REVOKE_TEAM_INVITE(args) {
        const team = administered(args);
        const wanted = requiredText(args, "inviteId", 160);
        const invites = team.invites.filter(({ id }) => id !== wanted);
        stored.put(team.id, { ...team, invites });
        // The list is shorter only if the id was found, so an unknown id is answered with false
        // and not with an error.
        return { ok: invites.length < team.invites.length };
      },
      REMOVE_TEAM_MEMBER(args) {
        const wanted = requiredText(args, "memberId", 160);
        // Users may remove themselves whatever their role; removing someone else takes an
        // administrator.
        const leaves = wanted === people.ownId();
        const team = leaves ? stored.get(requiredText(args, "id", 128)) : administered(args);
        const members = team.members.filter(({ id }) => id !== wanted);
        // Who has left sees the team no more.
        if (leaves) stored.remove(team.id);
        else stored.put(team.id, { ...team, members });
        // Compares with the list as it was loaded, so the answer is right for both ways, also
        // after the record has been removed.
        return { ok: members.length < team.members.length };
      },
    },
  };
};

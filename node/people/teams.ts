/** Teams. Each is also a space of the same name and id: who joins the team finds its room and its whiteboards. */
import { oneOf } from "#common/normalise.ts";
import { TEAM_ROLES, TEAM_TYPES } from "#common/vocabulary.ts";
import { type Args, refuseCommand, requiredText, takeWithinBytes } from "../commands.ts";
import type { SpaceInvitations } from "./invitations.ts";
import { type Members, RIGHT_OF_ROLE, type Right, type Role, refuseAsGone, type Space } from "./members.ts";
import type { Spaces } from "./spaces.ts";
import type { Caller, Commands, RemoveMember } from "./types.ts";

export const MAX_TEAMS = 50;
const NAME_MAX = 160;

type Team = Space & { readonly teamType: NonNullable<Space["teamType"]> };
/**
 * The team type alone tells a team from a plain space, as both are rows of the same kind.
 */
const isTeam = (space: Space): space is Team => space.teamType !== null;

/**
 * A space's role is translated by way of the right it gives: whoever may write is shown as
 * "member", whatever the role is called in the space.
 */
const TEAM_ROLE_WITH = { manage: "admin", write: "member", read: "viewer" } as const;
const inTeam = <T extends { role: Role }>(holder: T) => ({
  ...holder,
  role: TEAM_ROLE_WITH[RIGHT_OF_ROLE[holder.role]],
});

/**
 * Both fields come from one value, so that they cannot contradict each other: "org" gives the type
 * "organization", any other team type gives "team".
 */
function typesOf(value: unknown): Pick<Space, "teamType" | "type"> {
  const teamType = oneOf(value, TEAM_TYPES, "team");
  return { teamType, type: teamType === "org" ? "organization" : "team" };
}

export function createTeams(options: {
  members: Members;
  spaces: Spaces;
  invitations: SpaceInvitations;
  removeMember: RemoveMember;
}) {
  const { members, spaces, invitations, removeMember } = options;

  const list = (accountId: string) => members.spacesOf(accountId).filter(isTeam);

  // A plain space is refused like a team that is gone, even to its own members, so its id cannot
  // be used with the team commands.
  function admit(accountId: string, teamId: string, right: Right): Team {
    const space = members.admit(accountId, teamId, right, "team");
    if (!isTeam(space)) throw refuseAsGone("team");
    return space;
  }

  // Two limits apply: 50 teams here, and in `spaces.add` the one for all spaces, in which teams
  // count too. The cast holds because `typesOf` always sets a team type.
  function add(accountId: string, name: string, teamType?: unknown): Team {
    if (list(accountId).length >= MAX_TEAMS)
      throw refuseCommand("TOO_MANY_TEAMS", `There can be at most ${MAX_TEAMS} teams.`);
    return spaces.add(accountId, { name, visibility: "invite", ...typesOf(teamType) }) as Team;
  }

  const teamIn = (args: Args<"id">, { accountId }: Caller, right: Right) =>
    admit(accountId, requiredText(args, "id", 128), right);

  function showTo(accountId: string, { id, name, teamType, role, ownerId, createdAt }: Team) {
    // Who may not manage the team gets an empty list instead of a refusal.
    const pending = RIGHT_OF_ROLE[role] === "manage" ? invitations.pendingIn(id) : [];
    // The role goes in as the space's own and is translated by `inTeam` at the end, as are those
    // of members and invitations.
    return inTeam({
      id,
      name: name.slice(0, NAME_MAX),
      teamType,
      role,
      ownerId,
      members: members.listInTeam(accountId, { id, role }).map(inTeam),
      invites: pending.map(({ spaceId: _, inviterId: __, ...invite }) =>
        inTeam({ ...invite, status: "pending" }),
      ),
      createdAt,
    });
  }

  const commands = {
    // Cut to `MAX_TEAMS` before `showTo`, which looks up members and invitations for each team.
    // One can be in more teams than that, if joining does not go through `add`.
    LIST_TEAMS: (_, { accountId }) => ({
      teams: takeWithinBytes(
        list(accountId)
          .slice(0, MAX_TEAMS)
          .map((team) => showTo(accountId, team)),
      ),
    }),
    GET_TEAM: (args: Args<"id">, caller) => ({
      team: showTo(caller.accountId, teamIn(args, caller, "read")),
    }),
    CREATE_TEAM(args: Args<"name" | "teamType">, caller) {
      const space = add(caller.accountId, requiredText(args, "name", NAME_MAX), args.teamType);
      // This reply goes without `createdAt`, unlike that of `GET_TEAM`.
      const { createdAt: _, ...team } = showTo(caller.accountId, space);
      return { team };
    },
    UPDATE_TEAM(args: Args<"id" | "name" | "teamType">, caller) {
      const team = teamIn(args, caller, "manage");
      // A new team type changes the space's `type` along with it; what was not sent stays.
      spaces.change(team, {
        ...(args.name !== undefined && { name: requiredText(args, "name", NAME_MAX) }),
        ...(args.teamType !== undefined && typesOf(args.teamType)),
      });
      return { id: team.id, updated: true };
    },
    INVITE_TEAM_MEMBER(args: Args<"id" | "email" | "role">, caller) {
      const { id } = teamIn(args, caller, "manage");
      const [email, role] = [requiredText(args, "email", 320), oneOf(args.role, TEAM_ROLES, "member")];
      return { ok: true, invite_id: invitations.invite(caller.accountId, id, email, role).id };
    },
    // The id of the team that was checked goes along with that of the invitation.
    REVOKE_TEAM_INVITE: (args: Args<"id" | "inviteId">, caller) => ({
      ok: invitations.revoke(teamIn(args, caller, "manage").id, requiredText(args, "inviteId", 160)),
    }),
    REMOVE_TEAM_MEMBER(args: Args<"id" | "memberId">, caller) {
      const memberId = requiredText(args, "memberId", 160);
      // Only the right to read is asked for here. `removeMember` is handed both the account that
      // asks and the one to go, and its answer becomes `ok`.
      return { ok: removeMember(caller.accountId, teamIn(args, caller, "read").id, memberId) };
    },
  } satisfies Commands;

  return { commands, list, admit, add };
}

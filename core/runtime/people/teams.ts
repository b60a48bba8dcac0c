/** Teams, their members and invitations. */

import { oneOf, trimText } from "#common/normalise.ts";
import { TEAM_ROLES, TEAM_TYPES } from "#common/vocabulary.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply, type Specials } from "../readReply.ts";

/**
 * No underscore here, unlike the identifiers of members and invitations below, and at least eight
 * characters.
 */
const TEAM_ID = /^[a-zA-Z0-9-]{8,128}$/;
const OPAQUE_ID = /^[a-zA-Z0-9_-]{4,160}$/;

/**
 * Called while the arguments are put together, so an invalid identifier throws before a command is
 * sent.
 */
function teamId(value: unknown): string {
  const id = trimText(value, 128);
  if (!TEAM_ID.test(id)) throw new Error("Team ID is invalid.");
  return id;
}

/**
 * For members and invitations, whose identifiers may be as short as four characters.
 */
function opaqueId(value: unknown): string {
  const id = trimText(value, 160);
  if (!OPAQUE_ID.test(id)) throw new Error("Identifier is invalid.");
  return id;
}

/** A role that this version doesn't know gives no right. */
const TEAM: Specials<Result<"teams.get">["team"]> = {
  teamType: "team",
  role: "viewer",
  members: { role: "viewer" },
  invites: { role: "viewer" },
};

const typeOf = (value: unknown) => oneOf(value, TEAM_TYPES, "team");

/**
 * Each change is built from checked values first, then sent, and its reply read by the contract.
 * The errors of the checks reach the caller as rejected promises, since the methods are async.
 */
export function createTeamsProvider({
  client = createDriftwellIpcClient({ timeoutMs: 15_000 }),
}: {
  client?: IpcClient;
} = {}): Provider<"teams"> {
  return {
    list: async () => readReply("teams.list", await client.request("LIST_TEAMS"), { teams: TEAM }),
    get: async ({ id }) =>
      readReply("teams.get", await client.request("GET_TEAM", { id: teamId(id) }), { team: TEAM }),
    async create({ name, teamType }) {
      const wanted = { name: trimText(name, 160), teamType: typeOf(teamType) };
      return readReply("teams.create", await client.request("CREATE_TEAM", wanted), { team: TEAM });
    },
    // Sends just the fields that were given. Without the condition on `teamType`, renaming a team
    // would also run `typeOf(undefined)` and turn it into a "team". In `create` that fallback is
    // wanted, so both fields are sent there.
    async update({ id, name, teamType }) {
      const changes = {
        id: teamId(id),
        ...(name !== undefined && { name: trimText(name, 160) }),
        ...(teamType !== undefined && { teamType: typeOf(teamType) }),
      };
      return readReply("teams.update", await client.request("UPDATE_TEAM", changes));
    },
    // An unknown role invites as "member"; the "viewer" above stands in only when replies are
    // read.
    async invite({ id, email, role }) {
      const invitation = {
        id: teamId(id),
        email: trimText(email, 320),
        role: oneOf(role, TEAM_ROLES, "member" as const),
      };
      return readReply("teams.invite", await client.request("INVITE_TEAM_MEMBER", invitation));
    },
    async revokeInvite({ id, inviteId }) {
      const invitation = { id: teamId(id), inviteId: opaqueId(inviteId) };
      return readReply("teams.revokeInvite", await client.request("REVOKE_TEAM_INVITE", invitation));
    },
    async removeMember({ id, memberId }) {
      const member = { id: teamId(id), memberId: opaqueId(memberId) };
      return readReply("teams.removeMember", await client.request("REMOVE_TEAM_MEMBER", member));
    },
  };
}

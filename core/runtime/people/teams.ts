/** Teams, their members and invitations. The daemon's replies go on as they come. */

import { oneOf, trimText } from "#common/normalise.ts";
import { TEAM_ROLES, TEAM_TYPES } from "#common/vocabulary.ts";
import type { Channel, Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type DaemonArgs, type IpcClient } from "../driftwellIpcClient.ts";

const TEAM_ID = /^[a-zA-Z0-9-]{8,128}$/;
const OPAQUE_ID = /^[a-zA-Z0-9_-]{4,160}$/;

function teamId(value: unknown): string {
  const id = trimText(value, 128);
  if (!TEAM_ID.test(id)) throw new Error("Team ID is invalid.");
  return id;
}

function opaqueId(value: unknown): string {
  const id = trimText(value, 160);
  if (!OPAQUE_ID.test(id)) throw new Error("Identifier is invalid.");
  return id;
}

const typeOf = (value: unknown) => oneOf(value, TEAM_TYPES, "team");

export function createTeamsProvider({
  client = createDriftwellIpcClient(),
}: {
  client?: IpcClient;
} = {}): Provider<"teams"> {
  const request = async <C extends Channel>(command: string, args?: DaemonArgs) =>
    (await client.request(command, args)) as Result<C>;

  return {
    list: () => request<"teams.list">("LIST_TEAMS"),
    get: async ({ id }) => request<"teams.get">("GET_TEAM", { id: teamId(id) }),
    create: ({ name, teamType }) =>
      request<"teams.create">("CREATE_TEAM", { name: trimText(name, 160), teamType: typeOf(teamType) }),
    update: async ({ id, name, teamType }) =>
      request<"teams.update">("UPDATE_TEAM", {
        id: teamId(id),
        ...(name !== undefined && { name: trimText(name, 160) }),
        ...(teamType !== undefined && { teamType: typeOf(teamType) }),
      }),
    invite: async ({ id, email, role }) =>
      request<"teams.invite">("INVITE_TEAM_MEMBER", {
        id: teamId(id),
        email: trimText(email, 320),
        role: oneOf(role, TEAM_ROLES, "member"),
      }),
    revokeInvite: async ({ id, inviteId }) =>
      request<"teams.revokeInvite">("REVOKE_TEAM_INVITE", { id: teamId(id), inviteId: opaqueId(inviteId) }),
    removeMember: async ({ id, memberId }) =>
      request<"teams.removeMember">("REMOVE_TEAM_MEMBER", { id: teamId(id), memberId: opaqueId(memberId) }),
  };
}

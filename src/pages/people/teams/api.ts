/** The requests of the team pages. */
import type { teamsApi } from "#common/api/people/teams.ts";
import type { RoleOverrideMatrix, TeamLockedFields } from "#common/people/teams.ts";
import { vendorLabel } from "#common/vendors.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { explainRefusedKey, validateVendorKey } from "../../../lib/vault/validateVendorKey.ts";

/**
 * The client takes its types from the contract, so the route string in each call below decides
 * which params, query and body it accepts and what its reply holds. Most helpers unwrap the one
 * field that a page needs.
 */
const call = clientFor<typeof teamsApi>();

export type DirectRole = "member" | "viewer" | "project_admin";
/**
 * Not the same set as DirectRole: only "member" is in both. DirectRole goes to the invite route of
 * inviteMember, and this one to the invites route of sendInvite.
 */
type InviteRole = "member" | "admin" | "external";

export const listTeams = async () => (await call("GET /v1/teams")).teams;
export const createTeam = async (name: string) => (await call("POST /v1/teams", { body: { name } })).team;
export const updateTeam = async (
  id: string,
  body: {
    name?: string;
    role_override_matrix?: RoleOverrideMatrix;
    locked_fields?: TeamLockedFields;
    base?: Record<string, unknown>;
  },
) => (await call("PATCH /v1/teams/:id", { params: { id }, body })).team;

export const listMembers = async (id: string) =>
  (await call("GET /v1/teams/:id/members", { params: { id } })).members;
/**
 * The query carries text, so the flag is written out as "true" or "false". It is sent in both
 * cases: a caller that leaves the argument out asks for "false".
 */
export const removeMember = (id: string, memberId: string, keepsWhiteboards = false) =>
  call("DELETE /v1/teams/:id/members/:memberId", {
    params: { id, memberId },
    query: { keep_whiteboards: keepsWhiteboards ? "true" : "false" },
  });
/**
 * The path ends in the singular "invite". The plural route further down takes other roles, and it
 * is the one whose entries are listed and revoked by id.
 */
export const inviteMember = (id: string, email: string, role: DirectRole) =>
  call("POST /v1/teams/:id/invite", { params: { id }, body: { email, role } });

export const listInvites = async (id: string) =>
  (await call("GET /v1/teams/:id/invites", { params: { id } })).invites;
export const sendInvite = (id: string, email: string, role: InviteRole) =>
  call("POST /v1/teams/:id/invites", { params: { id }, body: { email, role } });
export const revokeInvite = (id: string, inviteId: string) =>
  call("DELETE /v1/teams/:id/invites/:inviteId", { params: { id, inviteId } });

export const listKeys = async (id: string) => (await call("GET /v1/teams/:id/keys", { params: { id } })).keys;
/** A wrong one would fail every member's next question, and take the place of one that works. */
export async function saveKey(id: string, vendor: string, key: string, label: string): Promise<void> {
  // The vendor check has to finish before anything is sent to the team's route.
  const { valid, reason } = await validateVendorKey(vendor, key);
  // Throwing here ends the function before the POST, so a refused key leaves the stored one
  // untouched, and the caller gets a message that names the vendor by its label.
  if (!valid) throw new Error(explainRefusedKey(vendorLabel(vendor), reason));
  // An empty label spreads to nothing and the body is { key } alone. With "Main" it is { key,
  // label: "Main" }.
  const body = { key, ...(label && { label }) };
  await call("POST /v1/teams/:id/keys/:vendor", { params: { id, vendor }, body });
}
export const removeKey = (id: string, vendor: string) =>
  call("DELETE /v1/teams/:id/keys/:vendor", { params: { id, vendor } });

export const loadLockedFields = async (id: string) =>
  (await call("GET /v1/teams/:id/locked-fields", { params: { id } })).locked_fields;

export const listProjects = async (id: string) =>
  (await call("GET /v1/teams/:id/projects", { params: { id } })).projects;
export const createProject = async (id: string, name: string) =>
  (await call("POST /v1/teams/:id/projects", { params: { id }, body: { name } })).project;

export const listMemories = async (id: string) =>
  (await call("GET /v1/teams/:id/memory", { params: { id } })).memories;
export const addMemory = async (id: string, content: string) =>
  (await call("POST /v1/teams/:id/memory", { params: { id }, body: { content } })).memory;
export const removeMemory = (id: string, memoryId: string) =>
  call("DELETE /v1/teams/:id/memory/:memoryId", { params: { id, memoryId } });

/**
 * Takes no team id, and hands on the whole reply instead of one field of it.
 */
export const loadTeamSpend = () => call("GET /v1/admin/analytics/team-spend");

/** Maps the roles of a space to the names that the team page knows, and back. */
import type { TeamRole } from "#common/people/teams.ts";
import { RIGHT_OF_ROLE, type Role } from "#node/people/members.ts";

/** The owner, who made the team or took it over, is its `team_admin`. */
export function teamRoleOf(role: Role, isOwner = false): TeamRole {
  if (RIGHT_OF_ROLE[role] === "manage") return isOwner ? "team_admin" : "admin";
  return role === "guest" ? "external" : (role as TeamRole);
}

export const spaceRoleOf = (role: Exclude<TeamRole, "owner" | "team_admin">): Role =>
  role === "external" ? "guest" : role;

/** Teams, their members and invitations. */
import { TEAM_ROLES, TEAM_TYPES } from "#common/vocabulary.ts";
import { array, boolean, literal, object, optional, text } from "../schema.ts";

/**
 * Built from the shared vocabulary, so a role added there is at once accepted for members,
 * invitations and the parameter of `invite`.
 */
const teamRole = literal(...TEAM_ROLES);
/**
 * Required when a team is created and optional when it is updated.
 */
const teamType = literal(...TEAM_TYPES);
/**
 * The address and the display name must be present but may be empty, so a caller needs something
 * else to show for such a member.
 */
const teamMember = object({
  id: text(1, 128),
  email: text(0, 320),
  displayName: text(0, 160),
  role: teamRole,
  joinedAt: optional(text(0, 64)),
});
/**
 * `status` is free text here, not a closed set, so callers must cope with values they do not know.
 * The bounds of `id` equal those of `inviteId` in `revokeInvite`, so an id read here can be sent
 * back there.
 */
const teamInvitation = object({
  id: text(4, 160),
  email: text(1, 320),
  role: teamRole,
  status: text(0, 32),
  expiresAt: optional(text(0, 64)),
});
/**
 * A bare record of fields and not yet a schema, because it is used in two ways: wrapped as it is
 * for the answer of `create`, and spread into `team` below.
 */
const teamFields = {
  id: text(8, 128),
  name: text(1, 160),
  teamType,
  /** The user's own role. */
  role: teamRole,
  ownerId: text(0, 128),
  members: array(teamMember, { maxLength: 500 }),
  invites: array(teamInvitation, { maxLength: 200 }),
};
/**
 * What `list` and `get` answer with. It adds the creation time, which the answer of `create` does
 * not describe.
 */
const team = object({ ...teamFields, createdAt: optional(text(0, 64)) });

/**
 * `update`, `invite` and the two removals answer with an id or a flag and not with the team, so a
 * caller that shows members or invitations has to read the team again.
 */
export const teams = {
  summary: "Teams, their members and invitations.",
  methods: {
    list: {
      summary: "The account's teams.",
      params: null,
      result: object({ teams: array(team, { maxLength: 50 }) }),
    },
    get: { summary: "One team.", params: object({ id: text(8, 128) }), result: object({ team }) },
    create: {
      summary: "Creates a team.",
      params: object({ name: text(1, 160), teamType }),
      result: object({ team: object(teamFields) }),
    },
    update: {
      summary: "Renames a team or changes its type.",
      params: object({ id: text(8, 128), name: optional(text(0, 160)), teamType: optional(teamType) }),
      result: object({ id: text(8, 128), updated: boolean() }),
    },
    invite: {
      summary: "Invites an existing account by email address.",
      params: object({ id: text(8, 128), email: text(1, 320), role: teamRole }),
      result: object({ ok: boolean(), invite_id: optional(text(0, 160)) }),
    },
    revokeInvite: {
      summary: "Withdraws a pending invitation.",
      params: object({ id: text(8, 128), inviteId: text(4, 160) }),
      result: object({ ok: boolean() }),
    },
    removeMember: {
      summary: "Removes a member; with the user's own id, the user leaves.",
      params: object({ id: text(8, 128), memberId: text(4, 160) }),
      result: object({ ok: boolean() }),
    },
  },
};

/** Teams: members, invitations, shared keys, locked settings, projects, memory, and what they spend. */
import { z } from "zod";
import {
  MAX_LOCKED_TOKENS,
  REASONING_LOCKS,
  TEAM_OVERRIDE_ROLES,
  type TeamLockedFields,
  type TeamRole,
} from "../../people/teams.ts";
import { isKeyText, NO_KEY_TEXT } from "../../vendors.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { emailAddress, requiredText, saveBase } from "../schemas.ts";

export interface TeamRecord {
  readonly id: string;
  readonly name: string;
  readonly role: TeamRole;
  readonly memberCount: number;
  /** JSON text of a `RoleOverrideMatrix`. */
  readonly role_override_matrix: string;
}

export interface TeamMember {
  readonly user_id: string;
  /** Empty for whoever may only read in the team, but their own. */
  readonly email: string;
  /** What to call them where there is no address. */
  readonly name: string;
  readonly role: TeamRole;
  readonly joined_at: string;
  /** The titles of the asker's own whiteboards that this person takes part in. */
  readonly your_whiteboards?: readonly string[];
  /** The vendors whose keys this person has entered for the team, which go on working without them. */
  readonly entered_keys?: readonly string[];
}

export interface TeamInvite {
  readonly id: string;
  readonly email: string;
  readonly role: TeamRole;
  readonly expires_at: string;
}

/** Never holds the key itself. */
export interface TeamVendorKey {
  readonly vendor: string;
  readonly label: string | null;
  readonly created_at: string;
  readonly updated_at: string;
}

export interface TeamProject {
  readonly id: string;
  readonly name: string;
  readonly memberCount: number;
  readonly created_at: string;
}

export interface TeamMemory {
  readonly id: string;
  readonly content: string;
}

export interface TeamSpendReport {
  /** Null when the administrator manages no team. */
  readonly team_name: string | null;
  readonly total_cost_usd: number;
  readonly avg_per_seat_usd: number;
  readonly seat_count: number;
  readonly waste_estimate_usd: number | null;
  readonly top_users: readonly { user_id_hash: string; cost_usd: number; messages: number }[];
}

const teamName = requiredText(160);
const locked = z.literal(true);
const lockedFields = z
  .strictObject({
    apply_policy: locked,
    save_history: locked,
    inject_context: locked,
    prompt_engineering: locked,
    apply_memory: locked,
    web_search: locked,
    reasoning: z.enum(REASONING_LOCKS),
    max_tokens: z.int().min(1).max(MAX_LOCKED_TOKENS),
  })
  .partial();
const overrideMatrix = z.partialRecord(z.enum(TEAM_OVERRIDE_ROLES), z.array(z.string().max(50)).max(50));
/** The service reads these bodies twice, which it can't do with a large one. */
const maxBodyBytes = 64 * 1_024;

export const teamsApi = {
  "GET /v1/teams": { access: "account", reply: reply<{ teams: TeamRecord[] }>() },
  "POST /v1/teams": {
    access: "account",
    body: z.object({ name: teamName }),
    reply: reply<{ team: TeamRecord }>(),
  },
  /** The locks of all the account's teams that hold for it. */
  "GET /v1/teams/binding-locks": {
    access: "account",
    /** `saving_team`: the one that requires conversations to be saved. */
    reply: reply<{ locked_fields: TeamLockedFields; saving_team?: string | undefined }>(),
  },
  "PATCH /v1/teams/:id": {
    access: "account",
    maxBodyBytes,
    body: z
      .object({ name: teamName, role_override_matrix: overrideMatrix, locked_fields: lockedFields })
      .partial()
      .extend({ base: saveBase }),
    reply: reply<{ team: TeamRecord }>(),
  },

  "GET /v1/teams/:id/members": { access: "account", reply: reply<{ members: TeamMember[] }>() },
  /** Takes the person off the asker's own whiteboards, too. */
  "DELETE /v1/teams/:id/members/:memberId": {
    access: "account",
    query: z.object({ keep_whiteboards: z.enum(["true", "false"]).default("false") }),
    reply: emptyReply,
  },
  /** The members tab's invitation, which a project administrator may send too. */
  "POST /v1/teams/:id/invite": {
    access: "account",
    body: z.object({ email: emailAddress, role: z.enum(["member", "viewer", "project_admin"]) }),
    reply: emptyReply,
  },
  "GET /v1/teams/:id/invites": { access: "account", reply: reply<{ invites: TeamInvite[] }>() },
  "POST /v1/teams/:id/invites": {
    access: "account",
    body: z.object({ email: emailAddress, role: z.enum(["member", "admin", "external"]) }),
    reply: emptyReply,
  },
  "DELETE /v1/teams/:id/invites/:inviteId": { access: "account", reply: emptyReply },

  "GET /v1/teams/:id/keys": { access: "account", reply: reply<{ keys: TeamVendorKey[] }>() },
  "POST /v1/teams/:id/keys/:vendor": {
    access: "account",
    isIdempotent: true,
    body: z.object({
      key: requiredText(4_096).refine(isKeyText, NO_KEY_TEXT),
      label: z.string().trim().max(200).optional(),
    }),
    reply: emptyReply,
  },
  "DELETE /v1/teams/:id/keys/:vendor": { access: "account", reply: emptyReply },

  "GET /v1/teams/:id/locked-fields": {
    access: "account",
    reply: reply<{ locked_fields: TeamLockedFields }>(),
  },
  "PUT /v1/teams/:id/locked-fields": {
    access: "account",
    maxBodyBytes,
    body: lockedFields,
    reply: emptyReply,
  },

  "GET /v1/teams/:id/projects": { access: "account", reply: reply<{ projects: TeamProject[] }>() },
  "POST /v1/teams/:id/projects": {
    access: "account",
    body: z.object({ name: requiredText(200) }),
    reply: reply<{ project: TeamProject }>(),
  },

  "GET /v1/teams/:id/memory": { access: "account", reply: reply<{ memories: TeamMemory[] }>() },
  "POST /v1/teams/:id/memory": {
    access: "account",
    body: z.object({ content: requiredText(1_000) }),
    reply: reply<{ memory: TeamMemory }>(),
  },
  "DELETE /v1/teams/:id/memory/:memoryId": { access: "account", reply: emptyReply },

  /** This month's calls in the team's projects and rooms, and those on its keys. */
  "GET /v1/admin/analytics/team-spend": {
    access: "admin",
    audit: "team_spend.read",
    reply: reply<TeamSpendReport>(),
  },
} satisfies Contract;

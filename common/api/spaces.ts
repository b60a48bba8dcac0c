/** Spaces, their members, and the links that invite into one. */
import { z } from "zod";
import { SPACE_ROLES, SPACE_TYPES } from "../vocabulary.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { emailAddress, requiredText } from "./schemas.ts";

export interface SpaceSummary {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly role: string;
  /** Whether the user may write in the space's rooms. */
  readonly may_write: boolean;
  readonly room_count: number;
  /** The handle of whoever it belongs to. */
  readonly owner?: string | undefined;
}

export interface SpaceMember {
  readonly user_id: string;
  readonly display_name: string | null;
  readonly handle: string;
  readonly role: string;
  /** The vendors whose keys this person has entered for the team, which go on working without them. */
  readonly entered_keys?: readonly string[];
  /** The asker's own whiteboards, by title, which this person leaves too when the asker removes them. */
  readonly your_whiteboards?: readonly string[];
}

export interface SpaceInvitation {
  readonly space_name: string;
  readonly space_type: string;
  /** Its locked settings and its keys then reach all chats of its members. */
  readonly is_team: boolean;
  readonly inviter_name: string;
  readonly role: string;
  readonly expires_at: string;
}

/** One that was sent and not accepted yet. */
export interface PendingInvite {
  readonly id: string;
  readonly email: string;
  readonly role: string;
  readonly expires_at: string;
}

export const spacesApi = {
  "GET /v1/rooms/spaces": { access: "account", reply: reply<{ spaces: SpaceSummary[] }>() },
  "POST /v1/rooms/spaces": {
    access: "account",
    body: z.object({ name: requiredText(200), type: z.enum(SPACE_TYPES).default("team") }),
    reply: reply<{ space: SpaceSummary }>(),
  },
  "GET /v1/rooms/spaces/:id/members": { access: "account", reply: reply<{ members: SpaceMember[] }>() },
  "PATCH /v1/rooms/spaces/:id/members/:userId/role": {
    access: "account",
    body: z.object({ role: z.enum(SPACE_ROLES) }),
    reply: emptyReply,
  },
  "DELETE /v1/rooms/spaces/:id/members/:userId": { access: "account", reply: emptyReply },
  "GET /v1/rooms/spaces/:id/invites": { access: "account", reply: reply<{ invites: PendingInvite[] }>() },
  "DELETE /v1/rooms/spaces/:id/invites/:inviteId": { access: "account", reply: emptyReply },
  "POST /v1/rooms/spaces/:id/invites": {
    access: "account",
    body: z.object({ email: emailAddress, role: z.string().optional() }),
    reply: reply<{ expires_at: string }>(),
  },
  "GET /v1/invites/:token": { access: "public", reply: reply<SpaceInvitation>() },
  "POST /v1/invites/:token/accept": { access: "account", reply: reply<{ space_id: string }>() },
} satisfies Contract;

/** Block whiteboards and who takes part in them. Their blocks change over the socket `/ws/whiteboard/:id`. */
import { z } from "zod";
import {
  ASSIGNABLE_BOARD_ROLES,
  type WhiteboardBlock,
  type WhiteboardRole,
} from "../../people/whiteboards.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { emailAddress, requiredText } from "../schemas.ts";

export interface WhiteboardSummary {
  readonly id: string;
  readonly title: string;
  readonly status: string;
  /** True for a guest who has used up the spending cap. */
  readonly pause_ai: boolean;
  readonly my_role: WhiteboardRole;
}

export interface WhiteboardDocument extends WhiteboardSummary {
  readonly blocks: readonly WhiteboardBlock[];
}

export interface WhiteboardParticipant {
  readonly user_id: string;
  readonly display_name: string;
  readonly handle: string;
  /** Only the board's owner and the person themselves get it: whoever has a link becomes an editor. */
  readonly email?: string;
  readonly email_visible: boolean;
  readonly role: WhiteboardRole;
  readonly presence: "active" | "idle" | "away";
  readonly muted_cursor: boolean;
  readonly permissions: readonly string[];
  readonly joined_at: string;
  readonly last_active_at: string;
}

/** A board as it was before somebody else than its owner changed it. */
export interface WhiteboardVersion {
  readonly id: string;
  readonly kept_at: string;
  readonly block_count: number;
}

const title = z.object({ title: requiredText(255) });

export const whiteboardsApi = {
  "GET /v1/whiteboards": { access: "account", reply: reply<{ whiteboards: WhiteboardSummary[] }>() },
  "POST /v1/whiteboards": { access: "account", body: title, reply: reply<WhiteboardSummary>() },
  "GET /v1/whiteboards/:id": { access: "account", reply: reply<WhiteboardDocument>() },
  /** With `status`, its owner brings an archived one back. */
  "PATCH /v1/whiteboards/:id": {
    access: "account",
    body: title.extend({ status: z.literal("active") }).partial(),
    reply: emptyReply,
  },
  /** Archives it. */
  "DELETE /v1/whiteboards/:id": { access: "account", reply: emptyReply },

  /** Only for its owner, the newest first. */
  "GET /v1/whiteboards/:id/versions": {
    access: "account",
    reply: reply<{ versions: WhiteboardVersion[] }>(),
  },
  "GET /v1/whiteboards/:id/versions/:versionId": {
    access: "account",
    reply: reply<{ blocks: WhiteboardBlock[] }>(),
  },
  /** What stands on the board until then is kept as a version too. */
  "POST /v1/whiteboards/:id/versions/:versionId/restore": { access: "account", reply: emptyReply },

  /** With `email` a guest is invited by mail. Without, the reply holds the token of a link for one editor. */
  "POST /v1/whiteboards/:id/invite": {
    access: "account",
    body: z.object({
      email: emailAddress.optional(),
      spend_cap_usd: z.number().min(0).max(1_000).default(10),
      maxUses: z.literal(1).optional(),
      expiresInHours: z.int().min(1).max(168).default(24),
    }),
    reply: reply<{ token?: string }>(),
  },
  "POST /v1/whiteboards/join": {
    access: "account",
    body: z.object({ token: requiredText(200) }),
    reply: reply<{ id: string }>(),
  },

  "GET /v1/whiteboards/:id/participants": {
    access: "account",
    reply: reply<{ participants: WhiteboardParticipant[] }>(),
  },
  "POST /v1/whiteboards/:id/participants/heartbeat": {
    access: "account",
    isIdempotent: true,
    reply: emptyReply,
  },
  "PATCH /v1/whiteboards/:id/participants/:userId": {
    access: "account",
    body: z.object({ role: z.enum(ASSIGNABLE_BOARD_ROLES), muted_cursor: z.boolean() }).partial(),
    reply: emptyReply,
  },
  "DELETE /v1/whiteboards/:id/participants/:userId": { access: "account", reply: emptyReply },
} satisfies Contract;

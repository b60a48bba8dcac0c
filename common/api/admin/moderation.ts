/** The queue of templates that were submitted to the marketplace. Only an approved one becomes public. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";

export interface ModerationQueueItem {
  slug: string;
  id: string;
  kind: string;
  name: string;
  author_handle?: string | null;
  current_version: string;
  description?: string | null;
  body?: unknown;
  content_hash: string;
}

export const moderationApi = {
  "GET /v1/templates/admin/queue": {
    access: "admin",
    audit: "submissions.read",
    reply: reply<ModerationQueueItem[]>(),
  },
  "POST /v1/templates/admin/:slug/approve": {
    access: "admin",
    audit: "submission.approve",
    // Its author can take a submission back and send another one of the same id.
    body: z.object({ content_hash: z.string().optional() }),
    reply: emptyReply,
  },
  "POST /v1/templates/admin/:slug/reject": {
    access: "admin",
    audit: "submission.reject",
    body: z.object({ reason: z.string().max(2_000).optional() }),
    reply: emptyReply,
  },
} satisfies Contract;

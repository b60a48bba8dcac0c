/** An account's notifications: the list, the count of unread ones, and new ones as they come. */
import { z } from "zod";
import type { NotificationKind } from "../notificationKinds.ts";
import { type Contract, emptyReply, rawReply, reply } from "./contract.ts";
import { pageLimit } from "./schemas.ts";

/** Of an account: the oldest go. */
export const MAX_NOTIFICATIONS = 1_000;

export interface Notification {
  readonly id: string;
  readonly kind: NotificationKind;
  readonly title: string;
  readonly body: string;
  /** The page of the web app that it is about. */
  readonly path: string | null;
  readonly created_at: string;
  readonly read: boolean;
}

export const notificationsApi = {
  "GET /v1/notifications": {
    access: "account",
    query: z.object({ limit: pageLimit(10, MAX_NOTIFICATIONS), kind: z.string().max(64).optional() }),
    reply: reply<{ notifications: Notification[] }>(),
  },
  "GET /v1/notifications/unread-count": { access: "account", reply: reply<{ count: number }>() },
  /** Server-sent events, one `Notification` each. */
  "GET /v1/notifications/stream": { access: "account", reply: rawReply },
  "PATCH /v1/notifications/read": {
    access: "account",
    body: z.object({ all: z.boolean().optional(), ids: z.array(z.string()).max(1_000).default([]) }),
    reply: emptyReply,
  },
} satisfies Contract;

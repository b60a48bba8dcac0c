/** Connections between people, their groups, and the feed of what they do. */
import { z } from "zod";
import { type Contract, emptyReply, rawReply, reply } from "../contract.ts";
import { pageLimit, requiredText } from "../schemas.ts";

/**
 * A person as the user search finds them. `SocialConnection` extends this type but puts the
 * connection's id in `id`, so the compiler lets a connection pass where a `SocialUser` is
 * expected, and code that reads `id` as the person's would then act on the wrong thing.
 */
export interface SocialUser {
  readonly id: string;
  readonly handle: string;
  /** Empty when the account has no name. */
  readonly display_name: string;
}

/** `id` is the connection's; the names are the other person's. */
export interface SocialConnection extends SocialUser {
  /**
   * Has no value for a refusal, although the PATCH route takes "reject": a connection in the list
   * is either waiting or accepted.
   */
  readonly status: "pending" | "accepted";
  readonly direction: "sent" | "received";
}

/**
 * `createdAt` can serve as the feed's `before` to reach older events, as long as it is in UTC with
 * a final Z: `z.iso.datetime()` without options refuses an offset such as +02:00.
 */
export interface FeedEvent {
  readonly id: string;
  readonly action: string;
  readonly actor: { readonly handle: string };
  /**
   * Optional at both levels: an event may come without it, or with only one of the two texts.
   */
  readonly metadata?: { readonly title?: string; readonly note?: string };
  readonly createdAt: string;
}

/**
 * `description` may be empty: the route that creates a group trims it and falls back to "", so
 * leaving it out and sending only spaces come to the same.
 */
export interface SocialGroup {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly member_count: number;
}

/**
 * Spells its fields differently from `SocialUser` (`userId` for `id`, `displayName` for
 * `display_name`), so one can't stand in for the other without mapping.
 */
export interface SocialGroupMember {
  readonly userId: string;
  readonly displayName: string;
  readonly handle: string;
}

export interface SocialGroupDetail extends SocialGroup {
  readonly ownerId: string;
  readonly members: readonly SocialGroupMember[];
}

/**
 * `mayDelete` depends on who asks, so a thread fetched for one account must not be shown to
 * another as it is.
 */
export interface SocialGroupThread {
  readonly id: string;
  readonly author: string;
  readonly title: string;
  readonly content: string;
  readonly replyCount: number;
  readonly createdAt: string;
  /** One's own, or anybody's in a group that one owns. */
  readonly mayDelete: boolean;
}

/**
 * `satisfies` checks the routes against `Contract` but keeps their exact keys and schemas as the
 * type. Annotating the constant with `Contract` instead would lose that detail.
 */
export const socialApi = {
  "GET /v1/social/users/search": {
    access: "account",
    query: z.object({ q: requiredText(200) }),
    reply: reply<{ users: SocialUser[] }>(),
  },
  "GET /v1/social/connections": { access: "account", reply: reply<{ connections: SocialConnection[] }>() },
  "POST /v1/social/connections": {
    access: "account",
    body: z.object({ recipientId: requiredText(64) }),
    reply: emptyReply,
  },
  "PATCH /v1/social/connections/:id": {
    access: "account",
    body: z.object({ action: z.enum(["accept", "reject"]) }),
    reply: emptyReply,
  },
  "DELETE /v1/social/connections/:id": { access: "account", reply: emptyReply },

  /** The newest first; `before` excludes its own time. */
  "GET /v1/social/feed": {
    access: "account",
    query: z.object({ limit: pageLimit(20, 100), before: z.iso.datetime().optional() }),
    reply: reply<{ items: FeedEvent[] }>(),
  },

  "GET /v1/social/groups": { access: "account", reply: reply<{ groups: SocialGroup[] }>() },
  "POST /v1/social/groups": {
    access: "account",
    body: z.object({ name: requiredText(200), description: z.string().trim().max(2_000).default("") }),
    reply: reply<{ group: SocialGroup }>(),
  },
  "GET /v1/social/groups/:groupId": { access: "account", reply: reply<{ group: SocialGroupDetail }>() },
  "DELETE /v1/social/groups/:groupId": { access: "account", reply: emptyReply },
  "POST /v1/social/groups/:groupId/members": {
    access: "account",
    body: z.object({ userId: requiredText(64) }),
    reply: emptyReply,
  },
  "DELETE /v1/social/groups/:groupId/members/:userId": { access: "account", reply: emptyReply },
  "GET /v1/social/groups/:groupId/threads": {
    access: "account",
    reply: reply<{ threads: SocialGroupThread[] }>(),
  },
  /** A server-sent event for each new thread. */
  "GET /v1/social/groups/:groupId/stream": { access: "account", reply: rawReply },
  "POST /v1/social/groups/:groupId/threads": {
    access: "account",
    body: z.object({ title: requiredText(300), content: requiredText(20_000) }),
    reply: reply<{ thread: SocialGroupThread }>(),
  },
  "DELETE /v1/social/groups/:groupId/threads/:threadId": { access: "account", reply: emptyReply },
  /** Always empty: nothing shares into a group. */
  "GET /v1/social/shared/group/:groupId": { access: "account", reply: reply<{ shares: never[] }>() },
} satisfies Contract;

/** The requests of the people, feed and group pages. */
import type { socialApi } from "#common/api/people/social.ts";
import { resolveApiBase } from "../../../lib/api/base.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

/**
 * Thin wrappers that send typed requests through one shared client, whose route strings decide
 * which parameters and bodies fit. Those that read or create mostly unwrap the one field that
 * callers need, while the others return the client's promise as it is.
 */
const call = clientFor<typeof socialApi>();

/**
 * Serves as the limit of the request and as the test for a further page, so both must use the same
 * number.
 */
const FEED_PAGE_SIZE = 20;

export const searchUsers = async (q: string) =>
  (await call("GET /v1/social/users/search", { query: { q } })).users;

export const listConnections = async () => (await call("GET /v1/social/connections")).connections;
export const requestConnection = (recipientId: string) =>
  call("POST /v1/social/connections", { body: { recipientId } });
export const answerConnection = (id: string, action: "accept" | "reject") =>
  call("PATCH /v1/social/connections/:id", { params: { id }, body: { action } });
export const removeConnection = (id: string) => call("DELETE /v1/social/connections/:id", { params: { id } });

/**
 * Without a value for before, it asks for the first page.
 */
export async function loadFeedPage(before?: string) {
  const { items } = await call("GET /v1/social/feed", { query: { limit: FEED_PAGE_SIZE, before } });
  // A full page counts as a sign of more: 20 items give true, 13 give false. If exactly 20 exist,
  // one further request finds an empty page and ends the list.
  return { items, hasMore: items.length === FEED_PAGE_SIZE };
}

export const listGroups = async () => (await call("GET /v1/social/groups")).groups;
/**
 * Spreading an empty string adds nothing, so an empty description is left out of the body.
 */
export const createGroup = async (name: string, description: string) =>
  (await call("POST /v1/social/groups", { body: { name, ...(description && { description }) } })).group;
export const loadGroup = async (groupId: string) =>
  (await call("GET /v1/social/groups/:groupId", { params: { groupId } })).group;
export const deleteGroup = (groupId: string) =>
  call("DELETE /v1/social/groups/:groupId", { params: { groupId } });
export const addGroupMember = (groupId: string, userId: string) =>
  call("POST /v1/social/groups/:groupId/members", { params: { groupId }, body: { userId } });
export const removeGroupMember = (groupId: string, userId: string) =>
  call("DELETE /v1/social/groups/:groupId/members/:userId", { params: { groupId, userId } });
export const listThreads = async (groupId: string) =>
  (await call("GET /v1/social/groups/:groupId/threads", { params: { groupId } })).threads;
export const deleteThread = (groupId: string, threadId: string) =>
  call("DELETE /v1/social/groups/:groupId/threads/:threadId", { params: { groupId, threadId } });
/**
 * Only builds the address and sends nothing, since the event stream opens its own connection. The
 * API's base therefore has to be put in front here.
 */
export const groupStreamUrl = (groupId: string) =>
  resolveApiBase() + call.path("GET /v1/social/groups/:groupId/stream", { params: { groupId } });
/**
 * Returns the stored thread, whose id the list needs to avoid showing it twice.
 */
export const postThread = async (groupId: string, title: string, content: string) =>
  (await call("POST /v1/social/groups/:groupId/threads", { params: { groupId }, body: { title, content } }))
    .thread;

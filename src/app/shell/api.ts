/** What the frame asks of the service. */
import type { historyApi } from "#common/api/history.ts";
import type { Notification, notificationsApi } from "#common/api/notifications.ts";
import type { personasApi } from "#common/api/personas.ts";
import type { workspacesApi } from "#common/api/workspaces.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { loadOrRecall, RECENT } from "../../lib/history/keptAnswers.ts";
import { isHistoryEncrypted } from "../../lib/stores/auth.ts";

/**
 * Title and date can be absent, so whoever shows a conversation needs a fallback, as the sidebar
 * has with "Untitled".
 */
export interface ConversationLink {
  id: string;
  title?: string | null;
  updated_at?: string;
}

export type NotificationItem = Notification;

/**
 * The four API types are joined, so one `call` checks the routes, queries and bodies of them all.
 */
const call = clientFor<
  typeof historyApi & typeof notificationsApi & typeof personasApi & typeof workspacesApi
>();

/**
 * Tries the private list first when history is encrypted, and otherwise asks the service.
 */
async function listNewest(count: number): Promise<ConversationLink[]> {
  // With end-to-end encryption, only this browser knows the titles and dates.
  if (isHistoryEncrypted()) {
    // Imported here, so that the code is fetched only when history is encrypted.
    const { loadNewestPrivate, loadPrivateList, opensPrivateList } = await import(
      "../../lib/history/privateList.ts"
    );
    // If `loadNewestPrivate` has no answer, the whole private list is loaded and cut to `count`.
    // If the list does not open, the request below runs instead.
    if (await opensPrivateList())
      return (await loadNewestPrivate(count)) ?? (await loadPrivateList()).slice(0, count);
  }
  return (await call("GET /v1/sync/delta", { query: { limit: count } })).conversations;
}

/**
 * Ten are loaded though the sidebar shows six; it hands all ten to `keepConversations`. Only this
 * list goes through `loadOrRecall`; the longer one below does not.
 */
export const listRecentConversations = () => loadOrRecall(RECENT, () => listNewest(10));
export const listConversations = () => listNewest(50);

export const listPersonas = async () => (await call("GET /v1/corvane/personas")).personas;

export const listWorkspaces = async () => (await call("GET /v1/workspaces")).workspaces;

export const countUnreadNotifications = async () => (await call("GET /v1/notifications/unread-count")).count;

export const listNotifications = async (limit: number) =>
  (await call("GET /v1/notifications", { query: { limit } })).notifications;

export const markNotificationsRead = (body: { all: true } | { ids: string[] }) =>
  call("PATCH /v1/notifications/read", { body });

/**
 * Returns the response with its body unread and its status unchecked, so both are left to the
 * caller. Aborting `signal` ends the request and the reading of its body.
 */
export const openNotificationStream = (signal: AbortSignal) =>
  fetch(resolveApiBase() + call.path("GET /v1/notifications/stream"), {
    credentials: "include",
    headers: { Accept: "text/event-stream" },
    signal,
  });

/** What the frame asks of the service. */
import { resolveApiBase } from "../../lib/api/base.ts";
import { apiClient } from "../../lib/api/client.ts";

export interface ConversationLink {
  id: string;
  title?: string | null;
}

export interface NotificationItem {
  id: string;
  kind?: string;
  title?: string | null;
  body?: string | null;
  read?: boolean;
  payload?: { title?: string; body?: string; message?: string } | null;
}

type Conversations = { conversations?: ConversationLink[] };

export const listRecentConversations = async () =>
  (await apiClient.get<Conversations>("/v1/sync/delta?limit=10"))?.conversations ?? [];

export const listConversations = async () =>
  (await apiClient.get<Conversations>("/v1/conversations?limit=50"))?.conversations ?? [];

export const listPersonas = async () =>
  (await apiClient.get<{ personas?: { id: string; name?: string }[] }>("/v1/corvane/personas"))?.personas ?? [];

export const listWorkspaces = async () =>
  (await apiClient.get<{ workspaces?: { id: string; name: string }[] }>("/v1/workspaces"))?.workspaces ?? [];

export const countUnreadNotifications = async () =>
  (await apiClient.get<{ count?: number }>("/v1/notifications/unread-count"))?.count ?? 0;

export const listNotifications = async () =>
  (await apiClient.get<{ notifications?: NotificationItem[] }>("/v1/notifications?limit=10"))?.notifications ?? [];

export const markNotificationsRead = (which: { all: true } | { ids: string[] }) =>
  apiClient.patch("/v1/notifications/read", which);

export const openNotificationStream = (signal: AbortSignal) =>
  fetch(`${resolveApiBase()}/v1/notifications/stream`, {
    credentials: "include",
    headers: { Accept: "text/event-stream" },
    signal,
  });

/** An account's notifications. */

import { notificationsApi } from "#common/api/notifications.ts";
import { defineRoutes } from "../../routes.ts";
import { createSessions } from "../../services/auth/sessions.ts";
import { createEvents } from "../../services/events.ts";
import { createNotifications, notificationTopic } from "../../services/notifications/notifications.ts";

export default defineRoutes(notificationsApi, ({ use }) => {
  const [notifications, events, sessions] = [
    use(createNotifications),
    use(createEvents),
    use(createSessions),
  ];
  return {
    "GET /v1/notifications": ({ account, query }) => ({
      notifications: notifications.list(account.id, query.limit, query.kind),
    }),
    "GET /v1/notifications/unread-count": ({ account }) => ({ count: notifications.countUnread(account.id) }),
    "GET /v1/notifications/stream": ({ account, session }) =>
      events.streamTopic(notificationTopic(account.id), { isAllowed: () => sessions.isOpen(session.id) }),
    "PATCH /v1/notifications/read": ({ account, body }) => {
      notifications.markRead(account.id, body.all ? "all" : body.ids);
      return {};
    },
  };
});

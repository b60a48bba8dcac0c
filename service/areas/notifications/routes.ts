/** An account's notifications. */

import { notificationsApi } from "#common/api/notifications.ts";
import { defineRoutes } from "../../routes.ts";
import { createSessions } from "../../services/auth/sessions.ts";
import { createEvents } from "../../services/events.ts";
import { createNotifications, notificationTopic } from "../../services/notifications/notifications.ts";
import { createRecall } from "../../services/recall/recall.ts";

/** Shorter than recall keeps what it has loaded for nobody. */
const PREPARED_MS = 4 * 60_000;

export default defineRoutes(notificationsApi, ({ log, use }) => {
  const [notifications, events] = [use(createNotifications), use(createEvents)];
  const [sessions, recall] = [use(createSessions), use(createRecall)];

  /** Whoever has a page open may ask at any time, and waits for nothing that has to be loaded first. */
  function stayPrepared(accountId: string): () => void {
    // A failure is logged and goes no further: the stream stays open, and the next tick tries
    // again. Without the catch it would be an unhandled rejection.
    const prepare = () =>
      void recall.prepare(accountId).catch((failure) => log(`Recall is not ready: ${failure}`));
    // The interval first fires after four minutes, so the first preparation is started by hand.
    prepare();
    const timer = setInterval(prepare, PREPARED_MS);
    return () => clearInterval(timer);
  }

  return {
    "GET /v1/notifications": ({ account, query }) => ({
      notifications: notifications.list(account.id, query.limit, query.kind),
    }),
    "GET /v1/notifications/unread-count": ({ account }) => ({ count: notifications.countUnread(account.id) }),
    "GET /v1/notifications/stream": ({ account, session }) =>
      events.openStream(
        (stream) => {
          // `subscribe` and `stayPrepared` both return the function that ends them, and `onClose`
          // takes it. Without that, the subscription and the timer would outlive the page. Each
          // open stream has its own pair, so closing one page leaves another's running.
          stream.onClose(events.subscribe(notificationTopic(account.id), stream.send));
          stream.onClose(stayPrepared(account.id));
        },
        { isAllowed: () => sessions.isOpen(session.id) },
      ),
    "PATCH /v1/notifications/read": ({ account, body }) => {
      // `all` wins: when it is set, any ids sent along are ignored.
      notifications.markRead(account.id, body.all ? "all" : body.ids);
      return {};
    },
  };
});

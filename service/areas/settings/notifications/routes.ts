/** The account's rules for notifications, and its chat with the operator's Telegram bot. */
import { notificationSettingsApi } from "#common/api/settings/notifications.ts";
import { NOTIFICATION_KINDS } from "#common/notificationKinds.ts";
import { notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";
import { createTelegram } from "../../../services/notifications/telegram.ts";
import { startTelegramBot } from "./telegramCommands.ts";

/**
 * Runs once, when the routes are set up, and the handlers share these two services. The rules
 * decide what is sent where; the link to a chat is kept apart from them.
 */
export default defineRoutes(notificationSettingsApi, (context) => {
  const { use } = context;
  const [rules, telegram] = [use(createNotificationRules), use(createTelegram)];
  // Started along with the routes and not by a request. Without an offered bot the routes remain,
  // and the capabilities below say that Telegram is not available.
  if (telegram.isOffered) startTelegramBot(context);
  return {
    "GET /v1/account/notification-prefs": ({ account }) => rules.findStored(account.id),
    "PATCH /v1/account/notification-prefs": ({ account, body }) => {
      // The body brings only what changes, so it is merged into the stored preferences first, and
      // `change` gets the merged whole.
      rules.change(account.id, mergeSaved(rules.findStored(account.id), body));
      return {};
    },
    "GET /v1/account/notification-kinds": () => ({
      kinds: Object.entries(NOTIFICATION_KINDS).map(([kind, description]) => ({ kind, ...description })),
    }),

    "GET /v1/account/notification-channels": ({ account }) => {
      // An account without a link gets empty channels. The capabilities tell something else,
      // namely what the service can offer: telegram can be true there while no chat is linked.
      const link = telegram.findLink(account.id);
      return {
        channels: link
          ? { telegram: { enabled: true, chat_id: String(link.chatId), scopes: [...link.scopes] } }
          : {},
        capabilities: {
          email: true,
          in_app: true,
          telegram: telegram.isOffered,
          whatsapp: false,
          sms: false,
        },
      };
    },
    "POST /v1/account/notification-channels/telegram/link": ({ account, body }) =>
      telegram.issueLink(account.id, body.scopes),
    "POST /v1/account/notification-channels/telegram/test": async ({ account }) => {
      // Awaited, so the answer does not go out before the attempt to send has ended.
      await telegram.send(account.id, "This is a test notice from Corvane.");
      return {};
    },
    "DELETE /v1/account/notification-channels/telegram": ({ account }) => {
      telegram.unlink(account.id);
      return {};
    },

    "GET /v1/rooms/mutes": ({ account }) => ({ mutes: rules.listMutes(account.id) }),
    "DELETE /v1/rooms/mutes/:scopeKind/:scopeId": ({ account, params }) => {
      // A false result means that there was no such mute, which is answered as not found instead
      // of as a success.
      if (!rules.unmute(account.id, { kind: params.scopeKind, id: params.scopeId })) throw notFound();
      return {};
    },
  };
});

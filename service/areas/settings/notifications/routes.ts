/** The account's rules for notifications. This service has no Telegram bot, and says so. */
import { notificationSettingsApi } from "#common/api/settings/notifications.ts";
import { NOTIFICATION_KINDS } from "#common/notificationKinds.ts";
import { notFound, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";

function refuseTelegram(): never {
  throw refuse(409, "telegram_unavailable", "This service has no Telegram bot.");
}

export default defineRoutes(notificationSettingsApi, ({ use }) => {
  const rules = use(createNotificationRules);
  return {
    "GET /v1/account/notification-prefs": ({ account }) => rules.findStored(account.id),
    "PATCH /v1/account/notification-prefs": ({ account, body }) => {
      rules.change(account.id, mergeSaved(rules.findStored(account.id), body));
      return {};
    },
    "GET /v1/account/notification-kinds": () => ({
      kinds: Object.entries(NOTIFICATION_KINDS).map(([kind, description]) => ({ kind, ...description })),
    }),

    "GET /v1/account/notification-channels": () => ({
      channels: {},
      capabilities: { email: true, in_app: true, telegram: false, whatsapp: false, sms: false },
    }),
    "POST /v1/account/notification-channels/telegram/link": refuseTelegram,
    "POST /v1/account/notification-channels/telegram/test": refuseTelegram,
    "DELETE /v1/account/notification-channels/telegram": refuseTelegram,

    "GET /v1/rooms/mutes": ({ account }) => ({ mutes: rules.listMutes(account.id) }),
    "DELETE /v1/rooms/mutes/:scopeKind/:scopeId": ({ account, params }) => {
      if (!rules.unmute(account.id, { kind: params.scopeKind, id: params.scopeId })) throw notFound();
      return {};
    },
  };
});

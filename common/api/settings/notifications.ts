/** Which notifications reach an account, by which channel and when. */
import { z } from "zod";
import { CHANNEL_IDS, type NotificationPrefs, type NotificationTier, TIER_IDS } from "../../notifications.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { saveBase } from "../schemas.ts";
import { timeZone } from "./preferences.ts";

/**
 * Describes the requests that read and change notification preferences, link and test Telegram,
 * and list or lift mutes. Small schemas for channels, clock times and tiers are built first and
 * then nested in the body of the preferences change. The lists of channels and tiers come from the
 * shared notifications module, so the types and the checks at run time follow the same names.
 */
export interface NotificationKind {
  kind: string;
  label: string;
  description?: string;
  tier: NotificationTier;
}

export interface MutedScope {
  scope_kind: string;
  scope_id: string;
  muted_until?: string;
}

/**
 * `as const` keeps the literal strings. Both the TelegramScope type and the enum that checks a
 * link request derive from this list, so a scope added here reaches both.
 */
export const TELEGRAM_SCOPES = ["notifications", "capture", "ask"] as const;
export type TelegramScope = (typeof TELEGRAM_SCOPES)[number];

export interface TelegramChannel {
  enabled?: boolean;
  chat_id?: string | null;
  scopes?: TelegramScope[];
}

export interface TelegramLinkCode {
  token: string;
  link: string;
  /** In seconds. */
  expires_in?: number;
}

/**
 * The cap is the number of known channels, so a list naming each of them once just fits. Repeats
 * are not refused within that cap.
 */
const channels = z.array(z.enum(CHANNEL_IDS)).max(CHANNEL_IDS.length);
/**
 * Hours need two digits: 07:05 and 23:59 pass, 7:05 and 24:00 do not. Start and end are not
 * compared, so 22:00 to 07:00, across midnight, is accepted.
 */
const clockTime = z
  .string()
  .regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/, "Quiet hours need a start and an end time.");
const tierConfig = z
  .object({ enabled: z.boolean(), channels, cadence: z.enum(["daily", "weekly"]) })
  .partial();

/**
 * `partial()` reaches one level only. A change may leave out quiet_hours, but once sent it needs
 * enabled, start, end and tz together, whereas a tier may carry just its cadence.
 */
export const notificationSettingsApi = {
  "GET /v1/account/notification-prefs": { access: "account", reply: reply<Partial<NotificationPrefs>>() },
  "PATCH /v1/account/notification-prefs": {
    access: "account",
    body: z
      .object({
        tiers: z.partialRecord(z.enum(TIER_IDS), tierConfig.optional()),
        quiet_hours: z.object({ enabled: z.boolean(), start: clockTime, end: clockTime, tz: timeZone }),
        event_overrides: z.record(z.string().max(100), z.object({ channels })),
        base: saveBase,
      })
      .partial(),
    maxBodyBytes: 64 * 1_024,
    reply: emptyReply,
  },
  "GET /v1/account/notification-kinds": { access: "account", reply: reply<{ kinds: NotificationKind[] }>() },
  "GET /v1/account/notification-channels": {
    access: "account",
    reply: reply<{ channels: { telegram?: TelegramChannel }; capabilities: Record<string, boolean> }>(),
  },
  "POST /v1/account/notification-channels/telegram/link": {
    access: "account",
    body: z.object({
      scopes: z.array(z.enum(TELEGRAM_SCOPES)),
      consent_version: z.string().max(100),
    }),
    reply: reply<TelegramLinkCode>(),
  },
  "POST /v1/account/notification-channels/telegram/test": {
    access: "account",
    body: z.object({}),
    reply: emptyReply,
  },
  "DELETE /v1/account/notification-channels/telegram": { access: "account", reply: emptyReply },

  "GET /v1/rooms/mutes": { access: "account", reply: reply<{ mutes: MutedScope[] }>() },
  "DELETE /v1/rooms/mutes/:scopeKind/:scopeId": { access: "account", reply: emptyReply },
} satisfies Contract;

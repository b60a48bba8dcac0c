/** An account's rules for notifications: tiers, overrides, mutes and quiet hours. */
import type { MutedScope } from "#common/api/settings/notifications.ts";
import { NOTIFICATION_KINDS, type NotificationKind } from "#common/notificationKinds.ts";
import {
  channelsOfTier,
  DEFAULT_NOTIFICATION_PREFS,
  type NotificationChannel,
  type NotificationPrefs,
  type NotificationTier,
  type QuietHours,
  TIER_DEFAULT_CHANNELS,
} from "#common/notifications.ts";
import { MINUTE_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../context.ts";
import { createRecords } from "../records.ts";
import { createTelegram } from "./telegram.ts";

export interface Notice {
  readonly kind: NotificationKind;
  readonly title: string;
  readonly body: string;
  /** The name of what it is about, for the digest, which has no room for its body. */
  readonly about?: string | undefined;
  /** The page of the web app that it is about. */
  readonly path?: string;
  /** The account that it names. The notice, and its mail, go when that account is deleted. */
  readonly senderId?: string | undefined;
  /** What it is about, when the account can mute that. */
  readonly scope?: NoticeScope;
  /** Where the user chose the channels for this very thing, as in a budget rule. They hold over the settings. */
  readonly channels?: readonly ("in_app" | "email")[] | undefined;
  /** Its subject has sent a mail of its own, so it needs none, nor a line in the digest. */
  readonly isMailed?: boolean;
  /** Enough others have gone by mail. The app shows it, also to whoever has chosen mail alone. */
  readonly isWithoutMail?: boolean;
  /** A second notice with the same key is dropped, such as a budget's warning within one period. */
  readonly onceKey?: string;
}

/** What a notice is about and can be muted, such as a space or a project. */
export interface NoticeScope {
  readonly kind: string;
  readonly id: string;
}

/** The channels that reach every account. */
const DELIVERED_BY: readonly NotificationChannel[] = ["email", "in_app"];

const DAY_MINUTES = 24 * 60;

export const tierOf = (kind: NotificationKind): NotificationTier => NOTIFICATION_KINDS[kind].tier;

const minutesOf = (clockTime: string) => Number(clockTime.slice(0, 2)) * 60 + Number(clockTime.slice(3));

/** When the quiet hours around this moment end; undefined outside them. They may reach over midnight. */
function findEndOfQuietHours({ enabled, start, end, tz }: QuietHours, at: number): number | undefined {
  if (!enabled) return undefined;
  const clockTimeAt = (time: number) =>
    new Date(time).toLocaleTimeString("en-GB", { timeZone: tz, timeStyle: "short" });
  const untilEndFrom = (time: string) => (minutesOf(end) - minutesOf(time) + DAY_MINUTES) % DAY_MINUTES;
  const left = untilEndFrom(clockTimeAt(at));
  if (left === 0 || left > untilEndFrom(start)) return undefined;
  const endsAt = at - (at % MINUTE_MS) + left * MINUTE_MS;
  // The clocks may change meanwhile.
  const missing = untilEndFrom(clockTimeAt(endsAt));
  return endsAt + (missing > DAY_MINUTES / 2 ? missing - DAY_MINUTES : missing) * MINUTE_MS;
}

export function createNotificationRules({ now, use }: ServiceContext) {
  const [records, telegram] = [use(createRecords), use(createTelegram)];
  const muteId = ({ kind, id }: NoticeScope) => `${kind} ${id}`;
  const isRunning = ({ muted_until }: MutedScope) => !muted_until || Date.parse(muted_until) > now();

  const findStored = (accountId: string) =>
    records.find<Partial<NotificationPrefs>>(accountId, "notification-prefs") ?? {};
  const get = (accountId: string): NotificationPrefs => ({
    ...DEFAULT_NOTIFICATION_PREFS,
    ...findStored(accountId),
  });
  const listeners = new Set<(accountId: string, earlier: NotificationPrefs) => void>();

  return {
    /** Only the fields that were ever saved. */
    findStored,
    get,
    /** Each field that is named is replaced whole. */
    change(accountId: string, fields: Record<string, unknown>): void {
      const earlier = get(accountId);
      records.merge(accountId, "notification-prefs", fields);
      for (const listener of listeners) listener(accountId, earlier);
    },
    onChange: (listener: (accountId: string, earlier: NotificationPrefs) => void): void =>
      void listeners.add(listener),

    listMutes: (accountId: string): MutedScope[] =>
      records.list<MutedScope>(accountId, "mute").filter(isRunning),
    mute(accountId: string, scope: NoticeScope, until?: number): void {
      const mute = {
        scope_kind: scope.kind,
        scope_id: scope.id,
        ...(until && { muted_until: isoDate(until) }),
      };
      records.put(accountId, "mute", mute, muteId(scope));
    },
    unmute: (accountId: string, scope: NoticeScope): boolean =>
      records.remove(accountId, "mute", muteId(scope)),

    /** Safety notices pass every rule. A kind's override holds over its tier, also when that is off. */
    chooseChannels(
      accountId: string,
      kind: NotificationKind,
      scope?: NoticeScope,
    ): readonly NotificationChannel[] {
      const tier = tierOf(kind);
      if (tier === "safety") return TIER_DEFAULT_CHANNELS.safety;
      const mute = scope && records.find<MutedScope>(accountId, "mute", muteId(scope));
      if (mute && isRunning(mute)) return [];
      const { tiers, event_overrides } = get(accountId);
      const chosen =
        event_overrides[kind]?.channels ??
        (tiers[tier]?.enabled === false ? [] : channelsOfTier(tiers, tier));
      // Channels that were chosen before they were known to be missing must not swallow an invitation.
      const reaches = (channel: NotificationChannel) =>
        DELIVERED_BY.includes(channel) || (channel === "telegram" && telegram.findLink(accountId));
      const isReachable = chosen.length === 0 || chosen.some(reaches);
      return isReachable ? chosen : ["in_app"];
    },

    findEndOfQuietHours: (accountId: string) => findEndOfQuietHours(get(accountId).quiet_hours, now()),
  };
}

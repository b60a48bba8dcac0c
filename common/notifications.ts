/** Which notification reaches an account by which channel: the tables that the settings page and the service share. */

export const TIER_IDS = ["safety", "direct", "activity", "digest"] as const;
export type NotificationTier = (typeof TIER_IDS)[number];

export const CHANNEL_IDS = ["email", "telegram", "whatsapp", "sms", "in_app"] as const;
export type NotificationChannel = (typeof CHANNEL_IDS)[number];

export const TIER_DEFAULT_CHANNELS: Readonly<Record<NotificationTier, readonly NotificationChannel[]>> = {
  safety: CHANNEL_IDS,
  direct: ["email", "in_app"],
  activity: ["in_app"],
  digest: ["email"],
};

export interface NotificationTierConfig {
  enabled?: boolean | undefined;
  channels?: NotificationChannel[] | undefined;
  cadence?: "daily" | "weekly" | undefined;
}

export interface QuietHours {
  enabled: boolean;
  /** 24-hour times, as "22:00". */
  start: string;
  end: string;
  tz: string;
}

export interface NotificationPrefs {
  tiers: { [Tier in NotificationTier]?: NotificationTierConfig | undefined };
  quiet_hours: QuietHours;
  /** By kind. An empty list of channels is an override too. */
  event_overrides: Record<string, { channels: NotificationChannel[] }>;
}

export const DEFAULT_NOTIFICATION_PREFS: NotificationPrefs = {
  tiers: {},
  quiet_hours: { enabled: false, start: "22:00", end: "07:00", tz: "UTC" },
  event_overrides: {},
};

export const channelsOfTier = (tiers: NotificationPrefs["tiers"], tier: NotificationTier) =>
  tiers[tier]?.channels ?? TIER_DEFAULT_CHANNELS[tier];

/** Everything that the service notifies of. The settings list these, and each one's tier says how it is delivered. */

export type NotificationTier = "safety" | "direct" | "activity" | "digest";

export const NOTIFICATION_KINDS = {
  budget_alert: {
    label: "Budget alerts",
    description: "A budget has reached its warning level or its limit.",
    tier: "safety",
  },
} as const satisfies Record<string, { label: string; description: string; tier: NotificationTier }>;

export type NotificationKind = keyof typeof NOTIFICATION_KINDS;

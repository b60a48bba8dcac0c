/** The names of the notification tiers and channels, in the order in which they are shown. */
import type { NotificationChannel, NotificationTier } from "#common/notifications.ts";

export interface TierDescription {
  id: NotificationTier;
  label: string;
  description: string;
  /** Can be neither switched off nor changed. */
  locked?: boolean;
}

export const NOTIFICATION_TIERS: readonly TierDescription[] = [
  {
    id: "safety",
    label: "Safety",
    description:
      "Critical alerts — account security, and budgets at their warning level or limit. Always delivered.",
    locked: true,
  },
  {
    id: "direct",
    label: "Direct",
    description: "Invitations from other users, rule alerts and agents that wait for you.",
  },
  {
    id: "activity",
    label: "Activity",
    description:
      "Results of routines, agents and tasks, what others do with your tasks, and rule escalations.",
  },
  { id: "digest", label: "Digest", description: "Daily or weekly email rollup of activity." },
];

/** WhatsApp and SMS may stand in stored choices, but nothing delivers by them. */
export const NOTIFICATION_CHANNELS: readonly { id: NotificationChannel; label: string }[] = [
  { id: "email", label: "Email" },
  { id: "telegram", label: "Telegram" },
  { id: "in_app", label: "In-app" },
];

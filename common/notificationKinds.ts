/**
 * Everything that the service notifies of. The settings list these, and each one's tier says how it is delivered. A notice
 * that names or quotes somebody else has their `senderId`, or its mail would pass on their links as the service's own words.
 * One about a project has its `scope` too, by which it is muted, and kept from whoever has left meanwhile.
 */
import type { NotificationTier } from "./notifications.ts";

export const NOTIFICATION_KINDS = {
  budget_alert: {
    label: "Budget alerts",
    description: "A budget has reached its warning level or its limit.",
    tier: "safety",
  },
  sign_in_alert: {
    label: "Sign-in alerts",
    description: "Somebody has tried many wrong passwords for your account.",
    tier: "safety",
  },
  rule_alert: {
    label: "Rule alerts",
    description: "A rule that notifies by email has matched.",
    tier: "direct",
  },
  rule_escalation: {
    label: "Rule escalations",
    description: "A rule of somebody you administer has matched.",
    tier: "activity",
  },
  agent_approval: {
    label: "Agent approvals",
    description: "An agent that runs on a schedule or for a task waits for your approval.",
    tier: "direct",
  },
  run_result: {
    label: "Results of runs",
    description:
      "A routine, a scheduled agent or a task's run has finished or failed, or the reading of your imports has paused.",
    tier: "activity",
  },
  own_task: {
    label: "Your tasks",
    description: "Somebody of your team has given you a task, or written about one of yours.",
    tier: "activity",
  },
  team_taken_over: {
    label: "Teams that you take over",
    description: "The account of a team's owner was deleted, and the team is yours now.",
    tier: "direct",
  },
  submission_reviewed: {
    label: "Marketplace submissions",
    description: "An administrator has approved or rejected something that you submitted.",
    tier: "direct",
  },
  memory_learned: {
    label: "Memory",
    description: "Corvane has remembered something from your chats for the first time.",
    tier: "direct",
  },
  activity_digest: {
    label: "Activity digest",
    description: "A rollup of the activity that was not mailed by itself.",
    tier: "digest",
  },
  invitation: {
    label: "Invitations",
    description: "Somebody invites you to a team, a space or a whiteboard, or asks to connect.",
    tier: "direct",
  },
  access_request: {
    label: "Access requests",
    description: "Somebody asks for access to the service that you run.",
    tier: "direct",
  },
  review_request: {
    label: "Bug reports and submissions",
    description:
      "Somebody reports a bug in the service that you run, or submits something to its marketplace.",
    tier: "activity",
  },
  mail_failure: {
    label: "Mails that failed",
    description: "The mail server of the service that you run did not take a mail.",
    tier: "activity",
  },
} as const satisfies Record<string, { label: string; description: string; tier: NotificationTier }>;

export type NotificationKind = keyof typeof NOTIFICATION_KINDS;

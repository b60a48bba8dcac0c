/** The blocks from which the visual rule builder composes a policy. */

export interface RuleBlock {
  readonly id: number;
  readonly type: string;
  /** As the user typed them. */
  readonly params: Readonly<Record<string, string>>;
}

export interface RuleBlockDef {
  readonly type: string;
  readonly label: string;
  readonly params: readonly {
    key: string;
    label: string;
    placeholder?: string;
    /** In US dollars. */
    isAmount?: boolean;
    options?: readonly string[];
  }[];
}

let lastBlockId = 0;
export const createBlock = (type: string, params: RuleBlock["params"] = {}): RuleBlock => ({
  id: ++lastBlockId,
  type,
  params,
});

const block = (type: string, label: string, param: RuleBlockDef["params"][number]): RuleBlockDef => ({
  type,
  label,
  params: [param],
});

export const RULE_TRIGGERS = [
  block("prompt_topic", "Prompt matches topic", {
    key: "topics",
    label: "Topics (comma-separated)",
    placeholder: "violence, gambling, adult",
  }),
  block("prompt_phrase", "Prompt contains phrase", {
    key: "phrases",
    label: "Phrases (comma-separated)",
    placeholder: "how to make, where to buy",
  }),
  block("cost_above", "Estimated cost exceeds", {
    key: "threshold_usd",
    label: "Threshold ($)",
    placeholder: "0.10",
    isAmount: true,
  }),
];

export const RULE_CONDITIONS = [
  block("user_age_preset", "User age preset is", {
    key: "preset",
    label: "Preset",
    options: ["child", "teen", "adult"],
  }),
  block("user_plan", "User plan is", { key: "plan", label: "Plan", options: ["free", "pro", "team"] }),
  block("account_type", "Account type is", {
    key: "account_type",
    label: "Type",
    options: ["child", "adult"],
  }),
];

export const RULE_ACTIONS = [
  block("block", "Block prompt", {
    key: "message",
    label: "Rejection message",
    placeholder: "I can't help with that topic.",
  }),
  block("redirect", "Redirect to safe alternative", {
    key: "alternative",
    label: "Redirect instruction",
    placeholder: "Suggest an age-appropriate alternative.",
  }),
  block("redact", "Redact matched content", {
    key: "replacement",
    label: "Replacement text",
    placeholder: "[redacted]",
  }),
  block("notify_email", "Notify via email", {
    key: "recipient",
    label: "Recipient",
    placeholder: "parent or admin email",
  }),
  block("log", "Log as flagged event", {
    key: "severity",
    label: "Severity",
    options: ["low", "medium", "high"],
  }),
  block("escalate", "Escalate to admin", {
    key: "channel",
    label: "Channel",
    options: ["email", "telegram", "in_app"],
  }),
];

/** A budget rule as its form holds it: numbers stay the text that was typed. */
import { amountOf, readAmount, readCount, readPercent, writeAmount } from "#common/amounts.ts";
import type { BudgetRule, BudgetRuleFields } from "#common/api/budgets.ts";

type NumberField = "warn_pct" | "hard_pct" | "quota_tokens" | "quota_usd";
/**
 * Leaves out enabled, which is switched in the table, and turns the four number fields into text
 * so that empty or half-typed input can be held.
 */
export type RuleForm = Omit<BudgetRuleFields, NumberField | "enabled"> & Record<NumberField, string>;

export const METRIC_LABELS = { tokens: "Tokens", cost_usd: "Cost (USD)", both: "Both" };

export const DEFAULT_BUDGET_RULE: RuleForm = {
  scope: "monthly",
  metric: "cost_usd",
  warn_pct: "80",
  hard_pct: "100",
  quota_tokens: "",
  quota_usd: "",
  notify_email: false,
  notify_inapp: true,
};

const DRAFT = "budget-rule:";
const NEW = "new";
/**
 * Each rule gets a draft of its own by its id, and all new rules share "budget-rule:new". What was
 * typed for one rule therefore never turns up in another.
 */
export const nameOfDraft = (rule: BudgetRule | undefined) => `${DRAFT}${rule?.id ?? NEW}`;

/**
 * Takes out id and enabled so that they don't get into the form or the fields sent from it. A
 * token quota that is null or missing becomes empty text, which validateBudgetRule reads as not
 * given.
 */
export const toRuleForm = ({ id: _id, enabled: _enabled, ...rule }: BudgetRule): RuleForm => ({
  ...rule,
  warn_pct: String(rule.warn_pct),
  hard_pct: String(rule.hard_pct),
  quota_tokens: String(rule.quota_tokens ?? ""),
  quota_usd: writeAmount(rule.quota_usd),
});

/** A quota that the metric hides is sent too, so that switching the metric back loses nothing. */
export const toRuleFields = ({
  warn_pct,
  hard_pct,
  quota_tokens,
  quota_usd,
  ...form
}: RuleForm): BudgetRuleFields => ({
  ...form,
  warn_pct: readPercent(warn_pct),
  hard_pct: readPercent(hard_pct),
  ...(quota_tokens && { quota_tokens: readCount(quota_tokens) || undefined }),
  ...(quota_usd && { quota_usd: amountOf(quota_usd) ?? undefined }),
});

/**
 * NaN fails this test and the next one, so text that parses to no number is refused without a
 * separate check.
 */
const isCount = (value: number) => Number.isInteger(value) && value > 0;
const isPercent = (value: number) => value > 0 && value <= 100;

/** The first thing that is wrong with the form, if any. */
export function validateBudgetRule(form: RuleForm): string | undefined {
  // The range checks come first, so the comparison below only sees usable numbers. A warning at 90
  // with a hard cap of 80 passes both ranges and fails there.
  const [warn, hard] = [readPercent(form.warn_pct), readPercent(form.hard_pct)];
  if (!isPercent(warn)) return "Warn % must be between 1 and 100.";
  if (!isPercent(hard)) return "Hard % must be between 1 and 100.";
  if (warn > hard) return "Warn % must be ≤ Hard %.";
  // Empty text is caught before parsing, so a missing quota and an unreadable one get different
  // messages.
  if (form.metric !== "cost_usd" && !form.quota_tokens) return "Quota tokens is required for this metric.";
  if (form.metric !== "cost_usd" && !isCount(readCount(form.quota_tokens)))
    return "Quota tokens: Enter a whole number, such as 500,000.";
  // A rule on tokens alone ends here, so a dollar quota left in the hidden field can't block the
  // save.
  if (form.metric === "tokens") return undefined;
  const quota = readAmount(form.quota_usd);
  if ("error" in quota) return `Quota USD: ${quota.error}`;
  // An empty amount is no error to readAmount but gives null, so the need for a quota has to be
  // checked separately.
  if (quota.value === null) return "Quota USD is required for this metric.";
  return undefined;
}

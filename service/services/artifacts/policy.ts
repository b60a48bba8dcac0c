/** What a policy document says, from either layout: rules under a `meta` block, or the artifact editor's patterns. */
import { oneOf } from "#common/normalise.ts";
import { withoutQuotes } from "#common/text.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { createPatternCheck } from "../userPatterns.ts";
import type { Report } from "./report.ts";

export type Phase = "pre" | "post";

const PII_CATEGORIES = ["email", "phone", "ssn", "credit_card"] as const;

/**
 * The `type` decides which parameters a trigger carries. A rule without parameters gets its type
 * from the keys of STANDING_RULES, but it also needs a case in readTrigger, or it is ignored there
 * as unknown.
 */
export type Trigger =
  | { readonly type: "banned_topics"; readonly topics: readonly string[] }
  | { readonly type: "blocked_phrases"; readonly phrases: readonly string[] }
  | { readonly type: "pii_block"; readonly categories: readonly (typeof PII_CATEGORIES)[number][] }
  | { readonly type: "secret_block" }
  | { readonly type: "pattern"; readonly regex: string }
  | { readonly type: "cost_gate" | "budget_cap"; readonly thresholdUsd: number }
  | { readonly type: "vendor_allowlist"; readonly vendors: readonly string[] }
  | { readonly type: keyof typeof STANDING_RULES };

/** Rules without a condition or parameters, and the actions that each can take beside its own work. */
const STANDING_RULES = {
  /** Every answer is reported. */
  response_audit: ["log", "notify_email", "escalate"],
  /** An answer is told which of its JSON blocks cannot be parsed. */
  json_check: [],
  /** Vendors may keep the standing instructions in their cache. */
  instruction_cache: [],
} as const;

/** The one parameter of each action. */
const ACTION_KEYS = {
  block: "message",
  redirect: "alternative",
  redact: "replacement",
  notify_email: "recipient",
  log: "severity",
  escalate: "channel",
} as const;
export type ActionType = keyof typeof ACTION_KEYS;

export interface Action {
  readonly type: ActionType;
  /** The action's parameter; empty where the document leaves it out. */
  readonly value: string;
}

export interface Rule {
  readonly trigger: Trigger;
  readonly actions: readonly Action[];
}

/**
 * For each condition, `key` is the parameter that readCondition looks up under `params`, and
 * `values` are the ones it accepts.
 */
const CONDITIONS = {
  user_age_preset: { key: "preset", values: ["child", "teen", "adult"] },
  user_plan: { key: "plan", values: ["free", "pro", "team"] },
  account_type: { key: "account_type", values: ["child", "adult"] },
};
export type ConditionType = keyof typeof CONDITIONS;

export interface Policy {
  readonly phases: readonly Phase[];
  /** All of them must hold. */
  readonly conditions: readonly { readonly type: ConditionType; readonly value: string }[];
  readonly rules: readonly Rule[];
}

export const POLICY_KEYS = ["enforce", "context", "rules", "when", "patterns", "on_match"];

const HOOK_PHASES = new Map<string, Phase>([
  ["pre_prompt", "pre"],
  ["post_response", "post"],
]);

function readPhases(document: Record<string, unknown>, report: Report): Phase[] {
  const hooks = report.texts(document.when, "when");
  for (const hook of hooks) if (!HOOK_PHASES.has(hook)) report.ignore(`the hook "${hook}"`);
  // Hooks under `when` take precedence: once one is named, `enforce` is not read. If none of the
  // named hooks is known, the list of phases is empty and does not fall back to "pre".
  if (hooks.length > 0) return hooks.flatMap((hook) => HOOK_PHASES.get(hook) ?? []);
  // A missing `enforce` means "pre". A wrong one also gives "pre" below, but the error refuses the
  // document.
  const enforce = oneOf(document.enforce ?? "pre", ["pre", "post", "both"], undefined);
  if (!enforce) report.error('"enforce" must be pre, post or both.');
  return enforce === "both" ? ["pre", "post"] : [enforce ?? "pre"];
}

function readCondition(entry: unknown, report: Report): Policy["conditions"] {
  const { type: named, params } = report.mapping(entry, "context", ["type", "params"]);
  const type = oneOf(named, Object.keys(CONDITIONS) as ConditionType[], undefined);
  if (!type) {
    report.ignore(`the condition "${report.text(named, "type")}"`);
    return [];
  }
  const { key, values } = CONDITIONS[type];
  // Passing the condition's own key as the known one makes the report warn of other parameters.
  const value = report.text(report.mapping(params, "params", [key])[key], key);
  if (value === "") report.ignore(`the condition "${type}", which names no ${key}`);
  else if (!values.includes(value)) report.error(`"${key}" must be one of: ${values.join(", ")}.`);
  else if (value === "pro")
    report.warn('No account of this service has the plan "pro", so this policy never applies.');
  // A value outside the accepted ones is still returned, since its error already refuses the
  // document. An empty one drops the condition.
  return value === "" ? [] : [{ type, value }];
}

/**
 * Gives undefined for a rule that cannot be used, and readRule then drops it. A missing type or
 * regex is an error, while an unknown type is a warning, so that the other rules still count.
 */
function readTrigger(type: string, params: unknown, report: Report): Trigger | undefined {
  const param = (key: string) => report.mapping(params, "params", [key])[key];
  // The entries are returned even after an error, so that the trigger is complete and reading goes
  // on to find further problems.
  function listed(key: string): string[] {
    const entries = report.texts(param(key), key);
    if (entries.length === 0) report.error(`The rule "${type}" needs a list of ${key}.`);
    if (entries.some((entry) => entry.length > 500))
      report.error(`An entry of "${key}" may have 500 characters.`);
    return entries;
  }
  switch (type) {
    case "banned_topics":
      return { type, topics: listed("topics").map(withoutQuotes) };
    case "blocked_phrases":
      return { type, phrases: listed("phrases").map(withoutQuotes) };
    case "pattern": {
      const regex = report.text(param("regex"), "regex");
      return regex === "" ? void report.error('The rule "pattern" needs a "regex".') : { type, regex };
    }
    case "secret_block":
      // Called for its warnings alone: with an empty list of known keys, a parameter given here is
      // reported as ignored.
      report.mapping(params, "params", []);
      return { type };
    case "pii_block": {
      // Naming no category means all four. Filtering the known list, not the named one, removes
      // duplicates and unknown names and fixes the order: "phone", "email", "phone" gives email,
      // phone. If only unknown names are given, the list is empty.
      const named = report.texts(param("categories"), "categories");
      for (const category of named)
        if (!oneOf(category, PII_CATEGORIES, undefined)) report.ignore(`the category "${category}"`);
      return {
        type,
        categories: PII_CATEGORIES.filter((known) => named.length === 0 || named.includes(known)),
      };
    }
    case "cost_gate":
    case "budget_cap": {
      const thresholdUsd = report.amount(param("threshold_usd"), "threshold_usd");
      // Compared with undefined because 0 is a valid threshold. The 0 below fills in for a missing
      // one, and the error refuses that document.
      if (thresholdUsd === undefined) report.error(`The rule "${type}" needs a "threshold_usd".`);
      return { type, thresholdUsd: thresholdUsd ?? 0 };
    }
    case "vendor_allowlist": {
      const vendors = listed("vendors");
      // An unknown vendor gives a warning but stays in the list.
      for (const vendor of vendors)
        if (!oneOf(vendor, VENDOR_IDS, undefined)) report.ignore(`the vendor "${vendor}"`);
      return { type, vendors };
    }
    case "response_audit":
    case "json_check":
    case "instruction_cache":
      report.mapping(params, "params", []);
      return { type };
    case "":
      return void report.error('Every rule needs a "type".');
    default:
      return void report.ignore(`rules of the type "${type}"`);
  }
}

function canTake(ruleType: Trigger["type"], action: ActionType): boolean {
  if (ruleType === "vendor_allowlist") return action === "block";
  if (ruleType === "cost_gate" || ruleType === "budget_cap") return action !== "redact";
  // Widened to a plain record so that types outside STANDING_RULES can be looked up. These give
  // undefined and may take the action. The audit takes its three, and the JSON check and the cache
  // rule take none.
  const own: Record<string, readonly ActionType[]> = STANDING_RULES;
  return own[ruleType]?.includes(action) ?? true;
}

/** What a rule does that names no action. */
function defaultActionOf(type: Trigger["type"]): ActionType | undefined {
  // Personal details and secrets are redacted by default, and an audit logs. The other two
  // standing rules have no default action, and the remaining types block.
  if (type === "pii_block" || type === "secret_block") return "redact";
  return type in STANDING_RULES ? (type === "response_audit" ? "log" : undefined) : "block";
}

function readAction(entry: unknown, { type: ruleType }: Trigger, report: Report): Action[] {
  // No known keys are passed yet, since the allowed parameter depends on the action. The second
  // reading of the entry below knows it and warns of other keys.
  const named = report.text(report.mapping(entry, "on_match").action, "action");
  const type = oneOf(named, Object.keys(ACTION_KEYS) as ActionType[], undefined);
  if (!type || !canTake(ruleType, type)) {
    report.ignore(`the action "${named}" in a rule of the type "${ruleType}"`);
    return [];
  }
  const key = ACTION_KEYS[type];
  const value = report.text(report.mapping(entry, "on_match", ["action", key])[key], key).slice(0, 2_000);
  // An empty channel passes, because it means that the document leaves it out.
  if (type === "escalate" && !["", "email", "in_app"].includes(value)) {
    report.ignore(`the channel "${value}"`);
    return [];
  }
  if (type === "notify_email" && value !== "")
    report.warn(
      "Mail goes only to you or to an administrator of your team or this service. For any other recipient, you get it yourself.",
    );
  return [{ type, value }];
}

function readRule(entry: unknown, report: Report): Rule[] {
  const { type, params, action, on_match } = report.mapping(entry, "rules", [
    "type",
    "params",
    "action",
    "on_match",
  ]);
  const trigger = readTrigger(report.text(type, "type"), params, report);
  if (!trigger) return [];
  // The short form `action` is wrapped like an entry of `on_match` and comes before those entries.
  // With `action` "log" and an `on_match` entry "block", the rule logs, then blocks.
  const named = [...(action ? [{ action }] : []), ...report.list(on_match, "on_match")];
  const byDefault = defaultActionOf(trigger.type);
  // The default applies if the document names no action at all. If it names some and readAction
  // drops them, the rule keeps an empty list instead.
  const actions = (named.length > 0 || !byDefault ? named : [{ action: byDefault }]).flatMap((one) =>
    readAction(one, trigger, report),
  );
  return [{ trigger, actions }];
}

function readPatterns(document: Record<string, unknown>, report: Report): Rule[] {
  // One `on_match` block serves all the patterns, unlike in a rule, where it is a list of its own.
  const onMatch = report.mapping(document.on_match, "on_match", ["log", "block", "user_message"]);
  return report.list(document.patterns, "patterns").flatMap((entry): Rule[] => {
    const pattern = report.mapping(entry, "patterns", ["id", "regex", "replacement"]);
    const [regex, replacement] = [
      report.text(pattern.regex, "regex"),
      report.text(pattern.replacement, "replacement"),
    ];
    // An entry without a regex is skipped here without an error.
    if (regex === "") return [];
    // Logging and blocking come from the shared block and need a real `true`, not a text.
    // Redaction depends on the entry's own replacement. A pattern can thus have from none to three
    // actions, in this order.
    const actions: (Action | false)[] = [
      onMatch.log === true && { type: "log", value: "" },
      replacement !== "" && { type: "redact", value: replacement.slice(0, 2_000) },
      onMatch.block === true && { type: "block", value: report.text(onMatch.user_message, "user_message") },
    ];
    return [{ trigger: { type: "pattern", regex }, actions: actions.filter((action) => action !== false) }];
  });
}

export function readPolicy(document: Record<string, unknown>, report: Report): Policy {
  // Both layouts are read from the same document, so one that has `rules` and `patterns` gets the
  // rules first and the patterns after them.
  return {
    phases: readPhases(document, report),
    conditions: report.list(document.context, "context").flatMap((entry) => readCondition(entry, report)),
    rules: [
      ...report.list(document.rules, "rules").flatMap((entry) => readRule(entry, report)),
      ...readPatterns(document, report),
    ],
  };
}

/** Also what is too slow to check at every turn. */
export function checkPolicy(document: Record<string, unknown>, report: Report): void {
  // Reading fills the same report, so the errors of readPolicy and those of the patterns come out
  // together. The report keeps sentences in sets, so a repeated one appears once.
  const { rules } = readPolicy(document, report);
  if (rules.length === 0) report.warn("This policy has no rule that this service applies.");
  const findPatternProblem = createPatternCheck();
  for (const { trigger } of rules) {
    // The problem is worded as the end of a sentence that starts with the pattern, which is cut to
    // 60 characters.
    const problem = trigger.type === "pattern" && findPatternProblem(trigger.regex);
    if (problem) report.error(`The pattern "${trigger.regex.slice(0, 60)}" ${problem}`);
  }
}

function describeTrigger(trigger: Trigger): string | undefined {
  if (trigger.type === "banned_topics")
    return `Do not discuss these topics: ${trigger.topics.join(", ").replaceAll("_", " ")}.`;
  // Underscores become spaces for the model, so "credit_card" reads "credit card".
  if (trigger.type === "pii_block")
    return `Do not write out personal details (${trigger.categories.join(", ").replaceAll("_", " ")}).`;
  if (trigger.type === "secret_block") return "Do not write out keys, tokens or passwords.";
  // Phrases and patterns are often the very secrets that must not reach a vendor.
  return undefined;
}

/** The policy as an instruction, for a playbook's step. */
export const describePolicy = ({ rules }: Policy): string =>
  rules.flatMap(({ trigger }) => describeTrigger(trigger) ?? []).join("\n");

/** The visual rule builder's blocks as a policy document, and back. The reader knows the writer's layout only. */
import { amountOf } from "../amounts.ts";
import { slugify } from "./artifactForm.ts";
import { metaLines } from "./document.ts";
import { createBlock, type RuleBlock } from "./ruleBlocks.ts";
import { doubleQuoted, indent, readScalar, writeNumber } from "./yamlText.ts";

export const ANY_AMOUNT = { min: 0 };
const DEFAULT_THRESHOLD_USD = 0.1;
const LIST_RULES = [
  { trigger: "prompt_topic", rule: "banned_topics", key: "topics" },
  { trigger: "prompt_phrase", rule: "blocked_phrases", key: "phrases" },
];

/** What stands between commas. Between quotation marks a phrase may hold some itself. */
const PHRASE = /\s*["“”„«][^"“”„«»]+["“”»]\s*(?=$|[,，、،])|[^,，、،]+/g;
const listPhrases = (typed = ""): string[] =>
  Array.from(typed.matchAll(PHRASE), ([phrase]) => phrase.trim()).filter(Boolean);

const paramLines = (spaces: number, { params }: RuleBlock) =>
  Object.entries(params).flatMap(([key, value]) =>
    value ? indent(spaces, `${key}: ${doubleQuoted(value)}`) : [],
  );
const entryLines = (type: string, params: readonly string[]) => [
  `  - type: ${type}`,
  "    params:",
  ...params,
];

/** Empty for a trigger that yields no rule. */
function triggerLines({ type, params }: RuleBlock): string[] {
  if (type === "cost_above") {
    const typed = params.threshold_usd ?? "";
    const threshold = amountOf(typed, ANY_AMOUNT) ?? Number.parseFloat(typed);
    return entryLines("cost_gate", [
      indent(
        6,
        `threshold_usd: ${writeNumber(Number.isFinite(threshold) ? threshold : DEFAULT_THRESHOLD_USD)}`,
      ),
    ]);
  }
  const list = LIST_RULES.find(({ trigger }) => trigger === type);
  const items = listPhrases(list && params[list.key]);
  if (!list || items.length === 0) return [];
  return entryLines(list.rule, [
    indent(6, `${list.key}:`),
    ...items.map((item) => indent(8, `- ${doubleQuoted(item)}`)),
  ]);
}

/** Whether any of the triggers yields a rule. */
export const hasRule = (triggers: readonly RuleBlock[]): boolean =>
  triggers.some((trigger) => triggerLines(trigger).length > 0);

export function generateRuleYaml(
  name: string,
  triggers: readonly RuleBlock[],
  conditions: readonly RuleBlock[],
  actions: readonly RuleBlock[],
): string {
  const rules = triggers.map(triggerLines).filter((lines) => lines.length > 0);
  const onMatch = actions.flatMap((action) => [
    indent(6, `- action: ${action.type}`),
    ...paramLines(8, action),
  ]);
  const lines = [
    ...metaLines("policy", `@me/${slugify(name) || "my-policy"}`),
    ...(name.trim() ? [`  name: ${doubleQuoted(name)}`] : []),
    "enforce: both",
    ...(conditions.length > 0 ? ["context:"] : []),
    ...conditions.flatMap((condition) => entryLines(condition.type, paramLines(6, condition))),
    "rules:",
    ...(rules.length > 0 ? rules : [entryLines("custom", [])]).flatMap((rule) =>
      onMatch.length > 0 ? [...rule, "    on_match:", ...onMatch] : rule,
    ),
  ];
  return `${lines.join("\n")}\n`;
}

export interface ParsedRule {
  readonly name: string;
  readonly triggers: RuleBlock[];
  readonly conditions: RuleBlock[];
  readonly actions: RuleBlock[];
  /** The text holds rules for which there is no block: writing it anew would lose them. */
  readonly hasOtherRules: boolean;
}

interface Entry {
  readonly type: string;
  readonly params: Record<string, string>;
  readonly items: string[];
  /** Undefined until "on_match:". */
  actions?: Entry[];
}

const startEntry = (line: string): Entry => ({
  type: readScalar(line.slice(line.indexOf(":") + 1)),
  params: {},
  items: [],
});

function readLineInto(entry: Entry, line: string): void {
  if (line === "on_match:") entry.actions = [];
  else if (entry.actions && line.startsWith("- action:")) entry.actions.push(startEntry(line));
  else if (line.startsWith("- ") && !entry.actions) entry.items.push(readScalar(line.slice(2)));
  else {
    const [, key = "", written = ""] = /^([^:]+):(.*)$/.exec(line) ?? [];
    const [target, value] = [entry.actions ? entry.actions.at(-1) : entry, readScalar(written)];
    if (target && value && key !== "params") target.params[key.trim()] = value;
  }
}

/** The "- type:" entries under a top-level key. */
function readSection(lines: readonly string[], heading: string): Entry[] {
  const entries: Entry[] = [];
  let isOpen = false;
  for (const line of lines) {
    const [trimmed, last] = [line.trim(), entries.at(-1)];
    if (trimmed === "" || trimmed.startsWith("#")) continue;
    if (/^[^\s-]/.test(line)) isOpen = trimmed === heading;
    else if (isOpen && /^ {0,4}- type:/.test(line)) entries.push(startEntry(trimmed));
    else if (isOpen && last) readLineInto(last, trimmed);
  }
  return entries;
}

function toTrigger({ type, params, items }: Entry): RuleBlock | undefined {
  if (type === "cost_gate") return createBlock("cost_above", { threshold_usd: params.threshold_usd ?? "" });
  const list = LIST_RULES.find(({ rule }) => rule === type);
  return list && createBlock(list.trigger, { [list.key]: items.join(", ") });
}

export function parseRuleYaml(text: string): ParsedRule {
  const lines = text.split("\n");
  const readHead = (key: string) => {
    const line = lines.find((other) => other.startsWith(`  ${key}:`)) ?? "";
    return readScalar(line.slice(key.length + 3));
  };
  const rules = readSection(lines, "rules:").map((entry) => ({ ...entry, trigger: toTrigger(entry) }));
  const toBlock = ({ type, params }: Entry) => createBlock(type, params);
  return {
    name: readHead("name") || (/^@me\/(.+)/.exec(readHead("id"))?.[1]?.replaceAll("-", " ") ?? ""),
    triggers: rules.flatMap(({ trigger }) => trigger ?? []),
    conditions: readSection(lines, "context:").map(toBlock),
    actions: rules.find(({ trigger, actions }) => trigger && actions?.length)?.actions?.map(toBlock) ?? [],
    hasOtherRules: rules.some(({ type, trigger }) => !trigger && type !== "custom"),
  };
}

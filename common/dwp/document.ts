/** DWP documents with a `meta` block: their head, their file names, and the schema that the YAML editor knows. */
import { readScalar, singleQuoted } from "./yamlText.ts";

/** What every file picker for documents accepts. The name decides nothing: the kind stands in the text. */
export const DWP_FILE_EXTENSIONS = ".yml,.yaml,.dwp.yml,.dwg.yml,.dws.yml,.dwpb.yml";

export const TESK_VERSION = "0.3.0";
export const FIRST_VERSION = "0.1.0";
export const DWP_ID_PATTERN = "^@[\\w-]+\\/[\\w-]+$";
export const VERSION_PATTERN = "^\\d+\\.\\d+\\.\\d+$";

export const metaLines = (kind: string, id: string): string[] => [
  "meta:",
  `  tesk: ${TESK_VERSION}`,
  `  kind: ${kind}`,
  `  id: ${singleQuoted(id)}`,
  `  version: ${FIRST_VERSION}`,
];

/** An import replaces the document with the same id, so a new one gets "-2", "-3" … while its id is taken. */
export function findFreeId(id: string, takenIds: readonly string[]): string {
  let free = id;
  for (let number = 2; takenIds.includes(free); number++) free = `${id}-${number}`;
  return free;
}

/** The document under the first free id. */
export const withFreeId = (yaml: string, takenIds: readonly string[]): string =>
  yaml.replace(/^( +id: *)(\S.*)$/m, (line, key: string, written: string) => {
    const id = readScalar(written);
    return takenIds.includes(id) ? key + singleQuoted(findFreeId(id, takenIds)) : line;
  });

/**
 * What a routine can read first; `node/routines/inputs.ts` tells how. What is its user's own has a name here, and another
 * server gets a result that draws on it only once they have read that and send it.
 */
export const ROUTINE_INPUTS = {
  rss: null,
  web: null,
  search: null,
  memory: "your memory",
  spending: "your spending",
} as const satisfies Record<string, string | null>;
export type RoutineInputKind = keyof typeof ROUTINE_INPUTS;
export const ROUTINE_INPUT_KINDS = Object.keys(ROUTINE_INPUTS) as RoutineInputKind[];

/** What a routine reads, as its user is told before it runs. */
export const describeReads = (kinds: readonly RoutineInputKind[], hosts: readonly string[]): string[] => [
  ...kinds.flatMap((kind) => ROUTINE_INPUTS[kind] ?? []),
  ...hosts,
];

const text = (more: { description?: string; pattern?: string; format?: string } = {}) => ({
  type: "string" as const,
  ...more,
});
const choice = (...values: string[]) => ({ type: "string" as const, enum: values });
const atLeast = (minimum: number) => ({ type: "number" as const, minimum });
const listOf = <Item>(items: Item) => ({ type: "array" as const, items });
const mapping = <Properties>(properties: Properties, ...required: string[]) => ({
  type: "object" as const,
  properties,
  required,
});

const adapter = mapping({ vendor: text(), model_hint: text() });
const bundling = choice("default", "never");

/** For completion, hover texts and marks. Its marks are advice: only the service's validation decides. */
export const DWP_DOCUMENT_SCHEMA = mapping(
  {
    meta: mapping(
      {
        tesk: text({ pattern: VERSION_PATTERN, description: "Tesk spec version, e.g. 0.3.0" }),
        kind: {
          ...choice("policy", "guideline", "intent", "strategy", "routine"),
          description: "Artifact type",
        },
        id: text({ pattern: DWP_ID_PATTERN, description: "Namespaced ID, e.g. @me/my-policy" }),
        version: text({ pattern: VERSION_PATTERN, description: "Semantic version, e.g. 0.1.0" }),
        author: text(),
        signature: text(),
        name: text(),
        description: text(),
      },
      "tesk",
      "kind",
      "id",
      "version",
    ),
    enforce: {
      ...choice("pre", "post", "both"),
      description: "When to enforce: pre-request, post-response, or both",
    },
    rules: listOf(
      mapping(
        {
          type: choice(
            "pii_block",
            "secret_block",
            "budget_cap",
            "cost_gate",
            "vendor_allowlist",
            "banned_topics",
            "blocked_phrases",
            "pattern",
            "response_audit",
            "json_check",
            "instruction_cache",
          ),
          params: mapping({}),
          action: text(),
        },
        "type",
      ),
    ),
    shape: mapping({
      tone: text({ description: "Response tone, e.g. friendly, professional" }),
      persona: text({ description: "AI persona name or description" }),
      instructions: text({ description: "Freeform instructions injected into every prompt" }),
      forbidden_phrases: { ...listOf(text()), description: "Phrases the AI must not use" },
    }),
    post_rewrite: {
      type: "boolean" as const,
      description: "Rewrite responses to match this guideline after generation",
    },
    trigger: mapping({ mode: choice("keyword", "intent", "always"), patterns: listOf(text()) }, "mode"),
    prompt: text(),
    capabilities: listOf(text()),
    attachments: listOf(text()),
    adapters: listOf(text()),
    uses: listOf(text()),
    graph: mapping(
      {
        nodes: listOf(
          mapping(
            {
              id: text(),
              op: choice("generate", "critique-and-rank", "merge", "filter", "route", "fanout", "fanin"),
              adapter,
              inputs: listOf(text()),
            },
            "id",
            "op",
          ),
        ),
        output: text({ description: "Node ID whose output is the final result" }),
      },
      "nodes",
      "output",
    ),
    constraints: mapping({
      max_total_cost_cents: atLeast(0),
      max_wall_seconds: atLeast(0),
      fallback_on_budget: adapter,
    }),
    schedule: mapping(
      {
        cron: text({ description: "Cron expression, e.g. 0 8 * * 1" }),
        timezone: text({ description: "IANA timezone, e.g. America/New_York" }),
        jitter_mins: atLeast(0),
        quiet_hours: text({ description: "Time range when delivery is suppressed, e.g. 22:00-07:00" }),
      },
      "cron",
    ),
    inputs: listOf(
      mapping(
        {
          type: choice(...ROUTINE_INPUT_KINDS),
          url: text({ format: "uri" }),
          days: atLeast(1),
          max_items: atLeast(1),
          query: text(),
        },
        "type",
      ),
    ),
    delivery: listOf(
      mapping(
        {
          type: choice("email", "whatsapp", "telegram", "sms", "webhook"),
          to: text(),
          chat_id: text(),
          url: text({ format: "uri" }),
          subject: text(),
          bundling,
        },
        "type",
      ),
    ),
    outbound_hosts: listOf(text()),
    bundling,
  },
  "meta",
);

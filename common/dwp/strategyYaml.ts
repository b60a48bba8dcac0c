/** The strategy editor's graph as a document, and back. */
import { metaLines } from "./document.ts";
import { canStandPlain, doubleQuoted, readScalar, singleQuoted, writeNumber } from "./yamlText.ts";

export const STRATEGY_OPS = ["generate", "critique", "critique-and-rank", "route", "fanout", "merge"];
export const STRATEGY_VENDORS = [
  "$primary",
  "$secondary",
  "$tertiary",
  "anthropic",
  "openai",
  "google",
  "mistral",
  "auto",
];
const CONSTRAINT_KEYS = ["max_total_cost_cents", "max_wall_ms"] as const;
const DEFAULT_ID = "@me/my-strategy";

export interface StrategyNode {
  id: string;
  op: string;
  vendor: string;
  inputs: string[];
}

export interface StrategyGraph {
  id: string;
  name: string;
  description: string;
  nodes: StrategyNode[];
  output: string;
  /** 0 counts as unset. */
  constraints: { [Key in (typeof CONSTRAINT_KEYS)[number]]?: number };
}

export const createNode = (
  id: string,
  op = "generate",
  vendor = "$primary",
  inputs: string[] = [],
): StrategyNode => ({ id, op, vendor, inputs });

export const BLANK_STRATEGY: StrategyGraph = {
  id: DEFAULT_ID,
  name: "My Strategy",
  description: "",
  nodes: [createNode("out")],
  output: "out",
  constraints: {},
};

export const STRATEGY_PRESETS: readonly {
  id: string;
  label: string;
  description: string;
  graph: StrategyGraph;
}[] = [
  { id: "blank", label: "Blank", description: "Start from scratch", graph: BLANK_STRATEGY },
  {
    id: "quorum-3",
    label: "Quorum-3",
    description: "3 models generate → rank",
    graph: {
      id: "@me/quorum-3",
      name: "Quorum 3",
      description: "Three models answer independently; ranked answer wins",
      nodes: [
        createNode("a"),
        createNode("b", "generate", "$secondary"),
        createNode("c", "generate", "$tertiary"),
        createNode("rank", "critique-and-rank", "$primary", ["a", "b", "c"]),
      ],
      output: "rank",
      constraints: { max_total_cost_cents: 30 },
    },
  },
  {
    id: "critique-revise",
    label: "Critique + Revise",
    description: "Draft → critique → revision",
    graph: {
      id: "@me/critique-revise",
      name: "Critique and Revise",
      description: "Draft answer, critique it, then produce a revised answer",
      nodes: [
        createNode("draft"),
        createNode("critique", "critique", "$secondary", ["draft"]),
        createNode("revised", "generate", "$primary", ["draft", "critique"]),
      ],
      output: "revised",
      constraints: { max_total_cost_cents: 20 },
    },
  },
  {
    id: "fanout-merge",
    label: "Fanout + Merge",
    description: "Split → parallel generate → merge",
    graph: {
      id: "@me/fanout-merge",
      name: "Fanout Merge",
      description: "Fan out to two models, merge results",
      nodes: [
        createNode("a"),
        createNode("b", "generate", "$secondary"),
        createNode("merged", "merge", "$primary", ["a", "b"]),
      ],
      output: "merged",
      constraints: {},
    },
  },
];

/** Bare, unless a reader would take it for something else, also inside a flow list. */
const word = (text: string) =>
  /^[\w$][\w$./-]*$/.test(text) && canStandPlain(text) ? text : doubleQuoted(text);

export function buildStrategyYaml({
  id,
  name,
  description,
  nodes,
  output,
  constraints,
}: StrategyGraph): string {
  const limits = CONSTRAINT_KEYS.flatMap((key) =>
    constraints[key] ? `  ${key}: ${writeNumber(constraints[key])}` : [],
  );
  return [
    ...metaLines("strategy", id || DEFAULT_ID),
    ...(name ? [`  name: ${singleQuoted(name)}`] : []),
    ...(description ? [`  description: ${singleQuoted(description)}`] : []),
    "graph:",
    "  nodes:",
    ...nodes.flatMap((node) => [
      `    - id: ${word(node.id)}`,
      `      op: ${word(node.op)}`,
      "      adapter:",
      `        vendor: ${word(node.vendor || "$primary")}`,
      ...(node.inputs.length > 0 ? [`      inputs: [${node.inputs.map(word).join(", ")}]`] : []),
    ]),
    `  output: ${word(output || (nodes.at(-1)?.id ?? "out"))}`,
    ...(limits.length > 0 ? ["constraints:", ...limits] : []),
  ].join("\n");
}

const readFlowList = (written: string): string[] | undefined =>
  /^[^[]*\[(.*)\]/
    .exec(written)?.[1]
    ?.match(/"(?:\\.|[^"\\])*"|[^,\s][^,]*/g)
    ?.map(readScalar);

export function parseStrategyYaml(text: string): StrategyGraph {
  const pairs = text.split("\n").map((line) => /^((?:- )?\w+):(.*)$/.exec(line.trim())?.slice(1) ?? []);
  const first = (...keys: string[]) => readScalar(pairs.find(([key = ""]) => keys.includes(key))?.[1] ?? "");
  const nodes: StrategyNode[] = [];
  let open: StrategyNode | undefined;
  for (const [key, written = ""] of pairs) {
    if (key === "- id") {
      open = createNode(readScalar(written));
      nodes.push(open);
    } else if (key === "output") open = undefined;
    else if (open && (key === "op" || key === "vendor")) open[key] = readScalar(written);
    else if (open && key === "inputs") open.inputs = readFlowList(written) ?? open.inputs;
  }
  return {
    id: first("id", "- id") || DEFAULT_ID,
    name: first("name"),
    description: first("description"),
    nodes: nodes.length > 0 ? nodes : [createNode("out")],
    output: first("output") || "out",
    constraints: Object.fromEntries(
      CONSTRAINT_KEYS.flatMap((key) => (Number(first(key)) ? [[key, Number(first(key))]] : [])),
    ),
  };
}

/** False when the text holds anything that the form would lose. */
export const fitsStrategyForm = (text: string): boolean =>
  buildStrategyYaml(parseStrategyYaml(text)) === text.trimEnd();

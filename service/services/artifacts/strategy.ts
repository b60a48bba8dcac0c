/** What a strategy document says: a graph of model calls, and its limits. */
import { oneOf } from "#common/normalise.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import type { Report } from "./report.ts";

const OPS = [
  "generate",
  "critique",
  "critique-and-rank",
  "merge",
  "filter",
  "route",
  "fanout",
  "fanin",
] as const;
export type StrategyOp = (typeof OPS)[number];

/** The first, second and third model that the turn would choose by itself. */
export const RANKED_MODELS = ["$primary", "$secondary", "$tertiary"];
const MAX_NODES = 20;

export interface GraphNode {
  readonly id: string;
  readonly op: StrategyOp;
  /** One of `RANKED_MODELS`, a vendor, or "vendor:model". */
  readonly model: string;
  readonly inputs: readonly string[];
}

export interface Strategy {
  /** The nodes that the output depends on, each after its inputs; the output is the last. */
  readonly nodes: readonly GraphNode[];
  readonly maxCostUsd: number | undefined;
  readonly maxWallMs: number | undefined;
  /** Takes every node when the graph as written would cost too much. */
  readonly fallbackModel: string | undefined;
}

export const STRATEGY_KEYS = ["graph", "constraints"];

/**
 * A known vendor gives "vendor" or "vendor:hint", and a ranked name such as "$secondary" is kept.
 * A missing vendor, "auto" or an unknown one gives "$primary", the last with an error.
 * readStrategy uses this for the fallback model too.
 */
function readAdapter(value: unknown, name: string, report: Report): string {
  const adapter = report.mapping(value, name, ["vendor", "model_hint"]);
  const [vendor, hint] = [
    report.text(adapter.vendor, "vendor"),
    report.text(adapter.model_hint, "model_hint"),
  ];
  if (oneOf(vendor, VENDOR_IDS, undefined)) return hint ? `${vendor}:${hint}` : vendor;
  if (!["", "auto", ...RANKED_MODELS].includes(vendor)) report.error(`There is no vendor "${vendor}".`);
  // Reached without a known vendor, so a hint beside "$secondary" or "auto" is dropped with a
  // warning.
  if (hint) report.ignore(`the model hint "${hint}", which has no vendor`);
  return RANKED_MODELS.includes(vendor) ? vendor : "$primary";
}

function readNode(entry: unknown, report: Report): GraphNode {
  const node = report.mapping(entry, "nodes", ["id", "op", "adapter", "inputs"]);
  const [id, op] = [report.text(node.id, "id"), oneOf(node.op, OPS, undefined)];
  // Errors do not stop the reading: the node is still built, with "generate" for a missing `op`,
  // so that one pass reports as much as it can.
  if (id === "") report.error('Every node needs an "id".');
  if (!op) report.error(`The "op" of the node "${id}" must be one of: ${OPS.join(", ")}.`);
  return {
    id,
    op: op ?? "generate",
    model: readAdapter(node.adapter, "adapter", report),
    inputs: report.texts(node.inputs, "inputs"),
  };
}

/**
 * Walks from the output back through the inputs and adds a node after them. If c takes a and b,
 * and b takes a, the order is a, b, c. What the walk does not reach is left out.
 */
function orderNodes(nodes: readonly GraphNode[], output: string, report: Report): GraphNode[] {
  const ordered: GraphNode[] = [];
  const entered = new Set<string>();
  function enter(id: string): void {
    const node = nodes.find((candidate) => candidate.id === id);
    // Finished nodes must be tested before `entered`, or a node that two others share would be
    // taken for a cycle. An id that is no node is passed over here, and readStrategy reports it.
    if (!node || ordered.includes(node)) return;
    // Entered but not yet in `ordered` means that the walk is still inside this node, so it has
    // come back to itself. Returning ends the recursion.
    if (entered.has(id)) {
      report.error(`The node "${id}" depends on its own output.`);
      return;
    }
    entered.add(id);
    node.inputs.forEach(enter);
    ordered.push(node);
  }
  enter(output);
  return ordered;
}

export function readStrategy(document: Record<string, unknown>, report: Report): Strategy {
  const graph = report.mapping(document.graph, "graph", ["nodes", "output"]);
  const nodes = report.list(graph.nodes, "nodes").map((entry) => readNode(entry, report));
  const [ids, output] = [nodes.map(({ id }) => id), report.text(graph.output, "output")];
  if (nodes.length === 0 || nodes.length > MAX_NODES) report.error(`A graph needs 1 to ${MAX_NODES} nodes.`);
  if (!ids.includes(output)) report.error('"output" must name one of the nodes.');
  const ordered = orderNodes(nodes, output, report);
  // The position tells duplicates apart: indexOf finds the first node with an id, so a later one
  // with the same id differs. If `ordered` is empty, the output named no node, and a warning for
  // each unused node would add nothing.
  for (const [at, node] of nodes.entries()) {
    if (ids.indexOf(node.id) !== at) report.error(`Two nodes have the id "${node.id}".`);
    else if (ordered.length > 0 && !ordered.includes(node))
      report.ignore(`the node "${node.id}", which the output does not use`);
    for (const input of node.inputs)
      if (!ids.includes(input))
        report.error(`The node "${node.id}" has the input "${input}", which is no node.`);
  }

  const limits = report.mapping(document.constraints, "constraints", [
    "max_total_cost_cents",
    "max_wall_seconds",
    "max_wall_ms",
    "fallback_on_budget",
  ]);
  // A missing limit reads as 0, and the code below treats 0 as no limit.
  const limit = (key: string) => report.amount(limits[key], key) ?? 0;
  // If both time limits are set, the shorter one holds: 45000 ms and 30 seconds give 30000 ms.
  // Zeros are filtered out first, or they would win as the minimum.
  const wallLimits = [limit("max_wall_ms"), limit("max_wall_seconds") * 1_000].filter(Boolean);
  // Cents become dollars, so 250 gives 2.5, and 0 gives undefined.
  return {
    nodes: ordered,
    maxCostUsd: limit("max_total_cost_cents") / 100 || undefined,
    maxWallMs: wallLimits.length > 0 ? Math.min(...wallLimits) : undefined,
    fallbackModel: limits.fallback_on_budget
      ? readAdapter(limits.fallback_on_budget, "fallback_on_budget", report)
      : undefined,
  };
}

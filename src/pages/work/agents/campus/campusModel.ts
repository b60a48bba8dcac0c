/** Turns the overview into what the campus draws: a room for each agent, a figure for each recent run. */
import type { AgentBlueprint, AgentRun, ModelStep, PendingAgentApproval } from "#common/api/work/agents.ts";
import { pluralize } from "#common/text.ts";

/**
 * The order is the rule: a room shows the first of these that any of its runs or approvals has.
 * One failed run among completed ones makes the room "failed", and one that waits outranks both.
 * "idle" comes last, for a room with neither runs nor approvals.
 */
const ROOM_STATUS_PRIORITY = ["awaiting", "running", "failed", "completed", "idle"] as const;
export type RoomStatus = (typeof ROOM_STATUS_PRIORITY)[number];

/**
 * The record type demands a label for each status, so a status added to the list above does not
 * compile until it has one here.
 */
export const RUN_STATUS_LABELS: Record<RoomStatus, string> = {
  running: "Running",
  awaiting: "Waiting for you",
  failed: "Failed",
  completed: "Completed",
  idle: "Idle",
};

/**
 * The keys are the families that colour the dots and group the costs. "other" takes each vendor
 * that the aliases do not know.
 */
export const PROVIDER_FAMILY_LABELS = {
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google",
  xai: "xAI",
  mistral: "Mistral",
  local: "Local models",
  other: "Other",
};
export type ProviderFamily = keyof typeof PROVIDER_FAMILY_LABELS;

/**
 * The first name in a row is the family itself and is what a match returns. Names are compared
 * whole and in lower case, so "claude" matches but "claude-large" does not.
 */
const PROVIDER_ALIASES: readonly (readonly [ProviderFamily, ...string[]])[] = [
  ["anthropic", "claude"],
  ["openai", "azure"],
  ["google", "gemini", "vertex"],
  ["xai", "grok"],
  ["mistral"],
  ["local", "ollama", "lmstudio", "llamacpp", "wsp3"],
];

/**
 * "custom_agent" is also the id that `toCampusRun` gives a run without an agent, so such runs
 * share one room under the general name.
 */
const GENERAL_AGENT_IDS = ["custom_agent", "general", ""];
/**
 * Limits the figures only. A room with 9 runs draws 6, while its list and its count keep all 9.
 */
export const DESKS_PER_ROOM = 6;
/**
 * Runs still in progress are listed beyond this number, so that they can be stopped from there.
 */
const ACTIVITY_LENGTH = 8;

/**
 * Any field may be missing and the status may be any text, so each reader has to bring its own
 * fallback.
 */
export type ListedRun = Partial<Omit<AgentRun, "status">> & { readonly status?: string };

export interface CampusState {
  readonly blueprints?: readonly Pick<AgentBlueprint, "id" | "name" | "description">[];
  readonly runs?: readonly ListedRun[];
  readonly pendingApprovals?: readonly Pick<PendingAgentApproval, "runId" | "agentId" | "agentName">[];
  readonly availableVendors?: readonly string[];
}

/**
 * Follows from what `toCampusRun` returns: a field added there is part of the type at once.
 */
export type CampusRun = ReturnType<typeof toCampusRun>;
export type CampusRoom = ReturnType<typeof buildCampusModel>["rooms"][number];

/**
 * Only the first colon divides: "ollama:llama3:8b" gives the vendor "ollama" and the model
 * "llama3:8b". Text without a colon, or with one at the start, is taken whole as the vendor, with
 * a null model.
 */
export function splitModelRef(text = ""): { vendor: string | null; model: string | null } {
  const colon = text.indexOf(":");
  if (colon <= 0) return { vendor: text || null, model: null };
  return { vendor: text.slice(0, colon), model: text.slice(colon + 1) || null };
}

/**
 * Takes a bare vendor as well as a whole model reference, since it reads only up to the first
 * colon or slash: "Vertex/some-model" becomes "vertex" and so "google".
 */
export function providerFamily(vendor: string): ProviderFamily {
  const [name = ""] = vendor.toLowerCase().split(/[:/]/);
  return PROVIDER_ALIASES.find((names) => names.includes(name))?.[0] ?? "other";
}

export function agentRunStatus(
  { runId = "", status = "" }: ListedRun,
  awaitingIds: ReadonlySet<string>,
): RoomStatus {
  // An open approval outranks what the run says of itself. This test also has to precede the
  // others: "pending_approval" contains "pending" and would otherwise count as running.
  if (awaitingIds.has(runId) || /approval|paused/i.test(status)) return "awaiting";
  // Denied, cancelled and timed out runs all count as failed.
  if (/fail|error|denied|cancel|timeout/i.test(status)) return "failed";
  // A missing or unknown status ends up as completed.
  return /running|in_progress|queued|started|pending/i.test(status) ? "running" : "completed";
}

/** Null when no step has any of the figures. */
function sumSteps(
  steps: readonly ModelStep[] = [],
  ...figures: ("costUsd" | "inputTokens" | "outputTokens")[]
) {
  // The empty list drops a missing figure but keeps a zero, so a step that cost nothing gives 0
  // and not null.
  const values = steps.flatMap((step) => figures.flatMap((figure) => step[figure] ?? []));
  // Without the length test an empty list would throw, because `reduce` has no start value here.
  return values.length > 0 ? values.reduce((sum, value) => sum + value) : null;
}

/**
 * The steps win as soon as one of them has a cost, and the run's own total is then not read. A
 * cost of 0 counts as known; null means that neither place has a figure.
 */
export const runCostUsd = (run: ListedRun) =>
  sumSteps(run.modelsUsed, "costUsd") ?? run.finops?.totalCostUsd ?? null;
/**
 * Input and output are added up over the steps: 1,200 in and 300 out make 1,500.
 */
export const runTokenCount = (run: ListedRun) =>
  sumSteps(run.modelsUsed, "inputTokens", "outputTokens") ?? run.finops?.totalTokens ?? null;

/**
 * An empty name falls through like a missing one.
 */
export const roomName = (agentId: string, name?: string): string =>
  name || (GENERAL_AGENT_IDS.includes(agentId) ? "General agent" : agentId);

/**
 * Each unit is rounded down: 59 seconds are "just now", 3,599 are "59 min ago" and 7,200 are "2 h
 * ago". A time ahead of this clock gives negative seconds and so "just now" too.
 */
export function relativeAge(time: string | null | undefined, now = Date.now()): string {
  const seconds = (now - Date.parse(time ?? "")) / 1_000;
  // A missing or unreadable date parses to NaN, which fails each comparison below and would come
  // out as "NaN d ago".
  if (Number.isNaN(seconds)) return "";
  if (seconds < 60) return "just now";
  if (seconds < 3_600) return `${Math.floor(seconds / 60)} min ago`;
  return seconds < 86_400 ? `${Math.floor(seconds / 3_600)} h ago` : `${Math.floor(seconds / 86_400)} d ago`;
}

function toCampusRun(run: ListedRun, awaitingIds: ReadonlySet<string>) {
  const steps = (run.modelsUsed ?? []).map((step) => ({ ...step, provider: providerFamily(step.used) }));
  // The last step stands for the whole run. Without steps the text defaults to empty, and both
  // parts are null.
  const { vendor, model } = splitModelRef(steps.at(-1)?.used);
  return {
    runId: run.runId,
    agentId: run.agentId || "custom_agent",
    agentName: run.agentName,
    title: run.title ?? "",
    status: agentRunStatus(run, awaitingIds),
    provider: vendor ? providerFamily(vendor) : null,
    model,
    steps,
    costUsd: runCostUsd(run),
    tokens: runTokenCount(run),
    createdAt: run.createdAt ?? null,
    output: run.output ?? "",
  };
}

/**
 * Each available vendor gets a row even without runs, with zeros. The runs then add to those rows
 * or open new ones.
 */
function sumProviders(vendors: readonly string[], runs: readonly CampusRun[]) {
  const totals = new Map<
    ProviderFamily,
    { id: ProviderFamily; label: string; runCount: number; costUsd: number }
  >();
  // Hands out the stored object itself, so the callers add to it in place.
  function totalOf(id: ProviderFamily) {
    const total = totals.get(id) ?? { id, label: PROVIDER_FAMILY_LABELS[id], runCount: 0, costUsd: 0 };
    totals.set(id, total);
    return total;
  }
  for (const vendor of vendors) totalOf(providerFamily(vendor));
  for (const { steps, costUsd, provider } of runs) {
    // True when the cost comes from the run's own total and no step has a share of it. That sum
    // goes to the provider of the last step: with steps at Anthropic and then OpenAI and a total
    // of $0.30, OpenAI gets the $0.30 and both count one run.
    const hasOnlyTotal = costUsd !== null && sumSteps(steps, "costUsd") === null;
    const shares = hasOnlyTotal ? [...steps, { provider: provider ?? "other", costUsd }] : steps;
    for (const share of shares) totalOf(share.provider).costUsd += share.costUsd ?? 0;
    // The set counts a run once per family, however many steps it took there. A run across two
    // families counts in both, so these counts can add up to more than the number of runs.
    for (const family of new Set(shares.map((share) => share.provider))) totalOf(family).runCount++;
  }
  return [...totals.values()].sort(
    (a, b) => b.costUsd - a.costUsd || b.runCount - a.runCount || a.label.localeCompare(b.label),
  );
}

export function buildCampusModel(state: CampusState = {}) {
  const { blueprints = [], pendingApprovals: approvals = [], availableVendors = [] } = state;
  // Built before the runs, because each run's status depends on it.
  const awaitingIds = new Set(approvals.map(({ runId }) => runId));
  // A run without an id is left out, as it could be neither opened nor stopped. The dates are
  // compared as text, which puts the newest first as long as they share one sortable format; runs
  // without a date come last.
  const runs = (state.runs ?? [])
    .filter(({ runId }) => runId)
    .map((run) => toCampusRun(run, awaitingIds))
    .sort((a, b) => (b.createdAt ?? "").localeCompare(a.createdAt ?? ""));
  // A set keeps the order of insertion: agents with a blueprint come first, then those known only
  // from runs, newest first, then those known only from approvals. An agent that was deleted keeps
  // its room while its runs are listed.
  const agentIds = new Set([
    ...blueprints.map(({ id }) => id),
    ...[...runs, ...approvals].flatMap(({ agentId }) => agentId || []),
  ]);

  const rooms = [...agentIds].map((id) => {
    const blueprint = blueprints.find((known) => known.id === id);
    // Filtering keeps the order, so the first is the newest. The name and the figures rely on
    // that.
    const own = runs.filter(({ agentId }) => agentId === id);
    const waiting = approvals.filter(({ agentId }) => agentId === id);
    // An approval makes the room wait even when its run is not in the list.
    const statuses = new Set([...own.map(({ status }) => status), ...waiting.map(() => "awaiting")]);
    return {
      id,
      name: roomName(id, blueprint?.name ?? (own[0] ?? waiting[0])?.agentName),
      description: blueprint?.description ?? "",
      status: ROOM_STATUS_PRIORITY.find((status) => statuses.has(status)) ?? "idle",
      runs: own,
      figures: own.slice(0, DESKS_PER_ROOM),
      runCount: own.length,
      approvalCount: waiting.length,
    };
  });

  const countRuns = (wanted: RoomStatus) => runs.filter(({ status }) => status === wanted).length;
  // "Waiting" counts approvals and not runs, so two approvals of one run count as two. A run whose
  // cost is unknown adds 0 to the total.
  return {
    rooms,
    providers: sumProviders(availableVendors, runs),
    activity: runs.filter(({ status }, at) => at < ACTIVITY_LENGTH || status === "running"),
    counts: { running: countRuns("running"), awaiting: approvals.length, failed: countRuns("failed") },
    totalCostUsd: runs.reduce((sum, { costUsd }) => sum + (costUsd ?? 0), 0),
  };
}

export const describeRunCount = (count: number) => pluralize(count, "run");

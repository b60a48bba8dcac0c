/** The tiles of a conversation: what it cost, how long it took and how much room is left. */
import { formatDecimal } from "#common/figures.ts";
import { answersInEurope } from "#common/residency.ts";
import {
  dollars,
  figure,
  seconds,
  type UsagePresets,
  type UsageRegistry,
  type UsageScope,
  type UsageTileDef,
} from "./tiles.ts";

/** Turns come from several services, so their figures go by several names. */
interface Usage {
  input_tokens?: number;
  inputTokens?: number;
  input?: number;
  output_tokens?: number;
  outputTokens?: number;
  output?: number;
  /**
   * Taken over the sum of input and output when a service reports it.
   */
  total_tokens?: number;
  cost_usd?: number;
  costUsd?: number;
  latencyMs?: number;
}
interface UsageMessage {
  role: string;
  usage?: Usage;
  model?: string;
  latency_ms?: number;
  meta?: { usage?: Usage; model?: string };
}

/**
 * Each field is optional, and the tiles decide what absence means: some count it as zero, others
 * return undefined and disappear. An empty context still yields the cost and tokens tiles.
 */
export interface ChatUsageContext {
  messages?: readonly UsageMessage[];
  budgetState?:
    | {
        current_spend?: { this_month?: number };
        hard_limit?: { monthly?: number };
        remaining?: { this_month?: number };
      }
    | undefined;
  loading?: boolean;
  elapsedSeconds?: number;
  contextWindow?: number | undefined;
  vendor?: string | undefined;
  sensitiveItemsHidden?: number;
}

/**
 * Brings the assistant messages that carry usage into one shape, in message order; other messages
 * are dropped by returning an empty array to flatMap. The names are tried with ??, so a reported 0
 * counts as an answer and stops the search. Usage of { input_tokens: 900, output: 100 } gives a
 * total of 1000.
 */
const turnsOf = ({ messages = [] }: ChatUsageContext, scope: UsageScope) => {
  const turns = messages.flatMap((message) => {
    const usage = message.usage ?? message.meta?.usage;
    if (message.role !== "assistant" || !usage) return [];
    const input = usage.input_tokens ?? usage.inputTokens ?? usage.input ?? 0;
    const output = usage.output_tokens ?? usage.outputTokens ?? usage.output ?? 0;
    return {
      input,
      output,
      total: usage.total_tokens ?? input + output,
      cost: usage.cost_usd ?? usage.costUsd ?? 0,
      latency: message.latency_ms ?? message.meta?.usage?.latencyMs ?? 0,
      model: message.model ?? message.meta?.model ?? "unknown",
    };
  });
  // The last turn that has usage, which need not be the last message. Without turns the slice is
  // empty as well, so callers must cope with an empty array. Every scope other than "reply" gets
  // all turns.
  return scope === "reply" ? turns.slice(-1) : turns;
};

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

const tile = (
  label: string,
  defaultScope: UsageScope,
  scopes: readonly UsageScope[],
  compute: UsageTileDef<ChatUsageContext>["compute"],
): UsageTileDef<ChatUsageContext> => ({ label, defaultScope, scopes, compute });

export const CHAT_USAGE_TILES: UsageRegistry<ChatUsageContext> = {
  cost: tile("Cost", "conversation", ["reply", "conversation", "month"], (context, scope) => {
    // The month's spending reaches past this conversation, so it is read from the budget instead
    // of summed. If the budget does not tell it, the tile hides, whereas a conversation without
    // turns sums to 0 and still shows.
    const amount =
      scope === "month"
        ? context.budgetState?.current_spend?.this_month
        : sum(turnsOf(context, scope).map(({ cost }) => cost));
    return amount === undefined ? undefined : { value: dollars(amount), amount };
  }),
  tokens: tile("Tokens", "conversation", ["reply", "conversation"], (context, scope) => {
    const turns = turnsOf(context, scope);
    // Summed from each turn's own total and not from the two figures below, since a service's
    // total_tokens may differ from input plus output.
    const total = sum(turns.map((turn) => turn.total));
    const [input, output] = [sum(turns.map((turn) => turn.input)), sum(turns.map((turn) => turn.output))];
    return { value: figure(total), detail: `${figure(input)} in, ${figure(output)} out`, amount: total };
  }),
  replyTime: tile("Reply time", "reply", ["reply", "conversation"], (context, scope) => {
    // While a reply is under way the result has no amount, so thresholds cannot grade it.
    if (context.loading) return { value: `${context.elapsedSeconds ?? 0} seconds`, detail: "working now" };
    // turnsOf fills in 0 for a turn without a latency, and those must not pull the average down:
    // 0, 1500 and 2400 milliseconds average 1950, not 1300. It also means the division below never
    // meets an empty list.
    const times = turnsOf(context, scope)
      .map(({ latency }) => latency)
      .filter((latency) => Number.isFinite(latency) && latency > 0);
    if (times.length === 0) return undefined;
    const amount = sum(times) / times.length;
    return { value: seconds(amount), detail: scope === "reply" ? undefined : "average", amount };
  }),
  contextFullness: tile("Context window", "conversation", ["conversation"], (context) => {
    // A missing window size becomes 0 and hides the tile, which also keeps the division below from
    // dividing by zero.
    const { contextWindow: size = 0 } = context;
    if (!Number.isFinite(size) || size <= 0) return undefined;
    // The input of the latest turn stands for how full the window is; adding up all turns would
    // count earlier messages again. An input of 500 in a window of 1000 gives 50, no turns give 0,
    // and the result stops at 100.
    const amount = Math.min(100, ((turnsOf(context, "reply")[0]?.input ?? 0) / size) * 100);
    return { value: `${formatDecimal(amount, 0)}%`, detail: `of ${figure(size)} tokens`, amount };
  }),
  budgetRemaining: tile("Budget remaining", "month", ["month"], ({ budgetState }) => {
    const limit = budgetState?.hard_limit?.monthly ?? 0;
    const spent = budgetState?.current_spend?.this_month ?? 0;
    // A reported remainder wins over the calculated one. With a limit of 100 and 95 spent the
    // calculation gives 5, and overspending gives 0 instead of a negative sum. With neither a
    // remainder nor a limit the tile hides.
    const remaining =
      budgetState?.remaining?.this_month ?? (limit > 0 ? Math.max(0, limit - spent) : undefined);
    if (remaining === undefined) return undefined;
    // The amount is the percentage used although the value shows dollars left. Severity rises with
    // the amount, so limits such as 70 and 90 only work on a figure that grows as the budget
    // shrinks.
    const used = limit > 0 ? (spent / limit) * 100 : 0;
    return {
      value: dollars(remaining),
      detail: limit > 0 ? `${formatDecimal(used, 0)}% used` : undefined,
      amount: used,
    };
  }),
  modelsUsed: tile("Models used", "conversation", ["conversation"], (context) => {
    const counts = new Map<string, number>();
    for (const { model } of turnsOf(context, "conversation")) counts.set(model, (counts.get(model) ?? 0) + 1);
    if (counts.size === 0) return undefined;
    // The sort is stable and a Map keeps insertion order, so models with equal counts stay in the
    // order they first appeared.
    const byCount = [...counts].sort(([, a], [, b]) => b - a);
    return {
      value: String(counts.size),
      detail: byCount.map(([model, count]) => `${model} ${count}`).join(", "),
    };
  }),
  privacy: tile("Privacy", "conversation", ["conversation"], ({ vendor, sensitiveItemsHidden = 0 }) => {
    if (!vendor && sensitiveItemsHidden <= 0) return undefined;
    return {
      value: sensitiveItemsHidden > 0 ? `${sensitiveItemsHidden} sensitive items hidden` : "Protected",
      detail:
        vendor && (answersInEurope(vendor) ? "European data residency" : "Standard contractual clauses"),
    };
  }),
};

/**
 * Turns "cost/month" into { id: "cost", scope: "month" }. The parameter type checks the scope at
 * compile time, which is what the cast below relies on; the id may be any string.
 */
const chosen = (...tiles: `${string}/${UsageScope}`[]) =>
  tiles.map((tile) => {
    const [id = "", scope] = tile.split("/");
    return { id, scope: scope as UsageScope };
  });

/**
 * These are built when the module loads, so the registry and the chosen helper must be defined
 * above. A preset that has thresholds replaces the user's whole set when applied, and one without
 * them leaves the set alone. The null pair for cost means that cost has no limits.
 */
export const CHAT_USAGE_PRESETS: UsagePresets = {
  minimal: {
    label: "Minimal",
    density: "line",
    tiles: chosen("cost/conversation", "tokens/conversation"),
  },
  balanced: {
    label: "Balanced",
    density: "comfortable",
    tiles: chosen(
      "cost/conversation",
      "tokens/conversation",
      "replyTime/reply",
      "contextFullness/conversation",
      "budgetRemaining/month",
    ),
  },
  detailed: {
    label: "Detailed",
    density: "detailed",
    tiles: Object.entries(CHAT_USAGE_TILES).map(([id, { defaultScope }]) => ({ id, scope: defaultScope })),
  },
  budgetWatcher: {
    label: "Budget watcher",
    density: "comfortable",
    tiles: chosen("cost/reply", "cost/month", "budgetRemaining/month"),
    thresholds: {
      budgetRemaining: { warning: 70, critical: 90 },
      cost: { warning: null, critical: null },
    },
  },
};

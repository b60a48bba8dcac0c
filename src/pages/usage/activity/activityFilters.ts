/** The filters of the activity log, as its page has them and as the service takes them. */
import { formatPlainUsd } from "#common/figures.ts";
import type { loadActivityPage } from "../api.ts";

/**
 * These ids go to the service as they stand and are also the labels in the filter's list.
 */
export const TASK_CLASSES = [
  "code.generate",
  "code.review",
  "code.debug",
  "code.explain",
  "math.reasoning",
  "creative.writing",
  "creative.brainstorm",
  "summarize.short",
  "summarize.long_document",
  "translation",
  "factual.quick",
  "factual.research",
  "multimodal.vision",
  "multimodal.audio",
  "agentic.tools",
  "chat.casual",
  "private.sensitive",
  "analysis.general",
];

/** `from` is included and `below` is not. "cheap" also holds the free calls. */
export const COST_BUCKETS: readonly { id: string; label: string; from?: number; below?: number }[] = [
  { id: "all", label: "Any cost" },
  { id: "free", label: `${formatPlainUsd(0)} (local)`, below: 0.0005 },
  { id: "cheap", label: `< ${formatPlainUsd(0.01)}`, below: 0.01 },
  { id: "med", label: `${formatPlainUsd(0.01)}–${formatPlainUsd(0.1)}`, from: 0.01, below: 0.1 },
  { id: "high", label: `> ${formatPlainUsd(0.1)}`, from: 0.1 },
];

export interface ActivityFilters {
  vendors: readonly string[];
  taskClasses: readonly string[];
  /**
   * The id of an entry in COST_BUCKETS, not an amount.
   */
  cost: string;
  context: string;
  redactedOnly: boolean;
}

export const NO_FILTERS: ActivityFilters = {
  vendors: [],
  taskClasses: [],
  cost: "all",
  context: "all",
  redactedOnly: false,
};

export type ActivityQuery = Parameters<typeof loadActivityPage>[0];

/**
 * Gives undefined for an empty list, and not an empty text, because hasActiveFilter counts every
 * value other than undefined as a filter.
 */
const joinIfAny = (values: readonly string[]) => (values.length > 0 ? values.join(",") : undefined);

/**
 * Turns the page's choices into query fields, leaving undefined wherever nothing is filtered. A
 * cost of "med" gives `cost_from` 0.01 and `cost_below` 0.1, "free" gives only `cost_below`
 * 0.0005, and "all" gives neither. `redacted` is the text "true" or undefined, so switching it off
 * asks for all calls and not for those without redactions.
 */
export function toActivityQuery({
  vendors,
  taskClasses,
  cost,
  context,
  redactedOnly,
}: ActivityFilters): ActivityQuery {
  const bucket = COST_BUCKETS.find(({ id }) => id === cost);
  return {
    vendors: joinIfAny(vendors),
    task_classes: joinIfAny(taskClasses),
    cost_from: bucket?.from,
    cost_below: bucket?.below,
    context: context === "all" ? undefined : context,
    redacted: redactedOnly ? "true" : undefined,
  };
}

/**
 * Judges by the query and not by comparison with NO_FILTERS, so a new filter is covered as soon as
 * toActivityQuery handles it.
 */
export const hasActiveFilter = (filters: ActivityFilters): boolean =>
  Object.values(toActivityQuery(filters)).some((value) => value !== undefined);

/** The filters of the activity log, and its export. */
import type { ActivityRow } from "#common/api/usage/activity.ts";
import { downloadText } from "#ui/index.ts";
import { vendorOfModel } from "../../../components/VendorBadge.tsx";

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
export const COST_BUCKETS = [
  { id: "all", label: "Any cost", from: -Infinity, below: Infinity },
  { id: "free", label: "$0 (local)", from: 0, below: 0.0005 },
  { id: "cheap", label: "< $0.01", from: 0, below: 0.01 },
  { id: "med", label: "$0.01–$0.10", from: 0.01, below: 0.1 },
  { id: "high", label: "> $0.10", from: 0.1, below: Infinity },
] as const;

export interface ActivityFilters {
  vendors: readonly string[];
  taskClasses: readonly string[];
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

export const hasActiveFilter = ({
  vendors,
  taskClasses,
  cost,
  context,
  redactedOnly,
}: ActivityFilters): boolean =>
  vendors.length > 0 || taskClasses.length > 0 || cost !== "all" || context !== "all" || redactedOnly;

export function filterActivityRows(rows: readonly ActivityRow[], filters: ActivityFilters): ActivityRow[] {
  const { vendors, taskClasses, context, redactedOnly } = filters;
  const { from, below } = COST_BUCKETS.find(({ id }) => id === filters.cost) ?? COST_BUCKETS[0];
  return rows.filter(
    (row) =>
      (vendors.length === 0 || vendors.includes(vendorOfModel(row.model))) &&
      (taskClasses.length === 0 || taskClasses.includes(row.task_class ?? "")) &&
      (context === "all" || row.context === context) &&
      (!redactedOnly || row.redactionCount > 0) &&
      row.cost >= from &&
      row.cost < below,
  );
}

export function exportActivityJson(rows: readonly ActivityRow[]): void {
  const now = new Date();
  const file = {
    tesk_activity: "0.1.0",
    format: "Tesk-activity/1.0",
    exported_at: now.toISOString(),
    source: "corvane",
    rows,
  };
  downloadText(`corvane-activity-${now.getTime()}.json`, JSON.stringify(file, null, 2), "application/json");
}

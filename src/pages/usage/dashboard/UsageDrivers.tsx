/** The dearest conversations and task classes of a period. */

import { Link } from "react-router";
import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Meter } from "#ui/index.ts";
import { ReportColumns, ReportSection } from "../../../components/report/index.ts";
import { VendorBadge } from "../../../components/VendorBadge.tsx";
import { formatDollars } from "../../../lib/format.ts";

/**
 * Lists a period's most expensive conversations beside its task classes, both cut from lists in
 * the summary. Nothing is sorted here, so those lists must arrive with the dearest first. The
 * vendor filter narrows the conversations only; the task classes stay those of the whole period. A
 * conversation's state decides both its name and whether its link leads to the conversation or to
 * the session.
 */
function nameOf({ state, title, task_class }: AnalyticsSummary["top_expensive"][number]): string {
  if (state === "removed") return "Deleted conversation";
  // An entry with the task class "translation" reads "Not saved: translation"; without one the
  // filter drops the gap and leaves "Not saved".
  if (state === "unsaved") return ["Not saved", task_class].filter(Boolean).join(": ");
  // Empty strings are passed over too, not only missing values.
  return title || task_class || "Untitled";
}

const NO_DATA = <p className="note">No data.</p>;

export function UsageDrivers({ summary, vendor }: { summary: AnalyticsSummary; vendor: string | undefined }) {
  // Filtering comes before the cut, so a chosen vendor can still fill five lines with entries that
  // are not among the first five overall.
  const conversations = summary.top_expensive
    .filter((entry) => !vendor || entry.vendor === vendor)
    .slice(0, 5);
  const taskClasses = summary.by_task_class.slice(0, 8);
  // The longest bar belongs to the dearest class: with costs of 4 and 1 the second fills a
  // quarter. The floor keeps the meter's maximum above zero when there are no classes or all cost
  // nothing.
  const highestCost = Math.max(0.0001, ...summary.by_task_class.map(({ cost }) => cost));
  return (
    <ReportSection
      title="What drove usage"
      note="A lightweight triage view; deeper investigation stays in analytics."
    >
      <ReportColumns>
        <ReportSection
          level={3}
          title={vendor ? `Most expensive — ${vendorLabel(vendor)}` : "Most expensive conversations"}
        >
          {conversations.length === 0 ? (
            NO_DATA
          ) : (
            <ul className="report-list report-list--tight">
              {conversations.map((conversation) => (
                <li key={conversation.id}>
                  {/* What is gone or was never saved still has its costs, call by call. */}
                  <Link
                    className="report-line"
                    to={`/app/${conversation.state === "saved" ? "conversation" : "session"}/${encodeURIComponent(conversation.id)}`}
                  >
                    <VendorBadge model={conversation.model} size="sm" showModel={false} />
                    <span className="report-line__grow">{nameOf(conversation)}</span>
                    <span className="cost">{formatDollars(conversation.cost)}</span>
                  </Link>
                </li>
              ))}
            </ul>
          )}
        </ReportSection>
        <ReportSection level={3} title="Task classes">
          {taskClasses.length === 0 && NO_DATA}
          {taskClasses.map(({ task_class, cost, count }) => (
            <Meter
              key={task_class}
              label={`Cost of ${task_class}`}
              value={cost}
              max={highestCost}
              tone="cost"
              start={task_class}
              end={`${formatDollars(cost)} / ${count}`}
            />
          ))}
        </ReportSection>
      </ReportColumns>
    </ReportSection>
  );
}

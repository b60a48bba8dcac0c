/** The savings of the last 30 days for each project, task or conversation. */
import { useState } from "react";
import type { ContextGrouping, ContextSavingsRow } from "#common/api/usage/costs.ts";
import { SHOWN } from "#common/usage.ts";
import { cx, PaneEmptyState, useLoad } from "#ui/index.ts";
import { PillSelector, ReportPage, ReportState } from "../../components/report/index.ts";
import { formatDollars } from "../../lib/format.ts";
import { loadSavingsByContext } from "./api.ts";
import { shortenId } from "./formats.ts";
import { ShareBar } from "./ShareBar.tsx";

/**
 * The keys double as the values sent to the service, and as const keeps them literal types instead
 * of plain strings.
 */
const BY_CONTEXT_GROUPINGS = [
  { key: "project_id", label: "By Project" },
  { key: "task_id", label: "By Task" },
  { key: "conversation_id", label: "By Conversation" },
] as const;

function ContextList({ rows }: { rows: readonly ContextSavingsRow[] }) {
  if (rows.length === 0) return <PaneEmptyState text="No savings data for this context grouping." />;
  // Bars are relative to the largest row, not to the total: with 8,000 and 2,000 tokens they show
  // 100% and 25%. The 1 keeps the divisor above zero, so rows that saved nothing show 0% rather
  // than NaN.
  const scale = Math.max(1, ...rows.map((row) => row.total_tokens_saved));
  // The note appears once the list is as long as the limit, which includes a list that happens to
  // have exactly that many contexts. A context without a name is shown by its shortened id, in the
  // mono style.
  return (
    <ul className="report-list">
      {rows.length >= SHOWN.contexts && <li className="note">The {SHOWN.contexts} that saved the most.</li>}
      {rows.map(({ context_id, name, total_tokens_saved, total_cost_saved, event_count }) => (
        <li key={context_id}>
          <p className="report-line">
            <span className={cx("report-line__grow", !name && "report-mono")}>
              {name ?? shortenId(context_id)}
            </span>
            <span className="number">
              {formatDollars(total_cost_saved, 4)} saved · {event_count} events
            </span>
          </p>
          <ShareBar label="Tokens saved" percent={Math.round((total_tokens_saved / scale) * 100)}>
            {total_tokens_saved.toLocaleString()} tokens
          </ShareBar>
        </li>
      ))}
    </ul>
  );
}

/**
 * The grouping is kept only in this component, so opening the page again starts with projects.
 */
export default function ByContext() {
  const [grouping, setGrouping] = useState<ContextGrouping>("project_id");
  // The key ties the load to the grouping: picking another pill makes it a different load, and the
  // rows are fetched for the new choice.
  const savings = useLoad(() => loadSavingsByContext(grouping), { key: grouping });
  return (
    <ReportPage
      title="Savings by Context"
      actions={
        <PillSelector
          label="Grouping"
          options={BY_CONTEXT_GROUPINGS}
          value={grouping}
          onChange={setGrouping}
        />
      }
    >
      <ReportState of={savings} failure="Failed to load data">
        {(rows) => <ContextList rows={rows} />}
      </ReportState>
    </ReportPage>
  );
}

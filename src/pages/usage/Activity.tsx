/** The account's single calls to models, with filters and an export. */
import { Download } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { sumBy } from "#common/figures.ts";
import { Button, PaneEmptyState, Segments, SvgIcon, useLoad } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { TimeRangePicker } from "../../components/TimeRangePicker.tsx";
import { formatDollars } from "../../lib/format.ts";
import { resolveTimeRange } from "../../lib/timeRanges.ts";
import { AccessLog } from "./activity/AccessLog.tsx";
import { ActivityTable } from "./activity/ActivityTable.tsx";
import { exportActivityJson, filterActivityRows, NO_FILTERS } from "./activity/activityFilters.ts";
import { FilterBar } from "./activity/FilterBar.tsx";
import { ACTIVITY_LIMIT, loadActivity } from "./api.ts";

const NO_CALLS = (
  <>
    No calls in this time range. You can view aggregated usage stats on the{" "}
    <Link className="link" to="/app/analytics">
      Analytics
    </Link>{" "}
    page.
  </>
);

export default function Activity() {
  const [log, setLog] = useState<"calls" | "access">("calls");
  const [range, setRange] = useState("30d");
  const [filters, setFilters] = useState(NO_FILTERS);
  const [openId, setOpenId] = useState<string>();
  const activity = useLoad(() => loadActivity(resolveTimeRange(range).since ?? undefined), { key: range });
  const loaded = activity.data ?? [];
  const rows = filterActivityRows(loaded, filters);

  function renderList() {
    if (loaded.length === 0) return <PaneEmptyState text={NO_CALLS} />;
    if (rows.length === 0)
      return (
        <PaneEmptyState
          text="No matches for current filters."
          actionLabel="Clear filters"
          onAction={() => setFilters(NO_FILTERS)}
        />
      );
    return (
      <div className="report-section">
        <p className="report-toolbar">
          <span>
            {rows.length} {rows.length === 1 ? "call" : "calls"}
          </span>
          <span>
            Total: <span className="cost">{formatDollars(sumBy(rows, (row) => row.cost))}</span>
            {loaded.length >= ACTIVITY_LIMIT && <span className="note"> (newest {ACTIVITY_LIMIT})</span>}
          </span>
        </p>
        <ActivityTable rows={rows} openId={openId} onOpen={setOpenId} />
      </div>
    );
  }

  const shownLog = (
    <Segments<"calls" | "access">
      legend="Show"
      value={log}
      options={[
        { value: "calls", label: "Model calls" },
        { value: "access", label: "Data access" },
      ]}
      onPick={setLog}
    />
  );
  if (log === "access")
    return (
      <ReportPage>
        <PageHeader title="Audit log" />
        {shownLog}
        <AccessLog />
      </ReportPage>
    );
  return (
    <ReportPage>
      <PageHeader title="Audit log" />
      {shownLog}
      <div className="report-toolbar">
        <TimeRangePicker value={range} onChange={setRange} />
        <Button variant="quiet" small onClick={() => exportActivityJson(rows)}>
          <SvgIcon of={Download} small /> Export as JSON
        </Button>
      </div>
      <FilterBar
        filters={filters}
        contexts={[...new Set(loaded.map((row) => row.context))]}
        onChange={setFilters}
      />
      <ReportState of={activity} loading="Loading activity…">
        {renderList}
      </ReportState>
    </ReportPage>
  );
}

/** The account's single calls to models, with filters and an export. */
import { Download } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { ActivityPage } from "#common/api/usage/activity.ts";
import { pluralize } from "#common/text.ts";
import { AlertLine, Button, LoadMore, PaneEmptyState, Segments, SvgIcon } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { TimeRangePicker } from "../../components/TimeRangePicker.tsx";
import { formatDollars } from "../../lib/format.ts";
import { AccessLog } from "./activity/AccessLog.tsx";
import { ActivityTable } from "./activity/ActivityTable.tsx";
import { NO_FILTERS } from "./activity/activityFilters.ts";
import { FilterBar } from "./activity/FilterBar.tsx";
import { useActivity } from "./activity/useActivity.ts";

/**
 * Stands for a time range without a single call, unlike the text for filters that match nothing.
 * It needs no props or state, so one element made at module level serves every render.
 */
const NO_CALLS = (
  <>
    No calls in this time range. You can view aggregated usage stats on the{" "}
    <Link className="link" to="/app/analytics">
      Analytics
    </Link>{" "}
    page.
  </>
);

/**
 * Range, filters and the open row live here rather than in the call list, so they survive a switch
 * to the access log and back.
 */
export default function Activity() {
  const [log, setLog] = useState<"calls" | "access">("calls");
  const [range, setRange] = useState("30d");
  const [filters, setFilters] = useState(NO_FILTERS);
  // One id, not a set, so at most one row is named as open; undefined means none.
  const [openId, setOpenId] = useState<string>();
  // This must stay above the early return for the access log, because React needs the same hooks
  // in the same order on each render. A change of range or filters reaches the list through these
  // two arguments.
  const { list, more, loadMore, download, exportJson } = useActivity(range, filters);

  // ReportState calls this with the loaded page, so rows can be read here without a check for
  // missing data.
  function renderList({ rows, next, found, choices }: ActivityPage) {
    // No vendors to choose from means the range itself is empty, so clearing filters would not
    // help and this test has to come first. If choices is absent the comparison is false, and the
    // rows decide.
    if (choices?.vendors.length === 0) return <PaneEmptyState text={NO_CALLS} />;
    if (rows.length === 0)
      return (
        <PaneEmptyState
          text="No matches for current filters."
          actionLabel="Clear filters"
          onAction={() => setFilters(NO_FILTERS)}
        />
      );
    // The count stays blank when the page carries no totals. A failure to load more is shown under
    // the table, so the rows already loaded stay in view.
    return (
      <div className="report-section">
        <p className="report-toolbar">
          <span>{found && pluralize(found.calls, "call")}</span>
          <span>
            Total: <span className="cost">{formatDollars(found?.cost_usd)}</span>
          </span>
        </p>
        <ActivityTable rows={rows} openId={openId} onOpen={setOpenId} />
        {more.error && <AlertLine>{more.error}</AlertLine>}
        <LoadMore hasMore={next !== undefined} loading={more.busy} onLoadMore={loadMore} />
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
  // Only the access log is drawn here, without the range picker, filters or export, which belong
  // to the calls.
  if (log === "access")
    return (
      <ReportPage>
        <PageHeader title="Audit log" />
        {shownLog}
        <AccessLog />
      </ReportPage>
    );
  // The filter bar sits outside ReportState, so it does not depend on the list having loaded;
  // until then its choices are undefined.
  return (
    <ReportPage>
      <PageHeader title="Audit log" />
      {shownLog}
      <div className="report-toolbar">
        <TimeRangePicker value={range} onChange={setRange} />
        <Button variant="quiet" small busy={download.busy && "Exporting…"} onClick={exportJson}>
          <SvgIcon of={Download} small /> Export as JSON
        </Button>
      </div>
      <FilterBar filters={filters} choices={list.data?.choices} onChange={setFilters} />
      {download.error && <AlertLine>{download.error}</AlertLine>}
      <ReportState of={list} loading="Loading activity…">
        {renderList}
      </ReportState>
    </ReportPage>
  );
}

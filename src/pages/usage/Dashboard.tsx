/** The account on one page: a way to start, the set-up that is left, and what a period cost. It loads no chart library. */
import { useState } from "react";
import { Link } from "react-router";
import { useLoad } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { TimeRangePicker } from "../../components/TimeRangePicker.tsx";
import { requestFirstRunChecklist } from "../../lib/preferences/firstRun.ts";
import { resolveTimeRange } from "../../lib/timeRanges.ts";
import { loadSummary } from "./api.ts";
import { QuickActions, QuickComposer } from "./dashboard/QuickStart.tsx";
import { SetupChecklist } from "./dashboard/SetupChecklist.tsx";
import { SummaryBody } from "./dashboard/SummaryBody.tsx";
import { UsageTiles } from "./dashboard/UsageTiles.tsx";
import "./dashboard/dashboard.css";

/**
 * Shown when the period has no calls, in place of a summary made up of zeros.
 */
const EmptySummary = () => (
  <ReportSection
    overline="No dashboard data yet"
    title="Start with one useful action"
    note="After conversations or imports appear, this page will summarize spend, routing savings, and privacy protections."
  >
    <QuickActions />
  </ReportSection>
);

export default function Dashboard() {
  const [range, setRange] = useState("30d");
  // The range is the key, so picking another one loads the summary again.
  const loaded = useLoad(
    async () => {
      // Resolved inside the loader, so a range such as the last 30 days is counted from the moment
      // of each load, not from when the page was opened. A range without a start gives null, which
      // becomes undefined to leave the bound out.
      const since = resolveTimeRange(range).since ?? undefined;
      // The start is returned along with the summary, so SummaryBody gets the one its figures were
      // loaded with, even if another range has been picked since.
      return { since, summary: await loadSummary({ since }) };
    },
    { key: range },
  );
  // The actions, composer, checklist and tiles are outside ReportState, so a slow or failed
  // summary does not hide them. The last link records its request in the click handler, which runs
  // before the router moves to the chat page. The call count alone decides between the summary and
  // the empty text.
  return (
    <ReportPage
      overline="Dashboard"
      title="A simple read on Corvane"
      lead="Start work, check setup, and understand spend without digging through the full analytics console."
    >
      <div className="row">
        <TimeRangePicker value={range} onChange={setRange} />
        <Link className="button button--quiet button--s" to="/app/analytics">
          Detailed analytics
        </Link>
        <Link
          className="button button--quiet button--s"
          to="/app/chat"
          onClick={() => requestFirstRunChecklist()}
        >
          Show the getting-started list again
        </Link>
      </div>
      <QuickActions />
      <QuickComposer />
      <SetupChecklist />
      <UsageTiles />
      <ReportState of={loaded} loading="Loading dashboard...">
        {({ summary, since }) =>
          summary.totals.calls > 0 ? <SummaryBody summary={summary} since={since} /> : <EmptySummary />
        }
      </ReportState>
    </ReportPage>
  );
}

/** The business health of the service, for its operators. */
import { RefreshCw } from "lucide-react";
import { Navigate } from "react-router";
import { Button, SvgIcon } from "#ui/index.ts";
import { ReportColumns, ReportPage } from "../../components/report/index.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { Cancellations, Churn, Funnel, KeyMetrics, Plans, Revenue } from "./operator/OperatorSections.tsx";
import { useOperatorReports } from "./operator/useOperatorReports.ts";

/**
 * Counts whole minutes, rounded down: 59 seconds give 0 and read "just now", 150 seconds give "2
 * min ago". The text is worked out on rendering and doesn't advance by itself.
 */
function describeAge(time: number): string {
  const minutes = Math.floor((Date.now() - time) / 60_000);
  return minutes < 1 ? "just now" : `${minutes} min ago`;
}

/**
 * Kept apart from the page below so that `useOperatorReports` runs only once the user is known to
 * be an operator. Every section receives all the reports.
 */
function BusinessHealth() {
  const { reports, refreshing, refreshedAt, refresh } = useOperatorReports();
  return (
    <ReportPage
      title="Operator Dashboard"
      lead="Business health — operator access only. All dates in UTC."
      actions={
        <>
          {refreshedAt !== undefined && <span className="note">Refreshed {describeAge(refreshedAt)}</span>}
          <Button small disabled={refreshing} onClick={refresh}>
            <SvgIcon of={RefreshCw} small /> Refresh
          </Button>
        </>
      }
    >
      <KeyMetrics {...reports} />
      <Revenue {...reports} />
      <ReportColumns>
        <Plans {...reports} />
        <Churn {...reports} />
      </ReportColumns>
      <ReportColumns>
        <Funnel {...reports} />
        <Cancellations {...reports} />
      </ReportColumns>
      <p className="note">All timestamps are UTC. This service sells nothing, so its revenue is zero.</p>
    </ReportPage>
  );
}

export default function OperatorDashboard() {
  const user = authStore((state) => state.user);
  // Without a user there is nothing to decide yet, and a redirect here could send an operator away
  // too early.
  if (!user) return null;
  // Only an explicit `true` opens the dashboard. `replace` keeps this address out of the history,
  // so Back doesn't lead into the redirect again.
  return user.is_operator === true ? <BusinessHealth /> : <Navigate to="/" replace />;
}

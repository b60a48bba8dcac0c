/** A contributor's score and standing, and the way to stop contributing. Everybody else is sent home. */
import { LogOut } from "lucide-react";
import { Navigate, useNavigate } from "react-router";
import { Chart } from "#ui/chart/index.tsx";
import { Button, StatGrid, StatTile, SvgIcon, useAction, useConfirmDialog, useLoad } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { ReportColumns, ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { failureStatus } from "../../lib/api/errors.ts";
import { formatCompactCount } from "../../lib/format.ts";
import { loadContributor, withdrawContribution } from "./api.ts";
import { ContributorUpdates } from "./community/ContributorUpdates.tsx";

/**
 * Used both for visitors who are not contributors and after a withdrawal.
 */
const HOME = "/app/home";
/**
 * The section and the confirmation dialog show the same text, so the two cannot drift apart.
 */
const WARNING = "Withdrawing deletes your corpus contribution. This cannot be undone.";

/**
 * Takes no props: the request needs nothing from the dashboard, and on success the page is left
 * rather than reloaded.
 */
function Withdrawal() {
  const navigate = useNavigate();
  const [confirm, question] = useConfirmDialog();
  const withdrawal = useAction();
  async function withdraw() {
    if (!(await confirm({ title: "Stop contributing?", message: WARNING, confirmLabel: "Withdraw" }))) return;
    // Leaves only when the request succeeded. Replacing the history entry keeps the Back button
    // from returning to a dashboard that no longer applies.
    if (await withdrawal.run(withdrawContribution)) void navigate(HOME, { replace: true });
  }
  // The question element has to be rendered for the dialog to appear; without it the confirmation
  // could not be answered and the withdrawal would never start.
  return (
    <ReportSection
      title="Stop contributing"
      note={WARNING}
      actions={
        <Button
          variant="danger"
          aria-label="Stop contributing and withdraw corpus data"
          busy={withdrawal.busy && "Removing..."}
          onClick={withdraw}
        >
          <SvgIcon of={LogOut} small /> Withdraw
        </Button>
      }
    >
      {question}
    </ReportSection>
  );
}

function WeeklyActivity({ weekly }: { weekly: readonly number[] }) {
  // An empty history gets a sentence, since a chart without rows would show nothing.
  if (weekly.length === 0) return <p className="note">No data yet</p>;
  // Each number is wrapped in an object because the series looks its values up by key. The x
  // labels are positions, not dates: three values are labelled 1, 2 and 3.
  return (
    <Chart
      label="Weekly activity"
      type="area"
      sparkline
      height={56}
      rows={weekly.map((activity) => ({ activity }))}
      x={(_, index) => String(index + 1)}
      series={[{ key: "activity", label: "activity", color: "accent" }]}
    />
  );
}

export default function Contributor() {
  const dashboard = useLoad(loadContributor);
  // A 404 is taken to mean that the account is not a contributor. The test stands before the
  // report, so such a visitor is redirected instead of seeing the failure text; other errors go on
  // to ReportState. Replacing the entry avoids a loop in which Back leads here and is sent home
  // again.
  if (failureStatus(dashboard.error) === 404) return <Navigate to={HOME} replace />;
  // The header is inside ReportState because its title needs the contributor number, and so the
  // withdrawal is offered only after a successful load. A null percentile means there is no
  // standing to show and gives a dash, while 12 gives "Top 12%". The updates are left out when
  // there is no latest one.
  return (
    <ReportPage>
      <ReportState of={dashboard} loading="Loading contributor dashboard..." failure="Dashboard unavailable">
        {({
          contribution_score: score,
          cohort_percentile_weekly: percentile,
          corpus_growth: corpus,
          ...rest
        }) => (
          <>
            <PageHeader title={`Contributor #${rest.contributor_number}`} />
            <ReportColumns>
              <ReportSection title="Contribution score">
                <StatTile
                  label="Total score"
                  value={formatCompactCount(score.total)}
                  note="Routing decisions improved + messages contributing to crowd wisdom"
                />
                <WeeklyActivity weekly={score.weekly} />
                <p className="note">Weekly activity (last 8 periods)</p>
              </ReportSection>
              <ReportSection title="Cohort position">
                <StatTile
                  label="Weekly activity percentile"
                  value={percentile === null ? "—" : `Top ${percentile}%`}
                  note="No leaderboard — activity is anonymized"
                />
              </ReportSection>
            </ReportColumns>
            <ReportSection title="Public corpus growth">
              <StatGrid>
                <StatTile label="Contributors" value={formatCompactCount(corpus.total_contributors)} />
                <StatTile label="Events processed" value={formatCompactCount(corpus.total_events)} />
                <StatTile
                  label="Redaction patterns"
                  value={formatCompactCount(corpus.total_redaction_patterns)}
                />
              </StatGrid>
            </ReportSection>
            {rest.latest_loom_url && (
              <ContributorUpdates
                latest={rest.latest_loom_url}
                archive={rest.loom_archive}
                host={rest.video_host}
              />
            )}
            <Withdrawal />
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}

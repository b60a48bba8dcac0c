/** What the administrator's team has spent this month. */

import type { TeamSpendReport } from "#common/api/people/teams.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { type Column, DataTable, ErrorBanner, Skeleton, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { Section } from "./parts/Section.tsx";
import { loadTeamSpend } from "./teams/api.ts";

/**
 * Null means that there is no figure and gives a dash. Zero is a real amount and is formatted with
 * two decimals like the rest.
 */
const formatMoney = (amount: number | null) => (amount === null ? "—" : formatFixedUsd(amount, 2));

/**
 * The row type is taken from the report's own list, so a field renamed there fails the type check
 * here.
 */
const COLUMNS: Column<TeamSpendReport["top_users"][number]>[] = [
  { key: "user", header: "User", cell: (user) => <code>{user.user_id_hash}</code> },
  {
    key: "cost",
    header: "Cost",
    numeric: true,
    className: "cost",
    cell: (user) => formatMoney(user.cost_usd),
  },
  { key: "messages", header: "Messages", numeric: true, cell: (user) => user.messages },
];

/**
 * The tiles stand even when no user has spent anything, and only the table gives way to a note.
 * The rows are keyed by the hash, the one thing the table shows of a user, so it has to be unique
 * within the report.
 */
function Report({ report }: { report: TeamSpendReport }) {
  return (
    <>
      <StatGrid>
        <StatTile
          label="Total spend"
          tone="cost"
          value={formatMoney(report.total_cost_usd)}
          note="on its projects, rooms and keys"
        />
        <StatTile label="Average per seat" value={formatMoney(report.avg_per_seat_usd)} />
        <StatTile label="Seats" value={report.seat_count} />
        <StatTile
          label="Waste estimate"
          value={formatMoney(report.waste_estimate_usd)}
          note="failed, retried or rated down"
        />
      </StatGrid>
      {report.top_users.length === 0 ? (
        <p className="note">No usage data for this month yet.</p>
      ) : (
        <Section title="Top users by spend" note="User IDs are anonymized">
          <DataTable
            label="Spend by user"
            columns={COLUMNS}
            rows={report.top_users}
            rowKey={(user) => user.user_id_hash}
          />
        </Section>
      )}
    </>
  );
}

/**
 * The month is worked out here and not taken from the report, so both must follow the same clock.
 * At 01:00 on 1 July in a place two hours ahead of UTC it is still 30 June there, and the title
 * says June, as the figures do. The wording follows the browser's language.
 */
export default function TeamAnalytics() {
  const { data: report, error, loading } = useLoad(loadTeamSpend);
  // The service counts months in UTC.
  const month = new Date().toLocaleDateString(undefined, {
    month: "long",
    year: "numeric",
    timeZone: "UTC",
  });
  // Two cases are told apart here: no report yet, and a report whose `team_name` is null because
  // the user administers no team. The second gets the sentence in the intro, the first gets
  // nothing there. As a constant, this check also lets TypeScript accept `report` as defined where
  // `Report` is drawn.
  const hasTeam = report !== undefined && report.team_name !== null;
  // An error with an empty message still shows a text, as `||` skips the empty string where `??`
  // would keep it.
  return (
    <div className="page flow">
      <PageIntro title="Team Analytics">
        {report &&
          (hasTeam
            ? `${report.team_name} — ${month}`
            : "No team found. You must be a team admin to view this page.")}
      </PageIntro>
      {loading && <Skeleton lines={4} />}
      {error && <ErrorBanner role="alert">{error.message || "Failed to load"}</ErrorBanner>}
      {hasTeam && <Report report={report} />}
    </div>
  );
}

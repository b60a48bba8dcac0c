/** What has been accepted and what it cost, and the same as a file. */
import type { DeliveryRow, WorkQuality, WorkReport } from "#common/api/work/tasks.ts";
import { Button, type Column, DataTable, downloadBlob, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { fetchReportFile } from "../../api.ts";
import { formatDollars, Section } from "../../parts.tsx";
import { useShortened } from "../../useShortened.tsx";
import { ASSIGNEE_GROUPS, labelOf, workErrorMessage } from "../workItems.ts";

/**
 * Reports what came of the project's tasks: accepted work per kind of assignee, quality figures,
 * cost per task and a download of the report. All figures arrive in `report`; the code here only
 * words and rounds them, and fetches the file on demand. Costs that were not reported are counted
 * beside the known sum, so that sum is not mistaken for the full price.
 */
const NO_DATA = "not enough data yet";
/**
 * Null means that there is no figure, which differs from a share of 0: that is written as 0%. A
 * share of 0.666 becomes 67%.
 */
const formatShare = (share: number | null) => (share === null ? NO_DATA : `${Math.round(share * 100)}%`);

/**
 * Parts that do not apply become false and are filtered out before joining. A row with 3 of 5
 * accepted and no runs or costs reads only "3 of 5 accepted" after its label. The last part is
 * tested against null, so a cost of 0 per task is still written.
 */
const describeDelivery = (row: DeliveryRow) =>
  [
    `${labelOf(ASSIGNEE_GROUPS, row.kind) ?? row.kind}: ${row.accepted} of ${row.items} accepted`,
    row.attempts > 0 && `${row.attempts} runs, ${formatDollars(row.known_cost_usd)} reported`,
    row.unknown_cost_attempts > 0 && `cost not reported for ${row.unknown_cost_attempts}`,
    row.cost_per_accepted_outcome_usd !== null &&
      `${formatDollars(row.cost_per_accepted_outcome_usd)} per accepted task`,
  ]
    .filter(Boolean)
    .join(", ");

const COLUMNS: readonly Column<WorkQuality["breakdown"][number]>[] = [
  { key: "task", header: "Task", cell: (row) => <bdi>{row.title}</bdi> },
  { key: "runs", header: "Runs", numeric: true, cell: (row) => row.attempts },
  { key: "failed", header: "Failed", numeric: true, cell: (row) => row.failed_attempts },
  {
    key: "cost",
    header: "Reported cost",
    numeric: true,
    className: "cost",
    // With two unreported runs, the known sum is followed by "+ 2 not reported".
    cell: ({ known_cost_usd, unknown_cost_attempts: unknown }) =>
      formatDollars(known_cost_usd) + (unknown > 0 ? ` + ${unknown} not reported` : ""),
  },
];

function Quality({ quality }: { quality: WorkQuality }) {
  const { accepted_with_runs: run, average_cycle_days: days, breakdown } = quality;
  // Only the table is shortened; the averages above it come ready-made from the report.
  const { shown, more } = useShortened(breakdown);
  return (
    <>
      <ul>
        <li>
          Accepted on the first run: {formatShare(quality.first_pass_acceptance)}
          {run > 0 && ` (of ${run} accepted tasks that were run)`}
        </li>
        <li>Runs that were retries: {formatShare(quality.retry_rate)}</li>
        <li>
          Average time from creation to accepted:{" "}
          {days === null ? NO_DATA : `${days} days (${quality.cycle_time_samples} tasks)`}
        </li>
      </ul>
      {breakdown.length > 0 && (
        <DataTable
          label="Runs and reported cost per task"
          columns={COLUMNS}
          rows={shown}
          rowKey={(row) => row.item_id}
        />
      )}
      {more}
    </>
  );
}

export function Results({ projectId, report }: { projectId: string; report: WorkReport }) {
  const downloading = useAction(workErrorMessage);
  // The file is fetched in full before `downloadBlob` is called, so a failed request starts no
  // download and its message appears under the button.
  const download = () =>
    downloading.run(async () => downloadBlob("work-report.csv", await fetchReportFile(projectId)));
  // Used in both closing sentences. While the cost is incomplete, this sum is worded as a lower
  // bound.
  const known = formatDollars(report.cost.known_cost_usd);
  return (
    <Section title="Results and cost">
      <ul>
        {report.delivery.map((row) => (
          <li key={row.kind}>{describeDelivery(row)}</li>
        ))}
      </ul>
      {report.quality && <Quality quality={report.quality} />}
      <Button onClick={download}>Download as a spreadsheet file</Button>
      <ActionError text={downloading.error} />
      <p className="note">
        {report.cost.complete
          ? `Total reported cost ${known}.`
          : `Reported so far ${known}. Some runs have not reported a cost yet, so the real total is higher.`}
      </p>
    </Section>
  );
}

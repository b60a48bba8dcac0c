/** Evaluations: how often each model's answers were preferred, for each task class. */
import { useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { LeaderboardEntry } from "#common/api/usage/community.ts";
import { sumBy } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { LEADERBOARD_MIN_SAMPLES } from "#common/usage.ts";
import { type Column, DataTable, PaneEmptyState, Tabs, useLoad } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { loadLeaderboard } from "./api.ts";
import { keepMeasured, leaderboardVendor } from "./community/leaderboard.ts";
import { ShareBar } from "./ShareBar.tsx";

/**
 * The service's entry has no rank; Leaderboard adds it from the row's position, which is why the
 * row type is widened here.
 */
const COLUMNS: Column<LeaderboardEntry & { rank: number }>[] = [
  { key: "rank", header: "#", cell: (entry) => entry.rank },
  { key: "model", header: "Model", cell: (entry) => entry.model },
  { key: "vendor", header: "Vendor", cell: (entry) => leaderboardVendor(entry.model) },
  {
    key: "rate",
    header: "Win rate",
    // The rate arrives as a fraction: 0.634 becomes 63, for the bar and for the text alike. Both
    // round in the same way, so they cannot disagree.
    cell: ({ model, win_rate }) => (
      <ShareBar label={`Win rate of ${model}`} percent={Math.round(win_rate * 100)}>
        {Math.round(win_rate * 100)}%
      </ShareBar>
    ),
  },
  { key: "samples", header: "Samples", numeric: true, cell: (entry) => entry.sample_count.toLocaleString() },
];

/**
 * The prop type is taken from keepMeasured, so a change to what that function returns is checked
 * here too.
 */
function Leaderboard({ classes }: { classes: ReturnType<typeof keepMeasured> }) {
  const [chosenKey, setChosenKey] = useState<string>();
  // Nothing is chosen at first, so the first class is shown. The same fallback applies when a
  // reload no longer contains the chosen key. Only an empty list leaves this undefined.
  const chosen = classes.find(({ key }) => key === chosenKey) ?? classes[0];
  if (!chosen)
    return (
      <PaneEmptyState
        text={`No benchmark data available yet. Data appears after sufficient usage is collected (min ${LEADERBOARD_MIN_SAMPLES} samples per task class).`}
      />
    );
  // Entries are not sorted here. Rank is the index plus one, so the table relies on the order in
  // which the entries arrive, and the rank doubles as the row key.
  const { key, label, entries } = chosen;
  const samples = sumBy(entries, (entry) => entry.sample_count).toLocaleString();
  return (
    <>
      <Tabs
        className="tabs usage-tabs"
        label="Task classes"
        value={key}
        options={classes.map((option) => ({ value: option.key, label: option.label }))}
        onPick={setChosenKey}
      />
      <ReportSection
        title={label}
        actions={<span className="note">{`${pluralize(entries.length, "model")} · ${samples} samples`}</span>}
      >
        <DataTable
          label={label}
          columns={COLUMNS}
          rows={entries.map((entry, index) => ({ ...entry, rank: index + 1 }))}
          rowKey={(entry) => entry.rank}
        />
      </ReportSection>
    </>
  );
}

export default function Benchmarks() {
  // A ref rather than state, because the controller is needed only for cancelling and a new one
  // should not cause a render.
  const request = useRef<AbortController>(undefined);
  // The empty dependency list makes this cleanup run on unmount. It reads the ref at that moment,
  // so it aborts the latest request, not the one that existed when the effect was set up.
  useEffect(() => () => request.current?.abort(), []);
  // Each load makes a new controller, since a signal that was once aborted stays aborted and would
  // end the next request at once.
  const board = useLoad(async () => {
    request.current = new AbortController();
    return keepMeasured(await loadLeaderboard(request.current.signal));
  });
  // The failure text is built on every render, also when there is no error, hence the optional
  // access to its message. The methodology stands outside ReportState and is shown whatever
  // happens to the load.
  return (
    <ReportPage>
      <PageHeader title="Evaluations" />
      <ReportState
        of={board}
        loading="Loading benchmark data…"
        failure={`Failed to load benchmark data: ${board.error?.message}`}
      >
        {(classes) => <Leaderboard classes={classes} />}
      </ReportState>
      <ReportSection title="Methodology">
        <ul className="stack lead">
          <li>
            Win rate = fraction of interactions where this model's response was preferred, measured via
            implicit signals (copy, regenerate) and explicit ratings. Only task classes with at least{" "}
            {LEADERBOARD_MIN_SAMPLES} samples are shown.
          </li>
          <li>We don't sell models. We measured what users actually preferred.</li>
          <li>
            <Link className="link" to="/app/help/page-benchmarks">
              Full methodology →
            </Link>
          </li>
        </ul>
      </ReportSection>
    </ReportPage>
  );
}

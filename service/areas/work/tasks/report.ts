/** Works out what a project has accepted and what that cost, from its tasks and their attempts. */
import type { AttemptFigures, WorkReport } from "#common/api/work/tasks.ts";
import { writeCsvRow } from "#common/csv.ts";
import { groupBy, roundTo, roundUsd, sumBy } from "#common/figures.ts";
import { DAY_MS } from "#common/periods.ts";
import { ASSIGNMENT_KINDS, isCalendarDay } from "#common/work.ts";
import { mapYielding } from "#node/yielder.ts";
import type { Attempt } from "./attempts.ts";
import type { Item } from "./items.ts";

/**
 * The status alone decides: a task counts as accepted even if it has no `accepted_at`.
 */
const isAccepted = ({ business_status }: Item) => business_status === "done";
/**
 * Gives null rather than 0 when there is nothing to divide by, so that "no figure" can be told
 * from a true zero: 1 of 4 gives 0.25, 0 of 4 gives 0, and 0 of 0 gives null.
 */
const divide = (part: number, whole: number, decimals: number) =>
  whole > 0 ? roundTo(part / whole, decimals) : null;

/**
 * Groups the attempts once, so that each later sum looks up its own tasks instead of going through
 * all attempts again. An attempt whose task is not among the given items counts nowhere.
 */
function indexAttempts(attempts: readonly Attempt[]) {
  const byItem = groupBy(attempts, ({ item_id }) => item_id);
  return function sumAttempts(items: readonly Item[]): AttemptFigures {
    // An attempt without a reported cost adds 0 to the known cost and 1 to the unknown ones, so
    // the two figures have to be read together. Costs of 0.2, null and 0.3 give 0.5 known and 1
    // unknown.
    const own = items.flatMap(({ id }) => byItem.get(id) ?? []);
    return {
      attempts: own.length,
      failed_attempts: own.filter(({ execution_status }) => execution_status === "failed").length,
      known_cost_usd: roundUsd(sumBy(own, ({ cost_usd }) => cost_usd ?? 0)),
      unknown_cost_attempts: own.filter(({ cost_usd }) => cost_usd === null).length,
    };
  };
}

/**
 * Every figure comes from the same summing function, applied to all tasks, to those of one kind of
 * assignment, or to a single one.
 */
export function buildReport(
  items: readonly Item[],
  attempts: readonly Attempt[],
): Omit<WorkReport, "truncated"> {
  const sumAttempts = indexAttempts(attempts);
  const total = sumAttempts(items);
  const accepted = items.filter(isAccepted);
  // Tasks without an attempt are left out, so the length of this list is also the number of first
  // attempts, on which the retry rate below relies.
  const breakdown = items
    .map((item) => ({ item_id: item.id, title: item.title, ...sumAttempts([item]) }))
    .filter((row) => row.attempts > 0);
  // Accepted tasks that no agent has run would distort the share of first passes, so they are not
  // part of it.
  const acceptedRuns = accepted.map((item) => sumAttempts([item])).filter((row) => row.attempts > 0);
  // One attempt is not enough: if it failed and the task was accepted all the same, that was no
  // first pass.
  const firstPasses = acceptedRuns.filter((row) => row.attempts === 1 && row.failed_attempts === 0);
  // Without a time of acceptance the difference is zero, and the task still counts as a sample.
  const cycleMs = sumBy(
    accepted,
    (item) => Date.parse(item.accepted_at ?? item.created_at) - Date.parse(item.created_at),
  );

  // The retry rate is the share of attempts beyond each task's first: tasks with 3 and 1 attempts
  // give (4 - 2) / 4 = 0.5.
  return {
    accepted_outcomes: accepted.length,
    awaiting_review: items.filter(({ business_status }) => business_status === "review").length,
    delivery: ASSIGNMENT_KINDS.flatMap((kind) => {
      const own = items.filter(({ assignment }) => assignment.kind === kind);
      if (own.length === 0) return [];
      const [figures, done] = [sumAttempts(own), own.filter(isAccepted).length];
      // A single attempt of unknown cost would make the price per outcome too low, so there is
      // none then. There is none without attempts either, instead of a price of 0.
      const isCostKnown = figures.attempts > 0 && figures.unknown_cost_attempts === 0;
      return {
        kind,
        items: own.length,
        accepted: done,
        ...figures,
        cost_per_accepted_outcome_usd: isCostKnown ? divide(figures.known_cost_usd, done, 6) : null,
      };
    }),
    quality: {
      first_pass_acceptance: divide(firstPasses.length, acceptedRuns.length, 4),
      accepted_with_runs: acceptedRuns.length,
      retry_rate: divide(total.attempts - breakdown.length, total.attempts, 4),
      average_cycle_days: divide(cycleMs / DAY_MS, accepted.length, 1),
      cycle_time_samples: accepted.length,
      breakdown,
    },
    cost: { complete: total.unknown_cost_attempts === 0, known_cost_usd: total.known_cost_usd },
  };
}

/**
 * The order has to match the cells that `writeReportCsv` puts into each row: twelve columns, of
 * which the last four are about runs.
 */
const CSV_HEAD = [
  ...["Task", "Status", "Priority", "Assigned to", "Labels", "Due", "Created", "Accepted"],
  ...["Runs", "Failed runs", "Reported cost (USD)", "Runs without a reported cost"],
];

/** An agent's id says nothing to a reader. */
const nameAssigned = ({ assignment: { kind, ref } }: Item): string => (kind === "human" && ref) || kind;

/** Spreadsheets know a day as such, and the midnight that stands for it as text. */
const writeDue = ({ due_at }: Item) =>
  due_at && isCalendarDay(Date.parse(due_at)) ? due_at.slice(0, 10) : due_at;

/** One row for each task. The byte order mark makes spreadsheets read it as UTF-8. */
export async function writeReportCsv(items: readonly Item[], attempts: readonly Attempt[]): Promise<string> {
  const sumAttempts = indexAttempts(attempts);
  const lines = await mapYielding(items, (item) => {
    // The task alone is summed, so one without attempts gets zeros in its last columns.
    const { attempts: runs, failed_attempts, known_cost_usd, unknown_cost_attempts } = sumAttempts([item]);
    return writeCsvRow([
      ...[item.title, item.business_status, item.priority, nameAssigned(item), item.labels.join(", ")],
      ...[writeDue(item), item.created_at, item.accepted_at],
      ...[runs, failed_attempts, known_cost_usd, unknown_cost_attempts],
    ]);
  });
  // The rows are joined with nothing between them, so each has to bring its own line end. Without
  // tasks the file still has its head.
  return `\uFEFF${writeCsvRow(CSV_HEAD)}${lines.join("")}`;
}

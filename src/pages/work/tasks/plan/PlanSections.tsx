/** What is next and who has how much: the summary, the order, the timeline and the load of the plan. */
import { useLayoutEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { CapacityRow, WorkPlan, WorkReport } from "#common/api/work/tasks.ts";
import { MAX_PLANNED_ITEMS } from "#common/work.ts";
import { type Column, cx, DataTable, useWidth } from "#ui/index.ts";
import { Section } from "../../parts.tsx";
import { useShortened } from "../../useShortened.tsx";
import { WritersOnly } from "../../WritersOnly.tsx";
import { ASSIGNEE_GROUPS, labelOf, workPath } from "../workItems.ts";
import { formatDueDate, timelineLayout } from "./timeline.ts";
import "./plan.css";

/**
 * Draws four sections of the plan page from a plan that has already been loaded: key figures, the
 * order of tasks, a timeline and the load per assignee. The components only read their props and
 * save nothing. The order and the timeline both start from `plan.timeline`, but the timeline first
 * passes it through `timelineLayout`, which drops tasks without a due date. Both lists are cut by
 * `useShortened`, whose `more` element is placed below them. This height sets the distance between
 * rows as well as the height of the whole drawing: three rows take 72 pixels, at 0, 24 and 48.
 */
const ROW_PX = 24;

export function Summary({ plan: { summary, truncated }, report }: { plan: WorkPlan; report: WorkReport }) {
  // The first four figures come from the plan and the last two from the report. Labels double as
  // React keys, so they must stay distinct. Either source can be truncated by itself, and one of
  // them is enough to show the note.
  const figures = [
    [summary.open, "open"],
    [summary.blocked, "waiting on other tasks"],
    [summary.overdue, "overdue"],
    [summary.unscheduled, "without a due date"],
    [report.accepted_outcomes, "accepted"],
    [report.awaiting_review, "waiting for your review"],
  ] as const;
  return (
    <Section title="Summary">
      <ul className="work-figures">
        {figures.map(([count, label]) => (
          <li key={label} className="note">
            <span className="title">{count}</span> {label}
          </li>
        ))}
      </ul>
      {(truncated || report.truncated) && (
        <p className="note">This project is large; only the first {MAX_PLANNED_ITEMS} tasks are included.</p>
      )}
    </Section>
  );
}

export function SuggestedOrder({ projectId, plan }: { projectId: string; plan: WorkPlan }) {
  // A set, as each row shown asks whether its task is on the chain. The rows keep the order of
  // `plan.timeline`; nothing is sorted here.
  const longestChain = new Set(plan.critical_path);
  const { shown, more } = useShortened(plan.timeline);
  return (
    <Section title="Suggested order">
      {plan.timeline.length === 0 && (
        <p className="note">
          Nothing open.<WritersOnly> Add tasks or start from a template below.</WritersOnly>
        </p>
      )}
      <ol className="work-order">
        {shown.map(({ id, title, due_at, blocked, overdue }) => (
          <li key={id}>
            <Link to={workPath(projectId, id)}>{title}</Link>{" "}
            <span className="note">
              {[
                formatDueDate(due_at),
                blocked && "waiting on another task",
                overdue && "overdue",
                longestChain.has(id) && "on the longest chain",
              ]
                .filter(Boolean)
                .join(" · ")}
            </span>
          </li>
        ))}
      </ol>
      {more}
    </Section>
  );
}

type Bar = ReturnType<typeof timelineLayout>["bars"][number];

/** A title stands in its bar, or else on the side of it where there is more room. */
function TimelineRow({ bar: { entry, left, width, overdue }, top }: { bar: Bar; top: number }) {
  // The title is measured through this ref, and the bar through the one from `useWidth`.
  const label = useRef<HTMLSpanElement>(null);
  const { ref, width: barPx } = useWidth<HTMLDivElement>();
  const [isOutside, setOutside] = useState(false);
  // A width of 0 counts as not measured yet and leaves the title inside. The comparison runs in a
  // layout effect, so a title that has to move does so before the browser paints.
  useLayoutEffect(() => setOutside(barPx > 0 && (label.current?.scrollWidth ?? 0) > barPx), [barPx]);
  // The minimum bar width can push a bar past the end of the axis: at left 100 and width 1.5 this
  // would be -1.5, hence the floor of 0.
  const right = Math.max(0, 100 - left - width);
  // With left 10 and width 20, 70 percent is free on the right, so the title starts at 30%. With
  // left 70 and width 10, only 20 is free there, so the title is anchored by its right edge at
  // 30%, where the bar begins, and may take up to 70%.
  const place =
    right >= left
      ? { left: `${left + width}%`, maxWidth: `${right}%` }
      : { right: `${100 - left}%`, maxWidth: `${left}%` };
  return (
    <div title={`${entry.title}: due ${formatDueDate(entry.due_at)}`}>
      <div
        ref={ref}
        className={cx("work-timeline__bar", overdue && "work-timeline__bar--overdue")}
        style={{ top, left: `${left}%`, width: `${width}%` }}
      />
      <span
        ref={label}
        className={cx("work-timeline__title", isOutside && "work-timeline__title--outside")}
        style={{ top, ...(isOutside ? place : { left: `${left}%` }) }}
      >
        <bdi>{entry.title}</bdi>
      </span>
    </div>
  );
}

/** React sets `style` from script, which the desktop window's content policy allows. */
export function Timeline({ plan }: { plan: WorkPlan }) {
  const { bars, undated, todayAt } = timelineLayout(plan.timeline);
  // This hook has to stay above the early return, since React needs the same hooks in each render.
  const { shown, more } = useShortened(bars);
  // Also true when tasks have start dates but no due dates. `todayAt` is absent from a layout
  // without any dates, and this return keeps such a layout from being drawn.
  if (bars.length === 0)
    return (
      <Section title="Timeline">
        <p className="note">
          Give tasks due dates to see them on a timeline. The suggested order above lists every task.
        </p>
      </Section>
    );
  return (
    <Section title="Timeline">
      <div
        className="work-timeline"
        role="img"
        aria-label={`Timeline of ${shown.length} tasks with due dates. The same tasks are listed in order above.`}
        style={{ height: shown.length * ROW_PX }}
      >
        <div className="work-timeline__today" title="Today" style={{ left: `${todayAt}%` }} />
        {shown.map((bar, row) => (
          <TimelineRow key={bar.entry.id} bar={bar} top={row * ROW_PX} />
        ))}
      </div>
      {more}
      {undated.length > 0 && (
        <p className="note">
          {undated.length === 1
            ? "1 task has no due date and is not drawn."
            : `${undated.length} tasks have no due date and are not drawn.`}
        </p>
      )}
    </Section>
  );
}

const CAPACITY_COLUMNS: readonly Column<CapacityRow>[] = [
  {
    key: "assignee",
    header: "Assigned to",
    // A kind that has no label is shown by its raw name. The reference follows in brackets only if
    // there is one, and the mark for too much work comes last.
    cell: ({ kind, ref, over_capacity }) =>
      `${labelOf(ASSIGNEE_GROUPS, kind) ?? kind}${ref ? ` (${ref})` : ""}${over_capacity ? " · too much" : ""}`,
  },
  { key: "open", header: "Open", numeric: true, cell: (row) => row.open_items },
  { key: "due", header: "Due in 14 days", numeric: true, cell: (row) => row.due_in_window },
  { key: "overdue", header: "Overdue", numeric: true, cell: (row) => row.overdue },
];

/**
 * Rows are keyed by position, so a row has no identity of its own when the plan changes.
 */
export function Capacity({ plan }: { plan: WorkPlan }) {
  return (
    <Section title="Who has how much">
      <DataTable
        label="Open tasks per assignee"
        columns={CAPACITY_COLUMNS}
        rows={plan.capacity}
        rowKey={(_, index) => index}
      />
    </Section>
  );
}

/** The calls of the activity log. One of them can be opened to its prompt, trace, attribution and summary. */
import { ChevronDown, ChevronRight, Shield } from "lucide-react";
import type { ReactNode } from "react";
import type { ActivityRow } from "#common/api/usage/activity.ts";
import { pluralize } from "#common/text.ts";
import { type Column, DataTable, DescriptionList, IconButton, SvgIcon } from "#ui/index.ts";
import { VendorBadge } from "../../../components/VendorBadge.tsx";
import { formatDollars, formatRelativeTime } from "../../../lib/format.ts";
import { formatSpent } from "../formats.ts";
import "./activity.css";

/**
 * Puts a heading over one part of an opened call. Whether the part is there at all is decided by
 * the caller.
 */
const Detail = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="stack">
    <h2 className="note">{title}</h2>
    {children}
  </div>
);

/**
 * The prompt and the trace are left out when they are missing or empty, while attribution and
 * summary are drawn for each opened call. The trace goes into a `pre` element because its line
 * breaks and spacing matter.
 */
function ActivityRowDetails({
  row: { task_class, context, prompt_preview, trace_text, attribution, summary },
}: {
  row: ActivityRow;
}) {
  return (
    <div className="activity-details">
      {prompt_preview && (
        <Detail title="Prompt preview">
          <p className="report-excerpt">{prompt_preview}</p>
        </Detail>
      )}
      {trace_text && (
        <Detail title="Trace">
          <pre className="report-excerpt">{trace_text}</pre>
        </Detail>
      )}
      <Detail title="Attribution">
        <ul className="row">
          {attribution.map(({ model, role }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: one model may take the same role twice
            <li key={index}>
              <VendorBadge model={model} size="sm" showModel={false} /> {role}
            </li>
          ))}
        </ul>
      </Detail>
      <Detail title="Summary">
        <DescriptionList
          pairs={[
            ["Task", task_class ?? "—"],
            ["Context", context],
            ["Model calls", summary.model_calls],
            ["Escalations", summary.escalations],
            ["Cost", formatDollars(summary.total_cost_usd), "cost"],
            ["Time", `${summary.total_ms}ms`],
          ]}
        />
      </Detail>
    </div>
  );
}

export interface ActivityTableProps {
  rows: readonly ActivityRow[];
  /**
   * The one open row, or undefined when all are closed. The parent owns this value.
   */
  openId: string | undefined;
  /**
   * Gets the id of the row to open, or undefined to close the open one.
   */
  onOpen(id: string | undefined): void;
}

/**
 * Keeps no state: which row is open comes in as `openId` and changes go out through `onOpen`, so a
 * click shows only after the parent has passed the new id back. The columns are built inside the
 * function because the button in the last one needs both of these props.
 */
export function ActivityTable({ rows, openId, onOpen }: ActivityTableProps) {
  const columns: Column<ActivityRow>[] = [
    { key: "time", header: "Time", cell: (row) => formatRelativeTime(row.at) },
    {
      key: "model",
      header: "Model",
      // A call that was not finished keeps its badge and gets a note below it, so that its row can
      // be told from one with a whole answer.
      cell: ({ model, is_unfinished }) => (
        <>
          <VendorBadge model={model} size="sm" />
          {is_unfinished && <div className="note">No whole answer</div>}
        </>
      ),
    },
    { key: "task", header: "Task", cell: (row) => row.task_class ?? "—" },
    {
      key: "context",
      header: "Context",
      cell: ({ context, program }) => (
        <>
          {context}
          {program && <div className="note">by {program}</div>}
        </>
      ),
    },
    {
      key: "cost",
      header: "Cost",
      numeric: true,
      className: "cost",
      // The flag goes along with the cost because the number alone can't say whether the price
      // behind it was known.
      cell: (row) => formatSpent(row.cost, row.is_price_unknown),
    },
    {
      key: "latency",
      header: "Latency",
      numeric: true,
      // The test is for a truthy number, so a latency of 0 shows a dash just as a missing one
      // does, while 850 shows "850ms".
      cell: (row) => (row.latency_ms ? `${row.latency_ms}ms` : "—"),
    },
    {
      key: "details",
      header: "Details",
      headerHidden: true,
      // The shield appears only when something was redacted. The visible part is the bare count,
      // so the words stand in the title and in a hidden-by-class span as well: 1 reads "1 detail
      // hidden" and 3 reads "3 details hidden". The button is a toggle: in the open row it sends
      // undefined, and in another row it sends that row's id, which takes the place of the open
      // one.
      cell: ({ id, redactionCount }) => (
        <span className="activity-end">
          {redactionCount > 0 && (
            <span className="report-tone--warning" title={`${pluralize(redactionCount, "detail")} hidden`}>
              <SvgIcon of={Shield} small /> {redactionCount}
              <span className="unseen"> {redactionCount === 1 ? "detail" : "details"} hidden</span>
            </span>
          )}
          <IconButton
            label={id === openId ? "Collapse call details" : "Expand call details"}
            icon={id === openId ? ChevronDown : ChevronRight}
            aria-expanded={id === openId}
            onClick={() => onOpen(id === openId ? undefined : id)}
          />
        </span>
      ),
    },
  ];
  // `renderDetails` gives false for each row but the open one, so the details of closed rows are
  // not even created.
  return (
    <DataTable
      label="Calls"
      className="activity-table"
      columns={columns}
      rows={rows}
      rowKey={(row) => row.id}
      renderDetails={(row) => row.id === openId && <ActivityRowDetails row={row} />}
    />
  );
}

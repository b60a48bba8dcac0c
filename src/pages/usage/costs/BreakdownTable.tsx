/** Spending by one dimension, sortable by every figure. */

import type { Breakdown, BreakdownRow, Dimension, SpendFigures } from "#common/api/usage/costs.ts";
import { vendorLabel } from "#common/vendors.ts";
import { type Column, DataTable } from "#ui/index.ts";
import { Term } from "../../../components/Term.tsx";
import { formatCompactCount, formatDollars } from "../../../lib/format.ts";

import { CONTEXT_SAVINGS, formatSpent } from "../formats.ts";

/**
 * Turns one spending breakdown into a sortable table with a total row. A fixed list of dimensions
 * gives the first column its heading, and a fixed list of figures gives the numeric columns. Each
 * figure's key picks the value shown, the value sorted by and the total in the footer, so the
 * three cannot drift apart. Rows and totals arrive ready-made in the props; nothing is loaded or
 * added up here.
 */
export const BREAKDOWN_DIMENSIONS: readonly { key: Dimension; label: string; term?: string }[] = [
  { key: "vendor", label: "Vendor", term: "vendor" },
  { key: "model", label: "Model" },
  { key: "persona", label: "Persona", term: "persona" },
  { key: "task_class", label: "Task class", term: "routing" },
  { key: "workspace_member", label: "Member" },
];

export const dimensionLabel = (dimension: Dimension): string =>
  BREAKDOWN_DIMENSIONS.find(({ key }) => key === dimension)?.label ?? dimension;

const FIGURES: readonly {
  key: keyof SpendFigures;
  header: string;
  format(value: number, figures: SpendFigures): string;
  className?: string;
}[] = [
  { key: "tokens", header: "Tokens", format: (value) => formatCompactCount(value) },
  {
    key: "tokens_saved",
    header: "Tokens saved",
    format: (value) => formatCompactCount(value),
    className: "saved",
  },
  {
    key: "cost_usd",
    header: "Cost USD",
    // Needs the whole set of figures and not just the value: 2 unpriced calls pass true to the
    // formatter, 0 pass false.
    format: (value, { unpriced_calls }) => formatSpent(value, unpriced_calls > 0),
    className: "cost",
  },
  {
    key: "cost_saved_usd",
    header: CONTEXT_SAVINGS,
    format: (value) => formatDollars(value),
    className: "saved",
  },
  { key: "calls", header: "Calls", format: (value) => formatCompactCount(value) },
];

export function BreakdownTable({ breakdown, dimension }: { breakdown: Breakdown; dimension: Dimension }) {
  const { label, term = "" } = BREAKDOWN_DIMENSIONS.find(({ key }) => key === dimension) ?? {};
  const columns: Column<BreakdownRow>[] = [
    {
      key: "dimension",
      header: <Term k={term}>{label}</Term>,
      // Vendor keys get their display name. An empty label falls through to the raw value, and an
      // empty value to a dash.
      cell: (row) => (dimension === "vendor" && vendorLabel(row.dimension)) || row.dimension || "—",
      footer: "Total",
    },
    ...FIGURES.map(({ format, ...column }) => ({
      ...column,
      numeric: true,
      cell: (row: BreakdownRow) => format(row[column.key], row),
      // Sorting uses the raw number, because the formatted text would not sort by size.
      sortValue: (row: BreakdownRow) => row[column.key],
      footer: format(breakdown.totals[column.key], breakdown.totals),
    })),
  ];
  return (
    <DataTable
      label="Breakdown"
      columns={columns}
      rows={breakdown.rows}
      rowKey={(_, index) => index}
      defaultSort={{ key: "cost_usd", direction: "descending" }}
      empty="No data for this period"
    />
  );
}

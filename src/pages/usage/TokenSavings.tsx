/** What reusing context saved in the last 30 days, by vendor and kind of reuse. */

import type { TokenSavingsRow } from "#common/api/usage/costs.ts";
import { sumBy } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { type Column, DataTable, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { formatDollars } from "../../lib/format.ts";
import { loadTokenSavings } from "./api.ts";

const REUSE_KIND_LABELS = new Map([
  ["memory_injection", "Memory injection"],
  ["history_compression", "History compression"],
  ["context_dedup", "Context deduplication"],
]);

const COLUMNS: Column<TokenSavingsRow>[] = [
  { key: "vendor", header: "Vendor", cell: ({ vendor = "" }) => vendorLabel(vendor) },
  { key: "kind", header: "Kind", cell: ({ reuse_kind }) => REUSE_KIND_LABELS.get(reuse_kind) ?? reuse_kind },
  {
    key: "tokens",
    header: "Tokens saved",
    numeric: true,
    cell: (row) => row.total_tokens_saved.toLocaleString(),
  },
  {
    key: "cost",
    header: "Cost saved",
    numeric: true,
    className: "saved",
    cell: (row) => formatDollars(row.total_cost_saved, 6),
  },
  { key: "events", header: "Events", numeric: true, cell: (row) => row.event_count },
];

export default function TokenSavings() {
  const savings = useLoad(loadTokenSavings);
  return (
    <ReportPage title="Corvane Savings">
      <ReportState of={savings}>
        {(rows) => (
          <>
            <StatGrid>
              <StatTile
                label="Tokens saved (30d)"
                value={sumBy(rows, (row) => row.total_tokens_saved).toLocaleString()}
              />
              <StatTile
                label="Cost saved (30d)"
                value={formatDollars(sumBy(rows, (row) => row.total_cost_saved))}
                tone="good"
              />
              <StatTile label="Saving events" value={sumBy(rows, (row) => row.event_count)} />
            </StatGrid>
            <DataTable
              label="Savings"
              columns={COLUMNS}
              rows={rows}
              rowKey={(_, index) => index}
              empty="No saving events yet."
            />
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}

/** What reusing context saved in the last 30 days, by vendor and kind of reuse. */

import type { TokenSavingsRow } from "#common/api/usage/costs.ts";
import { sumBy } from "#common/figures.ts";
import type { ReuseKind } from "#common/usage.ts";
import { vendorLabel } from "#common/vendors.ts";
import { type Column, DataTable, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { formatDollars } from "../../lib/format.ts";
import { loadTokenSavings } from "./api.ts";
import { CONTEXT_SAVINGS } from "./formats.ts";

/**
 * The Record type makes the compiler ask for a label whenever a ReuseKind is added. The Kind
 * column still falls back to the raw value, which covers a kind that the service sends before this
 * page knows it.
 */
const REUSE_KIND_LABELS: Record<ReuseKind, string> = {
  history_compression: "History compression",
  context_dedup: "Context deduplication",
  vendor_cache: "Vendor's cache",
};
/**
 * Divides the rows between the two token tiles. Tokens from the vendor's cache were still sent, at
 * a lower price, so they must not be counted among those that were left out or sent once.
 */
const isFromCache = ({ reuse_kind }: TokenSavingsRow) => reuse_kind === "vendor_cache";

const COLUMNS: Column<TokenSavingsRow>[] = [
  { key: "vendor", header: "Vendor", cell: ({ vendor = "" }) => vendorLabel(vendor) },
  { key: "kind", header: "Kind", cell: ({ reuse_kind }) => REUSE_KIND_LABELS[reuse_kind] ?? reuse_kind },
  {
    key: "tokens",
    header: "Tokens",
    numeric: true,
    cell: (row) => row.total_tokens_saved.toLocaleString(),
  },
  {
    key: "cost",
    header: CONTEXT_SAVINGS,
    numeric: true,
    className: "saved",
    cell: (row) => formatDollars(row.total_cost_saved),
  },
  { key: "events", header: "Events", numeric: true, cell: (row) => row.event_count },
];

/**
 * Adds first and formats last: rows of 1200 and 300 tokens give "1,500" in an English locale. The
 * result is text for display and can't be added to further.
 */
const sumTokens = (rows: readonly TokenSavingsRow[]) =>
  sumBy(rows, (row) => row.total_tokens_saved).toLocaleString();

/**
 * The same rows feed the tiles and the table. Only the token figures are split by kind; the money
 * saved and the number of events are summed over all rows, the vendor's cache included. With 1000
 * tokens of `context_dedup` and 4000 of `vendor_cache`, the tiles show 1,000 and 4,000, and no
 * tile shows 5,000.
 */
export default function TokenSavings() {
  const savings = useLoad(loadTokenSavings);
  return (
    <ReportPage title="Savings">
      <ReportState of={savings}>
        {(rows) => (
          <>
            <StatGrid>
              <StatTile
                label="Tokens saved (30d)"
                value={sumTokens(rows.filter((row) => !isFromCache(row)))}
                note="left out or sent once"
              />
              <StatTile
                label="Tokens from the vendor's cache (30d)"
                value={sumTokens(rows.filter(isFromCache))}
                note="sent, at a lower price"
              />
              <StatTile
                label={`${CONTEXT_SAVINGS} (30d)`}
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

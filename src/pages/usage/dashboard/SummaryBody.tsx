/** The figures of the dashboard's time range. The vendor filter lives here, so another range starts without one. */

import { useState } from "react";
import { Link } from "react-router";
import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import { INJECTION_CHECK } from "#common/usage.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Notice, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportColumns, ReportSection } from "../../../components/report/index.ts";
import { formatCompactCount, formatDollars } from "../../../lib/format.ts";
import { loadPrivacyStats } from "../api.ts";
import { ROUTING_SAVINGS } from "../formats.ts";
import { PRIVACY_COUNTERS } from "../privacyCounters.ts";
import { CostTrendChart } from "./CostTrendChart.tsx";
import { UsageDrivers } from "./UsageDrivers.tsx";
import { LinkedTile } from "./UsageTiles.tsx";
import { VendorDonut } from "./VendorDonut.tsx";

/**
 * Lays out one period's summary: tiles, daily cost beside the vendor mix, the main drivers,
 * privacy counters and a hint about savings. The chosen vendor is state of the outer component;
 * the donut sets it, and the daily costs and the drivers are narrowed by it. Tiles, the printed
 * total and the savings hint keep to the whole period. Only the privacy counters are loaded here,
 * and the rest comes from the summary in the props.
 */
type Totals = Pick<AnalyticsSummary, "totals">;

/**
 * In percent, like saved_percent. From this value on, the savings hint praises instead of
 * suggesting more vendors.
 */
const GOOD_SAVING_PERCENT = 20;

function PeriodTiles({
  totals: { sessions, tokens, cost_usd, saved_usd, saved_percent, redactions },
}: Totals) {
  // Without a positive saving the tile shows what naive routing would have cost, which is the cost
  // plus the saving. A cost of 5 with a saving of -1 gives 4.
  const comparison =
    saved_percent > 0
      ? `${Math.round(saved_percent)}% less than naive routing`
      : `Naive: ${formatDollars(cost_usd + saved_usd, 2)}`;
  return (
    <ReportSection
      title="This period"
      note="The first-pass numbers most people need before opening detailed analytics."
    >
      <StatGrid>
        <LinkedTile
          label="Conversations"
          value={sessions.toLocaleString()}
          note={`${formatCompactCount(tokens)} tokens`}
          to="/app/reports"
        />
        <LinkedTile
          label="Spend"
          value={formatDollars(cost_usd)}
          tone="cost"
          note="actual routed cost"
          to="/app/billing/spend"
        />
        <LinkedTile
          label={ROUTING_SAVINGS}
          value={formatDollars(saved_usd, 2)}
          tone="good"
          note={comparison}
          to="/app/analytics?panel=savings"
        />
        <LinkedTile
          label="Details hidden"
          value={redactions.toLocaleString()}
          tone={redactions > 0 ? "warning" : undefined}
          note="secrets and personal info"
          to="/app/analytics?panel=privacy"
        />
      </StatGrid>
    </ReportSection>
  );
}

function PrivacySummary({ since }: { since: string | undefined }) {
  // An undefined start is sent as "all". The start is also the load's key, so the key changes with
  // the period. Until the counters arrive, each tile shows a dash.
  const stats = useLoad(() => loadPrivacyStats({ since: since ?? "all" }), { key: since }).data;
  return (
    <ReportSection
      title="Privacy"
      note="A compact protection summary; detailed investigations live on the analytics page."
    >
      <ReportSection
        level={3}
        title="Protection summary"
        actions={
          <Link className="link" to="/app/analytics?panel=privacy">
            View details
          </Link>
        }
      >
        <StatGrid>
          {PRIVACY_COUNTERS.map(({ key, label }) => (
            <StatTile
              key={key}
              label={label}
              value={stats?.[key].toLocaleString() ?? "-"}
              note={key === "injection_quarantines" ? INJECTION_CHECK : undefined}
            />
          ))}
        </StatGrid>
      </ReportSection>
    </ReportSection>
  );
}

function SavingsNudge({ totals: { cost_usd, saved_usd, saved_percent } }: Totals) {
  // Below a tenth of a cent there is too little spend for a percentage to say much, so no hint
  // appears.
  if (cost_usd < 0.001) return null;
  // The unrounded value decides, and only the text is rounded: 20 is good, 19.4 is not and reads
  // as 19%.
  const isGood = saved_percent >= GOOD_SAVING_PERCENT;
  const percent = Math.round(saved_percent);
  return (
    <Notice
      kind={isGood ? "success" : "info"}
      title="Savings optimizer"
      action={
        <Link className="button button--s" to={isGood ? "/app/analytics?panel=savings" : "/app/vendors"}>
          {isGood ? "View routing breakdown" : "Add more vendors"}
        </Link>
      }
    >
      {isGood
        ? `Corvane's smart routing saved ${formatDollars(saved_usd, 2)} (${percent}%) vs. naive single-vendor pricing this period.`
        : `Smart routing is active but only saving ${percent}%. Add multiple vendor API keys to unlock better routing and deeper savings.`}
    </Notice>
  );
}

/**
 * Both must describe the same period: the start is used only for the privacy request, while the
 * other figures come from the summary.
 */
export interface SummaryBodyProps {
  summary: AnalyticsSummary;
  /** Where the summary's period starts; undefined for all time. */
  since: string | undefined;
}

export function SummaryBody({ summary, since }: SummaryBodyProps) {
  // Undefined means no filter. The donut calls the setter with a vendor to filter, or with
  // undefined to clear.
  const [vendor, setVendor] = useState<string>();
  const { totals } = summary;
  // With a filter, a day on which that vendor cost nothing stays in the chart as 0, so the time
  // axis keeps its days. The lookup goes through a Map because a plain object would also answer to
  // inherited names such as "constructor".
  const points = summary.daily_cost.map(({ day, cost, vendors }) => ({
    day,
    cost: vendor ? (new Map(Object.entries(vendors)).get(vendor) ?? 0) : cost,
  }));
  return (
    <>
      <PeriodTiles totals={totals} />
      <ReportSection
        title="Spend"
        note={
          vendor
            ? `Filtered to ${vendorLabel(vendor)} — click vendor to clear`
            : "See whether cost is changing, then which vendors are driving it."
        }
      >
        <ReportColumns>
          <ReportSection
            level={3}
            title="Daily cost"
            actions={<span className="note number">Total {formatDollars(totals.cost_usd)}</span>}
          >
            <CostTrendChart points={points} />
          </ReportSection>
          <ReportSection level={3} title="Vendor mix">
            <VendorDonut vendors={summary.by_vendor} active={vendor} onChange={setVendor} />
          </ReportSection>
        </ReportColumns>
      </ReportSection>
      <UsageDrivers summary={summary} vendor={vendor} />
      <PrivacySummary since={since} />
      <SavingsNudge totals={totals} />
    </>
  );
}

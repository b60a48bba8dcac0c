/** Cost or tokens over time, as one area or stacked by the breakdown's first values. */
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { AlertLine, PaneEmptyState } from "#ui/index.ts";
import { formatCompactCount, formatUtcDay } from "../../../lib/format.ts";
import { DOLLAR_CHART } from "../formats.ts";
import type { SpendData } from "./useSpendData.ts";

/** The kit has as many series colours. */
const MAX_SERIES = 7;

export function SpendChart({
  data: { choice, breakdown, timeseries },
  stacked,
}: {
  data: SpendData;
  stacked: boolean;
}) {
  if (!timeseries) return <AlertLine>The chart could not be loaded.</AlertLine>;
  if (timeseries.buckets.length === 0) return <PaneEmptyState text="No activity in this period" />;
  const isCost = choice.metric === "cost_usd";
  const names = [...new Set(breakdown.rows.map(({ dimension }) => dimension).filter(Boolean))].slice(
    0,
    MAX_SERIES,
  );
  const labelOf = (name: string) => (choice.dimension === "vendor" ? vendorLabel(name) : name);
  const whole = { key: choice.metric, label: isCost ? "Cost" : "Tokens", color: isCost ? "cost" : "accent" };
  return (
    <Chart
      label="Cost over time"
      type="area"
      rows={timeseries.buckets}
      x={({ date }) => formatUtcDay(date)}
      series={stacked ? names.map((name) => ({ key: name, label: labelOf(name) })) : [whole]}
      stacked={stacked}
      {...(isCost ? DOLLAR_CHART : { formatValue: formatCompactCount })}
    />
  );
}

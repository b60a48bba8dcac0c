/** Cost or tokens over time, as one area or stacked by what the breakdown shows. */
import type { SpendBucket } from "#common/api/usage/costs.ts";
import { sumBy } from "#common/figures.ts";
import { quarterOf } from "#common/periods.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import type { Series } from "#ui/chart/types.ts";
import { AlertLine, PaneEmptyState } from "#ui/index.ts";
import { isQuarter } from "../../../components/report/index.ts";
import { formatCompactCount, formatUtcDay } from "../../../lib/format.ts";
import { DOLLAR_CHART, lookOfVendor } from "../formats.ts";
import type { SpendData } from "./useSpendData.ts";

/** More layers than these can't be told apart. What is left makes one of its own. */
const MAX_NAMED = 7;
/** Under no name that a dimension's value could have. */
const REST = "\u0000rest";

const amountOf = (bucket: SpendBucket, name: string) => Number(bucket[name]) || 0;

/** The dearest values by name, and the rest as "Other", so that the stack is as high as the whole. */
function stackUp({ choice, breakdown }: SpendData, buckets: readonly SpendBucket[]) {
  const names = [...new Set(breakdown.rows.map(({ dimension }) => dimension).filter(Boolean))];
  const named = names.slice(0, names.length > MAX_NAMED ? MAX_NAMED - 1 : MAX_NAMED);
  const rows = buckets.map((bucket) => ({
    ...bucket,
    [REST]: Math.max(0, amountOf(bucket, choice.metric) - sumBy(named, (name) => amountOf(bucket, name))),
  }));
  const isVendor = choice.dimension === "vendor";
  const series: Series[] = named.map((name) => ({
    key: name,
    label: isVendor ? vendorLabel(name) : name,
    ...(isVendor && { look: lookOfVendor(name) }),
  }));
  if (names.length > named.length) series.push({ key: REST, label: "Other", color: "var(--ink-3)" });
  return { rows, series };
}

export function SpendChart({ data, stacked }: { data: SpendData; stacked: boolean }) {
  const { choice, timeseries } = data;
  if (!timeseries) return <AlertLine>The chart could not be loaded.</AlertLine>;
  if (timeseries.buckets.length === 0) return <PaneEmptyState text="No activity in this period" />;
  const isCost = choice.metric === "cost_usd";
  const whole = { key: choice.metric, label: isCost ? "Cost" : "Tokens", color: isCost ? "cost" : "accent" };
  const { rows, series } = stacked
    ? stackUp(data, timeseries.buckets)
    : { rows: timeseries.buckets, series: [whole] };
  return (
    <Chart
      label="Cost over time"
      type="area"
      rows={rows}
      x={({ date }) => formatUtcDay(date)}
      series={series}
      stacked={stacked}
      openEnd={!isQuarter(choice.range) || choice.range === quarterOf(Date.now())}
      {...(isCost ? DOLLAR_CHART : { formatValue: formatCompactCount })}
    />
  );
}

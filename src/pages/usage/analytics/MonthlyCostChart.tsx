/** Cost month by month. */
import type { MonthCost } from "#common/api/usage/analytics.ts";
import { Chart } from "#ui/chart/index.tsx";
import { ReportSection } from "../../../components/report/index.ts";
import { DOLLAR_CHART } from "../formats.ts";

export interface MonthlyCostChartProps {
  title: string;
  type: "line" | "bar";
  height: number;
  months: readonly MonthCost[];
}

/**
 * The rest spread carries type and height to the chart without naming them. DOLLAR_CHART is spread
 * last, so its settings win over a prop of the same name given before it, including one from the
 * caller.
 */
export function MonthlyCostChart({ title, months, ...shape }: MonthlyCostChartProps) {
  return (
    <ReportSection title={title}>
      <Chart
        label={title}
        rows={months}
        x={(month) => month.month_key}
        series={[{ key: "cost_usd", label: "Cost", color: "cost" }]}
        openEnd
        {...shape}
        {...DOLLAR_CHART}
      />
    </ReportSection>
  );
}

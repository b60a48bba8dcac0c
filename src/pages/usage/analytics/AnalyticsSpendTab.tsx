/** Spend per month. */
import { useLoad } from "#ui/index.ts";
import { ReportState } from "../../../components/report/index.ts";
import { loadMonthlySpend } from "../api.ts";
import { MonthlyCostChart } from "./MonthlyCostChart.tsx";
import { ANALYTICS_FAILURE, NoData } from "./panelParts.tsx";

/**
 * Loads the monthly spend and draws it as bars, or shows NoData when the load returns an empty
 * list, so that MonthlyCostChart gets at least one month here.
 */
export function AnalyticsSpendTab() {
  const spend = useLoad(loadMonthlySpend);
  return (
    <ReportState of={spend} failure={ANALYTICS_FAILURE}>
      {(months) =>
        months.length > 0 ? (
          <MonthlyCostChart title="Monthly cost" type="bar" height={220} months={months} />
        ) : (
          <NoData />
        )
      }
    </ReportState>
  );
}

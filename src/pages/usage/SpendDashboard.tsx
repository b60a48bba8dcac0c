/** Costs: what the account or one of its workspaces spent and saved, over time and by dimension. */
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { Button, Chip, Select, Skeleton, SvgIcon, useLoad } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import {
  PillSelector,
  QuarterSelect,
  ReportPage,
  ReportSection,
  ReportState,
} from "../../components/report/index.ts";
import { Term } from "../../components/Term.tsx";
import { loadWorkspaces, type SpendChoice } from "./api.ts";
import { BREAKDOWN_DIMENSIONS, BreakdownTable, dimensionLabel } from "./costs/BreakdownTable.tsx";
import { ExportMenu } from "./costs/ExportMenu.tsx";
import { SpendChart } from "./costs/SpendChart.tsx";
import { ForecastCard, QuotaBar, readTokensUsed, SpendTiles } from "./costs/SpendFigures.tsx";
import { useSpendData } from "./costs/useSpendData.ts";

/**
 * The keys end up in `choice.range`. `as const` keeps them as literal types instead of `string`,
 * which lets the selector's value fit the fields of SpendChoice; the same holds for the two lists
 * below.
 */
const SPEND_RANGES = [{ key: "cycle", label: "Cycle" }, "7d", "30d", "90d"] as const;
const SPEND_METRICS = [
  { key: "cost_usd", label: "Cost (USD)" },
  { key: "tokens", label: "Tokens" },
] as const;
const SPEND_GRANULARITIES = [
  { key: "day", label: "Day" },
  { key: "week", label: "Week" },
] as const;
/**
 * This constant is never changed in place, since each pick spreads the choice into a new object. A
 * `workspaceId` of null means the account itself, which the select offers as "Personal".
 */
const FIRST_CHOICE: SpendChoice = {
  dimension: "vendor",
  range: "30d",
  metric: "cost_usd",
  granularity: "day",
  workspaceId: null,
};

/**
 * One `choice` object drives the page: the selectors write it, useSpendData loads for it, and the
 * loaded data goes to the tiles, quota, chart and table. The breakdown takes its dimension from
 * `data.choice` and not from `choice`, so that the table's rows and its dimension belong to the
 * same answer even if another dimension has just been picked.
 */
export default function SpendDashboard() {
  const [choice, setChoice] = useState(FIRST_CHOICE);
  // Kept apart from `choice` because stacking only changes how the chart draws the data it has.
  // Toggling it gives useSpendData and ExportMenu nothing new.
  const [stacked, setStacked] = useState(false);
  const spend = useSpendData(choice);
  // While there is no data the list is empty and the workspace select is left out, so the costs
  // don't have to wait for the workspaces.
  const workspaces = useLoad(loadWorkspaces).data ?? [];
  // Makes the `value` and `onChange` props of a selector for one field, and the type parameter
  // ties the two together, so that `bind("metric")` accepts metrics only. The period uses it for
  // both the pills and the quarter select: they write the same `range`, and a pick in one replaces
  // a pick in the other.
  const bind = <Name extends keyof SpendChoice>(name: Name) => ({
    value: choice[name],
    // The other fields are carried over. Picking "week" right after opening the page changes the
    // granularity from "day" and leaves "vendor", "30d" and "cost_usd" as they were.
    onChange: (value: SpendChoice[Name]) => setChoice({ ...choice, [name]: value }),
  });

  // The toolbar stands outside ReportState, so the workspace can be changed and the figures asked
  // for again whatever state the load is in. The forecast card is drawn only if the data holds a
  // forecast.
  return (
    <ReportPage>
      <PageHeader title="Costs" />
      <div className="report-toolbar">
        <div className="row">
          {workspaces.length > 0 && (
            <>
              <label className="note" htmlFor="costs-workspace">
                Workspace:
              </label>
              <Select
                id="costs-workspace"
                quiet
                value={choice.workspaceId ?? ""}
                options={[["", "Personal"], ...workspaces.map(({ id, name }) => [id, name] as const)]}
                onPick={(id) => setChoice({ ...choice, workspaceId: id || null })}
              />
            </>
          )}
        </div>
        <div className="row">
          <Button variant="quiet" small disabled={spend.loading} onClick={spend.reload}>
            <SvgIcon of={RefreshCw} small /> Refresh
          </Button>
          <ExportMenu choice={choice} />
        </div>
      </div>

      <ReportState of={spend} loading={<Skeleton lines={8} />}>
        {(data) => (
          <>
            <SpendTiles data={data} />
            <ReportSection
              title={
                <>
                  <Term k="token">Token</Term> quota
                </>
              }
              note="The figures above and the quota count this month. The period is for what follows."
              actions={
                <>
                  <PillSelector label="Period" options={SPEND_RANGES} {...bind("range")} />
                  <QuarterSelect value={choice.range} onPick={bind("range").onChange} />
                </>
              }
            >
              <QuotaBar used={readTokensUsed(data)} quota={data.finopsState?.tokens_quota} />
            </ReportSection>
            <ReportSection
              title="Cost over time"
              actions={
                <>
                  <Chip checked={stacked} onClick={() => setStacked(!stacked)}>
                    Stack by {dimensionLabel(choice.dimension).toLowerCase()}
                  </Chip>
                  <PillSelector label="Metric" options={SPEND_METRICS} {...bind("metric")} />
                  <PillSelector label="Granularity" options={SPEND_GRANULARITIES} {...bind("granularity")} />
                </>
              }
            >
              <SpendChart data={data} stacked={stacked} />
            </ReportSection>
            <ReportSection
              title="Breakdown"
              actions={
                <PillSelector label="Dimension" options={BREAKDOWN_DIMENSIONS} {...bind("dimension")} />
              }
            >
              <BreakdownTable breakdown={data.breakdown} dimension={data.choice.dimension} />
            </ReportSection>
            {data.forecast && <ForecastCard forecast={data.forecast} />}
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}

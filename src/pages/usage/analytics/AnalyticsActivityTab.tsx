/** The stored conversations by the tool that they came from, and the monthly spend. */
import type { ToolActivitySummary } from "#common/api/usage/activity.ts";
import { toolLabel } from "#common/toolNames.ts";
import { Chart, DonutChart } from "#ui/chart/index.tsx";
import { resolveColor } from "#ui/chart/paint.tsx";
import { StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportColumns, ReportSection, ReportState } from "../../../components/report/index.ts";
import { loadToolActivity } from "../api.ts";
import { MonthlyCostChart } from "./MonthlyCostChart.tsx";
import { ANALYTICS_FAILURE, NoData } from "./panelParts.tsx";

/**
 * Turns one loaded activity record into three tiles, two charts and, when there are months, a
 * spend chart. AnalyticsActivityTab starts the load and passes its result through ReportState,
 * whose child function hands the record to ToolActivity. There by_tool becomes a single list of
 * tool, count and colour, and both the donut and the bars read from it, so they agree in order as
 * well as colour. The colour comes from a tool's position in by_tool, so the same tool may be
 * painted differently once another tool appears before it.
 */
function ToolActivity({
  activity: { total_conversations: total, by_tool, monthly },
}: {
  activity: ToolActivitySummary;
}) {
  // A tool keeps its colour across both charts.
  const tools = Object.entries(by_tool).map(([tool, count], index) => ({
    tool,
    count,
    color: resolveColor(undefined, index),
  }));
  // The share is rounded for each slice on its own, so labels need not add up to 100: three tools
  // with 1 of 3 conversations each read 33%, 33% and 33%. The slice's size still uses the exact
  // count. With by_tool empty nothing is divided, and both sections show NoData.
  const slices = tools.map(({ tool, count, color }) => ({
    label: `${toolLabel(tool)} ${Math.round((count / total) * 100)}%`,
    value: count,
    color,
  }));
  return (
    <>
      <StatGrid>
        <StatTile label="Total conversations" value={total} />
        <StatTile label="Tools used" value={tools.length} />
        <StatTile label="Months tracked" value={monthly.length} />
      </StatGrid>
      <ReportColumns>
        <ReportSection title="Conversations by tool">
          {tools.length > 0 ? (
            <DonutChart label="Conversations by tool" valueLabel="Conversations" slices={slices} />
          ) : (
            <NoData />
          )}
        </ReportSection>
        <ReportSection title="Conversations per tool">
          {tools.length > 0 ? (
            <Chart
              label="Conversations per tool"
              type="bar"
              named
              rows={tools}
              x={(row) => toolLabel(row.tool)}
              series={[{ key: "count", label: "Conversations" }]}
              barColor={(row) => row.color}
            />
          ) : (
            <NoData />
          )}
        </ReportSection>
      </ReportColumns>
      {monthly.length > 0 && (
        <MonthlyCostChart title="Monthly spend trend" type="line" height={200} months={monthly} />
      )}
    </>
  );
}

export function AnalyticsActivityTab() {
  // The loader is passed uncalled, so that useLoad decides when it runs.
  const loaded = useLoad(loadToolActivity);
  return (
    <ReportState of={loaded} failure={ANALYTICS_FAILURE}>
      {(activity) => <ToolActivity activity={activity} />}
    </ReportState>
  );
}

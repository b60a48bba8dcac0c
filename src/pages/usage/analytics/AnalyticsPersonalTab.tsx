/** Spend, quality and speed of one period, with the most used models and tasks. */
import { useState } from "react";
import type { PersonalAnalytics } from "#common/api/usage/analytics.ts";
import type { DayWindow } from "#common/api/usage/periods.ts";
import { formatDecimal } from "#common/figures.ts";
import { Badge, type Column, DataTable, PaneEmptyState, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { PillSelector, ReportColumns, ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { loadPersonalAnalytics } from "../api.ts";
import { Milliseconds } from "./Milliseconds.tsx";
import { ANALYTICS_FAILURE } from "./panelParts.tsx";

/**
 * Shows one person's figures for a chosen period. AnalyticsPersonalTab keeps the period, loads the
 * figures for it and passes both to PersonalFigures, which draws the tiles and the optional
 * sections. A record marked incognito never gets that far: the tab replaces itself with a message.
 * The period travels along with the figures because the spend tile names it, as in "Total spend
 * (30d)".
 */
const MODEL_COLUMNS: Column<PersonalAnalytics["top_models"][number]>[] = [
  { key: "model", header: "Model", cell: (row) => row.model },
  { key: "calls", header: "Calls", numeric: true, cell: (row) => row.calls },
  {
    key: "cost",
    header: "Cost",
    numeric: true,
    className: "cost",
    cell: (row) => formatDollars(row.cost_usd),
  },
];

function PersonalFigures({ figures, period }: { figures: PersonalAnalytics; period: DayWindow }) {
  // savings_calculator may be absent, and its section is then left out. The monthly price of 20 in
  // that section's labels is written here, while the saved amounts come ready in the record, so
  // the two have to be kept in step.
  const { cost, quality, speed, savings_calculator: savings, top_models, top_tasks } = figures;
  // A zero rating or response time means no figure here, and shows as a dash. Milliseconds makes a
  // dash of undefined alone, which is why a speed of 0 is first turned into undefined. The closing
  // message depends on cost.by_vendor, not on the models or tasks, and it stands below the tiles,
  // which are drawn in any case.
  return (
    <>
      <StatGrid>
        <StatTile label={`Total spend (${period})`} value={formatDollars(cost.total_usd)} tone="cost" />
        <StatTile
          label="Average quality rating"
          value={quality.avg_rating ? `${formatDecimal(quality.avg_rating)}/5` : "—"}
        />
        <StatTile label="Median response time" value={<Milliseconds value={speed.p50_ms || undefined} />} />
        <StatTile
          label="95th percentile response time"
          value={<Milliseconds value={speed.p95_ms || undefined} />}
        />
      </StatGrid>
      {savings && (
        <ReportSection title="Savings vs flat-rate subscriptions">
          <ReportColumns>
            <StatTile
              label={`vs ChatGPT Plus (${formatDollars(20, 0)} per month)`}
              value={`${formatDollars(savings.vs_chatgpt_plus, 2)} saved`}
              tone="good"
            />
            <StatTile
              label={`vs Claude Pro (${formatDollars(20, 0)} per month)`}
              value={`${formatDollars(savings.vs_claude_pro, 2)} saved`}
              tone="good"
            />
          </ReportColumns>
        </ReportSection>
      )}
      {top_models.length > 0 && (
        <ReportSection title="Top Models">
          <DataTable
            label="Top Models"
            columns={MODEL_COLUMNS}
            rows={top_models}
            rowKey={(row) => row.model}
          />
        </ReportSection>
      )}
      {top_tasks.length > 0 && (
        <ReportSection title="Top Task Types">
          <p className="row">
            {top_tasks.map(({ task_class, calls }) => (
              <Badge key={task_class}>{`${task_class} (${calls})`}</Badge>
            ))}
          </p>
        </ReportSection>
      )}
      {cost.by_vendor.length === 0 && <PaneEmptyState text="No usage data for this period yet." />}
    </>
  );
}

export function AnalyticsPersonalTab() {
  const [period, setPeriod] = useState<DayWindow>("30d");
  // The loader reads period from this render, and key carries the same value, so that useLoad can
  // tell one period's figures from another's. A key that left out the period would hide the change
  // from it.
  const personal = useLoad(() => loadPersonalAnalytics(period), { key: period });
  // This return also leaves out the period selector, so an incognito record shows the message
  // alone. While there is no data yet, the optional chaining gives undefined and the normal layout
  // is drawn.
  if (personal.data?.incognito)
    return <PaneEmptyState text="Incognito sessions are not tracked — nothing to show here." />;
  // The repeated incognito test inside ReportState lets PersonalFigures rely on a record that has
  // figures.
  return (
    <>
      <PillSelector label="Period" options={["7d", "30d", "90d"]} value={period} onChange={setPeriod} />
      <ReportState of={personal} failure={ANALYTICS_FAILURE}>
        {(figures) => !figures.incognito && <PersonalFigures figures={figures} period={period} />}
      </ReportState>
    </>
  );
}

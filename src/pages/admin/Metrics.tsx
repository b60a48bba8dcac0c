/** Nine indicators over all accounts, with the alerts of those that have crossed a threshold. */
import { useState } from "react";
import type { Kpi, KpiSnapshot } from "#common/api/admin/metrics.ts";
import { Notice, Skeleton, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { PillSelector, ReportPage, ReportState } from "../../components/report/index.ts";
import { formatDollars, formatPercent } from "../../lib/format.ts";
import { AdminLinks } from "./AdminLinks.tsx";
import { loadKpis } from "./api.ts";

/**
 * The order here is the order of the tiles. Each entry pairs an indicator with the way its number
 * is written: shares as percentages, the cost in dollars, counts as plain numbers. The alerts take
 * their labels from the same list.
 */
const KPI_DEFINITIONS: readonly { key: Kpi; label: string; format(value: number): string }[] = [
  { key: "escalation_rate", label: "Escalation rate", format: formatPercent },
  { key: "escalation_success_rate", label: "Escalation success rate", format: formatPercent },
  { key: "crowd_override_rate", label: "Crowd override rate", format: formatPercent },
  { key: "avg_cost_per_satisfactory", label: "Average cost per satisfactory answer", format: formatDollars },
  { key: "retrieval_precision3", label: "Retrieval precision@3", format: formatPercent },
  { key: "context_utilization", label: "Context utilization", format: formatPercent },
  { key: "dedup_rate", label: "Dedup rate", format: formatPercent },
  { key: "total_events", label: "Total telemetry events", format: String },
  { key: "model_rank_sample_count", label: "Model calibration rows", format: String },
];

/**
 * The key is the number of days passed to `loadKpis`, with 0 standing for no limit in time.
 */
const METRICS_WINDOWS = [
  { key: 7, label: "7 days" },
  { key: 30, label: "30 days" },
  { key: 0, label: "All time" },
];

/**
 * Translates an alert's level into the tone of a tile. The notices need their own mapping, as they
 * use the kind "error" for a critical alert.
 */
const TONES = { critical: "danger", warning: "warning" } as const;

/**
 * Uses the alerts twice: each becomes a notice at the top, and a tile takes its tone from the
 * alert for its indicator. An alert for an indicator that has no definition shows the raw key as
 * its label.
 */
function Kpis({ snapshot: { kpis, alerts } }: { snapshot: KpiSnapshot }) {
  return (
    <>
      {alerts.map(({ kpi, level, value, threshold }) => (
        <Notice key={`${kpi} ${level}`} kind={level === "critical" ? "error" : "warning"}>
          {`${KPI_DEFINITIONS.find(({ key }) => key === kpi)?.label ?? kpi} = ${formatPercent(value)} (threshold: ${formatPercent(threshold)})`}
        </Notice>
      ))}
      <StatGrid className="report-thirds">
        {KPI_DEFINITIONS.map(({ key, label, format }) => {
          // `undefined` means that the indicator was not measured and shows a dash, while a
          // measured 0 is formatted like any other number. If an indicator has several alerts, the
          // first one sets the tone.
          const [value, alert] = [kpis[key], alerts.find(({ kpi }) => kpi === key)];
          return (
            <StatTile
              key={key}
              label={label}
              value={value === undefined ? "—" : format(value)}
              note={value === undefined && "not measured"}
              tone={alert && TONES[alert.level]}
            />
          );
        })}
      </StatGrid>
    </>
  );
}

export default function Metrics() {
  const [days, setDays] = useState(7);
  // The loader is a new function on every render, so it can't itself show that the window has
  // changed. `revision` tells `useLoad` that by its value.
  const loaded = useLoad(() => loadKpis(days), { revision: days });
  // While a load runs, the skeleton takes the place of the tiles, so figures of the former window
  // don't stand below the newly picked one. The fallback text also covers an error whose message
  // is empty.
  return (
    <ReportPage
      title="KPI Dashboard"
      lead="Internal metrics. Admin only."
      actions={<AdminLinks of={["team-analytics", "policy-compliance", "compliance-export"]} />}
    >
      <div className="report-toolbar">
        <PillSelector label="Window" options={METRICS_WINDOWS} value={days} onChange={setDays} />
        {loaded.data && (
          <p className="note">Computed {new Date(loaded.data.computed_at).toLocaleTimeString()}</p>
        )}
      </div>
      {loaded.loading ? (
        <Skeleton lines={9} />
      ) : (
        <ReportState of={loaded} failure={loaded.error?.message || "Failed to load metrics"}>
          {(snapshot) => <Kpis snapshot={snapshot} />}
        </ReportState>
      )}
    </ReportPage>
  );
}

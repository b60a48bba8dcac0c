/** Where the account stands against its monthly budget, read again every 30 seconds. */

import { useState } from "react";
import type { BudgetState } from "#common/api/budgets.ts";
import { formatPlainUsd } from "#common/figures.ts";
import { capitalize } from "#common/text.ts";
import {
  LoadingState,
  Meter,
  Notice,
  PaneEmptyState,
  StatGrid,
  StatTile,
  StatusDot,
  usePoll,
} from "#ui/index.ts";
import { ReportPage } from "../../components/report/index.ts";
import { formatDateTime, formatDollars } from "../../lib/format.ts";
import { loadBudgetState } from "./api.ts";

const POLL_MS = 30_000;

function BudgetPosition({ state }: { state: BudgetState }) {
  // Either limit may be absent. Without a hard limit the meter shows the spend alone, and the soft
  // limit line shows ∞ in its place.
  const { mode, current_spend: spend, hard_limit: hard, soft_limit: soft } = state;
  // "critical" gives danger and "constrained" gives warning. Other modes leave this undefined, so
  // that the dot and the meter can each fall back to their own calm tone, "ok" and "good".
  const alarm = mode === "critical" ? "danger" : mode === "constrained" ? "warning" : undefined;
  // The monthly ratio is a fraction and the meter is given a percentage: 0.42 becomes 42. The
  // exhaustion notice appears only when the state carries a projected time.
  return (
    <>
      <p className="row">
        <StatusDot tone={alarm ?? "ok"} /> <strong>{capitalize(mode)}</strong>
        {mode !== "normal" && <span className="note">— routing to cheaper models</span>}
      </p>
      <Meter
        label="Monthly spend"
        value={state.spend_ratio.monthly * 100}
        tone={alarm ?? "good"}
        start="Monthly spend"
        end={`${formatDollars(spend.this_month, 2)} ${hard ? `/ ${formatPlainUsd(hard.monthly)}` : ""}`}
      />
      {soft && (
        <p className="note">{`Soft limit: ${formatPlainUsd(soft.monthly)} · Hard limit: ${hard ? formatPlainUsd(hard.monthly) : "∞"}`}</p>
      )}
      <StatGrid>
        <StatTile label="Cost/hour" value={formatDollars(state.burn_rate_per_hour)} />
        <StatTile label="This month" value={formatDollars(spend.this_month, 2)} tone="cost" />
        <StatTile label="Today" value={formatDollars(spend.today)} />
      </StatGrid>
      {state.projected_exhaustion_at && (
        <Notice kind="warning">
          At current rate, budget exhausted {formatDateTime(state.projected_exhaustion_at)}
        </Notice>
      )}
    </>
  );
}

export default function BudgetDashboard() {
  /** Null once a request has failed before any succeeded. */
  const [state, setState] = useState<BudgetState | null>();
  // A failed poll keeps the last known state, so a short outage does not blank the page, though
  // the figures may then be older than one interval. With nothing loaded yet, undefined becomes
  // null, and a later success replaces that too. The rejection is handled here and does not reach
  // usePoll.
  usePoll(() => loadBudgetState().then(setState, () => setState((last) => last ?? null)), POLL_MS);
  // Undefined, null and a loaded state exclude one another, so exactly one of the three branches
  // is drawn.
  return (
    <ReportPage title="Budget">
      {state === undefined && <LoadingState label="Loading budget..." />}
      {state === null && <PaneEmptyState text="Budget data unavailable" />}
      {state && <BudgetPosition state={state} />}
    </ReportPage>
  );
}

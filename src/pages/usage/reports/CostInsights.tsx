/** Unit costs, burn rate and cheaper choices, in euros or dollars, with the export in the FOCUS format. */

import { useState } from "react";
import type { ReportPeriod } from "#common/api/usage/periods.ts";
import type { FinopsInsights } from "#common/api/usage/reports.ts";
import { formatFixedEuros } from "#common/figures.ts";
import { quarterOf } from "#common/periods.ts";
import { USD_TO_EUR_RATE } from "#common/usage.ts";
import { Badge, Button, downloadText, StatGrid, StatTile, useAction, useLoad } from "#ui/index.ts";
import {
  HashLine,
  isQuarter,
  labelOfQuarter,
  PillSelector,
  ReportSection,
  ReportState,
} from "../../../components/report/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { fetchFocusFile, loadInsights } from "../api.ts";
import { ReportPeriodPicker } from "./ReportPeriodPicker.tsx";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Lets the reader pick a period and a currency, shows spending and recommendations for them, and
 * saves the period's CSV together with a hash. CostInsights holds the choices and the load, and
 * InsightFigures draws what it is handed without state of its own. A new period changes the key of
 * the load, while a new currency only formats the loaded figures again.
 */
const CURRENCIES = [
  { key: "EUR", label: "€ EUR" },
  { key: "USD", label: "$ USD" },
] as const;
/**
 * Derived from the list, so a new entry widens the type too. The `money` function below would
 * still write every key other than "USD" as euros.
 */
type Currency = (typeof CURRENCIES)[number]["key"];

function InsightFigures({
  insights,
  from,
  currency,
}: {
  insights: FinopsInsights;
  from: ReportPeriod;
  currency: Currency;
}) {
  const { unit_economics: unit, forecast, recommendations } = insights;
  // True only for a quarter other than the current one, where a projection makes no sense and its
  // tile is left out. A window such as "30d" is never over, as it ends today.
  const isOver = isQuarter(from) && from !== quarterOf(Date.now());
  // Uses the service's euro amount where one is passed and converts the dollars where none is, as
  // for the cost per 1K tokens. The default applies only to undefined, so a euro amount of 0 is
  // kept as it is.
  const money = (usd: number, eur = usd * USD_TO_EUR_RATE) =>
    currency === "USD" ? formatDollars(usd) : formatFixedEuros(eur);
  // An empty list of recommendations can mean two things, and total_calls tells them apart:
  // nothing was called, or nothing needs changing. A recommendation without a priority is shown as
  // "HIGH" in the warning tone.
  return (
    <>
      <StatGrid>
        <StatTile
          label={`Total Spend (${isQuarter(from) ? labelOfQuarter(from) : from})`}
          value={money(unit.total_cost_usd, unit.total_cost_eur)}
          tone="cost"
          note={currency === "EUR" && `at a fixed €${USD_TO_EUR_RATE} to the dollar`}
        />
        {!isOver && (
          <StatTile
            label="Projected 30d Burn"
            value={money(forecast.projected_30d_usd, forecast.projected_30d_eur)}
          />
        )}
        <StatTile label="Cost per 1K Tokens" value={money(unit.cost_per_1k_tokens_usd)} />
        <StatTile label="EU-Resident Spend" value={money(unit.eu_resident_cost_usd)} />
      </StatGrid>
      <ReportSection title="Model Right-Sizing & Optimization Recommendations">
        {recommendations.length === 0 ? (
          <p className="lead">
            {unit.total_calls === 0
              ? "No calls in this period."
              : "All workloads are currently right-sized across efficient or EU-resident models."}
          </p>
        ) : (
          <ul className="report-list">
            {recommendations.map(
              ({ priority, recommendedAction, estimatedSavingsUsd, estimatedSavingsEur }) => (
                <li key={recommendedAction}>
                  <div className="report-toolbar">
                    <p className="row">
                      <Badge tone={priority === "medium" ? undefined : "warning"}>
                        {(priority || "high").toUpperCase()}
                      </Badge>{" "}
                      {recommendedAction}
                    </p>
                    <p>
                      <span className="note">Est. Savings</span>{" "}
                      <span className="saved number">{money(estimatedSavingsUsd, estimatedSavingsEur)}</span>
                    </p>
                  </div>
                </li>
              ),
            )}
          </ul>
        )}
      </ReportSection>
    </>
  );
}

export function CostInsights() {
  const [from, setFrom] = useState<ReportPeriod>("30d");
  const [currency, setCurrency] = useState<Currency>("EUR");
  const [exportHash, setExportHash] = useState<string>();
  // The key holds the period alone, since the response serves both currencies.
  const loaded = useLoad(() => loadInsights(from), { key: from });
  const download = useAction();

  // Works with the period of the render in which the button was clicked. Request and file name
  // therefore agree, even if another period is picked while the file is on its way: "7d" gives
  // corvane-focus-finops-7d.csv.
  async function exportFocus() {
    const { text, hash } = await fetchFocusFile(from);
    downloadText(`corvane-focus-finops-${from}.csv`, text, "text/csv");
    setExportHash(hash || loaded.data?.finops_sha256);
  }

  return (
    <>
      <ReportSection
        title="AI Spending & Unit Economics"
        note="Model right-sizing, burn-rate forecast, EU residency cost split, and a standard spending export"
      >
        <div className="report-toolbar">
          <div className="row">
            <PillSelector label="Currency" options={CURRENCIES} value={currency} onChange={setCurrency} />
            <ReportPeriodPicker value={from} onPick={setFrom} />
          </div>
          <Button small onClick={() => download.run(exportFocus)}>
            Export FOCUS 1.0 CSV
          </Button>
        </div>
        <HashLine label="FOCUS SHA-256:" value={exportHash} />
      </ReportSection>
      <ReportState of={loaded} failure={REPORT_FAILURE}>
        {(insights) => <InsightFigures insights={insights} from={from} currency={currency} />}
      </ReportState>
    </>
  );
}

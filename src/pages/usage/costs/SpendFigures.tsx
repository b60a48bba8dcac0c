/** The headline figures of the Costs page, its quota bar and its forecast. */

import type { Forecast } from "#common/api/usage/costs.ts";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { Meter, StatGrid, StatTile } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { Term } from "../../../components/Term.tsx";
import { formatCompactCount, formatDollars } from "../../../lib/format.ts";
import { CONTEXT_SAVINGS, formatSpent } from "../formats.ts";
import type { SpendData } from "./useSpendData.ts";

/**
 * Shows spending as tiles, a quota meter and a forecast card. The tiles prefer the month's own
 * state and fall back to the totals of the chosen period when that state is null. The token count
 * is read through one exported function that makes the same choice, so whoever else needs the
 * number can agree with the tile.
 */
export const readTokensUsed = ({ finopsState, breakdown }: SpendData) =>
  finopsState?.tokens_used ?? breakdown.totals.tokens;

export function SpendTiles({ data }: { data: SpendData }) {
  const { finopsState: state, breakdown } = data;
  // Without the month's own figures those of the chosen period stand here.
  const when = state ? "this month" : "in the chosen period";
  // Comes from the same source as the cost, so that the count of unpriced calls belongs to the
  // amount beside it.
  const { unpriced_calls: unpriced } = state ?? breakdown.totals;
  return (
    <StatGrid>
      <StatTile
        label={<Term k="token">Tokens</Term>}
        value={formatCompactCount(readTokensUsed(data))}
        note={`used ${when}`}
      />
      <StatTile
        label={<Term k="token">Tokens saved</Term>}
        value={formatCompactCount(state?.tokens_saved ?? 0)}
        note={`left out or sent once ${when}`}
        tone="good"
      />
      <StatTile
        label="Cost"
        value={formatSpent(state?.cost_usd ?? breakdown.totals.cost_usd, unpriced > 0)}
        note={
          unpriced > 0
            ? `spent ${when}, ${pluralize(unpriced, "call")} at an estimated price`
            : `spent ${when}`
        }
        tone="cost"
      />
      <StatTile
        label={CONTEXT_SAVINGS}
        value={formatDollars(state?.cost_saved_usd)}
        note={`${when}, with the vendors' own caches`}
        tone="good"
      />
    </StatGrid>
  );
}

export function QuotaBar({ used, quota }: { used: number; quota: number | null | undefined }) {
  // Null, undefined, zero and negative quotas all end here, which also keeps zero out of the
  // division below.
  if (!quota || quota < 0) return <p className="note">No quota set</p>;
  // Capped for the bar and its text: 150 used of 100 reads as 100%, while the counts at the end
  // still show the real amounts.
  const percent = Math.min((used / quota) * 100, 100);
  // The higher limit is tested first. 90 gives danger, 60 gives warning, and below that no alarm
  // is set, so the meter turns good and the text gets no class.
  const alarm = percent >= 90 ? "danger" : percent >= 60 ? "warning" : undefined;
  return (
    <Meter
      label="Token quota"
      value={percent}
      tone={alarm ?? "good"}
      start={<span className={alarm && `report-tone--${alarm}`}>{formatDecimal(percent)}% used</span>}
      end={`${formatCompactCount(used)} / ${formatCompactCount(quota)}`}
    />
  );
}

/**
 * Must stay sorted from high to low, because the lookup takes the first level that fits.
 */
const CONFIDENCE_LEVELS = [
  { from: 0.7, word: "high", className: "report-tone--good" },
  { from: 0.5, word: "medium", className: "report-tone--warning" },
  { from: 0.3, word: "low", className: undefined },
];

export function ForecastCard({ forecast }: { forecast: Forecast }) {
  // A confidence of 0.6 misses 0.7 and stops at 0.5, so it reads "medium". Below 0.3 nothing fits
  // and the note replaces the card.
  const level = CONFIDENCE_LEVELS.find(({ from }) => forecast.confidence >= from);
  if (!level) return <p className="note">Not enough data yet to generate a forecast.</p>;
  return (
    <ReportSection title="Forecast">
      <div>
        <p>
          At current burn, you will spend approximately{" "}
          <strong className="cost">{formatDollars(forecast.projected_cost_usd, 2)}</strong> /{" "}
          {formatCompactCount(forecast.projected_tokens)} <Term k="token">tokens</Term> by cycle end.
        </p>
        <p className="note">
          Confidence: <span className={level.className}>{level.word}</span>
        </p>
      </div>
    </ReportSection>
  );
}

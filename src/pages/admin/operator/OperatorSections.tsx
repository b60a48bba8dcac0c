/** The sections of the operator dashboard, one for each report. */

import type { ReactNode } from "react";
import { formatFixedUsd } from "#common/figures.ts";
import { Chart, DonutChart } from "#ui/chart/index.tsx";
import { AlertLine, type Loaded, Meter, PaneEmptyState, Skeleton, StatGrid, StatTile } from "#ui/index.ts";
import { ReportSection, type ReportSectionProps, ReportState } from "../../../components/report/index.ts";
import { Term } from "../../../components/Term.tsx";
import { formatPercent } from "../../../lib/format.ts";
import type { LoadedReports } from "./useOperatorReports.ts";

/**
 * Each section takes the whole set of loaded reports and picks out its own. Most go through
 * `Section`, which handles loading, failure and an empty report, and calls the drawing function
 * only with data. The key metrics combine two reports and so handle these states themselves. The
 * conversion report feeds both the key metrics and the funnel. The formatters here show a dash for
 * a missing figure, so that it can't be taken for zero.
 */
const formatMoney = (usd: number | undefined) => (usd === undefined ? "—" : formatFixedUsd(usd, 0));
/**
 * A count of 0 is shown as "0"; only undefined becomes a dash.
 */
const formatCount = (count: number | undefined) => count?.toLocaleString() ?? "—";
/**
 * `||` also replaces an empty message, which `??` would let through.
 */
const describeFailure = (error: Error | undefined) =>
  `Failed to load: ${error?.message || "Unexpected error"}`;

/**
 * `Report` is inferred from `of`, so the function that draws gets the type of the report passed
 * in.
 */
type SectionProps<Report> = Omit<ReportSectionProps, "children"> & {
  of: Loaded<Report>;
  empty: string;
  /** False where the report has nothing to draw. */
  children(report: Report): ReactNode;
};

/**
 * The empty text appears when `children` returns something falsy. That is why the sections write
 * `days.length > 0 && …`: an empty list gives false. A bare `days.length &&` would work here too,
 * but only because 0 is falsy.
 */
function Section<Report>({ of, empty, children, ...section }: SectionProps<Report>) {
  return (
    <ReportSection {...section}>
      <ReportState of={of} loading={<Skeleton />} failure={describeFailure(of.error)}>
        {(report) => children(report) || <PaneEmptyState text={empty} />}
      </ReportState>
    </ReportSection>
  );
}

/** A change of less than a dollar is read as a rate. */
const Delta = ({ value }: { value: number }) => (
  <span className={value > 0 ? "report-tone--good" : "report-tone--danger"}>
    {`${value > 0 ? "+" : ""}${Math.abs(value) < 1 ? formatPercent(value) : formatMoney(value)} vs last month`}
  </span>
);

export function KeyMetrics({ mrr, conversion }: LoadedReports) {
  // One failed report replaces all the tiles, even if the other has loaded. If both fail, the
  // message of the first is shown.
  const error = mrr.error ?? conversion.error;
  // Undefined until the report is there. The tiles test for that and not for truth, because a
  // change of 0 is a real value.
  const delta = mrr.data?.mrr_delta_usd;
  // Built before it is known whether any data has arrived, so each value is read with `?.`. When
  // only one report has loaded, the tiles of the other show dashes.
  const tiles = (
    <StatGrid>
      <StatTile
        label={<Term k="mrr">MRR</Term>}
        value={formatMoney(mrr.data?.mrr_usd)}
        note={delta !== undefined && <Delta value={delta} />}
      />
      <StatTile
        label="MRR Δ vs last month"
        value={`${delta !== undefined && delta >= 0 ? "+" : ""}${formatMoney(delta)}`}
      />
      <StatTile label="Paying subscribers" value={formatCount(mrr.data?.paying_subscribers)} />
      <StatTile label="Free signups" value={formatCount(mrr.data?.free_signups)} />
      <StatTile label="Trial conversions" value={formatCount(conversion.data?.trial_to_paid_30d)} />
    </StatGrid>
  );
  // The error is tested first. The skeleton stays only until the first of the two reports arrives.
  return (
    <ReportSection title="Key Metrics — last 30 days" label="Top KPIs">
      {error ? (
        <AlertLine>{describeFailure(error)}</AlertLine>
      ) : mrr.data || conversion.data ? (
        tiles
      ) : (
        <Skeleton />
      )}
    </ReportSection>
  );
}

/**
 * The three series are read from each day by their keys, so these must match the fields of the
 * report's days.
 */
export const Revenue = ({ revenue }: LoadedReports) => (
  <Section
    title="Revenue — last 90 days (daily)"
    note="Gross / Refunds / Net"
    label="Revenue chart"
    of={revenue}
    empty="No revenue data yet."
  >
    {({ days }) =>
      days.length > 0 && (
        <Chart
          label="Revenue"
          type="bar"
          rows={days}
          x={({ date }) => date}
          series={[
            { key: "gross_usd", label: "Gross" },
            { key: "refunds_usd", label: "Refunds", color: "danger" },
            { key: "net_usd", label: "Net", color: "good" },
          ]}
          formatValue={formatMoney}
        />
      )
    }
  </Section>
);

/**
 * The chart takes labels and values, so each plan's name and revenue are mapped to those.
 */
export const Plans = ({ plans }: LoadedReports) => (
  <Section title="MRR breakdown by plan" label="MRR breakdown by plan" of={plans} empty="No plan data yet.">
    {({ breakdown }) =>
      breakdown.length > 0 && (
        <DonutChart
          label="MRR by plan"
          valueLabel="MRR"
          slices={breakdown.map(({ plan, mrr_usd }) => ({ label: plan, value: mrr_usd }))}
          formatValue={formatMoney}
        />
      )
    }
  </Section>
);

/**
 * The rate in the tile comes from the report itself and is not worked out from the days. It is
 * still hidden along with the chart when there are no days.
 */
export const Churn = ({ churn }: LoadedReports) => (
  <Section
    title={
      <>
        <Term k="churn">Churn</Term> over time
      </>
    }
    note="Voluntary vs involuntary"
    label="Churn"
    of={churn}
    empty="No churn data yet."
  >
    {({ churn_rate, days }) =>
      days.length > 0 && (
        <>
          <StatTile label={<Term k="churn">Churn rate</Term>} value={formatPercent(churn_rate)} />
          <Chart
            label="Churn over time"
            type="area"
            stacked
            height={200}
            rows={days}
            x={({ date }) => date}
            series={[
              { key: "voluntary", label: "Voluntary" },
              { key: "involuntary", label: "Involuntary" },
            ]}
          />
        </>
      )
    }
  </Section>
);

/**
 * Rates are fractions. The meter takes a number out of 100, so 0.25 is passed as 25, while
 * `formatPercent` gets the fraction itself. Signups are the first step and have no rate, hence no
 * meter. The labels serve as keys and must differ.
 */
export const Funnel = ({ conversion }: LoadedReports) => (
  <Section
    title="Conversion funnel"
    note="Signups → trial activations → paid"
    label="Conversion funnel"
    of={conversion}
    empty="No conversion data yet."
  >
    {(report) => (
      <ol className="report-list report-list--tight">
        {[
          { label: "Signups", count: report.signups },
          { label: "Trial activations", count: report.trial_activations, rate: report.signup_to_trial_rate },
          { label: "Trial → paid", count: report.trial_to_paid_30d, rate: report.trial_to_paid_rate },
        ].map(({ label, count, rate }, index) => (
          <li key={label}>
            <p className="report-line">
              <span className="note number">{index + 1}</span>
              <span className="report-line__grow">{label}</span>
              <strong className="number">{formatCount(count)}</strong>
            </p>
            {rate !== undefined && (
              <Meter label={label} value={rate * 100} start={`${formatPercent(rate)} conversion`} />
            )}
          </li>
        ))}
      </ol>
    )}
  </Section>
);

/**
 * The loaded report is renamed because its data has a field `reasons` too. The chart grows by 40
 * for each reason but is never lower than 200: three reasons give 200, eight give 320. The share
 * saved is written into each bar's label, so the count is the only series.
 */
export const Cancellations = ({ reasons: loaded }: LoadedReports) => (
  <Section
    title="Cancellation reasons — last 90 days"
    note="Count by reason + % saved by retention offer"
    label="Cancellation reasons"
    of={loaded}
    empty="No cancellation data yet."
  >
    {({ reasons }) =>
      reasons.length > 0 && (
        <Chart
          label="Cancellations by reason"
          type="bar"
          horizontal
          height={Math.max(200, 40 * reasons.length)}
          rows={reasons}
          x={({ reason, saved_pct }) => `${reason} (${formatPercent(saved_pct)} saved)`}
          series={[{ key: "count", label: "Count" }]}
        />
      )
    }
  </Section>
);

/**
 * Charts. The legend and a table of the figures for screen readers are there at once; the drawing, which needs a large
 * library, loads when the first chart is shown.
 */
import { lazy, type ReactNode, Suspense } from "react";
import { resolveColor, Swatch } from "./paint.tsx";
import type { ChartProps, DonutChartProps, FormatValue, Paint, PlotSeries, Point } from "./types.ts";
import "./chart.css";

/**
 * Turns rows or slices into numbered paints and points, then gives the same data to a drawing and
 * to a table. The index that each series or slice gets here ties the parts together: it finds a
 * series' value in a point, keys legend entries and tells the hatchings apart. Colours are
 * resolved here as well, so that drawing, legend and tooltip agree.
 */
const CartesianPlot = lazy(async () => ({ default: (await import("./plots.tsx")).CartesianPlot }));
/**
 * lazy expects a module with a default export, so the named export is wrapped as one. Both imports
 * name the same module, which is loaded once.
 */
const DonutPlot = lazy(async () => ({ default: (await import("./plots.tsx")).DonutPlot }));

const formatNumber: FormatValue = (value) => value.toLocaleString();

function Drawing({ height, children }: { height: number; children: ReactNode }) {
  // Takes the requested height, so that the space is held while the drawing loads.
  const placeholder = <span className="skeleton chart__placeholder" style={{ blockSize: height }} />;
  return (
    <div className="chart" aria-hidden="true">
      <Suspense fallback={placeholder}>{children}</Suspense>
    </div>
  );
}

function Legend({ paints, line = false }: { paints: readonly Paint[]; line?: boolean }) {
  return (
    <ul className="chart__legend" aria-hidden="true">
      {paints.map((paint) => (
        <li key={paint.index}>
          <Swatch paint={paint} line={line} /> {paint.label}
        </li>
      ))}
    </ul>
  );
}

interface FiguresProps {
  label: string;
  columns: readonly Pick<PlotSeries, "index" | "label" | "formatValue">[];
  points: readonly Pick<Point, "heading" | "values">[];
}

/**
 * Finds each cell by column.index, not by the column's place in the list, so the indexes must
 * match the order of point.values. A missing value is formatted as 0.
 */
function FiguresTable({ label, columns, points }: FiguresProps) {
  return (
    <div className="unseen">
      <table aria-label={label}>
        <thead>
          <tr>
            <td />
            {columns.map((column) => (
              <th key={column.index} scope="col">
                {column.label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {points.map((point, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: labels may repeat, and the rows hold no state
            <tr key={position}>
              <th scope="row">{point.heading}</th>
              {columns.map((column) => (
                <td key={column.index}>{column.formatValue(point.values[column.index] ?? 0)}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** Lines, areas or bars over a row of categories, usually days. */
export function Chart<Row extends object>({
  label,
  rows,
  x,
  series,
  height = 220,
  formatValue = formatNumber,
  formatTick = formatValue,
  barColor,
  ...shape
}: ChartProps<Row>) {
  // A series' own format replaces both formatters. Without a colour or look, the third series has
  // index 2 and gets --series-3.
  const plotted = series.map(
    ({ label, color, look, axis = "left", format }, index): PlotSeries => ({
      label,
      index,
      look,
      axis,
      color: resolveColor(color, look ?? index),
      formatValue: format ?? formatValue,
      formatTick: format ?? formatTick,
    }),
  );
  // Values keep the order of the series, and a field that is missing or no number becomes 0. With
  // openEnd a last row labelled "May" gets the heading "May, so far", while the axis keeps "May".
  const points = rows.map((row, position): Point => {
    const label = x(row, position);
    return {
      label,
      heading: shape.openEnd && position === rows.length - 1 ? `${label}, so far` : label,
      position,
      values: series.map(({ key }) => Number(row[key as keyof Row]) || 0),
      color: barColor && resolveColor(barColor(row)),
    };
  });
  // A single unstacked series gets no legend. Lines and unstacked areas show a dashed stroke
  // there, bars and stacked areas a hatched square, as they are drawn.
  return (
    <div className="chart-frame">
      <Drawing height={height}>
        <CartesianPlot {...shape} height={height} points={points} series={plotted} />
      </Drawing>
      {(plotted.length > 1 || shape.stacked) && (
        <Legend paints={plotted} line={shape.type === "line" || (shape.type === "area" && !shape.stacked)} />
      )}
      <FiguresTable label={label} columns={plotted} points={points} />
    </div>
  );
}

/** The shares of a whole. */
export function DonutChart({
  label,
  slices,
  valueLabel,
  height = 220,
  formatValue = formatNumber,
}: DonutChartProps) {
  // The index is set after the spread and stays unique even when labels repeat, which the pattern
  // ids and legend keys need.
  const painted = slices.map((slice, index) => ({
    ...slice,
    index,
    color: resolveColor(slice.color, slice.look ?? index),
  }));
  // The table has one column with index 0, so each slice becomes a row with one value: a slice
  // "Rent" of 40 gives the heading "Rent" and the values [40].
  return (
    <div className="chart-frame chart-frame--donut">
      <Drawing height={height}>
        <DonutPlot height={height} slices={painted} valueLabel={valueLabel} formatValue={formatValue} />
      </Drawing>
      <Legend paints={painted} />
      <FiguresTable
        label={label}
        columns={[{ index: 0, label: valueLabel, formatValue }]}
        points={slices.map((slice) => ({ heading: slice.label, values: [slice.value] }))}
      />
    </div>
  );
}

/** What a page says about a chart. Nothing here knows the drawing library. */

/** A tone of the kit ("cost", "good", "warning", "danger", "accent") or any CSS colour. */
export type ChartColor = string;
export type FormatValue = (value: number) => string;

export interface Series {
  /** The field of each row that holds the value. A row without it counts as 0. */
  key: string;
  label: string;
  /** By default the kit's series colours, in turn. */
  color?: ChartColor | undefined;
  /** In place of its position: what keeps one colour and hatching on all charts names them by a number of its own. */
  look?: number;
  /** "right" gives the series a value axis of its own. */
  axis?: "left" | "right";
  /** In place of the chart's `formatValue` and `formatTick`. */
  format?: FormatValue;
}

interface CommonProps {
  /** Names the chart, and the table of its figures that screen readers get. */
  label: string;
  /** In pixels, without the legend. */
  height?: number;
  /** For the tooltip and the table. */
  formatValue?: FormatValue;
}

export interface ChartProps<Row> extends CommonProps {
  type: "line" | "area" | "bar";
  rows: readonly Row[];
  /** A row's label on the category axis. */
  x(row: Row, index: number): string;
  series: readonly Series[];
  stacked?: boolean;
  /** Bars lie on their side, with the categories on the left. */
  horizontal?: boolean;
  /** The categories are names and no times, so each is shown: where they have no room, the bars lie on their side. */
  named?: boolean;
  /** The last row's day, week or month is not over. It is called "so far", and drawn fainter. */
  openEnd?: boolean;
  /** No axes, grid or tooltip heading. */
  sparkline?: boolean;
  /** For the value axis; by default `formatValue`. */
  formatTick?: FormatValue;
  /** Fixes the left value axis, as [0, 100] for percentages. */
  domain?: [number, number];
  /** Colours each bar of a single series by its row. */
  barColor?(row: Row): ChartColor;
}

export interface Slice {
  label: string;
  value: number;
  color?: ChartColor | undefined;
  /** As in `Series`. */
  look?: number;
}

export interface DonutChartProps extends CommonProps {
  slices: readonly Slice[];
  /** What the values are: "Cost". */
  valueLabel: string;
}

/** A series or a slice with all that tells it from the others. */
export interface Paint {
  label: string;
  color: string;
  /** Its position. */
  index: number;
  /** Picks the hatching and the dashes, for those who can't tell the colours apart. The position, when left out. */
  look?: number | undefined;
}

export interface PlotSeries extends Paint {
  axis: "left" | "right";
  formatValue: FormatValue;
  formatTick: FormatValue;
}

export interface Point {
  label: string;
  /** The label where there is room for more: in the tooltip and the table. */
  heading: string;
  position: number;
  /** One for each series. */
  values: number[];
  color?: string | undefined;
}

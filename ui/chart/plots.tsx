/** The drawings of `Chart` and `DonutChart`: the only module that imports the chart library. */
import { useId } from "react";
import {
  Area,
  Bar,
  CartesianGrid,
  ComposedChart,
  DefaultZIndexes,
  Line,
  Pie,
  PieChart,
  Rectangle,
  ReferenceArea,
  Tooltip,
  XAxis,
  YAxis,
} from "recharts";
import { useWidth } from "../hooks/useWidth.ts";
import { dashesOf, FillPattern, Swatch } from "./paint.tsx";
import type { ChartProps, FormatValue, Paint, PlotSeries, Point } from "./types.ts";

/** Screen readers get the table, so the drawing takes no focus. */
const FRAME = { responsive: true, width: "100%", accessibilityLayer: false } as const;
const AXIS = { axisLine: false, tickLine: false } as const;
/**
 * Used for lying charts without named; with named the column fits its labels.
 */
const CATEGORY_COLUMN_WIDTH = 120;
/** For guessing whether the names under bars have room. */
const [LETTER_WIDTH, VALUE_COLUMN_WIDTH, LYING_BAR_HEIGHT] = [7, 56, 30];
const OPEN_END_DASHES = "1 4";
const OPEN_END_OPACITY = 0.5;

/**
 * Allows each label the width of the longest one plus a letter's gap, and keeps 56 pixels for the
 * value axis. Five points with a longest label of 9 letters need 10 × 7 × 5 = 350, so they fit
 * from a width of 406. A width of 0 counts as having room.
 */
function haveRoom(points: readonly Point[], width: number): boolean {
  const longest = Math.max(...points.map(({ label }) => label.length)) + 1;
  return width === 0 || longest * LETTER_WIDTH * points.length <= width - VALUE_COLUMN_WIDTH;
}

function TooltipSheet({
  heading,
  lines,
  line = false,
}: {
  heading: string;
  lines: (Paint & { text: string })[];
  line?: boolean;
}) {
  return (
    <div className="sheet chart-tooltip">
      {heading && <strong>{heading}</strong>}
      {lines.map((entry) => (
        <p key={entry.index}>
          <Swatch paint={entry} line={line} /> {entry.label} <span className="number">{entry.text}</span>
        </p>
      ))}
    </div>
  );
}

/**
 * The fills in CartesianPlot and DonutPlot build the same id from the chart's id and the paint's
 * index, so both sides must change together. The chart's id keeps several charts on one page from
 * sharing patterns.
 */
function Patterns({ id, paints }: { id: string; paints: readonly Paint[] }) {
  return (
    <defs>
      {paints.map((paint) => (
        <FillPattern key={paint.index} id={`${id}-${paint.index}`} paint={paint} />
      ))}
    </defs>
  );
}

/**
 * Only the options of shape come through unchanged; rows, accessors and colours have already
 * become points and series.
 */
interface CartesianPlotProps
  extends Pick<
    ChartProps<unknown>,
    "type" | "stacked" | "horizontal" | "named" | "openEnd" | "sparkline" | "domain"
  > {
  height: number;
  points: Point[];
  series: readonly PlotSeries[];
}

export function CartesianPlot({
  type,
  points,
  series,
  height,
  stacked = false,
  horizontal: wantsHorizontal = false,
  named = false,
  openEnd = false,
  sparkline = false,
  domain,
}: CartesianPlotProps) {
  const id = useId();
  const frame = useWidth<HTMLDivElement>();
  // An explicit horizontal always wins; named turns the chart only when its labels lack room.
  const horizontal = wantsHorizontal || (named && !haveRoom(points, frame.width));
  const last = points.length - 1;
  // The first series on each side stands for its axis and lends it the tick format. A side without
  // a series gives undefined.
  const [left, right] = ["left", "right"].map((side) => series.find(({ axis }) => axis === side));
  // The domain is spread in for the left axis only, so a right axis keeps its own scale.
  const valueAxis = (of: PlotSeries | undefined) => ({
    ...AXIS,
    type: "number" as const,
    hide: sparkline,
    // Counts get no ticks at 0.5.
    allowDecimals: points.some((point) => !Number.isInteger(point.values[of?.index ?? 0])),
    tickFormatter: (value: number) => of?.formatTick(value) ?? "",
    ...(domain && of === left && { domain }),
  });
  const categoryAxis = { ...AXIS, type: "category", dataKey: "label", hide: sparkline } as const;

  // Gives one element for a bar or a stacked area, and a list of one or two for a line or an
  // unstacked area.
  const draw = (one: PlotSeries) => {
    const fill = `url(#${id}-${one.index})`;
    // Stacks are kept apart by axis, since left and right values have different scales and can't
    // be added up.
    const data = {
      dataKey: (point: Point) => point.values[one.index],
      yAxisId: one.axis === "right" ? "right" : 0,
      isAnimationActive: false,
      ...(stacked && { stackId: one.axis }),
    };
    // The payload is the point itself, so a colour from barColor replaces the hatched fill. Only
    // the end away from the base is rounded, and stacked bars stay square where they meet.
    if (type === "bar")
      return (
        <Bar
          key={one.index}
          {...data}
          maxBarSize={40}
          shape={({ x, y, width, height, payload }) => (
            <Rectangle
              {...{ x, y, width, height }}
              fill={payload.color ?? fill}
              fillOpacity={openEnd && payload.position === last ? OPEN_END_OPACITY : 1}
              radius={stacked ? 0 : horizontal ? [0, 3, 3, 0] : [3, 3, 0, 0]}
            />
          )}
        />
      );
    const curve = {
      ...data,
      type: "monotone" as const,
      stroke: one.color,
      strokeWidth: 1.5,
      // A single point makes no line.
      dot: points.length === 1 && { fill: one.color, fillOpacity: 1, strokeWidth: 0 },
      activeDot: { r: 4, fill: one.color, stroke: "var(--page)" },
    };
    // A stacked area is never split at an open end; the ReferenceArea below veils its last stretch
    // instead.
    if (stacked) return <Area key={one.index} {...curve} fill={fill} fillOpacity={0.6} />;
    // A single point has no stretch before it that could be drawn as open.
    const isOpen = openEnd && last > 0;
    return [false, ...(isOpen ? [true] : [])].map((isEnd) => {
      const part = {
        ...curve,
        // Null leaves a point out of a part. With 5 points last is 4: the main part keeps
        // positions 0 to 3 and the open end 3 and 4. They share position 3, without which there
        // would be a gap between them.
        dataKey: (point: Point) =>
          !isOpen || (isEnd ? point.position >= last - 1 : point.position < last)
            ? point.values[one.index]
            : null,
        strokeDasharray: isEnd ? OPEN_END_DASHES : dashesOf(one),
      };
      // Both parts come from the same series, so the index alone would give a duplicate key.
      const key = `${one.index} ${isEnd}`;
      if (type === "line") return <Line key={key} {...part} />;
      return <Area key={key} {...part} fill={one.color} fillOpacity={isEnd ? 0.06 : 0.12} />;
    });
  };

  // The outer div is what useWidth measures. A named lying chart grows with its rows: 12 names at
  // 30 pixels make 360, which replaces a height of 220. In the library's terms a "vertical" layout
  // has lying bars, so the X axis then carries the values.
  return (
    <div ref={frame.ref}>
      <ComposedChart
        {...FRAME}
        height={named && horizontal ? Math.max(height, points.length * LYING_BAR_HEIGHT) : height}
        data={points}
        layout={horizontal ? "vertical" : "horizontal"}
        margin={{ top: 8, right: 4, bottom: sparkline ? 2 : 0, left: 0 }}
      >
        <Patterns id={id} paints={series} />
        {!sparkline && <CartesianGrid stroke="var(--rule)" horizontal={!horizontal} vertical={horizontal} />}
        {horizontal ? (
          <>
            <XAxis {...valueAxis(left)} />
            <YAxis {...categoryAxis} width={named ? "auto" : CATEGORY_COLUMN_WIDTH} interval={0} />
          </>
        ) : (
          <>
            <XAxis
              {...categoryAxis}
              scale={type === "bar" ? "band" : "point"}
              interval={named ? 0 : "preserveStartEnd"}
              minTickGap={type === "bar" ? 12 : 40}
            />
            <YAxis {...valueAxis(left)} width="auto" />
            {right && <YAxis {...valueAxis(right)} width="auto" yAxisId="right" orientation="right" />}
          </>
        )}
        <Tooltip
          isAnimationActive={false}
          cursor={{ stroke: "var(--edge)" }}
          content={({ payload }) => {
            // The first entry is enough, since it carries the whole point with the values of all
            // series.
            const point: Point | undefined = payload?.[0]?.payload;
            if (!point) return null;
            // Built from the series and not from the payload, where a series with an open end can
            // appear twice because it is drawn in two parts.
            const lines = series.map((one) => ({
              ...one,
              color: point.color ?? one.color,
              text: one.formatValue(point.values[one.index] ?? 0),
            }));
            // The swatches follow the same rule as the legend: a stroke for lines and unstacked
            // areas, a hatched square otherwise.
            return (
              <TooltipSheet
                heading={sparkline ? "" : point.heading}
                lines={lines}
                line={type !== "bar" && !stacked}
              />
            );
          }}
        />
        {series.map(draw)}
        {openEnd && stacked && type === "area" && last > 0 && (
          <ReferenceArea
            x1={points[last - 1]?.label}
            x2={points[last]?.label}
            fill="var(--page)"
            fillOpacity={OPEN_END_OPACITY}
            zIndex={DefaultZIndexes.line + 1}
          />
        )}
      </ComposedChart>
    </div>
  );
}

type PaintedSlice = Paint & { value: number };

export function DonutPlot({
  height,
  slices,
  valueLabel,
  formatValue,
}: {
  height: number;
  slices: readonly PaintedSlice[];
  valueLabel: string;
  formatValue: FormatValue;
}) {
  const id = useId();
  // Each datum carries its whole slice along for the tooltip to read back. The angles run from 90
  // down to -270, a full turn clockwise from the top.
  return (
    <PieChart {...FRAME} height={height}>
      <Patterns id={id} paints={slices} />
      <Pie
        data={slices.map((slice) => ({ slice, value: slice.value, fill: `url(#${id}-${slice.index})` }))}
        dataKey="value"
        innerRadius="60%"
        outerRadius="96%"
        startAngle={90}
        endAngle={-270}
        stroke="var(--page)"
        strokeWidth={2}
        rootTabIndex={-1}
        isAnimationActive={false}
      />
      <Tooltip
        isAnimationActive={false}
        content={({ payload }) => {
          // With nothing under the pointer this is undefined, and no sheet is drawn. Otherwise the
          // slice's name becomes the heading, and its line is labelled with valueLabel instead.
          const slice: PaintedSlice | undefined = payload?.[0]?.payload?.slice;
          return (
            slice && (
              <TooltipSheet
                heading={slice.label}
                lines={[{ ...slice, label: valueLabel, text: formatValue(slice.value) }]}
              />
            )
          );
        }}
      />
    </PieChart>
  );
}

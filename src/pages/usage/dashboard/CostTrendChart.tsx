/** Cost day by day, drawn by hand so that the dashboard needs no chart library. */

import { useId } from "react";
import { roundTo } from "#common/figures.ts";
import { formatDollars } from "../../../lib/format.ts";

/**
 * Draws costs as a plain SVG area with a line and dots, and repeats the values as a text list.
 * Points must come oldest first, with the unfinished day last, since the last one is labelled "so
 * far" and reached by a dashed line. The coordinates belong to the 600 by 150 view box, where y
 * grows downwards.
 */
const [LEFT, WIDTH, BASELINE, HEIGHT] = [20, 560, 130, 110];
const STROKE = { fill: "none", stroke: "currentColor", strokeWidth: 2, strokeLinejoin: "round" } as const;
const MIN_SCALE_USD = 0.001;

export function CostTrendChart({ points }: { points: readonly { day: string; cost: number }[] }) {
  const gradientId = useId();
  if (points.length === 0) return <p className="note">No data for this range.</p>;
  // The floor avoids dividing by zero: when all costs are 0, the line lies flat on the baseline.
  const scale = Math.max(MIN_SCALE_USD, ...points.map(({ cost }) => cost));
  // Three points land at x 20, 300 and 580; a single one stays at 20. The highest cost reaches y
  // 20 and half of it y 75.
  const dots = points.map(({ day, cost }, index) => ({
    text: `${day}${index === points.length - 1 ? ", so far" : ""}: ${formatDollars(cost)}`,
    x: roundTo(LEFT + index * (WIDTH / Math.max(1, points.length - 1)), 1),
    y: roundTo(BASELINE - (cost / scale) * HEIGHT, 1),
  }));
  // An empty part gives an empty path, as the solid line has with a single point. The solid and
  // dashed paths share the second-to-last dot, so they join.
  const draw = (part: typeof dots) =>
    part.map(({ x, y }, index) => `${index === 0 ? "M" : "L"}${x},${y}`).join(" ");
  const line = draw(dots);
  return (
    <div className="dashboard-trend">
      <svg viewBox="0 0 600 150" role="img" aria-label="Daily cost trend">
        <linearGradient id={gradientId} x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" stopColor="currentColor" stopOpacity={0.35} />
          <stop offset="1" stopColor="currentColor" stopOpacity={0} />
        </linearGradient>
        <line x1={LEFT} x2={LEFT + WIDTH} y1={BASELINE} y2={BASELINE} stroke="var(--rule-2)" />
        <path
          d={`${line} L${dots.at(-1)?.x},${BASELINE} L${LEFT},${BASELINE} Z`}
          fill={`url(#${gradientId})`}
        />
        <path d={draw(dots.slice(0, -1))} {...STROKE} />
        {/* Today is not over, so the way to it says nothing yet. */}
        <path d={draw(dots.slice(-2))} {...STROKE} strokeDasharray="2 5" />
        {dots.map(({ text, x, y }) => (
          <circle key={text} cx={x} cy={y} r={2} fill="currentColor">
            <title>{text}</title>
          </circle>
        ))}
      </svg>
      <p className="report-toolbar note" aria-hidden="true">
        <span>{points[0]?.day}</span>
        <span>{points.at(-1)?.day}, so far</span>
      </p>
      <ul className="unseen" aria-label="Daily cost">
        {dots.map(({ text }) => (
          <li key={text}>{text}</li>
        ))}
      </ul>
    </div>
  );
}

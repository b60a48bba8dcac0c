/** Colours, hatchings and dashes of series, and the swatch that shows them in legend and tooltip. */
import { useId } from "react";
import type { ChartColor, Paint } from "./types.ts";

const TONES = new Map([
  ["cost", "var(--lamp)"],
  ["good", "var(--good)"],
  ["warning", "var(--warn)"],
  ["danger", "var(--bad)"],
  ["accent", "var(--ribbon)"],
]);

/** One entry for each series colour. From the eighth on the colours come again, with another hatching. A hatching is a path in a tile of 6 by 6. */
const TEXTURES = [
  { dashes: "none", hatching: "" },
  { dashes: "6 3", hatching: "M-1 1 1-1M0 6 6 0M5 7 7 5" },
  { dashes: "2 2", hatching: "M2.3 3h1.4" },
  { dashes: "8 2 2 2", hatching: "M0 3h6" },
  { dashes: "12 3", hatching: "M-1 5 1 7M0 0 6 6M5-1 7 1" },
  { dashes: "2 5", hatching: "M3 0v6" },
  { dashes: "6 2 2 2 2 2", hatching: "M0 3h6M3 0v6" },
];

const textureOf = ({ index, look = index }: Pick<Paint, "index" | "look">) =>
  TEXTURES[(look + Math.floor(look / TEXTURES.length)) % TEXTURES.length];

export const dashesOf = (paint: Paint) => textureOf(paint)?.dashes ?? "none";

export function resolveColor(color: ChartColor | undefined, look = 0): string {
  if (color) return TONES.get(color) ?? color;
  // A little ink makes the light colours stand out on a light page.
  return `color-mix(in oklab, var(--series-${(look % TEXTURES.length) + 1}) 82%, var(--ink))`;
}

export function FillPattern({ id, paint }: { id: string; paint: Paint }) {
  return (
    <pattern id={id} width={6} height={6} patternUnits="userSpaceOnUse">
      <rect width={6} height={6} fill={paint.color} />
      <path d={textureOf(paint)?.hatching} stroke="var(--page)" strokeOpacity={0.7} />
    </pattern>
  );
}

export function Swatch({ paint, line = false }: { paint: Paint; line?: boolean }) {
  const id = useId();
  return (
    <svg className="chart-swatch" width={line ? 22 : 12} height={12} aria-hidden="true">
      {line ? (
        <path d="M0 6h22" stroke={paint.color} strokeWidth={2} strokeDasharray={dashesOf(paint)} />
      ) : (
        <>
          <FillPattern id={id} paint={paint} />
          <rect width={12} height={12} rx={2} fill={`url(#${id})`} />
        </>
      )}
    </svg>
  );
}

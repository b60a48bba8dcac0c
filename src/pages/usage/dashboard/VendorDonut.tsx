/** Each vendor's share of the cost, drawn by hand. A slice or a line of the legend filters the dashboard. */

import { useId } from "react";
import { sumBy } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { FillPattern, resolveColor, Swatch } from "#ui/chart/paint.tsx";
import type { Paint } from "#ui/chart/types.ts";
import { Button, cx } from "#ui/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { lookOfVendor } from "../formats.ts";

/**
 * Draws a ring with an arc for each vendor and a legend of buttons, both from the same slices, so
 * colours, dimming and clicks agree. The selection is not kept here: the active vendor comes from
 * the parent, and a click reports the next one through onChange. Each arc is a full circle of
 * which a single dash is painted, moved along by the share of the vendors before it.
 */
const RING = { cx: 60, cy: 60, r: 48, fill: "none", strokeWidth: 14 };
/**
 * About 301.6 with a radius of 48. Dashes are measured along the circle's path, so arc lengths and
 * offsets use this unit.
 */
const CIRCUMFERENCE = 2 * Math.PI * RING.r;

function paintOf(vendor: string, index: number): Paint {
  const look = lookOfVendor(vendor);
  return { label: vendorLabel(vendor), color: resolveColor(undefined, look), index, look };
}

export interface VendorDonutProps {
  vendors: readonly { vendor: string; cost: number }[];
  active: string | undefined;
  onChange(vendor: string | undefined): void;
}

export function VendorDonut({ vendors, active, onChange }: VendorDonutProps) {
  // Pattern ids are shared by the whole page, so this prefix keeps two charts from painting with
  // each other's fills.
  const patternId = useId();
  const total = sumBy(vendors, ({ cost }) => cost);
  // Also keeps the shares below from dividing by zero.
  if (total === 0) return <p className="note">No spend yet.</p>;
  // Costs of 3 and 1 give lengths of about 226.2 and 75.4, with offsets of 0 and 226.2. Dash and
  // gap add up to the full circle, so the dash appears once. The offset is negated when drawn to
  // move the dash forward, and the rotation puts the start at the top.
  const slices = vendors.map(({ vendor, cost }, index) => ({
    vendor,
    cost,
    paint: paintOf(vendor, index),
    length: (cost / total) * CIRCUMFERENCE,
    offset: (sumBy(vendors.slice(0, index), (earlier) => earlier.cost) / total) * CIRCUMFERENCE,
    className: cx(active !== undefined && vendor !== active && "dashboard-donut__other"),
    // A click on the active vendor clears the filter; one on another vendor switches straight to
    // it.
    toggle: () => onChange(vendor === active ? undefined : vendor),
  }));
  // An active vendor that is absent from this period's list shows 0. The shares in the legend stay
  // relative to the total, with or without a filter.
  const shownCost = active ? (vendors.find(({ vendor }) => vendor === active)?.cost ?? 0) : total;

  return (
    <div className="dashboard-donut">
      <svg viewBox="0 0 120 120" role="img" aria-label="Vendor cost breakdown donut chart">
        <circle {...RING} stroke="var(--rule)" />
        {slices.map(({ vendor, paint, length, offset, className, toggle }) => (
          <g key={vendor} className={className}>
            <FillPattern id={`${patternId}-${paint.index}`} paint={paint} />
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the legend's buttons do the same by keyboard */}
            <circle
              {...RING}
              stroke={`url(#${patternId}-${paint.index})`}
              strokeDasharray={`${length} ${CIRCUMFERENCE - length}`}
              strokeDashoffset={-offset}
              transform="rotate(-90 60 60)"
              onClick={toggle}
            />
          </g>
        ))}
        <text x={60} y={60} fontSize={14} fill="var(--ink)">
          {formatDollars(shownCost, 2)}
        </text>
        <text x={60} y={74} fontSize={10} fill="var(--ink-3)">
          {active ? vendorLabel(active) : "total"}
        </text>
      </svg>
      <div>
        {slices.map(({ vendor, cost, paint, className, toggle }) => (
          <button
            key={vendor}
            type="button"
            className={cx("report-line", className)}
            aria-pressed={vendor === active}
            title={vendor === active ? "Click to clear filter" : `Click to filter to ${paint.label}`}
            onClick={toggle}
          >
            <Swatch paint={paint} />
            <span className="report-line__grow">{paint.label}</span>
            <span className="number">{formatDollars(cost)}</span>
            <span className="note number dashboard-donut__share">{Math.round((cost / total) * 100)}%</span>
          </button>
        ))}
        {active && (
          <Button variant="quiet" small onClick={() => onChange(undefined)}>
            Clear filter ×
          </Button>
        )}
      </div>
    </div>
  );
}

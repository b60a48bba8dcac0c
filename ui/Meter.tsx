/** A bar that shows how much of something is used, with optional texts above its two ends. */
import type { ReactNode } from "react";
import { cx } from "./helpers/cx.ts";
import "./styles/meter.css";

export interface MeterProps {
  /** The accessible name. */
  label: string;
  /** Kept between 0 and `max`. */
  value: number;
  max?: number;
  tone?: "cost" | "good" | "warning" | "danger" | "accent" | undefined;
  start?: ReactNode;
  end?: ReactNode;
  className?: string;
}

export function Meter({ label, value, max = 100, tone, start, end, className }: MeterProps) {
  const percent = max > 0 ? Math.min(100, Math.max(0, (value / max) * 100 || 0)) : 0;
  return (
    <div className={cx("meter", tone && `meter--${tone}`, className)}>
      {(start !== undefined || end !== undefined) && (
        <p className="meter__texts note">
          <span>{start}</span>
          <span>{end}</span>
        </p>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: browsers don't let a meter element take the theme's colours alike */}
      <div
        className="meter__track"
        role="meter"
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.round(percent)}
      >
        <div style={{ inlineSize: `${percent}%` }} />
      </div>
    </div>
  );
}

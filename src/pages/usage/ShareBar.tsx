/** A bar filled to a share, with its figure beside it. */
import type { ReactNode } from "react";
import { Meter } from "#ui/index.ts";
import "./usage.css";

export function ShareBar({
  label,
  percent,
  children,
}: {
  label: string;
  percent: number;
  children: ReactNode;
}) {
  return (
    <div className="usage-bar">
      <Meter label={label} value={percent} tone="accent" />
      <span className="note number">{children}</span>
    </div>
  );
}

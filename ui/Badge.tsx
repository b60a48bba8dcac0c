/** A short status word beside a name. */
import type { ReactNode } from "react";
import { cx } from "./helpers/cx.ts";

export function Badge({
  tone,
  children,
}: {
  tone?: "good" | "warning" | "danger" | "muted" | undefined;
  children: ReactNode;
}) {
  return <span className={cx("badge", tone && `badge--${tone}`)}>{children}</span>;
}

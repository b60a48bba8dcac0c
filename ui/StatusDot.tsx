/** A coloured dot beside a text that names the state. */
import { cx } from "./helpers/cx.ts";

export type Tone = "ok" | "warning" | "danger";

export function StatusDot({ tone = "ok" }: { tone?: Tone }) {
  return <span className={cx("status-dot", tone !== "ok" && `status-dot--${tone}`)} aria-hidden="true" />;
}

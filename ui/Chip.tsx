/** A filter that is on or off. */
import type { ComponentProps } from "react";
import { cx } from "./helpers/cx.ts";

export function Chip({ checked, className, ...rest }: ComponentProps<"button"> & { checked?: boolean }) {
  return <button type="button" aria-pressed={checked} {...rest} className={cx("chip", className)} />;
}

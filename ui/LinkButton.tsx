/** A button that reads as a link in a line of text. */
import type { ComponentProps } from "react";
import { cx } from "./helpers/cx.ts";

export function LinkButton({ className, ...rest }: ComponentProps<"button">) {
  return <button type="button" {...rest} className={cx("link", className)} />;
}

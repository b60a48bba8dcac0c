/** The button. Its variant says what pressing does: "send" is for actions by which something leaves the machine. */
import type { ComponentProps } from "react";
import { cx } from "./helpers/cx.ts";

export type ButtonVariant = "plain" | "primary" | "send" | "quiet" | "danger" | "danger-now";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  small?: boolean;
  /** While this is a text, the button is disabled and shows it: "Saving…". */
  busy?: string | false | null;
}

export function Button({
  variant = "plain",
  small = false,
  busy,
  disabled,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={cx("button", variant !== "plain" && `button--${variant}`, small && "button--s", className)}
      disabled={disabled || Boolean(busy)}
      aria-busy={busy ? true : undefined}
    >
      {busy || children}
    </button>
  );
}

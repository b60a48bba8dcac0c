/** The button. Its variant says what pressing does: "send" is for actions by which something leaves the machine. */
import type { ComponentProps, MouseEvent } from "react";
import { cx } from "./helpers/cx.ts";

export type ButtonVariant = "plain" | "primary" | "send" | "quiet" | "danger" | "danger-now";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  small?: boolean;
  /** While this is a text, the button shows it, "Saving…", and ignores presses. It keeps the focus, if it has it. */
  busy?: string | false | null;
}

/** As with a disabled button, nothing around it hears the press, and Enter in a field doesn't send its form. */
function ignorePress(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

export function Button({
  variant = "plain",
  small = false,
  busy,
  disabled,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={cx("button", variant !== "plain" && `button--${variant}`, small && "button--s", className)}
      disabled={!busy && disabled}
      {...(busy && { "aria-busy": true, "aria-disabled": true })}
      onClick={busy ? ignorePress : onClick}
    >
      {busy || children}
    </button>
  );
}

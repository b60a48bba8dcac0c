/** Buttons. The look says what pressing does: "send" lights the lamp, because something leaves the machine. */
import type { ComponentProps, CSSProperties } from "react";
import { useEffect, useRef, useState } from "react";
import { cx } from "./cx.ts";
import { type LucideIcon, SvgIcon } from "./icon.tsx";

export type ButtonLook = "plain" | "primary" | "send" | "quiet" | "danger" | "danger-now";

export interface ButtonProps extends ComponentProps<"button"> {
  look?: ButtonLook;
  small?: boolean;
  /** While this is a text, the button is disabled and shows it: "Saving…". */
  busy?: string | false | null;
}

export function Button({
  look = "plain",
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
      className={cx("button", look !== "plain" && `button--${look}`, small && "button--s", className)}
      disabled={disabled || Boolean(busy)}
      aria-busy={busy ? true : undefined}
    >
      {busy || children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ButtonProps, "children" | "busy"> {
  /** The accessible name: an icon never stands alone. */
  label: string;
  icon: LucideIcon;
}

export function IconButton({
  label,
  icon,
  look = "quiet",
  small = true,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Button aria-label={label} {...rest} look={look} small={small} className={cx("button--icon", className)}>
      <SvgIcon of={icon} small />
    </Button>
  );
}

/** A button that reads as a link in a line of text. */
export function LinkButton({ className, ...rest }: ComponentProps<"button">) {
  return <button type="button" {...rest} className={cx("link", className)} />;
}

export interface HoldButtonProps {
  children: string;
  holdMs: number;
  onHeld(): void;
  disabled?: boolean;
  className?: string;
}

/** Fires once it has been held down long enough, by pointer, touch or space bar; letting go starts over. */
export function HoldButton({ children, holdMs, onHeld, disabled = false, className }: HoldButtonProps) {
  const [held, setHeld] = useState(0);
  const frame = useRef(0);
  const fire = useRef(onHeld);
  fire.current = onHeld;

  const release = () => {
    cancelAnimationFrame(frame.current);
    frame.current = 0;
    setHeld(0);
  };
  const press = () => {
    if (frame.current || disabled) return;
    const started = performance.now();
    const grow = () => {
      const share = Math.min(1, (performance.now() - started) / holdMs);
      setHeld(share);
      if (share < 1) {
        frame.current = requestAnimationFrame(grow);
        return;
      }
      release();
      fire.current();
    };
    frame.current = requestAnimationFrame(grow);
  };
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  return (
    <button
      type="button"
      className={cx("button", "hold", className)}
      style={{ "--held": held } as CSSProperties}
      disabled={disabled}
      onPointerDown={press}
      onPointerUp={release}
      onPointerLeave={release}
      onPointerCancel={release}
      onBlur={release}
      onKeyDown={(event) => {
        if (event.key !== " ") return;
        event.preventDefault();
        press();
      }}
      onKeyUp={(event) => {
        if (event.key === " ") release();
      }}
      onContextMenu={(event) => event.preventDefault()}
    >
      {children}
    </button>
  );
}

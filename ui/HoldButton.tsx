/**
 * Fires once it has been held down long enough, or by an ordinary click: voice control, switches and screen readers
 * can't hold anything down.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react";
import { cx } from "./helpers/cx.ts";

export interface HoldButtonProps {
  children: string;
  holdMs: number;
  onHeld(): void;
  disabled?: boolean;
  className?: string;
}

export function HoldButton({ children, holdMs, onHeld, disabled = false, className }: HoldButtonProps) {
  const [held, setHeld] = useState(0);
  // Id of the pending animation frame, where 0 means that no hold is running. `press` relies on
  // that, so whatever ends a hold must set it back to 0.
  const frame = useRef(0);
  /** The click that ends a press which has fired already. */
  const isHeld = useRef(false);
  // Renewed on every render, so that a hold begun in an earlier render still calls the newest
  // `onHeld`.
  const fire = useRef(onHeld);
  fire.current = onHeld;

  const release = () => {
    cancelAnimationFrame(frame.current);
    frame.current = 0;
    setHeld(0);
  };
  const press = () => {
    // A second press during a hold, such as Space while the pointer is down, would start another
    // loop and overwrite the id by which the first can be cancelled.
    if (frame.current || disabled) return;
    isHeld.current = false;
    const started = performance.now();
    const grow = () => {
      // With `holdMs` 800, 200 ms give 0.25, and a late frame at 900 ms still gives 1.
      const share = Math.min(1, (performance.now() - started) / holdMs);
      setHeld(share);
      if (share < 1) {
        frame.current = requestAnimationFrame(grow);
        return;
      }
      // Resets before the callback runs, so that a callback that throws leaves no half-finished
      // hold behind.
      release();
      isHeld.current = true;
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
      onKeyDown={({ key, repeat }) => key === " " && !repeat && press()}
      onKeyUp={({ key }) => key === " " && release()}
      onClick={() => {
        // A press let go too early left `isHeld` false, so its click fires here. After a full hold
        // the click is swallowed once.
        if (!isHeld.current) onHeld();
        isHeld.current = false;
      }}
      onContextMenu={(event) => event.preventDefault()}
    >
      {children}
    </button>
  );
}

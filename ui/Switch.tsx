/** A switch that names its own state. */
import type { ComponentProps } from "react";

/**
 * Holds no state: a click reports the opposite of checked through onChange, and the switch moves
 * only when the caller passes that value back.
 */
export function Switch({
  checked,
  onChange,
  children,
  ...rest
}: Omit<ComponentProps<"button">, "onClick" | "onChange"> & {
  checked: boolean;
  onChange(checked: boolean): void;
}) {
  return (
    <button type="button" {...rest} role="switch" aria-checked={checked} onClick={() => onChange(!checked)}>
      <span className="switch__track" />
      {children}
    </button>
  );
}

/** A checkbox with its label beside it. */
import type { ComponentProps } from "react";

export function Checkbox({ children, ...input }: Omit<ComponentProps<"input">, "type">) {
  return (
    <label className="checkbox">
      <input type="checkbox" {...input} /> {children}
    </label>
  );
}

/** A round button in a colour. */
import type { ComponentProps, CSSProperties } from "react";

/**
 * Hands the colour to the stylesheet as `--dot` and spreads the remaining props last, so a
 * `className` or `style` from the caller replaces the swatch's own.
 */
export function ColorSwatch({
  color,
  checked,
  ...button
}: ComponentProps<"button"> & { color: string; checked: boolean }) {
  return (
    <button
      type="button"
      className="color-swatch"
      aria-pressed={checked}
      style={{ "--dot": color } as CSSProperties}
      {...button}
    />
  );
}

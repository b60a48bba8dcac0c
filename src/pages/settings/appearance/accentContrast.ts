/** Whether a typed colour is readable as an accent. */
import { formatDecimal } from "#common/figures.ts";
import { contrastOf, INVALID_COLOR, isHexColor, READABLE } from "../../../theme/index.ts";

/** The sentence that refuses the colour, or nothing. */
export function checkAccentContrast(hex: string, mode: string): string | undefined {
  if (!isHexColor(hex)) return INVALID_COLOR;
  const ratio = contrastOf(hex, mode === "light" ? "#ffffff" : "#0d0d0f");
  return ratio < READABLE ? `Contrast ratio ${formatDecimal(ratio)}:1 is below WCAG AA (4.5:1)` : undefined;
}

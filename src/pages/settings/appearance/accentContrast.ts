/** Whether a typed colour is readable as an accent, by the contrast ratio of WCAG 2. */
import { isHexColor } from "../../../theme/index.ts";

const LEAST_RATIO = 4.5;

function luminanceOf(hex: string): number {
  const channel = (at: number) => {
    const share = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * channel(1) + 0.7152 * channel(3) + 0.0722 * channel(5);
}

/** The sentence that refuses the colour, or nothing. */
export function checkAccentContrast(hex: string, mode: string): string | undefined {
  if (!isHexColor(hex)) return "Enter a valid hex color (e.g. #ff6b35)";
  const pair = [hex, mode === "light" ? "#ffffff" : "#0d0d0f"].map(luminanceOf);
  const ratio = (Math.max(...pair) + 0.05) / (Math.min(...pair) + 0.05);
  return ratio < LEAST_RATIO ? `Contrast ratio ${ratio.toFixed(1)}:1 is below WCAG AA (4.5:1)` : undefined;
}

/** How well one colour can be read on another: the contrast ratio of WCAG 2, from 1 to 21. */

/** What WCAG asks of text. */
export const READABLE = 4.5;

function luminanceOf(hex: string): number {
  const channel = (at: number) => {
    const share = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * channel(1) + 0.7152 * channel(3) + 0.0722 * channel(5);
}

export function contrastOf(...colors: [string, string]): number {
  const pair = colors.map(luminanceOf);
  return (Math.max(...pair) + 0.05) / (Math.min(...pair) + 0.05);
}

/** Black or white, whichever can be read better on the colour. */
export const inkOn = (hex: string): string =>
  contrastOf(hex, "#000000") >= contrastOf(hex, "#ffffff") ? "#000000" : "#ffffff";

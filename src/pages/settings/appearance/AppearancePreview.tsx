/** A small window in the look that is being chosen. */
import type { CSSProperties } from "react";
import { DENSITIES, FONT_FAMILIES, optionOf, RADII, useTheme } from "../../../theme/index.ts";

/**
 * Draws a fixed sample conversation with the density, corners and font from the shared theme state
 * and, if given, an accent that is not applied yet. The choices become CSS custom properties on
 * the outer element, so the stylesheet does the drawing and the rest of the page is unaffected.
 * Nothing inside reacts to input.
 */
export function AppearancePreview({ accentOverride }: { accentOverride: string | undefined }) {
  const { density, radius, fontFamily } = useTheme().appearance;
  // React leaves out a style whose value is `undefined`, so without an override the sample
  // inherits the page's accent. The assertion is needed because `CSSProperties` does not know
  // custom property names.
  const style = {
    "--dw-accent": accentOverride,
    "--sample-density": optionOf(DENSITIES, density, "comfortable").scale,
    "--sample-radius": optionOf(RADII, radius, "medium").size,
    "--sample-font": optionOf(FONT_FAMILIES, fontFamily, "sans").stack,
  } as CSSProperties;
  // As one labelled image, the sample is announced by its label, and its imitation field and
  // button are not offered as controls.
  return (
    <div
      className="theme-sample"
      style={style}
      role="img"
      aria-label="A sample conversation in the chosen look"
    >
      <div className="theme-sample__line">
        <span className="color-dot" /> <strong>Corvane</strong> Preview
      </div>
      <div className="theme-sample__body">
        <div className="theme-sample__side">
          <span className="color-dot" />
          <span className="theme-lines" />
        </div>
        <p className="theme-sample__box theme-sample__box--own">Summarize my last 3 Claude conversations.</p>
        <p className="theme-sample__box">
          Sure! Here are your three most recent sessions: project planning, code review, and a research
          summary. Want to dive into any of them?
        </p>
      </div>
      <div className="theme-sample__line">
        <span className="theme-sample__box theme-sample__field">Ask anything…</span>
        <span className="theme-sample__box theme-sample__box--accent">Send</span>
      </div>
      <div className="theme-sample__line">
        <span className="badge">Personal</span> · 1 context injected
      </div>
    </div>
  );
}

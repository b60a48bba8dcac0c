/** A small mock-up of the app in the theme that the form describes. */
import { type ArtifactForm, DEFAULT_ACCENT, DEFAULT_FONT } from "#common/dwp/artifactForm.ts";

/**
 * Draws a still picture of the app from a theme form, with no state of its own, so each change of
 * the form shows at the next render. The mode picks one of two fixed palettes; accent, font,
 * density and name come from the form, with defaults for what is missing.
 */
const DARK = {
  background: "#0d0d0f",
  surface: "#18181b",
  text: "#ececee",
  muted: "#a1a1aa",
  border: "#27272a",
};
const LIGHT = {
  background: "#f5f5f7",
  surface: "#ffffff",
  text: "#1d1d1f",
  muted: "#6b7280",
  border: "#e4e4e7",
};
/**
 * Only the densities that differ from the middle one are listed. "compact" gives 6px 10px, while
 * "normal" or no density falls back to 8px 14px.
 */
const PADDINGS = new Map([
  ["compact", "6px 10px"],
  ["spacious", "12px 18px"],
]);

/**
 * The texts fall back with `||`, so a cleared field counts as missing, just like an absent one.
 */
export function ThemePreview({
  form: { mode, density, accent_color, font_family, theme_name },
}: {
  form: ArtifactForm;
}) {
  // Only "light" gives the light palette. "system" and an unset mode are drawn dark, whatever the
  // device prefers.
  const { background, surface, text, muted, border } = mode === "light" ? LIGHT : DARK;
  // As a colour only: the text may come from a stranger's document, and `background` would load an address.
  const accent = { backgroundColor: accent_color || DEFAULT_ACCENT };
  // Shared by the bar, the card and the last chip, which spread it and add their own padding or
  // colour.
  const panel = { background: surface, borderColor: border };
  return (
    <div className="field">
      <span className="artifact-label">Preview</span>
      <div
        className="artifact-theme"
        role="img"
        aria-live="polite"
        aria-label="Theme preview updates as you change settings"
        style={{ background, color: text, fontFamily: font_family || DEFAULT_FONT }}
      >
        <div className="artifact-theme__bar" style={panel}>
          <span className="artifact-theme__dot" style={accent} />
          <strong>corvane</strong>
          <span style={{ color: muted }}>Chat</span>
        </div>
        <div
          className="artifact-theme__card"
          style={{ ...panel, padding: PADDINGS.get(density ?? "") ?? "8px 14px" }}
        >
          <p>How can I help?</p>
          <p style={{ color: muted }}>Ask anything</p>
        </div>
        <div className="row">
          <span className="artifact-theme__chip" style={{ ...accent, color: "#fff" }}>
            {theme_name || "My Theme"}
          </span>
          <span className="artifact-theme__chip" style={{ ...panel, color: muted }}>
            {mode || "system"} · {density || "normal"}
          </span>
        </div>
      </div>
    </div>
  );
}

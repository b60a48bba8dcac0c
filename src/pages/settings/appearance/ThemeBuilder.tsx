/** Composes a new theme beside a live sample, and stores it in this browser. */
import { Check, Eye, X } from "lucide-react";
import { type CSSProperties, useEffect, useRef, useState } from "react";
import { Button, CardHeader, IconButton, Select, SvgIcon, TextField } from "#ui/index.ts";
import {
  ACCENT_PALETTE,
  baseModeOf,
  buildThemeTokens,
  type CustomTheme,
  checkTheme,
  isHexColor,
  newCustomThemeId,
  saveCustomTheme,
  surfacesOf,
  THEME_DENSITIES,
  THEME_FONTS,
  THEME_RADII,
  type ThemeDraft,
} from "../../../theme/index.ts";
import { ErrorLine, SegmentedControl, SettingsRow } from "../parts/index.ts";
import { STORAGE_REFUSED } from "../parts/texts.ts";
import { ColorSwatch } from "./ColorSwatch.tsx";

/**
 * Edits a theme draft that belongs to the parent: each control reports changed fields upward, and
 * the new draft comes back as a prop. The tokens derived from that draft feed the surface and
 * border fields and end up in the stored theme, and the preview derives the same set for itself.
 * Saving checks the name, then the theme, then whether the browser accepted it, and stops at the
 * first problem. After success the button reads "Saved" for these 800 ms before the parent is
 * told.
 */
const SAVED_SHOWN_MS = 800;

/**
 * `as const` keeps the ids as the literals "dark" and "light", so the picked mode is more than a
 * plain string to the compiler.
 */
const BASE_MODES = [
  { id: "dark", label: "Dark" },
  { id: "light", label: "Light" },
] as const;

/**
 * Two inputs edit the same value: a native picker and a text field for typing the hex code.
 */
function ColorField({
  label,
  value,
  onChange,
}: {
  label: string;
  /**
   * May be incomplete while the user types, because the text field reports each keystroke.
   */
  value: string;
  onChange(value: string): void;
}) {
  // A native colour input needs a full hex colour, so for text such as "#12" the picker shows
  // black while the draft keeps "#12". The `pattern` marks such text as invalid but does not hold
  // it back, or nobody could type a colour digit by digit.
  return (
    <SettingsRow label={label}>
      <input
        className="color-picker"
        type="color"
        aria-label={`${label} color picker`}
        value={isHexColor(value) ? value : "#000000"}
        onChange={(event) => onChange(event.target.value)}
      />
      <input
        className="input input--code settings-number"
        aria-label={`${label} hex value`}
        maxLength={7}
        pattern="^#[0-9a-fA-F]{6}$"
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </SettingsRow>
  );
}

/**
 * The tokens are set on the sample's own element, so the draft can be seen without switching the
 * page to it.
 */
export function ThemeBuilderPreview({ draft }: { draft: ThemeDraft }) {
  const style = {
    ...buildThemeTokens(draft),
    "--sample-radius": draft.radius,
    "--sample-font": draft.fontFamily,
    "--sample-density": draft.density,
  };
  // An empty name falls back to a placeholder, in the heading and in the label alike; the draft
  // itself stays empty.
  return (
    <div
      className="theme-sample"
      style={style as CSSProperties}
      role="img"
      aria-label={`Theme preview for ${draft.name || "custom theme"}`}
    >
      <div className="theme-sample__line">
        <span className="color-dot" /> <strong>{draft.name || "My Theme"}</strong> {baseModeOf(draft)}
      </div>
      <p className="theme-sample__box">How can I help today?</p>
      <div className="theme-sample__line">
        <span className="theme-sample__box theme-sample__box--accent">Ask</span>
        <span className="theme-sample__box">Cancel</span>
      </div>
    </div>
  );
}

function AccentChoice({ draft, change }: { draft: ThemeDraft; change(fields: Partial<ThemeDraft>): void }) {
  // The label doubles as the React key, so palette labels must differ from each other and from
  // "Custom".
  const swatch = (label: string, color: string, checked: boolean, fields: Partial<ThemeDraft>) => (
    <ColorSwatch
      key={label}
      title={label}
      aria-label={`${label} accent${checked ? " (selected)" : ""}`}
      color={color}
      checked={checked}
      onClick={() => change(fields)}
    />
  );
  // The flag decides before the colour does: a custom hex that equals a palette colour still marks
  // just "Custom". Choosing "Custom" changes the flag alone, so the hex field opens with the
  // accent that was in use. A typed hex sets both `accent` and `accentDark`, whereas a palette
  // entry brings its own values.
  return (
    <>
      <SettingsRow label="Accent color">
        {ACCENT_PALETTE.map(({ label, ...colors }) =>
          swatch(label, colors.accent, !draft.hasCustomAccent && colors.accent === draft.accent, {
            ...colors,
            hasCustomAccent: false,
          }),
        )}
        {swatch(
          "Custom",
          `conic-gradient(${ACCENT_PALETTE.map(({ accent }) => accent)})`,
          draft.hasCustomAccent,
          { hasCustomAccent: true },
        )}
      </SettingsRow>
      {draft.hasCustomAccent && (
        <ColorField
          label="Custom hex"
          value={draft.accent}
          onChange={(accent) => change({ accent, accentDark: accent })}
        />
      )}
    </>
  );
}

export function ThemeBuilder({
  draft,
  onChange,
  onSaved,
  onCancel,
}: {
  draft: ThemeDraft;
  /**
   * Gets just the changed fields, so the parent has to merge them into the draft.
   */
  onChange(fields: Partial<ThemeDraft>): void;
  /**
   * Called after the theme is stored and the confirmation has been shown, not at the click.
   */
  onSaved(theme: CustomTheme): void;
  onCancel(): void;
}) {
  // `isName` decides where the text appears: at the name field, or above the buttons.
  const [problem, setProblem] = useState<{ isName?: boolean; text: string }>();
  // Also disables the button, so a second click during the delay cannot store the theme again
  // under another id.
  const [saved, setSaved] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Stops a pending `onSaved` when the builder is removed during the delay. The theme is already
  // stored by then.
  useEffect(() => () => clearTimeout(timer.current), []);
  // Surface and Border show these derived values rather than the draft's own fields, so they
  // display a colour even before the user picks one.
  const tokens = buildThemeTokens(draft);

  // Any edit clears the last problem, since it may no longer hold; the next save checks again.
  const change = (fields: Partial<ThemeDraft>) => {
    onChange(fields);
    setProblem(undefined);
  };
  const save = () => {
    // Trimmed before the check, so a name of spaces is refused. The trimmed form is what gets
    // stored.
    const name = draft.name.trim();
    if (!name) return setProblem({ isName: true, text: "Give your theme a name." });
    const refusal = checkTheme(draft);
    if (refusal) return setProblem({ text: refusal });
    // Each save makes a new id, so saving adds a theme and does not replace an earlier one of the
    // same name.
    const theme: CustomTheme = {
      id: newCustomThemeId(),
      name,
      audience: "professional",
      dark: baseModeOf(draft) === "dark",
      pickable: true,
      tokens,
    };
    // A falsy result means that the browser did not keep the theme; the builder then stays open
    // with the draft intact.
    if (!saveCustomTheme(theme)) return setProblem({ text: STORAGE_REFUSED });
    setSaved(true);
    timer.current = setTimeout(() => onSaved(theme), SAVED_SHOWN_MS);
  };

  // The base mode is read back from the draft. Picking one writes all the fields that `surfacesOf`
  // returns, so colours chosen by hand in those fields are overwritten.
  return (
    <section className="settings-card theme-builder" aria-label="Create custom theme">
      <CardHeader
        title="Create theme"
        actions={<IconButton label="Close theme builder" icon={X} onClick={onCancel} />}
      />
      <TextField
        label="Theme name"
        placeholder="My dark theme"
        maxLength={40}
        autoFocus
        error={problem?.isName && <span role="alert">{problem.text}</span>}
        value={draft.name}
        onChange={(event) => change({ name: event.target.value })}
      />
      <SettingsRow label="Base mode">
        <SegmentedControl
          ariaLabel="Base mode"
          options={BASE_MODES}
          value={baseModeOf(draft)}
          onChange={(mode) => change(surfacesOf(mode))}
        />
      </SettingsRow>
      <AccentChoice draft={draft} change={change} />
      <fieldset className="stack">
        <legend className="note">Surface colors</legend>
        <ColorField label="Background" value={draft.bg} onChange={(bg) => change({ bg })} />
        <ColorField
          label="Surface"
          value={tokens["--dw-surface"] ?? ""}
          onChange={(surface) => change({ surface })}
        />
        <ColorField
          label="Border"
          value={tokens["--dw-border"] ?? ""}
          onChange={(border) => change({ border })}
        />
      </fieldset>
      <SettingsRow label="Corner radius">
        <SegmentedControl
          ariaLabel="Corner radius"
          options={THEME_RADII}
          value={draft.radius}
          onChange={(radius) => change({ radius })}
        />
      </SettingsRow>
      <SettingsRow label="Density">
        <SegmentedControl
          ariaLabel="Theme density"
          options={THEME_DENSITIES}
          value={draft.density}
          onChange={(density) => change({ density })}
        />
      </SettingsRow>
      <SettingsRow label="Font">
        <Select<string>
          aria-label="Font"
          options={THEME_FONTS}
          value={draft.fontFamily}
          onPick={(fontFamily) => change({ fontFamily })}
        />
      </SettingsRow>
      <div className="theme-builder__preview">
        <p className="row note">
          <SvgIcon of={Eye} small /> Preview
        </p>
        <ThemeBuilderPreview draft={draft} />
      </div>
      {problem && !problem.isName && <ErrorLine text={problem.text} />}
      <div className="row">
        <Button variant="primary" disabled={saved} onClick={save}>
          {saved && <SvgIcon of={Check} small />}
          {saved ? "Saved" : "Save theme"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
    </section>
  );
}

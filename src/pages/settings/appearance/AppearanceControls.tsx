/** The accent, and the rows for type, spacing and corners. Every choice applies at once. */
import { Lock } from "lucide-react";
import { useState } from "react";
import { Button, SvgIcon } from "#ui/index.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import {
  ACCENTS,
  type AppearanceState,
  type ColorTheme,
  DENSITIES,
  type FontSize,
  RADII,
  useTheme,
} from "../../../theme/index.ts";
import { ErrorLine, SegmentedControl, SettingsCard, SettingsRow, SettingsSlider } from "../parts/index.ts";
import { checkAccentContrast } from "./accentContrast.ts";
import { ColorSwatch } from "./ColorSwatch.tsx";

/**
 * Lets the user change the accent, font, spacing, corners and line height, writing each valid
 * choice straight into the shared theme state from `useTheme`. Each write spreads the current
 * appearance and replaces the fields it concerns, so the other settings survive. A custom accent
 * takes a detour: its typed text is held by the parent, and it reaches the theme after the
 * contrast check on submit. Fields locked by an admin are shown with a lock and cannot be changed
 * here.
 */
export type LockableField = "colorTheme" | "fontFamily" | "fontSize";

/**
 * Serves both as the tooltip of the lock icon and as the text that replaces the font size slider.
 */
const LOCKED = "Locked by admin";

/**
 * The `id` is what gets stored in the appearance, and the label is just shown. Changing an id
 * leaves stored choices without a matching option.
 */
const FONT_CHOICES = [
  { id: "sans", label: "Inter" },
  { id: "system", label: "System" },
  { id: "serif", label: "Crimson Pro" },
  { id: "mono", label: "JetBrains Mono" },
];

/**
 * The ids are strings because the row compares them with `String(appearance[field])`, so a value
 * must be spelled exactly like this to show as chosen.
 */
const LINE_HEIGHTS = [
  { id: "1.4", label: "Tight" },
  { id: "1.5", label: "Normal" },
  { id: "1.65", label: "Relaxed" },
  { id: "1.8", label: "Airy" },
];

/** Where the slider stands for each size, and the last position that still means it. */
const FONT_STEPS: readonly { size: FontSize; px: number; upTo: number }[] = [
  { size: "s", px: 14, upTo: 14 },
  { size: "m", px: 16, upTo: 16 },
  { size: "l", px: 18, upTo: 18 },
  { size: "xl", px: 20, upTo: 21 },
  { size: "xxl", px: 24, upTo: 24 },
];

/**
 * Offsets into `FONT_STEPS`, not pixels. Keys that are absent here, such as Home and End, keep the
 * slider's native behaviour.
 */
const ARROW_STEPS: Record<string, number> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/**
 * The slider moves by single pixels, but there are five sizes, so a position takes the first step
 * whose `upTo` is not below it. Position 17 gives "l" and the thumb settles at 18; 21 still gives
 * "xl", shown at 20; 22 gives "xxl" at 24. `FONT_STEPS` must stay sorted by `upTo` for this search
 * to work.
 */
function FontSizeSlider() {
  const { appearance, setAppearance } = useTheme();
  const found = FONT_STEPS.findIndex(({ size }) => size === appearance.fontSize);
  // An unknown stored size is treated as "m", so the thumb stands at 16 and the arrow keys count
  // from there.
  const index = found < 0 ? 1 : found;
  // An arrow key at either end asks for index -1 or 5, which is `undefined`; the guard then leaves
  // the size alone.
  const choose = (step: { size: FontSize } | undefined) =>
    step && setAppearance({ ...appearance, fontSize: step.size });
  return (
    <SettingsSlider
      ariaLabel="Base size"
      min={12}
      max={24}
      step={1}
      unit="px"
      value={FONT_STEPS[index]?.px ?? 16}
      onChange={(position) => choose(FONT_STEPS.find(({ upTo }) => position <= upTo))}
      // An arrow key goes to the next size: one pixel further would snap back to this one.
      onKeyDown={(event) => {
        const step = ARROW_STEPS[event.key];
        if (!step) return;
        // Runs before the step is looked up, so the browser's own one-pixel move is held back at
        // the ends of the list as well.
        event.preventDefault();
        choose(FONT_STEPS[index + step]);
      }}
    />
  );
}

const choicesOf = (table: Record<string, { label: string }>) =>
  Object.entries(table).map(([id, { label }]) => ({ id, label }));

/**
 * This is display alone: whoever calls it must also disable or leave out the control.
 */
const withLock = (title: string, locked: boolean) => (
  <span className="row">
    {title}
    {locked && (
      <span title={LOCKED}>
        <SvgIcon of={Lock} small />
      </span>
    )}
  </span>
);

export function AccentCard({
  locked,
  hex,
  onType,
}: {
  locked: boolean;
  /**
   * The raw text of the input, so it can be half typed or no colour at all.
   */
  hex: string;
  onType(hex: string): void;
}) {
  const { appearance, setAppearance } = useTheme();
  // Keeps the refused text along with the reason. The message shows while the input still holds
  // that same text, so editing hides it and no extra reset is needed.
  const [refusal, setRefusal] = useState<{ hex: string; text: string }>();

  // A refused colour leaves the accent in use untouched. The check depends on the mode: in "light"
  // the colour is measured against white, otherwise against #0d0d0f, so a colour accepted in one
  // mode may be refused in the other.
  const apply = () => {
    const text = checkAccentContrast(hex, appearance.theme);
    setRefusal(text ? { hex, text } : undefined);
    if (!text) setAppearance({ ...appearance, customAccent: hex });
  };

  // A custom accent outranks the swatches: none is marked while one is set, and picking a swatch
  // has to clear it with `null`.
  return (
    <SettingsCard title={withLock("Accent color", locked)}>
      <div className="row">
        {Object.entries(ACCENTS).map(([key, { label, accent }]) => (
          <ColorSwatch
            key={key}
            title={label}
            aria-label={label}
            color={accent}
            checked={key === appearance.colorTheme && !appearance.customAccent}
            disabled={locked}
            onClick={() =>
              setAppearance({ ...appearance, colorTheme: key as ColorTheme, customAccent: null })
            }
          />
        ))}
      </div>
      {!locked && (
        <form className="row" onSubmit={onSubmit(apply)}>
          <input
            className="input input--code settings-number"
            aria-label="Custom accent color"
            placeholder="#6366f1"
            maxLength={7}
            value={hex}
            onChange={(event) => onType(event.target.value)}
          />
          <Button type="submit">Apply</Button>
          {appearance.customAccent && <span className="note">In use: {appearance.customAccent}</span>}
        </form>
      )}
      {refusal?.hex === hex && <ErrorLine text={refusal.text} />}
    </SettingsCard>
  );
}

/**
 * The font rows look up their own locks. The "colorTheme" lock is not read here, since the accent
 * card takes it as a prop.
 */
export function TypeAndSpacingRows({ lockedFields }: { lockedFields: ReadonlySet<LockableField> }) {
  const { appearance, setAppearance } = useTheme();

  // Builds a row for any field whose options are plain ids. The chosen id is written under the
  // computed key, so `options` must hold values that are valid for `field`.
  const choiceRow = (
    label: string,
    field: keyof AppearanceState,
    options: { id: string; label: string }[],
    locked = false,
  ) => (
    <SettingsRow label={withLock(label, locked)}>
      <SegmentedControl
        ariaLabel={label}
        options={options}
        value={String(appearance[field])}
        disabled={locked}
        onChange={(value) => setAppearance({ ...appearance, [field]: value })}
      />
    </SettingsRow>
  );

  return (
    <section className="settings-card">
      {choiceRow("Font family", "fontFamily", FONT_CHOICES, lockedFields.has("fontFamily"))}
      <SettingsRow label={withLock("Font size", lockedFields.has("fontSize"))} hint="Base size">
        {lockedFields.has("fontSize") ? LOCKED : <FontSizeSlider />}
      </SettingsRow>
      {choiceRow("Density", "density", choicesOf(DENSITIES))}
      {choiceRow("Border radius", "radius", choicesOf(RADII))}
      {choiceRow("Line height", "lineHeight", LINE_HEIGHTS)}
    </section>
  );
}

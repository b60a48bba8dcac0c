/** The appearance section. Every change shows at once, and its preview wears the same look. */
import { LinkButton, Mark, Segments, SwitchRow } from "#ui/index.ts";
import {
  APPEARANCE_OPTIONS,
  DEFAULT_APPEARANCE,
  type DesktopAppearance,
  normaliseAppearance,
} from "./appearance.ts";

/**
 * Draws one row of choices for each entry of APPEARANCE_OPTIONS, then a switch for motion and a
 * link that resets everything. It keeps no state: each pick is merged into the given value and
 * handed to onChange as a complete appearance, and the controls show it once it comes back as the
 * new value.
 */
interface AppearanceInput {
  value: DesktopAppearance;
  onChange(appearance: DesktopAppearance): void;
}

export function AppearanceControls({ value, onChange }: AppearanceInput) {
  // The new fields come last and so win over the current ones. They are typed loosely, and
  // normaliseAppearance is what holds them to the table. Resetting works the same way, because
  // DEFAULT_APPEARANCE names every field.
  const change = (fields: object) => onChange(normaliseAppearance({ ...value, ...fields }));
  return (
    <div className="appearance">
      <div className="appearance__preview card" aria-hidden="true">
        <Mark of="Corvane" large />
        <div>
          <strong className="named">Context stays visible.</strong>
          <p>Vendor, privacy, and provenance remain legible at your chosen size.</p>
        </div>
      </div>
      {APPEARANCE_OPTIONS.map(({ field, legend, options }) => (
        <Segments
          key={field}
          legend={legend}
          value={value[field] as string}
          options={options}
          onPick={(chosen) => change({ [field]: chosen })}
        />
      ))}
      <SwitchRow
        title="Reduce motion"
        note="Limit transitions and animated feedback."
        checked={value.reduceMotion}
        onChange={(reduceMotion) => change({ reduceMotion })}
      />
      <footer>
        <LinkButton onClick={() => change(DEFAULT_APPEARANCE)}>Reset to defaults</LinkButton>
      </footer>
    </div>
  );
}

/** How the user weighs spend against quality, as a note in this browser. */
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { LocalPanel } from "./local/LocalPanel.tsx";
import { SegmentedControl, SettingsCard, SettingsRow, SettingsSlider } from "./parts/index.ts";

/**
 * Both sliders start in the middle of the scale from 0 to 10. With 5 and 5 neither limit in
 * `describePick` is reached, so the preview begins as “Balanced”, like the mode.
 */
const DEFAULTS = { priority: 5, quality: 5, mode: "balanced" };
const SCALE = { min: 0, max: 10, step: 1 };

const MODES = [
  { id: "cheap", label: "Cheap" },
  { id: "balanced", label: "Balanced" },
  { id: "quality", label: "Quality" },
];

/**
 * Quality is asked first and so wins when both are high: a priority of 9 with a quality of 8 gives
 * “Quality”. With a quality of 7 the same priority gives “Cheap”. Below 8 on both sides it is
 * “Balanced”.
 */
function describePick(priority: number, quality: number): string {
  if (quality >= 8) return "Quality (premium model, full context, slower)";
  if (priority >= 8) return "Cheap (smallest viable model, minimal context)";
  return "Balanced (right-sized model, smart context)";
}

/**
 * `LocalPanel` holds the values and passes them to the function below together with `change`. Each
 * control hands over its own field alone and relies on the panel to keep the other two. The
 * preview is worked out from the two sliders on each render and is not stored. The field names
 * must match those in `DEFAULTS`.
 */
export default function CostVsQuality() {
  return (
    <LocalPanel
      title="Cost versus quality"
      subtitle="How Corvane balances spend against output quality for every chat."
      storageKey="cost_vs_quality"
      working={{ label: "the AI mode in Context", path: advancedAddress("context") }}
      defaults={DEFAULTS}
    >
      {({ priority, quality, mode }, change) => (
        <>
          <SettingsCard
            title="Priority"
            hint="Higher = cheaper, faster, smaller models. Lower = better models, slower."
          >
            <SettingsRow label="Priority" hint={`${priority} / 10`}>
              <SettingsSlider
                {...SCALE}
                ariaLabel="Priority slider"
                value={priority}
                onChange={(next) => change({ priority: next })}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard
            title="Quality"
            hint="Higher = always reach for premium models. Lower = thrifty defaults."
          >
            <SettingsRow label="Quality" hint={`${quality} / 10`}>
              <SettingsSlider
                {...SCALE}
                ariaLabel="Quality slider"
                value={quality}
                onChange={(next) => change({ quality: next })}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard title="Mode preset" hint="A quick-pick that overrides both sliders.">
            <SettingsRow label="Routing mode">
              <SegmentedControl
                ariaLabel="Mode preset"
                options={MODES}
                value={mode}
                onChange={(next) => change({ mode: next })}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard title="Live preview" hint="Corvane will pick:">
            <p className="named">{describePick(priority, quality)}</p>
          </SettingsCard>
        </>
      )}
    </LocalPanel>
  );
}

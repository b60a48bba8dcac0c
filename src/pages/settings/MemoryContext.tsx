/** How much past context the user wishes in a prompt, as a note in this browser. */
import { SwitchRow } from "#ui/index.ts";
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { LocalPanel } from "./local/LocalPanel.tsx";
import { SegmentedControl, SettingsCard, SettingsRow, SettingsSlider } from "./parts/index.ts";

/**
 * Shows the controls for past context and hands their values to `LocalPanel`, which supplies the
 * current values and a `change` function to the render callback below. These defaults give the
 * shape of the record kept under "memory_context". Each control reads one field and passes back an
 * object with that field alone, so the panel has to merge it into the rest. The panel is also
 * given the name and address of a related setting in Context.
 */
const DEFAULTS = {
  inject_past_context: true,
  retrieval_strategy: "smart",
  context_window_k: 32,
  remember_across_conversations: false,
};

/**
 * The ids are the values that get stored, the labels are only for display. The default strategy,
 * "smart", must remain among the ids, or the control would start with no option that matches.
 */
const STRATEGIES = [
  { id: "full", label: "Full" },
  { id: "summary", label: "Summary" },
  { id: "smart", label: "Smart" },
  { id: "none", label: "None" },
];

/**
 * The slider works in whole thousands from 0 to 100, and the hint adds the unit: the default 32
 * reads "32k tokens". Whoever uses the stored number must scale it in the same way.
 */
export default function MemoryContext() {
  return (
    <LocalPanel
      title="Retrieval"
      subtitle="How much of your conversation history Corvane injects into each new prompt."
      storageKey="memory_context"
      working={{ label: "“Default behavior for every prompt” in Context", path: advancedAddress("context") }}
      defaults={DEFAULTS}
    >
      {(prefs, change) => (
        <>
          <SettingsCard title="Past context">
            <SwitchRow
              title="Inject past context"
              note="Include earlier messages in this conversation when answering."
              checked={prefs.inject_past_context}
              onChange={(inject_past_context) => change({ inject_past_context })}
            />
            <SettingsRow label="Retrieval strategy" hint="How aggressive past-context inclusion is.">
              <SegmentedControl
                ariaLabel="Retrieval strategy"
                options={STRATEGIES}
                value={prefs.retrieval_strategy}
                onChange={(retrieval_strategy) => change({ retrieval_strategy })}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard title="Context window" hint="Maximum tokens reserved for past context per request.">
            <SettingsRow label="Window size" hint={`${prefs.context_window_k}k tokens`}>
              <SettingsSlider
                ariaLabel="Context window size"
                min={0}
                max={100}
                step={1}
                value={prefs.context_window_k}
                onChange={(context_window_k) => change({ context_window_k })}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard title="Memory across conversations">
            <SwitchRow
              title="Remember across conversations"
              note="Use facts from other conversations when relevant."
              checked={prefs.remember_across_conversations}
              onChange={(remember_across_conversations) => change({ remember_across_conversations })}
            />
          </SettingsCard>
        </>
      )}
    </LocalPanel>
  );
}

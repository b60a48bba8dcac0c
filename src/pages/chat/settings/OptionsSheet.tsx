/** The conversation's model, mode and settings on a phone, whose composer has no room for them. */
import { Link } from "react-router";
import { BottomSheet } from "../../../components/BottomSheet.tsx";
import { ComposerModelPicker } from "../models/ComposerModelPicker.tsx";
import ChatSettingsChips from "./ChatSettingsChips.tsx";
import { useModeChoice } from "./ModePicker.tsx";

/**
 * Stacks the model picker, the modes as radio buttons, a link to all modes and the settings chips
 * in one bottom sheet. The modes come from the same hook as the select elsewhere, so both show
 * equal texts and costs and change the mode through the same command. Picking a mode leaves the
 * sheet open, while following the link calls onClose.
 */
export default function OptionsSheet({ onClose }: { onClose(): void }) {
  const { current, modes, choose } = useModeChoice();
  return (
    <BottomSheet open title="Model and mode" onClose={onClose}>
      <div className="stack">
        <p className="row">
          <ComposerModelPicker holdsOptions={false} optionsOpen={false} onOptionsClose={() => {}} />
        </p>
        <div role="radiogroup" aria-label="Mode" className="mode-sheet">
          {modes.map(({ id, text, tooltip }) => (
            <label key={id} className="checkbox" title={tooltip}>
              <input type="radio" name="chat-mode" checked={id === current} onChange={() => choose(id)} />{" "}
              {text}
            </label>
          ))}
        </div>
        <Link to="/app/chat/modes" onClick={onClose}>
          All modes
        </Link>
        <ChatSettingsChips />
      </div>
    </BottomSheet>
  );
}

/** The conversation's mode and settings on a phone, whose composer has no model picker to hold them. */
import { BottomSheet } from "../../../components/BottomSheet.tsx";
import ChatSettingsChips from "./ChatSettingsChips.tsx";
import { useModeChoice } from "./ModePicker.tsx";

export default function OptionsSheet({ onClose }: { onClose(): void }) {
  const { current, modes, choose } = useModeChoice();
  return (
    <BottomSheet open title="Mode" onClose={onClose}>
      <div className="stack">
        <div role="radiogroup" aria-label="Mode" className="mode-sheet">
          {modes.map(({ id, text, tooltip }) => (
            <label key={id} className="checkbox" title={tooltip}>
              <input type="radio" name="chat-mode" checked={id === current} onChange={() => choose(id)} />{" "}
              {text}
            </label>
          ))}
        </div>
        <ChatSettingsChips />
      </div>
    </BottomSheet>
  );
}

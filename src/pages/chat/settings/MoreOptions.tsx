/** What the model picker holds besides models, for everybody: how the conversation is answered, and its settings. */
import { Link } from "react-router";
import ChatSettingsChips from "./ChatSettingsChips.tsx";
import { ModePicker } from "./ModePicker.tsx";

export function MoreOptions({ onLeave }: { onLeave(): void }) {
  return (
    <div className="stack">
      <p className="row">
        <ModePicker />
        <Link to="/app/chat/modes" onClick={onLeave}>
          All modes
        </Link>
      </p>
      <ChatSettingsChips />
    </div>
  );
}

/** The panels beside the chat, in one piece of code that comes after the first sight of the page. */
import { RightRailPanel } from "./RightRailPanel.tsx";
import { RunSettingsPanel } from "./RunSettingsPanel.tsx";

export type ChatPanelName = "inspector" | "run settings";

export default function ChatPanel({ name }: { name: ChatPanelName }) {
  return name === "inspector" ? <RightRailPanel /> : <RunSettingsPanel />;
}

/** Chooses the way in which the conversation is answered: by one model, by several, in a debate. */

import { ChevronDown } from "lucide-react";
import type { ChatMode } from "#common/chat/wire.ts";
import { vendorLabel } from "#common/vendors.ts";
import { SvgIcon } from "#ui/index.ts";
import { costMultiplier } from "../../../lib/chat/modeCosts.ts";
import { CHAT_MODES, type ChatModeEntry, findModeEntry, type ModeConfig } from "../../../lib/chat/modes.ts";
import { chooseMode } from "../controller/settingsCommands.ts";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import "./settings.css";

/**
 * Turns the known chat modes and the account's mode configuration into labelled choices, and pairs
 * them with the current mode and a way to change it. The hook does this work and the select only
 * draws the result, so another control can offer the same choices.
 */
function describeMode({ id, label, tip }: ChatModeEntry, config: ModeConfig = {}) {
  const { count, vendors } = config[id] ?? {};
  // The count is undefined when the account configures none for this mode. With label "X", count 3
  // and cost 4 the text becomes "X ×3 · 4×"; a cost of 1 or less leaves the bare label, though the
  // tooltip still names the count.
  const cost = costMultiplier(id, count);
  return {
    id,
    text: cost > 1 ? `${label}${count ? ` ×${count}` : ""} · ${cost}×` : label,
    tooltip: `${tip}${vendors?.length ? ` Vendors: ${vendors.map(vendorLabel).join(", ")}.` : ""}${count ? ` Participants: ${count}.` : ""}`,
  };
}

export function useModeChoice() {
  const page = useChatPage();
  // Without an account this is undefined, and describeMode falls back to an empty configuration.
  const config = usePageState(({ account }) => account?.mode_config);
  return {
    current: useConversationState(({ settings }) => findModeEntry(settings.chatMode).id),
    modes: CHAT_MODES.map((entry) => describeMode(entry, config)),
    choose: (mode: ChatMode) => chooseMode(page, mode),
  };
}

export function ModePicker() {
  const { current, modes, choose } = useModeChoice();
  return (
    <label className="mode-picker">
      <span className="note">Mode:</span>
      <span className="select select--quiet">
        <select value={current} onChange={({ target }) => choose(target.value as ChatMode)}>
          {modes.map(({ id, text, tooltip }) => (
            <option key={id} value={id} title={tooltip}>
              {text}
            </option>
          ))}
        </select>
        <SvgIcon of={ChevronDown} small />
      </span>
    </label>
  );
}

/** The conversation's settings in one row: profile, tone, length, privacy, memory and verification. */
import { Check, ChevronDown, Globe } from "lucide-react";
import { useState } from "react";
import { capitalize } from "#common/text.ts";
import { Chip, cx, Menu, MenuItem, Popover, SvgIcon } from "#ui/index.ts";
import {
  LENGTH_OPTIONS,
  MEMORY_STRATEGY_OPTIONS,
  PRIVACY_MODE_OPTIONS,
  type SettingOption,
  TONE_OPTIONS,
} from "../../../lib/chat/composerOptions.ts";
import { savePromptPrefs } from "../../../lib/preferences/promptPrefs.ts";
import { useConversationSettings, usePageState } from "../state/context.ts";
import { PersonaSwitcher } from "./PersonaSwitcher.tsx";
import "./settings.css";

/**
 * Draws a row of controls that show the conversation's settings and write them back. Tone, length,
 * privacy and memory share one generic chip, which opens a popover menu and hands the picked value
 * to its callback; the row wraps that value in a one-key object and passes it to the settings
 * hook's change function. The chip's own state is only whether its menu is open, so its text
 * follows the value it is given. Web search takes another path: it is read from the page's
 * preferences and saved through the preferences module, not with the conversation's settings.
 */
function SettingChip<T extends string>({
  label,
  value,
  usual,
  options,
  onChange,
}: {
  label: string;
  value: T;
  /** Any other value marks the chip as changed. */
  usual: T;
  /**
   * Shown in the order given. The values must differ from one another, because they serve as React
   * keys for the menu items.
   */
  options: readonly SettingOption<T>[];
  onChange(value: T): void;
}) {
  const [open, setOpen] = useState(false);
  // A value that no option carries leaves this undefined. The chip then shows the value itself,
  // capitalized, and no item is checked, since no option equals undefined.
  const selected = options.find((option) => option.value === value);
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label={label}
      className="setting-chip__list"
      trigger={
        <Chip className={cx(value !== usual && "setting-chip--changed")} aria-haspopup="menu">
          <span className="note">{label}:</span> {selected?.label ?? capitalize(value)}{" "}
          <SvgIcon of={ChevronDown} small />
        </Chip>
      }
    >
      <Menu label={label}>
        {options.map((option) => (
          <MenuItem
            key={option.value}
            title={option.label}
            note={option.hint}
            checked={option === selected}
            end={option === selected && <SvgIcon of={Check} small />}
            onPick={() => {
              // Runs on a pick of the checked option too, which reports the same value again.
              onChange(option.value);
              // The popover's open state is held here, so the pick has to reset it for the menu to
              // close.
              setOpen(false);
            }}
          />
        ))}
      </Menu>
    </Popover>
  );
}

export default function ChatSettingsChips() {
  // Each control passes an object with only its own key, such as { tone }, so change must be given
  // partial settings. The verify chip sends the opposite of the value last rendered.
  const [settings, change] = useConversationSettings();
  const webSearch = usePageState(({ prefs }) => prefs.webSearch);
  return (
    <div className="setting-chips">
      <PersonaSwitcher />
      <SettingChip
        label="Tone"
        options={TONE_OPTIONS}
        usual="match"
        value={settings.tone}
        onChange={(tone) => change({ tone })}
      />
      <SettingChip
        label="Length"
        options={LENGTH_OPTIONS}
        usual="auto"
        value={settings.lengthTarget}
        onChange={(lengthTarget) => change({ lengthTarget })}
      />
      <SettingChip
        label="Privacy"
        options={PRIVACY_MODE_OPTIONS}
        usual="smart"
        value={settings.composerPrivacy}
        onChange={(composerPrivacy) => change({ composerPrivacy })}
      />
      <SettingChip
        label="Memory"
        options={MEMORY_STRATEGY_OPTIONS}
        usual="smart"
        value={settings.contextStrategy}
        onChange={(contextStrategy) => change({ contextStrategy })}
      />
      <Chip
        checked={webSearch}
        title="The model may search the web for its answer"
        onClick={() => savePromptPrefs({ webSearch: !webSearch })}
      >
        <SvgIcon of={Globe} small /> Web search
      </Chip>
      <Chip
        checked={settings.verifyMode}
        title="Verify AI responses: three other models answer each question too, in about five more calls"
        onClick={() => change({ verifyMode: !settings.verifyMode })}
      >
        <SvgIcon of={Check} small /> Verify
      </Chip>
    </div>
  );
}

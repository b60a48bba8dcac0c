/** The menu that sets the conversation's privacy mode. */
import { Check, ChevronDown, Cloud, EyeOff, Lock } from "lucide-react";
import { useState } from "react";
import { Button, cx, Menu, MenuItem, Popover, SvgIcon } from "#ui/index.ts";
import { PRIVACY_MODE_OPTIONS } from "../../../lib/chat/composerOptions.ts";
import { useConversationSettings } from "../state/context.ts";

/**
 * Shows the conversation's privacy mode on a button and offers all modes in a menu above it.
 * Button and check mark both follow the stored setting, so a pick only has to write that setting
 * and close the menu. The icons are keyed by mode: one added to PRIVACY_MODE_OPTIONS needs its
 * icon here as well.
 */
const PRIVACY_ICONS = { smart: Cloud, private: Lock, incognito: EyeOff };

export function PrivacyModePicker() {
  const [{ composerPrivacy: privacy }, change] = useConversationSettings();
  const [open, setOpen] = useState(false);
  // A value that is not among the options borrows the label and hint of the first one, so
  // `current` is there to read as long as the list is not empty.
  const current = PRIVACY_MODE_OPTIONS.find(({ value }) => value === privacy) ?? PRIVACY_MODE_OPTIONS[0];

  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Privacy mode"
      side="top"
      align="end"
      trigger={
        <Button
          small
          variant={privacy === "smart" ? "quiet" : "plain"}
          className={cx(privacy !== "smart" && "composer__changed")}
          aria-haspopup="menu"
          aria-label={`Privacy mode: ${current.label}`}
          title={current.hint}
        >
          <SvgIcon of={PRIVACY_ICONS[privacy]} small /> {current.label} <SvgIcon of={ChevronDown} small />
        </Button>
      }
    >
      <Menu label="Privacy mode">
        {PRIVACY_MODE_OPTIONS.map(({ value, label, hint }) => (
          <MenuItem
            key={value}
            title={label}
            note={hint}
            checked={value === privacy}
            start={<SvgIcon of={PRIVACY_ICONS[value]} small />}
            end={value === privacy && <SvgIcon of={Check} small />}
            onPick={() => {
              change({ composerPrivacy: value });
              // The popover is controlled by this state, so the pick itself has to close it.
              setOpen(false);
            }}
          />
        ))}
      </Menu>
    </Popover>
  );
}

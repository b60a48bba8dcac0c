/** The drop-down that chooses how far back a usage page looks. The page holds the value. */
import { Calendar, Check, ChevronDown } from "lucide-react";
import { useState } from "react";
import { Button, Menu, MenuItem, Popover, SvgIcon } from "#ui/index.ts";
import { findTimeRange, TIME_RANGES, type TimeRangeId } from "../lib/timeRanges.ts";
import "./TimeRangePicker.css";

export function TimeRangePicker({
  value = "30d",
  onChange,
}: {
  /**
   * Any string is accepted. One that equals no listed id leaves every item unchecked, while the
   * button's label is still whatever `findTimeRange` returns for it.
   */
  value?: string;
  onChange?(id: TimeRangeId): void;
}) {
  // The popover is controlled, so this state has to follow both its own open and close requests
  // and a pick from the menu.
  const [open, setOpen] = useState(false);
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Time range"
      align="start"
      className="time-range-list"
      trigger={
        <Button small className="time-range-button">
          <SvgIcon of={Calendar} small /> {findTimeRange(value).label} <SvgIcon of={ChevronDown} small />
        </Button>
      }
    >
      <Menu label="Time ranges">
        {TIME_RANGES.map(({ id, label }) => (
          <MenuItem
            key={id}
            title={label}
            checked={id === value}
            end={id === value && <SvgIcon of={Check} small />}
            onPick={() => {
              // Called even when the range that is already chosen is picked again. Without a
              // handler the pick only closes the list.
              onChange?.(id);
              setOpen(false);
            }}
          />
        ))}
      </Menu>
    </Popover>
  );
}

/** The activity log's filters, each a small button with a list under it. */
import { Check, ChevronDown } from "lucide-react";
import { useState } from "react";
import type { ActivityPage } from "#common/api/usage/activity.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Chip, Menu, MenuItem, Popover, SvgIcon } from "#ui/index.ts";
import {
  type ActivityFilters,
  COST_BUCKETS,
  hasActiveFilter,
  NO_FILTERS,
  TASK_CLASSES,
} from "./activityFilters.ts";
import "../usage.css";

type Options = readonly { id: string; label: string }[];

interface FilterMenuProps {
  label: string;
  /**
   * The text after the label on the closed button. The two wrappers below work it out, since it
   * depends on whether one or several entries can be chosen.
   */
  shown: string;
  options: Options;
  /**
   * Ids of options. A filter with a single choice passes a list of one, so both kinds can be
   * checked in the same way.
   */
  chosen: readonly string[];
  multiple?: boolean;
  onPick(id: string): void;
}

/**
 * Draws the button and the list for both kinds of filter. Its only state is whether the popover is
 * open; what is chosen comes from the props, and a pick is reported by id.
 */
function FilterMenu({ label, shown, options, chosen, multiple = false, onPick }: FilterMenuProps) {
  const [open, setOpen] = useState(false);
  // "all" is the neutral id of the filters with a single choice, so a list holding only "all"
  // doesn't count as active. A multiple choice has no such entry: it is active as soon as it holds
  // an id, and `some` gives false for an empty list.
  const isActive = chosen.some((id) => id !== "all");
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label={label}
      className="usage-popover"
      trigger={
        <Chip checked={isActive}>
          {label}: {shown} <SvgIcon of={ChevronDown} small />
        </Chip>
      }
    >
      <Menu label={`${label} choices`}>
        {options.map((option) => (
          <MenuItem
            key={option.id}
            title={option.label}
            role={multiple ? "menuitemcheckbox" : "menuitemradio"}
            checked={chosen.includes(option.id)}
            end={chosen.includes(option.id) && <SvgIcon of={Check} small />}
            onPick={() => {
              onPick(option.id);
              // `multiple` serves as the new open state: a list with several choices stays open
              // for the next pick, and one with a single choice closes.
              setOpen(multiple);
            }}
          />
        ))}
      </Menu>
    </Popover>
  );
}

/**
 * `value` and `onChange` match what `bind` in FilterBar returns, so its result can be spread
 * straight into either filter.
 */
type FilterProps<Value> = { label: string; options: Options; value: Value; onChange(value: Value): void };

function FilterSelect({ value, onChange, ...menu }: FilterProps<string>) {
  const shown = (menu.options.find(({ id }) => id === value) ?? menu.options[0])?.label ?? "";
  return <FilterMenu {...menu} shown={shown} chosen={[value]} onPick={onChange} />;
}

/**
 * Shows "Any" when nothing is chosen, the label when one entry is, and a count above that, such as
 * "2 selected".
 */
function FilterMultiSelect({ value, onChange, ...menu }: FilterProps<readonly string[]>) {
  const only = menu.options.find(({ id }) => id === value[0])?.label ?? "Any";
  // A pick adds a missing id at the end and removes one that is there, so picking "translation"
  // twice leads back to the start. Either way a new array goes out, and the one in the props is
  // left untouched.
  const toggle = (id: string) =>
    onChange(value.includes(id) ? value.filter((other) => other !== id) : [...value, id]);
  return (
    <FilterMenu
      {...menu}
      multiple
      shown={value.length > 1 ? `${value.length} selected` : only}
      chosen={value}
      onPick={toggle}
    />
  );
}

const asOptions = (ids: readonly string[]) => ids.map((id) => ({ id, label: id }));
/**
 * The id has to stay "all", because both FilterMenu and toActivityQuery take it to mean that
 * nothing is filtered.
 */
const ANY_CONTEXT = { id: "all", label: "Any context" };

export interface FilterBarProps {
  filters: ActivityFilters;
  /** What the period's calls have. */
  choices: ActivityPage["choices"];
  onChange(filters: ActivityFilters): void;
}

/**
 * Holds no filters itself: each change goes out as a whole new ActivityFilters object. The vendors
 * offered are those of the period joined with those already chosen, and the Set drops repeats.
 * Without the chosen ones, a vendor with no calls in a newly picked period would vanish from the
 * list and could no longer be unticked there. As long as `choices` is missing, only the chosen
 * vendors and the neutral context are offered.
 */
export function FilterBar({ filters, choices, onChange }: FilterBarProps) {
  // Links one field of the filters to a control, and copies the other fields so that a change in
  // one filter keeps the rest.
  const bind = <Name extends keyof ActivityFilters>(name: Name) => ({
    value: filters[name],
    onChange: (value: ActivityFilters[Name]) => onChange({ ...filters, [name]: value }),
  });
  return (
    <div className="row">
      <span className="note">Filter</span>
      <FilterMultiSelect
        label="Vendor"
        options={[...new Set([...(choices?.vendors ?? []), ...filters.vendors])].map((id) => ({
          id,
          label: vendorLabel(id),
        }))}
        {...bind("vendors")}
      />
      <FilterMultiSelect label="Task class" options={asOptions(TASK_CLASSES)} {...bind("taskClasses")} />
      <FilterSelect label="Cost" options={COST_BUCKETS} {...bind("cost")} />
      <FilterSelect
        label="Context"
        options={[ANY_CONTEXT, ...(choices?.contexts ?? [])]}
        {...bind("context")}
      />
      <Chip
        checked={filters.redactedOnly}
        onClick={() => onChange({ ...filters, redactedOnly: !filters.redactedOnly })}
      >
        <span aria-hidden="true">{filters.redactedOnly ? "✓" : "○"}</span> Redactions only
      </Chip>
      {hasActiveFilter(filters) && (
        <Button variant="quiet" small onClick={() => onChange(NO_FILTERS)}>
          Clear
        </Button>
      )}
    </div>
  );
}

/** Builds a cron expression from a few choices, and shows its next three times. */
import { useEffect, useMemo, useState } from "react";
import { Button, Chip, Segments, Select } from "#ui/index.ts";
import { formatDateTime } from "../parts.tsx";
import {
  buildCron,
  initialScheduleState,
  parseCron,
  previewCronRuns,
  SCHEDULE_FREQUENCIES,
  WEEKDAY_LABELS,
} from "./cron.ts";

/**
 * Makes pairs of value and label. Only the label is padded: hour 9 becomes `["9", "09"]`, so the
 * value still equals `String(9)`, by which `NumberSelect` looks it up.
 */
const numberOptions = (count: number, toNumber: (index: number) => number, digits: number) =>
  Array.from({ length: count }, (_, index) => String(toNumber(index))).map(
    (text) => [text, text.padStart(digits, "0")] as const,
  );

const HOURS = numberOptions(24, (hour) => hour, 2);
/**
 * Steps of five, from 0 to 55. Other minutes can still come in through an expression.
 */
const MINUTES = numberOptions(12, (index) => index * 5, 2);
const DAYS = numberOptions(31, (index) => index + 1, 1);

function NumberSelect({
  label,
  value,
  options,
  onPick,
}: {
  label: string;
  value: number;
  options: typeof HOURS;
  onPick(value: number): void;
}) {
  // An expression may hold a number that is not on the list: "7 9 * * *" gives minute 7. It then
  // gets an option of its own with an empty label, so the select does not seem to stand at another
  // minute. The option goes once a listed value is picked.
  const isOffered = options.some(([text]) => text === String(value));
  return (
    <Select
      aria-label={label}
      value={String(value)}
      options={isOffered ? options : [[String(value), ""], ...options]}
      onPick={(text) => onPick(Number(text))}
    />
  );
}

/** `value` is read once. `onChange` must keep its identity. */
export function ScheduleBuilder({
  value,
  onChange,
}: {
  value?: string;
  onChange?(expression: string): void;
}) {
  // A daily, hourly or monthly expression parses to no weekdays at all. Monday is put in, so that
  // a switch to "Weekly" starts with one chip checked.
  const [state, setState] = useState(() => {
    const initial = initialScheduleState(value);
    return initial.dows.length > 0 ? initial : { ...initial, dows: [1] };
  });
  // Merges into the state of this render, so a handler should pass all its fields in one call: a
  // second call would undo the first. Fields that the chosen frequency does not use are kept, and
  // are back when the user returns to it.
  const change = (fields: Partial<typeof state>) => setState({ ...state, ...fields });
  const { freq, dows, raw } = state;
  // `raw` counts only under "custom" and is passed on as typed, even if it cannot be read. The
  // builder's choices do not change it, so switching to "custom" brings back the text it last
  // held.
  const expression = freq === "custom" ? raw : buildCron(state);
  // The search may walk through up to 200,000 minutes, so it runs again only for a new expression,
  // not for each render.
  const preview = useMemo(() => previewCronRuns(expression, 3), [expression]);
  // When the typed text has one of the plain shapes, the button back to the builder is offered,
  // and takes over all parsed fields at once.
  const readable = parseCron(raw);
  // Also reports on mounting, so the parent has the expression before the user touches anything.
  // An `onChange` made anew in each render would set this off each time. `void` keeps its return
  // value from React, which would take it for a cleanup.
  useEffect(() => void onChange?.(expression), [onChange, expression]);

  return (
    <div className="flow work-schedule">
      <Segments
        legend="Schedule preview"
        value={freq}
        options={SCHEDULE_FREQUENCIES}
        onPick={(next) => change({ freq: next })}
      />
      <div className="row">
        {freq === "weekly" &&
          WEEKDAY_LABELS.map((label, day) => (
            <Chip
              key={label}
              checked={dows.includes(day)}
              onClick={() =>
                change({ dows: dows.includes(day) ? dows.filter((other) => other !== day) : [...dows, day] })
              }
            >
              {label}
            </Chip>
          ))}
        {freq === "monthly" && (
          <>
            Day of month
            <NumberSelect
              label="Day of month"
              value={state.dom}
              options={DAYS}
              onPick={(dom) => change({ dom })}
            />
          </>
        )}
        {freq !== "hourly" && freq !== "custom" && (
          <>
            at
            <NumberSelect
              label="Hour"
              value={state.hour}
              options={HOURS}
              onPick={(hour) => change({ hour })}
            />
            :
            <NumberSelect
              label="Minute"
              value={state.minute}
              options={MINUTES}
              onPick={(minute) => change({ minute })}
            />
          </>
        )}
        {freq === "custom" && (
          <>
            <input
              className="input input--code"
              aria-label="Cron expression"
              placeholder="e.g. 0 9 * * 1-5"
              value={raw}
              onChange={(event) => change({ raw: event.target.value })}
            />
            {readable && (
              <Button small variant="quiet" onClick={() => change(readable)}>
                ← Switch to builder
              </Button>
            )}
          </>
        )}
      </div>
      <div className="note">
        <p>
          Expression: <code>{expression}</code>
        </p>
        {freq === "monthly" && state.dom > 28 && <p>Months without a day {state.dom} are left out.</p>}
        {preview.length > 0 && <p>Next {preview.length} runs:</p>}
        {preview.map((time) => (
          <p key={time.getTime()}>{formatDateTime(time)}</p>
        ))}
        {preview.length === 0 && freq === "custom" && raw.trim() !== "" && (
          <p className="field__error">Cannot parse expression for preview</p>
        )}
      </div>
    </div>
  );
}

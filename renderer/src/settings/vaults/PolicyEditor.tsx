/** Edits what one member may do in a container, until when and at which hours. */
import { type FormEvent, useState } from "react";
import { AlertLine, Button, Checkbox, TextField, useAction } from "#ui/index.ts";
import type { VaultMember } from "../../lib/bridge/index.ts";
import {
  type AccessWindow,
  CONTAINER_ROLES,
  DAY_NAMES,
  type MemberPolicy,
  MOST_WINDOWS,
  policyForm,
  toMemberPolicy,
  validateMemberPolicy,
} from "./memberPolicy.ts";

/**
 * The policy is a whole VaultMember going in, but onSave receives a MemberPolicy built from the
 * form. The caller stores it and decides when the editor closes.
 */
interface PolicyEditorInput {
  memberId: string;
  policy: VaultMember;
  disabled?: boolean;
  /**
   * Has to reject when saving fails: the rejection is what brings the error into the editor. Until
   * the promise settles, the save button stays disabled.
   */
  onSave(policy: MemberPolicy): Promise<void>;
}

/**
 * Keeps a form copy of the policy, checks it on every render and converts it back when it is
 * saved. Nothing reaches the caller before the submit.
 */
export function PolicyEditor({ memberId, policy, disabled = false, onSave }: PolicyEditorInput) {
  // The initializer runs only on mount. A policy prop that changes later does not overwrite what
  // the user has typed, and it does not show up either until the editor is mounted again.
  const [form, setForm] = useState(() => policyForm(policy));
  const { busy, error, run } = useAction();
  // An empty string means that the form is valid, which is why the save button compares with "".
  // Being derived on each render, it cannot lag behind the form.
  const problem = validateMemberPolicy(form);

  // Merges into the latest state, so two changes to different fields in one batch are both kept.
  const change = (fields: Partial<typeof form>) => setForm((before) => ({ ...before, ...fields }));
  // Replaces one window by its position and leaves the others untouched. With at = 1 and fields of
  // { start: "10:00" }, window 0 stays the same object and window 1 becomes a copy with the new
  // start and its old days and end. The list comes from the current render's form, so two calls
  // within one render would not see each other's change.
  const changeWindow = (at: number, fields: Partial<AccessWindow>) =>
    change({
      accessWindows: form.accessWindows.map((one, index) => (index === at ? { ...one, ...fields } : one)),
    });
  const save = (event: FormEvent) => {
    event.preventDefault();
    // The form's values turn into a policy only here. The error of a failed save takes precedence
    // over the validation message in the line above the button.
    void run(async () => onSave(toMemberPolicy(form, memberId)));
  };

  return (
    <form className="policy-editor" aria-label="Access policy" onSubmit={save}>
      <fieldset disabled={disabled}>
        <legend className="field__label">What this person can do</legend>
        <div>
          {CONTAINER_ROLES.map((role) => (
            <label key={role.value} className="choice">
              <input
                type="radio"
                name={`role-${memberId}`}
                checked={form.role === role.value}
                onChange={() => change({ role: role.value })}
              />
              <strong>{role.label}</strong>
              <small>{role.note}</small>
            </label>
          ))}
        </div>
        <TextField
          label="Access ends (leave empty for no end)"
          type="datetime-local"
          value={form.expiresAt}
          hint="When access ends, the container key is wrapped again without this person, so nothing written afterwards can be read by them."
          onChange={(event) => change({ expiresAt: event.target.value })}
        />
        <p className="field__label">Weekly hours when access is open (Coordinated Universal Time)</p>
        {form.accessWindows.map((window, at) => (
          <WindowRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a window has no other identity
            key={at}
            window={window}
            onChange={(fields) => changeWindow(at, fields)}
            onRemove={() => change({ accessWindows: form.accessWindows.filter((_, index) => index !== at) })}
          />
        ))}
        <Button
          small
          disabled={form.accessWindows.length >= MOST_WINDOWS}
          onClick={() =>
            change({ accessWindows: [...form.accessWindows, { days: [1], start: "09:00", end: "17:00" }] })
          }
        >
          Add weekly hours
        </Button>
      </fieldset>
      {(error || problem) && <AlertLine>{error || problem}</AlertLine>}
      <div>
        <Button type="submit" variant="primary" disabled={disabled || busy || problem !== ""}>
          Save access
        </Button>
      </div>
    </form>
  );
}

/**
 * Edits one window without any state of its own. That matters because the rows are keyed by
 * position: when row 0 of three is removed, the remaining windows move into the first two rows.
 * Local state added here would stay with the position and end up beside the wrong window.
 */
function WindowRow({
  window,
  onChange,
  onRemove,
}: {
  /**
   * A day is stored as its index in DAY_NAMES, so the order of that array gives the stored numbers
   * their meaning. Ticking day 2 in [1, 3] gives [1, 3, 2] and after the sort [1, 2, 3], so the
   * result does not depend on the order of the clicks. Unticking the last day hands on an empty
   * list.
   */
  window: AccessWindow;
  /**
   * Receives only the fields that changed, for the parent to merge. The two time inputs pass on
   * their raw text at each keystroke, so half-typed values such as "9:" enter the form and are
   * seen by its validation.
   */
  onChange(fields: Partial<AccessWindow>): void;
  onRemove(): void;
}) {
  return (
    <div className="policy-window">
      <div className="policy-window__days">
        {DAY_NAMES.map((name, day) => (
          <Checkbox
            key={name}
            checked={window.days.includes(day)}
            onChange={(event) =>
              onChange({
                days: event.target.checked
                  ? [...window.days, day].sort((a, b) => a - b)
                  : window.days.filter((one) => one !== day),
              })
            }
          >
            {name}
          </Checkbox>
        ))}
      </div>
      <input
        className="input input--code"
        aria-label="Opens at"
        value={window.start}
        onChange={(event) => onChange({ start: event.target.value })}
      />
      <input
        className="input input--code"
        aria-label="Closes at"
        value={window.end}
        onChange={(event) => onChange({ end: event.target.value })}
      />
      <Button variant="quiet" small onClick={onRemove}>
        Remove hours
      </Button>
    </div>
  );
}

/** The forms of the kinds that hold lists: a policy's patterns, a playbook's steps, a pack's references. */
import { X } from "lucide-react";
import type { ReactNode } from "react";
import {
  type ArtifactForm,
  EMPTY_PATTERN,
  EMPTY_REF,
  KIND_LABELS,
  KINDS,
  NEW_STEP,
} from "#common/dwp/artifactForm.ts";
import { Button, Checkbox, Chip, IconButton, Select, TextField } from "#ui/index.ts";

/**
 * Draws the list-holding parts of the artifact form and keeps no state of its own. The form comes
 * in through props, and an edit goes out through `onChange` as a partial form with just the keys
 * that changed. `EntryList` does the adding, changing and removing for patterns, steps and refs
 * alike, and hands its caller a complete new array, which the caller wraps under its own key. The
 * caller must merge that change into the form and pass the result back, or the controlled fields
 * will not show what was typed.
 */
export interface FormProps {
  form: ArtifactForm;
  onChange(change: Partial<ArtifactForm>): void;
}

const HOOKS = ["pre_prompt", "post_response", "pre_tool_call", "post_tool_call"];
/**
 * These are suggestions rather than limits: `optionsOf` adds a step's current role if it is not
 * among them. A step with the role "reviewer" is offered five options, one with "critic" the usual
 * four.
 */
const ROLES = ["planner", "executor", "verifier", "critic"];
const VENDORS = ["anthropic", "openai", "google", "deepseek", "local"];

/** A value that the text gave and the list lacks is offered too, so that the form does not hide it. */
export const optionsOf = (values: readonly string[], current: string) =>
  [...new Set([...values, current])].map((value) => [value, value] as const);

interface EntryListProps<Entry> {
  legend: string;
  label?: string;
  /** As in "+ Add step" and "Remove step 2". */
  noun: string;
  /**
   * Undefined counts as an empty list, so the first click on the add button gives a list of one
   * blank entry.
   */
  entries: readonly Entry[] | undefined;
  /**
   * The same object is appended at each click. That works because an edit copies the entry before
   * changing it, so the blank must not be mutated.
   */
  blank: Entry;
  /**
   * Receives the whole new list, not the one entry that changed.
   */
  onChange(entries: Entry[]): void;
  /**
   * Draws the fields of one entry. `change` merges the given fields into that entry and leaves its
   * others alone; `number` counts from 1, for labels.
   */
  children(entry: Entry, change: (fields: Partial<Entry>) => void, number: number): ReactNode;
}

/**
 * `with` and `toSpliced` return new arrays, so the form's own list is left untouched. With the
 * steps a, b and c, "Remove step 2" calls `toSpliced(1, 1)` and hands on a and c. Entries are
 * keyed by position, so c then takes over the key that b had. This is fine while the fields take
 * their values from props, but a field with state of its own would show b's state beside c's
 * values.
 */
function EntryList<Entry>({
  legend,
  label,
  noun,
  entries = [],
  blank,
  onChange,
  children,
}: EntryListProps<Entry>) {
  return (
    <fieldset className="stack">
      <legend className="artifact-label">{legend}</legend>
      <ol className="stack" aria-label={label}>
        {[...entries.entries()].map(([at, entry]) => (
          <li key={at} className="artifact-entry">
            <div className="artifact-fields">
              {children(entry, (fields) => onChange(entries.with(at, { ...entry, ...fields })), at + 1)}
            </div>
            <IconButton
              icon={X}
              label={`Remove ${noun} ${at + 1}`}
              onClick={() => onChange(entries.toSpliced(at, 1))}
            />
          </li>
        ))}
      </ol>
      <div>
        <Button small onClick={() => onChange([...entries, blank])}>
          + Add {noun}
        </Button>
      </div>
    </fieldset>
  );
}

/**
 * The message field is shown only while "Block" is ticked, but unticking does not clear its value,
 * so it comes back when "Block" is ticked again.
 */
export function PolicyFields({ form, onChange }: FormProps) {
  // A newly picked hook goes to the end, so the list keeps the order of the clicks and not that of
  // `HOOKS`: picking "pre_prompt" after "post_response" gives post_response, pre_prompt. A hook
  // that the text gave and `HOOKS` lacks has no chip, yet it survives, since a click removes only
  // its own hook.
  const { when = [] } = form;
  return (
    <>
      <fieldset className="row">
        <legend className="artifact-label">When (lifecycle hooks)</legend>
        {HOOKS.map((hook) => (
          <Chip
            key={hook}
            checked={when.includes(hook)}
            onClick={() =>
              onChange({
                when: when.includes(hook) ? when.filter((other) => other !== hook) : [...when, hook],
              })
            }
          >
            {hook}
          </Chip>
        ))}
      </fieldset>
      <EntryList
        legend="Patterns"
        noun="pattern"
        entries={form.patterns}
        blank={EMPTY_PATTERN}
        onChange={(patterns) => onChange({ patterns })}
      >
        {({ id, regex, replacement }, change) => (
          <>
            <TextField
              label="Pattern ID"
              value={id}
              onChange={({ target }) => change({ id: target.value })}
            />
            <TextField
              label="Regex"
              face="code"
              value={regex}
              onChange={({ target }) => change({ regex: target.value })}
            />
            <TextField
              label="Replacement (optional)"
              value={replacement}
              onChange={({ target }) => change({ replacement: target.value })}
            />
          </>
        )}
      </EntryList>
      <fieldset className="row">
        <legend className="artifact-label">On match</legend>
        <Checkbox
          checked={form.on_match_log ?? false}
          onChange={({ target }) => onChange({ on_match_log: target.checked })}
        >
          Log
        </Checkbox>
        <Checkbox
          checked={form.on_match_block ?? false}
          onChange={({ target }) => onChange({ on_match_block: target.checked })}
        >
          Block
        </Checkbox>
      </fieldset>
      {form.on_match_block && (
        <TextField
          label="User message when blocked"
          value={form.on_match_user_message ?? ""}
          onChange={({ target }) => onChange({ on_match_user_message: target.value })}
        />
      )}
    </>
  );
}

/**
 * The defaults for role and vendor are for display. A step without a role shows "executor", but
 * the key enters the step only when somebody picks a role; editing the name or prompt does not add
 * it.
 */
export function StepFields({ form, onChange }: FormProps) {
  return (
    <EntryList
      legend="Steps"
      label="Playbook steps"
      noun="step"
      entries={form.steps}
      blank={NEW_STEP}
      onChange={(steps) => onChange({ steps })}
    >
      {({ name, prompt, role = "executor", vendor = "anthropic" }, change, number) => (
        <>
          <TextField
            label={`${number}. Step name`}
            aria-label={`Step ${number} name`}
            placeholder="Step name"
            fieldClassName="artifact-wide"
            value={name}
            onChange={({ target }) => change({ name: target.value })}
          />
          <Select
            aria-label={`Step ${number} role`}
            value={role}
            options={optionsOf(ROLES, role)}
            onPick={(picked) => change({ role: picked })}
          />
          <Select
            aria-label={`Step ${number} vendor`}
            value={vendor}
            options={optionsOf(VENDORS, vendor)}
            onPick={(picked) => change({ vendor: picked })}
          />
          <textarea
            className="input artifact-wide"
            aria-label={`Step ${number} prompt`}
            rows={3}
            placeholder="Prompt for this step…"
            value={prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </>
      )}
    </EntryList>
  );
}

/**
 * Pairs of value and label for the select. "pack" is left out, so a pack is not offered as a
 * member of a pack. The return type keeps each pair a tuple, which would otherwise widen to an
 * array of strings.
 */
const MEMBER_KINDS = KINDS.filter((kind) => kind !== "pack").map((kind): [string, string] => [
  kind,
  KIND_LABELS[kind],
]);

/**
 * The slug and id inputs have no visible label, so the entry's number in `aria-label` is what
 * tells the refs apart for a screen reader.
 */
export function RefFields({ form, onChange }: FormProps) {
  return (
    <EntryList
      legend="Artifact refs"
      noun="ref"
      entries={form.artifact_refs}
      blank={EMPTY_REF}
      onChange={(artifact_refs) => onChange({ artifact_refs })}
    >
      {({ kind, slug, id }, change, number) => (
        <>
          <Select
            aria-label={`Ref ${number} kind`}
            value={kind}
            options={MEMBER_KINDS}
            onPick={(picked) => change({ kind: picked })}
          />
          <input
            className="input"
            aria-label={`Ref ${number} slug`}
            placeholder="slug"
            value={slug}
            onChange={({ target }) => change({ slug: target.value })}
          />
          <input
            className="input"
            aria-label={`Ref ${number} id`}
            placeholder="id optional"
            value={id}
            onChange={({ target }) => change({ id: target.value })}
          />
        </>
      )}
    </EntryList>
  );
}

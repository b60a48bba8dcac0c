/** The visual form of an artifact: the common fields, then those of its kind. */

import type { ChangeEvent, ReactNode } from "react";
import {
  type ArtifactForm,
  type ArtifactKind,
  DEFAULT_ACCENT,
  DEFAULT_FONT,
} from "#common/dwp/artifactForm.ts";
import { formatDecimal } from "#common/figures.ts";
import { capitalize } from "#common/text.ts";
import { Checkbox, Field, Select, Slider, TextAreaField, TextField } from "#ui/index.ts";
import { BrelActionPicker } from "./BrelActionPicker.tsx";
import { type FormProps, optionsOf, PolicyFields, RefFields, StepFields } from "./listFields.tsx";
import { ThemePreview } from "./ThemePreview.tsx";

/**
 * Draws the controls that edit an artifact's form. `bindControls` turns the form and its
 * `onChange` into two helpers, which read a field and report a change as a patch of one key.
 * `ArtifactFields` draws the common fields, then looks up the rest by kind in `OWN_FIELDS` and
 * hands the helpers on. This code keeps no state of its own: the owner of the form has to merge
 * each patch and pass the result back in. `TextKey` admits only the keys that hold strings, so a
 * number, a switch or a list cannot be bound as text.
 */
type TextKey = {
  [Key in keyof ArtifactForm]-?: NonNullable<ArtifactForm[Key]> extends string ? Key : never;
}[keyof ArtifactForm];

/**
 * Called anew on each render, so the helpers read the form as it is now.
 */
function bindControls({ form, onChange }: FormProps) {
  return {
    /** The props of a text control for a field. */
    text: (key: TextKey) => ({
      value: form[key] ?? "",
      // The text is passed on as typed, neither trimmed nor checked. A cleared field reports an
      // empty string, not undefined.
      onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
        onChange({ [key]: target.value }),
    }),
    // The current value is given to `optionsOf` along with the list. Of each pair that comes back
    // only the value is kept, and `word` makes its label anew. It changes what is read, not what
    // is stored: with `capitalize` the mode "light" gets a capital in the menu and stays "light"
    // in the form.
    choice: (label: string, key: TextKey, values: readonly string[], word = (value: string) => value) => (
      <Field label={label}>
        <Select
          value={form[key] ?? ""}
          options={optionsOf(values, form[key] ?? "").map(([value]) => [value, word(value)] as const)}
          onPick={(value) => onChange({ [key]: value })}
        />
      </Field>
    ),
  };
}

/**
 * The record type demands an entry for each kind, so a new kind does not compile until it has its
 * fields here. The entries are rendered as components and must stay outside `ArtifactFields`: made
 * anew inside it, they would count as new component types on each render, and the inputs would be
 * mounted again and lose focus at each keystroke.
 */
const OWN_FIELDS: Record<ArtifactKind, (props: FormProps & ReturnType<typeof bindControls>) => ReactNode> = {
  policy: PolicyFields,
  guideline: ({ text }) => (
    <TextAreaField
      label="Instructions (Markdown)"
      rows={10}
      placeholder="Write your guideline instructions in Markdown…"
      {...text("body")}
    />
  ),
  // The goal is a plain text and uses the helper. The steps need the whole form, so it is passed
  // on with `onChange`.
  playbook: ({ text, form, onChange }) => (
    <>
      <TextField label="Goal" placeholder="Describe what this playbook achieves…" {...text("goal")} />
      <StepFields form={form} onChange={onChange} />
    </>
  ),
  // Capabilities stay one string with its commas while they are edited; nothing is split here.
  persona: ({ text, choice }) => (
    <>
      <div className="artifact-fields">
        {choice("Tone", "tone", ["clear", "direct", "warm", "careful", "creative"])}
        <TextField label="Voice" placeholder="assistant, analyst, coach" {...text("voice")} />
      </div>
      <TextField label="Greeting" {...text("sample_greeting")} />
      <TextAreaField label="Instructions" rows={6} {...text("instructions")} />
      <TextField
        label="Capabilities"
        hint="comma separated"
        placeholder="summarization, code-review"
        {...text("skills")}
      />
    </>
  ),
  "redaction-pattern": ({ text, form, onChange }) => (
    <>
      <TextField label="Pattern" face="code" placeholder="Regular expression" {...text("pattern")} />
      <TextField label="Replacement" {...text("replacement")} />
      <Checkbox
        checked={form.case_insensitive ?? false}
        onChange={({ target }) => onChange({ case_insensitive: target.checked })}
      >
        Case-insensitive match
      </Checkbox>
      <div className="artifact-fields">
        <TextField label="Should match" {...text("test_match")} />
        <TextField label="Should not match" {...text("test_no_match")} />
      </div>
    </>
  ),
  // A missing confidence is shown as 1, but the form is not written until the slider moves. It
  // runs from 0 to 1 in steps of 0.05, which makes 21 positions. The expiry is free text and is
  // not checked as a date here.
  memory: ({ text, choice, form: { confidence = 1 }, onChange }) => (
    <>
      <TextAreaField label="Memory content" rows={4} {...text("content")} />
      {choice("Category", "category", [
        "personal",
        "professional",
        "preference",
        "relationship",
        "financial",
        "custom/project",
      ])}
      <Slider
        label="Confidence"
        valueText={formatDecimal(confidence, 2)}
        min={0}
        max={1}
        step={0.05}
        value={confidence}
        onChange={(value) => onChange({ confidence: value })}
      />
      <div className="artifact-fields">
        <TextField label="Source" {...text("source")} />
        <TextField label="Expires at" placeholder="optional ISO date" {...text("expires_at")} />
      </div>
    </>
  ),
  // The time of fetching and the hash are ordinary text fields here; neither is worked out from
  // the address.
  source: ({ text, choice }) => (
    <>
      <TextField label="Title" {...text("title")} />
      <TextField label="URL" placeholder="https://example.org/page" {...text("url")} />
      <div className="artifact-fields">
        {choice("Type", "type", ["webpage", "document", "feed", "api"])}
        <TextField label="Last fetched" placeholder="optional" {...text("last_fetched")} />
      </div>
      <TextField label="Content hash" placeholder="sha256:..." {...text("content_hash")} />
    </>
  ),
  // The text field and the colour picker edit the same value. A colour input takes only a hash
  // sign and six hex digits, so while the text is "#12ab" the picker shows the default accent and
  // the text field keeps what was typed; "#12abEF" reaches both. The picker's `value` must come
  // after the spread, since the later prop wins.
  theme: ({ text, choice, form }) => (
    <>
      <ThemePreview form={form} />
      <TextField label="Theme name" {...text("theme_name")} />
      <div className="artifact-colour">
        <TextField label="Accent color" face="code" placeholder={DEFAULT_ACCENT} {...text("accent_color")} />
        <input
          type="color"
          aria-label="Pick the accent color"
          {...text("accent_color")}
          value={/^#[\da-f]{6}$/i.exec(form.accent_color ?? "")?.[0] ?? DEFAULT_ACCENT}
        />
      </div>
      <div className="artifact-fields">
        {choice("Base", "mode", ["system", "light", "dark"], capitalize)}
        {choice("Density", "density", ["compact", "normal", "spacious"], capitalize)}
      </div>
      <TextField label="Font family" placeholder={DEFAULT_FONT} {...text("font_family")} />
      <TextAreaField
        label="Custom CSS"
        hint="(expert — advanced overrides)"
        face="code"
        rows={4}
        {...text("custom_css")}
      />
    </>
  ),
  // The duration is a number in the form, so it is bound by hand: "250" is stored as 250, and a
  // cleared input becomes 0 because `Number("")` is 0. The token counts are strings in the form
  // and use the text helper, although their inputs are of the number type too.
  trace: ({ text, choice, form, onChange }) => (
    <div className="artifact-fields">
      <TextField label="Tool" {...text("tool")} />
      <TextField label="Command" {...text("command")} />
      <TextField label="Model" {...text("model")} />
      <TextField
        label="Duration ms"
        type="number"
        min={0}
        value={form.duration_ms ?? 0}
        onChange={({ target }) => onChange({ duration_ms: Number(target.value) })}
      />
      {choice("Privacy", "privacy_mode", ["smart", "private", "incognito"])}
      <TextField label="Tokens in" type="number" min={0} {...text("tokens_in")} />
      <TextField label="Tokens out" type="number" min={0} {...text("tokens_out")} />
      <TextField label="Session id" {...text("session_id")} />
    </div>
  ),
  // References and actions are lists, so each has its own control. The picker reports the full new
  // list of actions, which replaces the old one in the form.
  pack: ({ text, form, onChange }) => (
    <>
      <TextField label="Pack title" {...text("title")} />
      <TextAreaField label="Pack description" rows={3} {...text("pack_description")} />
      <RefFields form={form} onChange={onChange} />
      <BrelActionPicker selected={form.actions} onChange={(actions) => onChange({ actions })} />
      <TextField label="Tags" hint="comma separated" {...text("tags")} />
    </>
  ),
};

/**
 * `kind` is taken out first, so the remaining props are just the form and its `onChange`, as the
 * helpers and the kind's fields expect them.
 */
export function ArtifactFields({ kind, ...props }: FormProps & { kind: ArtifactKind }) {
  const controls = bindControls(props);
  const { text } = controls;
  // The capital letter matters: JSX would take a lower-case name for an HTML element. Another kind
  // is another component, so a switch mounts its fields afresh while the common fields above stay.
  const OwnFields = OWN_FIELDS[kind];
  return (
    <>
      <div className="artifact-fields artifact-fields--pairs">
        <TextField label="ID" hint="(slug format)" placeholder="my-artifact-id" {...text("id")} />
        <TextField label="Name" placeholder="Display name" {...text("name")} />
        <TextField label="Version" placeholder="1.0.0" {...text("version")} />
        <TextField label="License" placeholder="MIT" {...text("license")} />
      </div>
      <TextAreaField label="Description" rows={2} placeholder="Short description…" {...text("description")} />
      <OwnFields {...props} {...controls} />
    </>
  );
}

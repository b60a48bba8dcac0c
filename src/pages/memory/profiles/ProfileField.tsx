/** One field of a profile. Setting it asserts a memory; changing it corrects that memory. */
import { useState } from "react";
import { Link } from "react-router";
import {
  editableText,
  type MemoryScope,
  type ProfileFieldDefinition,
  type ProfileFieldValue,
  type ProfileSchema,
} from "#common/memory.ts";
import { parseJson } from "#common/normalise.ts";
import { Button, Checkbox } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { isMemoryOpen } from "../../../lib/memory/gate.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { assertMemory } from "../api.ts";
import { ReviewLink, twoDecimals } from "../parts.tsx";

interface Props {
  scope: MemoryScope;
  schema: ProfileSchema;
  name: string;
  definition: ProfileFieldDefinition;
  /**
   * Undefined means that no memory fills this field yet. That one test decides the expiry text,
   * the Evidence link, the button label and whether saving asserts or corrects.
   */
  field: ProfileFieldValue | undefined;
  onSaved(): Promise<void>;
}

/**
 * Keeps two cases apart: no field at all gives "Not populated", while a field without `expiresAt`
 * gives "No expiry". A date is shown in the browser's own locale, without the time.
 */
function expiryText(field: ProfileFieldValue | undefined): string {
  if (!field) return "Not populated";
  return field.expiresAt ? `Expires ${new Date(field.expiresAt).toLocaleDateString()}` : "No expiry";
}

export function ProfileField({ scope, schema, name, definition, field, onSaved }: Props) {
  const { type, label, sensitivity = "private" } = definition;
  // The key joins scope, schema and field name, so the same field name in two scopes or two
  // schemas gets two different keys. The starting content is the stored value as editable text, or
  // an empty string when the field is unset. `save` can be passed before its definition because
  // function declarations are hoisted.
  const form = useRecordForm(
    `profile-field:${scope.scope_type}:${scope.scope_id}:${schema.id}:${name}`,
    { content: field ? editableText(field.value) : "" },
    save,
  );
  // Empty text disables the submit button, so a field that is already set cannot be blanked from
  // here.
  const text = form.values.content;
  const [consent, setConsent] = useState(false);
  const [underReview, setUnderReview] = useState(false);
  // A definition without `sensitivity` counts as "private" and asks for no consent. While `locked`
  // is true the text box, the consent box and the submit button are all disabled, but the stored
  // value stays visible.
  const [locked, sensitive] = [!isMemoryOpen(), sensitivity === "sensitive"];

  // `content` is optional in the argument, so the text on screen stands in when none is passed.
  // `base` goes through unchanged to the request.
  async function save({ content: typed = text, base }: { content?: string; base: Record<string, unknown> }) {
    // String fields are sent exactly as typed, while all other types go through `parseJson`.
    // Typing 42 into a string field therefore sends the text "42", whereas in a field of another
    // type the same characters are read as JSON. An undefined result is treated as a failed parse
    // and stops the save before any request.
    const content = type === "string" ? typed : parseJson(typed);
    if (content === undefined) throw new Error(`${name} must be valid ${type} JSON.`);
    // Repeats the condition on the submit button, so that a sensitive value is not sent without
    // consent even if `save` is reached some other way.
    if (sensitive && !consent) throw new Error(`Confirm sensitive-memory consent before saving ${name}.`);
    // With a stored field, the request is a correction that names the memory it refines. Without
    // one, it is a new assertion and has no target. The schema id and version go along in both
    // cases, and the consent flag is added only for sensitive fields.
    const { action } = await assertMemory({
      content,
      ...(field
        ? { intent: "correction", relation: "refinement", target_memory_id: field.trace.memoryId }
        : { intent: "assertion", relation: "new" }),
      ...scope,
      base,
      profile_schema_id: schema.id,
      profile_schema_version: schema.version,
      profile_field: name,
      sensitivity,
      ...(sensitive && { sensitive_consent: true }),
    });
    // Runs only once the request has succeeded, so a failed save leaves the consent box ticked for
    // another try. After a success the tick is cleared, and the next sensitive save needs fresh
    // consent. An action of "review" replaces the expiry text with the review link.
    setUnderReview(action === "review");
    setConsent(false);
    await onSaved();
  }

  return (
    <form className="flow memory-panel" onSubmit={onSubmit(() => form.submit())}>
      <div className="memory-spread">
        <div>
          <h3 className="heading">{label ?? name.replaceAll("_", " ")}</h3>
          <p className="note">
            {type} · {field ? `confidence ${twoDecimals(field.confidence)}` : "unknown"}
          </p>
        </div>
        {field && (
          <Link to={`/app/memory/library/${field.trace.memoryId}?revision=${field.trace.revision}`}>
            Evidence
          </Link>
        )}
      </div>
      <textarea
        className="input"
        aria-label={label ?? name}
        rows={3}
        placeholder="Unknown — no default is assumed"
        disabled={locked}
        value={text}
        onChange={({ target }) => form.change({ content: target.value })}
      />
      {sensitive && (
        <Checkbox disabled={locked} checked={consent} onChange={({ target }) => setConsent(target.checked)}>
          I explicitly consent to storing this sensitive field.
        </Checkbox>
      )}
      <ActionError text={form.save.error} />
      <SaveConflictNotice conflict={form.conflict} />
      <div className="memory-spread">
        <span className="note" role="status">
          {underReview ? <ReviewLink /> : expiryText(field)}
        </span>
        <Button
          type="submit"
          small
          busy={form.save.busy && "Saving…"}
          disabled={locked || !text || (sensitive && !consent)}
        >
          {field ? "Save correction" : "Set field"}
        </Button>
      </div>
    </form>
  );
}

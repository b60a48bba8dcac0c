/** Turns the question rows of the editor into the fields of a request form. */
import type { IntakeField } from "#common/api/work/setup.ts";
import { csvToList } from "#common/text.ts";

export interface Question extends Pick<IntakeField, "label" | "type" | "required"> {
  /** Separated by commas. */
  readonly choices: string;
}

const SUMMARY_FIELD: IntakeField = { key: "title", type: "text", label: "Summary", required: true };

export function intakeFieldKey(label: string, taken: ReadonlySet<string>): string {
  const words = label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "");
  // "2nd contact" arrives as "2nd_contact" and becomes "f2nd_contact". The cut to 24 characters
  // comes before any suffix, so a numbered key can be longer.
  const base = words.replace(/^\d/, "f$&").slice(0, 24) || "field";
  let key = base;
  // "title" is refused even if taken lacks it; the first repeat gets _2.
  for (let suffix = 2; taken.has(key) || key === SUMMARY_FIELD.key; suffix++) key = `${base}_${suffix}`;
  return key;
}

export function toFields(questions: readonly Question[]): IntakeField[] {
  const fields = [SUMMARY_FIELD];
  for (const { label, type, required, choices } of questions) {
    if (label.trim() === "") continue;
    // The set is built anew for each question, so it holds the keys given just before: two "Due
    // date" labels become due_date and due_date_2.
    const key = intakeFieldKey(label, new Set(fields.map((field) => field.key)));
    const options = csvToList(choices);
    fields.push({ key, type, label: label.trim(), required, ...(type === "select" && { options }) });
  }
  return fields;
}

/** The administrators' own patterns, and the form that adds one. Changes stay on the page until the profile is saved. */
import { X } from "lucide-react";
import { type ChangeEvent, type FormEvent, useState } from "react";
import type { CustomPattern } from "#common/api/admin/dlp.ts";
import { AlertLine, Button, IconButton } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";

/**
 * What is typed lives in a draft, apart from the list of patterns, which belongs to the parent.
 * Submitting checks the draft against that list, hands the parent a new list with the pattern
 * added, and then resets the draft. Removing hands over a shorter list in the same way, so nothing
 * here sends a request.
 */
const EMPTY = { id: "", label: "", pattern: "" };
/** What stands in the form, and in no list yet. */
export const useTypedPattern = () => useFormDraft("admin:dlp-pattern", EMPTY);

function isRegex(pattern: string): boolean {
  try {
    // The constructor throws on a syntax error, and that is the whole test; the object it makes is
    // dropped.
    return Boolean(new RegExp(pattern));
  } catch {
    return false;
  }
}

/**
 * Returns the first fault found, or undefined if there is none. The id is compared without its
 * outer spaces, as `add` stores it, so " emp " clashes with a known "emp". Case counts: "EMP"
 * would pass.
 */
function findFault({ id, pattern }: typeof EMPTY, patterns: readonly CustomPattern[]): string | undefined {
  if (!id.trim()) return "Pattern ID is required.";
  if (!pattern.trim()) return "Regex is required.";
  if (!isRegex(pattern)) return "Invalid regex.";
  return patterns.some((known) => known.id === id.trim()) ? "Pattern ID already exists." : undefined;
}

export function CustomPatterns({
  patterns,
  onChange,
}: {
  patterns: CustomPattern[];
  onChange(patterns: CustomPattern[]): void;
}) {
  const [draft, change] = useTypedPattern();
  const [fault, setFault] = useState<string>();
  // Gives an input its label, value and handler from the field's name. Only the changed field is
  // passed on.
  const bind = (name: keyof typeof EMPTY, label: string) => ({
    "aria-label": label,
    placeholder: label,
    value: draft[name],
    onChange: (event: ChangeEvent<HTMLInputElement>) => change({ [name]: event.target.value }),
  });

  function add(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const found = findFault(draft, patterns);
    // Set even when nothing was found, which clears the message of an earlier try.
    setFault(found);
    if (found) return;
    const id = draft.id.trim();
    // Ids must stay unique, since they are the list's keys and removal filters by them. An empty
    // label falls back to the id: "emp" without a label is stored with the label "emp".
    onChange([
      ...patterns,
      { id, label: draft.label.trim() || id, pattern: draft.pattern.trim(), flags: "g" },
    ]);
    // Reached only after the pattern was handed over. A faulty entry returns earlier and stays in
    // the form to be corrected.
    change();
  }

  return (
    <ReportSection title="Custom regex patterns">
      {patterns.length === 0 ? (
        <p className="note">No custom patterns yet.</p>
      ) : (
        <ul className="report-list report-list--tight">
          {patterns.map(({ id, label, pattern }) => (
            <li key={id}>
              <p className="report-line">
                <span className="report-mono report-line__grow">
                  <strong>{label || id}</strong> — {pattern}
                </span>
                <IconButton
                  label="Remove pattern"
                  icon={X}
                  onClick={() => onChange(patterns.filter((other) => other.id !== id))}
                />
              </p>
            </li>
          ))}
        </ul>
      )}
      <form className="card stack" aria-label="Add pattern" onSubmit={add}>
        <div className="report-form">
          <input className="input" {...bind("id", "ID (e.g. employee_id)")} />
          <input className="input" {...bind("label", "Label (optional)")} />
        </div>
        <input
          className="input input--code"
          spellCheck={false}
          {...bind("pattern", "Regex (e.g. EMP-\\d+)")}
        />
        {fault && <AlertLine>{fault}</AlertLine>}
        <div className="row">
          <Button type="submit">Add pattern</Button>
        </div>
      </form>
    </ReportSection>
  );
}

/** The form of a new envelope. The page holds its values, so that they outlast "Cancel". */
import type { FormEvent } from "react";
import { readAmount } from "#common/amounts.ts";
import type { BudgetEnvelope, EnvelopeFields } from "#common/api/budgets.ts";
import { BREACH_ACTIONS, ENVELOPE_PERIODS, ENVELOPE_SCOPES } from "#common/usage.ts";
import {
  AlertLine,
  AmountField,
  Button,
  Card,
  Field,
  Select,
  TextField,
  useAction,
  useConfirmDialog,
} from "#ui/index.ts";
import { failureStatus, failureText } from "../../../lib/api/errors.ts";
import { formatDollars } from "../../../lib/format.ts";
import { loadEnvelopes, saveEnvelope } from "../api.ts";

/**
 * A submit passes through three steps: the fields are checked, the envelopes are read afresh to
 * see whether one would be replaced, and only then is the new one saved. The user is asked before
 * a replacement. One action, `save`, carries the busy state and the error of both requests as well
 * as the faults in the fields, so a single line shows whichever came last. The labels are exported
 * for use outside the form.
 */
export const BREACH_ACTION_LABELS = {
  warn: "Warn only",
  "soft-block": "Soft block (finish current call)",
  "hard-block": "Hard block (reject immediately)",
};

/**
 * The cap stays the text that was typed, since a half-typed amount is not a number yet. `submit`
 * converts it.
 */
export type EnvelopeDraft = Omit<EnvelopeFields, "cap_usd"> & { cap_usd: string };
export const EMPTY_ENVELOPE: EnvelopeDraft = {
  scope: "user",
  scope_id: "",
  period: "monthly",
  cap_usd: "",
  on_breach: "warn",
};

/**
 * The type parameter keeps the literal values, so that `onPick` gets a scope or a period and not
 * just any string.
 */
const asOptions = <Value extends string>(values: readonly Value[]) =>
  values.map((value) => [value, value] as const);
/**
 * Only a 400 adds the service's own text, which concerns what was entered. Other failures get the
 * plain message.
 */
const explain = (failure: unknown) =>
  failureStatus(failure) === 400 ? `Failed to save. ${failureText(failure, "")}` : "Failed to save";

export interface EnvelopeFormProps {
  draft: EnvelopeDraft;
  /**
   * Takes only the changed fields, which the parent has to merge into its draft.
   */
  onChange(fields: Partial<EnvelopeDraft>): void;
  onSaved(): void;
  onCancel(): void;
}

export function EnvelopeForm({ draft, onChange: change, onSaved, onCancel }: EnvelopeFormProps) {
  const save = useAction(explain);
  const [confirm, question] = useConfirmDialog();

  /** Saving replaces one of the same scope, id and period, which another administrator may have just made. */
  async function mayReplace(): Promise<boolean> {
    // Filled from inside the action, because `run` reports only whether it succeeded.
    let existing: readonly BudgetEnvelope[] = [];
    const isRead = await save.run(async () => {
      existing = await loadEnvelopes();
    });
    // If the list can't be read, nobody knows what would be replaced, so the save is given up. The
    // action already holds the error.
    if (!isRead) return false;
    // The scope ID may be typed as an id or as a name, so both are compared, without regard to
    // case or outer spaces. "Team-A " finds the envelope named "team-a", provided that scope and
    // period are the same.
    const owner = draft.scope_id.trim().toLowerCase();
    const replaced = existing.find(
      ({ scope, scope_id, name, period }) =>
        scope === draft.scope &&
        period === draft.period &&
        [scope_id, name].some((known) => known.toLowerCase() === owner),
    );
    if (!replaced) return true;
    const { name, period, cap_usd, on_breach } = replaced;
    // The form begins with "Warn only": whoever only raises a cap would lift the limit unawares.
    const endsBlock = on_breach !== "warn" && draft.on_breach === "warn";
    // Resolves to the user's answer, so "Cancel" in the dialog stops the save and leaves the form
    // as it is.
    return confirm({
      title: `Replace the ${period} envelope of ${name}?`,
      message: `Its cap is ${formatDollars(cap_usd, 2)} until you replace it.${
        endsBlock
          ? " It blocks what goes beyond that. The new one only warns, and blocks nothing: to keep a limit, cancel and choose a block under “On Breach”."
          : ""
      }`,
      confirmLabel: "Replace",
    });
  }
  async function submit(event: FormEvent) {
    event.preventDefault();
    // The result holds either an error or a value, and the checks below show only the first fault.
    // An amount with a minus sign gets the message about a positive number instead of the reader's
    // own. So does 0, which is read without an error but is falsy.
    const cap = readAmount(draft.cap_usd, { min: 0 });
    if (!draft.scope_id.trim()) save.setError("Scope ID is required");
    else if ("error" in cap && !draft.cap_usd.includes("-")) save.setError(cap.error);
    else if ("error" in cap || !cap.value) save.setError("Cap must be a positive number");
    else {
      const cap_usd = cap.value;
      // The order matters: the second request runs only if nothing is replaced or the user agreed,
      // and `onSaved` only if that request succeeded.
      if ((await mayReplace()) && (await save.run(() => saveEnvelope({ ...draft, cap_usd })))) onSaved();
    }
  }

  // The form is inert while a request runs, so its values can't change under it. `noValidate`
  // leaves all checks to `submit`. The dialog stands outside the form, so its buttons don't belong
  // to it.
  return (
    <Card>
      <form className="report-section" noValidate inert={save.busy} onSubmit={submit}>
        <h2 className="heading">New Envelope</h2>
        {save.error && <AlertLine>{save.error}</AlertLine>}
        <div className="report-form report-form--wide">
          <Field label="Scope">
            <Select
              autoFocus
              value={draft.scope}
              options={asOptions(ENVELOPE_SCOPES)}
              onPick={(scope) => change({ scope })}
            />
          </Field>
          <TextField
            label="Scope ID"
            placeholder={draft.scope === "user" ? "UUID or email address" : "UUID or name"}
            value={draft.scope_id}
            onChange={(event) => change({ scope_id: event.target.value })}
          />
          <Field label="Period">
            <Select
              value={draft.period}
              options={asOptions(ENVELOPE_PERIODS)}
              onPick={(period) => change({ period })}
            />
          </Field>
          <AmountField
            label="Cap (USD)"
            placeholder="10.00"
            value={draft.cap_usd}
            onChange={(cap_usd) => change({ cap_usd })}
          />
          <Field label="On Breach">
            <Select
              value={draft.on_breach}
              options={BREACH_ACTIONS.map((action) => [action, BREACH_ACTION_LABELS[action]] as const)}
              onPick={(on_breach) => change({ on_breach })}
            />
          </Field>
        </div>
        <div className="row">
          <Button type="submit" variant="primary" disabled={save.busy}>
            Save
          </Button>
          <Button onClick={onCancel}>Cancel</Button>
        </div>
      </form>
      {question}
    </Card>
  );
}

/** The limits that the account sets on its own messages, days and months. They hold in the web app and in the window. */
import { type FormEvent, useMemo, useState } from "react";
import { amountOf, readAmount, writeAmount } from "#common/amounts.ts";
import { SPEND_LIMIT_FIELDS, SPEND_LIMIT_RANGE, type SpendLimitField } from "#common/spendLimits.ts";
import { AlertLine, AmountField, Card, SaveButton, Segments, useLoad } from "#ui/index.ts";
import { ReportState } from "../../../components/report/index.ts";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { formatUsd } from "../../../lib/format.ts";
import { loadSpendLimits, type StoredSpendLimits, saveSpendLimits } from "../api.ts";

/** As they are typed. */
type LimitsForm = Record<SpendLimitField, string> & Pick<StoredSpendLimits, "on_limit">;

/**
 * Only the editable fields are copied. The amounts already spent stay out of the form and are read
 * from the limits directly for the hints.
 */
const toForm = (limits: StoredSpendLimits): LimitsForm => ({
  per_message_usd: writeAmount(limits.per_message_usd),
  per_day_usd: writeAmount(limits.per_day_usd),
  per_month_usd: writeAmount(limits.per_month_usd),
  on_limit: limits.on_limit,
});

/**
 * The way back from toForm, with amounts parsed from text. It reports no faults itself, so submit
 * checks every field with faultOf before a save gets this far.
 */
const toLimits = (form: LimitsForm) => ({
  per_message_usd: amountOf(form.per_message_usd),
  per_day_usd: amountOf(form.per_day_usd),
  per_month_usd: amountOf(form.per_month_usd),
  on_limit: form.on_limit,
});

interface LimitsFormProps {
  readonly limits: StoredSpendLimits;
  /**
   * Receives the limits as the server returned them, which then become the new stored values.
   */
  onSaved(limits: StoredSpendLimits): void;
}

function LimitsForm({ limits, onSaved }: LimitsFormProps) {
  // Recomputed only when new limits arrive. After a save the parent passes in the saved ones, so
  // the form then compares against them and not against the values it was opened with.
  const stored = useMemo(() => toForm(limits), [limits]);
  const [showsFaults, setShowsFaults] = useState(false);
  // With a daily limit changed from 5 to 10, the request carries 10 and a base of 5, while an
  // untouched monthly limit of 50 stands as 50 in both.
  const form = useRecordForm("usage:spend-limits", stored, async ({ base, ...change }) => {
    // Amounts that were not touched are the same in both, so another device's change of them stays.
    const saved = await saveSpendLimits({
      ...toLimits({ ...stored, ...change }),
      base: toLimits({ ...stored, ...(base as Partial<LimitsForm>) }),
    });
    // Passes on the reply and not the typed values, so the form and the hints show what was really
    // stored.
    onSaved(saved);
  });
  // Gives the error text for a field, or undefined when its amount can be read and lies in the
  // range. It reads the current values, so an error that is showing changes or goes away while the
  // user types.
  const faultOf = (field: SpendLimitField) => {
    const parsed = readAmount(form.values[field], SPEND_LIMIT_RANGE);
    return "error" in parsed ? parsed.error : undefined;
  };
  // There is no entry for the limit per message, as nothing adds up for it. Its field falls back
  // to the general hint below.
  const notes: Partial<Record<SpendLimitField, string>> = {
    per_day_usd: `${formatUsd(limits.spent_today_usd)} spent today`,
    per_month_usd: `${formatUsd(limits.spent_month_usd)} spent this month`,
  };

  // Faults stay hidden until a submit fails, so nobody is corrected in the middle of a first
  // entry. From then on they show until a submit finds none. The first field that the browser
  // regards as invalid gets the focus, if there is one.
  function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    const isFaulty = SPEND_LIMIT_FIELDS.some(({ field }) => faultOf(field));
    setShowsFaults(isFaulty);
    if (!isFaulty) void form.submit();
    // What is wrong may stand there already, and nobody would hear that nothing was saved.
    else event.currentTarget.querySelector<HTMLElement>("input:invalid")?.focus();
  }

  // With noValidate the browser doesn't stop the submit with its own messages, so the handler
  // above always runs. The :invalid selector it uses still matches.
  return (
    <form className="report-section" noValidate onSubmit={submit}>
      <div className="report-form">
        {SPEND_LIMIT_FIELDS.map(({ field, label }) => (
          <AmountField
            key={field}
            label={`${label}, in US dollars`}
            range={SPEND_LIMIT_RANGE}
            placeholder="No limit"
            hint={notes[field] ?? "What one message may cost"}
            error={showsFaults && faultOf(field)}
            value={form.values[field]}
            onChange={(typed) => form.change({ [field]: typed })}
          />
        ))}
      </div>
      <Segments<LimitsForm["on_limit"]>
        legend="When a message is over its limit"
        value={form.values.on_limit}
        options={[
          { value: "ask", label: "Ask me" },
          { value: "block", label: "Block" },
        ]}
        onPick={(on_limit) => form.change({ on_limit })}
      />
      <SaveConflictNotice conflict={form.conflict} />
      {form.save.error && <AlertLine>{form.save.error}</AlertLine>}
      <div>
        <SaveButton type="submit" save={form.save}>
          Save limits
        </SaveButton>
      </div>
    </form>
  );
}

export function SpendLimits({ onSaved }: { onSaved(): void }) {
  const limits = useLoad(loadSpendLimits);
  // Puts the saved limits into the loaded data, which saves a second request and gives the form
  // its new starting point. Only then is the parent told, so that it can refresh what depends on
  // the limits.
  function showSaved(saved: StoredSpendLimits) {
    limits.setData(saved);
    onSaved();
  }
  return (
    <Card>
      <div className="report-section">
        <div>
          <h2 className="heading">Spending limits</h2>
          <p className="note">
            A limit for a day or a month stops every question that costs something until the next one begins.
          </p>
        </div>
        <ReportState of={limits} loading="Reading your limits…">
          {(stored) => <LimitsForm limits={stored} onSaved={showSaved} />}
        </ReportState>
      </div>
    </Card>
  );
}

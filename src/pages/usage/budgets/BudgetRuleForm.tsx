/** The form of a new or an edited budget rule. */
import { type ChangeEvent, type FormEvent, useMemo, useState } from "react";
import type { BudgetRule } from "#common/api/budgets.ts";
import { capitalize } from "#common/text.ts";
import { BUDGET_METRICS, BUDGET_PERIODS } from "#common/usage.ts";
import { AlertLine, AmountField, Button, Card, Checkbox, Field, Select, TextField } from "#ui/index.ts";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { Term } from "../../../components/Term.tsx";
import { apiErrorText } from "../../../lib/apiErrorText.ts";
import { readRefusal, useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { addBudgetRule, replaceBudgetRule } from "../api.ts";
import {
  DEFAULT_BUDGET_RULE,
  METRIC_LABELS,
  nameOfDraft,
  type RuleForm,
  toRuleFields,
  toRuleForm,
  validateBudgetRule,
} from "./ruleForm.ts";

export interface BudgetRuleFormProps {
  /** Missing for a new one. */
  rule: BudgetRule | undefined;
  /** After a failure too: the rule may have been changed elsewhere. */
  onSent(): Promise<unknown>;
  onClose(): void;
}

export function BudgetRuleForm({ rule, onSent, onClose }: BudgetRuleFormProps) {
  // Memoised so that the form compares against the same object until the rule itself changes. A
  // new rule starts from the shared defaults, which must therefore not be mutated.
  const stored = useMemo(() => (rule ? toRuleForm(rule) : DEFAULT_BUDGET_RULE), [rule]);
  const {
    values: form,
    change,
    discard,
    save,
    submit,
    conflict,
  } = useRecordForm(nameOfDraft(rule), stored, async ({ base, ...changes }) => {
    // The changes are laid over the stored form, so a field they don't name keeps its stored text.
    // If only warn_pct was changed to "70", the fields still hold the hard cap, metric and quotas.
    const fields = toRuleFields({ ...stored, ...changes });
    // Built in the same way from the values the edit began with. Both sides pass through
    // toRuleFields, so they have the same shape and number format and differ only where a value
    // does.
    const earlier = toRuleFields({ ...stored, ...(base as Partial<RuleForm>) });
    try {
      // Neither request names enabled, because the form doesn't hold it; that switch sits in the
      // table. A new rule has nothing earlier to compare with, so it is sent without a base.
      await (rule ? replaceBudgetRule(rule.id, { ...fields, base: earlier }) : addBudgetRule(fields));
    } catch (failure) {
      // A refusal that readRefusal recognises is passed on untouched, since wrapping it would hide
      // what the record form needs to show a conflict. Other failures become an error with
      // readable text, and the original stays as its cause.
      throw readRefusal(failure) ? failure : new Error(apiErrorText(failure), { cause: failure });
    } finally {
      // Awaited inside the save, so the form stays busy until the parent has finished its own
      // work. If onSent itself rejects, that error takes the place of the save's result and the
      // form stays open.
      await onSent();
    }
    // Reached only when both the request and onSent have succeeded. After a failure the form stays
    // open with what was typed.
    onClose();
  });
  const [message, setMessage] = useState<string>();
  // The value remains text while it is being typed, so half-finished input such as "12." isn't
  // rewritten under the cursor. It becomes a number only in validateBudgetRule and toRuleFields.
  const bindNumber = (name: "warn_pct" | "hard_pct" | "quota_tokens") => ({
    inputMode: "decimal" as const,
    value: form[name],
    onChange: (event: ChangeEvent<HTMLInputElement>) => change({ [name]: event.target.value }),
  });

  // The message is set even when there is no fault, which clears the one from an earlier try. It
  // also goes before save.error in the alert line, so a leftover message would hide a failed save.
  // The promise is not awaited, as the outcome is shown through save and conflict.
  function saveBudgetRule(event: FormEvent) {
    event.preventDefault();
    const fault = validateBudgetRule(form);
    setMessage(fault);
    if (!fault) void submit();
  }
  // Drops the typed changes before closing. Closing alone doesn't do that, and the form keeps its
  // draft under a name that the next form for this rule would use again.
  function cancel() {
    discard();
    onClose();
  }

  return (
    <Card>
      {/* It closes with the end of the save, and would take along what was typed meanwhile. */}
      <form className="report-section" noValidate inert={save.busy} onSubmit={saveBudgetRule}>
        <h2 className="heading">{rule ? "Edit rule" : "New budget rule"}</h2>
        {(message || save.error) && <AlertLine>{message || save.error}</AlertLine>}
        <SaveConflictNotice conflict={conflict} />
        <div className="report-form">
          <Field label={<Term k="budget-scope">Period</Term>}>
            <Select
              autoFocus
              value={form.scope}
              options={BUDGET_PERIODS.map((period) => [period, capitalize(period)] as const)}
              onPick={(scope) => change({ scope })}
            />
          </Field>
          <Field label={<Term k="budget-metric">Metric</Term>}>
            <Select
              value={form.metric}
              options={BUDGET_METRICS.map((metric) => [metric, METRIC_LABELS[metric]] as const)}
              onPick={(metric) => change({ metric })}
            />
          </Field>
          <TextField label={<Term k="budget-warn">Warn at %</Term>} {...bindNumber("warn_pct")} />
          <TextField label={<Term k="budget-hard">Hard cap at %</Term>} {...bindNumber("hard_pct")} />
          {form.metric !== "cost_usd" && (
            <TextField
              label={
                <>
                  Quota <Term k="token">tokens</Term>
                </>
              }
              placeholder="e.g. 500000"
              {...bindNumber("quota_tokens")}
            />
          )}
          {form.metric !== "tokens" && (
            <AmountField
              label="Quota USD"
              placeholder="e.g. 10.00"
              value={form.quota_usd}
              onChange={(quota_usd) => change({ quota_usd })}
            />
          )}
        </div>
        <div className="row">
          <Checkbox
            checked={form.notify_email}
            onChange={(event) => change({ notify_email: event.target.checked })}
          >
            Email notification
          </Checkbox>
          <Checkbox
            checked={form.notify_inapp}
            onChange={(event) => change({ notify_inapp: event.target.checked })}
          >
            In-app banner
          </Checkbox>
        </div>
        <div className="row">
          <Button type="submit" variant="primary" busy={save.busy && "Saving…"}>
            {rule ? "Save changes" : "Create rule"}
          </Button>
          <Button onClick={cancel}>Cancel</Button>
        </div>
      </form>
    </Card>
  );
}

/** The form of a new or an edited budget rule. */
import { type ChangeEvent, type FormEvent, useState } from "react";
import type { BudgetRule, BudgetRuleFields } from "#common/api/budgets.ts";
import { capitalize } from "#common/text.ts";
import { BUDGET_METRICS, BUDGET_PERIODS } from "#common/usage.ts";
import { AlertLine, Button, Card, Checkbox, Field, Select, TextField } from "#ui/index.ts";
import { Term } from "../../../components/Term.tsx";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import {
  DEFAULT_BUDGET_RULE,
  METRIC_LABELS,
  type RuleForm,
  toRuleFields,
  toRuleForm,
  validateBudgetRule,
} from "./ruleForm.ts";

export interface BudgetRuleFormProps {
  /** Missing for a new one. */
  rule: BudgetRule | undefined;
  saving: boolean;
  onSave(fields: BudgetRuleFields): void;
  onCancel(): void;
}

export function BudgetRuleForm({ rule, saving, onSave, onCancel }: BudgetRuleFormProps) {
  const [form, setForm] = useState(rule ? toRuleForm(rule) : DEFAULT_BUDGET_RULE);
  const [isChanged, setChanged] = useState(false);
  useUnsavedChanges(isChanged, "The budget rule is not saved.");
  const [message, setMessage] = useState<string>();
  function change(fields: Partial<RuleForm>) {
    setChanged(true);
    setForm({ ...form, ...fields });
  }
  const bindNumber = (name: "warn_pct" | "hard_pct" | "quota_tokens" | "quota_usd") => ({
    type: "number",
    value: form[name],
    onChange: (event: ChangeEvent<HTMLInputElement>) => change({ [name]: event.target.value }),
  });

  function saveBudgetRule(event: FormEvent) {
    event.preventDefault();
    const fault = validateBudgetRule(form);
    setMessage(fault);
    if (!fault) onSave(toRuleFields(form));
  }

  return (
    <Card>
      {/* It closes with the end of the save, and would take along what was typed meanwhile. */}
      <form className="report-section" noValidate inert={saving} onSubmit={saveBudgetRule}>
        <h2 className="heading">{rule ? "Edit rule" : "New budget rule"}</h2>
        {message && <AlertLine>{message}</AlertLine>}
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
          <TextField
            label={<Term k="budget-warn">Warn at %</Term>}
            min={1}
            max={100}
            {...bindNumber("warn_pct")}
          />
          <TextField
            label={<Term k="budget-hard">Hard cap at %</Term>}
            min={1}
            max={100}
            {...bindNumber("hard_pct")}
          />
          {form.metric !== "cost_usd" && (
            <TextField
              label={
                <>
                  Quota <Term k="token">tokens</Term>
                </>
              }
              min={1}
              placeholder="e.g. 500000"
              {...bindNumber("quota_tokens")}
            />
          )}
          {form.metric !== "tokens" && (
            <TextField
              label="Quota USD"
              min={0.01}
              step={0.01}
              placeholder="e.g. 10.00"
              {...bindNumber("quota_usd")}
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
          <Button type="submit" variant="primary" busy={saving && "Saving…"}>
            {rule ? "Save changes" : "Create rule"}
          </Button>
          <Button onClick={onCancel}>Cancel</Button>
        </div>
      </form>
    </Card>
  );
}

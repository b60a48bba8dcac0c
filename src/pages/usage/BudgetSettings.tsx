/** An account's budget rules. The service applies them to every call. */
import { useState } from "react";
import type { BudgetRule, BudgetRuleFields } from "#common/api/budgets.ts";
import { AlertLine, Button, useAction, useConfirmDialog, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { apiErrorText } from "../../lib/apiErrorText.ts";
import { addBudgetRule, deleteBudgetRule, loadBudgetRules, replaceBudgetRule } from "./api.ts";
import { BudgetRuleForm } from "./budgets/BudgetRuleForm.tsx";
import { BudgetRuleTable } from "./budgets/BudgetRuleTable.tsx";
import { OtherLimits } from "./budgets/OtherLimits.tsx";
import { toRuleFields, toRuleForm } from "./budgets/ruleForm.ts";
import { SpendLimits } from "./budgets/SpendLimits.tsx";

export default function BudgetSettings() {
  const rules = useLoad(loadBudgetRules);
  const action = useAction(apiErrorText);
  const [confirm, question] = useConfirmDialog();
  /** Set while the form is open. */
  const [editing, setEditing] = useState<{ rule?: BudgetRule }>();
  const [deletingId, setDeletingId] = useState<string>();

  /** After a failure too: the rule may have been changed elsewhere. */
  const change = (send: () => Promise<unknown>) => action.run(() => send().finally(rules.reload));

  function openForm(opened: { rule?: BudgetRule }) {
    action.clearError();
    setEditing(opened);
  }

  async function save(fields: BudgetRuleFields) {
    const rule = editing?.rule;
    const send = () =>
      rule
        ? replaceBudgetRule(rule.id, { ...fields, base: toRuleFields(toRuleForm(rule)) })
        : addBudgetRule(fields);
    if (await change(send)) setEditing(undefined);
  }

  async function remove({ id }: BudgetRule) {
    const message = "Spending will no longer be limited by this rule.";
    if (!(await confirm({ title: "Delete this budget rule?", message, confirmLabel: "Delete" }))) return;
    setDeletingId(id);
    await change(() => deleteBudgetRule(id));
    setDeletingId(undefined);
  }

  return (
    <ReportPage
      title="Budget settings"
      lead="Set spend limits and get alerted before you hit them."
      actions={
        !editing && (
          <Button variant="primary" onClick={() => openForm({})}>
            Add rule
          </Button>
        )
      }
    >
      {question}
      {action.error && <AlertLine>{action.error}</AlertLine>}
      {editing && (
        <BudgetRuleForm
          key={editing.rule?.id}
          rule={editing.rule}
          saving={action.busy}
          onSave={save}
          onCancel={() => setEditing(undefined)}
        />
      )}
      <ReportState of={rules} loading="Loading…" failure={apiErrorText(rules.error)}>
        {({ rules: list, standings }) => (
          <>
            <BudgetRuleTable
              rules={list}
              standings={standings}
              deletingId={deletingId}
              onToggle={(rule) =>
                change(() => replaceBudgetRule(rule.id, { ...rule, enabled: !rule.enabled, base: rule }))
              }
              onEdit={(rule) => openForm({ rule })}
              onDelete={remove}
            />
            <OtherLimits standings={standings.filter(({ rule_id }) => !rule_id)} />
          </>
        )}
      </ReportState>
      <SpendLimits onSaved={() => void rules.reload()} />
    </ReportPage>
  );
}

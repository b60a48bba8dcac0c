/** An account's budget rules. The service applies them to every call. */
import { useState } from "react";
import { useStore } from "zustand";
import type { BudgetRule } from "#common/api/budgets.ts";
import { AlertLine, Button, useAction, useConfirmDialog, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { apiErrorText } from "../../lib/apiErrorText.ts";
import { draftStore, keepDraft } from "../../lib/drafts/draftStore.ts";
import { deleteBudgetRule, loadBudgetRules, replaceBudgetRule } from "./api.ts";
import { BudgetRuleForm } from "./budgets/BudgetRuleForm.tsx";
import { BudgetRuleTable } from "./budgets/BudgetRuleTable.tsx";
import { OtherLimits } from "./budgets/OtherLimits.tsx";
import { nameOfDraft } from "./budgets/ruleForm.ts";
import { SpendLimits } from "./budgets/SpendLimits.tsx";

export default function BudgetSettings() {
  const rules = useLoad(loadBudgetRules);
  // Toggling and deleting share this one action, and so one error line above the form and the
  // table.
  const action = useAction(apiErrorText);
  const [confirm, question] = useConfirmDialog();
  // The wrapper object separates three cases: undefined is no choice, an empty object is a new
  // rule, and an object with a rule edits that rule. A bare rule could not tell the first two
  // apart.
  const [chosen, setChosen] = useState<{ rule?: BudgetRule }>();
  // Subscribing to the drafts renders the page again when one is added or dropped. The search
  // below puts undefined first, so a draft of a new rule wins over drafts of existing ones, which
  // are found only once the rules have loaded. Closing the form merely resets the choice: a draft
  // still held would open it again.
  const drafts = useStore(draftStore, ({ byName }) => byName);
  /** Set while the form is open. What was typed and not saved, for example before the session ended, opens it again. */
  const editing =
    chosen ??
    [undefined, ...(rules.data?.rules ?? [])]
      .map((rule) => ({ rule }))
      .find(({ rule }) => drafts.has(nameOfDraft(rule)));
  // Names the rule whose delete request is running; it is not set while the question is still
  // open.
  const [deletingId, setDeletingId] = useState<string>();

  /** After a failure too: the rule may have been changed elsewhere. */
  const change = (send: () => Promise<unknown>) => action.run(() => send().finally(rules.reload));

  // Clears the error first, so that a failed toggle or delete is not read as a problem with the
  // form being opened.
  function openForm(opened: { rule?: BudgetRule }) {
    action.clearError();
    setChosen(opened);
  }

  async function remove(rule: BudgetRule) {
    const message = "Spending will no longer be limited by this rule.";
    // Declining leaves before any state is touched or any request is sent.
    if (!(await confirm({ title: "Delete this budget rule?", message, confirmLabel: "Delete" }))) return;
    setDeletingId(rule.id);
    // The draft is dropped only if the deletion succeeded. After a failure the rule may still
    // exist, and what was typed for it is kept.
    if (await change(() => deleteBudgetRule(rule.id))) keepDraft(nameOfDraft(rule), undefined);
    setDeletingId(undefined);
  }

  // The key gives each rule its own form instance, so fields typed for one rule do not carry over
  // to another. A toggle sends the whole rule with enabled flipped, and the row as loaded in base.
  // Standings without a rule id match no row of the table and go to OtherLimits.
  return (
    <ReportPage
      title="Budgets"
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
          onSent={rules.reload}
          onClose={() => setChosen(undefined)}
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

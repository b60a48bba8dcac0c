/** Composes a policy from blocks, beside its YAML. Either can be edited, and the other follows. */
import { useState } from "react";
import { readAmount } from "#common/amounts.ts";
import { applyFormChange } from "#common/dwp/changeYaml.ts";
import { RULE_ACTIONS, RULE_CONDITIONS, RULE_TRIGGERS } from "#common/dwp/ruleBlocks.ts";
import {
  ANY_AMOUNT,
  generateRuleYaml,
  hasRule,
  type ParsedRule,
  parseRuleYaml,
} from "#common/dwp/ruleYaml.ts";
import { Button, Notice, TextAreaField, TextField, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { ValidationNotes } from "../../../../components/dwp/ValidationNotes.tsx";
import { useValidation } from "../../../../lib/dwp/useValidation.ts";
import { useDelay } from "../../../../lib/useDelay.ts";
import { BlockSection } from "./BlockSection.tsx";

/**
 * Milliseconds that typed YAML waits before it is read into the blocks, and that a new text waits
 * before it is validated.
 */
const REREAD_MS = 500;
/**
 * Each list names a field of ParsedRule, by which the section reads its blocks and hands changes
 * back to changeRule. The sections appear in this order.
 */
const SECTIONS = [
  { list: "triggers", title: "WHEN (trigger)", addLabel: "Add trigger", table: RULE_TRIGGERS },
  {
    list: "conditions",
    title: "AND IF (conditions, optional)",
    addLabel: "Add condition",
    table: RULE_CONDITIONS,
  },
  { list: "actions", title: "THEN (actions)", addLabel: "Add action", table: RULE_ACTIONS },
] as const;

/** For an amount that can't be read, the text holds a guess. */
function requireAmounts(triggers: ParsedRule["triggers"]): void {
  // The first threshold that can't be read throws, which ends save before onYaml is called.
  for (const { params } of triggers) {
    const threshold = readAmount(params.threshold_usd, ANY_AMOUNT);
    if ("error" in threshold) throw new Error(`Threshold: ${threshold.error}`);
  }
}

/**
 * changeRule compares the text with this output to tell whether the YAML was edited by hand, so
 * the same rule has to give the same text each time.
 */
const write = ({ name, triggers, conditions, actions }: ParsedRule) =>
  generateRuleYaml(name, triggers, conditions, actions);

export interface VisualRuleBuilderProps {
  /**
   * Read on the first render only. A caller that wants to show another policy has to mount the
   * builder anew.
   */
  initialYaml?: string | undefined;
  /** Told the text after each change. */
  onEdit?(text: string): void;
  /**
   * Called by save alone, once the validation has passed, with the text exactly as it stands in
   * the YAML field.
   */
  onYaml(text: string): void;
  onCancel?: () => void;
}

/**
 * Two states are kept in step: rule feeds the blocks, text feeds the YAML field. A change to a
 * block goes through changeRule, which writes it into the text. Typing goes through changeText,
 * which updates the text at once and the blocks after a pause. What is saved is the text.
 */
export function VisualRuleBuilder({ initialYaml = "", onEdit, onYaml, onCancel }: VisualRuleBuilderProps) {
  const [rule, setRule] = useState(() => parseRuleYaml(initialYaml));
  // The blocks hold less than a text can say.
  const [text, setText] = useState(() => initialYaml || write(rule));
  const reread = useDelay();
  const { result, ...validation } = useValidation();
  const saving = useAction();

  // Both directions set the text through here, so the parent and the validation hear of each
  // change. They get next, because text keeps its old value until the next render.
  function showText(next: string) {
    setText(next);
    onEdit?.(next);
    validation.checkLater(next, REREAD_MS);
  }
  // Reads the text again instead of relying on rule, which can lag behind the typing by REREAD_MS.
  // A policy with rules that have no block skips both checks on triggers, and the validation alone
  // decides.
  async function save() {
    const written = parseRuleYaml(text);
    if (!written.hasOtherRules && !hasRule(written.triggers))
      throw new Error("This rule would do nothing yet. Add a trigger, and fill it in.");
    if (!written.hasOtherRules) requireAmounts(rule.triggers);
    if (await validation.check(text)) onYaml(text);
  }

  function changeRule(change: Partial<ParsedRule>) {
    // Written anew, the text would lose the rules for which there is no block.
    if (parseRuleYaml(text).hasOtherRules) return;
    // A pending reread holds what was parsed before this change, and would put the old blocks back
    // when it fires.
    reread.cancel();
    // The check above has just found no other rules in the text, so the flag is cleared even if
    // rule has not caught up yet.
    const next = { ...rule, ...change, hasOtherRules: false };
    // What was typed into the YAML beyond the blocks stays. Over a text that cannot be read, nothing is written.
    const changed = text === write(rule) ? write(next) : applyFormChange(text, write(rule), write(next));
    // The edit to the block is dropped, and rule stays as it was, so that blocks and text don't
    // drift apart. The text is validated without delay to show what is wrong with it.
    if (changed === undefined) return void validation.checkLater(text, 0);
    setRule(next);
    showText(changed);
  }

  function changeText(typed: string) {
    showText(typed);
    const parsed = parseRuleYaml(typed);
    // The blocks wait, so that half-typed YAML doesn't make them jump. If the text has no name at
    // that moment, the one in the name field is kept, and it is taken when the timer fires, not
    // when the key was pressed.
    reread.start(() => setRule(({ name }) => ({ ...parsed, name: parsed.name || name })), REREAD_MS);
  }

  return (
    <div className="rules-builder">
      <div className="flow">
        {rule.hasOtherRules && (
          <Notice>The YAML holds rules that have no block, so this policy is edited there.</Notice>
        )}
        <fieldset className="flow rules-builder__blocks" disabled={rule.hasOtherRules}>
          <TextField
            label="Rule name"
            placeholder="Block adult topics for child accounts"
            value={rule.name}
            onChange={({ target }) => changeRule({ name: target.value })}
          />
          {SECTIONS.map(({ list, ...section }) => (
            <BlockSection
              key={list}
              {...section}
              blocks={rule[list]}
              onChange={(blocks) => changeRule({ [list]: blocks })}
            />
          ))}
        </fieldset>
        <ActionError text={saving.error} />
        <ValidationNotes result={result} validText="✓ Valid rule" />
        <div className="row rules-end">
          {onCancel && (
            <Button variant="quiet" onClick={onCancel}>
              Cancel
            </Button>
          )}
          <Button
            variant="primary"
            disabled={rule.triggers.length + rule.conditions.length === 0 && !rule.hasOtherRules}
            busy={saving.busy && "Checking…"}
            onClick={() => saving.run(save)}
          >
            Save rule →
          </Button>
        </div>
      </div>
      <TextAreaField
        fieldClassName="rules-builder__yaml"
        label={
          <>
            YAML (live sync){" "}
            <span aria-hidden="true" title="Edit YAML directly — visual blocks update after 500ms">
              ↺
            </span>
          </>
        }
        face="code"
        spellCheck={false}
        wrap="off"
        value={text}
        onChange={({ target }) => changeText(target.value)}
      />
    </div>
  );
}

/** Writes a strategy, as a form or as YAML. The host stores the text. */
import { useState } from "react";
import {
  BLANK_STRATEGY,
  buildStrategyYaml,
  fitsStrategyForm,
  parseStrategyYaml,
  STRATEGY_OPS,
  STRATEGY_VENDORS,
  type StrategyGraph,
} from "#common/dwp/strategyYaml.ts";
import { pluralize } from "#common/text.ts";
import { Button, Dialog, Disclosure, Segments, useAction } from "#ui/index.ts";
import { ValidationNotes } from "../../../../components/dwp/ValidationNotes.tsx";
import { useValidation } from "../../../../lib/dwp/useValidation.ts";
import { StrategyForm } from "./StrategyForm.tsx";

type Mode = "form" | "yaml";
const MODES = [
  { value: "form", label: "Form" },
  { value: "yaml", label: "YAML" },
] as const;
/**
 * Computed once when the module loads: the YAML of the blank strategy with its name emptied. It
 * shows only while the box is empty, as a hint of the expected shape, and it never becomes part of
 * the text.
 */
const PLACEHOLDER = buildStrategyYaml({ ...BLANK_STRATEGY, name: "" });
/**
 * The first delay goes with each keystroke in the YAML box, the second with a switch to YAML,
 * where nobody is in the middle of a word and the check can come sooner.
 */
const [TYPING_PAUSE_MS, SWITCH_PAUSE_MS] = [600, 300];

/**
 * Line numbers stand in a separate element beside the box, so `wrap` must stay off: one wrapped
 * line would take two rows and push every number below it out of step.
 */
function StrategyYamlView({ text, onChange }: { text: string; onChange(text: string): void }) {
  // An empty text still splits into one part, so the numbers start at 1 even then. The box gets
  // two rows more than the text has lines and at least 12: 5 lines give 12 rows, 20 lines give 22.
  const lineNumbers = text.split("\n").map((_, at) => at + 1);
  return (
    <div className="rules-numbered">
      <pre aria-hidden="true">{lineNumbers.join("\n")}</pre>
      <textarea
        aria-label="Workflow YAML"
        spellCheck={false}
        wrap="off"
        rows={Math.max(lineNumbers.length + 2, 12)}
        placeholder={PLACEHOLDER}
        value={text}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}

export interface StrategyEditorProps {
  /**
   * An empty string opens the editor on the blank strategy. The value is read on the first render
   * only, so a host that wants another strategy here has to mount the editor anew.
   */
  initialYaml: string;
  /** Told the text after each change. */
  onEdit(yaml: string): void;
  /**
   * A rejected promise is caught in `save` and handed to the validation, so the editor stays
   * usable and the text is kept.
   */
  onSave(yaml: string): Promise<unknown>;
  onCancel(): void;
  /** A slip of a key closes too, so it throws nothing away. */
  onClose(): void;
}

/**
 * `text` is the master copy: it is what gets validated, reported to the host and saved. `graph` is
 * the form's reading of it, brought up to date on entering the form and on each change there.
 * While YAML is being typed, `graph` lags behind and must not be relied on.
 */
export function StrategyEditor({ initialYaml, onEdit, onSave, onCancel, onClose }: StrategyEditorProps) {
  const [text, setText] = useState(initialYaml || buildStrategyYaml(BLANK_STRATEGY));
  const [graph, setGraph] = useState(() => parseStrategyYaml(text));
  // A text that the form cannot hold in full opens as YAML, since a first edit in the form would
  // rewrite it without the rest.
  const [mode, setMode] = useState<Mode>(() => (fitsStrategyForm(text) ? "form" : "yaml"));
  const { result, ...validation } = useValidation();
  const saving = useAction();

  /** Only a change in the form rewrites the text, so a look at the form loses nothing. */
  function switchMode(next: Mode) {
    setMode(next);
    // `graph` is left alone here, because the YAML view reads only `text`. The text is checked
    // even when nothing was typed, so the verdict also covers what the form has written.
    if (next === "yaml") return validation.checkLater(text, SWITCH_PAUSE_MS);
    // Typing in the YAML view changed only `text`, so the form has to parse it again or it would
    // show, and on the next edit write back, the older graph.
    setGraph(parseStrategyYaml(text));
    validation.clear();
  }
  function changeGraph(next: StrategyGraph) {
    // The YAML is built once and the same string goes to the state and to the host. Reading `text`
    // after `setText` would still give the old value until the next render.
    const written = buildStrategyYaml(next);
    setGraph(next);
    setText(written);
    onEdit(written);
    validation.clear();
  }
  // Unlike a change in the form, this leaves `graph` as it was. Half-typed YAML need not parse, so
  // parsing waits for the switch to the form.
  function changeText(next: string) {
    setText(next);
    onEdit(next);
    validation.checkLater(next, TYPING_PAUSE_MS);
  }
  async function save() {
    // Text from the form is saved without a check. In YAML mode a passing result at hand is
    // enough; with none, or a failed one, the check runs first, and a falsy answer ends the save
    // before the host hears of it.
    if (mode === "form" || result?.ok || (await validation.check(text)))
      await onSave(text).catch(validation.fail);
  }

  const nodeCount = pluralize(graph.nodes.length, "node");
  const verdict = result ? (result.ok ? "✓ valid" : "⚠ errors") : "unsaved changes";
  // The status counts nodes only in form mode, where `graph` is current, and gives the verdict in
  // YAML mode. Save is blocked only by a known failure: with no result yet it stays enabled, since
  // `save` does the check itself.
  const foot = (
    <>
      <span className="note rules-status">
        {mode === "form" ? `${nodeCount} · output: ${graph.output}` : verdict}
      </span>
      <Button variant="quiet" onClick={onCancel}>
        Cancel
      </Button>
      <Button
        variant="primary"
        busy={saving.busy && "Saving…"}
        disabled={mode === "yaml" && result?.ok === false}
        onClick={() => saving.run(save)}
      >
        Save workflow
      </Button>
    </>
  );
  // `open` is constant, so the dialog goes away only when the host stops rendering the editor in
  // answer to `onClose` or `onCancel`.
  return (
    <Dialog open onOpenChange={onClose} closesOutside={false} size="xl" title="Workflow editor" foot={foot}>
      <div className="flow">
        <div className="row">
          <Segments legend="Mode" value={mode} options={MODES} onPick={switchMode} />
          {mode === "form" && !fitsStrategyForm(text) && (
            <span className="dwp-notes__warning">
              The YAML holds more than the form shows. A change here drops that.
            </span>
          )}
        </div>
        {mode === "yaml" && <StrategyYamlView text={text} onChange={changeText} />}
        {result?.ok === false && <p className="dwp-notes__error">⚠ Validation errors</p>}
        <ValidationNotes result={result} validText="✓ Valid workflow YAML" />
        {mode === "form" ? (
          <StrategyForm graph={graph} onChange={changeGraph} />
        ) : (
          <Disclosure summary="YAML schema reference">
            <div className="note">
              <p>ops: {STRATEGY_OPS.join(" | ")}</p>
              <p>vendors: {STRATEGY_VENDORS.join(" | ")}</p>
              <p>inputs: list of node IDs whose outputs feed into this node</p>
              <p>output: ID of the node whose result is the final workflow output</p>
            </div>
          </Disclosure>
        )}
      </div>
    </Dialog>
  );
}

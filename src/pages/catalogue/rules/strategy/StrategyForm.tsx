/** A strategy as a form: its names, its nodes and its limits. */
import { X } from "lucide-react";
import { useState } from "react";
import {
  buildStrategyYaml,
  createNode,
  STRATEGY_OPS,
  STRATEGY_PRESETS,
  STRATEGY_VENDORS,
  type StrategyGraph,
  type StrategyNode,
} from "#common/dwp/strategyYaml.ts";
import { Button, Checkbox, Chip, Field, IconButton, Select, TextField, useConfirmDialog } from "#ui/index.ts";
import { optionsOf } from "../../artifacts/listFields.tsx";

/**
 * The `as const` keeps the keys as literal types, which lets `graph[key]` type-check in the loop
 * that draws these fields. The order here is the order on screen.
 */
const NAMES = [
  ["id", "Workflow ID"],
  ["name", "Name"],
  ["description", "Description"],
] as const;
/**
 * The third entry is the step of the number box, so the arrows move the cost by 1 and the time by
 * 500.
 */
const LIMITS = [
  ["max_total_cost_cents", "Max cost (cents)", 1],
  ["max_wall_ms", "Max wall time (ms)", 500],
] as const;

interface FormProps {
  graph: StrategyGraph;
  /**
   * Takes the whole next graph, not a patch, so each caller spreads the current one and replaces
   * the part that it changes.
   */
  onChange(graph: StrategyGraph): void;
}

/**
 * A row addresses its node by the position `at` and not by ID, because the ID is itself editable
 * and may be empty for a moment while it is typed.
 */
function StrategyNodeRow({ graph, onChange, node, at }: FormProps & { node: StrategyNode; at: number }) {
  const isOutput = graph.output === node.id;
  // An input whose node is gone is offered too, or it could never be unticked.
  const offered = [...new Set([...graph.nodes.toSpliced(at, 1).map(({ id }) => id), ...node.inputs])];
  // Merges the fields into this node and lets the output follow a rename: with output "a",
  // renaming node "a" to "b" makes the output "b". A change without an `id` falls back to the
  // present one. `??` matters here, as an ID cleared to "" has to be followed too.
  const change = (fields: Partial<StrategyNode>) =>
    onChange({
      ...graph,
      nodes: graph.nodes.with(at, { ...node, ...fields }),
      output: isOutput ? (fields.id ?? node.id) : graph.output,
    });
  function remove() {
    // `toSpliced` returns a new array, so the graph that the parent still holds is not altered.
    const nodes = graph.nodes.toSpliced(at, 1);
    // When the output node goes, the last node left takes over: removing output "c" from a, b, c
    // makes "b" the output. The first row's button is disabled, so at least that node remains.
    // Inputs in other nodes that name the removed one stay until they are unticked.
    onChange({ ...graph, nodes, output: isOutput ? (nodes.at(-1)?.id ?? "") : graph.output });
  }
  // Each whitespace character in an ID becomes a hyphen as it is typed, so "my step" turns into
  // "my-step". Ticking an input appends it, which means that the inputs are kept in the order of
  // ticking and not in that of the nodes. Unticking removes each copy of the ID.
  return (
    <li className="rules-card">
      <div className="rules-fields">
        <TextField
          label="Node ID"
          face="code"
          value={node.id}
          onChange={({ target }) => change({ id: target.value.replace(/\s/g, "-") })}
        />
        <Field label="Operation">
          <Select
            value={node.op}
            options={optionsOf(STRATEGY_OPS, node.op)}
            onPick={(op) => change({ op })}
          />
        </Field>
        <Field label="Vendor / adapter">
          <Select
            value={node.vendor}
            options={optionsOf(STRATEGY_VENDORS, node.vendor)}
            onPick={(vendor) => change({ vendor })}
          />
        </Field>
      </div>
      <div className="row rules-spread">
        <fieldset className="row">
          <legend className="note">Inputs (from node IDs)</legend>
          {offered.length === 0 && <span className="note">none available</span>}
          {offered.map((id) => (
            <Checkbox
              key={id}
              checked={node.inputs.includes(id)}
              onChange={({ target }) =>
                change({
                  inputs: target.checked ? [...node.inputs, id] : node.inputs.filter((input) => input !== id),
                })
              }
            >
              {id}
            </Checkbox>
          ))}
        </fieldset>
        <span className="row">
          <Chip
            checked={isOutput}
            title="Set as output node"
            aria-label="Set as output node"
            onClick={() => onChange({ ...graph, output: node.id })}
          >
            {isOutput ? "★ output" : "☆"}
          </Chip>
          <IconButton icon={X} label={`Remove node ${node.id}`} disabled={at === 0} onClick={remove} />
        </span>
      </div>
    </li>
  );
}

/**
 * Holds no copy of the graph: each field shows the prop and reports a new graph, so nothing
 * changes on screen unless the parent passes the new graph back. Only the folding of the presets
 * is local state.
 */
export function StrategyForm({ graph, onChange }: FormProps) {
  const [showsPresets, setShowsPresets] = useState(false);
  // The first item asks and is awaited for the answer; the second is the dialog element, which has
  // to be rendered below for the question to appear at all.
  const [confirm, question] = useConfirmDialog();
  const { nodes, constraints } = graph;
  async function choosePreset(preset: StrategyGraph) {
    // True when the graph matches none of the presets. The comparison goes through the YAML text
    // because an edited or parsed graph is a new object, even with equal content. A preset that
    // was picked and left unchanged can thus be swapped for another without a question.
    const isWritten = STRATEGY_PRESETS.every(
      (known) => buildStrategyYaml(known.graph) !== buildStrategyYaml(graph),
    );
    const question = {
      title: "Replace your workflow?",
      message: "The preset takes the place of what is in the form.",
      confirmLabel: "Replace",
    };
    // A refusal returns before anything changes and leaves the presets unfolded, so another one
    // can be picked.
    if (isWritten && !(await confirm(question))) return;
    // This hands over the shared preset object itself. That works because the edits in this form
    // copy with spread, `with` and `toSpliced`; an edit in place would alter the preset for later
    // picks.
    onChange(preset);
    setShowsPresets(false);
  }
  // Rows are keyed by position, since a key made from the ID would remount the row at each
  // keystroke and the ID box would lose focus. A cleared limit is stored as 0, because
  // `Number("")` is 0, and `|| ""` shows 0 as an empty box again, with "no limit" as its
  // placeholder.
  return (
    <>
      <div className="rules-fields">
        {NAMES.map(([key, label]) => (
          <TextField
            key={key}
            label={label}
            value={graph[key]}
            onChange={({ target }) => onChange({ ...graph, [key]: target.value })}
          />
        ))}
      </div>
      <Button
        small
        variant="quiet"
        aria-expanded={showsPresets}
        onClick={() => setShowsPresets(!showsPresets)}
      >
        {showsPresets ? "▲ Hide presets" : "▾ Start from preset"}
      </Button>
      {showsPresets && (
        <div className="rules-grid rules-grid--wide">
          {STRATEGY_PRESETS.map((preset) => (
            <button
              key={preset.id}
              type="button"
              className="rules-card"
              onClick={() => choosePreset(preset.graph)}
            >
              <strong>{preset.label}</strong>
              <span className="note">{preset.description}</span>
            </button>
          ))}
        </div>
      )}
      <div className="row rules-spread">
        <h3 className="heading">Nodes ({nodes.length})</h3>
        <Button
          small
          onClick={() => onChange({ ...graph, nodes: [...nodes, createNode(`step${nodes.length + 1}`)] })}
        >
          + Add node
        </Button>
      </div>
      <ol className="flow">
        {[...nodes.entries()].map(([at, node]) => (
          <StrategyNodeRow key={at} graph={graph} onChange={onChange} node={node} at={at} />
        ))}
      </ol>
      <h3 className="heading">Constraints</h3>
      <div className="rules-fields">
        {LIMITS.map(([key, label, step]) => (
          <TextField
            key={key}
            label={label}
            type="number"
            min={0}
            step={step}
            placeholder="no limit"
            value={constraints[key] || ""}
            onChange={({ target }) =>
              onChange({ ...graph, constraints: { ...constraints, [key]: Number(target.value) } })
            }
          />
        ))}
      </div>
      {question}
    </>
  );
}

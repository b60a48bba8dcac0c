/** The form that makes or edits a saved agent. */
import type { ChangeEvent } from "react";
import type { GeneralTool } from "#common/api/work/agents.ts";
import { isVendorId, vendorLabel } from "#common/vendors.ts";
import { AlertLine, AmountField, Badge, Button, Checkbox, TextAreaField, TextField } from "#ui/index.ts";
import { KeptKeyOffer } from "../../../components/keptKeys/KeptKeyOffer.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { browserTimeZone } from "../../../lib/format.ts";
import { agentRequests } from "../api.ts";
import { Form, SelectField } from "../parts.tsx";
import { AGENT_SCHEDULES, type AgentForm, chooseSchedule, toSaveBody, toStored } from "./agentForm.ts";
import { toolAsksFirst } from "./agentTexts.ts";

/**
 * Lets the user make or edit a saved agent. The values live in a record form that keeps a draft
 * under the agent's id, and each field reports its change there. Submitting sends an update or a
 * creation, depending on whether the initial form has an id, and tells the parent only after the
 * request succeeds. A save conflict is shown above the fields, with the labels of this map as the
 * names of the fields.
 */
const FIELD_LABELS = new Map([
  ["instructions", "What should it do?"],
  ["modelRef", "Model"],
  ["maxCostUsd", "Budget per run"],
  ["maxSteps", "Maximum steps"],
  ["scheduleCron", "Run automatically"],
  ["scheduleTz", "Time zone"],
]);

interface AgentEditorProps {
  initial: AgentForm;
  /**
   * Each of these gets a checkbox, and its name is what the form keeps in its list of tools.
   */
  generalTools: readonly GeneralTool[];
  /**
   * These are offered as models, together with the one the agent already has.
   */
  availableVendors: readonly string[];
  /**
   * Decides only whether the fields for model, budget, schedule and steps are shown. Their values
   * are in the form either way.
   */
  advanced: boolean;
  /**
   * Called after the request has succeeded, so the parent may close the editor here.
   */
  onSaved(): void;
  onCancel(): void;
}

export function AgentEditor({
  initial,
  generalTools,
  availableVendors,
  advanced,
  onSaved,
  onCancel,
}: AgentEditorProps) {
  // Without an id this is a new agent, which settles the draft's name, the kind of request and the
  // title.
  const { id } = initial;
  // An agent with the id 7 has its draft under "agent:7", while agents not yet saved share
  // "agent:new". The hook's other members stay together in record, which serves the submit, the
  // error, the conflict and the discard.
  const {
    values: form,
    change,
    ...record
  } = useRecordForm(`agent:${id ?? "new"}`, initial, async ({ base, ...next }) => {
    // An update also sends the base, the state the edits started from, in the same stored form as
    // the new values. A creation has no earlier state to send: it lays the form's values over the
    // initial ones, so anything the form does not hold comes from there. A rejected request throws
    // past the call below.
    await (id
      ? agentRequests.update(id, { ...toStored(next), base: toStored(base) })
      : agentRequests.create(toSaveBody({ ...initial, ...next })));
    onSaved();
  });
  const title = id ? "Edit agent" : "New agent";
  // The shared props of the three typed fields. The value is kept as the text in the input, so the
  // number of steps is a string here as well.
  const bind = (key: "name" | "instructions" | "maxSteps") => ({
    required: true,
    value: form[key],
    // The computed key makes the change touch one field: typing in the name sends { name: "…" }
    // and leaves the rest alone.
    onChange: (event: ChangeEvent<{ value: string }>) => change({ [key]: event.target.value }),
  });
  // Builds a new list instead of altering the one in the form. With ["a", "b"], toggling "a" gives
  // ["b"], and toggling it again gives ["b", "a"], so the order follows the ticking and not the
  // list on the screen.
  const toggleTool = (name: string) =>
    change({
      tools: form.tools.includes(name) ? form.tools.filter((other) => other !== name) : [...form.tools, name],
    });

  // The stored model stays on offer while the service has no key for it.
  const models = [...new Set([...availableVendors, initial.modelRef])].filter(Boolean);
  // Looks at the initial schedule and not at the chosen one, so a custom schedule can still be
  // picked again after the user has tried another.
  const custom =
    initial.schedule === "custom" ? [{ value: "custom", label: `Custom (${initial.scheduleCron})` }] : [];

  return (
    <Form label={title} className="flow work-form" onSend={() => record.submit("Could not save the agent")}>
      <h2 className="heading">{title}</h2>
      {record.save.error && <AlertLine>{record.save.error}</AlertLine>}
      <SaveConflictNotice conflict={record.conflict} nameOf={([field = ""]) => FIELD_LABELS.get(field)} />
      <TextField label="Name" maxLength={120} autoFocus {...bind("name")} />
      <TextAreaField
        label="What should it do?"
        rows={4}
        placeholder="For example: every time I run you, summarise what my agents spent today and suggest cheaper models"
        {...bind("instructions")}
      />
      <fieldset className="flow">
        <legend className="field__label">Tools it may use</legend>
        {generalTools.map((tool) => (
          <div key={tool.name}>
            <Checkbox checked={form.tools.includes(tool.name)} onChange={() => toggleTool(tool.name)}>
              {tool.name.replaceAll("_", " ")} {toolAsksFirst(tool) && <Badge>Asks you first</Badge>}
            </Checkbox>
            <p className="note">{tool.description}</p>
          </div>
        ))}
      </fieldset>
      {advanced && (
        <>
          <div className="work-fields">
            <SelectField
              label="Model"
              value={form.modelRef}
              options={[
                ["", "Auto"],
                ...models.map((model) => [model, isVendorId(model) ? vendorLabel(model) : model] as const),
              ]}
              onPick={(modelRef) => change({ modelRef })}
            />
            <AmountField
              label="Budget per run (US dollars)"
              required
              value={form.maxCostUsd}
              onChange={(maxCostUsd) => change({ maxCostUsd })}
            />
          </div>
          <div className="work-fields">
            <SelectField<string>
              label="Run automatically"
              value={form.schedule}
              options={[...AGENT_SCHEDULES, ...custom]}
              onPick={(schedule) => change(chooseSchedule(initial, schedule))}
            />
            <TextField label="Maximum steps" type="number" min={1} max={8} step={1} {...bind("maxSteps")} />
          </div>
          {form.scheduleTz && form.scheduleTz !== browserTimeZone() && (
            <p className="row note">
              It runs by the clock in {form.scheduleTz}.
              <Button small variant="quiet" onClick={() => change({ scheduleTz: browserTimeZone() })}>
                Use {browserTimeZone()}
              </Button>
            </p>
          )}
          {form.schedule && <KeptKeyOffer what="An agent with a schedule" models={[form.modelRef]} />}
        </>
      )}
      <div className="row">
        <Button
          type="submit"
          variant="primary"
          busy={record.save.busy && "Saving…"}
          disabled={!form.name.trim() || !form.instructions.trim()}
        >
          Save agent
        </Button>
        <Button
          variant="quiet"
          onClick={() => {
            // Closing the editor alone would leave the typed values in the draft, so they are
            // dropped before the parent is told.
            record.discard();
            onCancel();
          }}
        >
          Cancel
        </Button>
      </div>
    </Form>
  );
}

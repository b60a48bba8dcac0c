/** The playbook editor's two dialogs: adding a step, and the preview of the system prompt. */

import { useState } from "react";
import type { PlaybookStep } from "#common/api/rules.ts";
import { createTextFilter } from "#common/foldText.ts";
import { Dialog, LoadingState, PickRow, SearchField, Tabs, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { loadStepSources, loadStepText, type StepKind } from "./api.ts";

/**
 * One item of each kind, for badges and the headings of the preview. The tabs below need the
 * plural.
 */
export const STEP_KIND_LABELS = {
  policy: "Policy",
  guideline: "Guideline",
  persona: "Persona",
  playbook: "Playbook",
};
const STEP_SOURCE_TABS = [
  { value: "policy", label: "Policies" },
  { value: "guideline", label: "Guidelines" },
  { value: "persona", label: "Personas" },
  { value: "playbook", label: "Playbooks" },
] as const;

/**
 * A step before it has a place: `order` is added when the list takes it in.
 */
export type StepChoice = Pick<PlaybookStep, "kind" | "ref_id" | "name">;

/**
 * Picking a row only reports the choice. Closing the dialog after that is left to the parent.
 */
export function AddStepDialog({ onAdd, onClose }: { onAdd(choice: StepChoice): void; onClose(): void }) {
  const [kind, setKind] = useState<StepKind>("policy");
  const [search, setSearch] = useState("");
  // The kind is the key of the load, so another tab asks for another list.
  const sources = useLoad(() => loadStepSources(kind), { key: kind });
  // The plural serves the search field and the empty notice, as in "Search Policies" or "No
  // Policies yet".
  const label = STEP_SOURCE_TABS.find(({ value }) => value === kind)?.label;
  // Filters the loaded names, so typing sends no request. It stays `undefined` until the list is
  // there, which keeps the empty notice from showing during the load.
  const shown = sources.data?.filter(({ name }) => createTextFilter(search)(name));
  // Clears the search with the switch, or the old words would filter the new list.
  function pickKind(picked: StepKind) {
    setKind(picked);
    setSearch("");
  }
  return (
    <Dialog open onOpenChange={onClose} title="Add step" size="md">
      <div className="flow">
        <Tabs label="Kind of step" value={kind} options={STEP_SOURCE_TABS} onPick={pickKind} />
        <SearchField
          label={`Search ${label}`}
          placeholder={`Search ${label}…`}
          value={search}
          onType={setSearch}
        />
        <QueryError error={sources.error} onRetry={sources.reload} />
        {sources.loading && <LoadingState inline />}
        {shown?.length === 0 && (
          <p className="note" role="status">
            {search ? "No matches" : `No ${label} yet`}
          </p>
        )}
        <div>
          {shown?.map(({ id, name }) => (
            <PickRow key={id} title={name} current={false} onPick={() => onAdd({ kind, ref_id: id, name })} />
          ))}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * Loads the steps one after another and joins their texts in the same order. A policy named
 * Privacy opens its block with `[Policy: Privacy]`, and a rule of dashes parts it from the next.
 */
async function assemblePreview(steps: readonly PlaybookStep[]): Promise<string> {
  const blocks: string[] = [];
  for (const step of steps) {
    // A step that can't be loaded counts as empty and is left out, so one failure does not cost
    // the whole preview.
    const text = await loadStepText(step).catch(() => "");
    if (text) blocks.push(`[${STEP_KIND_LABELS[step.kind]}: ${step.name || step.ref_id}]\n${text}`);
  }
  // With no blocks the join is empty, and the notice takes its place.
  return blocks.join("\n\n---\n\n") || "(No renderable content found in steps)";
}

export function PlaybookPreviewDialog({
  steps,
  onClose,
}: {
  steps: readonly PlaybookStep[];
  onClose(): void;
}) {
  // The assembled text is not empty even without steps, so the check of `preview.data` below tells
  // loading from loaded.
  const preview = useLoad(() => assemblePreview(steps));
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="xl"
      title="Run preview — assembled system prompt"
      foot={<p className="note">Read-only preview. Does not execute against any AI vendor.</p>}
    >
      {preview.data ? (
        <div className="code">
          <pre>{preview.data}</pre>
        </div>
      ) : (
        <LoadingState label="Assembling…" />
      )}
    </Dialog>
  );
}

/** Copies or moves a memory to another scope. */
import { useId, useState } from "react";
import { Link } from "react-router";
import type { MemoryScope } from "#common/memory.ts";
import { Button, Field, Select, TextField } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { mutationsOf } from "../api.ts";
import { Section } from "../parts.tsx";

/**
 * The first item of each pair is the stored `scope_type` and the second is its label. The same
 * three values key the suggestions below, so a new scope needs an entry in both places.
 */
const SCOPE_OPTIONS = [
  ["individual", "Personal"],
  ["project", "Project"],
  ["team", "Team"],
] as const;

interface Props {
  memoryId: string;
  busy: boolean;
  /**
   * Takes a function rather than a running promise, so the parent decides when the request starts.
   */
  onChange(request: () => Promise<unknown>): void;
}

export function ScopeForm({ memoryId, busy, onChange }: Props) {
  // Starts without an id, which keeps both buttons disabled until one is entered or picked.
  const [scope, setScope] = useState<MemoryScope>({ scope_type: "project", scope_id: "" });
  // Filled only after a promotion has resolved, and it then shows the link to the new copy. A move
  // does not touch it, because the record keeps its id and there is no second one to open.
  const [copyId, setCopyId] = useState("");
  const listId = useId();
  const { promote, move } = mutationsOf(memoryId);
  // Checks only that some id is present; its form is not checked here.
  const disabled = busy || !scope.scope_id;
  // The whole object is built on each render and then indexed by scope type, so both stores are
  // read whichever scope is picked. Keep those reads unconditional, as React needs hooks to run in
  // the same order every time. Personal offers the signed-in user under the title "Me", and
  // Project offers the loaded projects. Team has no suggestions, so its id must be typed.
  const suggestions = {
    individual: [{ id: authStore((state) => state.user?.id) ?? "", title: "Me" }],
    project: projectsStore((state) => state.projects),
    team: [],
  }[scope.scope_type];

  return (
    <Section
      title="Change scope"
      text="Promotion creates a visible copy in the destination and keeps this record. Moving changes this record’s visibility through a new audited revision; its history remains intact."
    >
      <div className="memory-inline-form">
        <div>
          <Field label="Destination scope">
            <Select
              value={scope.scope_type}
              options={SCOPE_OPTIONS}
              onPick={(scope_type) => setScope({ ...scope, scope_type })}
            />
          </Field>
        </div>
        <TextField
          label="Destination scope ID"
          placeholder="Destination UUID"
          list={listId}
          value={scope.scope_id}
          onChange={({ target }) => setScope({ ...scope, scope_id: target.value })}
        />
        <datalist id={listId}>
          {suggestions.map(({ id, title }) => (
            <option key={id} value={id} label={title} />
          ))}
        </datalist>
      </div>
      <div className="row">
        <Button
          disabled={disabled}
          onClick={() => onChange(async () => setCopyId((await promote(scope)).memory_id))}
        >
          Promote a copy
        </Button>
        <Button disabled={disabled} onClick={() => onChange(() => move(scope))}>
          Move record
        </Button>
        <span role="status">
          {copyId && <Link to={`/app/memory/library/${copyId}`}>Open the copy →</Link>}
        </span>
      </div>
    </Section>
  );
}

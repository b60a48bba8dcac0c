/** The form that starts a project. What was typed stays until the project exists. */
import type { FormEvent } from "react";
import { Button, TextAreaField, TextField } from "#ui/index.ts";

export interface Brief {
  title: string;
  systemPrompt: string;
}
export const EMPTY_BRIEF: Brief = { title: "", systemPrompt: "" };

interface NewProjectInput {
  brief: Brief;
  busy: boolean;
  onType(brief: Brief): void;
  onCreate(): void;
}

export function NewProject({ brief, busy, onType, onCreate }: NewProjectInput) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (brief.title.trim()) onCreate();
  };

  // The texts rest while the project is created: the form closes with it, and would take along what was typed meanwhile.
  return (
    <form className="new-project" onSubmit={submit}>
      <h2 className="named">Start with a clear operating brief.</h2>
      <TextField
        label="Project name"
        autoFocus
        maxLength={200}
        placeholder="Payments migration"
        face="hand"
        readOnly={busy}
        value={brief.title}
        onChange={(event) => onType({ ...brief, title: event.target.value })}
      />
      <TextAreaField
        label="Instructions"
        rows={3}
        maxLength={32_000}
        readOnly={busy}
        placeholder="Define tone, constraints, architecture, and what a good answer must include."
        value={brief.systemPrompt}
        onChange={(event) => onType({ ...brief, systemPrompt: event.target.value })}
      />
      <div>
        <Button type="submit" variant="primary" disabled={busy || !brief.title.trim()}>
          Create project
        </Button>
      </div>
    </form>
  );
}

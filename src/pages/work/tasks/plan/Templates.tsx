/** Adds a ready-made set of tasks to the project. */
import { useState } from "react";
import type { WorkTemplate } from "#common/api/work/tasks.ts";
import { Button, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { workManagementApi } from "../../api.ts";
import { Section } from "../../parts.tsx";
import { workErrorMessage } from "../workItems.ts";

/**
 * Lists templates and adds the tasks of a chosen one to the project through the service. One
 * action is shared by all the buttons, so they are disabled together while it runs. Results are
 * told through the parent's `onNotice`, errors are shown here, and `onChanged` follows a
 * successful addition.
 */
interface TemplatesProps {
  projectId: string;
  templates: readonly WorkTemplate[];
  onNotice(text: string): void;
  onChanged(): Promise<void>;
}

export function Templates({ projectId, templates, onNotice, onChanged }: TemplatesProps) {
  // Tells which button shows "Adding…", because `applying.busy` is the same for all of them.
  const [chosenKey, setChosenKey] = useState("");
  const applying = useAction(workErrorMessage);
  const apply = ({ key, title }: WorkTemplate) =>
    applying.run(async () => {
      setChosenKey(key);
      // Clears the earlier notice, so it does not stand beside a new error.
      onNotice("");
      // The notice counts the tasks in the reply, not the template's own `task_count`.
      const { items } = await workManagementApi.applyTemplate(projectId, key);
      onNotice(`Added ${items.length} tasks from "${title}". They are not assigned to anyone yet.`);
      await onChanged();
    });
  return (
    <Section title="Start from a template">
      <ActionError text={applying.error} />
      <ul className="ruled-list">
        {templates.map((template) => (
          <li key={template.key}>
            <div className="ruled-list__main">
              <strong>{template.title}</strong>
              <p className="note">
                {template.description} ({template.task_count} tasks, nobody is assigned automatically)
              </p>
            </div>
            <Button
              small
              aria-label={`Add tasks from ${template.title}`}
              disabled={applying.busy}
              busy={applying.busy && chosenKey === template.key && "Adding…"}
              onClick={() => apply(template)}
            >
              Add tasks
            </Button>
          </li>
        ))}
      </ul>
    </Section>
  );
}

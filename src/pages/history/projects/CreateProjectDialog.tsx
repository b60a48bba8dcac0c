/** Asks for the name of a new project. */
import { announce, Button, Dialog, TextField, useAction } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";

export function CreateProjectDialog({ onClose }: { onClose(): void }) {
  // The draft has one fixed key for all new projects. Cancel closes without clearing it, so a
  // half-typed name is there when the dialog opens again.
  const [name, setName] = useDraft<string>("project:new", "");
  const { busy, error, setError, run } = useAction();

  async function create() {
    if (!name.trim()) return setError("Project name is required");
    // A failed creation ends here: the dialog stays open with the typed name, and `error` shows
    // under the field, where the message for a blank name also goes.
    if (!(await run(() => projectsStore.getState().create(name.trim()), "Failed to create project"))) return;
    announce(`Project created: ${name.trim()}`);
    // Clears the draft only after success; otherwise the next new project would start with this
    // one's name.
    setName("");
    onClose();
  }

  return (
    <Dialog open size="sm" title="Create project" onOpenChange={onClose}>
      <form onSubmit={onSubmit(create)}>
        <TextField
          label="Project name"
          placeholder="e.g. Work notes"
          maxLength={200}
          readOnly={busy}
          value={name}
          error={error}
          onChange={({ target }) => setName(target.value)}
        />
        <div className="dialog__foot">
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy && "Creating…"}>
            Create
          </Button>
        </div>
      </form>
    </Dialog>
  );
}

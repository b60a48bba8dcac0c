/** Actions that vendors offer each other. One that changes something is run only after a question. */
import { Button, TextField } from "#ui/index.ts";
import { useKept } from "../../lib/useKept.ts";
import type { ActionResult, BrelAction } from "./useRoutines.ts";

/**
 * Lists the actions on offer, gives each a small form and shows the output of the last result
 * below them. `ActionForm` builds the input from the action's name and hands it to `onRun`; the
 * caller does the running and returns its state through `running` and `result`.
 */
interface BrelActionsInput {
  actions: readonly BrelAction[];
  result: ActionResult | undefined;
  /**
   * Holds keys of work under way. An action is looked up as `brel:` and its name, not its id, so
   * actions of the same name would be disabled together.
   */
  running: readonly string[];
  onRun(action: BrelAction, input: object): void;
}

/** The actions that can only fail without a text, and the field of their input that takes it. */
const REQUIRED_INPUTS: Record<string, { field: string; label: string }> = {
  search_web: { field: "query", label: "What to look for" },
  read_context_memory: { field: "query", label: "Subject" },
  write_workspace_note: { field: "content", label: "Text of the note" },
};

/**
 * With no actions nothing is shown, not even a result that is still there.
 */
export function BrelActions({ actions, result, running, onRun }: BrelActionsInput) {
  if (actions.length === 0) return null;
  return (
    <section className="routine-brel-actions" aria-label="Cross-vendor action descriptors">
      <header>
        <h3 className="heading">Cross-vendor action descriptors</h3>
        <span className="note">{actions.length} registered</span>
      </header>
      <ul className="ruled-list">
        {actions.map((action) => (
          <li key={action.id}>
            <div>
              <strong>{action.name}</strong>
              <small>
                {action.vendor} · side effects: {action.sideEffects.join(", ")}
              </small>
              <p>{action.description}</p>
            </div>
            <ActionForm action={action} running={running.includes(`brel:${action.name}`)} onRun={onRun} />
          </li>
        ))}
      </ul>
      {result?.outputJson && (
        <div className="code routine-brel-output">
          <pre>{result.outputJson}</pre>
        </div>
      )}
    </section>
  );
}

function ActionForm({
  action,
  running,
  onRun,
}: { action: BrelAction; running: boolean } & Pick<BrelActionsInput, "onRun">) {
  // Kept under the action's id, so texts of different actions do not mix.
  const [text, setText] = useKept<string>(`input of ${action.id}`, "");
  // Undefined for a name that is not in the table: the form then has no field and sends an empty
  // object.
  const required = REQUIRED_INPUTS[action.name];
  return (
    <form
      className="routine-action"
      onSubmit={(event) => {
        event.preventDefault();
        // For `search_web`, a typed " tide tables " becomes { query: "tide tables" }.
        // `requiresConfirmation` changes just the button's label here; `onRun` is called at once
        // either way, so asking is up to the caller.
        onRun(action, required ? { [required.field]: text.trim() } : {});
      }}
    >
      {required && (
        <TextField
          label={required.label}
          maxLength={5_000}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      )}
      <Button type="submit" small disabled={running || (required && text.trim() === "")}>
        {action.requiresConfirmation ? "Confirm and run" : "Run action"}
      </Button>
    </form>
  );
}

/** Actions that vendors offer each other. One that changes something is run only after a question. */
import { Button } from "../../../../ui/index.ts";
import type { ActionResult, BrelAction } from "./useRoutines.ts";

interface BrelActionsInput {
  actions: readonly BrelAction[];
  result: ActionResult | undefined;
  running: readonly string[];
  onRun(action: BrelAction): void;
}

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
            <Button small disabled={running.includes(`brel:${action.name}`)} onClick={() => onRun(action)}>
              {action.requiresConfirmation ? "Confirm and run" : "Run action"}
            </Button>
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

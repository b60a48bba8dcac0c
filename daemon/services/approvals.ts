/** Actions of agents that wait for the user's answer. */
import { isoDate, refuseCommand } from "#node/commands.ts";
import type { FileChange } from "./fileChange.ts";

export interface Approval {
  readonly runId: string;
  readonly agentId: string;
  readonly actionName: string;
  readonly arguments: Record<string, unknown>;
  /** What the action changes in a file that is there. */
  readonly change?: FileChange | undefined;
  readonly sideEffects: string;
  readonly executionPlane: string;
  /** The tools that the run has used before. */
  readonly precededBy: readonly string[];
  readonly createdAt: string;
  readonly expiresAt: string;
}

/** The user may be away for as long as an agent works. A run that gives up has lost all that it did. */
const PATIENCE_MS = 24 * 60 * 60_000;

export function createApprovals(now: () => number) {
  const waiting = new Map<string, { approval: Approval; answer: (approved: boolean) => void }>();

  return {
    list: () => [...waiting.values()].map(({ approval }) => approval),

    /** The user's answer. Fails when none comes in time or the run is stopped. */
    ask(
      action: Omit<Approval, "executionPlane" | "createdAt" | "expiresAt">,
      { signal, onAsked }: { signal: AbortSignal; onAsked: (approval: Approval) => void },
    ): Promise<boolean> {
      return new Promise((resolve, reject) => {
        // It was stopped while the question was made ready.
        signal.throwIfAborted();
        const settle = (outcome: () => void) => {
          clearTimeout(timer);
          signal.removeEventListener("abort", abandon);
          waiting.delete(action.runId);
          outcome();
        };
        const abandon = () => settle(() => reject(signal.reason));
        const timer = setTimeout(
          () =>
            settle(() =>
              reject(refuseCommand("APPROVAL_EXPIRED", "The request for approval was not answered.")),
            ),
          PATIENCE_MS,
        ).unref();
        const approval: Approval = {
          ...action,
          executionPlane: "this device",
          createdAt: isoDate(now()),
          expiresAt: isoDate(now() + PATIENCE_MS),
        };
        waiting.set(action.runId, { approval, answer: (approved) => settle(() => resolve(approved)) });
        signal.addEventListener("abort", abandon, { once: true });
        onAsked(approval);
      });
    },

    answer(runId: string, approved: boolean): void {
      const asked = waiting.get(runId);
      if (!asked) throw refuseCommand("APPROVAL_GONE", "This action no longer waits for an answer.");
      asked.answer(approved);
    },
  };
}

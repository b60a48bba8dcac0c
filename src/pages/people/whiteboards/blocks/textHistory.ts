/** Takes back one's own changes of a text in which others write too, and keeps theirs. The browser's own undo gives up there. */

import { mergeEdits } from "#common/people/edits.ts";
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";

interface Step {
  readonly from: string;
  readonly to: string;
}

/** What is typed without a longer pause, and without leaving the field, is one step. */
const PAUSE_MS = 1_000;

export function createTextHistory(now: () => number = Date.now) {
  const [done, undone]: [Step[], Step[]] = [[], []];
  let recordedAt = Number.NEGATIVE_INFINITY;

  function endStep(): void {
    recordedAt = Number.NEGATIVE_INFINITY;
  }

  /** The text without the latest step. A step of which others have left nothing is passed over. */
  function takeBack(steps: Step[], opposite: Step[], text: string): string {
    endStep();
    for (let step = steps.pop(); step; step = steps.pop()) {
      const next = mergeEdits(step.to, [step.from, text]);
      if (next === text) continue;
      opposite.push({ from: text, to: next });
      return next;
    }
    return text;
  }

  return {
    record(from: string, to: string): void {
      const last = now() - recordedAt < PAUSE_MS ? done.pop() : undefined;
      // What others have written meanwhile is no part of the step.
      done.push({ from: last ? mergeEdits(last.to, [last.from, from]) : from, to });
      undone.length = 0;
      recordedAt = now();
    },
    endStep,
    undo: (text: string) => takeBack(done, undone, text),
    redo: (text: string) => takeBack(undone, done, text),
  };
}

/** What a key asks for, if anything: Ctrl+Z, or Ctrl+Shift+Z and Ctrl+Y, with the command key on a Mac. */
export function readHistoryKey(
  event: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey"> & {
    readonly code?: string;
  },
): "undo" | "redo" | undefined {
  if (event.altKey || !(event.ctrlKey || event.metaKey)) return undefined;
  const key = shortcutKey(event);
  if (key === "z") return event.shiftKey ? "redo" : "undo";
  return key === "y" && event.ctrlKey ? "redo" : undefined;
}

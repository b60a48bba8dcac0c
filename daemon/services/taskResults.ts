/**
 * Brings what an agent on this computer has found back to the task that it worked on, as a comment there. Others may read
 * the task: a result that may hold what lies on this computer, or what a page shows its user, waits until they have read it.
 */
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { redact } from "#common/redaction/redaction.ts";
import { COMPUTER_RESULT } from "#common/work.ts";
import type { WorkRef } from "#common/workLinks.ts";
import type { AccountService } from "./accountService.ts";

const LONGEST = 5_000;
const INTRODUCTION = `${COMPUTER_RESULT}\n\n`;
const CUT = "\n\n… The whole result is in Memory, on my computer.";

export function createTaskResults(accountService: Pick<AccountService, "ask">) {
  return async function give({ workItemId }: WorkRef, result: string, runId: string): Promise<void> {
    const { redacted } = redact(result, { detectors: detectorsOf("secrets") });
    const room = LONGEST - INTRODUCTION.length;
    const text = redacted.length > room ? cutBeforeSecret(redacted, room - CUT.length) + CUT : redacted;
    await accountService.ask("POST /v1/work-management/items/:itemId/comments", {
      params: { itemId: workItemId },
      body: { body: INTRODUCTION + text },
      // It stands there once, also when its answer was lost and the user hands it over again.
      repeatKey: runId,
    });
  };
}

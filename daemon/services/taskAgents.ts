/**
 * Keeps the account in touch with the agents that do its tasks here. Their user can be away from this computer: they can
 * stop one from anywhere, and are told when one has waited for their answer for a while.
 */
import { pathSegment } from "#common/pathSegment.ts";
import { MINUTE_MS } from "#common/periods.ts";
import type { WorkRef } from "#common/workLinks.ts";
import { isCodedError } from "#node/errors.ts";
import { type AccountService, refusalStatus } from "./accountService.ts";
import type { Agents } from "./agents.ts";

const PATIENCE_MS = 5 * MINUTE_MS;
const RETRY_MS = MINUTE_MS;

export function createTaskAgents(
  agents: Pick<Agents, "listen" | "stop"> & { readonly approvals: Pick<Agents["approvals"], "list"> },
  accountService: Pick<AccountService, "ask" | "follow">,
): void {
  const working = new Map<string, AbortController>();

  /** The service knows of the run for as long as this line stands. It is opened again when it was cut. */
  function keepLine(runId: string, { workItemId }: WorkRef): void {
    const over = new AbortController();
    const { signal } = over;
    working.set(runId, over);
    const path = `/v1/work-management/items/${pathSegment(workItemId)}/on-computer`;
    const openLater = () => void setTimeout(open, RETRY_MS).unref();
    const listener = {
      send: ({ stop }: Record<string, unknown>) => void (stop === true && agents.stop(runId)),
      onClose: (close: () => void) => signal.addEventListener("abort", close, { once: true }),
      end: openLater,
    };
    let hasStood = false;
    function open(): void {
      if (signal.aborted) return;
      accountService.follow(path, { run_id: runId }, listener).then(
        () => {
          hasStood = true;
        },
        (failure) => {
          // Who is refused need not come again.
          if (isCodedError(failure) && failure.code === "CLOUD_UNREACHABLE") openLater();
          // The task was deleted while this computer was asleep, or is no longer its user's.
          else if (hasStood && refusalStatus(failure) === 404) agents.stop(runId);
        },
      );
    }
    open();
  }

  agents.listen((event) => {
    const { runId, workRef, ceiling } = event.run;
    if (!workRef || ceiling !== "cloud-ok") return;
    if (event.name === "run.started") keepLine(runId, workRef);
    if (event.name === "run.finished") {
      working.get(runId)?.abort();
      working.delete(runId);
    }
    if (event.name !== "agent.approval.required") return;
    const { approval } = event;
    setTimeout(() => {
      if (!agents.approvals.list().includes(approval)) return;
      const params = { itemId: workRef.workItemId };
      // Without a connection only the window can say it.
      accountService.ask("POST /v1/work-management/items/:itemId/waiting", { params }).catch(() => {});
    }, PATIENCE_MS).unref();
  });
}

/** The local work runner: which folders it may touch, whether it is busy, and what happens in its runs. */
import { requiredText, type Subscriber } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import type { RunEvent } from "../services/agents.ts";

/** The events that concern the user, by what happened in the run. */
function workEventOf({ name, run }: RunEvent): string | undefined {
  // The name of the event is checked before the state of the run. Any other event is told by that
  // state, and one that neither completed nor failed counts as stopped.
  if (name === "agent.approval.required") return "approval.requested";
  if (name === "run.started") return "run.started";
  return run.status === "completed" ? "output.ready" : run.status === "failed" ? "run.failed" : "run.stopped";
}

export const work = (({ repositories, agents }) => {
  const followers = new Set<Subscriber>();
  // The last number given out for each run that has not finished yet.
  const sequences = new Map<string, number>();

  agents.listen((event) => {
    // Every follower hears of every event, also of those that are left out below, because the
    // status may have changed with it.
    for (const subscriber of followers) subscriber.send({ event: "WORK_RUNNER_CHANGED" });
    const { runId, workRef } = event.run;
    // Returning before the count keeps the numbers without gaps: an event that is not sent uses up
    // none.
    if (!workRef || event.name === "run.browses") return;
    const sequence = (sequences.get(runId) ?? 0) + 1;
    // The finishing event still gets its number, but the entry goes, so the map does not grow with
    // every run. For a run "r" the ids are "r:1", "r:2" and so on.
    if (event.name === "run.finished") sequences.delete(runId);
    else sequences.set(runId, sequence);
    for (const subscriber of followers)
      subscriber.send({
        event: "WORK_RUNNER_EVENT",
        type: workEventOf(event),
        eventId: `${runId}:${sequence}`,
        sequence,
        workRef: { ...workRef, runId },
      });
  });

  function status() {
    // While the runner is disabled it reports no active runs and the state "offline", whatever
    // agents would count.
    const activeRuns = repositories.enabled() ? agents.activeRuns() : 0;
    const state = !repositories.enabled() ? "offline" : activeRuns > 0 ? "busy" : "online";
    return { state, activeRuns, message: "" } as const;
  }

  return {
    commands: defineCommands({
      WORK_RUNNER_STATUS: status,
      WORK_RUNNER_CONFIGURE({ repos, enabled }) {
        // The status is taken after the change, so the reply already shows the new state.
        repositories.configure(repos, enabled);
        return status();
      },
      WORK_RUN_STOP: (args) => ({ stopped: agents.stop(requiredText(args, "runId", 128)) }),
    }),
    subscriptions: {
      WORK_RUNNER_EVENTS(_, subscriber) {
        followers.add(subscriber);
        // Without this, events would still be sent to subscribers that have left, and the set
        // would keep them.
        subscriber.onClose(() => followers.delete(subscriber));
        return undefined;
      },
    },
  };
}) satisfies CreateCommandGroup;

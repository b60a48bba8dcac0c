/** An action whose request can be stopped. It takes minutes, so it goes on behind other pages: its result is kept. */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { announce, useAction, useLoad } from "#ui/index.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { holdForAnswer, holdTab } from "../../../lib/drafts/holdTab.ts";
import { randomId } from "../../../lib/randomId.ts";
import { onSignOut } from "../../../lib/stores/auth.ts";
import { getRunUsage } from "./api.ts";

const wasStopped = (failure: unknown): boolean => failure instanceof ApiError && failure.code === "canceled";

interface Run {
  readonly id: string;
  readonly ended: Promise<unknown>;
  stop(): void;
}

/** By the name of their action, until their page has shown how they ended. */
const runs = new Map<string, Run>();
onSignOut(() => {
  for (const { stop } of runs.values()) stop();
  runs.clear();
});

/** `explain` puts into words why it has failed by itself. */
export function useStoppableAction(
  name: string,
  explain: (failure: unknown) => string,
  stoppedText = "Stopped. Nothing was kept from this run.",
) {
  const action = useAction((failure) => (wasStopped(failure) ? stoppedText : explain(failure)));
  const isHere = useRef(false);
  const [failedId, setFailedId] = useState("");
  // Vendors bill what they had read and written before the end.
  const { data: spent } = useLoad(() => getRunUsage(failedId), { key: failedId, enabled: failedId !== "" });
  const follow = async ({ id, ended }: Run) => {
    try {
      await ended;
      // It stands below the button, where the focus stays.
      if (isHere.current) announce("The result is ready");
    } catch (failure) {
      setFailedId(id);
      throw failure;
    } finally {
      if (isHere.current) runs.delete(name);
    }
  };
  const followEarlier = useEffectEvent(() => {
    const earlier = runs.get(name);
    if (earlier) void action.run(() => follow(earlier));
  });
  useEffect(() => {
    isHere.current = true;
    followEarlier();
    return () => {
      isHere.current = false;
    };
  }, []);
  return {
    ...action,
    /** What the run has used that `error` tells of. */
    spent,
    /** The service knows the run's cost by the id. */
    run: (work: (signal: AbortSignal, id: string) => Promise<unknown>) =>
      action.run(() => {
        const [running, id] = [new AbortController(), randomId()];
        const ended = work(running.signal, id)
          .finally(holdForAnswer())
          .finally(holdTab({ isSaving: false }));
        const run = { id, ended, stop: () => running.abort() };
        runs.set(name, run);
        return follow(run);
      }),
    /** For the button that appears beside the pressed one: the second click of a double click can land there. */
    stop: ({ detail }: { detail: number }) => detail < 2 && runs.get(name)?.stop(),
  };
}

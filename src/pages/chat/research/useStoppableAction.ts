/** An action whose request can be stopped. Leaving the page stops it too: nobody would read what it costs to finish. */
import { useEffect, useRef } from "react";
import { useAction } from "#ui/index.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { holdOffReload } from "../../../lib/drafts/holdTab.ts";

export const wasStopped = (failure: unknown): boolean =>
  failure instanceof ApiError && failure.code === "canceled";

export function useStoppableAction(explain: (failure: unknown) => string) {
  const action = useAction(explain);
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  return {
    ...action,
    run: (work: (signal: AbortSignal) => Promise<unknown>) =>
      action.run(() => {
        running.current = new AbortController();
        return work(running.current.signal).finally(holdOffReload());
      }),
    stop: () => running.current?.abort(),
  };
}

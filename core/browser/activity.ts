/** What agents did in the browser, as the user sees it. */
import type { Result } from "../bridge/contract.ts";

export type ActivityEntry = Result<"browser.getState">["activity"][number];

const MAX_ACTIVITY = 500;
const SHOWN = 50;

export function createActivity() {
  const entries: ActivityEntry[] = [];
  return {
    /** Made to fit once: the latest entries are sent with every change, and an argument can be very long. */
    add({
      runId,
      action,
      args,
      outcome,
      url,
    }: Record<"runId" | "action" | "outcome" | "url", string> & { args: object }) {
      const entry: ActivityEntry = {
        at: new Date().toISOString(),
        runId: runId.slice(0, 128),
        action: action.slice(0, 64),
        args: JSON.stringify(args).slice(0, 2_200),
        outcome,
        url: url.slice(0, 2_048),
      };
      entries.push(entry);
      if (entries.length > MAX_ACTIVITY) entries.shift();
    },
    all: () => [...entries],
    /** Oldest first. */
    latest: () => entries.slice(-SHOWN),
  };
}

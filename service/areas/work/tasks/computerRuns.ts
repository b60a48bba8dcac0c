/** The agents that do tasks on their users' computers. Each keeps a line open for as long as it works, which can stop it. */
import type { ServiceContext } from "../../../context.ts";
import { createEvents, type EventStream } from "../../../services/events.ts";
import { createWorkItems, type Item } from "./items.ts";

/** Of one account. More of its computers are not asleep at a time. */
const MOST_STOPPED = 100;

export function createComputerRuns({ use }: ServiceContext) {
  const [events, items] = [use(createEvents), use(createWorkItems)];
  /** Each line with the id of its run. */
  const lines = new Map<string, Map<EventStream, string | undefined>>();
  /** The runs that were told to end. A computer that was asleep has not heard it, and comes back with another line. */
  const stopped = new Map<string, Set<string>>();
  /** Nobody else sees or stops what runs on somebody's computer. */
  const keyOf = (accountId: string, { id }: Item) => `${accountId} ${id}`;

  return {
    open(accountId: string, item: Item, runId: string | undefined, isAllowed: () => boolean): Response {
      const key = keyOf(accountId, item);
      return events.openStream(
        (line) => {
          const all = lines.get(key) ?? new Map<EventStream, string | undefined>();
          lines.set(key, all.set(line, runId));
          items.announce(item);
          line.onClose(() => {
            all.delete(line);
            if (all.size === 0) lines.delete(key);
            items.announce(item);
          });
          if (stopped.get(accountId)?.has(`${key} ${runId}`)) line.send({ stop: true });
        },
        { format: "ndjson", isAllowed },
      );
    },
    isWorking: (accountId: string, item: Item): boolean => lines.has(keyOf(accountId, item)),
    stop(accountId: string, item: Item): void {
      const key = keyOf(accountId, item);
      const own = stopped.get(accountId) ?? new Set<string>();
      for (const [line, runId] of lines.get(key) ?? []) {
        if (runId) own.add(`${key} ${runId}`);
        line.send({ stop: true });
      }
      for (const oldest of [...own].slice(0, -MOST_STOPPED)) own.delete(oldest);
      if (own.size > 0) stopped.set(accountId, own);
    },
  };
}

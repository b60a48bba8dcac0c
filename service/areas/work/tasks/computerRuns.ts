/** The agents that do tasks on their users' computers. Each keeps a line open for as long as it works, which can stop it. */
import type { ServiceContext } from "../../../context.ts";
import { createEvents, type EventStream } from "../../../services/events.ts";
import { createWorkItems, type Item } from "./items.ts";

export function createComputerRuns({ use }: ServiceContext) {
  const [events, items] = [use(createEvents), use(createWorkItems)];
  const lines = new Map<string, Set<EventStream>>();
  /** Nobody else sees or stops what runs on somebody's computer. */
  const keyOf = (accountId: string, { id }: Item) => `${accountId} ${id}`;

  return {
    open(accountId: string, item: Item, isAllowed: () => boolean): Response {
      const key = keyOf(accountId, item);
      return events.openStream(
        (line) => {
          const all = lines.get(key) ?? new Set();
          lines.set(key, all.add(line));
          items.announce(item);
          line.onClose(() => {
            all.delete(line);
            if (all.size === 0) lines.delete(key);
            items.announce(item);
          });
        },
        { format: "ndjson", isAllowed },
      );
    },
    isWorking: (accountId: string, item: Item): boolean => lines.has(keyOf(accountId, item)),
    stop(accountId: string, item: Item): void {
      for (const line of lines.get(keyOf(accountId, item)) ?? []) line.send({ stop: true });
    },
  };
}

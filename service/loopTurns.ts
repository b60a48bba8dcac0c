/**
 * Shares out the service's one thread: in each turn of the event loop one request begins, and of those that wait the one
 * whose account has held the thread least lately. So a burst, or many accounts of one person, hold up nobody else for longer
 * than one of their requests takes.
 */
import { MINUTE_MS } from "#common/periods.ts";
import type { ServiceContext } from "./context.ts";

/** After so long, half of what an account has used is forgotten. */
const HALF_LIFE_MS = MINUTE_MS;
const MOST_KNOWN = 1_000;

export function createLoopTurns() {
  /** In the order in which the accounts have had no turn. */
  const waiting = new Map<string, (() => void)[]>();
  const uses = new Map<string, { readonly ms: number; readonly at: number }>();
  let isTaken = false;
  /** Each second turn goes to whoever has had none for longest, so that nobody waits without end. */
  let isForFirst = false;

  function readUse(accountId: string): number {
    const { ms, at } = uses.get(accountId) ?? { ms: 0, at: 0 };
    return ms * 0.5 ** ((performance.now() - at) / HALF_LIFE_MS);
  }

  function give(): void {
    isTaken = true;
    setImmediate(() => {
      isTaken = false;
      giveNext();
    });
  }

  function giveNext(): void {
    let [next = ""] = waiting.keys();
    isForFirst = !isForFirst;
    if (!isForFirst) for (const id of waiting.keys()) if (readUse(id) < readUse(next)) next = id;
    const queue = waiting.get(next) ?? [];
    const begin = queue.shift();
    waiting.delete(next);
    // Behind all others, however many of a burst have waited with the first one.
    if (queue.length > 0) waiting.set(next, queue);
    if (!begin) return;
    give();
    begin();
  }

  return {
    /** Resolves when the account may use the thread. */
    take(accountId: string): Promise<void> {
      if (!isTaken && waiting.size === 0) {
        give();
        return Promise.resolve();
      }
      return new Promise((begin) => {
        const queue = waiting.get(accountId);
        if (queue) queue.push(begin);
        else waiting.set(accountId, [begin]);
      });
    },

    /** Counts how long the work holds the thread, up to its first `await`. */
    count<Result>(accountId: string, work: () => Result): Result {
      const started = performance.now();
      try {
        return work();
      } finally {
        const at = performance.now();
        uses.set(accountId, { ms: readUse(accountId) + at - started, at });
        if (uses.size > MOST_KNOWN) for (const id of uses.keys()) if (readUse(id) < 1) uses.delete(id);
      }
    },
  };
}

/** Work on a whole list has a turn after each of these. */
export const STRETCH_MS = 10;

/** Maps what can be megabytes, such as all rules of an account, with the others in between. */
export function createInTurns({ use }: ServiceContext) {
  const turns = use(createLoopTurns);
  return async function mapInTurns<Item, Result>(
    accountId: string,
    items: readonly Item[],
    work: (item: Item) => Result,
  ): Promise<Result[]> {
    const results: Result[] = [];
    while (results.length < items.length) {
      if (results.length > 0) await turns.take(accountId);
      turns.count(accountId, () => {
        const started = performance.now();
        do results.push(work(items[results.length] as Item));
        while (results.length < items.length && performance.now() - started < STRETCH_MS);
      });
    }
    return results;
  };
}

/**
 * Gives the requests of one account a turn of the event loop each. A burst of them, such as an import's, then holds up
 * nobody else for longer than one of them takes.
 */
import { setImmediate } from "node:timers/promises";

export function createLoopTurns(): (accountId: string) => Promise<void> {
  /** When the account's latest request has had its turn. */
  const ends = new Map<string, Promise<void>>();
  return async (accountId) => {
    const before = ends.get(accountId);
    const end = (before ?? Promise.resolve()).then(() => setImmediate());
    ends.set(accountId, end);
    void end.then(() => ends.get(accountId) === end && ends.delete(accountId));
    await before;
  };
}

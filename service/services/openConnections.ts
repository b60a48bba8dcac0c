/**
 * How much one account keeps open at a time: requests that are being answered, streams and sockets. Each takes memory, and
 * one of the files that the system lets this process open.
 */
import type { EventEmitter } from "node:events";
import type { ServiceContext } from "../context.ts";

/** Ten browsers with ten pages each, and as much again for programs. */
export const MOST_OPEN = 200;

export function createOpenConnections(_: Partial<ServiceContext> = {}) {
  const open = new Map<string, number>();

  return {
    /** Counts a reply or a socket until it has closed. False when the account has too many. */
    hold(accountId: string, connection: EventEmitter): boolean {
      const count = open.get(accountId) ?? 0;
      if (count >= MOST_OPEN) return false;
      open.set(accountId, count + 1);
      connection.once("close", () => {
        const left = (open.get(accountId) ?? 1) - 1;
        if (left > 0) open.set(accountId, left);
        else open.delete(accountId);
      });
      return true;
    },
  };
}

/**
 * What accounts keep open: requests that are being answered, streams and sockets. Each takes memory, and one of the files
 * that the system lets this process open. None outlives the session, API key or account that it was opened with.
 */
import type { Writable } from "node:stream";
import type { ServiceContext } from "../context.ts";
import { createSessions, type Session } from "./auth/sessions.ts";

/** Ten browsers with ten pages each, and as much again for programs. */
export const MOST_OPEN = 200;

const LOOK_MS = 5_000;

type Connection = Pick<Writable, "once" | "destroy">;

export function createOpenConnections({ use, onClose }: ServiceContext) {
  const sessions = use(createSessions);
  const open = new Map<string, Set<Connection>>();
  const boundTo = new Map<Connection, string>();

  function cutEnded(): void {
    const ended = new Map<string, boolean>();
    for (const [connection, sessionId] of boundTo) {
      if (!ended.has(sessionId)) ended.set(sessionId, !sessions.isOpen(sessionId));
      if (ended.get(sessionId)) connection.destroy();
    }
  }
  const timer = setInterval(cutEnded, LOOK_MS).unref();
  onClose(() => clearInterval(timer));

  return {
    /**
     * Counts a reply or a socket until it has closed. False when the account has too many. A request that may end its own
     * session is answered all the same.
     */
    hold(
      session: Pick<Session, "id" | "account_id">,
      connection: Connection,
      mayEndSession = false,
    ): boolean {
      const all = open.get(session.account_id) ?? new Set();
      if (all.size >= MOST_OPEN) return false;
      open.set(session.account_id, all.add(connection));
      if (!mayEndSession) boundTo.set(connection, session.id);
      connection.once("close", () => {
        boundTo.delete(connection);
        all.delete(connection);
        if (all.size === 0 && open.get(session.account_id) === all) open.delete(session.account_id);
      });
      return true;
    },

    /** Cuts at once what ended sessions have left open. It would be noticed within seconds anyway. */
    cutEnded,
  };
}

/**
 * The one way out of the daemon. Every web request passes here: "Local only" refuses it, and otherwise the
 * application hears of it for its list of what left this computer.
 */
import { randomUUID } from "node:crypto";
import { localOnlyError } from "#node/privacySettings.ts";
import type { Plane, TraceLedger } from "#node/traceRequests.ts";
import { createTracedFetch } from "#node/traceRequests.ts";
import type { Privacy } from "./privacy.ts";

export type OutgoingRequest = Parameters<TraceLedger["record"]>[0];
export type Outgoing = ReturnType<typeof createOutgoing>;

export function createOutgoing({
  privacy,
  now,
}: {
  privacy: Pick<Privacy, "isLocalOnly">;
  now: () => number;
}) {
  const listeners = new Set<(request: OutgoingRequest) => void>();
  const tell = (request: OutgoingRequest) => {
    for (const hear of listeners) hear(request);
  };
  function requireConnected(): void {
    if (privacy.isLocalOnly()) throw localOnlyError();
  }
  const fetchTo = (plane: Plane, admit = () => {}) =>
    createTracedFetch({
      fetchImpl: (input, init) => fetch(input, init),
      classify: () => plane,
      admit,
      ledger: {
        record(request) {
          tell(request);
          return { id: randomUUID(), timestamp: new Date(now()).toISOString(), ...request };
        },
        complete() {},
      },
    });
  const toAccount = fetchTo("cloud");
  /** The service counts as outside even where it runs on this computer: others can read what it holds. */
  const toService: typeof fetch = async (input, init) => {
    requireConnected();
    return toAccount(input, init);
  };

  return {
    /** A model server on this computer may be asked in spite of "Local only". */
    toVendors: fetchTo("private", requireConnected),
    toService,
    /** Passes "Local only", for what the user asks of the account itself: to sign in or out, export or delete it. */
    toAccount,
    /** Before a page is read by other means than `fetch`. */
    admitPage({ host, pathname }: URL): void {
      requireConnected();
      tell({ destination: host, plane: "cloud", summary: `GET ${pathname}` });
    },
    /** The returned function ends it. */
    listen(hear: (request: OutgoingRequest) => void): () => void {
      listeners.add(hear);
      return () => listeners.delete(hear);
    },
  };
}

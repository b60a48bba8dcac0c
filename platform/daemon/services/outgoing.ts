/** Hears of every web request that the daemon sends, so that the application can list what left this computer. */
import { randomUUID } from "node:crypto";
import type { Plane, TraceLedger } from "../../../core/privatemode/traceLedger.ts";
import { createTracedFetch } from "../../../core/privatemode/traceRequests.ts";

export type OutgoingRequest = Parameters<TraceLedger["record"]>[0];
export type Outgoing = ReturnType<typeof createOutgoing>;

export function createOutgoing(now: () => number) {
  const listeners = new Set<(request: OutgoingRequest) => void>();
  const tell = (request: OutgoingRequest) => {
    for (const hear of listeners) hear(request);
  };
  const fetchTo = (plane: Plane) =>
    createTracedFetch({
      fetchImpl: (input, init) => fetch(input, init),
      classify: () => plane,
      ledger: {
        record(request) {
          tell(request);
          return { id: randomUUID(), timestamp: new Date(now()).toISOString(), ...request };
        },
        complete() {},
      },
    });
  return {
    toVendors: fetchTo("private"),
    toService: fetchTo("cloud"),
    /** For a page that is read by other means. */
    tellOfPage: ({ host, pathname }: URL) =>
      tell({ destination: host, plane: "cloud", summary: `GET ${pathname}` }),
    /** The returned function ends it. */
    listen(hear: (request: OutgoingRequest) => void): () => void {
      listeners.add(hear);
      return () => listeners.delete(hear);
    },
  };
}

/** Hears of every question on its way to a model vendor, so that the application can list what left this computer. */
import { randomUUID } from "node:crypto";
import type { TraceLedger } from "../../../core/privatemode/traceLedger.ts";
import { createTracedFetch } from "../../../core/privatemode/traceRequests.ts";

export type OutgoingRequest = Parameters<TraceLedger["record"]>[0];
export type Outgoing = ReturnType<typeof createOutgoing>;

export function createOutgoing(now: () => number) {
  const listeners = new Set<(request: OutgoingRequest) => void>();
  const fetchAloud = createTracedFetch({
    fetchImpl: (input, init) => fetch(input, init),
    classify: () => "private",
    ledger: {
      record(request) {
        for (const hear of listeners) hear(request);
        return { id: randomUUID(), timestamp: new Date(now()).toISOString(), ...request };
      },
      complete() {},
    },
  });
  return {
    fetch: fetchAloud,
    /** The returned function ends it. */
    listen(hear: (request: OutgoingRequest) => void): () => void {
      listeners.add(hear);
      return () => listeners.delete(hear);
    },
  };
}

/** Stands in where nothing can serve shares to peers: they are kept, and report that they are offline. */
import { ShareError } from "./errors.ts";
import type { FileShareEngine } from "./types.ts";

export function createOfflineEngine(): FileShareEngine {
  return {
    name: "offline",
    async publish() {
      throw new ShareError("ENGINE_UNAVAILABLE", "The sharing engine is not connected.");
    },
    revokeMember: () => undefined,
    remove: () => undefined,
    status: () => "offline",
    transfers: () => [],
  };
}

/** The daemon's state, the capture that follows it, and the updater. */
import { createRuntimeStatusProvider } from "../runtime/driftwellIpcClient.ts";
import type { Core } from "./core.ts";

export function createRuntimeGroup(_core: Core) {
  const status = createRuntimeStatusProvider();
  return { status, providers: () => ({ runtimeStatusProvider: status }) };
}

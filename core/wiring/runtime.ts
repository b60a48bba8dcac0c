/** The daemon's state, the capture that follows it, and the updater. */
import type { Result } from "../bridge/contract.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import type { Core } from "./core.ts";

type RuntimeStatus = Result<"system.getRuntimeStatus">;

export function createRuntimeGroup(_core: Core) {
  const client = createDriftwellIpcClient();
  const status = async (): Promise<RuntimeStatus> => {
    const known = { syncEnabled: false, pendingCount: 0, message: "" };
    try {
      await client.request("GET_DAEMON_STATUS");
      return { ...known, state: "ready", daemonConnected: true };
    } catch {
      return { ...known, state: "unavailable", daemonConnected: false };
    }
  };
  return { status, providers: () => ({ runtimeStatusProvider: status }) };
}

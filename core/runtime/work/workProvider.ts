/** What the window may know and ask of work on this computer. Paths stay in the core process. */

import type { GrantStore } from "#node/workGrants.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { WorkRunner } from "./workRunner.ts";

export function createWorkProvider({
  runner,
  grants,
  pickFolder,
  onGrantRevoked = () => {},
  onGrantsChanged = async () => {},
}: {
  runner: Pick<WorkRunner, "getStatus" | "stopRun">;
  grants: Pick<GrantStore, "list" | "add" | "revoke">;
  /** The system's dialog for one folder. */
  pickFolder: () => Promise<string | null | undefined>;
  onGrantRevoked?: (id: string) => void;
  onGrantsChanged?: () => Promise<unknown>;
}): Provider<"work"> {
  /** The grants themselves hold, whether or not the daemon could be told. */
  const announce = async () => {
    try {
      await onGrantsChanged();
    } catch {}
  };

  return {
    getRunnerStatus() {
      const { state, activeRuns, message, availability } = runner.getStatus();
      return {
        state,
        activeRuns,
        message,
        cloudAvailable: availability.cloud.available,
        localAvailable: availability.local.available,
      };
    },
    listGrants: () => ({ grants: grants.list() }),
    async addGrant() {
      const folder = await pickFolder();
      if (!folder) return { granted: false };
      const { id, label } = await grants.add(folder);
      await announce();
      return { granted: true, id, label };
    },
    async revokeGrant({ id }) {
      let withdrawn = true;
      try {
        const { revoked } = await grants.revoke(id);
        withdrawn = revoked;
        if (revoked) onGrantRevoked(id);
        return { revoked };
      } finally {
        if (withdrawn) await announce();
      }
    },
    stopRun: ({ runId }) => runner.stopRun(runId),
  };
}

/** Work on this computer: the runner, the folders it may touch, the agents, and the notes about them. */

import { realpath } from "node:fs/promises";
import { isCodedError } from "#node/errors.ts";
import { readJsonFileSync, writeOwnerFile } from "#node/ownerFiles.ts";
import { createGrantStore, grantedRepos } from "#node/workGrants.ts";
import { findWithinReach } from "../files/withinReach.ts";
import { dataPath } from "../paths.ts";
import { createDeviceAgentsProvider } from "../runtime/deviceAgents.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { createWorkNotifier } from "../runtime/work/workNotifier.ts";
import { createWorkProvider } from "../runtime/work/workProvider.ts";
import { createWorkRunner } from "../runtime/work/workRunner.ts";
import { once } from "../shared/once.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";

export interface WorkGroup extends ProviderGroup {
  /** Whether the user's close may end the application: nothing where no agent would end with it. */
  confirmEnd(): Promise<boolean> | undefined;
}

/** The folders are looked at again and again until the daemon knows them, which must not pile up on a disk that is away. */
async function findRealPath(path: string): Promise<string> {
  if (!(await findWithinReach([path])).has(path)) throw new Error("The folder can't be reached.");
  return realpath(path);
}

export function createWorkGroup(
  { shell, events, dialogs, osIntegration }: Core,
  { findOwner, onOwnerChange }: Pick<MemoryGroup, "findOwner" | "onOwnerChange">,
  createClient = createDriftwellIpcClient,
): WorkGroup {
  const atWork = new Set<string>();
  const getGrants = once(() => {
    const path = dataPath(shell, "workGrants");
    return createGrantStore({
      load: () => readJsonFileSync(path),
      save: (grants) => writeOwnerFile(path, JSON.stringify(grants)),
      realpath: findRealPath,
      findOwner,
    });
  });
  const notifier = createWorkNotifier({ show: (notification) => osIntegration()?.notify(notification) });
  const runner = createWorkRunner({
    client: createClient(),
    emit: (status) => events.emit("work.runnerChanged", status),
    onRunEvent: notifier.handle,
    grantedRepos: () => grantedRepos(getGrants()),
  });
  const syncGrants = async () => runner.syncGrants(await grantedRepos(getGrants()));
  // What the daemon does not take now, the runner's next poll sends.
  onOwnerChange(() => void syncGrants().catch(() => undefined));

  return {
    beforeWindow() {
      shell.on("suspend", runner.onSuspend);
      shell.on("resume", () => void runner.onResume());
      // A daemon that did not start in time hears of the grants from the runner's next poll.
      void runner.start().then(() => {
        if (getGrants().list().length > 0) syncGrants().catch(() => undefined);
      });
    },
    providers: () => ({
      workProvider: createWorkProvider({
        runner,
        grants: getGrants(),
        pickFolder: dialogs.chooseRepository,
        onGrantsChanged: syncGrants,
      }),
      deviceAgentsProvider: createDeviceAgentsProvider({
        client: createClient({ timeoutMs: 15_000 }),
        onEvent(event) {
          if (event.name === "run.finished") atWork.delete(event.runId);
          else atWork.add(event.runId);
          events.emit("agents.deviceEvent", event);
        },
      }),
    }),
    confirmEnd() {
      if (atWork.size === 0) return undefined;
      // Of runs that ended with their daemon, nobody has heard the end.
      const isAtWork = createClient({ timeoutMs: 2_000 })
        .request("AGENT_DEVICE_STATUS")
        .then(({ delegateRunning }) => delegateRunning === true);
      // One that is only late may be so because of its agent.
      const isGone = (failure: unknown) => isCodedError(failure) && failure.code === "RUNTIME_UNAVAILABLE";
      return isAtWork.then(
        (isRunning) => !isRunning || dialogs.confirmEndOfAgent(),
        (failure) => isGone(failure) || dialogs.confirmEndOfAgent(),
      );
    },
    stop: runner.stop,
  };
}

/** Everything that serves the bridge, one line for each group. They start in this order and stop in reverse. */
import type { BridgeProviders } from "../bridge/providers.ts";
import { once } from "../shared/once.ts";
import { createBrowserGroup } from "./browser.ts";
import type { Core, ProviderGroup } from "./core.ts";
import { createDaemonGroup } from "./daemon.ts";
import { createMemoryGroup } from "./memory.ts";
import { createPrivacyGroup } from "./privacy.ts";
import { createRuntimeGroup } from "./runtime.ts";
import { createSyncGroup } from "./sync.ts";
import { createSystemGroup } from "./system.ts";
import { createVaultsGroup } from "./vaults.ts";
import { createWorkGroup } from "./work.ts";
import { createWorkspacesGroup } from "./workspaces.ts";

export function createProviderGroups(core: Core) {
  const memory = createMemoryGroup(core);
  const runtime = createRuntimeGroup(core, memory);
  const privacy = createPrivacyGroup(core, memory);
  const work = createWorkGroup(core, memory);
  const groups: ProviderGroup[] = [
    // First, so that nothing leaves unguarded.
    privacy,
    memory,
    runtime,
    createSystemGroup(core),
    createDaemonGroup(core, memory, privacy),
    createWorkspacesGroup(core, privacy),
    work,
    createVaultsGroup(core, memory),
    createSyncGroup(core, memory, privacy),
    createBrowserGroup(core, privacy, memory),
  ];
  return {
    groups,
    runtimeStatus: runtime.status,
    confirmEnd: work.confirmEnd,
    finishAnswers: privacy.liveAnswers.finish,
    /** Those of all groups; a second one for the same part of the bridge would silently take its place. */
    providers: once(() => {
      const all: BridgeProviders = { appVersion: core.appVersion };
      for (const provided of groups.map((group) => group.providers())) {
        const twice = Object.keys(provided).find((name) => name in all);
        if (twice) throw new Error(`Two groups bring a ${twice}.`);
        Object.assign(all, provided);
      }
      return all;
    }),
  };
}

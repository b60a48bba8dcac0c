/** Everything that serves the bridge, one line for each group. They start in this order and stop in reverse. */
import type { Core, ProviderGroup } from "./core.ts";
import { createRuntimeGroup } from "./runtime.ts";
import { createServiceGroup } from "./service.ts";
import { createSyncGroup } from "./sync.ts";
import { createSystemGroup } from "./system.ts";
import { createVaultsGroup } from "./vaults.ts";
import { createWorkGroup } from "./work.ts";
import { createWorkspacesGroup } from "./workspaces.ts";

export function createProviderGroups(core: Core) {
  const runtime = createRuntimeGroup(core);
  const groups: ProviderGroup[] = [
    runtime,
    createSystemGroup(core),
    createServiceGroup(core),
    createWorkspacesGroup(core),
    createWorkGroup(core),
    createVaultsGroup(core),
    createSyncGroup(core, () => ({ isPathPicked: () => false, listIndexed: () => ({ entries: [] }) })),
  ];
  return { groups, runtimeStatus: runtime.status };
}

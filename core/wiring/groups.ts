/** Everything that serves the bridge, one line for each group. They start in this order and stop in reverse. */
import type { Core, ProviderGroup } from "./core.ts";
import { createRuntimeGroup } from "./runtime.ts";

export function createProviderGroups(core: Core) {
  const runtime = createRuntimeGroup(core);
  const groups: ProviderGroup[] = [runtime];
  return { groups, runtimeStatus: runtime.status };
}

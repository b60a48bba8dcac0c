/** What the groups of vault operations share. */
import type { VaultAccess } from "./access.ts";
import type { DamageCheck } from "./damage.ts";
import type { DeviceAccess } from "./device.ts";
import type { VaultFiles, VaultFs } from "./files.ts";
import type { createSyncState } from "./syncState.ts";

export interface StoreParts {
  access: VaultAccess;
  files: VaultFiles;
  device: DeviceAccess;
  damage: DamageCheck;
  syncState: ReturnType<typeof createSyncState>;
  /**
   * Milliseconds since the Unix epoch: members.ts passes it to Date and compares it with the times
   * of removals.
   */
  clock: () => number;
  fs: VaultFs;
}

/** Where private conversations live: on this computer, and on the paired ones as soon as there are any. */
import { useSyncStatus } from "../bars/useStatus.ts";
import type { DataPlane } from "./planes.ts";

export const usePrivatePlane = (): DataPlane =>
  useSyncStatus().deviceCount > 1 ? "private-synced" : "private-device";

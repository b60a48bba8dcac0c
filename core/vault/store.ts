/**
 * The encrypted vaults of this device. A vault is one file in which all but ids, counters and wrapped keys is
 * ciphertext; its content key is unwrapped for one operation and wiped after it.
 */
import type { ComputerMarks } from "#node/computerMarks.ts";
import type { Keystore } from "../identity/types.ts";
import { createVaultAccess } from "./store/access.ts";
import { createContentOperations } from "./store/contents.ts";
import { createDamageCheck } from "./store/damage.ts";
import { createDeviceAccess } from "./store/device.ts";
import { createVaultFiles, realFs, type VaultFs } from "./store/files.ts";
import { createMemberOperations } from "./store/members.ts";
import { createMoveOperation } from "./store/move.ts";
import { createReplicationOperations } from "./store/replicate.ts";
import { createRestoreOperation } from "./store/restore.ts";
import { createSyncState } from "./store/syncState.ts";
import { createTakeOver } from "./store/takeOver.ts";
import type { VaultChangeEvent, VaultStore } from "./types.ts";

export interface VaultStoreOptions {
  dir: string;
  keystore: Keystore;
  clock?: () => number;
  /** Names this device in the vaults, from the moment its record is made. */
  deviceLabel?: string;
  onChange?: (event: VaultChangeEvent) => void;
  fsImpl?: VaultFs;
  /** The largest search index that a vault carries. */
  maxIndexBytes?: number;
  /** Tells when the folder was copied to another computer, which then becomes a device of its own. */
  readComputer?: () => Promise<ComputerMarks | undefined>;
}

export function createVaultStore({
  dir,
  keystore,
  clock = Date.now,
  deviceLabel = "This device",
  onChange = () => undefined,
  fsImpl: fs = realFs,
  maxIndexBytes,
  readComputer = async () => undefined,
}: VaultStoreOptions): VaultStore {
  if (!dir || !keystore) throw new Error("createVaultStore requires dir and keystore");
  const filesBefore = createVaultFiles({ dir, fs, maxIndexBytes });
  const device = createDeviceAccess({
    ...{ dir, fs, keystore, readComputer, label: deviceLabel },
    files: filesBefore,
    takeOverVaults: createTakeOver(filesBefore, clock),
  });
  const files = createVaultFiles({ dir, fs, maxIndexBytes, untilReady: device.record });
  const syncState = createSyncState({ dir, fs, clock });
  const access = createVaultAccess({ files, device, clock, onChange });
  const damage = createDamageCheck({ access, files, device });
  const parts = { access, files, device, damage, syncState, clock, fs };
  const contents = createContentOperations(parts);
  return {
    getDevice: device.record,
    deriveSecret: device.deriveSecret,
    signWithDevice: device.signWithDevice,
    verifyDeviceSignature: device.verifyDeviceSignature,
    ...contents,
    ...createRestoreOperation(parts, contents.ensurePersonalVault),
    ...createMemberOperations(parts),
    ...createReplicationOperations(parts),
    ...createMoveOperation(parts),
  };
}

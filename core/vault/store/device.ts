/** The device that the vaults are opened as: a public record in a file, and its seed in the credential store. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isRecord } from "#common/normalise.ts";
import { type ComputerMarks, isOtherComputer } from "#node/computerMarks.ts";
import { isMissing, makeDamagedFilePath, writeOwnerFile } from "#node/ownerFiles.ts";
import { keyBytes, signText, toHex, verifyText, withSecrets } from "#node/sodium.ts";
import type { Keystore } from "../../identity/types.ts";
import {
  deriveSecretFromDeviceSeed,
  deviceKeysFromSeed,
  generateDeviceSeed,
  publicDeviceKeys,
} from "../crypto.ts";
import { isVaultError, VaultError } from "../errors.ts";
import type { VaultDevice, VaultDeviceKeys } from "../types.ts";
import type { VaultFiles, VaultFs } from "./files.ts";

export const DEVICE_KEY_ACCOUNT = "vault-device:";

/** The device's file, which also tells on which computer it was written. */
type StoredDevice = VaultDevice & { computer?: ComputerMarks };

export type DeviceAccess = ReturnType<typeof createDeviceAccess>;

export function createDeviceAccess({
  dir,
  fs,
  files,
  keystore,
  label,
  readComputer,
  takeOverVaults,
}: {
  dir: string;
  fs: VaultFs;
  files: VaultFiles;
  keystore: Keystore;
  label: string;
  readComputer: () => Promise<ComputerMarks | undefined>;
  /** Gives a copied computer's vaults to the device that it has become. */
  takeOverVaults: (own: VaultDevice, earlier: VaultDeviceKeys & { id: string }) => Promise<void>;
}) {
  const path = join(dir, "device.json");
  const seedOf = (deviceId: string) => keystore.getSecret(DEVICE_KEY_ACCOUNT + deviceId);

  const recordOf = (deviceId: string, seed: string): VaultDevice => ({
    deviceId,
    label,
    ...publicDeviceKeys(deviceKeysFromSeed(seed)),
  });

  /** undefined for a missing or damaged file; any other failure passes, or this device would be replaced. */
  async function stored(): Promise<StoredDevice | undefined> {
    let text: string;
    try {
      text = await fs.readFile(path, "utf8");
    } catch (failure) {
      if (isMissing(failure)) return undefined;
      throw failure;
    }
    try {
      const record: unknown = JSON.parse(text);
      if (isRecord(record) && typeof record.deviceId === "string") return record as unknown as StoredDevice;
    } catch {
      // Damaged: kept beside the new one.
    }
    await setAside();
    return undefined;
  }

  const setAside = () => fs.rename(path, makeDamagedFilePath(path));

  /** The vaults still name the device whose record was lost; its seed brings the record back. */
  async function recovered(): Promise<VaultDevice | undefined> {
    const known = new Set<string>();
    for (const vaultId of await files.ids()) {
      const head = await files.head(vaultId).catch((failure) => {
        if (isVaultError(failure)) return undefined;
        throw failure;
      });
      for (const { recipientId } of head?.wrappedKeys ?? []) known.add(recipientId);
    }
    for (const deviceId of known) {
      const seed = await seedOf(deviceId);
      if (typeof seed === "string") return recordOf(deviceId, seed);
    }
    return undefined;
  }

  async function created(): Promise<VaultDevice> {
    const deviceId = randomUUID();
    const seed = generateDeviceSeed();
    await keystore.setSecret(DEVICE_KEY_ACCOUNT + deviceId, seed);
    return recordOf(deviceId, seed);
  }

  async function load(): Promise<VaultDevice> {
    const now = await readComputer();
    const { computer: before = now, ...known } = (await stored()) ?? {};
    const write = (device: VaultDevice) =>
      writeOwnerFile(path, JSON.stringify({ ...device, computer: now }), fs);
    if (!("deviceId" in known)) {
      const device = (await recovered()) ?? (await created());
      await write(device);
      return device;
    }
    // The computer may have been renamed.
    let device = { ...known, label };
    if (now && before && isOtherComputer(before, now)) {
      device = { ...(await created()), copyOf: known.deviceId };
      await write(device);
    } else if (known.label !== label || (now && now.network.length >= (before?.network.length ?? 0))) {
      // On a full disk the device is known all the same.
      await write(device).catch(() => undefined);
    }
    const earlierSeed = device.copyOf === undefined ? null : await seedOf(device.copyOf);
    if (device.copyOf !== undefined && earlierSeed !== null)
      await takeOverVaults(device, { ...deviceKeysFromSeed(earlierSeed), id: device.copyOf });
    return device;
  }

  let loaded: Promise<VaultDevice> | undefined;
  function record(): Promise<VaultDevice> {
    loaded ??= load().catch((failure) => {
      loaded = undefined;
      throw failure;
    });
    return loaded;
  }

  async function seed(): Promise<{ deviceId: string; seed: string }> {
    const { deviceId } = await record();
    const secret = await seedOf(deviceId);
    if (typeof secret !== "string") throw new VaultError("DEVICE_KEY_MISSING");
    return { deviceId, seed: secret };
  }

  async function keys(): Promise<VaultDeviceKeys & { id: string }> {
    const own = await seed();
    return { ...deviceKeysFromSeed(own.seed), id: own.deviceId };
  }

  return {
    record,
    keys,

    /**
     * A data folder that came to this computer without its credential store can open nothing any more: a new
     * device starts, and the old record stays beside it. A store that fails to answer changes nothing.
     */
    async renewIfSeedIsGone(): Promise<void> {
      const { deviceId } = await record();
      if (typeof (await seedOf(deviceId)) === "string") return;
      await setAside();
      loaded = undefined;
      await record();
    },

    async deriveSecret(context: string): Promise<string> {
      return deriveSecretFromDeviceSeed((await seed()).seed, context);
    },

    async signWithDevice(text: string): Promise<{ deviceId: string; signature: string }> {
      const { id, privateKey } = await keys();
      return withSecrets((keep) => ({
        deviceId: id,
        signature: toHex(signText(text, keep(keyBytes(privateKey, "private key", 64)))),
      }));
    },

    verifyDeviceSignature(publicKey: string, text: string, signature: string): boolean {
      try {
        return verifyText(text, keyBytes(signature, "signature", 64), keyBytes(publicKey, "public key", 32));
      } catch {
        return false;
      }
    },
  };
}

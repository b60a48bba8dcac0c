/**
 * How a device shows which one it is: its own key signs the identity of the node that it speaks from, so the
 * proof is of no use on any other session.
 */

import { cutText, isRecord } from "#common/normalise.ts";
import { HELLO_PREFIX } from "../shared/labels.ts";
import type { VaultStore } from "../vault/types.ts";
import type { Wsp3Node } from "./node.ts";

const MAX_LABEL = 80;

export interface DeviceHello {
  readonly deviceId: string;
  readonly label: string;
  readonly devicePublicKey: string;
  readonly listenPort?: number;
}

const helloText = (nodeId: string, deviceId: string) => `${HELLO_PREFIX}|${nodeId}|${deviceId}`;

export async function sayHello(
  vaultStore: VaultStore,
  node: Wsp3Node,
): Promise<DeviceHello & { sig: string }> {
  const { deviceId, label, publicKey } = await vaultStore.getDevice();
  const { signature } = await vaultStore.signWithDevice(helloText(node.identityId, deviceId));
  return { deviceId, label, devicePublicKey: publicKey, listenPort: node.port, sig: signature };
}

/** `peerId` is the identity proved by the session, never one that the sender names. */
export function readHello(vaultStore: VaultStore, hello: unknown, peerId: string): DeviceHello | undefined {
  if (!isRecord(hello)) return undefined;
  const { deviceId, devicePublicKey, sig, label, listenPort } = hello;
  if (typeof deviceId !== "string" || typeof devicePublicKey !== "string" || typeof sig !== "string")
    return undefined;
  if (!vaultStore.verifyDeviceSignature(devicePublicKey, helloText(peerId, deviceId), sig)) return undefined;
  return {
    deviceId,
    devicePublicKey: devicePublicKey.toLowerCase(),
    label: cutText(label, MAX_LABEL),
    ...(Number.isInteger(listenPort) ? { listenPort: listenPort as number } : {}),
  };
}

/** The keys under which the vaults of this device know other devices, by device id. */
export async function knownDeviceKeys(vaultStore: VaultStore): Promise<ReadonlyMap<string, string>> {
  const keys = new Map<string, string>();
  for (const { vaultId } of await vaultStore.listVaults())
    for (const [deviceId, key] of await vaultStore.holderKeys(vaultId)) keys.set(deviceId, key.toLowerCase());
  return keys;
}

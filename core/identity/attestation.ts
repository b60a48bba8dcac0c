/** The claim by which a device proves to the cloud service that it holds the identity's key. */
import { canonicalDeviceClaim, type DeviceClaim } from "#common/deviceClaim.ts";
import { signMessage } from "./crypto.ts";

export { canonicalDeviceClaim };

export interface DeviceAttestationClaim extends DeviceClaim {
  keySignature: string;
}

export function createDeviceAttestationClaim({
  accountId,
  publicKey,
  secretKeyHex,
  clock = Date.now,
}: {
  accountId: string;
  publicKey: string;
  secretKeyHex: string;
  clock?: () => number;
}): DeviceAttestationClaim {
  const claim = { accountId, publicKey, issuedAt: clock() };
  return { ...claim, keySignature: signMessage(canonicalDeviceClaim(claim), secretKeyHex) };
}

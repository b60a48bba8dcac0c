/** The claim by which a device proves to the cloud service that it holds the identity's key. */
import { signMessage } from "./crypto.ts";

interface Claim {
  accountId: string;
  publicKey: string;
  issuedAt: number;
}

export interface DeviceAttestationClaim extends Claim {
  keySignature: string;
}

/** The signed text. The service builds the same one, so the order of the keys is fixed. */
export const canonicalDeviceClaim = ({ accountId, publicKey, issuedAt }: Claim): string =>
  JSON.stringify({ accountId, publicKey, issuedAt });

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

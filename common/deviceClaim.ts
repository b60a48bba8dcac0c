/** What a device signs to prove that it holds the identity's key. */

export interface DeviceClaim {
  accountId: string;
  publicKey: string;
  issuedAt: number;
}

/** The signed text. The service builds the same one, so the order of the keys is fixed. */
export const canonicalDeviceClaim = ({ accountId, publicKey, issuedAt }: DeviceClaim): string =>
  JSON.stringify({ accountId, publicKey, issuedAt });

/**
 * A node's identity: an Ed25519 and an ML-DSA-65 key, which sign together, so that forging a signature takes
 * breaking both.
 */
import { sign, verify } from "node:crypto";
import { ml_dsa65 } from "@noble/post-quantum/ml-dsa.js";
import type { DeviceCertificate, HybridSigningIdentity } from "#core/wsp/engineTypes.ts";
import { publicBytesOf, readPrivateKey, readPublicKey } from "#node/ed25519.ts";

const ED_KEY = 32;
const ED_SIGNATURE = 64;
const DSA_KEY = 1952;
const DEVICE_ID = 16;

export function generateHybridSigningIdentity(seeds: {
  edSeed: Uint8Array;
  dsaSeed: Uint8Array;
}): HybridSigningIdentity {
  const edKey = readPrivateKey(seeds.edSeed);
  const dsa = ml_dsa65.keygen(seeds.dsaSeed);
  return {
    edPublicKey: publicBytesOf(edKey),
    dsaPublicKey: dsa.publicKey,
    sign: (message) => Buffer.concat([sign(null, message, edKey), ml_dsa65.sign(message, dsa.secretKey)]),
  };
}

/**
 * The two public keys and a device id. It carries no signature: the handshake, in which the identity signs
 * everything said, covers it.
 */
export function issueDeviceCertificate(
  identity: HybridSigningIdentity,
  deviceId: Uint8Array,
): DeviceCertificate {
  if (deviceId.length !== DEVICE_ID) throw new RangeError("A device id has 16 bytes.");
  return readCertificate(Buffer.concat([identity.edPublicKey, identity.dsaPublicKey, deviceId]));
}

export const CERTIFICATE_BYTES = ED_KEY + DSA_KEY + DEVICE_ID;

export function readCertificate(bytes: Uint8Array): DeviceCertificate {
  if (bytes.length !== CERTIFICATE_BYTES) throw new RangeError("The peer's certificate is malformed.");
  return { bytes, identityEdPk: bytes.subarray(0, ED_KEY) };
}

export function verifyIdentity(
  certificate: DeviceCertificate,
  message: Uint8Array,
  signature: Uint8Array,
): boolean {
  const edKey = readPublicKey(certificate.identityEdPk);
  return (
    verify(null, message, edKey, signature.subarray(0, ED_SIGNATURE)) &&
    ml_dsa65.verify(
      signature.subarray(ED_SIGNATURE),
      message,
      certificate.bytes.subarray(ED_KEY, ED_KEY + DSA_KEY),
    )
  );
}

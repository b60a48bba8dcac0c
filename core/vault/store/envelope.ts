/** The vault file's form: what a file or a peer must hold to count as one, and how it is written. */
import { isRecord } from "#common/normalise.ts";
import { VaultError } from "../errors.ts";
import type { VaultEntry, VaultEnvelope, VaultMeta } from "../types.ts";

export const VAULT_LAYOUT_VERSION = 1;
export const VAULT_FORMAT_VERSION = 1;
export const VAULT_KINDS: readonly unknown[] = ["personal", "team", "share"];

const VAULT_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
export const isVaultId = (value: unknown): value is string =>
  typeof value === "string" && VAULT_ID.test(value);

/** Everything that stands before the entries: enough to open a vault. */
export type VaultHead = Omit<VaultEnvelope, "bundles" | "factDeltas" | "indexBlob">;

/** Who holds the key, and under which policies: replaced as a whole. */
export type VaultControl = Pick<VaultEnvelope, "wrappedKeys" | "meta" | "metaRev">;

/** Exactly the fields of the file, in its order. */
export function canonicalHead(head: VaultHead): VaultHead {
  return {
    layoutVersion: head.layoutVersion,
    version: head.version ?? VAULT_FORMAT_VERSION,
    vaultId: head.vaultId,
    createdAt: head.createdAt,
    epoch: head.epoch,
    metaRev: head.metaRev ?? 0,
    wrappedKeys: head.wrappedKeys.map(({ recipientId, wrapped }) => ({ recipientId, wrapped })),
    meta: head.meta,
  };
}

/** Base64 of a sealed `null`: a header of 24 bytes, the chunk's length in 4, the four letters and a tag of 17. */
const EMPTY_LENGTH = 68;

/** The place of a conversation that was removed on this device. No conversation is as short, so no key is needed. */
export const isEmptied = ({ ciphertext }: VaultEntry): boolean => ciphertext.length === EMPTY_LENGTH;
export const withoutEmptied = (entries: readonly VaultEntry[]): VaultEntry[] =>
  entries.filter((entry) => !isEmptied(entry));

const entry = ({ id, ciphertext }: VaultEntry): VaultEntry => ({ id, ciphertext });

export const canonical = (envelope: VaultEnvelope): VaultEnvelope => ({
  ...canonicalHead(envelope),
  bundles: envelope.bundles.map(entry),
  factDeltas: envelope.factDeltas.map(entry),
  indexBlob: envelope.indexBlob ?? null,
});

const isCount = (value: unknown, least: number) => Number.isSafeInteger(value) && Number(value) >= least;
const hasTexts = (list: unknown[], ...fields: string[]) =>
  list.every((item) => isRecord(item) && fields.every((field) => typeof item[field] === "string"));

/** Fails unless the value, from a file or from a peer, has the form of a vault. */
export function checkEnvelope(value: unknown): VaultEnvelope {
  const corrupt = new VaultError("VAULT_CORRUPT");
  if (!isRecord(value)) throw corrupt;
  const { wrappedKeys, bundles, factDeltas, indexBlob } = value;
  if (!Array.isArray(wrappedKeys) || !Array.isArray(bundles) || !Array.isArray(factDeltas)) throw corrupt;
  if (!isVaultId(value.vaultId)) throw new VaultError("INVALID_VAULT_ID");
  if (Number(value.layoutVersion) > VAULT_LAYOUT_VERSION) throw new VaultError("VAULT_NEWER_LAYOUT");
  const sound =
    value.layoutVersion === VAULT_LAYOUT_VERSION &&
    typeof value.meta === "string" &&
    typeof value.createdAt === "number" &&
    isCount(value.epoch, 1) &&
    isCount(value.metaRev ?? 0, 0) &&
    hasTexts(wrappedKeys, "recipientId", "wrapped") &&
    hasTexts(bundles, "id", "ciphertext") &&
    hasTexts(factDeltas, "id", "ciphertext") &&
    (indexBlob === null || indexBlob === undefined || typeof indexBlob === "string");
  if (!sound) throw corrupt;
  return canonical(value as unknown as VaultEnvelope);
}

/** The decrypted metadata comes from whoever holds the key, so it is checked like the file. */
export function checkMeta(value: unknown): VaultMeta {
  const { removedHolders = [], revoked = [] } = isRecord(value) ? value : {};
  const sound =
    isRecord(value) &&
    typeof value.name === "string" &&
    VAULT_KINDS.includes(value.kind) &&
    Array.isArray(value.holders) &&
    hasTexts(value.holders, "id", "memberId", "label", "publicKey", "kemPublicKey") &&
    value.holders.every(({ addedAt }) => typeof addedAt === "number") &&
    isRecord(value.policies) &&
    hasTexts(Object.values(value.policies), "memberId", "role") &&
    Array.isArray(revoked) &&
    Array.isArray(removedHolders) &&
    hasTexts(removedHolders, "id");
  if (!sound) throw new VaultError("VAULT_CORRUPT");
  return value as unknown as VaultMeta;
}

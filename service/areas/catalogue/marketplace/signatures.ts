/**
 * Authors' signatures: Ed25519 over a document as JSON, with sorted keys and without its `signature`. A private key
 * is its 32 bytes in base64 and is never stored. A signature counts when a key of the submitting account made it.
 */
import { type KeyObject, randomBytes, sign, verify } from "node:crypto";
import { asRecord, isRecord } from "#common/normalise.ts";
import { publicBytesOf, readPrivateKey, readPublicKey } from "#node/ed25519.ts";
import type { ServiceContext } from "../../../context.ts";
import { createRecords } from "../../../services/records.ts";

const KIND = "publishing-keys";
const KEPT_KEYS = 20;

type Document = Record<string, unknown>;

function writeCanonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(writeCanonical).join(",")}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const keys = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort();
  return `{${keys.map((key) => `${JSON.stringify(key)}:${writeCanonical(value[key])}`).join(",")}}`;
}

/** A document with a `meta` block carries its signature there. */
function signedBytesOf(document: Document): Buffer {
  const unsigned = isRecord(document.meta)
    ? { ...document, meta: { ...document.meta, signature: undefined } }
    : { ...document, signature: undefined };
  return Buffer.from(writeCanonical(unsigned));
}

export function createSignatures({ use }: ServiceContext) {
  const records = use(createRecords);
  const listKeys = (accountId: string) =>
    records.find<{ public_keys: string[] }>(accountId, KIND)?.public_keys ?? [];

  function rememberPublicKey(accountId: string, privateKey: KeyObject): string {
    const key = publicBytesOf(privateKey).toString("base64");
    records.put(accountId, KIND, {
      public_keys: [...new Set([key, ...listKeys(accountId)])].slice(0, KEPT_KEYS),
    });
    return key;
  }

  return {
    generateKey(accountId: string) {
      const seed = randomBytes(32);
      return {
        private_key_base64: seed.toString("base64"),
        public_key_base64: rememberPublicKey(accountId, readPrivateKey(seed)),
      };
    },

    /** Undefined for a text that is no key. Whoever holds a key may make it their account's. */
    sign(accountId: string, document: Document, keyText: string): string | undefined {
      if (!/^[A-Za-z0-9+/]{43}=?$/.test(keyText.trim())) return undefined;
      const key = readPrivateKey(Buffer.from(keyText.trim(), "base64"));
      rememberPublicKey(accountId, key);
      return sign(null, signedBytesOf(document), key).toString("base64");
    },

    isSignedBy(accountId: string, document: Document): boolean {
      const { signature } = asRecord(isRecord(document.meta) ? document.meta : document);
      if (typeof signature !== "string") return false;
      const bytes = signedBytesOf(document);
      return listKeys(accountId).some((key) =>
        verify(null, bytes, readPublicKey(Buffer.from(key, "base64")), Buffer.from(signature, "base64")),
      );
    },
  };
}

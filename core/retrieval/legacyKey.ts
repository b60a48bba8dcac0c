/** The key file that earlier builds kept beside the index. It is only read and deleted. */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { fromHex } from "#node/sodium.ts";

const KEY_FILE = "retrieval-index.key";
const PROTECTED = "dpapi:";

/** What some systems offer for small secrets. */
export interface StringProtection {
  available(): boolean;
  unprotect(bytes: Uint8Array): string;
}

export async function readLegacyIndexKey(
  userDataPath: string,
  { keyFileName = KEY_FILE, protection }: { keyFileName?: string; protection?: StringProtection } = {},
): Promise<Buffer | undefined> {
  try {
    const text = (await readFile(join(userDataPath, keyFileName), "utf8")).trim();
    const isProtected = text.startsWith(PROTECTED);
    if (isProtected && !protection?.available()) return undefined;
    const digits = isProtected
      ? protection?.unprotect(Buffer.from(text.slice(PROTECTED.length), "base64")).trim()
      : text;
    return digits?.length === 64 ? fromHex(digits) : undefined;
  } catch {
    return undefined;
  }
}

/** A key that stays behind opens nothing any more. */
export const retireLegacyIndexKey = (userDataPath: string, keyFileName = KEY_FILE): Promise<void> =>
  rm(join(userDataPath, keyFileName), { force: true }).catch(() => undefined);

/** What the user has told of themselves, by which packs are recommended. Only the browser can read it. */
import type { rulesApi } from "#common/api/rules.ts";
import { isRecord } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import { getEncryptionKey } from "../crypto/contentKey.ts";

/** Each field is a tag or a list of tags. */
export type PrivateProfile = Partial<
  Record<"profession_tags" | "role" | "interests" | "privacy_posture" | "cost_sensitivity", unknown>
>;

const call = clientFor<typeof rulesApi>();

/** Null when there is none, or when it cannot be read. */
export async function readPrivateProfile(): Promise<PrivateProfile | null> {
  try {
    const [{ profile_blob }, key] = [await call("GET /v1/profile"), getEncryptionKey()];
    const profile = typeof profile_blob === "string" && key && (await decryptBlob(key, profile_blob));
    return isRecord(profile) ? profile : null;
  } catch {
    return null;
  }
}

/** An empty profile is removed. */
export async function savePrivateProfile(profile: PrivateProfile): Promise<void> {
  const key = getEncryptionKey();
  if (!key)
    throw new Error("This browser has no key for your account yet. Sign in again, then try once more.");
  const isEmpty = Object.values(profile).flat().length === 0;
  await call("PUT /v1/profile", { body: { profile_blob: isEmpty ? null : await encryptBlob(key, profile) } });
}

/** Every tag by which some pack can be recommended. */
export const listPackTags = async (): Promise<string[]> =>
  [...new Set((await call("GET /v1/packs")).packs.flatMap(({ profile_tags }) => profile_tags))].sort();

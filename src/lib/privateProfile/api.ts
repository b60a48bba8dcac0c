/** What the user has told of themselves, by which packs are recommended. Only the browser can read it. */
import type { rulesApi } from "#common/api/rules.ts";
import { isRecord } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { failureCode } from "../api/errors.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import { getEncryptionKey, restoreEncryptionKey } from "../crypto/contentKey.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { currentEncryptionSalt, withCurrentEncryption } from "../vault/encryptionMode.ts";

/** Each field is a tag or a list of tags. */
export type PrivateProfile = Partial<
  Record<"profession_tags" | "role" | "interests" | "privacy_posture" | "cost_sensitivity", unknown>
>;

const call = clientFor<typeof rulesApi>();

const loadBlob = async () => (await call("GET /v1/profile")).profile_blob ?? null;

/** Null when there is none, or when the browser's key does not open it. */
async function openBlob(blob: string | null): Promise<PrivateProfile | null> {
  await restoreEncryptionKey();
  const key = getEncryptionKey();
  const profile = blob && key && (await decryptBlob(key, blob).catch(() => null));
  return isRecord(profile) ? profile : null;
}

export const hasPrivateProfile = async (): Promise<boolean> => (await loadBlob()) !== null;

export const readPrivateProfile = async (): Promise<PrivateProfile | null> => openBlob(await loadBlob());

type ChangeProfile = (profile: PrivateProfile | null) => PrivateProfile;

async function saveChange(change: ChangeProfile): Promise<PrivateProfile> {
  const [base, encryption_salt] = [await loadBlob(), currentEncryptionSalt()];
  const profile = change(await openBlob(base));
  const key = getEncryptionKey();
  if (!key) throw new Error("This browser has no key for your account yet.");
  const isEmpty = Object.values(profile).flat().length === 0;
  const profile_blob = isEmpty ? null : await encryptBlob(key, profile);
  await call("PUT /v1/profile", { body: { profile_blob, base, encryption_salt } });
  return profile;
}

/** Changes the profile as it is now, and again if another device saves first. An empty profile is removed. */
export async function changePrivateProfile(change: ChangeProfile): Promise<PrivateProfile> {
  for (;;)
    try {
      return await withCurrentEncryption(() => saveChange(change));
    } catch (failure) {
      if (failureCode(failure) !== "changed_elsewhere") throw failure;
    }
}

/** The profile under another content key; nothing is written. */
export async function rewrapPrivateProfile(newKey: Bytes): Promise<string | undefined> {
  const profile = await readPrivateProfile();
  return profile ? encryptBlob(newKey, profile) : undefined;
}

/** Takes a profile that is still under an earlier content key over to the present one. */
export async function adoptPrivateProfile(earlierKey: Bytes): Promise<void> {
  const blob = await loadBlob();
  const earlier = blob && (await decryptBlob(earlierKey, blob).catch(() => null));
  if (isRecord(earlier) && getEncryptionKey()) await changePrivateProfile((present) => present ?? earlier);
}

/** Every tag by which some pack can be recommended. */
export const listPackTags = async (): Promise<string[]> =>
  [...new Set((await call("GET /v1/packs")).packs.flatMap(({ profile_tags }) => profile_tags))].sort();

/**
 * A folder of encrypted conversations, one file each. The backup key is a text that its owner can write down, so the
 * folder reads on any computer, also when the account is gone.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { asRecord, parseJson } from "#common/normalise.ts";
import { isMissing, writeOwnerFile } from "../ownerFiles.ts";
import { sha256Hex } from "../sha256Hex.ts";

export interface BackupConversation {
  readonly id: string;
  readonly tool: string;
  readonly title: string;
  readonly updated_at: string;
  /** The account's JSON document with the messages. */
  readonly blob: string;
}

const ENDING = ".corvane";
const IV_BYTES = 12;
const TAG_BYTES = 16;
const ALPHABET = "abcdefghijkmnpqrstuvwxyz23456789";

/** 125 random bits in five groups. */
export const createBackupKey = (): string =>
  Array.from(randomBytes(25), (byte, at) => (at > 0 && at % 5 === 0 ? "-" : "") + ALPHABET[byte % 32]).join(
    "",
  );

const cipherKeyOf = (backupKey: string): Buffer => {
  const letters = backupKey.toLowerCase().replace(/[^a-z0-9]/g, "");
  return Buffer.from(hkdfSync("sha256", letters, "", "corvane/v1/backup", 32));
};

/** Says nothing of the conversation, and stays the same. */
const pathOf = (folder: string, id: string): string => join(folder, sha256Hex(id).slice(0, 32) + ENDING);

/** Makes the folder itself, and none above it: a drive that is not there must not become a folder. */
export async function prepareBackupFolder(folder: string): Promise<void> {
  if (!isAbsolute(folder)) throw new Error("The backup folder needs its whole path.");
  await mkdir(folder, { mode: 0o700 }).catch((failure: { code?: string }) => {
    if (failure.code === "ENOENT") throw new Error(`There is no folder ${dirname(folder)} on this computer.`);
    if (failure.code !== "EEXIST") throw new Error(`The folder ${folder} can't be written.`);
  });
}

export async function writeBackup(
  folder: string,
  backupKey: string,
  conversation: BackupConversation,
): Promise<void> {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv("aes-256-gcm", cipherKeyOf(backupKey), iv);
  const sealed = [iv, cipher.update(JSON.stringify(conversation)), cipher.final(), cipher.getAuthTag()];
  await writeOwnerFile(pathOf(folder, conversation.id), Buffer.concat(sealed));
}

export const removeBackup = (folder: string, id: string): Promise<void> =>
  rm(pathOf(folder, id), { force: true });

export const listBackupFiles = async (folder: string): Promise<string[]> =>
  (
    await readdir(folder).catch((failure: unknown) => {
      if (isMissing(failure) || (failure as { code?: string }).code === "ENOTDIR") return [];
      throw failure;
    })
  ).filter((name) => name.endsWith(ENDING));

/** Fails for a wrong key and for a damaged file. */
export async function readBackup(
  folder: string,
  name: string,
  backupKey: string,
): Promise<BackupConversation> {
  const file = await readFile(join(folder, name));
  const decipher = createDecipheriv("aes-256-gcm", cipherKeyOf(backupKey), file.subarray(0, IV_BYTES));
  decipher.setAuthTag(file.subarray(-TAG_BYTES));
  const plain = Buffer.concat([decipher.update(file.subarray(IV_BYTES, -TAG_BYTES)), decipher.final()]);
  return asRecord(parseJson(plain.toString())) as unknown as BackupConversation;
}

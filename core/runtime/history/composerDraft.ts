/**
 * What stands in the chat's composer, so that it outlasts the window and a crash. It may be as private as any chat,
 * so it lies encrypted on the disk, and its key in the credential store.
 */
import { readFile, rm } from "node:fs/promises";
import type { Keystore } from "#node/keystore.ts";
import { isMissing, writeOwnerFile } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { fromBase64, randomBytes, seal, toBase64, unseal } from "#node/sodium.ts";
import type { Provider } from "../../bridge/providers.ts";

const ACCOUNT = "composer-draft";
const KEY_BYTES = 32;
const NONCE_BYTES = 24;
const NAME = Buffer.from("corvane composer draft");

export function createComposerDraft({
  getFilePath,
  keystore,
}: {
  getFilePath: () => string;
  keystore: () => Keystore;
}): Provider<"chat", "keepDraft" | "readDraft"> {
  const queue = createKeyedQueue();
  let known: Buffer | undefined;

  async function readKey(): Promise<Buffer | undefined> {
    const stored = known ?? fromBase64((await keystore().getSecret(ACCOUNT)) ?? "");
    if (stored.length === KEY_BYTES) known = stored;
    return known;
  }

  async function requireKey(): Promise<Buffer> {
    const stored = await readKey();
    if (stored) return stored;
    const key = randomBytes(KEY_BYTES);
    await keystore().setSecret(ACCOUNT, toBase64(key));
    known = key;
    return key;
  }

  return {
    keepDraft: ({ text }) =>
      queue.run(ACCOUNT, async () => {
        if (text === "") await rm(getFilePath(), { force: true });
        else {
          const nonce = randomBytes(NONCE_BYTES);
          const sealed = seal(Buffer.from(text), NAME, nonce, await requireKey());
          await writeOwnerFile(getFilePath(), Buffer.concat([nonce, sealed]));
        }
        return { kept: text !== "" };
      }),

    readDraft: () =>
      queue.run(ACCOUNT, async () => {
        const file = await readFile(getFilePath()).catch((failure) => {
          if (isMissing(failure)) return undefined;
          throw failure;
        });
        const key = file && (await readKey());
        if (!key) return { text: "" };
        try {
          return {
            text: unseal(file.subarray(NONCE_BYTES), NAME, file.subarray(0, NONCE_BYTES), key).toString(),
          };
        } catch {
          // Damaged, or written under a key that is gone: nobody can read it any more.
          return { text: "" };
        }
      }),
  };
}

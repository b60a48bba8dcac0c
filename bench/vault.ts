/** What the vaults add to the work that their encryption and the disk need anyway. */
import { mkdtempSync, rmSync } from "node:fs";
import { open, rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sodium from "sodium-native";
import { createDefaultKeystore, createInMemoryKeystore } from "#core/identity/keystore.ts";
import { decryptStream, deviceKeysFromSeed, encryptStream, unwrapKey } from "#core/vault/crypto.ts";
import { createVaultStore } from "#core/vault/store.ts";
import { conversation } from "#core/vault/testing/testDevice.ts";
import { compare, type Row } from "./row.ts";

/**
 * Compares the vault's work with the least that would do the same. For the streams that is the
 * bare library on the same bytes, for opening a vault a read of the secret and the unwrapping of
 * one key, and for adding a conversation a plain write of equally large content. The streams are
 * measured in memory; the rest uses a store in a temporary folder that is deleted at the end.
 */
const MIB = 1 << 20;
const CHUNK = 65_536;
/**
 * Each sealed chunk is 17 bytes longer than its plain text, which makes 65,553.
 */
const BOX = CHUNK + sodium.crypto_secretstream_xchacha20poly1305_ABYTES;
/** The disk's times vary. */
const ROUNDS = 31;

/** The same chunks through the bare library. Its caller brings the memory for the result, as ours does inside. */
function bareStream(key: Buffer, plain: Buffer) {
  // `push` and `pull` share this state. Each sets it up anew at its start and runs to its end
  // without a pause, so they cannot disturb one another.
  const state = Buffer.alloc(sodium.crypto_secretstream_xchacha20poly1305_STATEBYTES);
  const header = Buffer.alloc(sodium.crypto_secretstream_xchacha20poly1305_HEADERBYTES);
  const tag = Buffer.alloc(1);
  // Must come out whole, so the length has to be a multiple of the chunk size. 64 MiB gives 1,024.
  const chunks = plain.length / CHUNK;
  const boxAt = (sealed: Buffer, chunk: number) => sealed.subarray(chunk * BOX, (chunk + 1) * BOX);
  const partAt = (bytes: Buffer, chunk: number) => bytes.subarray(chunk * CHUNK, (chunk + 1) * CHUNK);
  const push = () => {
    // The memory is not zeroed first, which is in order here because the boxes fill it from end to
    // end.
    const sealed = Buffer.allocUnsafeSlow(chunks * BOX);
    sodium.crypto_secretstream_xchacha20poly1305_init_push(state, header, key);
    for (let chunk = 0; chunk < chunks; chunk++) {
      const box = boxAt(sealed, chunk);
      sodium.crypto_secretstream_xchacha20poly1305_push(state, box, partAt(plain, chunk), null, 0);
    }
    return sealed;
  };
  const sealed = push();
  // Every `push` writes a new random header over the old one. The copy keeps the one that belongs
  // to this `sealed`; without it, `pull` would fail after the next `push`.
  const sealedHeader = Buffer.from(header);
  const pull = () => {
    const opened = Buffer.allocUnsafeSlow(plain.length);
    sodium.crypto_secretstream_xchacha20poly1305_init_pull(state, sealedHeader, key);
    for (let chunk = 0; chunk < chunks; chunk++) {
      const part = partAt(opened, chunk);
      sodium.crypto_secretstream_xchacha20poly1305_pull(state, part, tag, boxAt(sealed, chunk), null);
    }
    return opened;
  };
  return { push, pull };
}

async function streams(): Promise<Row[]> {
  const key = Buffer.alloc(32, 7);
  const plain = Buffer.alloc(64 * MIB, "corvane");
  // Made before the clock runs. Each side opens what it sealed itself.
  const sealed = encryptStream(plain, key);
  const bare = bareStream(key, plain);
  return [
    await compare("Encrypt 64 MiB", 1.25, () => encryptStream(plain, key), bare.push),
    await compare("Decrypt 64 MiB", 1.25, () => decryptStream(sealed, key), bare.pull),
  ];
}

export async function run(): Promise<Row[]> {
  const rows = await streams();
  const dir = mkdtempSync(join(tmpdir(), "bench-vault-"));
  // Any value will do, even an empty one: only whether the variable is set counts.
  const isReal = process.env.TEST_KEYRING !== undefined;
  const keystore = isReal ? createDefaultKeystore() : createInMemoryKeystore();
  try {
    const store = createVaultStore({ dir, keystore });
    const { deviceId } = await store.getDevice();
    // The name under which the keystore is asked for this device's secret, so that the plain side
    // can fetch it without the store.
    const account = `vault-device:${deviceId}`;

    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("one"));
    const wrapped = store.serialize(vaultId).wrappedKeys[0]?.wrapped ?? "";
    // Twenty in a row and never at once, so that the times add up.
    const many = (task: () => Promise<unknown>) => async () => {
      for (let times = 0; times < 20; times++) await task();
    };
    // Beside keys that lie in memory, reading the file alone would be most of the time.
    if (isReal)
      rows.push(
        await compare(
          "Open a vault, 20 times",
          1.5,
          many(() => store.getVault(vaultId)),
          many(async () => unwrapKey(wrapped, deviceKeysFromSeed((await keystore.getSecret(account)) ?? ""))),
          ROUNDS,
        ),
      );

    const large = await store.createVault({ name: "Large" });
    const text = "x".repeat(1_000_000);
    // Four characters for every three bytes, as in base64, with 200 bytes allowed around the text:
    // 1,333,600 an entry. The loop below then adds 38 entries before the sum passes 50 million.
    const perEntry = 4 * Math.ceil((1_000_000 + 200) / 3);
    for (let size = 0; size < 50e6; size += perEntry) {
      await store.addBundle(large.vaultId, conversation(`${size}`, text));
    }
    const path = join(dir, "vaults", `${large.vaultId}.json`);
    // Taken once, before the rounds. Each round of `add` makes the vault one short conversation
    // larger, which is little beside this size.
    const content = Buffer.from(JSON.stringify(store.serialize(large.vaultId)));
    // Writes beside the target, syncs and then renames, so the disk's own share is in the plain
    // time too. It ends under another name than the vault's file, which the store goes on using.
    const plainWrite = async () => {
      const file = await open(`${path}.plain`, "w", 0o600);
      await file.writeFile(content);
      await file.sync();
      await file.close();
      await rename(`${path}.plain`, join(dir, "plain"));
    };
    const add = () => store.addBundle(large.vaultId, conversation("one more"));
    rows.push(
      await compare(
        `Add a conversation to ${Math.round(content.length / 1e6)} MB`,
        1.5,
        add,
        plainWrite,
        ROUNDS,
      ),
    );
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
  return rows;
}

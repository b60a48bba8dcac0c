/**
 * The conversations of the vault that was read last, as they were decrypted, so that a new one costs no decrypting of all
 * others. Each reading still opens the vault with the device's key: what is locked now, or denied, is not answered from here.
 */
import { createHash } from "node:crypto";
import { createKeyedQueue } from "#node/queue.ts";
import { wipe } from "#node/sodium.ts";
import type { TeskConversation } from "../tesk.ts";
import type { ReadOptions, VaultEntry, VaultStore } from "../types.ts";
import { openJson } from "./access.ts";
import type { VaultHead } from "./envelope.ts";
import { packTexts } from "./packedTexts.ts";
import type { StoreParts } from "./parts.ts";

/** Of a vault's file: what comes after it is kept packed, since the texts of many years are more than a process may hold. */
const ROOMY_BYTES = 512 * 1024 * 1024;

interface Opened {
  /** Of the sealed text: an entry that was removed, replaced or damaged has another one. */
  hash: string;
  /** Null for the empty place of a removed conversation. */
  bundle: TeskConversation | null;
}

interface Reading {
  vaultId: string;
  /** Of the file that was read; undefined when it held damaged entries. */
  stamp: string | undefined;
  opened: ReadonlyMap<string, Opened>;
}

const hashOf = ({ ciphertext }: VaultEntry) =>
  createHash("sha256").update(ciphertext, "latin1").digest("base64");

export function createOpenedBundles({
  access,
  files,
  damage,
  device,
}: Pick<StoreParts, "access" | "files" | "damage" | "device">) {
  const queue = createKeyedQueue();
  let last: Reading | undefined;

  async function readAnew(vaultId: string, stamp: string, { skipDamaged }: ReadOptions): Promise<Reading> {
    const known = last?.vaultId === vaultId ? last.opened : undefined;
    const opened = new Map<string, Opened>();
    let isSound = true;
    let size = 0;
    const keys = await device.keys();
    let key: Buffer | undefined;
    const open = (head: VaultHead) => {
      const vault = access.unlock(head, keys);
      key = vault.contentKey;
      access.authorise(vault, "read");
      return key;
    };
    try {
      // An empty vault is opened too, so that one that is locked or denied does not look empty.
      open(await files.head(vaultId));
      wipe(key);
      key = undefined;
      await files.lookThrough(vaultId, (entry, head, kind) => {
        if (kind !== "bundles") return;
        const hash = hashOf(entry);
        const before = known?.get(entry.id);
        const contentKey = key ?? open(head);
        size += entry.ciphertext.length;
        try {
          const read = () => openJson(entry.ciphertext, contentKey) as TeskConversation | null;
          const bundle = before?.hash === hash ? before.bundle : read();
          opened.set(entry.id, { hash, bundle: bundle && size > ROOMY_BYTES ? packTexts(bundle) : bundle });
        } catch (failure) {
          damage.forget(vaultId);
          if (!skipDamaged) throw failure;
          isSound = false;
        }
      });
    } finally {
      wipe(key);
    }
    return { vaultId, stamp: isSound ? stamp : undefined, opened };
  }

  const read: VaultStore["readBundles"] = (vaultId, options = {}) =>
    queue.run("read", async () => {
      try {
        // Taken first: a change during the reading is then seen by the next one.
        const stamp = await files.stamp(vaultId);
        let reading = last;
        if (reading?.vaultId === vaultId && reading.stamp === stamp)
          await access.using(await files.head(vaultId), "read", () => undefined);
        else {
          reading = await readAnew(vaultId, stamp, options);
          last = reading;
        }
        return [...reading.opened.values()].flatMap(({ bundle }) => bundle ?? []);
      } catch (failure) {
        last = undefined;
        throw failure;
      }
    });

  return {
    read,
    /** Lets go of a vault that does not open any more. */
    keepOnly(vaultIds: readonly string[]): void {
      if (last && !vaultIds.includes(last.vaultId)) last = undefined;
    },
  };
}

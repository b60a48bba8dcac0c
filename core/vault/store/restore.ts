/**
 * Reads back what `exportVault` wrote, on any computer: what is new joins the personal vault, and from there the
 * other devices.
 */
import { randomUUID } from "node:crypto";
import { splitJson } from "#common/imports/largeJson.ts";
import { parseJson } from "#common/normalise.ts";
import { wipe } from "#node/sodium.ts";
import { mapYielding } from "#node/yielder.ts";
import { isRecoveryId } from "../crypto.ts";
import { VaultError } from "../errors.ts";
import { validateBundle } from "../format.ts";
import type { TeskConversation } from "../tesk.ts";
import type { RecoveryKeys, VaultStore } from "../types.ts";
import { openJson, sealJson, unseal } from "./access.ts";
import { openable } from "./damage.ts";
import { type VaultHead, withoutEmptied } from "./envelope.ts";
import type { StoreParts } from "./parts.ts";

/** With the id that its entry has on every device. */
type Exported = readonly [entryId: string, bundle: TeskConversation];

/** How an encrypted and a readable export begin. */
const BEGINNING = /^\s*\{\s*"(layoutVersion|vaultId)":/;
/**
 * The longer beginning takes 17 bytes without white space, which leaves 47 for any before or
 * within it. With more than that, the file is not recognised as an export.
 */
const BEGINNING_BYTES = 64;

/** One damaged piece costs what it touches, and not the rest of the history. */
function openPiece(text: string, key: Uint8Array): Uint8Array {
  try {
    return unseal(String(parseJson(text)), key);
  } catch {
    // Text that is not JSON and a piece that does not open under the key both end here; the reader
    // gets a line break in its place and goes on.
    return Buffer.from("\n");
  }
}

export function createRestoreOperation(
  { access, files, device, fs }: StoreParts,
  ensurePersonalVault: VaultStore["ensurePersonalVault"],
): Pick<VaultStore, "restoreExport" | "readExportedHistory"> {
  async function findKind(source: string): Promise<string | undefined> {
    const file = await fs.open(source, "r");
    try {
      // A file shorter than the buffer fills only `bytesRead` of it, so no more than that is
      // decoded.
      const { buffer, bytesRead } = await file.read(Buffer.alloc(BEGINNING_BYTES), 0, BEGINNING_BYTES, 0);
      return BEGINNING.exec(buffer.toString("utf8", 0, bytesRead))?.[1];
    } finally {
      await file.close();
    }
  }

  /** The caller wipes the key. */
  async function unlock(head: VaultHead, recovery: () => Promise<RecoveryKeys>): Promise<Buffer> {
    // This device's own key is tried first, so `recovery` is called only when the vault has no key
    // wrapped for the device. Without a recovery key in the head either, it fails before
    // `recovery` is called.
    const own = await device.keys();
    const isOwn = head.wrappedKeys.some(({ recipientId }) => recipientId === own.id);
    if (!isOwn && !head.wrappedKeys.some(({ recipientId }) => isRecoveryId(recipientId)))
      throw new VaultError("NO_RECOVERY_KEY");
    return access.unlock(head, isOwn ? own : await recovery()).contentKey;
  }

  async function readEncrypted(source: string, recovery: () => Promise<RecoveryKeys>): Promise<Exported[]> {
    const vault = await files.readFrom(source);
    const contentKey = await unlock(vault, recovery);
    try {
      const sound = await openable(withoutEmptied(vault.bundles), contentKey);
      // The `await` matters: without it the `finally` would wipe the key while entries are still
      // being opened.
      return await mapYielding(sound, ({ id, ciphertext }) => [
        id,
        openJson(ciphertext, contentKey) as TeskConversation,
      ]);
    } finally {
      wipe(contentKey);
    }
  }

  /** A conversation at a time: the whole file can be longer than a text can be. */
  async function readReadable(source: string): Promise<Exported[]> {
    const exported: Exported[] = [];
    const pieces = splitJson((await fs.open(source, "r")).createReadStream(), ["bundles"]);
    let piece = await pieces.next();
    // Stepped by hand because `for await` would discard the generator's return value, which is
    // checked below.
    for (; !piece.done; piece = await pieces.next()) {
      const bundle: unknown = parseJson(piece.value);
      validateBundle(bundle);
      // The entry gets a new id here, so restoring the same file twice is caught by the
      // conversation's own id in `restoreExport`.
      exported.push([randomUUID(), bundle as TeskConversation]);
    }
    // Without a true end value the whole file is refused, also when conversations were already
    // read from it.
    if (!piece.value) throw new VaultError("VAULT_CORRUPT");
    return exported;
  }

  return {
    async *readExportedHistory(source, recovery) {
      if ((await findKind(source)) !== "layoutVersion") return;
      const contentKey = await unlock(await files.readHeadFrom(source), recovery);
      const pieces = splitJson((await fs.open(source, "r")).createReadStream(), ["history"]);
      try {
        let piece = await pieces.next();
        // Pieces go out as they are read, so a caller may have received many of them before the
        // file proves incomplete.
        for (; !piece.done; piece = await pieces.next()) yield openPiece(piece.value, contentKey);
        if (!piece.value) throw new VaultError("VAULT_CORRUPT");
      } finally {
        // Runs also when the caller stops early, so the key does not outlive the reading and the
        // splitter is ended.
        wipe(contentKey);
        await pieces.return(false);
      }
    },

    async restoreExport(source, recovery, prepare = () => (bundle) => bundle) {
      const kind = await findKind(source);
      if (kind === undefined) return undefined;
      const exported =
        kind === "layoutVersion" ? await readEncrypted(source, recovery) : await readReadable(source);
      // `prepare` sees all conversations at once and returns the function that then judges each:
      // it may change one, or leave it out by returning undefined.
      const take = prepare(exported.map(([, bundle]) => bundle));
      // Comes after the export has been read in full, so a file that cannot be read does not lead
      // to a new personal vault.
      const { vaultId } = await ensurePersonalVault();
      let added: Exported[] = [];
      await access.rewrite(vaultId, "contribute", async ({ contentKey }, vault) => {
        // Emptied and unopenable entries do not count as present, so their conversations can come
        // back from the export.
        const present = await openable(withoutEmptied(vault.bundles), contentKey);
        const there = new Set(
          await mapYielding(
            present,
            (entry) => (openJson(entry.ciphertext, contentKey) as TeskConversation).id,
          ),
        );
        added = exported.flatMap(([id, bundle]): Exported[] => {
          const taken = there.has(bundle.id) ? undefined : take(bundle);
          return taken ? [[id, taken]] : [];
        });
        if (added.length === 0) return undefined;
        const taken = await mapYielding(added, ([id, bundle]) => ({
          id,
          ciphertext: sealJson(bundle, contentKey),
        }));
        // In the place that a removal has left, where there is one.
        const bundles = new Map([...vault.bundles, ...taken].map((entry) => [entry.id, entry]));
        // A Map keeps the place of an id's first entry and the value of its last: a, b, c with b
        // and d restored becomes a, the new b, c, d.
        return { ...vault, bundles: [...bundles.values()] };
      });
      if (added.length > 0) access.emit("bundle-added", vaultId);
      // An empty list means that nothing was added, while undefined above means that the source is
      // no export.
      return added.map(([, bundle]) => bundle);
    },
  };
}

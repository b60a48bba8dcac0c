/** Creating and listing vaults, what goes into them and what comes out. */
import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import { writeOwnerFile } from "../../shared/ownerFiles.ts";
import { createKeyedQueue } from "../../shared/queue.ts";
import { deriveKey, sealStreamInBreaths, wipe } from "../../shared/sodium.ts";
import { mapYielding } from "../../shared/yielder.ts";
import { DEFAULT_CHUNK_SIZE, generateContentKey } from "../crypto.ts";
import { isVaultError, VaultError } from "../errors.ts";
import { resolveFacts, validateBundle } from "../format.ts";
import type { TeskConversation } from "../tesk.ts";
import type { FactDelta, VaultEntry, VaultHolder, VaultStore, VaultSummary } from "../types.ts";
import { type Opened, openJson, sealJson, unseal, wrapFor } from "./access.ts";
import { VAULT_FORMAT_VERSION, VAULT_KINDS, VAULT_LAYOUT_VERSION } from "./envelope.ts";
import type { StoreParts } from "./parts.ts";

const byName = new Intl.Collator();

type ContentOperations = Pick<
  VaultStore,
  | "getVault"
  | "createVault"
  | "ensurePersonalVault"
  | "listVaults"
  | "addBundle"
  | "removeBundles"
  | "addFactDelta"
  | "readBundles"
  | "readFacts"
  | "setIndex"
  | "getIndex"
  | "deriveSubKey"
  | "exportVault"
>;

export function createContentOperations({
  access,
  files,
  device,
  syncState,
  clock,
  fs,
}: StoreParts): ContentOperations {
  const personal = createKeyedQueue();

  const opened = <T>(entries: readonly VaultEntry[], key: Uint8Array) =>
    mapYielding(entries, ({ ciphertext }) => openJson(ciphertext, key) as T);

  /** A removed conversation leaves an empty place: without it, another copy of the vault would bring it back. */
  const conversations = async (entries: readonly VaultEntry[], key: Uint8Array) =>
    (await opened<TeskConversation | null>(entries, key)).filter((bundle) => bundle !== null);

  async function summarise(
    vaultId: string,
    ownKeys = device.keys,
  ): Promise<{ summary: VaultSummary; createdAt: number }> {
    const outline = await files.outline(vaultId);
    const look = ({ meta: { name, kind, holders } }: Opened) => {
      const lastSyncAt = syncState.last("vaults", vaultId);
      const removedAt = syncState.last("removals", vaultId);
      return {
        createdAt: outline.createdAt,
        summary: {
          vaultId,
          name,
          kind,
          deviceCount: holders.length,
          keyHolders: holders.map(({ id, label, addedAt }) => ({ deviceId: id, label, addedAt })),
          sizeBytes: outline.sizeBytes,
          bundleCount: outline.bundleIds.length,
          ...(lastSyncAt !== undefined && { lastSyncAt }),
          ...(removedAt !== undefined && removedAt >= (lastSyncAt ?? "") && { removed: true as const }),
        },
      };
    };
    return access.using(outline, "read", look, ownKeys);
  }

  /** Every vault that opens, in the order in which they are shown, and why the others do not. */
  async function survey(): Promise<{ vaults: VaultSummary[]; failures: unknown[] }> {
    const found: { summary: VaultSummary; createdAt: number }[] = [];
    const failures: unknown[] = [];
    // One look into the credential store serves the whole list.
    let keys: ReturnType<typeof device.keys> | undefined;
    const ownKeys = () => {
      keys ??= device.keys();
      return keys;
    };
    for (const vaultId of await files.ids()) {
      await summarise(vaultId, ownKeys).then(
        (vault) => found.push(vault),
        (failure) => failures.push(failure),
      );
    }
    const isPersonal = ({ kind }: VaultSummary) => Number(kind === "personal");
    found.sort(
      (a, b) =>
        isPersonal(b.summary) - isPersonal(a.summary) ||
        byName.compare(a.summary.name, b.summary.name) ||
        a.createdAt - b.createdAt ||
        (a.summary.vaultId < b.summary.vaultId ? -1 : 1),
    );
    return { vaults: found.map(({ summary }) => summary), failures };
  }

  const createVault: VaultStore["createVault"] = async ({ name, kind = "team", historyMode }) => {
    if (typeof name !== "string" || name === "") throw new VaultError("INVALID_NAME");
    if (!VAULT_KINDS.includes(kind)) throw new VaultError("INVALID_KIND");
    const { deviceId, label, publicKey, kemPublicKey } = await device.record();
    const now = clock();
    const first: VaultHolder = {
      id: deviceId,
      memberId: deviceId,
      label,
      publicKey,
      kemPublicKey,
      addedAt: now,
    };
    const vaultId = randomUUID();
    const contentKey = generateContentKey();
    try {
      await files.write({
        layoutVersion: VAULT_LAYOUT_VERSION,
        version: VAULT_FORMAT_VERSION,
        vaultId,
        createdAt: now,
        epoch: 1,
        metaRev: 0,
        wrappedKeys: wrapFor(contentKey, [first]),
        meta: sealJson(
          {
            name,
            kind,
            holders: [first],
            policies: { [deviceId]: { memberId: deviceId, role: "share" } },
            ...(historyMode !== undefined && { historyMode }),
          },
          contentKey,
        ),
        bundles: [],
        factDeltas: [],
        indexBlob: null,
      });
    } finally {
      wipe(contentKey);
    }
    access.emit("vault-created", vaultId);
    return { vaultId };
  };

  return {
    getVault: async (vaultId) => (await summarise(vaultId)).summary,
    createVault,
    listVaults: async () => (await survey()).vaults,

    ensurePersonalVault: () =>
      personal.run("personal", async () => {
        await device.renewIfSeedIsGone();
        const { vaults, failures } = await survey();
        const [first] = vaults;
        if (first?.kind === "personal") return { vaultId: first.vaultId, created: false };
        // A vault that can't be read at this moment may be the personal one; a second would hide its contents.
        const passing = failures.find(
          (failure) => !isVaultError(failure) || isVaultError(failure, "DEVICE_KEY_MISSING"),
        );
        if (passing !== undefined) throw passing;
        return { ...(await createVault({ name: "Personal", kind: "personal" })), created: true };
      }),

    async addBundle(vaultId, bundle) {
      validateBundle(bundle);
      const id = randomUUID();
      await access.edit(vaultId, "contribute", ({ contentKey }) => ({
        bundles: [{ id, ciphertext: sealJson(bundle, contentKey) }],
      }));
      access.emit("bundle-added", vaultId);
      return { bundleEntryId: id };
    },

    async removeBundles(vaultId, isGone) {
      await access.rewrite(vaultId, "contribute", async ({ contentKey }, envelope) => ({
        ...envelope,
        bundles: await mapYielding(envelope.bundles, (entry) => {
          const bundle = openJson(entry.ciphertext, contentKey) as TeskConversation | null;
          return bundle && isGone(bundle) ? { ...entry, ciphertext: sealJson(null, contentKey) } : entry;
        }),
      }));
      access.emit("bundle-removed", vaultId);
      return {};
    },

    async addFactDelta(vaultId, delta) {
      await access.edit(vaultId, "contribute", ({ contentKey }) => ({
        factDeltas: [{ id: randomUUID(), ciphertext: sealJson(delta, contentKey) }],
      }));
      return {};
    },

    readBundles: async (vaultId) =>
      access.using(await files.read(vaultId), "read", ({ contentKey }, { bundles }) =>
        conversations(bundles, contentKey),
      ),

    readFacts: async (vaultId) =>
      access.using(await files.read(vaultId), "read", async ({ contentKey }, { factDeltas }) =>
        resolveFacts(await opened<FactDelta>(factDeltas, contentKey)),
      ),

    async setIndex(vaultId, bytes) {
      await access.edit(vaultId, "contribute", async ({ contentKey }) => ({
        indexBlob: await sealStreamInBreaths(bytes, contentKey, DEFAULT_CHUNK_SIZE),
      }));
      return {};
    },

    getIndex: async (vaultId) =>
      access.using(await files.read(vaultId), "read", ({ contentKey }, { indexBlob }) =>
        indexBlob === null ? null : unseal(indexBlob, contentKey),
      ),

    deriveSubKey: async (vaultId, context) =>
      access.using(await files.head(vaultId), "read", ({ contentKey }) => {
        if (typeof context !== "string" || Buffer.byteLength(context, "utf8") !== 8) {
          throw new VaultError("INVALID_CONTEXT");
        }
        return deriveKey(contentKey, 1, context);
      }),

    async exportVault(vaultId, format, destination) {
      if (format !== "encrypted" && format !== "plaintext") throw new VaultError("INVALID_FORMAT");
      if (typeof destination !== "string" || destination === "") throw new VaultError("INVALID_DESTINATION");
      await access.using(await files.read(vaultId), "read", async ({ contentKey, meta }, envelope) => {
        await fs.mkdir(dirname(destination), { recursive: true });
        if (format === "encrypted") return files.export(envelope, destination);
        const readable = {
          vaultId,
          name: meta.name,
          kind: meta.kind,
          exportedAt: new Date(clock()).toISOString(),
          bundles: await conversations(envelope.bundles, contentKey),
          facts: resolveFacts(await opened<FactDelta>(envelope.factDeltas, contentKey)),
        };
        await writeOwnerFile(destination, JSON.stringify(readable, null, 2), fs);
      });
      return { exportPath: destination };
    },
  };
}

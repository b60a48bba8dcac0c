/** The model vendors whose keys the user has stored. The keys lie in the credential store, the rest here. */

import { setTimeout as delay } from "node:timers/promises";
import { KEY_VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import type { Keystore } from "#node/keystore.ts";
import { tryKey } from "#node/vendors/keyCheck.ts";
import { createLocalModels } from "#node/vendors/localModels.ts";
import { createModelLists } from "#node/vendors/modelLists.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { Documents } from "./documents.ts";

interface Details extends Omit<VendorConnection, "credential"> {
  readonly label?: string;
  readonly updatedAt: string;
}

const VENDOR_PATIENCE_MS = 2_000;

const account = (vendor: VendorId) => `vendor:${vendor}`;

export type VendorConnections = ReturnType<typeof createVendorConnections>;

export function createVendorConnections(options: {
  documents: Documents;
  secrets: Keystore;
  now: () => number;
  origins: Partial<Record<VendorId, string>>;
  fetch?: typeof fetch;
  /** An earlier database was set aside, and the list with it. */
  wasDataLost?: boolean;
}) {
  const { documents, secrets, now, origins, fetch: send, wasDataLost } = options;
  const localModels = createLocalModels({ origin: origins.ollama, fetch: send });
  const lists = createModelLists({ origins, fetch: send, now });
  let reached: readonly VendorConnection[] = [];
  const list = () => documents.get<Details[]>("vendor-connections", []);
  const save = (details: readonly Details[]) => documents.set("vendor-connections", details);

  /** The keys themselves are still there. An Azure connection is more than its key, so it has to be made anew. */
  async function findKeys(): Promise<void> {
    const updatedAt = new Date(now()).toISOString();
    for (const vendor of KEY_VENDOR_IDS.filter((vendor) => vendor !== "azure")) {
      const credential = await secrets.getSecret(account(vendor)).catch(() => null);
      if (credential && !list().some((details) => details.vendor === vendor))
        save([...list(), { vendor, updatedAt }]);
    }
  }
  const isListLost = wasDataLost && documents.get("vendor-connections", null) === null;
  const complete = isListLost ? findKeys() : Promise.resolve();

  return {
    list,

    async set(connection: VendorConnection, label?: string): Promise<void> {
      const { credential, ...details } = connection;
      await secrets.setSecret(account(connection.vendor), credential);
      const updatedAt = new Date(now()).toISOString();
      const known = list();
      const renewed = { ...details, ...(label && { label }), updatedAt };
      const at = known.findIndex(({ vendor }) => vendor === connection.vendor);
      // In its old place: where no model is chosen, the first one answers, and a new key must not make that another vendor.
      save(at < 0 ? [...known, renewed] : known.with(at, renewed));
    },

    async remove(vendor: VendorId): Promise<void> {
      await secrets.deleteSecret(account(vendor));
      save(list().filter((details) => details.vendor !== vendor));
    },

    /**
     * Those that can be asked now, with their models. One whose key is gone from the credential store cannot. A list of
     * models waits a moment for vendors that have not said yet what they have, a question does not.
     */
    async usable({ waitsForLists = false } = {}): Promise<readonly VendorConnection[]> {
      await complete;
      const found = await Promise.all(
        list().map(async ({ label: _, updatedAt: __, ...details }) => {
          const credential = await secrets.getSecret(account(details.vendor)).catch(() => null);
          return credential ? [{ ...details, credential }] : [];
        }),
      );
      const withKey = found.flat();
      const asking = lists.refresh(withKey);
      if (waitsForLists) await Promise.race([asking, delay(VENDOR_PATIENCE_MS, undefined, { ref: false })]);
      await localModels.refresh();
      reached = [...withKey.map(lists.describe), ...[localModels.connection() ?? []].flat()];
      return reached;
    },

    /** Those of the last look. */
    reached: () => reached,
    forgetModel: lists.forgetModel,

    /** Fails, with the reason, where the credential store does not hand out a key that it holds. */
    async requireReadable(): Promise<void> {
      for (const { vendor } of list()) await secrets.getSecret(account(vendor));
    },

    async check(connection: VendorConnection, signal?: AbortSignal) {
      await lists.refresh([connection]);
      return tryKey(lists.describe(connection), {
        origins,
        ...(send && { fetch: send }),
        ...(signal && { signal }),
      });
    },
  };
}

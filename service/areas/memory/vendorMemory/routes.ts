/** Entries that came from other assistants' memory. No answer draws on them before the user takes them into memory. */

import { vendorMemoryApi } from "#common/api/memory.ts";
import type { VendorMemoryEntry, VendorMemoryStatus } from "#common/memory.ts";
import { vendorLabel } from "#common/vendors.ts";
import { isoDate } from "#node/commands.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { mapYielding } from "#node/yielder.ts";
import { defineRoutes } from "../../../routes.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createRecords } from "../../../services/records.ts";

const KIND = "vendor-memory";

export default defineRoutes(vendorMemoryApi, ({ now, use }) => {
  const records = use(createRecords);
  /** Without those of which the id alone is left, for later imports: they went into memory, or were deleted. */
  const entriesOf = (accountId: string) =>
    records
      .list<VendorMemoryEntry & { project_id?: string; remembered?: true }>(accountId, KIND)
      .filter(({ remembered }) => !remembered);

  return {
    "GET /v1/vendor-memory": ({ account, query }) => ({
      entries: entriesOf(account.id)
        .filter(({ project_id }) => !query.project_id || !project_id || project_id === query.project_id)
        .reverse(),
    }),
    "PUT /v1/vendor-memory/:id": ({ account, params, body }) => {
      const stored = records.get<VendorMemoryEntry>(account.id, KIND, params.id);
      const entry = {
        ...stored,
        ...(body.remembered ? { content: "", remembered: true } : mergeSaved(stored, body)),
      };
      records.put(account.id, KIND, entry, params.id);
      return entry;
    },
    "DELETE /v1/vendor-memory/:id": ({ account, params }) => {
      const { id, vendor_name } = records.get<VendorMemoryEntry>(account.id, KIND, params.id);
      records.put(account.id, KIND, { id, vendor_name, content: "", remembered: true }, params.id);
      return {};
    },
    "GET /v1/vendor-memory/status": ({ account }) => {
      const vendors: VendorMemoryStatus["vendors"] = {};
      for (const { vendor_name, imported_at = null } of entriesOf(account.id))
        vendors[vendor_name] = { count: (vendors[vendor_name]?.count ?? 0) + 1, last_sync: imported_at };
      return { vendors };
    },
    // The key is neither used nor kept: there is nothing that it could open.
    "POST /v1/vendor-memory/sync": ({ body }) => ({
      error: `${vendorLabel(body.vendor)} offers no way to read its memory by API. Import your history instead.`,
    }),
    "POST /v1/vendor-memory/notes": async ({ account, body }) => {
      const imported_at = isoDate(now());
      const add = (content: string): boolean => {
        const id = sha256Hex(JSON.stringify([body.vendor, content])).slice(0, 32);
        if (records.find(account.id, KIND, id)) return false;
        const entry: VendorMemoryEntry = {
          id,
          vendor_name: body.vendor,
          content,
          imported_at,
          excluded: false,
        };
        records.put(account.id, KIND, entry, id);
        return true;
      };
      return { added: (await mapYielding(body.notes, add)).filter(Boolean).length };
    },
    // No connection is ever held, so there is none to end.
    "DELETE /v1/vendor-memory/disconnect/:vendor": () => ({}),
  };
});

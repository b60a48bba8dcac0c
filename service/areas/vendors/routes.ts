/** The account's keys for model vendors. */
import { setTimeout as delay } from "node:timers/promises";
import { type StoredVendorKey, vendorKeysApi } from "#common/api/vendorKeys.ts";
import { isKeyText, isVendorId, NO_KEY_TEXT } from "#common/vendors.ts";
import { tryKey } from "#node/vendors/keyCheck.ts";
import { badRequest } from "../../errors.ts";
import { defineRoutes } from "../../routes.ts";
import { createAccounts } from "../../services/accounts.ts";
import { readKeys } from "../../services/assistant/callers.ts";
import { createKeptKeys } from "../../services/assistant/keptKeys.ts";
import { createKeys, REMOVED_VENDOR_KEY, VENDOR_PATIENCE_MS } from "../../services/assistant/keys.ts";
import { createVendorLists } from "../../services/assistant/vendorModels.ts";
import { createRecords } from "../../services/records.ts";

export default defineRoutes(vendorKeysApi, ({ config, use }) => {
  const [accounts, records, keys] = [use(createAccounts), use(createRecords), use(createKeys)];
  const [keptKeys, lists] = [use(createKeptKeys), use(createVendorLists)];
  return {
    "POST /v1/byok/validate": async ({ body: { vendor, key }, signal }) => {
      // The two checks before any request to a vendor: an unknown vendor or a text that cannot be
      // a key is answered at once, and only the second comes with a reason.
      if (!isVendorId(vendor)) return { valid: false };
      if (!isKeyText(key)) return { valid: false, reason: NO_KEY_TEXT };
      const connection = { vendor, credential: key };
      // Waits for the vendor's list of models, but no longer than VENDOR_PATIENCE_MS. If the time
      // runs out, the refresh is not cancelled, and the check goes on with what `lists` can
      // describe by then. With `ref: false` the leftover timer does not keep the process alive.
      await Promise.race([lists.refresh([connection]), delay(VENDOR_PATIENCE_MS, undefined, { ref: false })]);
      const options = { origins: config.vendorOrigins, signal };
      const { check, reason } = await tryKey(lists.describe(connection), options);
      return { valid: check === "accepted", ...(reason && { reason }) };
    },

    "POST /v1/byok/lend": ({ account, body }) => {
      const lent = readKeys(body.endpoints);
      // Without readable keys nothing is lent, and the reply is the same empty object.
      if (lent) keys.lend(account.id, lent);
      return {};
    },

    "GET /v1/byok/kept": async ({ account }) => {
      // Awaited first, so that the lists in the reply are read after the search for local models
      // has ended.
      await keys.findLocalModels();
      return { kept: keptKeys.list(account.id), unattended: keys.listUnattended(account.id) };
    },
    "PUT /v1/byok/:vendor/kept": ({ account, params, body }) => {
      // readKeys takes an object by vendor, so the single body is wrapped as one. No result and an
      // empty one both leave `key` undefined and end in the error below.
      const [key] = readKeys({ [params.vendor]: body }) ?? [];
      if (!key) throw badRequest("There is no key for a known vendor in this request.");
      keptKeys.keep(account.id, key);
      return {};
    },
    "DELETE /v1/byok/:vendor/kept": ({ account, params }) => {
      // Drops only the kept key; the stored "vendor-key" record stays, unlike in the DELETE route
      // further down.
      keptKeys.drop(account.id, params.vendor);
      return {};
    },

    "GET /v1/byok": ({ account }) => ({ vendors: records.list<StoredVendorKey>(account.id, "vendor-key") }),
    "GET /v1/byok/:vendor": ({ account, params }) =>
      records.find<StoredVendorKey>(account.id, "vendor-key", params.vendor) ?? {},

    "POST /v1/byok/:vendor": ({ account, params: { vendor }, body: { encryption_salt, ...body } }) => {
      // Must come before the writes: if it throws, the old record is still in place. The salt
      // serves only this check and is taken out of the body, so it is not stored with the key.
      accounts.requireCurrentEncryption(account.id, { knownSalt: encryption_salt });
      records.put(account.id, "vendor-key", { vendor, ...body }, vendor);
      // A vendor has either a key record or a removal record, not both: saving a key clears the
      // mark that an earlier DELETE left.
      records.remove(account.id, REMOVED_VENDOR_KEY, vendor);
      return {};
    },

    "DELETE /v1/byok/:vendor": ({ account, params }) => {
      records.remove(account.id, "vendor-key", params.vendor);
      // The removal leaves a record with just the vendor's name in place of the key. The kept key
      // and what `keys` holds for this vendor are separate from that record, so both have to be
      // cleared as well, or the key could outlive its removal.
      records.put(account.id, REMOVED_VENDOR_KEY, { vendor: params.vendor }, params.vendor);
      keptKeys.drop(account.id, params.vendor);
      keys.forget(account.id, params.vendor);
      return {};
    },
  };
});

/** The account's keys for model vendors. */

import { type StoredVendorKey, vendorKeysApi } from "../../../../common/api/vendorKeys.ts";
import { asRecord, parseJson } from "../../../../common/normalise.ts";
import { acceptsKey } from "../../../models/call.ts";
import { isVendorId } from "../../../models/vendors.ts";
import { badRequest } from "../../errors.ts";
import { defineRoutes } from "../../routes.ts";
import { createRecords } from "../../services/records.ts";

/**
 * Files each key under the account's id, the kind "vendor-key" and the vendor's name; the single
 * read and the removal look it up by the same three values. Validation works apart from the
 * records: it tries a key in clear against the vendor and stores nothing. An unknown vendor is
 * answered with false before any call goes out.
 */
export default defineRoutes(vendorKeysApi, ({ config, use }) => {
  const records = use(createRecords);
  return {
    "POST /v1/byok/validate": async ({ body: { vendor, key }, signal }) => ({
      valid:
        isVendorId(vendor) &&
        (await acceptsKey({ vendor, credential: key }, { origins: config.vendorOrigins, signal })),
    }),

    "GET /v1/byok": ({ account }) => ({ vendors: records.list<StoredVendorKey>(account.id, "vendor-key") }),
    "GET /v1/byok/:vendor": ({ account, params }) =>
      records.find<StoredVendorKey>(account.id, "vendor-key", params.vendor) ?? {},

    "POST /v1/byok/:vendor": ({ account, params: { vendor }, body }) => {
      // Anything else might be a key in clear.
      const { iv, ciphertext } = asRecord(parseJson(body.key_blob));
      // Both parts must be non-empty lower-case hex: "0af3" passes, while "0AF3", "" and a missing
      // field are refused.
      if (![iv, ciphertext].every((part) => typeof part === "string" && /^[0-9a-f]+$/.test(part)))
        throw badRequest("Vendor keys are only kept encrypted.");
      // The body is kept whole, with key_blob still the string that came in; its parsed parts
      // served only the check above.
      records.put(account.id, "vendor-key", { vendor, ...body }, vendor);
      return {};
    },

    "DELETE /v1/byok/:vendor": ({ account, params }) => {
      records.remove(account.id, "vendor-key", params.vendor);
      return {};
    },
  };
});

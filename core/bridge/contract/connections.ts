/** The user's own keys for model vendors. A credential goes in and never comes back. */
import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { array, boolean, literal, object, optional, text } from "../schema.ts";

const connectionVendor = literal(...KEY_VENDOR_IDS);

export const connections = {
  summary: "The user's own keys for model vendors. A credential goes in and never comes back.",
  methods: {
    list: {
      summary: "Every vendor, and whether a credential is set up for it.",
      params: null,
      result: object({
        connections: array(
          object({
            vendor: connectionVendor,
            configured: boolean(),
            label: optional(text(0, 200)),
            updatedAt: optional(text(0, 64)),
          }),
          { maxLength: KEY_VENDOR_IDS.length },
        ),
      }),
    },
    set: {
      summary: "Stores a vendor's credential and tells whether the vendor accepted it.",
      params: object({
        vendor: connectionVendor,
        credential: text(1, 4096),
        label: optional(text(0, 200)),
        endpoint: optional(text(0, 500)),
        deployment: optional(text(0, 200)),
        apiVersion: optional(text(0, 80)),
      }),
      result: object({
        stored: boolean(),
        validated: boolean(),
        /** Why the vendor did not answer although the key may be right, as far as it said so. */
        reason: optional(text(1, 500)),
        vendor: text(1, 40),
      }),
    },
    remove: {
      summary: "Forgets a vendor's credential.",
      params: object({ vendor: connectionVendor }),
      result: object({ removed: boolean(), vendor: text(1, 40) }),
    },
  },
};

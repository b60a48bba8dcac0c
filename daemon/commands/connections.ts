/** What the user has connected: model vendors with keys of their own, and tools whose chats are captured. */

import { isKeyVendorId, vendorLabel } from "#common/vendors.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

const MAX_CREDENTIAL_BYTES = 4_096;

/**
 * Narrows an untyped argument to a known vendor id. Storing and removing both go through it first,
 * so an unsupported vendor is refused before any connection is touched.
 */
function vendorIn(value: unknown) {
  if (!isKeyVendorId(value)) throw refuseCommand("VENDOR_UNKNOWN", "That model vendor is not supported.");
  return value;
}

export const connections = (({ connections, history, now }) => ({
  commands: defineCommands({
    // Copies three named fields, so whatever else an entry holds stays out of the reply.
    LIST_VENDOR_CONNECTIONS: () => ({
      vendors: connections.list().map(({ vendor, label, updatedAt }) => ({ vendor, label, updatedAt })),
    }),

    async SET_VENDOR_CONNECTION(args, { signal }) {
      const vendor = vendorIn(args.vendor);
      const credential = requiredText(args, "credential", MAX_CREDENTIAL_BYTES);
      const azure = vendor === "azure" && {
        endpoint: requiredText(args, "endpoint", 500),
        deployment: requiredText(args, "deployment", 200),
        ...(args.apiVersion ? { apiVersion: requiredText(args, "apiVersion", 64) } : {}),
      };
      // For vendors other than Azure, `azure` is false, and spreading false adds nothing: the
      // connection is then just vendor and credential.
      const connection = { vendor, credential, ...azure };
      const label = args.label ? requiredText(args, "label", 200) : undefined;
      // Must come before the store: a refusal throws here, which leaves an earlier connection as
      // it was. Any other outcome goes on to be stored, so a check that gave no verdict yields
      // `validated: false`, with a reason if there is one.
      const { check, reason } = await connections.check(connection, signal);
      if (check === "refused") {
        const isReplacement = connections.list().some((known) => known.vendor === vendor);
        // Azure has one answer to a wrong key and to another resource's address.
        const what = azure ? "this key at this address" : "this key";
        throw refuseCommand(
          "KEY_REFUSED",
          `${vendorLabel(vendor)} refused ${what}, so it was not stored.${isReplacement ? " The key that you had stays." : ""}`,
        );
      }
      await connections.set(connection, label);
      return { stored: true, validated: check === "accepted", ...(reason && { reason }) };
    },

    async REMOVE_VENDOR_CONNECTION(args) {
      await connections.remove(vendorIn(args.vendor));
      return { removed: true };
    },

    // The tools come from recorded activity up to now, not from a setting, so `enabled` is
    // constant for whatever is listed.
    LIST_CAPTURES: () => ({
      tools: history.captureActivity(now()).map(({ tool, lastAt, lastMinute }) => ({
        toolId: tool,
        enabled: true,
        lastEventAt: new Date(lastAt).toISOString(),
        eventsPerMin: lastMinute,
      })),
    }),
  }),
})) satisfies CreateCommandGroup;

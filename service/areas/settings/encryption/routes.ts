/** Switches private encryption on and off, and proves the secrets from which a browser makes its content key. */
import { encryptionApi } from "#common/api/settings/encryption.ts";
import type { StoredVendorKey } from "#common/api/vendorKeys.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccounts, type OwnEncryption } from "../../../services/accounts.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createRecords } from "../../../services/records.ts";

export default defineRoutes(encryptionApi, ({ db, use }) => {
  const [accounts, conversations] = [use(createAccounts), use(createConversations)];
  const [records, limits] = [use(createRecords), use(createRateLimits)];

  const switchMode = db.transaction(
    (accountId: string, own: OwnEncryption | undefined, blobs?: Record<string, string>) => {
      accounts.setEncryption(accountId, own);
      if (!blobs) return;
      for (const { vendor } of records.list<StoredVendorKey>(accountId, "vendor-key")) {
        if (!Object.hasOwn(blobs, vendor))
          throw refuse(409, "vendor_keys_changed", "A vendor key was added meanwhile. Please try again.");
        records.merge(accountId, "vendor-key", { key_blob: blobs[vendor] }, vendor);
      }
    },
  );
  // Read anew: the mode may have changed while the request's body arrived.
  const isPrivate = (accountId: string) => accounts.get(accountId).encryption_mode === "private";

  return {
    "POST /v1/user/encryption/enable": ({ account, body }) => {
      // The service has the only lasting copy of the first salt.
      if (isPrivate(account.id))
        throw refuse(409, "already_private", "Private mode is already on for this account.");
      const own = {
        salt: body.encryption_salt,
        recoveryCodeHashes: body.recovery_code_hashes,
        keyCheck: body.key_check,
      };
      switchMode(account.id, own, body.vendor_keys);
      return {};
    },

    "POST /v1/user/encryption/disable": ({ account, body }) => {
      if (!isPrivate(account.id)) return {};
      if (body.require_all_decrypted && conversations.listAll(account.id).some(({ encrypted }) => encrypted))
        throw refuse(409, "encrypted_conversations_remain", "Some conversations are still encrypted.");
      switchMode(account.id, undefined, body.vendor_keys);
      return {};
    },

    "POST /v1/user/encryption/key-check": ({ account, body }) => {
      if (!isPrivate(account.id)) throw refuse(409, "not_private", "Private mode is off for this account.");
      return { key_check: accounts.ensureKeyCheck(account.id, body.offer) };
    },

    "POST /v1/user/encryption/verify-password": ({ account, body }) => {
      limits.take(`password check ${account.id}`, 10);
      return { valid: accounts.proves(account, body.authKeyHex) };
    },
  };
});

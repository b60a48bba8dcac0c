/** Switches private encryption on and off, and proves the secrets from which a browser makes its content key. */
import { encryptionApi } from "#common/api/settings/encryption.ts";
import type { RewrappedSecrets } from "#common/api/vendorKeys.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccounts, type OwnEncryption } from "../../../services/accounts.ts";
import { createKeptKeys } from "../../../services/assistant/keptKeys.ts";
import { createBrowserSecrets } from "../../../services/browserSecrets.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createPassphraseRecovery, type RecoveryKey } from "../../../services/passphraseRecovery.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";

export default defineRoutes(encryptionApi, ({ db, use }) => {
  const [accounts, conversations] = [use(createAccounts), use(createConversations)];
  const [secrets, limits] = [use(createBrowserSecrets), use(createRateLimits)];
  const [recovery, keptKeys] = [use(createPassphraseRecovery), use(createKeptKeys)];

  // Serves both directions: with `own` the account goes into Private mode, with undefined it
  // leaves it. All steps share one transaction, so if one throws, the account keeps its old mode
  // together with its old secrets.
  const switchMode = db.transaction(
    (
      accountId: string,
      own: (OwnEncryption & { recoveryKeys: RecoveryKey[] }) | undefined,
      rewrapped: RewrappedSecrets,
    ) => {
      // Has to be read before setEncryption puts the new state in its place, because both the
      // conversations and the secrets below still need the salt that was in force until now.
      const { encryption_salt } = accounts.get(accountId);
      // Without a salt so far there is nothing to leave under it, and the step falls away.
      if (encryption_salt) conversations.leaveUnderSalt(accountId, encryption_salt);
      accounts.setEncryption(accountId, own);
      if (own) recovery.add(accountId, own.salt, own.recoveryKeys);
      // They were left before the account's keys became readable to its owner alone.
      if (own) keptKeys.dropAll(accountId);
      secrets.replaceAll(accountId, rewrapped, encryption_salt);
      // Comes last, since it goes by the earlier salts that are still listed once replaceAll has
      // stored the rewrapped secrets.
      recovery.dropUnused(accountId, secrets.listEarlierSalts(accountId));
    },
  );
  // Read anew: the mode may have changed while the request's body arrived.
  const isPrivate = (accountId: string) => accounts.get(accountId).encryption_mode === "private";

  // Counts only conversations under the present passphrase. Those that were left under an earlier
  // salt do not hold up the switch to normal mode.
  const isUnderPassphrase = (accountId: string) =>
    conversations.listAll(accountId).some(({ encrypted, earlier_salt }) => encrypted && !earlier_salt);

  return {
    "POST /v1/user/encryption/enable": ({ account, body }) => {
      // The service has the only lasting copy of the first salt.
      if (isPrivate(account.id))
        throw refuse(409, "already_private", "Private mode is already on for this account.");
      // Wrapped keys and hashes belong together by position: recovery_keys[2] goes with
      // recovery_code_hashes[2], so there must be a hash for each key. Without recovery_keys the
      // list is empty.
      const own = {
        salt: body.encryption_salt,
        recoveryKeys: (body.recovery_keys ?? []).map((wrappedKey, at) => ({
          hash: body.recovery_code_hashes[at] as string,
          wrappedKey,
        })),
        keyCheck: body.key_check,
      };
      switchMode(account.id, own, body);
      return {};
    },

    "POST /v1/user/encryption/disable": ({ account, body }) => {
      // Switching off twice is no error: the second call gets the same empty answer and changes
      // nothing.
      if (!isPrivate(account.id)) return {};
      // Only a client that asks for this check is held back. For others the switch goes on, and
      // switchMode leaves the conversations under their salt.
      if (body.require_all_decrypted && isUnderPassphrase(account.id))
        throw refuse(409, "encrypted_conversations_remain", "Some conversations are still encrypted.");
      switchMode(account.id, undefined, body);
      return {};
    },

    "POST /v1/user/encryption/key-check": ({ account, body }) => {
      if (!isPrivate(account.id)) throw refuse(409, "not_private", "Private mode is off for this account.");
      return { key_check: accounts.ensureKeyCheck(account.id, body.offer) };
    },

    "POST /v1/user/encryption/recover": ({ account, body: { encryption_salt, proof } }) => {
      // Taken before the code is looked up, so wrong tries count like right ones. The count goes
      // by account, whichever session asks.
      limits.take(`recovery code ${account.id}`, 10);
      // The lookup goes by the SHA-256 of the proof, which is the form in which the enabling hands
      // over the codes.
      const hash = sha256Hex(proof);
      const recovery_key = recovery.take(account.id, encryption_salt, hash);
      if (!recovery_key) throw refuse(404, "unknown_code", "That code is wrong, or it was used before.");
      return { recovery_key };
    },

    "GET /v1/user/encryption/earlier": ({ account }) => ({
      passphrases: conversations.listEarlierPassphrases(account.id),
    }),

    "POST /v1/user/encryption/verify-password": ({ account, body }) => {
      // The label differs from the one for recovery codes, so the two are counted apart. A wrong
      // password is no error here but an answer with valid set to false.
      limits.take(`password check ${account.id}`, 10);
      return { valid: accounts.proves(account, body.authKeyHex) };
    },
  };
});

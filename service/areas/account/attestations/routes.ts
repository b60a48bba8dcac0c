/**
 * Ties a device's identity to an account. The claim proves that the sender holds the identity's key, and nothing
 * about the account: whoever owns that is told.
 */

import { attestationsApi } from "#common/api/account.ts";
import { canonicalDeviceClaim } from "#common/deviceClaim.ts";
import { migrate } from "#node/database.ts";
import { verifySignature } from "#node/sodium.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { strangerOf } from "../../../sender.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createAskedMails } from "../../../services/auth/askedMails.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";

/**
 * The widest gap between a claim's time and this clock, in either direction. At 12:00 a claim from
 * 11:51 or 12:09 passes, one from 11:50 does not.
 */
const LONGEST_WAY_MS = 10 * 60_000;

export default defineRoutes(attestationsApi, ({ db, now, use }) => {
  const [accounts, limits, mailbox] = [use(createAccounts), use(createRateLimits), use(createMailbox)];
  const countAskedMail = use(createAskedMails);
  // The key is the primary key, so a device belongs to one account at a time. Its row goes with
  // the account.
  migrate(db, "device-identities", [
    `CREATE TABLE IF NOT EXISTS device_identities (
    public_key TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    issued_at INTEGER NOT NULL
  ) STRICT`,
  ]);
  const find = db.prepare<[string], { account_id: string; issued_at: number }>(
    "SELECT account_id, issued_at FROM device_identities WHERE public_key = ?",
  );
  use(createAccountExport).add((accountId) => ({
    device_identities: db
      .prepare("SELECT public_key, issued_at FROM device_identities WHERE account_id = ?")
      .all(accountId),
  }));

  return {
    "POST /v1/attestations/bind": ({
      body: { accountId, publicKey, keySignature: signature, issuedAt },
      c,
    }) => {
      // Counted before the signature is checked, so refused claims use up the sender's share too.
      limits.take(`attestations ${strangerOf(c)}`, 60);
      const isReal =
        /^[0-9a-f]{64}$/.test(publicKey) &&
        /^[0-9a-f]{128}$/.test(signature) &&
        verifySignature(canonicalDeviceClaim({ accountId, publicKey, issuedAt }), signature, publicKey);
      const known = find.get(publicKey);
      // Written as a negated "less than" so that a time which is not a number is refused as well.
      // A known device needs a later time than its stored one, so no claim counts twice.
      if (!isReal || !(Math.abs(now() - issuedAt) < LONGEST_WAY_MS) || (known && known.issued_at >= issuedAt))
        throw refuse(403, "invalid_claim", "The device's claim is not valid.");
      const account = accounts.find(accountId);
      if (!account) throw refuse(404, "not_found", "Account not found");
      // True for an unknown device and for one that moves to another account; a renewal for the
      // same account sends no mail. The mail is counted before the row is written, so a refusal
      // there leaves nothing stored.
      const isNew = known?.account_id !== account.id;
      if (isNew) countAskedMail(c, account.email);

      db.prepare("INSERT OR REPLACE INTO device_identities VALUES (?, ?, ?)").run(
        publicKey,
        account.id,
        issuedAt,
      );
      if (isNew)
        mailbox.send({
          to: account.email,
          subject: "A device names your account as its own",
          text: `Its identity is ${publicKey.slice(0, 16)}…. That does not let it into your account. If it is not yours, you need do nothing.`,
        });
      return { bound: true };
    },
  };
});

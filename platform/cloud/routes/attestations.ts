/**
 * Ties a device's identity to an account. The claim proves that the sender holds the identity's key, and nothing
 * about the account: whoever owns that is told.
 */
import { Hono } from "hono";
import { canonicalDeviceClaim } from "../../../core/identity/attestation.ts";
import { verifySignature } from "../../../core/identity/crypto.ts";
import { bodyOf, type CreateFamily, refuse, textIn } from "../family.ts";

/**
 * Takes a signed claim naming an account, a public key and a time, and stores which account the
 * key belongs to. Form, signature and time are checked before the account is looked up, so only a
 * valid claim learns whether the account exists. The table holds one row per key, and its
 * issued_at is the mark that the next claim must pass.
 */
const LONGEST_WAY_MS = 10 * 60_000;

const createAttestationRoutes: CreateFamily = ({ db, accounts, limits, mailbox, now }) => {
  db.exec(`CREATE TABLE IF NOT EXISTS device_identities (
    public_key TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    issued_at INTEGER NOT NULL
  ) STRICT`);
  const find = db.prepare<[string], { account_id: string; issued_at: number }>(
    "SELECT account_id, issued_at FROM device_identities WHERE public_key = ?",
  );
  const open = new Hono();

  open.post("/v1/attestations/bind", async (c) => {
    const body = await bodyOf(c);
    const accountId = textIn(body, "accountId", 320);
    const publicKey = textIn(body, "publicKey", 64);
    const signature = textIn(body, "keySignature", 128);
    const issuedAt = Number(body.issuedAt);
    // One count for all senders, taken before the signature is verified, so refused claims use it
    // up too.
    limits.take("attestations", 60);
    const isReal =
      /^[0-9a-f]{64}$/.test(publicKey) &&
      /^[0-9a-f]{128}$/.test(signature) &&
      verifySignature(canonicalDeviceClaim({ accountId, publicKey, issuedAt }), signature, publicKey);
    const known = find.get(publicKey);
    // The time test is a negated "less than" so that NaN, from a missing issuedAt, is refused as
    // well. A claim must also be newer than the stored one: after 1000, another 1000 fails and
    // 1001 goes on, which stops a claim from being sent twice.
    if (!isReal || !(Math.abs(now() - issuedAt) < LONGEST_WAY_MS) || (known && known.issued_at >= issuedAt))
      throw refuse(403, "invalid_claim", "The device's claim is not valid.");
    const account = accounts.find(accountId);
    if (!account) throw refuse(404, "not_found", "Account not found");

    // Replacing the row moves a known key to the account named last.
    db.prepare("INSERT OR REPLACE INTO device_identities VALUES (?, ?, ?)").run(
      publicKey,
      account.id,
      issuedAt,
    );
    // Here known is still the row from before the replacement: a renewal for the same account
    // sends no mail, a first link or a move does.
    if (known?.account_id !== account.id)
      mailbox.send({
        to: account.email,
        subject: "A device was linked to your account",
        text: `Its identity is ${publicKey.slice(0, 16)}…`,
      });
    return c.json({ bound: true });
  });

  return {
    open,
    exportOf: ({ id }) => ({
      device_identities: db
        .prepare("SELECT public_key, issued_at FROM device_identities WHERE account_id = ?")
        .all(id),
    }),
  };
};
export default createAttestationRoutes;

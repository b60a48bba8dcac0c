/** The signed-in account itself: who it is, its devices, its encryption, its export and its end. */
import { randomInt } from "node:crypto";
import { Hono } from "hono";
import { capList, cutText } from "../../../common/normalise.ts";
import { userOf } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";

/**
 * Answers what a signed-in account asks about itself. The handlers take the account from the
 * session's context and pass its id to the services, so a request has no way to name another
 * account. Besides reading and changing the account, the routes can let in a further device, by a
 * short pairing code or by a fresh session for the desktop.
 */
const createAccountRoutes: CreateFamily = (services) => {
  const { accounts, sessions, signIn, tokens, records, now } = services;
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/auth/me", (c) => c.json({ user: userOf(c.var.account) }));

  signedIn.delete("/v1/auth/me", async (c) => {
    const { confirm } = await bodyOf(c);
    if (confirm !== "DELETE")
      throw refuse(400, "confirmation_required", "The account is only deleted after a confirmation.");
    const { id } = c.var.account;
    // Counted before the removal, because the answer tells how many conversations went with the
    // account.
    const conversationsDeleted = records.list(id, "conversation").length;
    accounts.remove(id);
    signIn.clearCookies(c);
    return c.json({ deleted: true, conversationsDeleted, blobDeleteErrors: 0, remoteCleanupTasks: 0 });
  });

  signedIn.get("/v1/auth/devices", (c) =>
    c.json({
      devices: sessions.list(c.var.account.id).map(({ id, name, platform, last_seen_at }) => ({
        id,
        name,
        platform,
        last_seen_at: new Date(last_seen_at).toISOString(),
        current: id === c.var.session.id,
      })),
    }),
  );

  signedIn.delete("/v1/auth/devices/:id", (c) => {
    // The account's id goes along with the device's, and a device that is not found under it gets
    // a 404.
    if (!sessions.end(c.var.account.id, c.req.param("id"))) throw refuse(404, "not_found", "Not found.");
    return c.json({});
  });

  signedIn.post("/v1/devices/pairing-codes", (c) => {
    const { id } = c.var.account;
    // Must come before the issue below, or it would revoke the new code as well.
    tokens.revoke("device-pairing", id);
    // The upper bound is exclusive, so the number has at most eight digits; padding turns 4217
    // into "00004217".
    const code = String(randomInt(100_000_000)).padStart(8, "0");
    // The token joins the account's id and the code with one space, so two accounts may hold the
    // same digits at once. Whoever redeems it must build the same string.
    tokens.issue("device-pairing", {}, { minutes: 10, accountId: id, token: `${id} ${code}` });
    // These 600,000 ms are the ten minutes given to the token above; change both together.
    return c.json({ code, expires_at: new Date(now() + 600_000).toISOString() });
  });

  /** The desktop's sign-in page hands these to the runtime on the same computer. */
  signedIn.post("/v1/auth/issue-tray-token", async (c) => {
    const flow = textIn(await bodyOf(c), "nonce", 256);
    const { accessToken, refreshToken } = sessions.start(c.var.account.id, {
      name: "Corvane Desktop",
      platform: "desktop",
      remembered: true,
      flow,
    });
    return c.json({ accessToken, refreshToken });
  });

  signedIn.post("/v1/user/encryption/enable", async (c) => {
    const body = await bodyOf(c);
    const salt = textIn(body, "encryption_salt", 64);
    // Buffer.from does not throw on malformed base64, so the decoded length is what gets tested.
    // Sixteen bytes take 24 characters with padding, well within the 64 allowed above.
    if (Buffer.from(salt, "base64").length !== 16)
      throw refuse(400, "invalid_request", "The encryption salt is not valid.");
    accounts.setEncryption(c.var.account.id, {
      salt,
      recoveryCodeHashes: capList(body.recovery_code_hashes, 20, (hash) => cutText(hash, 64) || undefined),
    });
    return c.json({});
  });

  signedIn.post("/v1/user/encryption/disable", (c) => {
    accounts.setEncryption(c.var.account.id);
    return c.json({});
  });

  return { signedIn };
};
export default createAccountRoutes;

/** What arrives by mail: a new password, a confirmed address, a sign-in without a password. */
import { Hono } from "hono";
import { emailIn, passwordProofIn } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse, textIn } from "../family.ts";
import { sendVerification } from "../verification.ts";

/**
 * What the tokens of all three kinds of link carry: the account they were issued for.
 */
interface ForAccount {
  readonly accountId: string;
}

const createRecoveryRoutes: CreateFamily = (services) => {
  const { accounts, sessions, secondFactor, signIn, tokens, limits, mailbox, db } = services;
  const open = new Hono();

  // The 30 minutes stand twice, in the mail's text and in the token's lifetime, and have to be
  // changed together.
  open.post("/v1/auth/password-reset/request", async (c) => {
    const email = emailIn(await bodyOf(c));
    // Counted for the address before the account is looked up, so an unknown address uses up its
    // tries just like a known one and the limit gives nothing away.
    limits.take(`password reset ${email}`, 5, 15);
    const accountId = accounts.find(email)?.id;
    // The answer is the same either way: nobody learns here who has an account.
    if (accountId)
      mailbox.send({
        to: email,
        subject: "Set a new password",
        text: "Open this link to set a new password. It works for 30 minutes.",
        path: `/password-reset?token=${tokens.issue("password-reset", { accountId }, { minutes: 30, accountId })}`,
      });
    return c.json({});
  });

  // One transaction, so a failure at any step leaves the old password, the token and the sessions
  // as they were. The token is read inside it, and revoking it is part of the same change.
  const setPassword = db.transaction((token: string, proof: ReturnType<typeof passwordProofIn>) => {
    const issued = tokens.read<ForAccount>("password-reset", token);
    if (!issued || issued === "expired")
      throw refuse(400, "invalid_token", "This link is not valid any more. Ask for a new one.");
    accounts.setPassword(issued.accountId, proof);
    // The token was sent to the account's address, so whoever brings it back has shown that the
    // mail arrives there.
    accounts.setVerified(issued.accountId);
    // Revokes by account and not by token, so older reset links that are still unused stop working
    // as well.
    tokens.revoke("password-reset", issued.accountId);
    // A new password signs out every device, including one that somebody else may be using.
    sessions.endAll(issued.accountId);
  });

  open.post("/v1/auth/password-reset/confirm", async (c) => {
    const body = await bodyOf(c);
    setPassword(textIn(body, "token", 128), passwordProofIn(body, "newAuthKeyHex", "newArgon2Salt"));
    return c.json({});
  });

  open.get("/v1/auth/verify-email", (c) => {
    const issued = tokens.read<ForAccount>("verify-email", c.req.query("token"));
    // An expired link has a status and code of its own, so that a client can tell it from an
    // unknown one and offer a new mail.
    if (issued === "expired")
      throw refuse(410, "token_expired", "This link has expired.", { code: "TOKEN_EXPIRED" });
    if (!issued) throw refuse(400, "invalid_token", "This link is not valid.");
    accounts.setVerified(issued.accountId);
    return c.json({});
  });

  open.post("/v1/auth/resend-verification", (c) => {
    const session = signIn.sessionOf(c);
    const account = session && accounts.get(session.account_id);
    // No session, no account and an address already confirmed all get the same empty reply,
    // without a mail and without counting against the limit.
    if (!account || account.email_verified_at) return c.json({});
    limits.take(`verification ${account.id}`, 5, 15);
    sendVerification(services, account);
    return c.json({});
  });

  open.post("/v1/auth/magic-login", async (c) => {
    const token = textIn(await bodyOf(c), "token", 128);
    const issued = tokens.read<ForAccount>("magic-login", token);
    if (!issued || issued === "expired")
      throw refuse(400, "invalid_token", "This link is invalid or has already been used.");
    // Spent before the second factor is checked: the link is used up even if the sign-in is then
    // refused.
    tokens.spend(token);
    // The mail alone must not stand in for two factors, so such an account is sent back to its
    // password.
    if (secondFactor.isOn(issued.accountId))
      throw refuse(
        403,
        "second_factor_required",
        "This account has a second factor. Sign in with your password.",
      );
    accounts.setVerified(issued.accountId);
    return c.json(signIn.enter(c, accounts.get(issued.accountId), {}, true));
  });

  return { open };
};
export default createRecoveryRoutes;

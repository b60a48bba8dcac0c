/** What arrives by mail: a new password, a confirmed address, a sign-in without a password. */

import { recoveryApi } from "#common/api/account.ts";
import type { RewrappedSecrets } from "#common/api/vendorKeys.ts";
import { isPublicOrigin } from "../../../deployment.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccounts, type PasswordProof } from "../../../services/accounts.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createAskedMails } from "../../../services/auth/askedMails.ts";
import { createGuesses } from "../../../services/auth/guesses.ts";
import { createReclaim } from "../../../services/auth/reclaim.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createSignIn } from "../../../services/auth/signIn.ts";
import { createOneTimeTokens } from "../../../services/auth/tokens.ts";
import { createVerification } from "../../../services/auth/verification.ts";
import { createBrowserSecrets } from "../../../services/browserSecrets.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createTelegram } from "../../../services/notifications/telegram.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";

/**
 * The payload inside the mailed links that are read here: password reset, address confirmation and
 * sign-in without a password.
 */
interface ForAccount {
  readonly accountId: string;
}

/**
 * Builds the refusal without throwing it. Its callers write `throw` themselves, so TypeScript
 * knows that nothing after it runs and narrows the types there.
 */
const belongsToOther = () =>
  refuse(
    409,
    "another_account",
    "This link belongs to another account than the one that is signed in here. Sign out first.",
  );

export default defineRoutes(recoveryApi, ({ db, config, use }) => {
  const [accounts, sessions, signIn] = [use(createAccounts), use(createSessions), use(createSignIn)];
  const [secondFactor, verification] = [use(createSecondFactor), use(createVerification)];
  const countAskedMail = use(createAskedMails);
  const [tokens, limits, mailbox] = [use(createOneTimeTokens), use(createRateLimits), use(createMailbox)];
  const { reclaim } = use(createReclaim);
  const [lentKeys, secrets] = [use(createKeys), use(createBrowserSecrets)];
  const [telegram, guesses] = [use(createTelegram), use(createGuesses)];

  // What the confirm handler has worked out before it opens the transaction below.
  interface NewPassword {
    readonly accountId: string;
    readonly proof: PasswordProof;
    /** Set by somebody who is signed in: an ordinary change, which ends no application's access. */
    readonly isOwnChange: boolean;
    /**
     * The handler passes its whole request body here. It has already refused new vendor_keys and a
     * profile_blob from anybody but the signed-in owner.
     */
    readonly rewrapped: RewrappedSecrets;
  }
  // One transaction: if a step throws, neither the password, nor the confirmed address, nor the
  // revoked links are kept in the database.
  const setPassword = db.transaction(({ accountId, proof, isOwnChange, rewrapped }: NewPassword) => {
    // Has to be read before setVerified below, which would make the answer false. On a public
    // origin somebody else may have registered an address that was never confirmed, so a reset
    // from outside reclaims the account first, while its signed-in owner skips that.
    const mayBeStrangers =
      isPublicOrigin(config.webOrigin) && accounts.get(accountId).email_verified_at === null;
    if (mayBeStrangers && !isOwnChange) reclaim(accountId);
    // Comes first among the writes that every change makes, so a refusal here leaves the old
    // password in force.
    secrets.replaceAll(accountId, rewrapped);
    accounts.setPassword(accountId, proof);
    // The link was mailed to the address of this account, so whoever opens it has confirmed that
    // address too.
    accounts.setVerified(accountId);
    // Revokes by kind and account, not by the one token: the link just used and any other reset
    // link still lying in the mailbox end together.
    tokens.revoke("password-reset", accountId);
    // Both ways sign browsers out, the owner's own included. The difference is in applications: an
    // API key outlives endDevices but not endAll.
    if (isOwnChange) sessions.endDevices(accountId);
    else {
      // Whoever knew the old password may have let themselves in by one of these, or have a code that still would.
      sessions.endAll(accountId);
      telegram.unlink(accountId);
      for (const kind of ["program-code", "telegram-link"] as const) tokens.revoke(kind, accountId);
    }
    lentKeys.forget(accountId);
  });

  return {
    "POST /v1/auth/password-reset/request": ({ body: { email }, c }) => {
      // Counts before the lookup, so an address without an account uses up tries too, and a
      // refusal gives away nothing about it.
      countAskedMail(c, email);
      // The id goes into the token twice: as the payload that confirm reads, and as the owner by
      // which setPassword revokes it.
      const accountId = accounts.find(email)?.id;
      // The answer is the same either way: nobody learns here who has an account.
      if (accountId)
        mailbox.send({
          to: email,
          subject: "Set a new password",
          text: "Open this link to set a new password. It works for 30 minutes.",
          path: `/password-reset?token=${tokens.issue("password-reset", { accountId }, { minutes: 30, accountId })}`,
        });
      return {};
    },

    "POST /v1/auth/password-reset/confirm": ({ account, body, c }) => {
      // Reading does not spend the token; setPassword revokes it once the change goes through. An
      // expired link and an unknown one get the same answer here.
      const issued = tokens.read<ForAccount>("password-reset", body.token);
      if (!issued || issued === "expired")
        throw refuse(400, "invalid_token", "This link is not valid any more. Ask for a new one.");
      const { accountId } = issued;
      // False for somebody signed out as well as for somebody signed in to another account.
      const isOwnChange = account?.id === accountId;
      // Only a page signed in to the account can claim an own change or send secrets along. A
      // plain reset without these fields may come from any browser.
      if ((body.is_own_change || body.vendor_keys || body.profile_blob) && !isOwnChange)
        throw belongsToOther();
      const proof = { authKeyHex: body.newAuthKeyHex, argon2Salt: body.newArgon2Salt };
      setPassword({ accountId, proof, isOwnChange, rewrapped: body });
      // Starts no session: the person still signs in with the new password. It marks this browser
      // as known to the account, so that strangers' wrong tries do not hold it up.
      signIn.rememberBrowser(c, accountId);
      // Whoever has tried all passwords that they could think of is here for that reason, and has a new one now.
      const owner = accounts.get(accountId);
      guesses.forget(signIn.nameGuesser(c, owner.email, owner));
      return {};
    },

    "GET /v1/auth/verify-email": ({ account, query }) => {
      // Unlike a reset link, an expired one is told apart from an unknown one, with a status and
      // code of its own.
      const issued = tokens.read<ForAccount>("verify-email", query.token);
      if (issued === "expired")
        throw refuse(410, "token_expired", "This link has expired.", { code: "TOKEN_EXPIRED" });
      if (!issued) throw refuse(400, "invalid_token", "This link is not valid.");
      // Gets the signed-in account as well, because the link alone is not enough: a reader who is
      // signed out or in another account is refused.
      verification.confirm(issued.accountId, account);
      return {};
    },

    "POST /v1/auth/resend-verification": ({ account }) => {
      if (!account) throw refuse(400, "sign_in_required", "Sign in and we'll send a new one.");
      // An address already confirmed gets no mail and uses up no try.
      if (account.email_verified_at) return {};
      limits.take(`verification ${account.id}`, 5, 15);
      verification.send(account);
      return {};
    },

    "POST /v1/auth/magic-login": ({ account, body: { token, is_confirmed }, c }) => {
      // Only looked at for now. The refusals up to the spending below leave the link usable, so
      // the same one can be sent again with is_confirmed.
      const issued = tokens.read<ForAccount>("magic-login", token);
      if (!issued || issued === "expired")
        throw refuse(400, "invalid_token", "This link is invalid or has already been used.");
      // Whoever sends their own link to somebody would else read what that person writes from then on.
      if (account && account.id !== issued.accountId) throw belongsToOther();
      const owner = accounts.get(issued.accountId);
      // The question is only put in a browser that the account does not know. Somebody who has
      // been in it before goes straight on.
      if (!is_confirmed && !signIn.nameGuesser(c, owner.email, owner).isKnown)
        throw refuse(
          409,
          "confirm_account",
          `This link signs you in to the account of ${owner.email}. Go on only if that is your address: whoever owns the account can read what you write in it.`,
        );
      // From here on the link is used up, also when the second factor refuses next.
      tokens.spend(token);
      // Access to the mailbox does not stand in for the second factor.
      if (secondFactor.isOn(issued.accountId))
        throw refuse(
          403,
          "second_factor_required",
          "This account has a second factor. Sign in with your password.",
        );
      return signIn.enter(c, owner, { rememberMe: true });
    },
  };
});

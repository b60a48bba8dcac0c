/** Registering, signing in and out, and renewing a session. */

import { signInApi } from "#common/api/account.ts";
import { isPublicOrigin } from "../../../deployment.ts";
import { badRequest, notFound, refuse } from "../../../errors.ts";
import { isFromOtherSite } from "../../../guards.ts";
import { defineRoutes } from "../../../routes.ts";
import { strangerOf } from "../../../sender.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createFirstAccount } from "../../../services/auth/firstAccount.ts";
import { createGuesses } from "../../../services/auth/guesses.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createParentalConsent } from "../../../services/auth/parentalConsent.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createSignIn } from "../../../services/auth/signIn.ts";
import { listConfiguredProviders } from "../../../services/auth/signInProviders.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";

/** Younger people need a parent's word. */
const AGE_OF_CONSENT = 13;

/**
 * Age in whole years, by UTC dates. Born 2020-01-01 and asked on 2032-12-31, it gives 2032 - 2020
 * = 12, as that year's birthday has passed.
 */
function ageOn(now: number, birth: string): number {
  const [date, born] = [new Date(now), new Date(birth)];
  // Month times 32 plus day puts dates of a year in order, since no day reaches 32. 29 February is
  // 32 + 29 = 61, 28 February 60 and 1 March 65, so somebody born on a leap day has their birthday
  // on 1 March in other years.
  const hadBirthday =
    date.getUTCMonth() * 32 + date.getUTCDate() >= born.getUTCMonth() * 32 + born.getUTCDate();
  return date.getUTCFullYear() - born.getUTCFullYear() - (hadBirthday ? 0 : 1);
}

export default defineRoutes(signInApi, ({ now, config, use }) => {
  const [accounts, sessions, signIn] = [use(createAccounts), use(createSessions), use(createSignIn)];
  const [secondFactor, invitations] = [use(createSecondFactor), use(createInvitations)];
  const firstAccount = use(createFirstAccount);
  const parentalConsent = use(createParentalConsent);
  const isPublic = isPublicOrigin(config.webOrigin);
  const [limits, guesses, vendorKeys] = [use(createRateLimits), use(createGuesses), use(createKeys)];

  /** A child's account waits until whoever runs the service has entered the code. */
  function checkConsent(email: string, dateOfBirth: string): boolean {
    // The result says whether the account is a child's. Without a date of birth nobody is asked
    // for consent, and the account counts as an ordinary one.
    if (dateOfBirth === "" || ageOn(now(), dateOfBirth) >= AGE_OF_CONSENT) return false;
    if (invitations.hasParentalConsent(email)) return true;
    // The third way out is a throw. The token goes back with the refusal, so the registration can
    // be repeated once the code has been entered.
    const consent_token = parentalConsent.issueCode(email);
    throw refuse(403, "parental_consent_required", "A parent has to agree first.", { consent_token });
  }

  return {
    "GET /v1/corvane/site-config": () => ({
      invite_only: invitations.areNeeded(),
      operator_decides: isPublic,
      mails: use(createMailbox).sendsReally ? "sent" : isPublic ? "logged" : "local",
      providers: listConfiguredProviders(config.env),
    }),

    "GET /v1/auth/salt": ({ query, c }) => {
      // Another site's lookups are refused uncounted, or it could keep an address from signing in.
      if (isFromOtherSite(c, config.desktopOrigins))
        throw refuse(403, "wrong_origin", "This page may not use the service.");
      const account = accounts.find(query.email);
      // Counted before the unknown address is refused, so lookups of addresses without an account
      // use up tries as well.
      limits.take(`salt ${signIn.nameGuesser(c, query.email, account).name}`, 60);
      if (!account) throw notFound("Not found");
      return { argon2Salt: account.argon2_salt };
    },

    "POST /v1/auth/login": ({ body, c }) => {
      // May be undefined. The try is still counted below before the answer says so.
      const account = accounts.find(body.email);
      const guesser = signIn.nameGuesser(c, body.email, account);
      // Taken before the password is looked at, so during a pause even the right one is refused.
      guesses.take(account, guesser);
      if (!account) throw notFound("Account not found");
      if (!accounts.proves(account, body.authKeyHex))
        throw refuse(401, "invalid_credentials", "Invalid email or password");
      // The password was right, so the earlier wrong ones of this guesser no longer count, even if
      // the second factor is still to come.
      guesses.forget(guesser);
      if (secondFactor.isOn(account.id)) {
        // Not an error and not yet a session: the client asks for the code and sends address,
        // password and code together again.
        if (!body.totp_code) return { requires_2fa: true };
        if (!secondFactor.accepts(account.id, body.totp_code))
          throw refuse(401, "invalid_code", "Invalid or expired code");
      }
      return signIn.enter(c, account, body);
    },

    "POST /v1/auth/register": ({ body, c }) => {
      const { email, authKeyHex, argon2Salt, date_of_birth: dateOfBirth = "" } = body;
      // Written as a negated comparison because an unreadable date parses to NaN, and NaN <= now
      // is false. So it is refused just like a date in the future.
      if (dateOfBirth && !(Date.parse(dateOfBirth) <= now()))
        throw badRequest("The date of birth is not valid.");
      firstAccount.check(c);
      // Each invited address has tries of its own: a whole class registers at once from one school's network.
      const who = invitations.isInvited(email) ? email : "uninvited";
      // A try counts whatever becomes of it further down. Uninvited addresses share one count per
      // sender.
      limits.take(`register ${who} ${strangerOf(c)}`, 20);
      // Has to be read before the account is created. The first account needs no invitation, but
      // once it exists they are needed, and the line after the creation would then take its owner
      // for an invitee.
      const isInvitee = invitations.areNeeded();
      invitations.check(email);
      // Comes after the invitation check, so somebody uninvited does not learn whether the address
      // has an account.
      if (accounts.find(email)) throw refuse(409, "conflict", "Conflict");
      // Asked on a public origin only. The proof is what allows the address to be marked as
      // confirmed below without another mail.
      if (isPublic && isInvitee && !invitations.isProvenBy(email, body.invitation))
        throw refuse(
          403,
          "invite_link_needed",
          "Open the link in the mail that invited you: it shows that this address is yours. “Request alpha access” sends it again.",
        );
      // checkConsent runs while the arguments are put together, so when it throws, no account has
      // been created.
      const { id } = accounts.create({
        email,
        password: { authKeyHex, argon2Salt },
        isChild: checkConsent(email, dateOfBirth),
        dateOfBirth: dateOfBirth || undefined,
        invitedBy: invitations.findInviter(email, body.invitation),
      });
      if (isPublic && isInvitee) accounts.setVerified(id);
      return signIn.enter(c, accounts.get(id), body);
    },

    "POST /v1/auth/refresh": ({ body, c }) => {
      // A desktop sends its token in the body, a browser in a cookie. The body wins.
      const token = body.refreshToken ?? signIn.refreshTokenOf(c);
      if (!token) throw refuse(400, "missing_cookie", "There is no session to renew.");
      const session = sessions.findByRefresh(token);
      // Counted per session, not per sender. A token that belongs to no session goes on uncounted
      // to the refusal below.
      if (session) limits.take(`refresh ${session.id}`, 30);
      const grant = sessions.renew(token);
      if (!grant) {
        // Otherwise the browser would go on sending cookies that cannot be renewed.
        signIn.clearCookies(c);
        throw refuse(401, "session_ended", "Session expired. Please sign in again.");
      }
      // The new tokens go back the way the old one came, so a desktop's renewal leaves the browser
      // cookies alone.
      if (body.refreshToken) return { accessToken: grant.accessToken, refreshToken: grant.refreshToken };
      signIn.setCookies(c, grant);
      return {};
    },

    "POST /v1/auth/logout": ({ session, c }) => {
      // A browser whose access has run out can still sign out, as its refresh cookie also leads to
      // the session.
      const ending = session ?? sessions.findByRefresh(signIn.refreshTokenOf(c) ?? "");
      if (ending) {
        sessions.end(ending.account_id, ending.id);
        vendorKeys.forget(ending.account_id);
      }
      // Also done when no session was found, so signing out twice succeeds both times.
      signIn.clearCookies(c);
      return {};
    },
  };
});

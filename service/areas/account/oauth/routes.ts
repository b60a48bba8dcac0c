/** Signing in through another provider: there, back to the web app, and the exchange of what it brought. */

import type { Context } from "hono";
import { oauthApi } from "#common/api/account.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { createFirstAccount } from "../../../services/auth/firstAccount.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";
import { createSignIn } from "../../../services/auth/signIn.ts";
import {
  createSignInProviders,
  type Identity,
  type ProviderId,
  providerLabel,
} from "../../../services/auth/signInProviders.ts";
import { createSignInTrips } from "../../../services/auth/signInTrips.ts";
import { createOneTimeTokens, newToken } from "../../../services/auth/tokens.ts";

/**
 * What is settled before the second factor is asked for. The one-time token carries it to the
 * request that brings the code.
 */
interface Pending {
  readonly accountId: string;
  readonly isNewUser: boolean;
}

export default defineRoutes(oauthApi, ({ config, log, use }) => {
  const [accounts, invitations, signIn] = [use(createAccounts), use(createInvitations), use(createSignIn)];
  const [secondFactor, tokens, trips] = [
    use(createSecondFactor),
    use(createOneTimeTokens),
    use(createSignInTrips),
  ];
  const callback = `${config.webOrigin}/oauth/callback`;
  const providers = createSignInProviders({ env: config.env, callback });

  // The trip keeps the verifier until the exchange, which hands it to the provider along with the
  // code. Without a page to go to, the browser returns at once with the code "none" and a valid
  // state, so that the exchange can explain that the provider is not set up.
  function redirectToProvider(c: Context, provider: ProviderId): Response {
    const verifier = newToken();
    const state = trips.begin(c, { provider, verifier });
    return c.redirect(providers.pageOf(provider, state, verifier) ?? `${callback}?code=none&state=${state}`);
  }

  // The provider's own identifier decides first, so a person is found even after their address
  // there has changed. Only then does the address count, and an account is opened only if nobody
  // has it. The flag tells whether that happened.
  function findOrCreateAccount(
    c: Context,
    { subject, email: address, name }: Identity,
    provider: ProviderId,
  ): [Account, boolean] {
    const known = accounts.findBySubject(provider, subject);
    if (known) return [known, false];
    const email = address.trim().toLowerCase();
    const account = accounts.find(email);
    if (!account) {
      // Both checks refuse by throwing, so they have to come before the account is created.
      use(createFirstAccount).check(c);
      invitations.check(email);
      const invitedBy = invitations.findInviter(email);
      return [accounts.create({ email, name, provider, invitedBy }), true];
    }
    if (account.provider === provider) {
      // An account of this provider that has no identifier yet is recognised by its address. The
      // exchange then stores the identifier, and from the next sign-in on that one decides.
      if (account.provider_subject === null) return [account, false];
      // An organisation gives the address of somebody who has left to somebody new.
      throw refuse(
        409,
        "account_of_another_person",
        `This email address has an account here that was opened by somebody else at ${providerLabel(provider)}. Ask whoever runs this service. If it is yours, choose “Forgot password?” on the sign-in page.`,
      );
    }
    // The same address is not enough to enter an account that signs in another way, so the two are
    // never joined here.
    if (account.provider)
      throw refuse(
        409,
        "account_exists_other_provider",
        "This email address signs in with another provider.",
      );
    throw refuse(409, "account_exists_password", "This email address signs in with a password.");
  }

  const finish = (c: Context, { accountId, isNewUser }: Pending) => ({
    ...signIn.enter(c, accounts.get(accountId), { rememberMe: true }),
    isNewUser,
  });

  // With a second factor, no session starts yet: the browser gets only a token, good for ten
  // minutes, and comes back with it and the code.
  function finishOrAskSecondFactor(c: Context, pending: Pending) {
    if (!secondFactor.isOn(pending.accountId)) return finish(c, pending);
    const options = { minutes: 10, accountId: pending.accountId };
    return {
      requires_2fa: true as const,
      pending_token: tokens.issue("oauth-second-factor", pending, options),
    };
  }

  return {
    "GET /v1/oauth/google": ({ c }) => redirectToProvider(c, "google"),
    "GET /v1/oauth/github": ({ c }) => redirectToProvider(c, "github"),

    "POST /v1/oauth/exchange": async ({ body: { code, state }, c }) => {
      const trip = trips.end(c, state);
      if (trip.provider === "saml") {
        // Here the code was issued by this service, not by the provider, and redeeming it with the
        // same state gives the account directly. This way opens no accounts.
        const accountId = trips.redeemCode(code, state);
        // Who has used this browser before can still be signed in at the identity provider.
        if (trip.expected && trip.expected !== accountId)
          throw refuse(
            403,
            "sso_other_person",
            "Somebody else is signed in at your identity provider in this browser. Sign out there, and try again.",
          );
        return finishOrAskSecondFactor(c, { accountId, isNewUser: false });
      }
      const label = providerLabel(trip.provider);
      if (!providers.isSet(trip.provider))
        throw refuse(
          400,
          "provider_not_set",
          `Signing in with ${label} is not set up on this service. Use your email and password.`,
        );
      // A provider that fails becomes a 502, with the cause only in the log. One that answers
      // without a usable identity leads to the 403 below.
      const identity = await providers.identify(trip.provider, code, trip.verifier).catch((failure) => {
        log(`Signing in with ${label} failed: ${failure}`);
        throw refuse(502, "provider_failed", `${label} did not confirm the sign-in. Please try again.`);
      });
      if (!identity)
        throw refuse(
          403,
          "email_unverified",
          `Confirm your email address with ${label} first, then try again.`,
        );

      const [account, isNewUser] = findOrCreateAccount(c, identity, trip.provider);
      // Done only after the account was found or created, since a conflict over the address throws
      // before this.
      accounts.keepSubject(account.id, identity.subject);
      return finishOrAskSecondFactor(c, { accountId: account.id, isNewUser });
    },

    "POST /v1/oauth/2fa/verify": ({ body, c }) => {
      // Reading does not use the token up, so after a mistyped code the same token can be tried
      // again until it expires. It is spent only once a code was accepted, and before the session
      // starts.
      const pending = tokens.read<Pending>("oauth-second-factor", body.pending_token);
      if (!pending || pending === "expired" || !secondFactor.accepts(pending.accountId, body.totp_code))
        throw refuse(401, "invalid_code", "Invalid or expired code");
      tokens.spend(body.pending_token);
      return finish(c, pending);
    },
  };
});

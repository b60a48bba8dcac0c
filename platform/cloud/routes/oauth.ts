/** Signing in through another provider: there, back to the web app, and the exchange of what it brought. */
import { type Context, Hono } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { cutText } from "../../../common/normalise.ts";
import type { Account } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse, textIn } from "../family.ts";
import {
  createSignInProviders,
  type Identity,
  PROVIDER_IDS,
  type ProviderId,
  providerLabel,
} from "../signInProviders.ts";
import { newToken } from "../tokens.ts";

/**
 * Leads a sign-in through several requests: out to the provider, back with a code, and on to a
 * second factor if the account has one. What must survive between requests is stored behind
 * tokens, a Trip behind the state and a Pending behind the pending token. Each is read, checked
 * and then spent. With or without a second factor the way ends in finish, which enters the account
 * and answers the client.
 */
const STATE = "corvane_oauth_state";

/**
 * Stored when the browser leaves. The exchange takes provider and verifier from here, not from the
 * request.
 */
interface Trip {
  readonly provider: ProviderId;
  readonly verifier: string;
}
/**
 * Carries isNewUser along because the account already exists by the time a second factor is
 * checked, and could no longer tell.
 */
interface Pending {
  readonly accountId: string;
  readonly isNewUser: boolean;
}

const createOAuthRoutes: CreateFamily = (services) => {
  const { accounts, invitations, secondFactor, signIn, tokens, webOrigin, env, log } = services;
  const callback = `${webOrigin}/oauth/callback`;
  const providers = createSignInProviders({ env, callback });
  const open = new Hono();

  for (const provider of PROVIDER_IDS)
    open.get(`/v1/oauth/${provider}`, (c) => {
      const verifier = newToken();
      // These 15 minutes match the cookie's maxAge of 900 seconds; the exchange needs both.
      const state = tokens.issue("oauth-state", { provider, verifier } satisfies Trip, { minutes: 15 });
      // Whoever comes back must be the browser that went.
      setCookie(c, STATE, state, { path: "/", httpOnly: true, sameSite: "Lax", maxAge: 900 });
      // Without a page to go to, the browser returns to the web app at once with a valid state, so
      // the exchange can explain that the provider is not set.
      return c.redirect(
        providers.pageOf(provider, state, verifier) ?? `${callback}?code=none&state=${state}`,
      );
    });

  // Finds or creates the account; the second item tells whether it is new. An existing account is
  // entered only through the provider it was created with, so the same email at another provider
  // does not open it.
  function accountOf({ email: address, name }: Identity, provider: ProviderId): [Account, boolean] {
    // Lookup, invitation and new account all use this one trimmed, lower-case spelling.
    const email = address.trim().toLowerCase();
    const account = accounts.find(email);
    if (!account) {
      // Throws for an uninvited address, so it must stand before the creation.
      invitations.check(email);
      return [accounts.create({ email, name, provider }), true];
    }
    if (account.provider === provider) return [account, false];
    if (account.provider)
      throw refuse(
        409,
        "account_exists_other_provider",
        "This email address signs in with another provider.",
      );
    throw refuse(409, "account_exists_password", "This email address signs in with a password.");
  }

  const finish = (c: Context, { accountId, isNewUser }: Pending) =>
    c.json({ ...signIn.enter(c, accounts.get(accountId), {}, true), isNewUser });

  open.post("/v1/oauth/exchange", async (c) => {
    const body = await bodyOf(c);
    const [code, state] = [textIn(body, "code", 2_048), textIn(body, "state", 256)];
    // The cookie is compared first: a state brought by another browser is not even looked up, and
    // a missing cookie never equals the non-empty state.
    const trip = getCookie(c, STATE) === state ? tokens.read<Trip>("oauth-state", state) : undefined;
    if (!trip || trip === "expired")
      throw refuse(400, "invalid_state", "This sign-in has expired. Start again from the sign-in page.");
    // Spent before the provider is asked, so a failure further down means starting again from the
    // sign-in page.
    tokens.spend(state);
    const label = providerLabel(trip.provider);
    if (!providers.isSet(trip.provider))
      throw refuse(
        400,
        "provider_not_set",
        `Signing in with ${label} is not set up on this service. Use your email and password.`,
      );
    // The reason goes only to the log, while the user gets a general message. An empty identity is
    // not a failure and is handled below.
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

    const [account, isNewUser] = accountOf(identity, trip.provider);
    const pending: Pending = { accountId: account.id, isNewUser };
    // From here no session exists until the second factor is accepted; the client gets only a
    // token for ten minutes.
    if (!secondFactor.isOn(account.id)) return finish(c, pending);
    const options = { minutes: 10, accountId: account.id };
    return c.json({
      requires_2fa: true,
      pending_token: tokens.issue("oauth-second-factor", pending, options),
    });
  });

  open.post("/v1/oauth/2fa/verify", async (c) => {
    const body = await bodyOf(c);
    const token = textIn(body, "pending_token", 128);
    const pending = tokens.read<Pending>("oauth-second-factor", token);
    if (
      !pending ||
      pending === "expired" ||
      !secondFactor.accepts(pending.accountId, cutText(body.totp_code, 64))
    )
      throw refuse(401, "invalid_code", "Invalid or expired code");
    // Reached only with an accepted code, so a mistyped one leaves the token usable until it
    // expires.
    tokens.spend(token);
    return finish(c, pending);
  });

  return { open };
};
export default createOAuthRoutes;

/** A browser's trip to another provider's sign-in page. Whoever comes back must be the browser that went. */
import type { Context } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { refuse } from "../../errors.ts";
import { strangerOf } from "../../sender.ts";
import { createRateLimits } from "../rateLimits.ts";
import type { ProviderId } from "./signInProviders.ts";
import { createOneTimeTokens } from "./tokens.ts";

const STATE_COOKIE = "corvane_oauth_state";
export const TRIP_MINUTES = 15;
/** Enough for an office behind one address in the morning. */
const TRIPS_A_MINUTE = 300;

type Trip =
  | { readonly provider: ProviderId; readonly verifier: string }
  /** Knows the account whose address was typed in, if there was one. */
  | { readonly provider: "saml"; readonly expected?: string | undefined };

export function createSignInTrips({ config, use }: ServiceContext) {
  const [tokens, limits] = [use(createOneTimeTokens), use(createRateLimits)];
  return {
    /** Returns the state that the provider must bring back. */
    begin(c: Context, trip: Trip): string {
      limits.take(`sign-in elsewhere ${strangerOf(c)}`, TRIPS_A_MINUTE);
      const state = tokens.issue("oauth-state", trip, { minutes: TRIP_MINUTES });
      setCookie(c, STATE_COOKIE, state, {
        path: "/",
        httpOnly: true,
        sameSite: "Lax",
        secure: isPublicOrigin(config.webOrigin),
        maxAge: TRIP_MINUTES * 60,
      });
      return state;
    },

    end(c: Context, state: string): Trip {
      const trip = getCookie(c, STATE_COOKIE) === state ? tokens.read<Trip>("oauth-state", state) : undefined;
      if (!trip || trip === "expired")
        throw refuse(400, "invalid_state", "This sign-in has expired. Start again from the sign-in page.");
      tokens.spend(state);
      return trip;
    },

    /**
     * For an account that a SAML provider has vouched for. The provider's post carries no cookies, so only the code
     * and the state together show that one browser both began the trip and signed in there.
     */
    issueCode: (accountId: string, state: string): string =>
      tokens.issue("sso-answer", { accountId, state }, { minutes: 2, accountId }),

    /** Returns the account's id. */
    redeemCode(code: string, state: string): string {
      const answer = tokens.read<{ accountId: string; state: string }>("sso-answer", code);
      if (!answer || answer === "expired" || answer.state !== state)
        throw refuse(
          403,
          "sso_refused",
          "Single sign-on did not succeed. It needs a valid answer of your identity provider, and an existing account with a confirmed address in your organisation's email domain.",
        );
      tokens.spend(code);
      return answer.accountId;
    },
  };
}

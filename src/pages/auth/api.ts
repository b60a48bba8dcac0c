/** The requests of the pages that lead into an account. */
import type { accountApi, oauthApi, recoveryApi, signInApi } from "#common/api/account.ts";
import type { ssoApi } from "#common/api/people/sso.ts";
import type { SpaceInvitation, spacesApi } from "#common/api/spaces.ts";
import type { telemetryApi } from "#common/api/telemetry.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import type { ApiRequestOptions, SessionUser } from "../../lib/api/types.ts";

export type SpaceInvite = SpaceInvitation;

/**
 * The api objects are imported as types and vanish when the code is built. They tell `call` which
 * routes exist and what each takes and returns, so a mistyped route or body fails to compile.
 */
const call = clientFor<
  typeof accountApi &
    typeof oauthApi &
    typeof recoveryApi &
    typeof signInApi &
    typeof spacesApi &
    typeof ssoApi &
    typeof telemetryApi
>();

/** The address of the login page of the organisation that signs in this email address. */
export const findSingleSignOn = async (email: string): Promise<string> =>
  resolveApiBase() + (await call("POST /sso/saml/find", { body: { email } })).path;

/**
 * Carries a key derived from the password and has no field for the password itself. The same
 * request can be sent a second time with totp_code added, which is why an attempt keeps it.
 */
export interface LoginRequest {
  email: string;
  authKeyHex: string;
  deviceName: string;
  platform: "browser";
  rememberMe?: boolean;
  app_id?: "corvane";
  totp_code?: string;
}

/**
 * Both fields are optional, as an answer may ask for a second factor instead of naming a user.
 * Callers look at requires_2fa before they read the user.
 */
export interface LoginAnswer {
  user?: SessionUser;
  requires_2fa?: boolean;
}

/**
 * pending_token has the name that verifyOAuthSecondFactor expects, where it stands beside the code
 * of the second factor.
 */
export interface OAuthAnswer extends LoginAnswer {
  pending_token?: string;
  isNewUser?: boolean;
}

interface NewAccount {
  email: string;
  authKeyHex: string;
  argon2Salt: string;
  encryption_mode: "shared";
  rememberMe: boolean;
  date_of_birth?: string;
  invitation?: string;
}

/**
 * Takes the derived key and its salt, not the password. The promised type is LoginAnswer, so a
 * registration can be followed up like a sign-in.
 */
export const registerAccount = (body: NewAccount): Promise<LoginAnswer> =>
  call("POST /v1/auth/register", { body });
export const verifyEmail = (token: string) => call("GET /v1/auth/verify-email", { query: { token } });
/**
 * Sends neither an address nor a token, so the request itself doesn't say whose mail is meant.
 */
export const resendVerification = () => call("POST /v1/auth/resend-verification");

/**
 * One plain request, with failures passed on. UnlockForm uses it directly because it reads the
 * status of a refusal, while SignInForm goes through sendLoginWithRetry.
 */
export const sendLogin = (body: LoginRequest): Promise<LoginAnswer> => call("POST /v1/auth/login", { body });
/**
 * The flag is required, so each caller has to say whether the user has confirmed; it is sent as
 * is_confirmed.
 */
export const sendMagicLogin = (token: string, isConfirmed: boolean): Promise<LoginAnswer> =>
  call("POST /v1/auth/magic-login", { body: { token, is_confirmed: isConfirmed } });
/**
 * The fields of the attempt are laid beside the event name in one flat body, not nested under it.
 */
export const reportLoginAttempt = (attempt: { retry_index: number; status: number; response_ms: number }) =>
  call("POST /v1/telemetry/event", { body: { event: "login_attempt", ...attempt } });

export const exchangeOAuthCode = (body: { code: string; state: string }): Promise<OAuthAnswer> =>
  call("POST /v1/oauth/exchange", { body });
export const verifyOAuthSecondFactor = (body: {
  pending_token: string;
  totp_code: string;
}): Promise<OAuthAnswer> => call("POST /v1/oauth/2fa/verify", { body });

export const requestPasswordReset = (email: string) =>
  call("POST /v1/auth/password-reset/request", { body: { email } });
/**
 * Replaces key and salt together, because a key derived with one salt is of no use with another.
 */
export const confirmPasswordReset = (body: {
  token: string;
  newAuthKeyHex: string;
  newArgon2Salt: string;
  is_own_change: boolean;
  vendor_keys?: Record<string, string>;
}) => call("POST /v1/auth/password-reset/confirm", { body });

/**
 * The type allows for the user itself and for one wrapped in `user`; findUser sorts that out. The
 * options are there so that a caller can switch off the client's handling of a 401.
 */
export const loadSessionUser = (options: ApiRequestOptions): Promise<SessionUser & { user?: SessionUser }> =>
  call("GET /v1/auth/me", options);
/**
 * The body stands after the spread options, so nothing in them can displace the nonce.
 */
export const issueTrayTokens = (nonce: string, options: ApiRequestOptions) =>
  call("POST /v1/auth/issue-tray-token", { ...options, body: { nonce } });

/**
 * The token fills the ":token" part of the route, here and in acceptInvite. Loading uses GET and
 * accepting uses POST, so an invitation can be shown before it is taken up.
 */
export const loadInvite = (token: string) => call("GET /v1/invites/:token", { params: { token } });
export const acceptInvite = (token: string) => call("POST /v1/invites/:token/accept", { params: { token } });

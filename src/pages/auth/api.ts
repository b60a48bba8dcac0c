/** The requests of the pages that lead into an account. */
import { pathSegment } from "#common/pathSegment.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { apiClient } from "../../lib/api/client.ts";
import type { ApiRequestOptions, SessionUser } from "../../lib/api/types.ts";

/** The address of the login page of the organisation that signs in this email address. */
export async function findSingleSignOn(email: string): Promise<string> {
  const found = await apiClient.post<{ path: string }>("/sso/saml/find", { email });
  return resolveApiBase() + (found?.path ?? "");
}

export interface LoginRequest {
  email: string;
  authKeyHex: string;
  deviceName: string;
  platform: "browser";
  rememberMe?: boolean;
  app_id?: "corvane";
  totp_code?: string;
}

export interface LoginAnswer {
  user?: SessionUser;
  requires_2fa?: boolean;
}

export interface OAuthAnswer {
  requires_2fa?: boolean;
  pending_token?: string;
  user?: SessionUser;
  isNewUser?: boolean;
}

export interface SpaceInvite {
  space_name: string;
  space_type: string;
  inviter_name?: string;
  inviter_handle?: string;
  role: string;
  expires_at?: string;
}

interface NewAccount {
  email: string;
  authKeyHex: string;
  argon2Salt: string;
  encryption_mode: "shared";
  rememberMe: boolean;
  date_of_birth?: string;
}

interface TrayTokens {
  accessToken: string;
  refreshToken?: string;
}

export const registerAccount = (account: NewAccount) =>
  apiClient.post<LoginAnswer>("/v1/auth/register", account);
export const verifyEmail = (token: string) =>
  apiClient.get(`/v1/auth/verify-email?token=${encodeURIComponent(token)}`);
export const resendVerification = () => apiClient.post("/v1/auth/resend-verification", {});

export const sendLogin = (request: LoginRequest) => apiClient.post<LoginAnswer>("/v1/auth/login", request);
export const sendMagicLogin = (token: string) =>
  apiClient.post<LoginAnswer>("/v1/auth/magic-login", { token });
export const reportLoginAttempt = (attempt: { retry_index: number; status: number; response_ms: number }) =>
  apiClient.post("/v1/telemetry/event", { event: "login_attempt", ...attempt });

export const exchangeOAuthCode = (body: { code: string; state: string }) =>
  apiClient.post<OAuthAnswer>("/v1/oauth/exchange", body);
export const verifyOAuthSecondFactor = (body: { pending_token: string; totp_code: string }) =>
  apiClient.post<OAuthAnswer>("/v1/oauth/2fa/verify", body);

export const requestPasswordReset = (email: string) =>
  apiClient.post("/v1/auth/password-reset/request", { email });
export const confirmPasswordReset = (body: {
  token: string;
  newAuthKeyHex: string;
  newArgon2Salt: string;
  vendor_keys?: Record<string, string>;
}) => apiClient.post("/v1/auth/password-reset/confirm", body);

export const loadSessionUser = (options: ApiRequestOptions) =>
  apiClient.get<SessionUser & { user?: SessionUser }>("/v1/auth/me", options);
export const issueTrayTokens = (nonce: string, options: ApiRequestOptions) =>
  apiClient.post<TrayTokens>("/v1/auth/issue-tray-token", { nonce }, options);

export const loadInvite = (token: string) => apiClient.get<SpaceInvite>(`/v1/invites/${pathSegment(token)}`);
export const acceptInvite = (token: string) => apiClient.post(`/v1/invites/${pathSegment(token)}/accept`, {});

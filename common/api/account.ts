/** The account: getting in, getting back in, its devices, its encryption, its export and its end. */
import { z } from "zod";
import { type Contract, emptyReply, rawReply, reply } from "./contract.ts";
import { emailAddress, requiredText } from "./schemas.ts";
import { rewrappedSecrets } from "./vendorKeys.ts";

export interface User {
  readonly id: string;
  readonly email: string;
  readonly name: string | null;
  readonly display_name: string | null;
  readonly handle: string;
  readonly isAdmin: boolean;
  readonly is_operator: boolean;
  readonly role: "admin" | "user";
  readonly account_type: "child" | "standard";
  readonly encryption_mode: "shared" | "private";
  readonly encryption_salt?: string;
  readonly key_salt: string;
  readonly has_password: boolean;
  readonly email_verified: boolean;
  readonly created_at: string;
}

export interface Device {
  readonly id: string;
  readonly name: string;
  readonly platform: string;
  readonly last_seen_at: string;
  readonly current: boolean;
}

export interface Tokens {
  readonly accessToken: string;
  readonly refreshToken: string;
}

/** The key that the browser derives from the password; the password itself never arrives. */
export const authKeyHex = z.string().regex(/^[0-9a-f]{64}$/);
/** 16 bytes in base64. */
export const salt = z.string().regex(/^[A-Za-z0-9+/]{22}==$/);

const device = { deviceName: z.string().optional(), rememberMe: z.boolean().optional() };
const token = requiredText(128);

export type SignInProvider = "google" | "github";

export interface SiteConfig {
  /** False only while the service has no account at all. */
  invite_only: boolean;
  /** Where strangers reach the service, its operator decides on each request for access. Elsewhere it is granted at once. */
  operator_decides: boolean;
  /** Without a mail server they stand on the operator's local page, or their links in the log of a service that others reach. */
  mails: "sent" | "local" | "logged";
  /** Those that the operator has set a client for. */
  providers: SignInProvider[];
}

export const signInApi = {
  "GET /v1/corvane/site-config": { access: "public", reply: reply<SiteConfig>() },
  "GET /v1/auth/salt": {
    access: "public",
    query: z.object({ email: z.string().default("") }),
    reply: reply<{ argon2Salt: string }>(),
  },
  "POST /v1/auth/login": {
    access: "public",
    body: z.object({
      email: emailAddress,
      authKeyHex: z.string().default(""),
      totp_code: z.string().max(64).optional(),
      ...device,
    }),
    reply: reply<{ user: User } | { requires_2fa: true }>(),
  },
  "POST /v1/auth/register": {
    access: "public",
    body: z.object({
      email: emailAddress,
      authKeyHex,
      argon2Salt: salt,
      date_of_birth: z.string().max(10).optional(),
      /** The token in the link of the mail that invited the address. Where strangers reach the service, it takes one. */
      invitation: z.string().max(128).optional(),
      ...device,
    }),
    reply: reply<{ user: User }>(),
  },
  /** A desktop sends its token and gets new ones; a browser's travel in cookies. */
  "POST /v1/auth/refresh": {
    access: "public",
    body: z.object({ refreshToken: z.string().optional() }),
    reply: reply<Partial<Tokens>>(),
  },
  "POST /v1/auth/logout": {
    access: "public",
    alias: ["POST /auth/logout"],
    reply: emptyReply,
  },
} satisfies Contract;

export const recoveryApi = {
  "POST /v1/auth/password-reset/request": {
    access: "public",
    body: z.object({ email: emailAddress }),
    reply: emptyReply,
  },
  "POST /v1/auth/password-reset/confirm": {
    access: "public",
    body: z.object({
      token,
      newAuthKeyHex: authKeyHex,
      newArgon2Salt: salt,
      /** Of a browser that is signed in, and has told its user which keys stay. */
      is_own_change: z.boolean().optional(),
      /** From a browser that is signed in to the account and has its key. */
      ...rewrappedSecrets,
    }),
    reply: emptyReply,
  },
  "GET /v1/auth/verify-email": {
    access: "public",
    query: z.object({ token: z.string().optional() }),
    reply: emptyReply,
  },
  /** Needs a session, but a 401 would send the visitor away from the page that explains it. */
  "POST /v1/auth/resend-verification": { access: "public", reply: emptyReply },
  "POST /v1/auth/magic-login": {
    access: "public",
    /** `is_confirmed`: the user has seen whose account the link opens. */
    body: z.object({ token, is_confirmed: z.boolean().optional() }),
    reply: reply<{ user: User }>(),
  },
} satisfies Contract;

export const oauthApi = {
  "GET /v1/oauth/google": { access: "public", reply: rawReply },
  "GET /v1/oauth/github": { access: "public", reply: rawReply },
  "POST /v1/oauth/exchange": {
    access: "public",
    body: z.object({ code: requiredText(2_048), state: requiredText(256) }),
    reply: reply<{ user: User; isNewUser: boolean } | { requires_2fa: true; pending_token: string }>(),
  },
  "POST /v1/oauth/2fa/verify": {
    access: "public",
    body: z.object({ pending_token: token, totp_code: z.string().max(64).default("") }),
    reply: reply<{ user: User; isNewUser: boolean }>(),
  },
} satisfies Contract;

export const secondFactorApi = {
  "GET /v1/auth/corvane-2fa/status": { access: "account", reply: reply<{ enabled: boolean }>() },
  "POST /v1/auth/corvane-2fa/setup": {
    access: "account",
    reply: reply<{ secret: string; qr_url: string }>(),
  },
  "POST /v1/auth/corvane-2fa/enable": {
    access: "account",
    body: z.object({ code: requiredText(8) }),
    reply: reply<{ backup_codes: string[] }>(),
  },
  "POST /v1/auth/corvane-2fa/disable": {
    access: "account",
    body: z.object({ code: requiredText(64) }),
    reply: emptyReply,
  },
} satisfies Contract;

export const attestationsApi = {
  "POST /v1/attestations/bind": {
    access: "public",
    body: z.object({
      accountId: requiredText(320),
      publicKey: requiredText(64),
      keySignature: requiredText(128),
      issuedAt: z.number(),
    }),
    reply: reply<{ bound: true }>(),
  },
} satisfies Contract;

export const accountApi = {
  "GET /v1/auth/me": { access: "account", reply: reply<{ user: User }>() },
  "DELETE /v1/auth/me": {
    access: "account",
    body: z.object({ confirm: z.string().optional() }),
    reply: reply<{
      deleted: true;
      conversationsDeleted: number;
      blobDeleteErrors: number;
      remoteCleanupTasks: number;
    }>(),
  },
  /** One JSON document, written as it is read. */
  "GET /v1/auth/export": { access: "account", reply: rawReply },
  "GET /v1/auth/devices": { access: "account", reply: reply<{ devices: Device[] }>() },
  "DELETE /v1/auth/devices/:id": { access: "account", reply: emptyReply },
  /** The desktop's sign-in page hands these to the runtime on the same computer. */
  "POST /v1/auth/issue-tray-token": {
    access: "account",
    body: z.object({ nonce: requiredText(256) }),
    reply: reply<Tokens>(),
  },
} satisfies Contract;

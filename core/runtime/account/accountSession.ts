/** Signing in to the account through the system browser. The daemon holds the session; the window never sees it. */

import { asRecord, trimText } from "#common/normalise.ts";
import { CodedError, messageOf } from "#node/errors.ts";
import { settings } from "#node/settings.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

/** The daemon first uploads the chats that wait, and tells the service. */
const SIGN_OUT_TIMEOUT_MS = 20_000;
/** The daemon asks the service. */
const SERVICE_TIMEOUT_MS = 15_000;

/**
 * Shown when the daemon reports secure-store; a sign-in that is kept any other way gets the
 * signed-in text from MESSAGES.
 */
const KEPT_SIGN_IN = "You stay signed in on this computer.";
const NOT_READ_YET =
  "Your sign-in can't be read yet. If your system asks for its keyring's password, enter it.";
const MESSAGES = {
  "signed-in": "Signed in until Corvane Desktop closes.",
  "signing-in": "Complete sign-in in your browser.",
  "signed-out": "Sign in to sync context and account usage.",
} as const;

/** The web app's address in its normal form. Only https, or http on this machine, and nothing but an address. */
export function resolveAccountAppUrl(value: string): string {
  // Builds the error and leaves the throw to the caller, so both refusals carry the same code.
  const refuse = (message: string) => new CodedError("AUTH_CONFIGURATION_ERROR", message);
  if (!URL.canParse(value)) throw refuse("Corvane sign-in URL is invalid.");
  const url = new URL(value);
  const loopback = url.protocol === "http:" && ["localhost", "127.0.0.1"].includes(url.hostname);
  if (url.username || url.password || url.search || url.hash || !(url.protocol === "https:" || loopback))
    throw refuse("Corvane sign-in URL must use HTTPS or HTTP loopback.");
  return url.href;
}

/**
 * Leaves out a blank field, and gives undefined when both are blank, so a status has either a user
 * with something to show or none.
 */
function userOf(value: unknown): { name?: string; email?: string } | undefined {
  const user = asRecord(value);
  const name = trimText(user.name, 160);
  const email = trimText(user.email, 320);
  return name || email ? { ...(name && { name }), ...(email && { email }) } : undefined;
}

const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 65_535;
/**
 * Exactly 64 lowercase hexadecimal digits; capitals are refused.
 */
const isNonce = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value);

/** The token that calls in the user's name carry; none while nobody is signed in. */
export async function readAccountAccess(client: IpcClient): Promise<string | undefined> {
  const { accessToken } = await client.request("ACCOUNT_ACCESS", {}, SERVICE_TIMEOUT_MS);
  return trimText(accessToken, 4_096) || undefined;
}

export function createAccountSessionProvider({
  client = createDriftwellIpcClient(),
  openExternal,
  appUrl = process.env.CORVANE_APP_URL || settings.webAppUrl,
  onChanged = () => {},
}: {
  client?: IpcClient;
  openExternal?: (url: string) => Promise<unknown>;
  appUrl?: string;
  /** Hears which account is signed in when that is another one than at the last look, or none any more. */
  onChanged?: (accountId: string | undefined, email?: string) => void;
} = {}): Provider<"account"> {
  // Checked at creation, so a bad address fails when the provider is built and not at the first
  // sign-in.
  const base = resolveAccountAppUrl(appUrl);
  const cancel = () => client.request("CANCEL_AUTH_FLOW");
  // The account id at the last successful look. It starts undefined, so a first look that finds
  // nobody signed in reports nothing.
  let lastSeen: string | undefined;
  // For clearing up after a failure, where an error from the cancel would hide the one that
  // matters. The public cancelSignIn uses cancel itself and does report it.
  const cancelQuietly = () => cancel().catch(() => undefined);

  // Starts a flow and, when the daemon says one is already open, cancels that and starts once
  // more. Any other failure goes straight to the caller, as does a failure of the second start.
  async function startFlow() {
    const start = () => client.request("START_AUTH_FLOW", { origin: new URL(base).origin });
    try {
      return await start();
    } catch (failure) {
      if (!/already in progress/i.test(messageOf(failure))) throw failure;
      await cancelQuietly();
      return start();
    }
  }

  return {
    async getStatus() {
      try {
        const reply = await client.request("AUTH_STATUS");
        // Whoever has yet to unlock the keyring has not signed out.
        if (reply.isRestoring && !reply.flowActive) throw new Error(NOT_READ_YET);
        // The order decides: a reply that is both authenticated and in a flow counts as signed in.
        const state = reply.authenticated ? "signed-in" : reply.flowActive ? "signing-in" : "signed-out";
        const user = reply.authenticated ? userOf(reply.user) : undefined;
        const seen = reply.authenticated ? trimText(asRecord(reply.user).id, 160) : undefined;
        // Told before lastSeen moves on, so if the listener throws, the same change is reported
        // again at the next look. An empty id reaches it as undefined.
        if (seen !== lastSeen) onChanged(seen || undefined, user?.email);
        lastSeen = seen;
        const persistence = reply.persistence === "secure-store" ? "secure-store" : "ephemeral";
        const isKept = state === "signed-in" && persistence === "secure-store";
        return {
          ...(user && { user }),
          state,
          persistence,
          message: isKept ? KEPT_SIGN_IN : MESSAGES[state],
        };
      } catch (failure) {
        // Failed requests and a locked keyring end up here with lastSeen untouched. A daemon that
        // is out of reach for a moment is therefore not reported as a sign-out, and the same
        // account coming back is no change.
        const message = messageOf(failure) || "Corvane's local service is not available.";
        return { state: "unavailable", persistence: "none", message };
      }
    },

    async startSignIn() {
      if (!openExternal) throw new CodedError("AUTH_UNAVAILABLE", "Browser sign-in is unavailable.");
      const { port, nonce } = await startFlow();
      // By now the daemon has a flow open, so a challenge that fails the check must be followed by
      // a cancel, or the flow would be left behind.
      if (!isPort(port) || !isNonce(nonce)) {
        await cancelQuietly();
        throw new CodedError(
          "AUTH_PROTOCOL_ERROR",
          "Corvane's local service returned an invalid sign-in challenge.",
        );
      }
      const page = new URL("/auth/local", base);
      page.search = new URLSearchParams({ port: String(port), nonce }).toString();
      try {
        await openExternal(page.href);
      } catch {
        await cancelQuietly();
        throw new CodedError("AUTH_BROWSER_FAILED", "Could not open the browser sign-in page.");
      }
      return { started: true };
    },

    async cancelSignIn() {
      await cancel();
      return { cancelled: true };
    },

    limitSpending: async (params) =>
      readReply("account.limitSpending", await client.request("LIMIT_SPENDING", params, SERVICE_TIMEOUT_MS), {
        onLimit: "ask",
      }),

    async signOut() {
      // A failure rejects to the caller. The onChanged listener hears of the sign-out at the next
      // getStatus, not here.
      await client.request("LOGOUT", {}, SIGN_OUT_TIMEOUT_MS);
      return { signedOut: true };
    },
  };
}

/** Signs in with a password that never leaves the browser: only the proof that it gives is sent. */
import { ApiError, failureStatus, failureText } from "../../lib/api/errors.ts";
import type { SessionUser } from "../../lib/api/types.ts";
import { deriveSignInKeys, type SignInKeys } from "../../lib/crypto/accountKeys.ts";
import { restoreEncryptionKey, setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { enterSession } from "../../lib/session.ts";
import { leaveWithBrowser, staySignedIn } from "../../lib/stores/lastUser.ts";
import { fetchAccountSalt } from "../../lib/vault/accountSalt.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { saveLocalVault, saveVaultEmail } from "../../lib/vault/localVault.ts";
import { hasOwnPassphrase } from "../../lib/vault/privateMode.ts";
import { type LoginAnswer, type LoginRequest, reportLoginAttempt, sendLogin } from "./api.ts";

const RETRY_PAUSE_MS = 300;

/** Everything that a second step needs to finish what the first one began. */
export interface SignInAttempt {
  request: LoginRequest;
  keys: SignInKeys;
  password: string;
}

export const deviceFields = () =>
  ({ deviceName: navigator.userAgent.slice(0, 50), platform: "browser" }) as const;

export async function prepareSignIn(
  email: string,
  password: string,
  options: { rememberMe?: boolean; onDeriving(isUnderway: boolean): void },
): Promise<SignInAttempt> {
  const { rememberMe = false, onDeriving } = options;
  const salt = await fetchAccountSalt(email);
  onDeriving(true);
  const keys = await deriveSignInKeys(password, salt).finally(() => onDeriving(false));
  const { authKeyHex } = keys;
  const request = { email, authKeyHex, ...deviceFields(), rememberMe, app_id: "corvane" } as const;
  return { request, keys, password };
}

export function loginErrorMessage(error: unknown): string {
  const status = failureStatus(error);
  if (status === 404 || failureText(error, "") === "Not found") return "Account not found";
  // Each round of tries ends with a longer pause, and the service says how long it is.
  if (status === 429)
    return failureText(
      error instanceof ApiError && error.body,
      "Too many sign-in attempts. Wait a minute and try again.",
    );
  if (!status || status >= 500) {
    return "Corvane can't be reached right now. Check your connection and try again.";
  }
  return "Invalid email or password";
}

export function userOf(answer: LoginAnswer | undefined): SessionUser {
  if (!answer?.user) throw new Error("Invalid sign-in response");
  return answer.user;
}

/** Tries once more when the service could not answer, and reports how the attempts went. */
export async function sendLoginWithRetry(request: LoginRequest): Promise<LoginAnswer | undefined> {
  const attempt = async (retryIndex: number) => {
    const started = performance.now();
    const report = (status: number) => {
      const response_ms = Math.round(performance.now() - started);
      reportLoginAttempt({ retry_index: retryIndex, status, response_ms }).catch(() => {});
    };
    try {
      const answer = await sendLogin(request);
      report(200);
      return answer;
    } catch (error) {
      if (retryIndex === 0) report(failureStatus(error) ?? 0);
      throw error;
    }
  };
  try {
    return await attempt(0);
  } catch (error) {
    const status = failureStatus(error);
    if (status && status < 500) throw error;
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS));
    return attempt(1);
  }
}

/** Makes the password's key this browser's content key, so that storing a vendor key asks for no password again. */
export async function keepPasswordKey(email: string, password: string, keys: SignInKeys): Promise<void> {
  setEncryptionKey(keys.encKey);
  try {
    await saveLocalVault(password, keys.encKey, keys.salt);
    saveVaultEmail(email);
  } catch {
    // Without storage the key lives until the tab closes.
  }
}

/** Puts the account's key into place and marks the user signed in. */
export async function completePasswordSignIn(user: SessionUser, attempt: SignInAttempt): Promise<void> {
  const { keys, password, request } = attempt;
  await claimDeviceFor(user);
  if (request.rememberMe) staySignedIn();
  else leaveWithBrowser();
  if (hasOwnPassphrase(user)) {
    // This account's content is under its passphrase; the password's key would open nothing and spoil what is new.
    await restoreEncryptionKey();
  } else {
    await keepPasswordKey(request.email, password, keys);
  }
  await enterSession(user);
}

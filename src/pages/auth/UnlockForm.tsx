/** Signs in again from the vault on this device: only the password is asked for. */
import { useState } from "react";
import { Button, Checkbox, errorText, LinkButton, TextField, useAction } from "#ui/index.ts";
import { DerivingKeys, EntryError, EntryHead } from "../../components/EntryPage.tsx";
import { ApiError, failureStatus } from "../../lib/api/errors.ts";
import type { SessionUser } from "../../lib/api/types.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { wantsToStay } from "../../lib/stores/lastUser.ts";
import { getVaultEmail, hasLocalVault, unlockLocalVault } from "../../lib/vault/localVault.ts";
import { submitBothForms } from "../../lib/vault/SecretForm.tsx";
import { sendLogin } from "./api.ts";
import {
  completePasswordSignIn,
  deviceFields,
  loginErrorMessage,
  prepareSignIn,
  type SignInAttempt,
  userOf,
} from "./passwordSignIn.ts";

/** The service knows another password by now, or the account no longer. */
const isRefusal = (failure: unknown) => [401, 404].includes(failureStatus(failure) ?? 0);

/**
 * The vault is tried first, and its outcome picks the path. If the password opens it, its keys
 * serve for the sign-in; if not, signInAnew asks the service whether the password is a newer one.
 * Both paths end in onSecondStep or onSignedIn, and onSignInAgain gives up on the vault.
 */
export function UnlockForm({
  onSecondStep,
  onSignedIn,
  onSignInAgain,
}: {
  onSecondStep(attempt: SignInAttempt): void;
  onSignedIn(user: SessionUser): Promise<void>;
  /**
   * Called with a message when the password no longer fits the account, and without one when the
   * vault is gone or the user asks for it.
   */
  onSignInAgain(message?: string): void;
}) {
  const [password, setPassword] = useState("");
  const [rememberMe, setRememberMe] = useState(wantsToStay);
  const [deriving, setDeriving] = useState(false);
  // Comes from the vault, not from a field. Without an address it is empty, which is what unlock
  // would send, so unlock checks first that the vault still exists.
  const email = getVaultEmail() ?? "";
  // Sees failures of both paths. A 401 or 404 that arrives here comes from a password that did
  // open the vault, because signInAnew turns its own refusals into plain errors.
  const { busy, error, run } = useAction((failure) => {
    if (!isRefusal(failure))
      return failure instanceof ApiError ? loginErrorMessage(failure) : errorText(failure);
    // The password opens this vault and no longer the account: the vault has had its day.
    onSignInAgain("Your password has changed since your last sign-in here. Please sign in again.");
    // The explanation went out with onSignInAgain, so this form has no text of its own to show.
    return "";
  });

  /** For a password that was changed on another device: it opens the account, and not yet this vault. */
  const signInAnew = async (secret: string) => {
    const attempt = await prepareSignIn(email, secret, { rememberMe, onDeriving: setDeriving });
    // The plain Error carries no status, so the handler above shows it as it is. Passed on
    // unchanged, the 401 for a mistyped password would be taken for a changed one and would send
    // the user away from the form. Other failures go on untouched.
    const answer = await sendLogin(attempt.request).catch((failure: unknown) => {
      throw isRefusal(failure) ? new Error("Incorrect password") : failure;
    });
    if (answer?.requires_2fa) return onSecondStep(attempt);
    const user = userOf(answer);
    await completePasswordSignIn(user, attempt);
    await onSignedIn(user);
  };

  // Three cases: the vault opens and the service agrees, which signs in; the vault opens and the
  // service answers 401, which leads to onSignInAgain; the vault stays shut, which leaves the
  // decision to signInAnew.
  const unlock = async (secret: string) => {
    // Another tab has removed it.
    if (!hasLocalVault()) return onSignInAgain();
    // Any failure to open the vault becomes undefined, so a wrong password and a vault that can't
    // be read take the same way on.
    const vault = await unlockLocalVault(secret).catch(() => undefined);
    if (!vault) return signInAnew(secret);
    setDeriving(true);
    // The salt is the one kept in the vault. `finally` takes the progress display away even when
    // the derivation fails.
    const { authKeyHex } = await deriveSignInKeys(secret, vault.salt).finally(() => setDeriving(false));
    const request = { email, authKeyHex, ...deviceFields(), rememberMe };
    // Built in the shape that prepareSignIn gives, so the second step and completePasswordSignIn
    // need not know which path was taken. authKeyHex stands after the spread so that the freshly
    // derived key wins over one of the same name in the vault.
    const attempt = { request, keys: { ...vault, authKeyHex }, password: secret };
    // No catch here, unlike in signInAnew: a refusal must keep its status for the handler to
    // recognise it.
    const answer = await sendLogin(request);
    if (answer?.requires_2fa) return onSecondStep(attempt);
    const user = userOf(answer);
    await completePasswordSignIn(user, attempt);
    await onSignedIn(user);
  };

  return (
    <>
      <EntryHead title="Welcome back">
        Enter your password to unlock your vault
        <br />
        <strong>{email}</strong>
      </EntryHead>
      <form className="entry__form" onSubmit={onSubmit(() => run(() => submitBothForms(password, unlock)))}>
        <TextField
          label="Password"
          type="password"
          autoComplete="current-password"
          required
          value={password}
          onChange={(event) => setPassword(event.target.value)}
          autoFocus
        />
        <Checkbox checked={rememberMe} onChange={(event) => setRememberMe(event.target.checked)}>
          Remember me on this device
        </Checkbox>
        <DerivingKeys active={deriving} />
        <EntryError>{error}</EntryError>
        <Button variant="send" type="submit" busy={busy && "Unlocking..."}>
          Unlock
        </Button>
      </form>
      <p className="entry__after note">
        Forgot your password or vault stuck?{" "}
        <LinkButton onClick={() => onSignInAgain()}>Sign in again</LinkButton>
      </p>
      <p className="entry__after note">
        Your account and data stay intact — this only rebuilds the local vault.
      </p>
    </>
  );
}

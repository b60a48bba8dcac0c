/** Signs in again from the vault on this device: only the password is asked for. */
import { useState } from "react";
import { Button, LinkButton, TextField, useAction } from "#ui/index.ts";
import { DerivingKeys, EntryError, EntryHead } from "../../components/EntryPage.tsx";
import { failureCode, failureText } from "../../lib/api/errors.ts";
import type { SessionUser } from "../../lib/api/types.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { enterSession } from "../../lib/session.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { getVaultEmail, unlockLocalVault } from "../../lib/vault/localVault.ts";
import { sendLogin } from "./api.ts";
import { deviceFields, type SignInAttempt, userOf } from "./passwordSignIn.ts";

/** The vault does not open: a wrong password, or one that has changed since. */
const isVaultFailure = (failure: unknown) =>
  failureCode(failure) === "INVALID_VAULT" ||
  failureText(failure, "").includes("Incorrect password") ||
  (failure as Error | null)?.name === "OperationError";

export function UnlockForm({
  onSecondStep,
  onSignedIn,
  onSignInAgain,
}: {
  onSecondStep(attempt: SignInAttempt): void;
  onSignedIn(user: SessionUser): Promise<void>;
  onSignInAgain(message?: string): void;
}) {
  const [password, setPassword] = useState("");
  const [deriving, setDeriving] = useState(false);
  const { busy, error, run } = useAction((failure) => {
    if (!isVaultFailure(failure)) return failureText(failure, "Incorrect password");
    onSignInAgain("Your saved encryption vault is out of date. Please sign in again.");
    return "";
  });

  const unlock = async () => {
    const vault = await unlockLocalVault(password);
    setEncryptionKey(vault.encKey);
    const email = getVaultEmail() ?? "";
    setDeriving(true);
    const { authKeyHex } = await deriveSignInKeys(password, vault.salt).finally(() => setDeriving(false));
    const request = { email, authKeyHex, ...deviceFields() };
    const answer = await sendLogin(request);
    if (answer?.requires_2fa) return onSecondStep({ request, keys: { ...vault, authKeyHex }, password });
    const user = userOf(answer);
    await claimDeviceFor(user);
    await enterSession(user);
    await onSignedIn(user);
  };

  return (
    <>
      <EntryHead title="Welcome back">Enter your password to unlock your vault</EntryHead>
      <form className="entry__form" onSubmit={onSubmit(() => run(unlock))}>
        <TextField
          label="Password"
          type="password"
          autoComplete="current-password"
          required
          value={password}
          onChange={(event) => setPassword(event.target.value)}
          autoFocus
        />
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

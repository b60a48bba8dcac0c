/** Asks for a reset link, or sets a new password with the token of one. */
import { useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { Button, TextField, useAction, useLoad } from "#ui/index.ts";
import { EntryError, EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { LocalMailNote } from "../../components/LocalMailNote.tsx";
import { failureText, isConnectionFailure } from "../../lib/api/errors.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { toBase64 } from "../../lib/crypto/encoding.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { rewrapStoredSecrets } from "../../lib/vault/storedSecrets.ts";
import { confirmPasswordReset, requestPasswordReset } from "./api.ts";
import { describeLoss, findHeldKeys } from "./heldKeys.ts";
import { newPasswordError } from "./newPassword.ts";

/**
 * The token in the address chooses the form, and an empty one counts as none. The confirm form's
 * link to "/password-reset" has no token, so it brings up the request form on this same page.
 */
export function PasswordResetPage() {
  const [query] = useSearchParams();
  const token = query.get("token");
  return (
    <EntryPage>{token ? <PasswordResetConfirmForm token={token} /> : <PasswordResetRequestForm />}</EntryPage>
  );
}

const BackToSignIn = () => (
  <p className="entry__after note">
    <Link to="/login">Back to sign in</Link>
  </p>
);

function PasswordResetRequestForm() {
  const [email, setEmail] = useState("");
  const [sent, setSent] = useState(false);
  const { busy, error, run } = useAction((failure) => failureText(failure, "Request failed"));

  // The confirmation shows only if the request went through. A failure leaves the form as it was,
  // with the address still in it.
  const ask = async () => {
    await requestPasswordReset(email);
    setSent(true);
  };

  // The wording leaves open whether the account exists, so the page does not tell a stranger who
  // is registered.
  if (sent) {
    return (
      <div role="status">
        <EntryHead level={1} title="Check your email">
          If an account exists for {email}, we've sent a reset link. It expires in 30 minutes.
        </EntryHead>
        <LocalMailNote className="entry__after" />
        <BackToSignIn />
      </div>
    );
  }
  return (
    <>
      <EntryHead level={1} title="Reset your password">
        We'll email you a link to set a new one. You'll need to sign in again on every device. Open the link
        in a browser that is still signed in, if you have one: only there are your API keys and saved vendor
        keys kept.
      </EntryHead>
      <form className="entry__form" onSubmit={onSubmit(() => run(ask))}>
        <TextField
          label="Email"
          type="email"
          autoComplete="email"
          required
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <EntryError>{error}</EntryError>
        <Button variant="send" type="submit" busy={busy && "Sending..."} disabled={!email}>
          Send reset link
        </Button>
      </form>
      <BackToSignIn />
    </>
  );
}

function PasswordResetConfirmForm({ token }: { token: string }) {
  const navigate = useNavigate();
  const [password, setPassword] = useState("");
  const [repeated, setRepeated] = useState("");
  // When the connection breaks, the service may already have taken the new password and only its
  // answer was lost. Calling that a failed reset would mislead, so the user is told to try signing
  // in first.
  const { busy, error, setError, run } = useAction((failure) =>
    isConnectionFailure(failure)
      ? "No answer came, but your new password may be set. Try to sign in with it first."
      : failureText(failure, "Reset failed"),
  );
  // Serves only the note that tells what the reset will cost. The form can be used before this has
  // loaded.
  const held = useLoad(findHeldKeys);

  // Derives the new keys, looks up what this browser still holds, and sends it all in one request.
  // Only the derived key and its salt go out, not the password.
  const reset = async () => {
    // The same letter can be typed as one character or as a letter with a separate accent.
    // Normalising makes both give the same key, and sign-up does the same.
    const { authKeyHex, encKey, salt } = await deriveSignInKeys(password.normalize("NFC"));
    const body = { token, newAuthKeyHex: authKeyHex, newArgon2Salt: toBase64(salt) };
    // Read afresh instead of taken from the note's data, which may still be loading or may have
    // aged while the form stood open, for instance through a sign-out in another tab.
    const { isSignedIn, vendorKeys } = await findHeldKeys();
    // The stored secrets are wrapped with the new key before the request is sent, because its
    // arguments are worked out first. If that fails, the request does not go out and the old
    // password stays. When nothing is carried, the spread of false adds no fields.
    await confirmPasswordReset({
      ...body,
      is_own_change: isSignedIn,
      ...(vendorKeys === "carried" && (await rewrapStoredSecrets(encKey))),
    });
    // The "reset" in the address makes the login page show its notice and pass over a local vault,
    // which would still open with the old password only.
    void navigate("/login?reset=1");
  };
  // A mismatch is reported before the rules for a new password are checked. Neither problem
  // reaches the service, so the token is not spent on it.
  const submit = () => {
    const problem = password === repeated ? newPasswordError(password) : "Passwords do not match";
    if (problem) setError(problem);
    else void run(reset);
  };

  return (
    <>
      <EntryHead level={1} title="Set a new password">
        After resetting, you'll need to sign in again on every device.
      </EntryHead>
      {held.data && <p className="note">{describeLoss(held.data)}</p>}
      <form className="entry__form" onSubmit={onSubmit(submit)}>
        <TextField
          label="New password (min 12 chars)"
          type="password"
          autoComplete="new-password"
          required
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        <TextField
          label="Confirm"
          type="password"
          autoComplete="new-password"
          required
          value={repeated}
          onChange={(event) => setRepeated(event.target.value)}
        />
        <EntryError>{error}</EntryError>
        <Button variant="send" type="submit" busy={busy && "Resetting..."}>
          Reset password
        </Button>
      </form>
      <p className="entry__after note">
        <Link to="/password-reset">Ask for a new link</Link>
      </p>
    </>
  );
}

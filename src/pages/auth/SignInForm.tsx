/** Signs in through another provider or with e-mail and password. */
import { useState } from "react";
import { Link } from "react-router";
import type { SignInProvider } from "#common/api/account.ts";
import { Button, Checkbox, TextField, useAction } from "#ui/index.ts";
import { DerivingKeys, EntryError } from "../../components/EntryPage.tsx";
import type { SessionUser } from "../../lib/api/types.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { wantsToStay } from "../../lib/stores/lastUser.ts";
import { submitBothForms } from "../../lib/vault/SecretForm.tsx";
import { findSingleSignOn } from "./api.ts";
import {
  completePasswordSignIn,
  loginErrorMessage,
  prepareSignIn,
  type SignInAttempt,
  sendLoginWithRetry,
  userOf,
} from "./passwordSignIn.ts";
import { WaysIn } from "./WaysIn.tsx";

/** On a phone the e-mail form is as near as the other ways. */
const startsOpen = () => window.matchMedia?.("(max-width: 640px), (pointer: coarse)").matches ?? false;

/**
 * Submitting runs submitBothForms, which gets the password and signIn. From there the attempt ends
 * in one of two ways: onSecondStep when the service wants another code, or onSignedIn once the
 * sign-in is completed. Single sign-on goes its own way and needs nothing but the email address
 * from the form.
 */
export function SignInForm({
  providers,
  notice,
  lastEmail,
  next,
  onSecondStep,
  onSignedIn,
}: {
  providers: readonly SignInProvider[] | undefined;
  /**
   * Goes to useAction along with the error formatter, and a text that isn't empty also makes the
   * form start unfolded.
   */
  notice: string;
  /**
   * Prefills the email field on the first render. A later change of this prop does not reach the
   * field, since useState reads its argument once.
   */
  lastEmail: string;
  /** The page that the sign-in leads back to. */
  next: string;
  onSecondStep(attempt: SignInAttempt): void;
  onSignedIn(user: SessionUser): Promise<void>;
}) {
  const [email, setEmail] = useState(lastEmail);
  const [password, setPassword] = useState("");
  // wantsToStay is passed uncalled, so React calls it for the first render and not on each
  // keystroke.
  const [rememberMe, setRememberMe] = useState(wantsToStay);
  const { busy, error, run } = useAction(loginErrorMessage, notice);
  // A second action of its own: looking for single sign-on shows its progress and its error apart
  // from those of the password form.
  const finding = useAction();
  const [deriving, setDeriving] = useState(false);
  // Decided once, so that turning a phone or resizing the window does not fold the form while
  // someone types. With no notice and no last email, a window 600px wide starts open, and one
  // 1200px wide with a mouse starts folded.
  const [open] = useState(() => Boolean(notice || lastEmail) || startsOpen());

  // Whatever one of these steps throws ends the sign-in there and comes out of run as the form's
  // error, so onSignedIn is not reached after a failed step.
  const signIn = async (secret: string) => {
    const attempt = await prepareSignIn(email, secret, { rememberMe, onDeriving: setDeriving });
    const answer = await sendLoginWithRetry(attempt.request);
    // The attempt is handed up whole, because whoever asks for the code needs the request and the
    // keys again. Nothing is completed at this point, and this must be checked before userOf, as
    // such an answer need not carry a user.
    if (answer?.requires_2fa) return onSecondStep(attempt);
    const user = userOf(answer);
    // Awaited before onSignedIn, so the parent takes over only after the work with the attempt has
    // succeeded.
    await completePasswordSignIn(user, attempt);
    await onSignedIn(user);
  };

  return (
    <>
      <WaysIn title="Sign in" providers={providers} summary="Use email + password instead" open={open}>
        <form
          className="entry__form"
          onSubmit={onSubmit(() => email && password && run(() => submitBothForms(password, signIn)))}
        >
          <TextField
            label="Email"
            type="email"
            autoComplete="email"
            placeholder="you@example.com"
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
          <TextField
            label="Password"
            type="password"
            autoComplete="current-password"
            placeholder="••••••••••••"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
          <div className="row entry__last">
            <Checkbox checked={rememberMe} onChange={(event) => setRememberMe(event.target.checked)}>
              Remember me on this device
            </Checkbox>
            <Link className="note" to="/password-reset">
              Forgot password?
            </Link>
          </div>
          <DerivingKeys active={deriving} />
          <EntryError>{error}</EntryError>
          <Button variant="send" type="submit" busy={busy && "Signing in..."} disabled={!email || !password}>
            Sign in
          </Button>
        </form>
      </WaysIn>
      <p className="entry__after note">
        <Button
          variant="quiet"
          small
          busy={finding.busy && "Looking…"}
          onClick={() =>
            finding.run(async () => {
              // Thrown inside the action so that the hint appears as finding.error under the
              // button. An address without "@" causes no request.
              if (!email.includes("@")) throw new Error("Enter your email address above first.");
              // Leaves the application for the address that findSingleSignOn puts together, so the
              // state of this form is gone afterwards. The address is trimmed here because it was
              // taken from the field as typed.
              location.assign(await findSingleSignOn(email.trim()));
            })
          }
        >
          Single sign-on
        </Button>
      </p>
      <EntryError>{finding.error}</EntryError>
      {/^\/(?:invite|join)\//.test(next) && (
        <p className="entry__after note">
          Invited by mail? <Link to={`/register?next=${encodeURIComponent(next)}`}>Create your account</Link>
        </p>
      )}
      <p className="entry__after note">
        No account? <Link to="/request-access">Request alpha access</Link>
      </p>
    </>
  );
}

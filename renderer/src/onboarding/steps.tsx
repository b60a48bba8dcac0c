/** The steps of the first run, other than the recovery phrase's own ceremony. */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { Button, LinkButton, TextAreaField, useAction } from "#ui/index.ts";
import { accountBridge, identityBridge } from "../lib/bridge/index.ts";
import { readTypedPhrase } from "./recoveryPhrase.ts";
import { watchSignIn } from "./signIn.ts";

/**
 * The pause between an answer and the next question, so a slow answer stretches the rhythm.
 */
const SIGN_IN_POLL_MS = 2000;

/**
 * `busy` disables all three ways at once, so a second one can't be started while the first still
 * runs.
 */
export function WelcomeStep({
  onSignIn,
  onWithoutAccount,
  onRestore,
  busy,
}: {
  onSignIn(): void;
  onWithoutAccount(): void;
  onRestore(): void;
  busy: boolean;
}) {
  return (
    <>
      <header>
        <h1 className="moment">Welcome to Corvane</h1>
        <p className="lead">Every major model in one workspace, with a memory that follows you.</p>
      </header>
      <div className="first-run__main">
        <Button variant="primary" disabled={busy} onClick={onSignIn}>
          Sign in or create an account
        </Button>
        <p className="note">Opens your browser, where you sign in.</p>
      </div>
      <div className="first-run__ways">
        <LinkButton disabled={busy} onClick={onWithoutAccount}>
          Use Corvane without an account
        </LinkButton>
        <LinkButton disabled={busy} onClick={onRestore}>
          Restore from a recovery phrase
        </LinkButton>
      </div>
    </>
  );
}

/**
 * Serves two places: the first step, where going on still has to create the identity, and the wait
 * for the browser, where it cancels the sign-in. The caller therefore words the button itself.
 */
export function SignInStartFailed({
  onTryAgain,
  onContinue,
  continueLabel,
}: {
  onTryAgain(): void;
  onContinue(): void;
  continueLabel: string;
}) {
  return (
    <>
      <h1 className="title" role="alert">
        Corvane could not start sign-in on this computer.
      </h1>
      <div className="row">
        <Button variant="primary" onClick={onTryAgain}>
          Try again
        </Button>
        <LinkButton onClick={onContinue}>{continueLabel}</LinkButton>
      </div>
    </>
  );
}

/**
 * Has its own `useAction`, so a failed restore shows at the field and the typed phrase stays there
 * to be corrected.
 */
export function RestoreFromPhrase({
  onRestored,
  onBack,
  heading: Heading = "h1",
}: {
  onRestored(): void;
  onBack(): void;
  heading?: "h1" | "h2";
}) {
  const [phrase, setPhrase] = useState("");
  const { busy, error, run } = useAction();

  const restore = (event: FormEvent) => {
    event.preventDefault();
    void run(async () => {
      // The text is reduced to bare words first: "1. Dial, 2. Shiver" is sent as "dial shiver".
      // The number of words isn't checked here, so a phrase that is refused shows up as a
      // rejection of this call. `onRestored` runs only if it succeeds.
      await identityBridge.restoreFromRecoveryPhrase(readTypedPhrase(phrase));
      onRestored();
    });
  };

  return (
    <form className="first-run__form" onSubmit={restore}>
      <header>
        <Heading className="moment">Enter your recovery phrase</Heading>
        <p className="lead">Type or paste the full recovery phrase, words separated by spaces.</p>
      </header>
      <TextAreaField
        label="Recovery phrase"
        data-start
        face="code"
        rows={3}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        value={phrase}
        error={error}
        onChange={(event) => setPhrase(event.target.value)}
      />
      <div className="row">
        <Button type="submit" variant="primary" busy={busy && "Restoring…"} disabled={!phrase.trim()}>
          Restore identity
        </Button>
        <LinkButton onClick={onBack}>Back</LinkButton>
      </div>
    </form>
  );
}

/** The words bring the identity back and nothing that was said, so the next step is named here. */
export function RestoredStep({ onPair, onContinue }: { onPair(): void; onContinue(): void }) {
  return (
    <>
      <header>
        <h1 className="moment">Your identity was restored</h1>
        <p className="lead">
          Your conversations are not here yet. Show a pairing code to join your other devices, or import an
          encrypted export on the Memory page.
        </p>
      </header>
      <div className="row">
        <Button variant="primary" onClick={onPair}>
          Join my other devices
        </Button>
        <LinkButton onClick={onContinue}>Continue without them</LinkButton>
      </div>
    </>
  );
}

/**
 * Polls the account while the user signs in elsewhere, and swaps to the failure screen when the
 * status can't be read. That swap doesn't end the watch, whose effect depends on `account` and
 * `pollMs` alone, so a sign-in completed meanwhile is still noticed.
 */
export function BrowserSignInWait({
  onSignedIn,
  onCancel,
  onContinueWithoutSignIn,
  account = accountBridge,
  pollMs = SIGN_IN_POLL_MS,
}: {
  onSignedIn(): void;
  onCancel(): void;
  onContinueWithoutSignIn(): void;
  /**
   * Must keep its identity between renders: a new object each time would stop the watch and start
   * another.
   */
  account?: Pick<typeof accountBridge, "getStatus" | "startSignIn" | "cancelSignIn">;
  pollMs?: number;
}) {
  const [unavailable, setUnavailable] = useState(false);
  // Holds the newest callback. `Onboarding` passes a new function on each render, and as a
  // dependency of the effect it would restart the polling every time.
  const signedIn = useRef(onSignedIn);
  signedIn.current = onSignedIn;

  useEffect(
    () =>
      watchSignIn({
        getStatus: account.getStatus,
        pollMs,
        // One failed reading is enough to show the failure screen, and the next one that succeeds
        // takes it away again.
        onStatus: (state) => setUnavailable(state === "unavailable"),
        onSignedIn: () => signedIn.current(),
      }),
    [account, pollMs],
  );

  // Shows the result at once instead of waiting for the next reading. The watch goes on either
  // way.
  const openAgain = () =>
    void account.startSignIn().then(
      () => setUnavailable(false),
      () => setUnavailable(true),
    );
  // Builds a click handler that cancels first and then moves on. `then` is passed for success and
  // failure alike, so a cancellation that fails doesn't hold the user here. The watch itself ends
  // when this step unmounts.
  const leave = (then: () => void) => () => void account.cancelSignIn().then(then, then);

  if (unavailable)
    return (
      <SignInStartFailed
        onTryAgain={openAgain}
        onContinue={leave(onContinueWithoutSignIn)}
        continueLabel="Continue without signing in"
      />
    );
  return (
    <>
      <header>
        <h1 className="moment">Finish signing in in your browser</h1>
        <p className="lead" role="status">
          This window continues as soon as you are signed in.
        </p>
      </header>
      <div className="row">
        <Button variant="primary" onClick={openAgain}>
          Open the sign-in page again
        </Button>
        <Button onClick={leave(onCancel)}>Cancel</Button>
        <LinkButton onClick={leave(onContinueWithoutSignIn)}>Continue without signing in</LinkButton>
      </div>
    </>
  );
}

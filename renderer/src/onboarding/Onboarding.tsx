/** The first run: sign in, go on without an account, or come back with a recovery phrase. */

import { useCallback, useEffect, useState } from "react";
import { Button, CenteredSpinner, useAction } from "#ui/index.ts";
import { accountBridge, identityBridge } from "../lib/bridge/index.ts";
import { useStepFocus } from "../lib/focus.ts";
import { RecoveryPhraseReveal } from "./RecoveryPhraseReveal.tsx";
import { createThenSignIn } from "./signIn.ts";
import {
  BrowserSignInWait,
  RestoredStep,
  RestoreFromPhrase,
  SignInStartFailed,
  WelcomeStep,
} from "./steps.tsx";

/**
 * "resuming-reveal" waits for the words or offers a retry, while "reveal" already has them.
 */
type Step = "choose" | "resuming-reveal" | "reveal" | "restore" | "restored" | "waiting";

interface OnboardingInput {
  onIdentityReady(): void;
  /** An identity exists whose phrase was never confirmed. */
  resumeRecovery?: boolean;
  /**
   * Opens the "choose" step with the failed sign-in screen in place of the welcome.
   */
  initialUnavailable?: boolean;
}

/**
 * Draws one step at a time and hands over through `onIdentityReady`. Work on the bridge runs
 * inside `attempt`, and the step moves on only after the call has succeeded, so a failure leaves
 * the user where they were.
 */
export function Onboarding({
  onIdentityReady,
  resumeRecovery = false,
  initialUnavailable = false,
}: OnboardingInput) {
  const [step, setStep] = useState<Step>(resumeRecovery ? "resuming-reveal" : "choose");
  const [phraseWords, setPhraseWords] = useState<string[]>([]);
  const [signInUnavailable, setSignInUnavailable] = useState(initialUnavailable);
  /** A failure shows under the step, which stays as it was. */
  const { busy, error, clearError, run: attempt } = useAction();

  // The "choose" step has two screens, so the step's name alone wouldn't change between them:
  // "choose false" becomes "choose true" when sign-in can't start.
  const page = useStepFocus<HTMLElement>(`${step} ${signInUnavailable}`);

  /** There is little to look up yet: a newcomer begins with a question. A link's page comes first. */
  const begin = () => {
    // An empty hash becomes "#/chat", while one such as "#/vaults" stays.
    if (!window.location.hash) window.location.hash = "#/chat";
    onIdentityReady();
  };

  const signIn = () =>
    attempt(async () => {
      setSignInUnavailable(false);
      const start = await createThenSignIn({
        createSilent: identityBridge.createSilent,
        startSignIn: accountBridge.startSignIn,
      });
      // The two failures part here. Without an identity the error is thrown, so that `attempt`
      // reports it under the step. If only the browser sign-in failed, the identity exists already
      // and another screen offers to go on without an account.
      if ("ok" in start) setStep("waiting");
      else if (start.failed === "identity") throw start.error;
      else setSignInUnavailable(true);
    });

  const withoutAccount = () =>
    attempt(async () => {
      // Brings the welcome back first, so a failure to create the identity shows beneath it and
      // not beneath the sign-in failure.
      setSignInUnavailable(false);
      await identityBridge.createSilent();
      begin();
    });

  // Memoized because the effect below depends on it: a new function on each render would ask for
  // the phrase again and again.
  const reveal = useCallback(
    () =>
      attempt(async () => {
        const revealed = await identityBridge.revealRecoveryPhrase();
        setPhraseWords(revealed.phraseWords);
        setStep("reveal");
      }),
    [attempt],
  );

  const confirm = () =>
    attempt(async () => {
      await identityBridge.confirmRecoveryPhrase();
      // The words leave the state only after the confirmation went through. If it fails, they are
      // still there for another try.
      setPhraseWords([]);
      onIdentityReady();
    });

  const discard = () =>
    attempt(async () => {
      await identityBridge.discardPendingIdentity();
      setPhraseWords([]);
      setStep("choose");
    });

  useEffect(() => {
    if (resumeRecovery) void reveal();
  }, [resumeRecovery, reveal]);

  // A failed reveal leaves the step at "resuming-reveal" but sets `error`, which lets the retry
  // screen below appear instead of the spinner.
  if (step === "resuming-reveal" && !error) return <CenteredSpinner label="Preparing your recovery phrase" />;

  return (
    <main ref={page} className="first-run">
      {step === "choose" &&
        (signInUnavailable ? (
          <SignInStartFailed
            onTryAgain={() => void signIn()}
            onContinue={() => void withoutAccount()}
            continueLabel="Use Corvane without an account"
          />
        ) : (
          <WelcomeStep
            busy={busy}
            onSignIn={() => void signIn()}
            onWithoutAccount={() => void withoutAccount()}
            onRestore={() => {
              // The error is shared by the steps drawn here, so one left from signing in would
              // otherwise stand under the restore form, which reports its own.
              clearError();
              setStep("restore");
            }}
          />
        ))}
      {step === "resuming-reveal" && (
        <>
          <h1 className="title">Your recovery phrase is still awaiting confirmation</h1>
          <div className="row">
            <Button variant="primary" onClick={() => void reveal()}>
              Retry secure reveal
            </Button>
            <Button onClick={() => void discard()}>Discard this identity and start over</Button>
          </div>
        </>
      )}
      {step === "reveal" && (
        <RecoveryPhraseReveal
          phraseWords={phraseWords}
          onConfirmed={() => void confirm()}
          onRetry={() => void reveal()}
          onDiscard={() => void discard()}
        />
      )}
      {step === "restore" && (
        <RestoreFromPhrase onRestored={() => setStep("restored")} onBack={() => setStep("choose")} />
      )}
      {step === "restored" && (
        <RestoredStep
          onPair={() => {
            // The hash is set before the handover, so the pairing page is already chosen when the
            // window goes on.
            window.location.hash = "#/vaults";
            onIdentityReady();
          }}
          onContinue={onIdentityReady}
        />
      )}
      {step === "waiting" && (
        <BrowserSignInWait
          onSignedIn={begin}
          onCancel={() => setStep("choose")}
          onContinueWithoutSignIn={begin}
        />
      )}
      {error && (
        <p className="field__error" role="alert">
          {error}
        </p>
      )}
    </main>
  );
}

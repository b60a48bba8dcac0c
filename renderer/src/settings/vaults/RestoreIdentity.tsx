/** The way to the restore form, for as long as this computer is paired with no other one. */
import { useState } from "react";
import { Button, StatusLine, useLoad } from "#ui/index.ts";
import { useSyncStatus } from "../../bars/useStatus.ts";
import { identityBridge } from "../../lib/bridge/index.ts";
import { useStepFocus } from "../../lib/focus.ts";
import { RestoreFromPhrase } from "../../onboarding/steps.tsx";
import { BACKUP_CHANGED } from "./useRecoveryBackedUp.ts";

/**
 * Leads from the offer to the form and on to a confirmation. Going back returns to the offer.
 */
export function RestoreIdentity({ onRestored }: { onRestored(): void }) {
  const { data: isPossible } = useLoad(identityBridge.canRestore, { revision: useSyncStatus() });
  // Undefined and "offer" draw the same content. They differ for useStepFocus: undefined is the
  // untouched start, while "offer" is a step the user came back to from the form.
  const [step, setStep] = useState<"offer" | "form" | "done">();
  const section = useStepFocus<HTMLElement>(step);
  // The "done" step is exempt because a finished restore can make canRestore turn false. Without
  // the exception the section would vanish together with its confirmation and the hint to pair
  // next.
  if (!isPossible && step !== "done") return null;

  // Runs after the form reports success. The step is set to "done" first, so the section stays in
  // place whatever the event and the parent's callback set off.
  const finish = () => {
    setStep("done");
    // The restored identity brings another phrase, so the backup state known until now may no
    // longer hold and has to be read again.
    window.dispatchEvent(new Event(BACKUP_CHANGED));
    onRestored();
  };

  return (
    <section ref={section} aria-label="Restore an identity">
      {step === "form" ? (
        <RestoreFromPhrase heading="h2" onRestored={finish} onBack={() => setStep("offer")} />
      ) : (
        <h2 className="heading">Already use Corvane on another computer?</h2>
      )}
      {step === "done" && (
        <StatusLine>
          Your identity was restored. Show a pairing code below to join your other devices.
        </StatusLine>
      )}
      {(step === undefined || step === "offer") && (
        <>
          <p className="lead">
            Enter that computer's recovery phrase here, on one of the two alone, then pair them below. What
            you have said on this computer moves along. The phrase takes the place of this computer's own. It
            does not open the encrypted exports that you have saved here: save them again afterwards.
          </p>
          <div>
            <Button onClick={() => setStep("form")}>Restore from a recovery phrase</Button>
          </div>
        </>
      )}
    </section>
  );
}

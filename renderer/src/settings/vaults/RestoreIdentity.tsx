/** The way to the restore form, for as long as this computer's identity is an unused one. */
import { useState } from "react";
import { Button, StatusLine, useLoad } from "#ui/index.ts";
import { identityBridge } from "../../lib/bridge/index.ts";
import { useStepFocus } from "../../lib/focus.ts";
import { RestoreFromPhrase } from "../../onboarding/steps.tsx";
import { BACKUP_CHANGED, useRecoveryBackedUp } from "./useRecoveryBackedUp.ts";

export function RestoreIdentity({ onRestored }: { onRestored(): void }) {
  const { data: isPossible } = useLoad(identityBridge.canRestore, { revision: useRecoveryBackedUp() });
  const [step, setStep] = useState<"offer" | "form" | "done">();
  const section = useStepFocus<HTMLElement>(step);
  if (!isPossible && step !== "done") return null;

  const finish = () => {
    setStep("done");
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
            This computer's identity holds nothing yet, so the one from your recovery phrase can take its
            place.
          </p>
          <div>
            <Button onClick={() => setStep("form")}>Restore from a recovery phrase</Button>
          </div>
        </>
      )}
    </section>
  );
}

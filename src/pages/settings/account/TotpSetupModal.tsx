/** Turns on sign-in with an authenticator app: scan, confirm one code, save the recovery codes. */
import { QRCodeSVG } from "qrcode.react";
import { useEffect, useRef, useState } from "react";
import { downloadText } from "#ui/helpers/download.ts";
import {
  Button,
  copyText,
  Dialog,
  LinkButton,
  LoadingState,
  Notice,
  useAction,
  useFlash,
} from "#ui/index.ts";
import { failureText } from "../../../lib/api/errors.ts";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { enableSecondFactor, startSecondFactorSetup } from "../api.ts";
import { ErrorLine } from "../parts/index.ts";
import { CODES_SHOWN_ONCE } from "../parts/texts.ts";
import { AuthenticatorCodeField, SHORTEST_CODE } from "./AuthenticatorCodeField.tsx";

const COPIED_SHOWN_MS = 2000;

/**
 * One key in two forms: `qr_url` is drawn for the app to scan, and `secret` is for typing in by
 * hand.
 */
interface Enrolment {
  secret: string;
  qr_url: string;
}

/**
 * Leads through three steps in one dialog and holds what must outlive a single step. The enrolment
 * is kept here and not in ScanStep, so that "Back" from the code shows the same key again instead
 * of asking for a new one, which would not match what the app has scanned. There is no way back
 * from the last step.
 */
export function TotpSetupModal({ onClose, onEnabled }: { onClose(): void; onEnabled(): void }) {
  const [step, setStep] = useState<"scan" | "verify" | "backup">("scan");
  const [enrolment, setEnrolment] = useState<Enrolment | null>(null);
  const [backupCodes, setBackupCodes] = useState<string[]>([]);
  const [error, setError] = useState("");
  // A ref outlasts the second run of effects that React's strict mode makes in development, and
  // changing it causes no render.
  const started = useRef(false);

  useEffect(() => {
    // Each request makes a new key, so one opening asks once.
    if (started.current) return;
    started.current = true;
    // A failure goes to ScanStep, which shows it in place of the loading state; without an
    // enrolment its "Next" button stays disabled.
    startSecondFactorSetup().then(
      (reply) => reply?.qr_url && setEnrolment(reply),
      (failure: unknown) => setError(failureText(failure, "Failed to start setup")),
    );
  }, []);

  // It lets a refusal pass through as an exception: `run` in VerifyStep catches it, and the dialog
  // stays on that step. Only an accepted code reaches the recovery codes.
  const enable = async (code: string) => {
    const reply = await enableSecondFactor(code);
    setBackupCodes(reply?.backup_codes ?? []);
    setStep("backup");
  };

  return (
    <Dialog
      open
      title="Set up two-factor authentication"
      // The recovery codes show just once; a slip of the mouse must not take them away.
      dismissible={step !== "backup"}
      onOpenChange={onClose}
    >
      <div className="stack">
        {step === "scan" && <ScanStep enrolment={enrolment} error={error} onNext={() => setStep("verify")} />}
        {step === "verify" && <VerifyStep enable={enable} onBack={() => setStep("scan")} />}
        {step === "backup" && (
          <BackupStep
            codes={backupCodes}
            onDone={() => {
              // The service has had the second factor on since the code was accepted, but the card
              // behind the dialog is told only now, when the user is finished with the codes.
              onEnabled();
              onClose();
            }}
          />
        )}
      </div>
    </Dialog>
  );
}

/**
 * Shows one of three things: the loading state, the code with its key, or the error. It holds no
 * state, so it can be unmounted and shown again without loss.
 */
function ScanStep({
  enrolment,
  error,
  onNext,
}: {
  enrolment: Enrolment | null;
  error: string;
  onNext(): void;
}) {
  return (
    <>
      <p>Scan this QR code with an authenticator app (Google Authenticator, Authy, 1Password, etc.).</p>
      {!enrolment && !error && <LoadingState label="Preparing the code…" />}
      {enrolment && (
        <>
          {/* Dark on light in every theme, with a full margin: many authenticator apps read nothing else. */}
          <QRCodeSVG
            className="qr-code"
            value={enrolment.qr_url}
            size={200}
            marginSize={4}
            role="img"
            aria-label="Two-factor authentication QR code"
          />
          <SecretKey secret={enrolment.secret} />
        </>
      )}
      <ErrorLine text={error} />
      <div className="dialog__foot">
        <Button variant="primary" disabled={!enrolment} onClick={onNext}>
          Next: verify code
        </Button>
      </div>
    </>
  );
}

/**
 * While hidden, the key is drawn as one dot for each character, so 8 characters give 8 dots and
 * the line keeps its length. "Copy" takes the real key in either case.
 */
function SecretKey({ secret }: { secret: string }) {
  const [shown, setShown] = useState(false);
  const [copied, setCopied] = useFlash(COPIED_SHOWN_MS);
  // The result of copying decides whether "Copied" shows, so a copy that failed doesn't claim
  // success. The label falls back to "Copy" after COPIED_SHOWN_MS.
  const copy = async () => setCopied(await copyText(secret));
  return (
    <div>
      <p>Or enter the key manually:</p>
      <div className="row">
        <code className="secret-key">{shown ? secret : "•".repeat(secret.length)}</code>
        <LinkButton onClick={() => setShown(!shown)}>{shown ? "Hide" : "Show"}</LinkButton>
        <LinkButton onClick={copy}>{copied ? "Copied" : "Copy"}</LinkButton>
      </div>
    </div>
  );
}

function VerifyStep({ enable, onBack }: { enable(code: string): Promise<void>; onBack(): void }) {
  const [code, setCode] = useState("");
  // This runs on each failure and does two things: it empties the field, so that the next code can
  // be typed straight away, and it returns the text for the error line.
  const { busy, error, run } = useAction((failure) => {
    setCode("");
    return failureText(failure, "Invalid code");
  });
  // The length is checked here as well as on the button, so a short code is never sent, however
  // the form is submitted. Five digits do nothing; six to eight are sent, and the field lets no
  // more in.
  const submit = () => code.length >= SHORTEST_CODE && run(() => enable(code));
  return (
    <form className="stack" onSubmit={onSubmit(submit)}>
      <p>Enter the 6-digit code from your authenticator app to confirm setup.</p>
      <AuthenticatorCodeField value={code} onChange={setCode} />
      <ErrorLine text={error} />
      <div className="dialog__foot">
        <Button onClick={onBack}>Back</Button>
        <Button
          variant="primary"
          type="submit"
          busy={busy && "Verifying..."}
          disabled={code.length < SHORTEST_CODE}
        >
          Enable two-factor authentication
        </Button>
      </div>
    </form>
  );
}

/**
 * The codes exist only in the modal's state, so leaving this step loses them. The dialog itself
 * already refuses to be dismissed here; registering them as unsaved changes covers the other ways
 * of leaving the page, and ends when "Done" unmounts this step.
 */
function BackupStep({ codes, onDone }: { codes: string[]; onDone(): void }) {
  useUnsavedChanges(true, CODES_SHOWN_ONCE);
  return (
    <>
      <Notice kind="success" role="status">
        Two-factor authentication enabled
      </Notice>
      <Notice kind="warning" title="Save your recovery codes">
        Store these somewhere safe. Each code can only be used once. If you lose access to your authenticator,
        these are your only way back in.
      </Notice>
      <ul className="recovery-codes">
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
      <div className="dialog__foot">
        <Button onClick={() => downloadText("corvane-recovery-codes.txt", codes.join("\n"))}>
          Download recovery codes
        </Button>
        <Button variant="primary" onClick={onDone}>
          Done
        </Button>
      </div>
    </>
  );
}

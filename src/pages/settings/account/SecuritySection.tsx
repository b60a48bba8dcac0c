/** The account's second factor and its password. */

import { Suspense, useState } from "react";
import { Button, Dialog, LoadingState, useAction, useLoad } from "#ui/index.ts";
import { LocalMailNote } from "../../../components/LocalMailNote.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { useSecondFactorCode } from "../../../components/useSecondFactorCode.tsx";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { disableSecondFactor, loadSecondFactor, loadUser, requestPasswordReset } from "../api.ts";
import { ErrorLine, SettingsCard, SettingsRow } from "../parts/index.ts";

/**
 * `lazyPart` is given a module with a default export, while the modal is a named one, hence the
 * wrapping. The dynamic import keeps the modal and its QR code renderer out of this module's
 * static imports; the `Suspense` in SecondFactorCard covers the wait.
 */
const TotpSetupModal = lazyPart(async () => ({
  default: (await import("./TotpSetupModal.tsx")).TotpSetupModal,
}));

/**
 * It is mounted only while it is open, so each opening starts with an empty field and no error.
 * The hook for the code supplies the field, its hint and the way to switch to another kind of
 * code; this dialog only sends the result.
 */
function Disable2faDialog({ onClose, onDisabled }: { onClose(): void; onDisabled(): void }) {
  const { busy, error, clearError, run } = useAction();
  const factor = useSecondFactorCode(clearError);

  const disable = async () => {
    // A refused code is emptied out of the field, and the dialog stays open with the error. The
    // card learns of the change only after the service has agreed.
    if (!(await run(() => disableSecondFactor(factor.code), "Invalid code"))) return factor.clear();
    onDisabled();
    onClose();
  };

  return (
    <Dialog open size="sm" title="Disable two-factor authentication" onOpenChange={onClose}>
      <form className="stack" onSubmit={onSubmit(disable)}>
        <p>{factor.kind === "app" ? "Enter your current authenticator code to confirm." : factor.hint}</p>
        {factor.field}
        <ErrorLine text={error} />
        {/* Whoever has lost the app needs this to set up another one before the recovery codes run out. */}
        <p className="note">{factor.otherWay}</p>
        <div className="dialog__foot">
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="danger-now"
            type="submit"
            busy={busy && "Disabling..."}
            disabled={!factor.isComplete}
          >
            Disable two-factor authentication
          </Button>
        </div>
      </form>
    </Dialog>
  );
}

/**
 * Which dialog is open is kept apart from the status, so a change of status doesn't close a dialog
 * by itself; each dialog calls `close`. After a success the card sets the new status directly and
 * doesn't load it again.
 */
function SecondFactorCard() {
  const { data, error, reload, setData } = useLoad(loadSecondFactor);
  const [dialog, setDialog] = useState<"enable" | "disable" | null>(null);
  const close = () => setDialog(null);
  // Loaded data wins over an error. With neither it is still loading, and with an error alone the
  // status is "Unknown". The button needs data as well, so that nobody is offered "Enable" while
  // the status isn't known.
  const state = data ? (data.enabled ? "Enabled" : "Disabled") : error ? "Unknown" : "Loading…";
  return (
    <SettingsCard title="Two-factor authentication">
      <SettingsRow
        label={state}
        hint={
          data?.enabled
            ? "Your account is protected with an authenticator app."
            : "Add an extra layer of security with an authenticator app."
        }
      >
        {data && (
          <Button onClick={() => setDialog(data.enabled ? "disable" : "enable")}>
            {data.enabled ? "Disable" : "Enable"}
          </Button>
        )}
      </SettingsRow>
      <QueryError error={error} what="the two-factor status" onRetry={reload} />
      {dialog === "enable" && (
        <Suspense fallback={<LoadingState inline />}>
          <TotpSetupModal onClose={close} onEnabled={() => setData({ enabled: true })} />
        </Suspense>
      )}
      {dialog === "disable" && (
        <Disable2faDialog onClose={close} onDisabled={() => setData({ enabled: false })} />
      )}
    </SettingsCard>
  );
}

/**
 * The password is never typed here: the card only has a link sent by email. It passes through
 * three views, loading, form and "Email sent", and the last one stays until the card is mounted
 * anew.
 */
function PasswordCard({ email }: { email: string }) {
  const user = useLoad(loadUser, { key: email });
  const [sent, setSent] = useState(false);
  const { busy, error, run } = useAction();
  // Only an explicit `false` means that there is no password. While the user loads, or if that
  // fails, the card speaks of changing one, and the title follows the same rule.
  const hasPassword = user.data?.has_password !== false;
  const title = hasPassword ? "Change password" : "Set a password";

  // The early returns must stay below all the hooks, as React needs the same hooks in the same
  // order on each render.
  if (user.loading) return <SettingsCard title={title} hint="Loading…" />;
  if (sent)
    return (
      <SettingsCard title={title}>
        <p role="status">
          Email sent to {email}. Follow the link to set {hasPassword ? "your new" : "a"} password.
        </p>
        <LocalMailNote />
      </SettingsCard>
    );
  // The button hands the result of `run` to `setSent`, so a failed request keeps this form in
  // place and shows the error above the button.
  return (
    <SettingsCard
      title={title}
      hint={
        hasPassword ? (
          <>
            We'll send a secure link to <strong>{email}</strong> to set a new password. Open it in this
            browser: then your API keys and saved vendor keys stay.
          </>
        ) : (
          "You signed in with a social provider and don't have a password yet. Set one to enable encrypted vault storage for API keys."
        )
      }
    >
      <ErrorLine text={error} />
      <div>
        <Button
          busy={busy && "Sending…"}
          onClick={async () => setSent(await run(() => requestPasswordReset(email), "Failed to send email"))}
        >
          {hasPassword ? "Send reset link" : "Set a password via email"}
        </Button>
      </div>
    </SettingsCard>
  );
}

/**
 * A password link needs an address to go to, so without an email only the second factor is shown.
 */
export function SecuritySection() {
  const email = authStore((state) => state.user?.email);
  return (
    <div className="settings-stack">
      <SecondFactorCard />
      {email && <PasswordCard email={email} />}
    </div>
  );
}

/** The sign-in page: another provider, e-mail and password, or the vault that an earlier sign-in left here. */
import { ArrowUpRight } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { Navigate, useNavigate, useSearchParams } from "react-router";
import { Notice, SvgIcon } from "#ui/index.ts";
import { EntryPage } from "../../components/EntryPage.tsx";
import { resolveApiBase } from "../../lib/api/base.ts";
import type { SessionUser } from "../../lib/api/types.ts";
import { config } from "../../lib/config.ts";
import { restoreEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { rememberNextPath, safeNextPath } from "../../lib/navigation/nextPath.ts";
import { fetchSessionUser } from "../../lib/session.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { useSiteConfig } from "../../lib/useSiteConfig.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { VaultSetupNeededDialog } from "../../lib/vault/lazyDialogs.ts";
import { clearLocalVault, getVaultEmail, hasLocalVault } from "../../lib/vault/localVault.ts";
import { needsVaultSetup } from "../../lib/vault/privateMode.ts";
import { sendLogin } from "./api.ts";
import { completePasswordSignIn, type SignInAttempt, userOf } from "./passwordSignIn.ts";
import { SecondFactorScreen } from "./SecondFactorScreen.tsx";
import { SignInForm } from "./SignInForm.tsx";
import { UnlockForm } from "./UnlockForm.tsx";

/**
 * Both forms and the second-factor screen end in onSignedIn, which either leads on to the next
 * path or first asks for the setup of a vault. The hooks stand above every early return, because
 * React needs the same ones at each render.
 */
export function LoginPage() {
  const navigate = useNavigate();
  const [query] = useSearchParams();
  const next = safeNextPath(query.get("next"));
  // A vault from before a reset of the password opens with the old one alone.
  const isUsable = () => hasLocalVault() && getVaultEmail() && !query.has("reset");
  // The function form reads the vault at the first render only. Later changes of mode go through
  // signInAgain, so clearing the vault does not by itself switch the form.
  const [mode, setMode] = useState(() => (isUsable() ? "unlock" : "login"));
  const [notice, setNotice] = useState("");
  const [email, setEmail] = useState("");
  // Holds the first attempt, with its request, while the code of the second factor is asked for.
  const [secondStep, setSecondStep] = useState<SignInAttempt | null>(null);
  const [vaultNeeded, setVaultNeeded] = useState(false);
  const site = useSiteConfig();
  // Compared with false itself, so that a site configuration without this value does not lead to
  // the sign-up page.
  const hasNoAccounts = site.invite_only === false;

  // Keeps the path outside this page's address as well, since a sign-in through another provider
  // comes back on the callback page, which asks for it with takeNextPath.
  useEffect(() => rememberNextPath(next), [next]);
  useEffect(() => {
    // Wakes the service while the user is still typing.
    fetch(`${resolveApiBase()}/health`, { credentials: "include" })
      .then((reply) => reply.text())
      .catch(() => {});
  }, []);

  // The remembered path is emptied first, so that it does not steer a later sign-in. Replacing the
  // entry keeps the login page out of the way of the Back button.
  const goOn = useCallback(() => {
    rememberNextPath("");
    void navigate(next, { replace: true });
  }, [navigate, next]);

  // Another tab may have signed in, and this browser has the key: then there is nothing to ask for.
  const isLocked = mode === "unlock";
  useEffect(() => {
    // The cleanup sets this to false. It is looked at after the last wait, so an answer that comes
    // after the page has gone, or after the mode has changed, neither signs in nor navigates.
    let isShown = isLocked;
    const enter = async () => {
      const user = isLocked && (await fetchSessionUser());
      if (!user) return;
      // The device is claimed for this user before the key is restored, so what is restored is
      // looked for under the right account. Without a key the unlock form simply stays.
      await claimDeviceFor(user);
      if (!(await restoreEncryptionKey()) || !isShown) return;
      authStore.getState().login(user);
      goOn();
    };
    void enter();
    return () => {
      isShown = false;
    };
  }, [isLocked, goOn]);

  const onSignedIn = async (user: SessionUser) => {
    if (await needsVaultSetup(user)) setVaultNeeded(true);
    else goOn();
  };

  // The address has to be read before the vault is cleared, so that the sign-in form can still be
  // filled with it. The message becomes the notice of that form.
  const signInAgain = (message = "") => {
    setEmail(getVaultEmail() ?? "");
    clearLocalVault();
    setNotice(message);
    setMode("login");
  };

  // The service's own redirect never sees a move inside the app. Who just deleted the last account wants no new one.
  if (hasNoAccounts && !query.has("deleted"))
    return <Navigate replace to={{ pathname: "/register", search: query.toString() }} />;
  // This has to come before the test of secondStep, which is not reset after a successful code.
  // The other way round, the second-factor screen would stay and the dialog would never show.
  if (vaultNeeded) return <VaultSetupNeededDialog onResolved={goOn} />;
  if (secondStep) {
    return (
      <SecondFactorScreen
        otherwise="Sign-in failed"
        verify={async (code) => {
          // Sends the whole first request again with the code added. The same attempt then goes to
          // completePasswordSignIn, so the password need not be typed twice. A failure is thrown
          // on to the second-factor screen.
          const user = userOf(await sendLogin({ ...secondStep.request, totp_code: code }));
          await completePasswordSignIn(user, secondStep);
          await onSignedIn(user);
        }}
      />
    );
  }
  return (
    <EntryPage
      branded
      footer={
        <>
          <p>Private mode is zero-knowledge — its key never leaves this device</p>
          <a href={config.productSite} target="_blank" rel="noopener noreferrer">
            Built on Driftwell <SvgIcon of={ArrowUpRight} small />
          </a>
        </>
      }
    >
      {query.has("deleted") && (
        <Notice role="status" className="entry__done">
          Your account was deleted.
        </Notice>
      )}
      {query.has("ended") && (
        <Notice role="status" className="entry__done">
          Your session has ended. Sign in to go on where you were.
        </Notice>
      )}
      {query.has("reset") && (
        <Notice role="status" className="entry__done">
          Your new password is set.
        </Notice>
      )}
      {mode === "unlock" ? (
        <UnlockForm onSecondStep={setSecondStep} onSignedIn={onSignedIn} onSignInAgain={signInAgain} />
      ) : (
        <SignInForm
          providers={site.providers}
          notice={notice}
          lastEmail={email}
          next={next}
          onSecondStep={setSecondStep}
          onSignedIn={onSignedIn}
        />
      )}
    </EntryPage>
  );
}

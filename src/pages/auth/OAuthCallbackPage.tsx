/** Finishes a sign-in that went through Google or GitHub. */
import { useEffect, useRef, useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { CenteredSpinner } from "#ui/index.ts";
import { EntryError, EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { failureCode, failureText } from "../../lib/api/errors.ts";
import { config } from "../../lib/config.ts";
import { DEFAULT_NEXT_PATH, takeNextPath } from "../../lib/navigation/nextPath.ts";
import { setSimpleHome } from "../../lib/preferences/simpleHome.ts";
import { enterSession } from "../../lib/session.ts";
import { staySignedIn } from "../../lib/stores/lastUser.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { VaultSetupNeededDialog } from "../../lib/vault/lazyDialogs.ts";
import { needsVaultSetup } from "../../lib/vault/privateMode.ts";
import { exchangeOAuthCode, type OAuthAnswer, verifyOAuthSecondFactor } from "./api.ts";
import { SecondFactorScreen } from "./SecondFactorScreen.tsx";

/**
 * The code may be given as undefined because failureCode finds none in some failures. It chooses
 * which way out OAuthFailure offers.
 */
interface Failure {
  text: string;
  code?: string | undefined;
  /** Where the sign-in was to lead, for another try. */
  target?: string;
}

export function OAuthCallbackPage() {
  const navigate = useNavigate();
  const [query] = useSearchParams();
  const [failure, setFailure] = useState<Failure | null>(null);
  // Set when the service wants a second factor. The target travels with the token, so the path
  // that was read before the exchange is still known once the code has been entered.
  const [pending, setPending] = useState<{ token: string; target: string } | null>(null);
  // Holds the path to go to after the vault dialog, with null for no dialog. It is a path rather
  // than a flag because the destination is worked out inside finish.
  const [vaultNeededFor, setVaultNeededFor] = useState<string | null>(null);
  const started = useRef(false);

  // Shared by the exchange and the second factor. It throws when the answer has no user, and its
  // caller decides how that is shown: exchange turns it into a failure page, while the
  // second-factor screen receives it through verify.
  const finish = async (answer: OAuthAnswer | undefined, target: string) => {
    if (!answer?.user) throw new Error("OAuth sign-in failed");
    const { user, isNewUser } = answer;
    if (isNewUser) setSimpleHome(true);
    await claimDeviceFor(user);
    staySignedIn();
    // The session is entered before the question about the vault is asked, so the user is already
    // signed in while the dialog is open.
    await enterSession(user);
    // An invitation or the window's sign-in is what the account was made for.
    const destination = isNewUser && target === DEFAULT_NEXT_PATH ? "/welcome" : target;
    if (await needsVaultSetup(user)) setVaultNeededFor(destination);
    else void navigate(destination, { replace: true });
  };

  const exchange = async () => {
    const code = query.get("code");
    const state = query.get("state");
    // Without both values there is nothing to exchange. This failure has no target, so its link
    // leads to the plain login page.
    if (!code || !state) {
      setFailure({ text: "Missing authorization code" });
      return;
    }
    // Read before the request, so that success, second factor and failure all work with the same
    // path.
    const target = takeNextPath(query.get("next"));
    try {
      const answer = await exchangeOAuthCode({ code, state });
      // An answer that asks for a second factor does not finish the sign-in. It gives a pending
      // token, which goes back to the service together with the code.
      if (answer?.requires_2fa) setPending({ token: answer.pending_token ?? "", target });
      else await finish(answer, target);
    } catch (error) {
      setFailure({ text: failureText(error, "OAuth sign-in failed"), code: failureCode(error), target });
    }
  };

  // A code works once, so the exchange must not run again with a later render.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (started.current) return;
    started.current = true;
    void exchange();
  }, []);

  // Tested before pending, which stays set after a correct code. In the other order the
  // second-factor screen would hide the dialog.
  if (vaultNeededFor !== null) {
    return <VaultSetupNeededDialog onResolved={() => navigate(vaultNeededFor)} />;
  }
  if (pending) {
    return (
      <SecondFactorScreen
        otherwise="Verification failed"
        verify={async (totp_code) => {
          const body = { pending_token: pending.token, totp_code };
          await finish(await verifyOAuthSecondFactor(body), pending.target);
        }}
      />
    );
  }
  if (failure) return <OAuthFailure {...failure} />;
  return (
    <main className="entry">
      <CenteredSpinner label="Completing sign in..." />
    </main>
  );
}

function OAuthFailure({ text, code = "", target }: Failure) {
  // Carries the target into the next try, encoded as a query value: "/invite/abc" becomes
  // "/login?next=%2Finvite%2Fabc". The ways out are plain links, so the next page loads afresh and
  // keeps nothing of this attempt.
  const login = target ? `/login?next=${encodeURIComponent(target)}` : "/login";
  return (
    <EntryPage branded>
      {code === "invite_required" ? (
        <>
          <EntryHead title="Invite only">
            Corvane is currently in closed alpha. Sign up with the exact email address that was invited, or
            request access below.
          </EntryHead>
          <div className="entry__ways">
            <a className="button button--primary" href={login}>
              Sign in with invited email
            </a>
            <a
              className="button"
              href={config.contactAddress ? `mailto:${config.contactAddress}` : "/request-access"}
            >
              Request alpha access
            </a>
          </div>
        </>
      ) : (
        <>
          <EntryError>{text}</EntryError>
          <div className="entry__buttons">
            <a className="button" href={login}>
              {code === "account_exists_password" ? "Sign in with password" : "Back to sign-in"}
            </a>
          </div>
        </>
      )}
    </EntryPage>
  );
}

/** The sign-up page. The password never leaves the browser, as at every later sign-in. */
import { useEffect, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { sessionStore } from "#ui/helpers/storage.ts";
import { Button, Checkbox, Notice, TextField, useAction } from "#ui/index.ts";
import { DerivingKeys, EntryError } from "../../components/EntryPage.tsx";
import { ApiError, failureCode, failureText } from "../../lib/api/errors.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { clearEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { toBase64 } from "../../lib/crypto/encoding.ts";
import { rememberNextPath, takeNextPath } from "../../lib/navigation/nextPath.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { setSimpleHome } from "../../lib/preferences/simpleHome.ts";
import { reportSignUp } from "../../lib/signUpEvent.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { staySignedIn } from "../../lib/stores/lastUser.ts";
import { TESTER_PENDING_KEY } from "../../lib/testerPending.ts";
import { useSiteConfig } from "../../lib/useSiteConfig.ts";
import { useTranslatablePage } from "../../lib/useTranslatablePage.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { removeLocalVaultRecord } from "../../lib/vault/localVault.ts";
import { registerAccount } from "./api.ts";
import { newPasswordError } from "./newPassword.ts";
import { ParentalConsent } from "./ParentalConsent.tsx";
import { deviceFields, keepPasswordKey, userOf } from "./passwordSignIn.ts";
import { useScrubbedToken } from "./useScrubbedToken.ts";
import { WaysIn } from "./WaysIn.tsx";

/** The code that a parent needs, from either place where the service may put it. */
function consentTokenOf(failure: unknown): string {
  // A failure of another kind, such as a lost connection, has no body to look into. The nested
  // place goes first: with "x" there and "y" at the top the result is "x", and with neither it is
  // an empty string.
  if (!(failure instanceof ApiError)) return "";
  const body = failure.body as { consent_token?: string; error?: { details?: { consent_token?: string } } };
  return body.error?.details?.consent_token ?? body.consent_token ?? "";
}

export function RegisterPage() {
  useTranslatablePage();
  const navigate = useNavigate();
  const site = useSiteConfig();
  const [params] = useSearchParams();
  const next = params.get("next");
  // An invitation may also come as its own query value, apart from one that is part of the next
  // path.
  const invitedBy = useScrubbedToken(params.get("invitation") ?? undefined, "/register");
  // An invitation to a space or a whiteboard leads back to its own page afterwards.
  const invitation = invitedBy || /^\/(?:invite|join)\/([\w-]+)/.exec(next ?? "")?.[1];
  // Someone who signs up through a provider leaves this page, and the callback page then asks for
  // the remembered path.
  useEffect(() => {
    if (next) rememberNextPath(next);
  }, [next]);
  const [email, setEmail] = useState("");
  const [password, setPassword] = useState("");
  // A date in the form 2001-02-03, or an empty string when left out, in which case the field is
  // not sent at all.
  const [dateOfBirth, setDateOfBirth] = useState("");
  const [rememberMe, setRememberMe] = useState(false);
  const [notInvited, setNotInvited] = useState(false);
  // Null means that no consent was asked for. An empty string means that it was, but that no code
  // came with the answer, so the notice must be shown in both of the cases that are not null.
  const [consentToken, setConsentToken] = useState<string | null>(null);
  const [deriving, setDeriving] = useState(false);
  // Two failures have a notice of their own, so they return an empty text and the line for errors
  // stays blank. The others return a message, and the bare word "Conflict" is replaced by one that
  // says what is wrong.
  const { busy, error, setError, run } = useAction((failure) => {
    const code = failureCode(failure)?.toLowerCase();
    if (code === "parental_consent_required") setConsentToken(consentTokenOf(failure));
    else if (code === "invite_required") setNotInvited(true);
    else {
      const message = failureText(failure, "The account could not be created. Please try again.");
      return message === "Conflict" ? "Email already registered" : message;
    }
    return "";
  });

  // The account is created first and this browser is changed afterwards, so a refused sign-up
  // leaves the vault and key of an earlier user untouched. After that the order matters: old keys
  // go, the device is claimed, the new key is kept, and only then does the store learn of the
  // user.
  const register = async () => {
    setDeriving(true);
    // Normalised so that the same password gives the same key however a keyboard composes its
    // accents. The same form is handed to keepPasswordKey below.
    const secret = password.normalize("NFC");
    // The flag is cleared by finally, so the sign that keys are being derived goes away after a
    // failure too.
    const keys = await deriveSignInKeys(secret).finally(() => setDeriving(false));
    const answer = await registerAccount({
      email,
      authKeyHex: keys.authKeyHex,
      argon2Salt: toBase64(keys.salt),
      encryption_mode: "shared",
      ...deviceFields(),
      rememberMe,
      ...(dateOfBirth ? { date_of_birth: dateOfBirth } : {}),
      ...(invitation && { invitation }),
    });
    const user = userOf(answer);
    // Whoever used this browser before leaves no key for the new account to encrypt with.
    removeLocalVaultRecord();
    await clearEncryptionKey();
    // It is forgotten with all else of an account that was here before.
    const target = takeNextPath(next, "");
    await claimDeviceFor(user);
    rememberNextPath(target);
    if (rememberMe) staySignedIn();
    // Has to follow the removal of the old vault and key above, which would otherwise take the new
    // ones with them.
    await keepPasswordKey(email, secret, keys);
    // Comes after the key is in place, so that whatever reacts to the sign-in can already encrypt.
    authStore.getState().login(user);
    reportSignUp();
    sessionStore.set(TESTER_PENDING_KEY, "1");
    setSimpleHome(true);
    void navigate("/tester-accept");
  };

  // Checks the password before anything is derived or sent. An earlier request for consent is
  // taken down, and comes back with a new code if the service asks again.
  const submit = () => {
    const problem = newPasswordError(password);
    if (problem) return setError(problem);
    setConsentToken(null);
    void run(register);
  };

  return (
    <main className="entry">
      <header>
        <h1 className="moment entry__name">Corvane</h1>
        <p className="lead">Your AI tools, one memory</p>
      </header>
      {site.invite_only && (
        <Notice className="entry__notice">
          <p>
            <b>Private alpha</b> — registration needs an invitation, which anyone can{" "}
            <Link to="/request-access">request</Link>
            {site.operator_decides ? ". Whoever runs this service decides." : " and gets at once."} Use the
            email address you were invited with to sign up.
          </p>
        </Notice>
      )}
      {notInvited && (
        <Notice className="entry__notice" kind="warning" role="alert" title="Invite only">
          <p>
            The email address you used was not invited to the alpha. Make sure you sign up with the exact
            email that received your invite.
          </p>
          <p className="entry__buttons">
            <Button small onClick={() => setNotInvited(false)}>
              Try a different email
            </Button>
            <Link className="button button--s" to="/request-access">
              Request alpha access
            </Link>
          </p>
        </Notice>
      )}
      <section className="plate">
        <WaysIn title="Create account" providers={site.providers} summary="Sign up with email instead">
          <form className="entry__form" onSubmit={onSubmit(submit)}>
            <TextField
              label="Email"
              type="email"
              autoComplete="email"
              required
              value={email}
              onChange={(event) => setEmail(event.target.value)}
            />
            <TextField
              label="Password"
              type="password"
              autoComplete="new-password"
              placeholder="12+ characters"
              required
              value={password}
              onChange={(event) => setPassword(event.target.value)}
            />
            <TextField
              label={
                <>
                  Date of birth <i>(optional)</i>
                </>
              }
              type="date"
              max={new Date().toISOString().slice(0, 10)}
              value={dateOfBirth}
              onChange={(event) => setDateOfBirth(event.target.value)}
            />
            <Checkbox checked={rememberMe} onChange={(event) => setRememberMe(event.target.checked)}>
              Remember me on this device
            </Checkbox>
            {consentToken !== null && <ParentalConsent token={consentToken} />}
            <DerivingKeys active={deriving} />
            <EntryError>{error}</EntryError>
            <Button variant="send" type="submit" busy={busy && "Creating account..."}>
              Create account
            </Button>
          </form>
        </WaysIn>
        <p className="entry__after note">
          Have an account?{" "}
          <Link to={next ? `/login?next=${encodeURIComponent(next)}` : "/login"}>Sign in</Link>
        </p>
      </section>
      <footer className="note">
        <p>Your conversations are stored securely and used to power smarter context.</p>
      </footer>
    </main>
  );
}

/**
 * Signs the desktop application in: under this browser's session it gets tokens of its own, which go to the port on
 * this machine where the desktop is waiting for them. They are kept nowhere here.
 */
import { LockKeyhole } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { Button, LinkButton, LoadingState, Notice } from "#ui/index.ts";
import { EntryIcon, EntryPage } from "../../components/EntryPage.tsx";
import { failureStatus, failureText } from "../../lib/api/errors.ts";
import { refreshSession } from "../../lib/api/sessionRefresh.ts";
import type { ApiRequestOptions, SessionUser } from "../../lib/api/types.ts";
import { createLatestOnly } from "../../lib/latestOnly.ts";
import { rememberNextPath } from "../../lib/navigation/nextPath.ts";
import { finishSaving, signOutByHand } from "../../lib/signOut.ts";
import { issueTrayTokens, loadSessionUser } from "./api.ts";

const MISSING = "Missing port or nonce. Open this link from Corvane Desktop.";
/** Browsers ask before a site may reach a program on this device, and give no reason where it may not. */
const NOT_WAITING =
  "Corvane Desktop no longer waits for this sign-in, or your browser keeps this site from reaching it. Beside the site's address, allow it to reach apps on this device and the local network. Then choose “Sign in” in Corvane Desktop again.";

/**
 * Each name stands for one view of the page. The user exists just in "confirming", so the compiler
 * refuses to show an account, or to offer Authorize for it, in another state.
 */
type State =
  | { name: "checking" | "need_login" | "posting" | "done" }
  | { name: "confirming"; user: SessionUser }
  | { name: "error"; text: string };

/**
 * The tests run in order and the first match wins. "X11; Linux x86_64" fails the first two and
 * gives "Linux device"; a text with none of the three words gives "Unknown device". The same label
 * is shown in the question and sent to the desktop, so both agree.
 */
export function deviceLabel(userAgent = navigator.userAgent): string {
  if (userAgent.includes("Windows")) return "Windows device";
  if (userAgent.includes("Mac")) return "Mac";
  return userAgent.includes("Linux") ? "Linux device" : "Unknown device";
}

/** Only a port: anything more would send the tokens to another address of this machine. */
const isPort = (text: string) => /^\d{1,5}$/.test(text) && Number(text) >= 1 && Number(text) <= 65_535;

/** Renews the session itself: the client would leave for the sign-in page and forget the desktop. */
async function underSession<T>(ask: (options: ApiRequestOptions) => Promise<T>): Promise<T> {
  // Turns off the client's own handling of a 401, which is taken over in the catch below.
  const options = { retry401: false };
  try {
    // The await matters: returning the bare promise would let a rejection pass by this catch, and
    // no renewal would happen.
    return await ask(options);
  } catch (failure) {
    // The session is renewed for a 401 and no other failure, since the second test isn't evaluated
    // otherwise. If the renewal doesn't succeed, the caller gets the original failure.
    if (failureStatus(failure) !== 401 || !(await refreshSession()).ok) throw failure;
    // One repeat with the same options. A second 401 goes to the caller, so this can't loop.
    return ask(options);
  }
}

async function findUser(): Promise<SessionUser | null> {
  // A failure of any kind, a lost connection included, is treated as nobody signed in. The page
  // then offers the sign-in instead of an error.
  const reply = await underSession(loadSessionUser).catch(() => null);
  // The reply is either the user itself or an object that holds it under `user`; both forms end up
  // as the same value.
  const user = reply?.user ?? reply;
  // An object with neither an id nor an email is no account that could be shown for confirmation,
  // so it counts as nobody.
  return user?.id || user?.email ? user : null;
}

/**
 * Gets the tokens first and posts them to the desktop second, with the same nonce in both
 * requests. The port must have passed isPort before, because it is put into the address as it is;
 * the effect of the page sees to that by reaching "confirming" with a usable port alone.
 */
async function handOver(port: string, nonce: string): Promise<void> {
  const tokens = await underSession((options) => issueTrayTokens(nonce, options));
  // Stops before anything is posted to the local port. A missing refresh token is accepted and
  // sent as null.
  if (!tokens?.accessToken)
    throw new Error("Corvane did not issue a sign-in for Corvane Desktop. Please try again.");
  const response = await fetch(`http://127.0.0.1:${port}/callback`, {
    method: "POST",
    credentials: "omit",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({
      accessToken: tokens.accessToken,
      refreshToken: tokens.refreshToken ?? null,
      nonce,
      deviceName: deviceLabel(),
    }),
  }).catch((cause) => {
    // fetch rejects when there is no response at all, for instance when nothing listens on the
    // port or the browser blocks the request. The original error is kept as the cause.
    throw new Error(NOT_WAITING, { cause });
  });
  // An HTTP error status does not make fetch reject, so a refusal by the desktop has to be
  // recognised here.
  if (!response.ok) throw new Error(`Corvane Desktop rejected the callback: ${await response.text()}`);
}

/**
 * The effect checks the link and looks for a user, which leads to "confirming", "need_login" or
 * "error". Tokens are requested after a click on Authorize and not before, so opening the link
 * hands nothing over.
 */
export function TrayAuthorizePage() {
  const [query] = useSearchParams();
  const port = query.get("port") ?? "";
  const nonce = query.get("nonce") ?? "";
  const complete = port !== "" && nonce !== "";
  // Both values are encoded so that they survive the detour through the sign-in page: a nonce
  // "a&b" becomes "a%26b" and does not split into two parameters.
  const returnPath = complete
    ? `/auth/local?port=${encodeURIComponent(port)}&nonce=${encodeURIComponent(nonce)}`
    : "/auth/local";
  const [state, setState] = useState<State>({ name: "checking" });
  // createLatestOnly is passed as initialiser, so one instance serves the page for as long as it
  // is mounted.
  const [latest] = useState(createLatestOnly);
  const navigate = useNavigate();

  useEffect(() => {
    // Begun before the link is checked, so an answer still on its way for an earlier link is
    // outdated even when the new link is unusable.
    const isCurrent = latest.begin();
    if (!complete || !isPort(port)) {
      const text = complete
        ? "This link names no usable port. Start the sign-in again from Corvane Desktop."
        : MISSING;
      setState({ name: "error", text });
      return;
    }
    setState({ name: "checking" });
    void findUser().then((user) => {
      // Without this an outdated lookup could replace the state of the current link.
      if (!isCurrent()) return;
      if (!user) rememberNextPath(returnPath);
      setState(user ? { name: "confirming", user } : { name: "need_login" });
    });
    // As the effect's cleanup this runs when the link changes or the page goes away, and a lookup
    // still running then sets no state.
    return latest.withdraw;
  }, [complete, port, returnPath, latest]);

  const authorize = useCallback(async () => {
    // Leaving "confirming" also removes the Authorize button, so a second click can't request
    // another set of tokens meanwhile.
    setState({ name: "posting" });
    try {
      await handOver(port, nonce);
      setState({ name: "done" });
    } catch (failure) {
      setState({ name: "error", text: failureText(failure, "Corvane Desktop could not be reached.") });
    }
  }, [port, nonce]);

  /** Two people may share a browser, which mostly stays signed in for the one who used it last. */
  async function changeAccount() {
    // Must come before the sign-out. When it yields false, the user stays signed in and the
    // question stays on the screen.
    if (!(await finishSaving())) return;
    await signOutByHand();
    // The return path carries port and nonce, so the other account arrives at the same question
    // for the same waiting desktop.
    await navigate(`/login?next=${encodeURIComponent(returnPath)}`);
  }

  return (
    <EntryPage>
      <EntryIcon of={LockKeyhole} />
      <h1 className="title">Corvane Desktop</h1>
      {state.name === "checking" && <LoadingState label="Checking session…" />}
      {state.name === "posting" && <LoadingState label="Authorizing…" />}
      {state.name === "need_login" && (
        <>
          <p className="lead">Sign in to your Corvane account first, then return to this page.</p>
          <Link
            className="button button--primary"
            to={`/login?next=${encodeURIComponent(returnPath)}`}
            onClick={() => rememberNextPath(returnPath)}
          >
            Sign in →
          </Link>
        </>
      )}
      {state.name === "confirming" && (
        <>
          <p className="lead">
            Authorize <b>Corvane Desktop</b> to access this account on <b>{deviceLabel()}</b>?
          </p>
          {state.user.email && <p className="named">{state.user.email}</p>}
          <p className="entry__after note">
            It will be able to sync your contexts and capture conversations on this device. You can revoke
            access at any time from Settings → Security and devices. If your browser asks whether this site
            may reach apps on this device or the local network, allow it: else Corvane Desktop can't be signed
            in.
          </p>
          <p className="entry__after note">
            Not you? <LinkButton onClick={() => void changeAccount()}>Use another account</LinkButton>
          </p>
          <div className="entry__buttons">
            <Button onClick={() => window.close()}>Cancel</Button>
            <Button variant="send" onClick={authorize}>
              Authorize
            </Button>
          </div>
        </>
      )}
      {state.name === "done" && (
        <Notice kind="success" role="status" title="Authorized!">
          Corvane Desktop is now signed in. You can close this tab.
        </Notice>
      )}
      {state.name === "error" && (
        <>
          <Notice kind="error" role="alert" title="Something went wrong">
            {state.text}
          </Notice>
          <div className="entry__buttons">
            <Button onClick={() => window.location.reload()}>Try again</Button>
          </div>
        </>
      )}
    </EntryPage>
  );
}

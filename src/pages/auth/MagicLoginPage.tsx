/** Signs in with a one-time link. */
import { CircleCheck, CircleX, KeyRound } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import { useNavigate, useParams } from "react-router";
import { Button } from "#ui/index.ts";
import { EntryHead, EntryIcon, EntryPage } from "../../components/EntryPage.tsx";
import { failureCode, failureText } from "../../lib/api/errors.ts";
import { config } from "../../lib/config.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { staySignedIn } from "../../lib/stores/lastUser.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { sendMagicLogin } from "./api.ts";
import { useScrubbedToken } from "./useScrubbedToken.ts";

const SUCCESS_SHOWN_MS = 800;
/**
 * Serves as the error for an answer without a user, and as the text for failures that bring none
 * of their own.
 */
const NOT_VALID = "This link is invalid or has already been used.";

/**
 * The object form stands for a failure. With mustConfirm it is a question instead, which the user
 * can answer by signing in after all.
 */
type State = "loading" | "done" | { failure: string; mustConfirm?: boolean };

export function MagicLoginPage() {
  const navigate = useNavigate();
  const token = useScrubbedToken(useParams().token, "/magic-login");
  const [state, setState] = useState<State>("loading");
  const started = useRef(false);

  // Called first without confirmation. If the service answers with "confirm_account", the page
  // asks whose account it is, and the button calls this again with the same token and true.
  const signIn = useCallback(
    async (isConfirmed: boolean) => {
      if (!token) return setState({ failure: "Invalid magic link." });
      // Takes the question away during the second call, and with it the button that could send it
      // once more.
      setState("loading");
      try {
        const answer = await sendMagicLogin(token, isConfirmed);
        if (!answer?.user) throw new Error(NOT_VALID);
        // The device is claimed before the store learns of the user, so that no part of the app
        // meets the new account with the previous one's data still in place.
        await claimDeviceFor(answer.user);
        staySignedIn();
        authStore.getState().login(answer.user);
        setState("done");
        // Replaces the entry in the history, so that Back does not return to a link that has been
        // used.
        setTimeout(() => navigate("/app", { replace: true }), SUCCESS_SHOWN_MS);
      } catch (failure) {
        const mustConfirm = failureCode(failure) === "confirm_account";
        setState({ failure: failureText(failure, NOT_VALID), mustConfirm });
      }
    },
    [token, navigate],
  );

  // The link works once, but signIn is a new function whenever the token or navigate changes, and
  // React's strict mode runs effects twice in development. The ref lets only the first run send
  // the token.
  useEffect(() => {
    if (started.current) return;
    started.current = true;
    void signIn(false);
  }, [signIn]);

  if (typeof state === "object" && state.mustConfirm)
    return (
      <EntryPage>
        <EntryIcon of={KeyRound} />
        <EntryHead level={1} title="Is this your account?">
          {state.failure}
        </EntryHead>
        <div className="entry__buttons">
          <a className="button" href={config.webOrigin}>
            Cancel
          </a>
          <Button variant="send" onClick={() => signIn(true)}>
            Sign in
          </Button>
        </div>
      </EntryPage>
    );
  // Reached only when there is nothing to confirm. An object here is a plain failure, whose text
  // becomes the line under the heading.
  const [Icon, heading, line] =
    state === "loading"
      ? ([KeyRound, "Signing you in…", "Just a moment…"] as const)
      : state === "done"
        ? ([CircleCheck, "Signed in!", "Redirecting to Corvane…"] as const)
        : ([CircleX, "Link not valid", state.failure] as const);
  return (
    <EntryPage>
      <EntryIcon of={Icon} />
      <div role={typeof state === "object" ? "alert" : "status"}>
        <h1 className="title">{heading}</h1>
        <p className="lead">{line}</p>
      </div>
      {typeof state === "object" && <a href={config.webOrigin}>Go to Corvane →</a>}
    </EntryPage>
  );
}

/** Signs in with a one-time link. */
import { CircleCheck, CircleX, KeyRound } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useNavigate, useParams } from "react-router";
import { EntryIcon, EntryPage } from "../../components/EntryPage.tsx";
import { failureText } from "../../lib/api/errors.ts";
import { config } from "../../lib/config.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { sendMagicLogin } from "./api.ts";
import { useScrubbedToken } from "./useScrubbedToken.ts";

const SUCCESS_SHOWN_MS = 800;
const NOT_VALID = "This link is invalid or has already been used.";

export function MagicLoginPage() {
  const navigate = useNavigate();
  const token = useScrubbedToken(useParams().token, "/magic-login");
  const [state, setState] = useState<"loading" | "done" | { failure: string }>("loading");
  const started = useRef(false);

  useEffect(() => {
    if (started.current) return;
    started.current = true;
    const signIn = async () => {
      if (!token) return setState({ failure: "Invalid magic link." });
      try {
        const answer = await sendMagicLogin(token);
        if (!answer?.user) throw new Error(NOT_VALID);
        await claimDeviceFor(answer.user);
        authStore.getState().login(answer.user);
        setState("done");
        setTimeout(() => navigate("/app", { replace: true }), SUCCESS_SHOWN_MS);
      } catch (failure) {
        setState({ failure: failureText(failure, NOT_VALID) });
      }
    };
    void signIn();
  }, [token, navigate]);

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

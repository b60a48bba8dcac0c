/** Confirms an e-mail address with the token of a link, or waits for that link. */
import { useEffect, useRef, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { Button, LoadingState } from "#ui/index.ts";
import { EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { LocalMailNote } from "../../components/LocalMailNote.tsx";
import { ApiError, failureText } from "../../lib/api/errors.ts";
import { resendVerification, verifyEmail } from "./api.ts";

/**
 * How long the success message stays before the chat opens, in milliseconds: 1.5 seconds.
 */
const SUCCESS_SHOWN_MS = 1500;

export function VerifyEmailPage() {
  const [query] = useSearchParams();
  // A missing and an empty token both count as none, so "/verify-email" and "/verify-email?token="
  // show the waiting page and send no request.
  const token = query.get("token");
  return <EntryPage>{token ? <VerifyEmailTokenCheck token={token} /> : <VerifyEmailPending />}</EntryPage>;
}

/**
 * Sends the token once on mounting and moves from "loading" to one of three results. A failure
 * other than expiry keeps its text, together with whether signing in would help.
 */
function VerifyEmailTokenCheck({ token }: { token: string }) {
  const navigate = useNavigate();
  const [state, setState] = useState<
    "loading" | "success" | "expired" | { failure: string; needsSignIn: boolean }
  >("loading");
  // A ref and not state: it changes at once, without a render, and is still set when React runs
  // the effect again, as Strict Mode does in development.
  const started = useRef(false);

  useEffect(() => {
    // The token is spent by the first request.
    if (started.current) return;
    started.current = true;
    // Both handlers go into one `then`, so an error thrown while handling the success isn't
    // reported as a failed verification.
    verifyEmail(token).then(
      () => {
        setState("success");
        setTimeout(() => navigate("/app/chat"), SUCCESS_SHOWN_MS);
      },
      (failure: unknown) => {
        // Expiry is recognised by the code in the body and not by the status, and is tested before
        // the 403 is considered.
        const isExpired = failure instanceof ApiError && failure.body.code === "TOKEN_EXPIRED";
        // A 403 is taken to mean that the user must sign in first; other failures say that the
        // verification failed.
        setState(
          isExpired
            ? "expired"
            : {
                failure: failureText(failure, "Verification failed."),
                needsSignIn: failure instanceof ApiError && failure.status === 403,
              },
        );
      },
    );
  }, [token, navigate]);

  if (state === "loading") return <LoadingState label="Verifying…" />;
  if (state === "success") {
    return (
      <div role="status">
        <EntryHead level={1} title="Email verified">
          Your email is confirmed. Taking you in…
        </EntryHead>
      </div>
    );
  }
  // From here on the state is "expired" or the failure object, so the first test lets the compiler
  // accept the second.
  const needsSignIn = state !== "expired" && state.needsSignIn;
  // Encoded twice, since an address with a query of its own travels as one parameter. The token
  // "abc" gives "next=%2Fverify-email%3Ftoken%3Dabc", which leads back here with the token after
  // the sign-in. The link uses it just when signing in is what was lacking.
  const wayBack = new URLSearchParams({ next: `/verify-email?${new URLSearchParams({ token })}` });
  return (
    <div role="alert">
      {state === "expired" ? (
        <EntryHead level={1} title="Link expired">
          This link has expired. Sign in and we'll send a new one.
        </EntryHead>
      ) : (
        <EntryHead level={1} title={needsSignIn ? "Sign in to confirm" : "Verification failed"}>
          {state.failure || "Something went wrong. Try signing in to request a new link."}
        </EntryHead>
      )}
      <Link className="button button--primary" to={needsSignIn ? `/login?${wayBack}` : "/login"}>
        Sign in
      </Link>
    </div>
  );
}

function VerifyEmailPending() {
  const [state, setState] = useState<"idle" | "sending" | "sent">("idle");
  // "sent" replaces the button with a confirmation, so another mail can't be requested from this
  // view. A failure goes back to "idle", which makes the button usable again.
  const resend = async () => {
    setState("sending");
    try {
      await resendVerification();
      setState("sent");
    } catch {
      setState("idle");
    }
  };
  return (
    <>
      <EntryHead level={1} title="Check your email">
        We sent a verification link to your email address. Click it to activate your account.
      </EntryHead>
      {state === "sent" ? (
        <p role="status">Sent. Check your inbox (and spam folder).</p>
      ) : (
        <Button variant="send" busy={state === "sending" && "Sending…"} onClick={resend}>
          Resend verification email
        </Button>
      )}
      <LocalMailNote className="entry__after" />
      <p className="entry__after note">
        <Link to="/login">Back to sign in</Link>
      </p>
    </>
  );
}

/** Where the confirmation link of the receipt mail leads. */
import { useEffect, useState } from "react";
import { Link, useSearchParams } from "react-router";
import { EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { ApiError } from "../../lib/api/errors.ts";
import { confirmSignup } from "./api.ts";

/**
 * Each entry is a title and a text. "missing" is picked only while rendering and never stored,
 * while the other four are the values that the effect stores.
 */
const STATES = {
  missing: [
    "Missing confirmation link",
    "Open this page from the link in your Tester Program receipt email.",
  ],
  loading: ["Confirming…", ""],
  success: ["Email confirmed", "Your Tester Program acceptance is fully on record."],
  signedOut: ["Sign in to confirm", "Sign in to this account, then open the link from the email again."],
  error: [
    "Confirmation failed",
    "Something went wrong. The link may be malformed — try opening it again from the email.",
  ],
} as const;

export function TesterConfirmPage() {
  const [query] = useSearchParams();
  const id = query.get("id");
  const [answer, setAnswer] = useState<keyof typeof STATES>("loading");

  // The flag belongs to one run of the effect. When the id changes or the page closes, the cleanup
  // lowers it, so a late answer for the old id can't overwrite the newer one.
  useEffect(() => {
    if (!id) return;
    let current = true;
    const settle = (next: keyof typeof STATES) => {
      if (current) setAnswer(next);
    };
    // A changed id keeps the component mounted, so the previous outcome would otherwise stay on
    // screen during the new request.
    setAnswer("loading");
    // Only a 403 asks for a sign-in. Other failures, including those that aren't an ApiError, end
    // in "error".
    confirmSignup(id).then(
      () => settle("success"),
      (failure) => settle(failure instanceof ApiError && failure.status === 403 ? "signedOut" : "error"),
    );
    return () => {
      current = false;
    };
  }, [id]);

  // An absent id and an empty one both show "missing", and the effect sends no request for either.
  const [title, text] = STATES[id ? answer : "missing"];
  return (
    <EntryPage>
      <div role="status">
        <EntryHead level={1} title={title}>
          {text}
        </EntryHead>
      </div>
      <Link to="/login">Back to sign in</Link>
    </EntryPage>
  );
}

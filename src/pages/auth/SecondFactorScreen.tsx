/** Asks for the code of an authenticator app, or for a recovery code. */
import { useState } from "react";
import { Button, LinkButton, TextField, useAction } from "#ui/index.ts";
import { EntryError, EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { failureStatus, failureText } from "../../lib/api/errors.ts";
import { onSubmit } from "../../lib/onSubmit.ts";

const SHORTEST_CODE = 6;

const FACTORS = {
  app: {
    hint: "Enter the 6-digit code from your authenticator app.",
    label: "Authenticator code",
    placeholder: "000000",
    longest: 8,
    dropped: /\D/g,
    question: "Lost access to your app?",
    change: "Use a recovery code",
  },
  recovery: {
    hint: "Enter one of your saved recovery codes.",
    label: "Recovery code",
    placeholder: "Recovery code",
    longest: 32,
    dropped: /\s/g,
    question: "Have your authenticator app?",
    change: "Use the authenticator code",
  },
} as const;

export function SecondFactorScreen({
  verify,
  otherwise,
}: {
  verify(code: string): Promise<void>;
  /** The text of a failure that has none. */
  otherwise: string;
}) {
  const [kind, setKind] = useState<keyof typeof FACTORS>("app");
  const [code, setCode] = useState("");
  const { busy, error, setError, run } = useAction((failure) => {
    if (failureStatus(failure) !== 401) return failureText(failure, otherwise);
    setCode("");
    return "Invalid or expired code";
  });
  const factor = FACTORS[kind];

  const submit = () => code.length >= SHORTEST_CODE && run(() => verify(code));
  const change = () => {
    setKind(kind === "app" ? "recovery" : "app");
    setCode("");
    setError("");
  };

  return (
    <EntryPage branded>
      <EntryHead title="Two-factor authentication">{factor.hint}</EntryHead>
      <form className="entry__form" onSubmit={onSubmit(submit)}>
        <TextField
          key={kind}
          label={<span className="unseen">{factor.label}</span>}
          value={code}
          onChange={(event) =>
            setCode(event.target.value.replace(factor.dropped, "").slice(0, factor.longest))
          }
          placeholder={factor.placeholder}
          inputMode={kind === "app" ? "numeric" : "text"}
          autoComplete="one-time-code"
          face="code"
          autoFocus
        />
        <EntryError>{error}</EntryError>
        <Button
          variant="send"
          type="submit"
          busy={busy && "Verifying..."}
          disabled={code.length < SHORTEST_CODE}
        >
          Verify
        </Button>
      </form>
      <p className="entry__after note">
        {factor.question} <LinkButton onClick={change}>{factor.change}</LinkButton>
      </p>
    </EntryPage>
  );
}

/** The field for a code of the authenticator app, or for a recovery code when the app is lost. */
import { useState } from "react";
import { readPlainly } from "#common/foldText.ts";
import { LinkButton, TextField } from "#ui/index.ts";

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

/** `onSwitch` takes the failure of the other kind away. */
export function useSecondFactorCode(onSwitch: () => void) {
  const [kind, setKind] = useState<keyof typeof FACTORS>("app");
  const [code, setCode] = useState("");
  const factor = FACTORS[kind];
  const change = () => {
    setKind(kind === "app" ? "recovery" : "app");
    setCode("");
    onSwitch();
  };
  return {
    kind,
    hint: factor.hint,
    code,
    isComplete: code.length >= SHORTEST_CODE,
    clear: () => setCode(""),
    field: (
      <TextField
        key={kind}
        label={<span className="unseen">{factor.label}</span>}
        value={code}
        onChange={({ target }) =>
          // Some keyboards have the digits of their own script alone.
          setCode(readPlainly(target.value).text.replace(factor.dropped, "").slice(0, factor.longest))
        }
        placeholder={factor.placeholder}
        inputMode={kind === "app" ? "numeric" : "text"}
        autoComplete="one-time-code"
        face="code"
        autoFocus
      />
    ),
    otherWay: (
      <>
        {factor.question} <LinkButton onClick={change}>{factor.change}</LinkButton>
      </>
    ),
  };
}

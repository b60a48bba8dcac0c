/** The one field of the vault dialogs, with its error and its buttons. */
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from "react";
import { Button, Notice, TextField, useAction } from "#ui/index.ts";
import { onSubmit } from "../onSubmit.ts";

const FOCUS_DELAY_MS = 50;

/**
 * Some keyboards write an accent as a sign of its own, which gives another key. Passwords and passphrases are stored in the
 * usual form; one from before that opens as it was typed.
 */
export const submitBothForms = (secret: string, submit: (secret: string) => Promise<void>): Promise<void> => {
  const usual = secret.normalize("NFC");
  return usual === secret ? submit(secret) : submit(usual).catch(() => submit(secret));
};

export function SecretForm({
  label,
  placeholder,
  autoComplete = "current-password",
  submitLabel,
  busyLabel,
  cancelLabel = "Cancel",
  submit,
  explain,
  onCancel,
  children,
}: {
  label: ReactNode;
  placeholder: string;
  autoComplete?: ComponentProps<"input">["autoComplete"];
  submitLabel: string;
  busyLabel: string;
  cancelLabel?: string;
  submit(secret: string): Promise<void>;
  /** What a failure says to the user. */
  explain(failure: unknown): string;
  onCancel(): void;
  children?: ReactNode;
}) {
  const [secret, setSecret] = useState("");
  const { busy, error, run } = useAction(explain);
  const field = useRef<HTMLInputElement>(null);

  useEffect(() => {
    // The dialog first takes the focus itself.
    const timer = setTimeout(() => field.current?.focus(), FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  return (
    <form
      className="stack"
      onSubmit={onSubmit(() => secret.trim() && run(() => submitBothForms(secret, submit)))}
    >
      {children}
      <TextField
        ref={field}
        label={label}
        type="password"
        autoComplete={autoComplete}
        placeholder={placeholder}
        value={secret}
        disabled={busy}
        onChange={(event) => setSecret(event.target.value)}
      />
      {error && (
        <Notice kind="error" role="alert">
          {error}
        </Notice>
      )}
      <div className="dialog__foot">
        <Button onClick={onCancel}>{cancelLabel}</Button>
        <Button variant="primary" type="submit" busy={busy && busyLabel} disabled={!secret.trim()}>
          {submitLabel}
        </Button>
      </div>
    </form>
  );
}

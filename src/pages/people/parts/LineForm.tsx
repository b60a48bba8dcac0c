/** One required field and its button. The field is emptied after a success, and keeps its text after a failure. */
import type { ReactNode } from "react";
import { Button, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";

export interface LineFormProps {
  label: string;
  /** Names the draft that keeps the text. */
  draft: string;
  placeholder: string;
  type?: "text" | "email";
  button: string;
  busyLabel?: string;
  fallback?: string;
  submit(text: string): Promise<unknown>;
  /** Further controls, between the field and the button. */
  children?: ReactNode;
}

export function LineForm({
  label,
  draft,
  placeholder,
  type = "text",
  button,
  busyLabel = button,
  ...props
}: LineFormProps) {
  const [text, setText, removeSent] = useOutgoingText(draft);
  const { busy, error, run } = useAction();
  async function send() {
    if (await run(() => props.submit(text), props.fallback)) removeSent(text);
  }
  return (
    <form className="people-form" onSubmit={onSubmit(send)}>
      <input
        className="input"
        type={type}
        required
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      {props.children}
      <Button type="submit" variant={type === "email" ? "send" : "primary"} busy={busy && busyLabel}>
        {button}
      </Button>
      <ActionError text={error} />
    </form>
  );
}

/** A question to a model on behalf of a role. Everybody on the board sees the prompt as it is typed, and the answer. */

import { useState } from "react";
import { asText } from "#common/normalise.ts";
import { Button, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { onSubmit } from "../../../../lib/onSubmit.ts";
import type { BlockProps } from "./blockProps.ts";

export function AiBlock({ block, isReadOnly, onChange, ask }: BlockProps) {
  /** The field's text while it has the focus, which another person's change must not replace. */
  const [draft, setDraft] = useState<string>();
  const { busy, error, run } = useAction();
  const [role, prompt, result] = [
    asText(block.role) || "ai",
    draft ?? asText(block.prompt),
    asText(block.result),
  ];

  function type(text: string) {
    setDraft(text);
    onChange({ prompt: text }, { prompt });
  }

  const submit = () =>
    run(async () => onChange({ result: await ask(role, prompt) }, { result: block.result }));

  const answer = result && <p className="people-text">{result}</p>;
  if (isReadOnly)
    return (
      <div className="board-box">
        <p className="people-text">
          <span className="note">@{role}</span> {prompt}
        </p>
        {answer}
      </div>
    );
  return (
    <div className="board-box">
      <form className="people-form" onSubmit={onSubmit(submit)}>
        <span className="note">@{role}</span>
        <input
          className="input"
          aria-label="Question"
          placeholder="Ask a question or request a review…"
          value={prompt}
          onFocus={() => setDraft(prompt)}
          onBlur={() => setDraft(undefined)}
          onChange={({ target }) => type(target.value)}
        />
        <Button type="submit" variant="send" disabled={!prompt.trim()} busy={busy && "Thinking…"}>
          Ask
        </Button>
        <ActionError text={error} />
      </form>
      {answer}
    </div>
  );
}

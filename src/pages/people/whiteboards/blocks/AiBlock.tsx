/** A question to a model on behalf of a role. Everybody on the board sees the prompt as it is typed, and the answer. */

import { useState } from "react";
import { asText } from "#common/normalise.ts";
import { readWords, type Words, writeWords } from "#common/people/letters.ts";
import { announce, Button, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { onSubmit } from "../../../../lib/onSubmit.ts";
import { type BlockProps, fieldsOf } from "./blockProps.ts";
import { writer } from "./EditableText.tsx";

export function AiBlock({ block, isReadOnly, onChange, ask }: BlockProps) {
  /** The field's words while it has the focus, which another person's change must not replace. */
  const [draft, setDraft] = useState<Words>();
  const { busy, error, run } = useAction();
  const [role, result] = [asText(block.role) || "ai", asText(block.result)];
  const words = draft ?? readWords(asText(block.prompt), block.letters?.prompt);
  const prompt = words.text;

  function type({ value, selectionStart }: HTMLInputElement) {
    const typed = writeWords(words, value, writer, selectionStart ?? undefined);
    setDraft(typed);
    onChange(fieldsOf("prompt", typed), fieldsOf("prompt", words));
  }

  const submit = () =>
    run(async () => {
      const said = await ask(role, prompt);
      onChange({ result: said }, { result: block.result });
      // It stands behind the field, where the focus stays.
      announce(said);
    });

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
          onFocus={() => setDraft(words)}
          onBlur={() => setDraft(undefined)}
          onChange={({ target }) => type(target)}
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

/** Takes a new fact in the user's own words. */
import { useState } from "react";
import { Button, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { rememberText } from "../api.ts";
import { ReviewLink, Section } from "../parts.tsx";

/**
 * Sends the typed words to memory and then says what became of them: a link to the reviews when
 * they wait for a decision, otherwise "Saved.". The text lives in a draft under one fixed key and
 * leaves it only after the request has succeeded, so a failed save keeps the words and shows the
 * error beside the button. `onSaved` is called last, so the parent hears of successful saves only.
 */
export function RememberThis({ onSaved }: { onSaved(): void }) {
  const [text, setText, removeSent] = useOutgoingText("memory:remember");
  const [outcome, setOutcome] = useState("");
  const { busy, error, run } = useAction();

  async function save() {
    // Without this, the "Saved." of an earlier fact would stand beside the error of a failed one.
    setOutcome("");
    const { action } = await rememberText(text);
    // The textarea stays editable during the request, so the sent text is named here: with "Ada"
    // sent and "Ada sails" in the field by then, " sails" is left.
    removeSent(text);
    setOutcome(action);
    onSaved();
  }

  return (
    <Section
      title="Remember this"
      text="Add a fact or preference. Every assistant you use in Corvane will take it into account where it fits."
    >
      <form className="flow" onSubmit={onSubmit(() => run(save))}>
        <textarea
          className="input"
          aria-label="Memory assertion"
          rows={3}
          placeholder="For example: I prefer short answers with examples."
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <div className="row">
          <Button type="submit" variant="primary" busy={busy && "Saving…"} disabled={!text.trim()}>
            Remember
          </Button>
          <span role="status">{outcome && (outcome === "review" ? <ReviewLink /> : "Saved.")}</span>
          <ActionError text={error} />
        </div>
      </form>
    </Section>
  );
}

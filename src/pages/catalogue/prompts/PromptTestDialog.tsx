/** Tries a prompt on a sample input, with a real model. */
import { useState } from "react";
import { Button, Checkbox, Dialog, errorText, TextAreaField, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { ApiError } from "../../../lib/api/errors.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { TextBox } from "../marketplace/TemplatePreview.tsx";
import { testPrompt } from "./api.ts";

/**
 * Sends a sample input to the service and shows the answer, with a score if one came back.
 * Failures pass through explainFailure on their way into test.error. This text is both shown and
 * compared with that error to decide whether the hint about keys appears, so both places must use
 * the constant.
 */
const UNAVAILABLE = "Eval engine unavailable.";

/**
 * Anything but an ApiError gets the general error text. For status 429 with a retry_after of 30
 * the result is "Rate limit reached. Try again in 30 seconds."; without a wait, or with 0, it ends
 * after "Try again".
 */
function explainFailure(failure: unknown): string {
  if (!(failure instanceof ApiError)) return errorText(failure);
  const wait = failure.body.retry_after;
  if (failure.status === 429) return `Rate limit reached. Try again${wait ? ` in ${wait} seconds` : ""}.`;
  // A local model that is off answers 503 too, and says so itself.
  return failure.code === "byok_key_missing" ? UNAVAILABLE : failure.message;
}

export interface PromptTestDialogProps {
  slug: string;
  onClose(): void;
  /** After a run that went into the prompt's score. */
  onGraded(): void;
}

export function PromptTestDialog({ slug, onClose, onGraded }: PromptTestDialogProps) {
  const [grades, setGrades] = useState(false);
  // The draft's name contains the slug, so each prompt keeps its own sample text.
  const [input, setInput] = useDraft<string>(`prompt-test:${slug}`, "");
  // A null score means that no grade came back. The state of the checkbox then tells a run without
  // grading from one whose grades were unusable.
  const [result, setResult] = useState<{ output: string; score: number | null }>();
  const test = useAction(explainFailure);
  function run(): void {
    // Cleared first, so that the output of an earlier input is not on screen during the new run or
    // beside its error.
    setResult(undefined);
    void test.run(async () => {
      // Only the request gets the trimmed text; the draft stays as typed.
      const tested = await testPrompt(slug, { input: input.trim(), grades });
      setResult(tested);
      // Compared with null rather than tested for truth, because a score of 0 also counts as
      // graded.
      if (tested.score !== null) onGraded();
    });
  }
  return (
    <Dialog open onOpenChange={onClose} size="xl" title="Test prompt">
      <div className="flow">
        <TextAreaField
          label="Sample input"
          rows={4}
          placeholder="Enter sample input…"
          value={input}
          onChange={(event) => setInput(event.target.value)}
        />
        <Checkbox checked={grades} onChange={({ target }) => setGrades(target.checked)}>
          Also grade the answer
        </Checkbox>
        <p className="note">
          Grading asks the model a second question, which you pay for. Only its seven figures go into the
          prompt's public score; your text and the answer are not kept.
        </p>
        <Button variant="send" disabled={input.trim() === ""} busy={test.busy && "Running…"} onClick={run}>
          Run
        </Button>
        <ActionError text={test.error} />
        {test.error === UNAVAILABLE && (
          <p className="note">A test needs your own key for a vendor, or a shared one.</p>
        )}
        {result && (
          <>
            <h3 className="heading">Output</h3>
            <TextBox label="Output" text={result.output} />
            {result.score !== null && <p className="note">Score: {result.score}</p>}
            {grades && result.score === null && (
              <p className="note">The model gave no usable grades, so the score stays as it was.</p>
            )}
          </>
        )}
      </div>
    </Dialog>
  );
}

/** The draft beside its refined form, with a warning when the service saw that something of it got lost. */
import { type ReactNode, useState } from "react";
import { Badge, Button, Dialog, Notice, useConfirmDialog } from "#ui/index.ts";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { formatUsd } from "../../../lib/format.ts";
import type { PromptEnhanceReply } from "./api.ts";

/**
 * From the type of a violation to words for the warning. A type without an entry is shown as it
 * is, and two violations of the same label are named once.
 */
const PRESERVATION_LABELS = new Map([
  ["urls", "links"],
  ["paths", "file paths"],
  ["quotes", "quoted text"],
  ["negations", "a 'not' or 'never'"],
  ["command", "a /capability command"],
  ["format", "the required output format"],
  ["injection", "quoted text now reads as an instruction"],
  ["scope", "the project or scope you named"],
  ["language", "the language you wrote in"],
]);

/** "code", "numbers" and "citations" are their own labels. */
const describeViolations = (violations: readonly { type: string }[]) =>
  [...new Set(violations.map(({ type }) => PRESERVATION_LABELS.get(type) ?? type))].join(", ");

/**
 * Marks the words of the rewrite that the original lacks. Words are compared with their case and
 * punctuation: from "fix bug" to "Fix bug now", both "Fix" and "now" are marked, and "bug." would
 * be too.
 */
function highlightNewWords(before: string, rewrite: string): ReactNode[] {
  const known = new Set(before.split(/\s+/));
  // The group in the pattern makes `split` keep the white space as pieces of its own, so the
  // joined pieces give back the rewrite exactly. The place serves as key, since a word can occur
  // twice.
  return Array.from(rewrite.split(/(\s+)/).entries(), ([place, piece]) =>
    piece.trim() && !known.has(piece) ? <mark key={place}>{piece}</mark> : piece,
  );
}

export default function RefinePreviewDialog({
  original,
  reply: { rewrite, tokens_in = 0, tokens_out = 0, cost_estimate_usd, preservation, transform },
  onAccept,
  onReject,
}: {
  /**
   * The draft as it was sent, not as it may read by now; the highlighting compares against it.
   */
  original: string;
  reply: PromptEnhanceReply;
  onAccept(text: string): void;
  onReject(): void;
}) {
  /** Undefined until the user edits. */
  const [edited, setEdited] = useState<string>();
  // Opening the editor copies the rewrite into `edited`, which alone is no edit. Typing the text
  // back to the rewrite also ends the unsaved state.
  const isEdited = edited !== undefined && edited !== rewrite;
  useUnsavedChanges(isEdited, "The rewrite that you edited is not used.");
  const [confirm, question] = useConfirmDialog();
  // Runs when the dialog itself asks to close. As `open` is fixed, the dialog stays until the
  // parent removes it, which leaves time for the question. The "Reject" button calls `onReject`
  // directly and asks nothing.
  const dismiss = async () => {
    const discarding = {
      title: "Discard your edits?",
      message: "Your original text stays.",
      confirmLabel: "Discard",
    };
    // Without edits the first half is true and no question appears.
    if (!isEdited || (await confirm(discarding))) onReject();
  };
  // With 120 tokens in and 90 out this is -30 and gets the "good" tone; 150 out would show "+30"
  // as a warning. Counts missing from the reply are 0, and no difference means no badge.
  const change = tokens_out - tokens_in;
  return (
    <Dialog
      open
      onOpenChange={dismiss}
      size="xl"
      title="Prompt enhancement preview"
      description={
        <>
          {change !== 0 && (
            <Badge tone={change > 0 ? "warning" : "good"}>{`${change > 0 ? "+" : ""}${change} tokens`}</Badge>
          )}{" "}
          {typeof cost_estimate_usd === "number" && (
            <span className="cost">· {formatUsd(cost_estimate_usd)}</span>
          )}
        </>
      }
      foot={
        <>
          <Button onClick={onReject}>Reject</Button>
          {edited === undefined && <Button onClick={() => setEdited(rewrite)}>Edit</Button>}
          <Button variant="primary" onClick={() => onAccept(edited ?? rewrite)}>
            {edited === undefined ? "Accept" : "Use edited version"}
          </Button>
        </>
      }
    >
      <div className="refine-preview">
        <section>
          <h3 className="heading">Original</h3>
          <p dir="auto">{original}</p>
        </section>
        <section>
          <h3 className="heading">Rewrite</h3>
          {edited === undefined ? (
            <p dir="auto">{highlightNewWords(original, rewrite)}</p>
          ) : (
            <textarea
              className="input"
              aria-label="Rewrite"
              rows={8}
              autoFocus
              value={edited}
              onChange={(event) => setEdited(event.target.value)}
            />
          )}
        </section>
      </div>
      {preservation && !preservation.passed && (
        <Notice kind="warning" role="alert">
          This rewrite may have changed something you wrote: {describeViolations(preservation.violations)}.
          Compare it with your original before accepting.
        </Notice>
      )}
      {transform && (
        <p className="note">
          Template {transform.template} ({transform.template_version}) via {transform.vendor_used}. Reject
          keeps your original text.
        </p>
      )}
      {question}
    </Dialog>
  );
}

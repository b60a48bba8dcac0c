/** Shows what the service will replace in a prompt, before any vendor gets it. */
import { type ReactNode, useState } from "react";
import type { PseudonymSpan } from "#common/chat/wire.ts";
import { Button, Dialog } from "#ui/index.ts";
import { piiSourceLabel } from "../../../lib/chat/formats.ts";
import "./sendReview.css";

/**
 * The limit itself is still without a note: 20 spans show none, 21 do.
 */
const MANY_SPANS = 20;

/** Where a span stands in a text, looking no further back than `from`. */
type Locate = (span: PseudonymSpan, from: number) => [start: number, end: number] | null;

/**
 * Cuts the text into plain pieces and marks, going from left to right. `locate` is what differs
 * between the panes: the original is marked by the spans' own offsets, the redacted text by
 * searching for tokens. For "Hi Ann!" with a span from 3 to 6 the pieces are "Hi ", a mark with
 * "Ann", and "!".
 */
function highlight(text: string, spans: readonly PseudonymSpan[], locate: Locate): ReactNode[] {
  const pieces: ReactNode[] = [];
  let cursor = 0;
  // `cursor` only makes sense if the spans come in text order, and they may arrive unsorted.
  // `toSorted` copies, which leaves the read-only list of the caller alone.
  for (const span of spans.toSorted((one, other) => one.start - other.start)) {
    const place = locate(span, cursor);
    // A span that can't be found is left out without moving the cursor, so the text around it
    // still appears, unmarked.
    if (!place) continue;
    const title = `${span.pattern_label || span.pattern_id} · ${piiSourceLabel(span.source)}`;
    pieces.push(
      text.slice(cursor, place[0]),
      <mark key={pieces.length} title={title}>
        {text.slice(...place)}
      </mark>,
    );
    // The next search starts behind this mark. A token that stands for two spans is therefore
    // found at its first and then at its second occurrence, instead of twice at the first.
    cursor = place[1];
  }
  // The rest behind the last mark. Without any mark the cursor is still 0 and this is the whole
  // text.
  return [...pieces, text.slice(cursor)];
}

function Pane({ title, className, children }: { title: string; className: string; children: ReactNode }) {
  return (
    <div className={className}>
      <h3 className="field__label">{title}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <pre dir="auto" tabIndex={0}>
        {children}
      </pre>
    </div>
  );
}

export function PseudonymReviewDialog({
  originalPrompt,
  redactedPrompt,
  spans,
  onSendRedacted,
  onSendRaw,
  onEdit,
  onCancel,
}: {
  originalPrompt: string;
  redactedPrompt: string;
  spans: readonly PseudonymSpan[];
  onSendRedacted(): void;
  onSendRaw(): void;
  onEdit(): void;
  onCancel(): void;
}) {
  // "Send as written" in the outer dialog merely opens the inner one. `onSendRaw` is called from
  // there alone, so the unredacted prompt takes two presses.
  const [isConfirming, setConfirming] = useState(false);
  // The spans' offsets belong to the original prompt and don't fit the redacted one, where
  // replacements have shifted the text. Hence the search by token. A missing or empty token is
  // turned away first, because `indexOf` would find an empty string at once and produce an empty
  // mark.
  const findToken: Locate = ({ token }, from) => {
    const start = token ? redactedPrompt.indexOf(token, from) : -1;
    return start < 0 ? null : [start, start + token.length];
  };
  const items = spans.length === 1 ? "1 item" : `${spans.length} items`;

  return (
    <Dialog
      open
      size="wide"
      className="send-review"
      title="Review what will be sent"
      description={`${items} will be replaced before your prompt reaches the AI vendor. Hover any highlighted text to see the pattern name.`}
      onOpenChange={onCancel}
      foot={
        <>
          <Button variant="quiet" className="start" onClick={onCancel}>
            Cancel
          </Button>
          <Button onClick={onEdit}>Edit prompt</Button>
          <Button onClick={() => setConfirming(true)}>Send as written</Button>
          <Button variant="send" onClick={onSendRedacted}>
            Send redacted
          </Button>
        </>
      }
    >
      <div className="send-review__panes">
        <Pane title="Original (you typed)" className="send-review__original">
          {highlight(originalPrompt, spans, ({ start, end }) => [start, end])}
        </Pane>
        <Pane title="What will be sent" className="send-review__sent">
          {highlight(redactedPrompt, spans, findToken)}
        </Pane>
      </div>
      {spans.length > MANY_SPANS && (
        <p className="note">{spans.length} replacements detected. Scroll to review all.</p>
      )}
      <Dialog
        open={isConfirming}
        size="sm"
        title="Send without redaction?"
        description="Your prompt will be sent to the AI vendor exactly as you typed it, including any personal information that was detected."
        onOpenChange={setConfirming}
        foot={
          <>
            <Button onClick={() => setConfirming(false)}>Go back</Button>
            <Button variant="send" onClick={onSendRaw}>
              Send as written
            </Button>
          </>
        }
      />
    </Dialog>
  );
}

/** Saves a thought in one line. A shortcut leads to the field from anywhere on the page. */

import { useRef, useState } from "react";
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";
import { Button, useAction, useFlash } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { captureText } from "../api.ts";
import { ReviewLink } from "../parts.tsx";

/**
 * Captures one line of text and tells in the note below the field what came of it. The draft is
 * emptied, and the parent told, only after a successful request. Success and failure are shown for
 * a moment, while the link to the reviews stays until the next capture.
 */
export function QuickCapture({ onCaptured }: { onCaptured(): void }) {
  const [text, setText] = useDraft<string>("memory:capture", "");
  const [underReview, setUnderReview] = useState(false);
  const [showsSaved, showSaved] = useFlash(2_000);
  const [showsError, showError] = useFlash(3_000);
  const { busy, error, run } = useAction();
  const field = useRef<HTMLInputElement>(null);

  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || !event.shiftKey || shortcutKey(event) !== "c") return;
    // Browsers have uses of their own for this combination, so their default is held back. Other
    // keys return before this line and keep working.
    event.preventDefault();
    field.current?.focus();
  });

  async function capture() {
    if (!text.trim()) return;
    setUnderReview(false);
    // `run` tells by its result whether the work went through; the error itself ends up in
    // `error`.
    const saved = await run(
      async () => setUnderReview((await captureText(text.trim())).action === "review"),
      "Capture failed",
    );
    showSaved(saved);
    // Both flashes are set each time, so a success also takes away the error of an attempt just
    // before it.
    showError(!saved);
    if (!saved) return;
    // Emptying the whole field loses nothing, as it is disabled while the request runs.
    setText("");
    onCaptured();
  }

  // The order decides: an error comes first, and the review link comes before "Saved", since a
  // text that waits for review was captured successfully too. The shortcut is named when there is
  // nothing else to say.
  function status() {
    if (showsError) return <span className="field__error">{error}</span>;
    if (underReview) return <ReviewLink />;
    if (showsSaved) return "Saved to Corvane memory";
    return `Keyboard shortcut: ${/mac/i.test(navigator.platform) ? "⌘⇧C" : "Ctrl+Shift+C"}`;
  }

  return (
    <form className="field" aria-label="Quick capture" onSubmit={onSubmit(capture)}>
      <div className="memory-inline-form">
        <input
          ref={field}
          className="input"
          aria-label="Content to capture"
          placeholder="Capture a thought, fact, or link…"
          disabled={busy}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" busy={busy && "Saving…"} disabled={!text.trim()}>
          Capture
        </Button>
      </div>
      {/* Its usual words are no news, as they would be in an element of role "status". */}
      <p className="note" aria-live="polite">
        {status()}
      </p>
    </form>
  );
}

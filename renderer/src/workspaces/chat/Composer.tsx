/** Where the next message is written. */

import { ArrowUp, Square } from "lucide-react";
import { type RefObject, useCallback } from "react";
import { Button, isComposingKey, KeyCap, SvgIcon } from "#ui/index.ts";
import { isNext } from "./chatState.ts";
import { useDraftText } from "./draft.ts";
import { PreviewButton } from "./Previews.tsx";
import { useChat, useWorkbench } from "./useChat.ts";

/**
 * The text lives in the workbench's draft, not in this component: typing goes to draft.set,
 * useDraftText brings it back into the textarea, and sending names no text of its own. Enter and
 * the Send button both end in send, while Stop calls stopAnswer directly.
 */
export function Composer({ inputRef }: { inputRef: RefObject<HTMLTextAreaElement | null> }) {
  const { draft, sendChatTurn, stopAnswer } = useWorkbench();
  const text = useDraftText(draft);
  const busy = useChat((state) => state.busy);
  // This is apart from busy: busy only disables Send, while a turn that waits for its answer puts
  // Stop in its place. The two buttons have different keys, so React mounts a new one instead of
  // turning one into the other.
  const answering = useChat((state) => state.turn !== null);
  // Compares the trimmed text and the plane with the queued question, so editing a word or
  // changing the plane takes the hint away, and restoring both brings it back.
  const waits = useChat((state) => isNext(state, text));
  const send = useCallback(() => void sendChatTurn(), [sendChatTurn]);

  const contextEnabled = useChat((state) => state.contextEnabled);
  return (
    <form
      className="chat-composer"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        send();
      }}
    >
      <textarea
        ref={inputRef}
        data-start
        rows={3}
        dir="auto"
        aria-label="Message Corvane"
        placeholder={
          contextEnabled
            ? "Ask anything. Corvane will carry the useful context across models…"
            : "Ask anything…"
        }
        value={text}
        onChange={(event) => draft.set(event.target.value)}
        onKeyDown={(event) => {
          // While a word is still being composed, Enter chooses it.
          if (event.key !== "Enter" || event.shiftKey || isComposingKey(event)) return;
          // Keeps the line break out of the textarea. This path does not look at the button's
          // disabled state, so Enter calls send during an answer too, when no Send button is
          // there.
          event.preventDefault();
          send();
        }}
      />
      <footer>
        {waits ? (
          <span className="note" role="status">
            Goes out after this answer
          </span>
        ) : (
          <>
            <span className="note aside">
              <KeyCap>Enter</KeyCap> send · <KeyCap>Shift Enter</KeyCap> new line
            </span>
            <PreviewButton />
          </>
        )}
        {answering ? (
          // The second click of a double click on Send lands here.
          <Button key="stop" small onClick={({ detail }) => detail < 2 && stopAnswer()}>
            Stop <SvgIcon of={Square} small />
          </Button>
        ) : (
          <Button
            key="send"
            type="submit"
            variant="send"
            small
            aria-label="Send message"
            disabled={busy || text.trim() === ""}
          >
            Send <SvgIcon of={ArrowUp} small />
          </Button>
        )}
      </footer>
    </form>
  );
}

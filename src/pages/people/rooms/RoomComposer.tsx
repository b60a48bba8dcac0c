/** Posts to a room, or asks a model about it. The text lives here, so typing never draws the stream. */
import { useRef } from "react";
import type { Room, RoomEntry } from "#common/api/people/rooms.ts";
import { type Action, Button, focusAfterWait, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { sendOnEnter } from "../../../lib/sendOnEnter.ts";
import { askRoom, postEntry } from "./api.ts";
import { ROOM_MODE_LOOKS } from "./tables.ts";

/**
 * Holds the unsent text of one room and offers two ways to send it, which differ only in the
 * request and in the action that tracks it. Both requests return an entry, which submit hands to
 * the parent through onEntry. The key handler does the same as Send. Blank text is refused by the
 * buttons and again in submit, since a key press doesn't pass through a button.
 */
export function RoomComposer({ room, onEntry }: { room: Room; onEntry(entry: RoomEntry): void }) {
  const [text, setText, removeSent] = useOutgoingText(`room:${room.id}`);
  const field = useRef<HTMLTextAreaElement>(null);
  const [posting, asking] = [useAction(), useAction()];
  const isEmpty = text.trim() === "";

  async function submit(action: Action, request: typeof postEntry) {
    if (isEmpty) return;
    // Both are cleared, because one line shows posting.error before asking.error: an old error
    // from Send would hide a new one from Ask AI.
    posting.clearError();
    asking.clearError();
    if (!(await action.run(async () => onEntry(await request(room.id, text.trim()))))) return;
    // Reached only after success, so a failed message stays in the field. Here text is what stood
    // there when it was sent, not what has been typed since.
    removeSent(text);
    focusAfterWait(field.current);
  }

  return (
    <div className="people-form room__composer">
      <textarea
        ref={field}
        className="input"
        rows={2}
        aria-label="Message"
        placeholder={`Message this room... (${ROOM_MODE_LOOKS[room.mode].label} mode)`}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={sendOnEnter(() => submit(posting, postEntry))}
      />
      <Button
        title="Ask your AI about this room"
        disabled={isEmpty}
        busy={asking.busy && "..."}
        onClick={() => submit(asking, askRoom)}
      >
        Ask AI
      </Button>
      <Button
        variant="send"
        disabled={isEmpty}
        busy={posting.busy && "..."}
        onClick={() => submit(posting, postEntry)}
      >
        Send
      </Button>
      <ActionError text={posting.error || asking.error} />
    </div>
  );
}

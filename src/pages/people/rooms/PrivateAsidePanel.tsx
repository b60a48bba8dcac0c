/** Questions about the room that stay in this panel, and go with it. */
import { useRef, useState } from "react";
import type { RoomEntry } from "#common/api/people/rooms.ts";
import { languageOf } from "#common/languageOf.ts";
import { Button, CardHeader, cx, Disclosure, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { readDraft } from "../../../lib/drafts/draftStore.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { randomId } from "../../../lib/randomId.ts";
import { type AsideMessage, askAside } from "./api.ts";
import { RoomLiveActivity } from "./RoomLiveActivity.tsx";

/**
 * Keeps a conversation in the component's own state: what is shown in one list, and what the model
 * is told of it in another. A question goes out with the latest entries of the room and the
 * answered exchanges before it. Failed questions stay on the screen but don't enter the second
 * list. The unsent draft is kept apart from both, under a name made from the room's id.
 */
const CONTEXT_ENTRIES = 15;

export function PrivateAsidePanel({ roomId, entries }: { roomId: string; entries: readonly RoomEntry[] }) {
  const [messages, setMessages] = useState<{ id: string; text: string; isQuestion: boolean }[]>([]);
  /** What was answered so far, with its questions. The next one may go on from there. */
  const said = useRef<AsideMessage[]>([]);
  const draftName = `room-aside:${roomId}`;
  const [draft, setDraft] = useDraft<string>(draftName, "");
  const { busy, error, run } = useAction();
  const add = (text: string, isQuestion = false) =>
    setMessages((all) => [...all, { id: randomId(), text, isQuestion }]);

  async function ask() {
    const question = draft.trim();
    // One question at a time: two at once would be sent with the same earlier exchanges, and
    // neither would know of the other.
    if (!question || busy) return;
    add(question, true);
    // Emptied before the request, so the next question can be typed while this one is being
    // answered.
    setDraft("");
    // Asides are dropped before the cut, so that they don't use up places: of 40 entries with 3
    // asides, the last 15 of the other 37 are sent.
    const context = entries
      .filter(({ kind }) => kind !== "aside")
      .slice(-CONTEXT_ENTRIES)
      .map(({ kind, content }) => ({ kind, content }));
    const isAnswered = await run(async () => {
      const answer = await askAside(roomId, question, context, said.current);
      // Question and answer are added together once the answer is there. So the roles keep
      // alternating, and a failed question isn't sent along as an earlier one.
      said.current = [
        ...said.current,
        { role: "user", content: question },
        { role: "assistant", content: answer },
      ];
      add(answer);
    });
    if (isAnswered) return;
    add("Sorry, something went wrong.");
    // To be asked again, unless the next one has been begun.
    if (readDraft(draftName) === undefined) setDraft(question);
  }

  return (
    <aside className="room-panel" aria-label="Private Aside">
      <CardHeader title="Private Aside" note="Ask your AI privately about this room" />
      <Disclosure summary="Live room activity">
        <RoomLiveActivity roomId={roomId} />
      </Disclosure>
      <div className="stack room-panel__content" role="log" aria-label="Aside">
        {messages.length === 0 && (
          <p className="note">Ask anything about this room. Responses stay private.</p>
        )}
        {messages.map(({ id, text, isQuestion }) => (
          <p key={id} className={cx("people-text", isQuestion && "named")} lang={languageOf(text)}>
            {text}
          </p>
        ))}
        {busy && <p className="note">Thinking...</p>}
        <ActionError text={error} />
      </div>
      <form className="people-form" onSubmit={onSubmit(ask)}>
        <input
          className="input"
          aria-label="Ask privately"
          placeholder="Ask privately..."
          value={draft}
          onChange={({ target }) => setDraft(target.value)}
        />
        <Button type="submit" disabled={busy || !draft.trim()}>
          Ask
        </Button>
      </form>
    </aside>
  );
}

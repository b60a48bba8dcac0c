/** A group's threads, and the form for a new one. A thread opens nothing further, so its text stands in the list. */
import { useState } from "react";
import { Button, InlineConfirm, TextAreaField, TextField, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { readDraft } from "../../../lib/drafts/draftStore.ts";
import { useFormDraft, withoutSent } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { useCatchUp } from "../../../lib/useCatchUp.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { LoadedList } from "../parts/LoadedList.tsx";
import { formatRelativeTime } from "../parts/texts.ts";
import { deleteThread, groupStreamUrl, listThreads, postThread } from "./api.ts";

/**
 * Shows a group's threads with a form for a new one, and reloads them as the group's event stream
 * brings news. The form's text lives in a draft, so it can be read afresh after a post has gone
 * through. Posting puts the new thread into the loaded list directly, whereas deleting loads the
 * list again.
 */
const EMPTY_THREAD = { title: "", content: "" };

export function GroupThreadsTab({ groupId }: { groupId: string }) {
  const threads = useLoad(() => listThreads(groupId), { key: groupId });
  useEventStream(groupStreamUrl(groupId), useCatchUp(threads.reload));
  const draftName = `group-thread:${groupId}`;
  // Each field passes only its own part to setThread.
  const [{ title, content }, setThread] = useFormDraft(draftName, EMPTY_THREAD);
  // Opens the form at once if a draft is left from before.
  const [isWriting, setWriting] = useState(title !== "" || content !== "");
  const { busy, error, run } = useAction();

  // Apart from the action for posting, so that a failed deletion shows above the list and not in
  // the form, and doesn't make the Post button busy.
  const deleting = useAction();
  const remove = (id: string) => deleting.run(() => deleteThread(groupId, id).then(() => threads.reload()));

  // A failed request ends this at its first line, which leaves the draft and the open form as they
  // are.
  async function post() {
    const thread = await postThread(groupId, title.trim(), content.trim());
    // The stream may have brought the thread already. If the list is N, A, B by then, the old N is
    // filtered out and the new one put in front, so it doesn't appear twice.
    threads.setData((all) => [thread, ...all.filter(({ id }) => id !== thread.id)]);
    // The title and content above are those of the moment of sending. The user may have typed on
    // during the request, and only the draft knows that. The empty thread fills in for fields that
    // the draft lacks.
    const typed = { ...EMPTY_THREAD, ...(readDraft(draftName) as Partial<typeof EMPTY_THREAD>) };
    const rest = {
      title: withoutSent(typed.title, title),
      content: withoutSent(typed.content, content),
    };
    const hasRest = rest.title !== "" || rest.content !== "";
    // The form closes only when nothing is left to post.
    setThread(hasRest ? rest : undefined);
    setWriting(hasRest);
  }

  return (
    <>
      <Button onClick={() => setWriting(!isWriting)}>{isWriting ? "Cancel" : "New thread"}</Button>
      {isWriting && (
        <form className="flow people-narrow" onSubmit={onSubmit(() => run(post))}>
          <TextField
            label="Title"
            placeholder="Thread title"
            autoFocus
            value={title}
            onChange={({ target }) => setThread({ title: target.value })}
          />
          <TextAreaField
            label="Text"
            placeholder="What's on your mind?"
            rows={3}
            value={content}
            onChange={({ target }) => setThread({ content: target.value })}
          />
          <ActionError text={error} />
          <Button
            type="submit"
            variant="send"
            disabled={!title.trim() || !content.trim()}
            busy={busy && "Posting..."}
          >
            Post
          </Button>
        </form>
      )}
      <ActionError text={deleting.error} />
      <LoadedList list={threads} what="the threads" empty="No threads yet. Start a discussion.">
        {(thread) => (
          <li key={thread.id}>
            <div className="ruled-list__main">
              <strong>{thread.title}</strong>
              <p className="people-text">{thread.content}</p>
              <span className="note">
                {thread.author} · {formatRelativeTime(thread.createdAt)}
              </span>
            </div>
            {thread.mayDelete && (
              <InlineConfirm aria-label="Delete thread" onConfirm={() => remove(thread.id)} />
            )}
          </li>
        )}
      </LoadedList>
    </>
  );
}

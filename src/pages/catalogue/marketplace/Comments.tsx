/** The comments on a community item. */
import { useState } from "react";
import { Button, LoadingState, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { hideComment, type ItemAddress, listComments, postComment } from "./api.ts";
import { DrawerSection } from "./DrawerSection.tsx";

/**
 * Lists an item's comments, posts new ones and hides existing ones. The text being written lives
 * in the outgoing-text store and not in this component's state. Posting reloads the list, while
 * hiding edits the loaded list in place.
 */
export function Comments({ address }: { address: ItemAddress }) {
  const user = authStore((state) => state.user);
  const comments = useLoad(() => listComments(address));
  const [text, setText, removeSent] = useOutgoingText(`comment:${address.slug}`);
  // Not reset afterwards, so it means something only together with `hide.busy`.
  const [hidingId, setHidingId] = useState<string>();
  // Two separate actions, so that posting does not make the Hide buttons busy. Each clears the
  // other's error first, because the two share one line where a leftover post error would cover a
  // newer one from hiding.
  const [post, hide] = [useAction(), useAction()];

  // The text is removed only after the post succeeded, so a failure leaves it in the box.
  // `removeSent` gets it untrimmed, as the box held it when the button was clicked.
  function send(): void {
    hide.clearError();
    void post.run(async () => {
      await postComment(address, text.trim());
      removeSent(text);
      await comments.reload();
    });
  }

  // The comment leaves the list only once the service has accepted the request.
  function remove(id: string): void {
    post.clearError();
    void hide.run(async () => {
      setHidingId(id);
      await hideComment(address, id);
      comments.setData((shown) => shown.filter((comment) => comment.id !== id));
    });
  }

  return (
    <DrawerSection title="Marketplace comments">
      <textarea
        className="input"
        rows={2}
        maxLength={2_000}
        aria-label="Comment"
        placeholder="Add a comment about this item…"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div>
        <Button small disabled={text.trim() === ""} busy={post.busy && "Posting…"} onClick={send}>
          Post comment
        </Button>
      </div>
      <ActionError text={post.error || hide.error} />
      {comments.loading && !comments.data && <LoadingState inline label="Loading comments…" />}
      <QueryError error={comments.error} onRetry={comments.reload} />
      {comments.data?.length === 0 && <p className="note">No comments yet.</p>}
      <ul>
        {comments.data?.map(({ id, user_id, display_name, handle, comment_text }) => (
          <li key={id} className="market-remark">
            <div className="market-spread">
              <span className="note">
                {display_name || handle} ({handle})
              </span>
              {(user_id === user?.id || user?.role === "admin") && (
                <Button
                  small
                  variant="quiet"
                  busy={hide.busy && hidingId === id && "…"}
                  onClick={() => remove(id)}
                >
                  Hide
                </Button>
              )}
            </div>
            <p className="market-prose">{comment_text}</p>
          </li>
        ))}
      </ul>
    </DrawerSection>
  );
}

/** A task's comments, among them what its attempts have answered. */

import type { WorkComment, WorkExecution } from "#common/api/work/tasks.ts";
import { announce, Button, InlineConfirm, type Loaded, TextAreaField, useAction } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { ActionError } from "../../../../components/ActionError.tsx";
import { useOutgoingText } from "../../../../lib/drafts/useDraft.ts";
import { sendOnEnter } from "../../../../lib/sendOnEnter.ts";
import { workManagementApi } from "../../api.ts";
import { Form, formatDateTime, Section } from "../../parts.tsx";
import { WritersOnly } from "../../WritersOnly.tsx";
import { LoadError } from "../LoadError.tsx";
import { workErrorMessage } from "../workItems.ts";

/**
 * Shows a task's comments and lets writers post new ones, with a delete control on those the
 * service marks as deletable. The list belongs to the parent and comes in as a load; after each
 * change it is reloaded here, not edited in place. A comment that belongs to one of the given
 * attempts is labelled with its number and drawn as markdown, any other as plain text. Posting and
 * deleting are separate actions, so each error stands beside what caused it.
 */
export function Comments({
  itemId,
  comments,
  executions,
}: {
  itemId: string;
  comments: Loaded<WorkComment[]>;
  /**
   * The order matters: an attempt's number is its position here, and the run panel counts the same
   * way.
   */
  executions: readonly WorkExecution[];
}) {
  // The draft is kept per task. `WritersOnly` below is given the same key, so change both
  // together.
  const [text, setText, removeSent] = useOutgoingText(`task-comment:${itemId}`);
  const posting = useAction(workErrorMessage);
  const deleting = useAction(workErrorMessage);
  // The reload hangs on the deletion, so a failed request leaves the list alone and shows its
  // error above the form.
  const remove = (id: string) =>
    deleting.run(() => workManagementApi.deleteComment(itemId, id).then(comments.reload));
  // Disables the button and also guards `post`, which the Enter key can reach without the button.
  const isBlank = text.trim() === "";
  const post = () =>
    !isBlank &&
    posting.run(async () => {
      await workManagementApi.addComment(itemId, text.trim());
      // Comes after the service has taken the comment. If that fails, the run ends before this
      // line and the text stays in the field.
      removeSent(text);
      // Awaited, so that "Comment posted" is announced when the list has been loaded again.
      await comments.reload();
      announce("Comment posted");
    });

  return (
    <Section title="Comments">
      <LoadError of={comments} />
      {comments.data?.length === 0 && <p className="note">No comments yet.</p>}
      <ul className="ruled-list">
        {comments.data?.map(({ id, body, author, attempt_id, created_at, may_delete }) => {
          // `findIndex` gives -1 for a comment of no known attempt, which becomes 0. The first
          // execution has index 0 and reads "From attempt 1".
          const attempt = executions.findIndex((execution) => execution.attempt_id === attempt_id) + 1;
          return (
            <li key={id}>
              <div className="ruled-list__main">
                <p className="note">
                  {attempt > 0 ? `From attempt ${attempt} · ` : author && `${author} · `}
                  {formatDateTime(created_at)}
                </p>
                {attempt > 0 ? <Prose text={body} /> : <p className="work-text">{body}</p>}
              </div>
              {may_delete && <InlineConfirm aria-label="Delete comment" onConfirm={() => remove(id)} />}
            </li>
          );
        })}
      </ul>
      <ActionError text={deleting.error} />
      <WritersOnly draft={`task-comment:${itemId}`}>
        <Form label="Post a comment" className="work-fields work-form" onSend={post}>
          <TextAreaField
            label="Add a comment"
            fieldClassName="work-fields__wide"
            rows={2}
            maxLength={5_000}
            value={text}
            onChange={(event) => setText(event.target.value)}
            onKeyDown={sendOnEnter(post)}
          />
          <Button type="submit" disabled={isBlank}>
            Post
          </Button>
          <ActionError text={posting.error} />
        </Form>
      </WritersOnly>
    </Section>
  );
}

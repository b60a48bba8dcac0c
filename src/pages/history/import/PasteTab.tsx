/** Saves one pasted text as a conversation. */
import { PASTED_TOOL } from "#common/toolNames.ts";
import { AlertLine, Button, TextAreaField, TextField, useAction } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { uploadConversation } from "../../../lib/history/upload.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";

/**
 * Kept outside the component, so that every render passes the same object to the draft.
 */
const EMPTY = { title: "", content: "" };

/**
 * Keeps the text as a form draft under its own key and turns it into a conversation with a single
 * user message. onSaved is called last, after the upload, the clearing of the draft and the
 * announcement.
 */
export function PasteTab({ unlock, onSaved }: { unlock(): Promise<boolean>; onSaved(): void }) {
  const [pasted, change, removeSent] = useFormDraft("history:paste", EMPTY);
  const { title, content } = pasted;
  // Whatever the failure was, the user reads this one sentence.
  const { busy, error, run } = useAction(() => "Something went wrong — please try again.");

  async function save() {
    // Has to settle before anything is uploaded. If it rejects, save ends here and the draft is
    // still in the form.
    await unlock();
    // One instant serves the message and both dates of the conversation, so they agree exactly.
    const now = new Date().toISOString();
    // The button is disabled while the trimmed content is empty, so the form does not send an
    // empty message. A title of spaces only becomes null below.
    const messages = [{ role: "user", content: content.trim(), timestamp: now }];
    await uploadConversation({
      tool: PASTED_TOOL,
      title: title.trim() || null,
      messages,
      created_at: now,
      updated_at: now,
    });
    // Only reached when the upload succeeded; otherwise the text stays for another try. It is
    // given the draft as it was on submitting, not what may have been typed since.
    removeSent(pasted);
    announceConversationsChanged();
    onSaved();
  }

  return (
    <>
      <PageIntro title="Paste text">
        Paste any conversation, note, or document. It will be saved to your history and available in chat.
      </PageIntro>
      <form className="flow" onSubmit={onSubmit(() => run(save))}>
        <TextField
          label="Title (optional)"
          maxLength={500}
          placeholder="e.g. Meeting notes, Project brief…"
          value={title}
          onChange={({ target }) => change({ title: target.value })}
        />
        <TextAreaField
          label="Content"
          required
          rows={10}
          placeholder="Paste your conversation or document here…"
          hint={content && `${content.length.toLocaleString()} characters`}
          value={content}
          onChange={({ target }) => change({ content: target.value })}
        />
        {error && <AlertLine>{error}</AlertLine>}
        <Button type="submit" variant="primary" busy={busy && "Saving…"} disabled={!content.trim()}>
          Save to history
        </Button>
      </form>
    </>
  );
}

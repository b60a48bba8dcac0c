/** The dialogs that make a whiteboard and invite a guest to one. */
import { amountOf } from "#common/amounts.ts";
import type { WhiteboardSummary } from "#common/api/people/whiteboards.ts";
import { AmountField, TextField } from "#ui/index.ts";
import { KeptKeyOffer } from "../../../components/keptKeys/KeptKeyOffer.tsx";
import { useDraft, useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { FormDialog } from "../parts/FormDialog.tsx";
import { InvitationNotes } from "../parts/InvitationNotes.tsx";
import { createWhiteboard, inviteGuest } from "./api.ts";

const DEFAULT_CAP_USD = 10;
/**
 * The field and the reading on submit share this range, so both go by the same limits.
 */
const CAP_RANGE = { min: 0, max: 1_000 };
/**
 * The cap is text here because the field edits it as typed; it becomes a number on submit.
 */
const NEW_GUEST = { email: "", cap: String(DEFAULT_CAP_USD) };

export function NewWhiteboardDialog({
  onCreated,
  onClose,
}: {
  /**
   * May return a promise: `submit` waits for it, so the dialog's submit isn't over until the
   * caller is done with the new board.
   */
  onCreated(board: WhiteboardSummary): unknown;
  onClose(): void;
}) {
  // One key for every new board, so a title left unfinished is there when the dialog opens again.
  const [title, setTitle] = useDraft<string>("whiteboard:new", "");
  return (
    <FormDialog
      title="New whiteboard"
      busyLabel="Creating…"
      isComplete={title.trim() !== ""}
      submit={async () => {
        const board = await createWhiteboard(title);
        // Comes after the request, so a failed one leaves the title to try again, and before
        // `onCreated`, so a failure there doesn't leave the title of a board that exists.
        setTitle("");
        await onCreated(board);
      }}
      onClose={onClose}
    >
      <TextField
        label="Title"
        placeholder="Q2 brainstorm, Family vacation planning…"
        value={title}
        onChange={({ target }) => setTitle(target.value)}
      />
    </FormDialog>
  );
}

/**
 * The draft belongs to one board: an address typed for one doesn't turn up in the invitation to
 * another.
 */
export function GuestInviteDialog({ board, onClose }: { board: WhiteboardSummary; onClose(): void }) {
  const [{ email, cap }, change] = useFormDraft(`board-guest:${board.id}`, NEW_GUEST);
  return (
    <FormDialog
      title={`Invite to "${board.title}"`}
      description="They'll join as a guest. AI calls they trigger debit your credit pool."
      submitLabel="Invite"
      busyLabel="Sending…"
      submit={async () => {
        // A cap from which no amount can be read becomes 10. `??` lets a typed 0 stand, which `||`
        // would turn into 10.
        await inviteGuest(board.id, email, amountOf(cap, CAP_RANGE) ?? DEFAULT_CAP_USD);
        // Reached only once the invitation has gone through; if it fails, the address and the cap
        // stay as typed.
        change();
      }}
      onClose={onClose}
    >
      <TextField
        label="Email"
        type="email"
        required
        placeholder="guest@example.com"
        value={email}
        onChange={({ target }) => change({ email: target.value })}
      />
      <AmountField
        label="AI spend cap for this guest ($)"
        range={CAP_RANGE}
        value={cap}
        onChange={(typed) => change({ cap: typed })}
      />
      <KeptKeyOffer what="A guest's question" />
      <InvitationNotes />
    </FormDialog>
  );
}

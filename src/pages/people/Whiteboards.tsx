/** The user's whiteboards, active and archived. */
import { Plus, Presentation, X } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import type { WhiteboardSummary } from "#common/api/people/whiteboards.ts";
import { capitalize } from "#common/text.ts";
import {
  AlertLine,
  announce,
  Badge,
  Button,
  Card,
  IconButton,
  LoadingState,
  SvgIcon,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { authStore } from "../../lib/stores/auth.ts";
import { Section } from "./parts/Section.tsx";
import {
  archiveWhiteboard,
  listWhiteboards,
  removeParticipant,
  restoreWhiteboard,
} from "./whiteboards/api.ts";
import { GuestInviteDialog, NewWhiteboardDialog } from "./whiteboards/listDialogs.tsx";
import "./whiteboards/whiteboards.css";

/**
 * Viewers are left out; the card also requires an active board before it offers the invitation.
 */
const mayInvite = ({ my_role }: WhiteboardSummary) => my_role === "owner" || my_role === "editor";
/**
 * Whatever is not "active" is listed under Archived, so the two groups together hold each board
 * exactly once.
 */
const isActive = ({ status }: WhiteboardSummary) => status === "active";

/**
 * The buttons depend on role and status. An owner sees Open, Invite and Archive on an active
 * board, and Open and Restore on an archived one. An editor sees Open and Leave, plus Invite while
 * the board is active; a viewer sees Open and Leave. The labels repeat from card to card, so the
 * title is added as a description for screen readers.
 */
function WhiteboardCard({
  board,
  onOpen,
  onInvite,
  onArchive,
  onRestore,
  onLeave,
}: {
  board: WhiteboardSummary;
  onOpen(): void;
  onInvite(): void;
  onArchive(): void;
  onRestore(): void;
  onLeave(): void;
}) {
  // Owners are never offered Leave, and others are never offered Archive or Restore.
  const isOwn = board.my_role === "owner";
  return (
    <Card as="li" className="stack">
      <div className="ruled-list__main">
        <h3 className="named">{board.title}</h3>
        <p className="note">
          {capitalize(board.status)} {board.pause_ai && <Badge tone="warning">AI paused</Badge>}
        </p>
      </div>
      <div className="row">
        <Button small aria-description={board.title} onClick={onOpen}>
          Open
        </Button>
        {isActive(board) && mayInvite(board) && (
          <Button small variant="quiet" aria-description={board.title} onClick={onInvite}>
            Invite
          </Button>
        )}
        {!isOwn && (
          <Button small variant="quiet" aria-description={board.title} onClick={onLeave}>
            Leave
          </Button>
        )}
        {!isActive(board) && isOwn && (
          <Button small variant="quiet" aria-description={board.title} onClick={onRestore}>
            Restore
          </Button>
        )}
        {isActive(board) && isOwn && (
          <IconButton
            className="board-list__archive"
            label="Archive"
            title="Archive"
            aria-description={board.title}
            icon={X}
            onClick={onArchive}
          />
        )}
      </div>
    </Card>
  );
}

export default function Whiteboards() {
  // The loaded list is the single source for both groups. After a successful action it is changed
  // in place through setData rather than loaded again.
  const { data: boards, error, loading, reload, setData } = useLoad(listWhiteboards);
  const [isCreating, setCreating] = useState(false);
  // Holds the board whose guest dialog is open; undefined means that no dialog is shown.
  const [invitingTo, setInvitingTo] = useState<WhiteboardSummary>();
  // confirm() waits for the answer to a dialog that is drawn by question, so question has to stay
  // in the returned markup.
  const [confirm, question] = useConfirmDialog();
  // One action state per kind, so that each failure has its own message and can be dismissed
  // without touching the others.
  const archiving = useAction();
  const restoring = useAction();
  const leaving = useAction();
  const accountId = authStore(({ user }) => user?.id ?? "");
  const navigate = useNavigate();
  // Needs nothing but the id, so it serves both the Open button and the dialog that has just
  // created a board.
  const open = ({ id }: WhiteboardSummary) => navigate(`/app/whiteboard/${id}`);

  async function archive({ id, title }: WhiteboardSummary) {
    const isSure = await confirm({
      title: `Archive "${title}"?`,
      message: "It becomes read-only.",
      confirmLabel: "Archive",
    });
    // After a no, the request is never sent. After a failure the list stays as it was and
    // archiving.error is shown. After a success only the status changes, and the card moves to the
    // other group because the groups are filtered anew on each render.
    if (isSure && (await archiving.run(() => archiveWhiteboard(id))))
      setData((all) => all.map((board) => (board.id === id ? { ...board, status: "archived" } : board)));
  }

  // Unlike archiving and leaving, this runs without a question. It mirrors the change that archive
  // makes to the list.
  async function restore({ id }: WhiteboardSummary) {
    if (await restoring.run(() => restoreWhiteboard(id)))
      setData((all) => all.map((board) => (board.id === id ? { ...board, status: "active" } : board)));
  }

  // Leaving is the removal of a participant, with the user's own account id as the one to remove.
  async function leave({ id, title }: WhiteboardSummary) {
    const isSure = await confirm({
      title: `Leave "${title}"?`,
      message: "What you wrote stays there. You need a new invitation to come back.",
      confirmLabel: "Leave",
    });
    // Stops on a no as well as on a failed request, so the card disappears only once the service
    // has accepted the removal.
    if (!isSure || !(await leaving.run(() => removeParticipant(id, accountId)))) return;
    setData((all) => all.filter((board) => board.id !== id));
    // The card has been taken out together with the button that was pressed, so the announcement
    // names the board that was left.
    announce(`Left: ${title}`);
  }

  // The default covers the time before the list is loaded, when the filtered group is undefined.
  // An empty group yields false, which React does not draw, so no heading stands over nothing.
  // With three boards, one of them archived, Active gets two cards and Archived one.
  const renderGroup = (title: string, group: readonly WhiteboardSummary[] = []) =>
    group.length > 0 && (
      <Section title={title}>
        <ul className="board-list">
          {group.map((board) => (
            <WhiteboardCard
              key={board.id}
              board={board}
              onOpen={() => open(board)}
              onInvite={() => setInvitingTo(board)}
              onArchive={() => archive(board)}
              onRestore={() => restore(board)}
              onLeave={() => leave(board)}
            />
          ))}
        </ul>
      </Section>
    );

  // The empty panel asks for a length of exactly 0. While loading, or after a first load that
  // failed, boards is undefined, so the page does not claim that there are none.
  return (
    <div className="page flow">
      <PageIntro
        title="Whiteboards"
        action={
          <Button variant="primary" onClick={() => setCreating(true)}>
            <SvgIcon of={Plus} small /> New whiteboard
          </Button>
        }
      >
        Collaborative canvases with humans + AI personas.
      </PageIntro>
      {loading && <LoadingState />}
      <QueryError error={error} what="your whiteboards" onRetry={reload} />
      {archiving.error && (
        <AlertLine onDismiss={archiving.clearError}>Archive failed: {archiving.error}</AlertLine>
      )}
      {restoring.error && (
        <AlertLine onDismiss={restoring.clearError}>Restore failed: {restoring.error}</AlertLine>
      )}
      {leaving.error && (
        <AlertLine onDismiss={leaving.clearError}>You still take part: {leaving.error}</AlertLine>
      )}
      {boards?.length === 0 && (
        <EmptyPanel
          icon={Presentation}
          title="No whiteboards yet"
          text="Create a whiteboard to brainstorm with your team and AI personas on a shared canvas."
        >
          <Button onClick={() => setCreating(true)}>Create your first whiteboard</Button>
        </EmptyPanel>
      )}
      {renderGroup("Active", boards?.filter(isActive))}
      {renderGroup(
        "Archived",
        boards?.filter((board) => !isActive(board)),
      )}
      {isCreating && <NewWhiteboardDialog onCreated={open} onClose={() => setCreating(false)} />}
      {invitingTo && <GuestInviteDialog board={invitingTo} onClose={() => setInvitingTo(undefined)} />}
      {question}
    </div>
  );
}

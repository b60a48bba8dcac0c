/** The people of a board. It reads their list again and again, and reports the user's own presence. */
import { Plus } from "lucide-react";
import { useEffect, useState } from "react";
import type { WhiteboardRole } from "#common/people/whiteboards.ts";
import { capitalize, pluralize } from "#common/text.ts";
import { Button, errorText, LoadingState, Popover, SvgIcon, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { failureCode } from "../../../lib/api/errors.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { ActionButton } from "../parts/ActionButton.tsx";
import { listParticipants, sendHeartbeat } from "./api.ts";
import { ParticipantAvatar, ParticipantCard } from "./ParticipantCard.tsx";

/**
 * Changes that others make to the list show up after about ten seconds at the latest, plus the
 * time of the request.
 */
const POLL_MS = 10_000;
/**
 * The first report goes out one full interval after the panel appears, not at once.
 */
const HEARTBEAT_MS = 20_000;
const COLLAPSED_ROWS = 8;

export interface ParticipantsPanelProps {
  boardId: string;
  /** Holds until the list names a newer one. */
  loadedRole: WhiteboardRole;
  /** Reports the user's own role, which others can change while the page is open. */
  onRole(role: WhiteboardRole): void;
  /** Hears that the list is closed to the user, who may have been removed while the board's line was cut. */
  onGone(): void;
  onInvite(): Promise<unknown>;
}

/**
 * The user's role makes a round trip: the list names it, `onRole` carries it to the page, and
 * `loadedRole` serves only where the list has no row for the user.
 */
export function ParticipantsPanel({ boardId, loadedRole, onRole, onGone, onInvite }: ParticipantsPanelProps) {
  const { data: people, error, reload } = useLoad(() => listParticipants(boardId), { key: boardId });
  const ownId = authStore((state) => state.user?.id);
  const [isExpanded, setExpanded] = useState(false);
  // One id for the whole list and not a flag for each row, so at most one card is open. A row that
  // closes clears it only if it still holds that row's id: when a click on B opens B before A
  // reports that it closed, B stays open.
  const [openId, setOpenId] = useState<string>();
  // Both timers start anew when the board or `reload` changes, so `reload` has to stay the same
  // function between renders, or the intervals would be cut off before they run out.
  useEffect(() => {
    const poll = setInterval(reload, POLL_MS);
    // A failed report is dropped without a message, since the next one follows in twenty seconds.
    const heartbeat = setInterval(() => sendHeartbeat(boardId).catch(() => {}), HEARTBEAT_MS);
    return () => {
      clearInterval(poll);
      clearInterval(heartbeat);
    };
  }, [boardId, reload]);
  const own = people?.find(({ user_id }) => user_id === ownId);
  // Each list reports it, also unchanged: the board's own answer may have named another one meanwhile.
  useEffect(() => {
    if (own) onRole(own.role);
  }, [own, onRole]);

  // Only this code means that the board is closed to the user. Other failures, such as a lost
  // connection, leave the page open while the polling goes on.
  useEffect(() => {
    if (failureCode(error) === "NOT_FOUND") onGone();
  }, [error, onGone]);

  // The error takes the panel's place only while there is no list to show.
  if (!people)
    return (
      <aside className="board-people" aria-label="Participants">
        {error ? (
          <QueryError error={error} what="the participants" onRetry={reload} />
        ) : (
          <LoadingState label="Loading participants..." inline />
        )}
      </aside>
    );

  const ownRole = own?.role ?? loadedRole;
  // Owners and editors may invite and manage, but each row narrows it further: an owner may manage
  // everybody the card allows, an editor only people who are not editors, and themselves. Editor A
  // thus gets buttons on a viewer and on A, but none on editor B.
  const mayManage = ["owner", "editor"].includes(ownRole);
  // Takes over the requests that a card has started. The card closes at once, without waiting for
  // the answer.
  function follow(request: Promise<unknown>) {
    setOpenId(undefined);
    // The catch stands before the reload, so the list is read again after a failure too and shows
    // what really holds.
    void request.catch((failure) => notifyToast(errorText(failure))).then(reload);
  }

  return (
    <aside className="board-people" aria-label="Participants">
      <div className="board-people__head">
        <p className="heading">{pluralize(people.length, "person", "people")}</p>
        {mayManage && (
          <ActionButton variant="quiet" action={onInvite}>
            <SvgIcon of={Plus} small /> Invite
          </ActionButton>
        )}
      </div>
      {(isExpanded ? people : people.slice(0, COLLAPSED_ROWS)).map((person) => (
        <Popover
          key={person.user_id}
          label={person.display_name}
          align="end"
          open={openId === person.user_id}
          onOpenChange={(isOpen) =>
            setOpenId((id) => (isOpen ? person.user_id : id === person.user_id ? undefined : id))
          }
          trigger={
            <button type="button" className="board-person">
              <ParticipantAvatar person={person} />
              <span
                className="board-person__presence"
                data-presence={person.presence}
                role="img"
                aria-label={person.presence}
              />
              <span className="board-person__name">{person.display_name}</span>
              <span className="note">{capitalize(person.role)}</span>
            </button>
          }
        >
          <ParticipantCard
            boardId={boardId}
            person={person}
            mayManage={mayManage && (ownRole === "owner" || person.role !== "editor" || person === own)}
            onRequest={follow}
            onClose={() => setOpenId(undefined)}
          />
        </Popover>
      ))}
      {people.length > COLLAPSED_ROWS && (
        <Button variant="quiet" small onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? "Show less" : `+${people.length - COLLAPSED_ROWS} more`}
        </Button>
      )}
    </aside>
  );
}

/** A participant's avatar, and the card with the details and what a manager may change. */
import type { WhiteboardParticipant } from "#common/api/people/whiteboards.ts";
import { ASSIGNABLE_BOARD_ROLES } from "#common/people/whiteboards.ts";
import { capitalize } from "#common/text.ts";
import { Avatar, Badge, Button } from "#ui/index.ts";
import { changeParticipant, removeParticipant } from "./api.ts";
import { avatarColor } from "./avatarColor.ts";

/**
 * The initials are the first two characters of the name in capitals, not one from each word: "anna
 * lee" gives "AN", and an empty name gives "?". The colour hangs on the user's id, so it stays
 * when the name changes.
 */
export function ParticipantAvatar({
  person: { user_id, display_name },
  size = 28,
}: {
  person: WhiteboardParticipant;
  size?: number;
}) {
  return (
    <Avatar
      name={display_name}
      initials={(display_name || "?").slice(0, 2).toUpperCase()}
      color={avatarColor(user_id)}
      size={size}
    />
  );
}

export interface ParticipantCardProps {
  boardId: string;
  person: WhiteboardParticipant;
  /**
   * Decided by the panel, which knows the user's own role. The card adds one rule of its own: a
   * person whose role is "owner" gets no buttons for change or removal, whatever is passed here.
   */
  mayManage: boolean;
  /**
   * Gets a request that is already under way, since the click starts it. The card neither waits
   * for it nor catches its failure, so the receiver must do both.
   */
  onRequest(request: Promise<unknown>): void;
  onClose(): void;
}

export function ParticipantCard({ boardId, person, mayManage, onRequest, onClose }: ParticipantCardProps) {
  // The state comes from the list as last read, and the mute button sends its opposite as a fixed
  // value, not as "toggle". Two clicks on the same state therefore ask for the same thing. The
  // role buttons likewise leave out the role that the list names.
  const { user_id: userId, role, muted_cursor: isMuted } = person;
  return (
    <div className="stack board-card">
      <div className="row">
        <ParticipantAvatar person={person} size={40} />
        <div className="ruled-list__main">
          <strong>{person.display_name}</strong>
          <span className="note">@{person.handle}</span>
          {person.email_visible && <span className="note">{person.email}</span>}
        </div>
      </div>
      <p>Role: {capitalize(role)}</p>
      <p className="row">
        {person.permissions.map((name) => (
          <Badge key={name}>{name.replace("_", " ")}</Badge>
        ))}
      </p>
      <p className="note">
        Joined {new Date(person.joined_at).toLocaleString()}
        <br />
        Last active {new Date(person.last_active_at).toLocaleString()}
      </p>
      <div className="row">
        {mayManage && role !== "owner" && (
          <>
            {ASSIGNABLE_BOARD_ROLES.filter((other) => other !== role).map((other) => (
              <Button
                key={other}
                small
                onClick={() => onRequest(changeParticipant(boardId, userId, { role: other }))}
              >
                Make {capitalize(other)}
              </Button>
            ))}
            <Button
              small
              onClick={() => onRequest(changeParticipant(boardId, userId, { muted_cursor: !isMuted }))}
            >
              {isMuted ? "Unmute cursor" : "Mute cursor"}
            </Button>
            <Button small variant="danger" onClick={() => onRequest(removeParticipant(boardId, userId))}>
              Remove from session
            </Button>
          </>
        )}
        <Button small variant="quiet" onClick={onClose}>
          Close
        </Button>
      </div>
    </div>
  );
}

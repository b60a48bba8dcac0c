/** The notes of a shared room, laid out on a canvas, and what AI can make of them. */
import { type SetStateAction, useCallback, useEffect, useState } from "react";
import {
  AlertLine,
  errorText,
  LoadingState,
  PaneEmptyState,
  Select,
  UnsentNotice,
  useLatest,
} from "#ui/index.ts";
import { collaborationBridge, type Result } from "../../../lib/bridge/index.ts";
import { ListEndNote } from "../../../lib/ListEndNote.tsx";
import { useKept } from "../../../lib/useKept.ts";
import type { Space } from "../usePeople.ts";
import { Room } from "./Room.tsx";
import "./rooms.css";

/**
 * Lets the user choose a space and one of its rooms, and shows that room with the note being
 * written for it. The chosen space drives an effect that reads its rooms, and the answer is stored
 * with the space's id so that it never stands for another one. Notes are kept by room, apart from
 * the room on display, so switching leaves them alone. Failures of reading and those the room
 * reports share one alert, which is emptied whenever a room or space is opened.
 */
type RoomSummary = Result<"collaboration.listRooms">["rooms"][number];

/** By room, the note that is being written for it. */
type Notes = Readonly<Record<string, { readonly spaceId: string; readonly text: string }>>;
const NO_NOTES: Notes = {};

interface RoomWorkbenchInput {
  spaces: readonly Space[];
  complete: boolean;
  /** The team that was pressed or made last. */
  picked: { readonly id: string } | undefined;
}

export function RoomWorkbench({ spaces, complete, picked }: RoomWorkbenchInput) {
  const [spaceId, setSpaceId] = useState("");
  const [found, setFound] = useState<{ spaceId: string; rooms: RoomSummary[] }>();
  /** Empty when the user has chosen none. */
  const [pickedRoom, setPickedRoom] = useState<string>();
  const [error, setError] = useState("");
  const [notes, setNotes] = useKept("room notes", NO_NOTES);
  const begin = useLatest();
  // Compared by identity, not by id: a press that brings a new object is followed even if it names
  // the same team.
  const [followed, setFollowed] = useState(picked);

  /** What has failed in the room before is no word about this one. */
  function openRoom(id: string | undefined) {
    setError("");
    setPickedRoom(id);
  }
  function openSpace(id: string) {
    openRoom(undefined);
    setSpaceId(id);
  }
  // Runs while rendering, so `followed` must be set too, or the condition would hold again at
  // once. A team whose space is not listed yet stays pending until the spaces contain it.
  if (picked && picked !== followed && spaces.some(({ id }) => id === picked.id)) {
    setFollowed(picked);
    openSpace(picked.id);
  }
  // With no space chosen the first one is taken. A chosen space that a complete list lacks is
  // emptied here, and the next render takes the first; an incomplete list proves nothing.
  if (!spaceId && spaces[0]) setSpaceId(spaces[0].id);
  else if (spaceId && complete && !spaces.some(({ id }) => id === spaceId)) setSpaceId("");

  // With the spaces, and when a team is pressed, the rooms are read again: the last attempt may have failed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!spaceId) return;
    const isShown = begin();
    collaborationBridge.listRooms(spaceId).then(
      ({ rooms }) => isShown() && setFound({ spaceId, rooms }),
      (failure) => {
        if (!isShown()) return;
        // Rooms already read for this space survive a failed reading. Otherwise an empty list is
        // stored, which ends the loading state.
        setFound((before) => (before?.spaceId === spaceId ? before : { spaceId, rooms: [] }));
        setError(errorText(failure));
      },
    );
  }, [spaceId, spaces, picked, begin]);

  const rooms = found?.spaceId === spaceId ? found.rooms : undefined;
  // An empty string shows no room, while undefined or an id that is not listed falls back to the
  // first: with rooms r1 and r2, a picked r9 gives r1.
  const room = pickedRoom === "" ? undefined : (rooms?.find(({ id }) => id === pickedRoom) ?? rooms?.[0]);
  const lost = complete
    ? Object.entries(notes).filter(([, note]) => !spaces.some(({ id }) => id === note.spaceId))
    : [];
  // An empty text removes the room's entry. An existing note keeps the space it was begun in,
  // which later decides whether it counts as lost.
  const writeNote = (roomId: string, next: SetStateAction<string>) =>
    setNotes(({ [roomId]: before, ...others }) => {
      const text = typeof next === "function" ? next(before?.text ?? "") : next;
      return text ? { ...others, [roomId]: { spaceId: before?.spaceId ?? spaceId, text } } : others;
    });
  const clearError = useCallback(() => setError(""), []);

  return (
    <section className="room-workbench" aria-label="Shared room">
      <header>
        <div>
          <h2 className="title">Think together, keep the context.</h2>
          <p className="note">
            Room messages, note placement, and bounded AI synthesis are available without leaving Desktop.
          </p>
        </div>
        <Select
          aria-label="Space"
          value={spaceId}
          onPick={openSpace}
          options={[["", "Choose a Space"], ...spaces.map(({ id, name }) => [id, name] as const)]}
        />
        <Select
          aria-label="Room"
          value={room?.id ?? ""}
          disabled={!rooms?.length}
          onPick={openRoom}
          options={[["", "Choose a room"], ...(rooms ?? []).map(({ id, name }) => [id, name] as const)]}
        />
      </header>
      {error && <AlertLine onDismiss={clearError}>{error}</AlertLine>}
      <ListEndNote count={rooms?.length ?? 0} noun="rooms" />
      {lost.map(([roomId, { text }]) => (
        <UnsentNotice
          key={roomId}
          reason="Not sent: you are signed out, or you no longer take part in this space."
          text={text}
          onDiscard={() => writeNote(roomId, "")}
        />
      ))}
      {!spaceId && <PaneEmptyState text="Create or select a Space to open its rooms." />}
      {spaceId && !rooms && <LoadingState label="Loading rooms…" />}
      {rooms && !room && <PaneEmptyState text="No rooms are available in this Space." />}
      {room && (
        <Room
          roomId={room.id}
          readers={spaces.find(({ id }) => id === spaceId)?.name}
          note={notes[room.id]?.text ?? ""}
          onType={(next) => writeNote(room.id, next)}
          onError={setError}
        />
      )}
    </section>
  );
}

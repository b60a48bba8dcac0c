/** A space with its rooms and members, and the room that the address names. */
import { ArrowLeft, ChevronDown, ChevronUp, MessageCircle, Plus, Users } from "lucide-react";
import { useState } from "react";
import { Link, NavLink, useNavigate, useParams } from "react-router";
import type { Room, RoomActivityEvent } from "#common/api/people/rooms.ts";
import { SPACE_MANAGER_ROLES } from "#common/vocabulary.ts";
import { Button, cx, LoadingState, SvgIcon, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { GonePage } from "../../components/GonePage.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { useCatchUp } from "../../lib/useCatchUp.ts";
import { useEventStream } from "../../lib/useEventStream.ts";
import { usePageName } from "../../lib/usePageName.ts";
import { activityUrl, listRooms, listSpaces } from "./rooms/api.ts";
import { CreateRoomDialog } from "./rooms/createDialogs.tsx";
import { RoomView } from "./rooms/RoomView.tsx";
import { SpaceMembersPanel } from "./rooms/SpaceMembersPanel.tsx";
import { isOfSpace, ROOM_MODE_LOOKS } from "./rooms/tables.ts";
import "./rooms/rooms.css";

/**
 * Both requests run at the same time, and if either fails the whole load fails. The address is
 * matched against the user's list of spaces, so `space` is undefined when that list lacks the id,
 * even if the rooms came back. That is why readers of the result write `space?.`.
 */
async function loadSpace(spaceId: string) {
  const [spaces, rooms] = await Promise.all([listSpaces(), listRooms(spaceId)]);
  return { space: spaces.find(({ id }) => id === spaceId), rooms };
}

/** Loads the list again when somebody has added a room or changed a mode or a role. Every room's stream tells of it. */
function RoomListFollower({ roomId, onChange }: { roomId: string; onChange(): Promise<void> }) {
  const catchUp = useCatchUp(onChange);
  useEventStream<RoomActivityEvent>(activityUrl(roomId), (event) => {
    // A call without an event asks for a reload as well, since nothing tells what changed. Events
    // that `isOfSpace` turns down are left alone, so they don't load the list again.
    if (!event || isOfSpace(event)) catchUp();
  });
  // It draws nothing. Being a component lets the page start and stop the stream by rendering it or
  // not, which a hook called in the page itself could not do after the early returns.
  return null;
}

export default function RoomDetail() {
  // `roomId` is undefined when the address names the space alone. The page then shows the list
  // beside an empty panel.
  const { spaceId = "", roomId } = useParams();
  // The space is the key of the load and the room its revision, so both parts of the address reach
  // `useLoad`, though `loadSpace` itself needs only the space.
  const { data, error, reload, setData } = useLoad(() => loadSpace(spaceId), {
    key: spaceId,
    revision: roomId,
  });
  // Undefined while loading, without a room in the address, and for a room that the list doesn't
  // hold. In each case the page has no `RoomView`.
  const room = data?.rooms.find(({ id }) => id === roomId);
  // The room's name goes before the space's. The hooks here stand above the early returns because
  // React needs the same hooks in the same order at each render.
  usePageName((room ?? data?.space)?.name);
  const [isCreating, setCreating] = useState(false);
  const [showsMembers, setShowsMembers] = useState(false);
  const navigate = useNavigate();
  // Only the first wait replaces the page. Once there is data or an error, the layout below shows
  // whichever of them is there, or both.
  if (!data && !error) return <LoadingState label="Loading..." />;

  // A 404 takes the place of the whole page. Any other failure is shown in the side column with a
  // way to retry.
  if (failureStatus(error) === 404)
    return <GonePage what="Space" trail={<Link to="/app/rooms">Spaces</Link>} />;

  // False until the space is known, so nobody is offered a new room on a guess.
  const mayWrite = data?.space?.may_write ?? false;
  // One stream is enough for the list, so with no room open the first one is followed: for rooms a
  // and b and an address without a room, that is a. A space without rooms has no stream to follow.
  const heardRoom = room ?? data?.rooms[0];
  // Changes the shown list in place without asking the service, and leaves the space beside it as
  // it is. New rooms and changed modes both go through here.
  const setRooms = (change: (rooms: Room[]) => Room[]) =>
    setData((shown) => ({ ...shown, rooms: change(shown.rooms) }));
  // The room joins the list before the address changes. In the other order the new address would
  // name a room that `find` can't see yet, and the page would ask to select a room.
  function openNew(made: Room) {
    setRooms((rooms) => [...rooms, made]);
    return navigate(`/app/rooms/${spaceId}/${made.id}`);
  }

  return (
    <div className={cx("space", room && "space--with-room")}>
      <nav className="space__side" aria-label="Space">
        <Link className="button button--quiet button--s" to="/app/rooms">
          <SvgIcon of={ArrowLeft} small /> Spaces
        </Link>
        <h1 className="named">{data?.space?.name ?? spaceId}</h1>
        <QueryError error={error} what="this space" onRetry={reload} />
        {data && (
          <>
            <ul>
              {data.rooms.map(({ id, name, mode }) => (
                <li key={id}>
                  <NavLink className="space__room" to={`/app/rooms/${spaceId}/${id}`}>
                    <SvgIcon of={ROOM_MODE_LOOKS[mode].icon} small /> <span>{name}</span>
                  </NavLink>
                </li>
              ))}
            </ul>
            {mayWrite && (
              <Button variant="quiet" small onClick={() => setCreating(true)}>
                <SvgIcon of={Plus} small /> New room
              </Button>
            )}
            <Button
              variant="quiet"
              small
              aria-expanded={showsMembers}
              onClick={() => setShowsMembers(!showsMembers)}
            >
              <SvgIcon of={Users} small /> Members{" "}
              <SvgIcon of={showsMembers ? ChevronUp : ChevronDown} small />
            </Button>
            {showsMembers && <SpaceMembersPanel spaceId={spaceId} ownRole={data.space?.role ?? ""} />}
          </>
        )}
      </nav>
      {room ? (
        // The key keeps one room's drafts, panels and late answers out of the next.
        <RoomView
          key={room.id}
          room={room}
          mayWrite={mayWrite}
          isManager={SPACE_MANAGER_ROLES.some((role) => role === data?.space?.role)}
          spacePath={`/app/rooms/${spaceId}`}
          onModeChange={(mode) =>
            setRooms((rooms) => rooms.map((one) => (one.id === room.id ? { ...one, mode } : one)))
          }
        />
      ) : (
        <div className="space__empty">
          {data && <EmptyPanel icon={MessageCircle} title="Select a room to start" text="" />}
        </div>
      )}
      {heardRoom && <RoomListFollower roomId={heardRoom.id} onChange={reload} />}
      {isCreating && (
        <CreateRoomDialog spaceId={spaceId} onCreated={openNew} onClose={() => setCreating(false)} />
      )}
    </div>
  );
}

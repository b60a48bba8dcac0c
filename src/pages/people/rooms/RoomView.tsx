/** One room: its header, its stream and composer, and the panel beside them. */

import { ArrowLeft, Lock, type LucideIcon, StickyNote, Zap } from "lucide-react";
import { Suspense, useCallback, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { Room, RoomActivityEvent, RoomEntry, RoomMode } from "#common/api/people/rooms.ts";
import { ROOM_MODES } from "#common/vocabulary.ts";
import { Chip, errorText, LoadingState, Segments, SvgIcon, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { UnsentText } from "../../../components/UnsentText.tsx";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { useCatchUp } from "../../../lib/useCatchUp.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { AmbientSummaryPanel } from "./AmbientSummaryPanel.tsx";
import { activityUrl, type CanvasPositions, deleteEntry, listEntries, setRoomMode } from "./api.ts";
import { PrivateAsidePanel } from "./PrivateAsidePanel.tsx";
import { RoomComposer } from "./RoomComposer.tsx";
import { RoomStream } from "./RoomStream.tsx";
import { hasCanvas, isOfSpace, ROOM_MODE_LOOKS } from "./tables.ts";

/**
 * Joins two sources into the list that is shown: the entries loaded from the service, and those
 * this user has just added. Events serve only as a signal, upon which catchUp asks for what is new
 * or, after other changes or a lost connection, for the whole list. Composer and whiteboard hand
 * their new entries to append, which shows them at once and catches up as well. The mode belongs
 * to the parent: it comes in with room and changes through onModeChange. The whiteboard's code is
 * loaded apart from the page, hence the Suspense around it.
 */
const WhiteboardPanel = lazyPart(() => import("./canvas/WhiteboardPanel.tsx"));

/** What an activity that only adds entries is called. */
const ADDING_ACTIVITIES = new Set([
  "new message",
  "new notes",
  "AI answered",
  "board synthesized",
  "decisions extracted",
]);

/**
 * Appends what isn't there yet, by id, and leaves the order and the objects of the first list
 * alone. Where both hold an id, the first list's version stays: ids 1, 2 and 2, 3 give 1, 2, 3.
 */
function addNew(all: readonly RoomEntry[], added: readonly RoomEntry[]): RoomEntry[] {
  const known = new Set(all.map(({ id }) => id));
  return [...all, ...added.filter(({ id }) => !known.has(id))];
}

type Panel = "Aside" | "Ambient" | "Whiteboard";

function RoomModeSwitcher({ room, onSwitched }: { room: Room; onSwitched(mode: RoomMode): void }) {
  // Only tells which option shows the dots while the request runs. The marked option is room.mode,
  // which changes once the parent has taken over the new mode, so a failure needs no way back.
  const [chosen, setChosen] = useState(room.mode);
  const { busy, error, run } = useAction();
  async function switchTo(mode: RoomMode) {
    setChosen(mode);
    if (await run(() => setRoomMode(room.id, mode))) onSwitched(mode);
  }
  const options = ROOM_MODES.map((value) => ({
    value,
    label: busy && value === chosen ? "..." : ROOM_MODE_LOOKS[value].label,
  }));
  return (
    <div className="room__modes">
      <Segments
        legend="Switch room mode"
        value={room.mode}
        options={options}
        disabled={busy}
        onPick={switchTo}
      />
      <ActionError text={error} />
    </div>
  );
}

export function RoomView({
  room,
  mayWrite,
  isManager,
  spacePath,
  onModeChange,
}: {
  room: Room;
  mayWrite: boolean;
  isManager: boolean;
  spacePath: string;
  onModeChange(mode: RoomMode): void;
}) {
  const { data: entries, error, reload, setData } = useLoad(() => listEntries(room.id));
  const [chosenPanel, setPanel] = useState<Panel>();
  const [showsModes, setShowsModes] = useState(false);
  // Derived, not reset: in a mode without a canvas the whiteboard is hidden, but the choice is
  // kept, and it opens again when the mode has one.
  const panel = chosenPanel === "Whiteboard" && !hasCanvas(room.mode) ? undefined : chosenPanel;
  const { label, icon } = ROOM_MODE_LOOKS[room.mode];

  /** Shown at once. The list brings them again, in their place among what others have written meanwhile. */
  const [own, setOwn] = useState<readonly RoomEntry[]>([]);
  // Undefined until the first list is there, which the markup takes as loading or failed. An empty
  // list counts as loaded.
  const shown = entries && addNew(entries, own);
  // Once the list has them, it also tells when they are gone.
  useEffect(() => {
    const known = new Set(entries?.map(({ id }) => id));
    // The check keeps this effect from running forever: filter makes a new array each time, and
    // own is among the dependencies.
    if (own.some(({ id }) => known.has(id))) setOwn(own.filter(({ id }) => !known.has(id)));
  }, [entries, own]);
  const ownId = authStore(({ user }) => user?.id);
  // Has to stay the same function from draw to draw, as the memoized cards in the stream compare
  // it.
  const remove = useCallback(
    async (entryId: string) => {
      // The failure ends here as a toast, so the list is loaded again either way and shows what
      // the service holds.
      await deleteEntry(room.id, entryId).catch((failure) => notifyToast(errorText(failure)));
      await reload();
    },
    [room.id, reload],
  );
  const hasChangedBefore = useRef(false);
  const hasConnected = useRef(false);
  const catchUp = useCatchUp(async () => {
    // Taken from entries, not from shown. If the list ends with A, someone else writes B and then
    // this user C, asking after A brings B and C, but asking after C would miss B. An empty or
    // unloaded list has no newest entry and is loaded whole.
    const newest = entries?.at(-1);
    if (!newest || hasChangedBefore.current) {
      // Cleared before the request, so that a change reported while it runs can set it again.
      hasChangedBefore.current = false;
      return reload();
    }
    const added = await listEntries(room.id, newest.id).catch(() => undefined);
    // Only the whole list is asked for again once a lost connection is back.
    if (!added) return reload();
    if (added.length > 0) setData((all) => addNew(all, added));
  });
  const isLive = useEventStream<RoomActivityEvent>(activityUrl(room.id), (event) => {
    if (event && isOfSpace(event)) return;
    // Notes that were moved or grouped are old ones. Without a connection that went unheard.
    if (event ? !ADDING_ACTIVITIES.has(event.kind) : hasConnected.current) hasChangedBefore.current = true;
    // Set only after the check above, so the first connection isn't taken for a return after a
    // loss.
    hasConnected.current = true;
    catchUp();
  });
  // The space's page may have made the connection before the room was opened.
  useEffect(() => {
    if (isLive) hasConnected.current = true;
  }, [isLive]);
  // The request that follows makes the loaded list hold the entries too, upon which the effect
  // above takes them out of own.
  function append(...added: RoomEntry[]) {
    setOwn((before) => addNew(before, added));
    catchUp();
  }
  // Writes the positions into the loaded list without asking for it again. Entries that aren't
  // named keep their object, so their cards are not drawn anew.
  function keepPositions(positions: CanvasPositions) {
    const moved = new Map(positions.map(({ entryId, x, y }) => [entryId, { canvas: { x, y } }]));
    setData((all) =>
      all.map((entry) => {
        const metadata = moved.get(entry.id);
        return metadata ? { ...entry, metadata } : entry;
      }),
    );
  }
  function switchMode(mode: RoomMode) {
    onModeChange(mode);
    setShowsModes(false);
  }
  // A click on the open panel closes it and a click on another replaces it, so one is open at a
  // time.
  const renderToggle = (name: Panel, sign: LucideIcon) => (
    <Chip checked={panel === name} onClick={() => setPanel(panel === name ? undefined : name)}>
      <SvgIcon of={sign} small /> {name}
    </Chip>
  );

  return (
    <div className="room">
      <header className="room__head">
        <Link
          className="button button--quiet button--s button--icon room__back"
          to={spacePath}
          aria-label="Rooms of this space"
        >
          <SvgIcon of={ArrowLeft} small />
        </Link>
        <SvgIcon of={icon} small />
        <h2 className="named">{room.name}</h2>
        <span className="note">{label}</span>
        <div className="room__tools">
          {renderToggle("Aside", Lock)}
          {renderToggle("Ambient", Zap)}
          {hasCanvas(room.mode) && renderToggle("Whiteboard", StickyNote)}
          {mayWrite && (
            <Chip aria-expanded={showsModes} onClick={() => setShowsModes(!showsModes)}>
              Mode
            </Chip>
          )}
        </div>
      </header>
      {showsModes && mayWrite && <RoomModeSwitcher room={room} onSwitched={switchMode} />}
      <div className="room__body" data-panel={panel}>
        <div className="room__talk">
          {shown ? (
            <RoomStream
              entries={shown}
              mayWrite={mayWrite}
              mayDelete={({ author }) => isManager || author.id === ownId}
              onDelete={remove}
            />
          ) : (
            <div className="room__stream">
              {error ? (
                <QueryError error={error} what="this room" onRetry={reload} />
              ) : (
                <LoadingState label="Loading..." />
              )}
            </div>
          )}
          {mayWrite ? (
            <RoomComposer room={room} onEntry={append} />
          ) : (
            <div className="room__composer">
              <p className="note">You can read here, but not write.</p>
              <UnsentText draft={`room:${room.id}`} />
            </div>
          )}
        </div>
        {panel === "Aside" && <PrivateAsidePanel roomId={room.id} entries={shown ?? []} />}
        {panel === "Ambient" && <AmbientSummaryPanel roomId={room.id} mayWrite={mayWrite} />}
        {panel === "Whiteboard" && shown && (
          <Suspense fallback={<LoadingState label="Loading whiteboard…" />}>
            <WhiteboardPanel
              roomId={room.id}
              entries={shown}
              mayWrite={mayWrite}
              onEntries={append}
              onMoved={keepPositions}
            />
          </Suspense>
        )}
      </div>
    </div>
  );
}

/** One room: its notes on the canvas, a place to write the next one, and the two things AI does with them. */
import {
  type Dispatch,
  type FormEvent,
  type MouseEvent,
  memo,
  type SetStateAction,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { languageOf } from "#common/languageOf.ts";
import { nameRoomAuthor } from "#common/people/authors.ts";
import { pluralize } from "#common/text.ts";
import { Button, errorText, muteLog } from "#ui/index.ts";
import { collaborationBridge } from "../../../lib/bridge/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { useKept } from "../../../lib/useKept.ts";
import { offsetIn } from "../offsetIn.ts";
import { type DesktopRoomEntry, useRoom } from "./useRoom.ts";

interface RoomInput {
  roomId: string;
  /** The name of the space in which everybody reads it. */
  readers: string | undefined;
  note: string;
  onType: Dispatch<SetStateAction<string>>;
  onError: Dispatch<SetStateAction<string>>;
}

type Moved = Readonly<Record<string, { x: number; y: number }>>;
const NOT_MOVED: Moved = {};

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** The window gets no more of a room. */
const MOST_NOTES = 100;

/** The room is drawn anew every few seconds. */
const NoteText = memo(({ text }: { text: string }) => <p lang={languageOf(text)}>{text}</p>);

const EDGE = 16;
const CANVAS_BOTTOM = 480;
const NO_PLACE = { x: EDGE, y: EDGE };

/** The web app's canvas has no first corner. What lies before this one's would be out of reach, so all notes move along. */
function findShift(entries: readonly DesktopRoomEntry[]) {
  const shiftOf = (axis: "x" | "y") => {
    const first = Math.min(0, ...entries.map(({ canvas }) => canvas?.[axis] ?? 0));
    return first < 0 ? EDGE - first : 0;
  };
  return { x: shiftOf("x"), y: shiftOf("y") };
}

export function Room({ roomId, readers, note, onType, onError }: RoomInput) {
  const { entries: stored, isRead, show } = useRoom(roomId, onError);
  /** Where notes were laid and not saved yet. The room is read anew every few seconds. */
  const [moved, setMoved] = useKept<Moved>(`places in ${roomId}`, NOT_MOVED);
  const entries = useMemo(
    () => stored.map((entry) => (moved[entry.id] ? { ...entry, canvas: moved[entry.id] } : entry)),
    [stored, moved],
  );
  const [busy, setBusy] = useState("");
  const readersId = useId();
  const canvas = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was written before comes once the room is read
  useLayoutEffect(() => muteLog(canvas.current), [roomId, isRead]);
  const shownRoom = useRef(roomId);
  shownRoom.current = roomId;

  const [posted, setPosted] = useState<string>();
  const shift = useMemo(() => findShift(entries), [entries]);
  const placeOf = ({ canvas: { x, y } = NO_PLACE }: DesktopRoomEntry) => ({
    left: x + shift.x,
    top: y + shift.y,
  });
  const topOf = (entry: DesktopRoomEntry) => placeOf(entry).top;
  const topmost = entries.toSorted((a, b) => topOf(a) - topOf(b))[0];
  const bottom = Math.max(CANVAS_BOTTOM, ...entries.map(topOf));
  const opened = useRef<string>(undefined);

  // New notes are laid ever further down, so the frame goes to them: when a room opens, and after a post.
  useEffect(() => {
    const wanted = opened.current === roomId ? entries.find(({ id }) => id === posted) : topmost;
    if (!wanted) return;
    opened.current = roomId;
    setPosted(undefined);
    const { x, y } = wanted.canvas ?? NO_PLACE;
    const place = { left: x + shift.x - EDGE, top: y + shift.y - EDGE };
    canvas.current?.parentElement?.scrollTo?.(place);
  }, [roomId, entries, shift, posted, topmost]);

  const act = async (key: string, work: () => Promise<unknown>) => {
    setBusy(key);
    onError("");
    try {
      await work();
      const answer = await collaborationBridge.listRoomEntries(roomId);
      if (shownRoom.current === roomId) show(roomId, answer.entries);
    } catch (failure) {
      onError(errorText(failure));
    } finally {
      setBusy("");
    }
  };

  const synthesize = (operation: "cluster" | "decisions") =>
    void act(operation, () => collaborationBridge.synthesizeRoom(roomId, operation));

  const post = (event: FormEvent) => {
    event.preventDefault();
    if (!note.trim()) return;
    void act("post", async () => {
      setPosted((await collaborationBridge.postRoomEntry(roomId, note.trim())).entry.id);
      // What was typed meanwhile is the next note.
      onType((now) => (now.startsWith(note) ? now.slice(note.length).trimStart() : now));
    });
  };

  const positions = entries.flatMap(({ id, canvas: place }) => (place ? [{ entryId: id, ...place }] : []));
  const savePositions = () =>
    void act("positions", async () => {
      await collaborationBridge.updateCanvasPositions(roomId, positions);
      if (shownRoom.current === roomId) show(roomId, entries);
      setMoved((now) => Object.fromEntries(Object.entries(now).filter(([id, place]) => place !== moved[id])));
    });

  const move = (event: MouseEvent, entry: DesktopRoomEntry) => {
    const at = canvas.current && offsetIn(canvas.current, event);
    if (!at) return;
    const place = {
      x: clamp(at.x - 80, 8, 900) - shift.x,
      y: clamp(at.y - 30, 8, bottom) - shift.y,
    };
    setMoved((now) => ({ ...now, [entry.id]: place }));
  };

  return (
    <>
      <div className="desk-tools">
        <p className="note">
          {entries.length < MOST_NOTES ? pluralize(entries.length, "note") : `The latest ${MOST_NOTES} notes`}
        </p>
        <Button small disabled={busy !== ""} onClick={() => synthesize("cluster")}>
          Cluster with AI
        </Button>
        <Button small disabled={busy !== ""} onClick={() => synthesize("decisions")}>
          Extract decisions
        </Button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it */}
      <section className="desk room-frame" aria-label="Room notes canvas" tabIndex={0}>
        <div
          ref={canvas}
          className="room-canvas"
          // What others write, and what AI finds, is heard as it comes.
          role="log"
          aria-label="Notes"
          aria-live="polite"
          style={{ blockSize: `calc(${bottom}px + 12rem)` }}
        >
          {entries.length === 0 && (
            <p className="canvas-hint">
              Notes lie here, for everybody in this space. Write the first one below.
            </p>
          )}
          {entries.map((entry) => (
            <article
              key={entry.id}
              className="room-note"
              style={placeOf(entry)}
              onDoubleClick={(event) => move(event, entry)}
            >
              <small>
                {entry.kind}
                {entry.createdAt && <time dateTime={entry.createdAt}> · {formatDate(entry.createdAt)}</time>}
              </small>
              <NoteText text={entry.content || "Encrypted entry"} />
              <small>{nameRoomAuthor(entry.kind, entry.authorName || "A member")}</small>
            </article>
          ))}
        </div>
      </section>
      {/* The canvas fills the page, and the space's name stands above it. */}
      {readers && (
        <p className="note" id={readersId}>
          Everybody in “{readers}” will see what you post.
        </p>
      )}
      <form className="room-composer" onSubmit={post}>
        <textarea
          className="input"
          rows={2}
          maxLength={20_000}
          aria-label="New note"
          aria-describedby={readers && readersId}
          placeholder="Add a note to this room…"
          value={note}
          onChange={(event) => onType(event.target.value)}
        />
        <Button type="submit" variant="send" disabled={busy !== "" || !note.trim()}>
          Post note
        </Button>
        <Button disabled={busy !== "" || positions.length === 0} onClick={savePositions}>
          Save positions
        </Button>
      </form>
    </>
  );
}

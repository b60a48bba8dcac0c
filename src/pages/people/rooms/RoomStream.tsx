/** A room's entries. It follows the newest one. */
import { Trash2 } from "lucide-react";
import { Fragment, memo, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import type { RoomEntry } from "#common/api/people/rooms.ts";
import { languageOf } from "#common/languageOf.ts";
import { nameRoomAuthor } from "#common/people/authors.ts";
import { InlineConfirm, SvgIcon } from "#ui/index.ts";
import { formatClock, formatDay } from "../parts/texts.ts";
import { ROOM_ENTRY_LABELS } from "./tables.ts";

/** Entries are grouped, so that the browser skips whole groups that are out of sight. */
const GROUP_SIZE = 100;
/**
 * Closer to the bottom than this, a reader still counts as following, so a small scroll doesn't
 * stop it.
 */
const NEAR_END_PX = 80;

/**
 * Drawn again only when entry or onDelete is another object than before. So the parent has to pass
 * the same onDelete each time, or all cards are redrawn with each new entry.
 */
const RoomEntryCard = memo(function RoomEntryCard({
  entry: { id, kind, content, author, created_at },
  onDelete,
}: {
  entry: RoomEntry;
  onDelete: ((id: string) => Promise<unknown>) | undefined;
}) {
  // A kind without a label shows just the author's name.
  const look = ROOM_ENTRY_LABELS.get(kind);
  return (
    <article className="room-entry" data-kind={kind}>
      <p className="room-entry__label note">
        {look && (
          <>
            <SvgIcon of={look.icon} small /> {look.label} ·{" "}
          </>
        )}
        <strong>{nameRoomAuthor(kind, author.name)}</strong>
        {onDelete && (
          <InlineConfirm
            className="button--icon"
            aria-label="Delete message"
            title="Delete message"
            confirmLabel="Delete"
            onConfirm={() => onDelete(id)}
          >
            <SvgIcon of={Trash2} small />
          </InlineConfirm>
        )}
      </p>
      <p className="people-text" dir="auto" lang={languageOf(content)}>
        {content}
      </p>
      <time className="note" dateTime={created_at}>
        {formatClock(created_at)}
      </time>
    </article>
  );
});

/** The entries with which a new day begins, and what that day is called. */
function listDays(entries: readonly RoomEntry[]): ReadonlyMap<string, string> {
  const days = new Map<string, string>();
  let last = "";
  for (const { id, created_at } of entries) {
    // Entries have to come in order of time, as each is compared only with the one before. Three
    // entries of Monday, Monday and Tuesday mark the first and the third.
    const day = formatDay(created_at);
    if (day !== last) days.set(id, day);
    last = day;
  }
  return days;
}

interface RoomStreamProps {
  entries: readonly RoomEntry[];
  mayWrite: boolean;
  /**
   * Asked for each entry on each draw. Where it says no, the card gets no onDelete and shows no
   * button.
   */
  mayDelete(entry: RoomEntry): boolean;
  onDelete(entryId: string): Promise<unknown>;
}

export function RoomStream({ entries, mayWrite, mayDelete, onDelete }: RoomStreamProps) {
  const stream = useRef<HTMLDivElement>(null);
  /** Who reads older entries stays there when others write. */
  const isAtEnd = useRef(true);
  const count = entries.length;
  // Runs before the browser paints, so a new entry doesn't first appear below the edge. It depends
  // on the count alone: an entry changed in place doesn't move the reader.
  useLayoutEffect(() => {
    if (stream.current && count > 0 && isAtEnd.current)
      stream.current.scrollTop = stream.current.scrollHeight;
  }, [count]);
  // A panel or a phone's keyboard takes its room from the newest entries.
  useEffect(() => {
    const element = stream.current;
    // Without ResizeObserver the stream still follows new entries, just not changes of its own
    // height.
    if (!element || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(() => {
      if (isAtEnd.current) element.scrollTop = element.scrollHeight;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const days = useMemo(() => listDays(entries), [entries]);
  // 250 entries give groups of 100, 100 and 50. A new entry at the end changes only the last group
  // or begins another, and a group keeps its key as long as its first entry stays.
  const groups = Array.from({ length: Math.ceil(count / GROUP_SIZE) }, (_, at) =>
    entries.slice(at * GROUP_SIZE, (at + 1) * GROUP_SIZE),
  );
  return (
    <div
      ref={stream}
      className="room__stream"
      role="log"
      aria-label="Entries"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With 2000 px of content, 1350 scrolled and 600 visible, 50 are left, which counts as the
        // end. At 1300 scrolled, 100 are left and the stream stays put. A ref is enough, since
        // nothing drawn depends on it.
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
      }}
    >
      {count === 0 && (
        <p className="note people-empty">No entries yet.{mayWrite && " Start the conversation."}</p>
      )}
      {groups.map((group) => (
        <div key={group[0]?.id} className="room__group">
          {group.map((entry) => (
            <Fragment key={entry.id}>
              {days.has(entry.id) && <p className="room__day note">{days.get(entry.id)}</p>}
              <RoomEntryCard entry={entry} onDelete={mayDelete(entry) ? onDelete : undefined} />
            </Fragment>
          ))}
        </div>
      ))}
    </div>
  );
}

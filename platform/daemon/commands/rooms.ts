/** Spaces and the notes in their rooms. Who follows a room gets its whole list after each change. */
import { randomUUID } from "node:crypto";
import { asRecord, capList, clampNumber, cutText, oneOf } from "../../../core/shared/normalise.ts";
import { ROOM_ENTRY_KINDS, SPACE_TYPES, SPACE_VISIBILITIES } from "../../../core/shared/vocabulary.ts";
import { type Args, type CreateFamily, fitting, isoDate, refuse, requiredText } from "../family.ts";
import { freePlace, groupPlaces, type Place } from "../services/noteLayout.ts";
import { createRecords } from "../services/records.ts";
import { createRoomSynthesis } from "../services/roomSynthesis.ts";
import { createTopics } from "../services/topics.ts";

/**
 * Keeps spaces, their rooms and the notes in them, and pushes a room's list to its followers.
 * Spaces and rooms are records, while notes are rows of their own table with an optional place on
 * a canvas. Commands first look up the room, then write, and announce only after the write or its
 * transaction is done, so followers read finished data. Synthesis reads the same notes, lets the
 * assistant group them or pull out decisions, and stores the result as further notes.
 */
interface Space {
  readonly id: string;
  readonly name: string;
  readonly type: (typeof SPACE_TYPES)[number];
  readonly description: string;
  readonly visibility: (typeof SPACE_VISIBILITIES)[number];
  readonly role: string;
  readonly createdAt: string;
}

interface Room {
  readonly id: string;
  readonly spaceId: string;
  readonly name: string;
  readonly mode: string;
  readonly state: string;
  readonly createdAt: string;
}

interface EntryRow {
  id: string;
  author_id: string;
  kind: string;
  content: string;
  created_at: string;
  x: number | null;
  y: number | null;
}

/**
 * Upper bound for spaces, rooms and notes in one reply, and for the notes considered when a free
 * place is sought.
 */
const LISTED = 100;
/**
 * NaN and the infinities fail the comparison too, so only finite numbers get into the table.
 */
const isCoordinate = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) <= 1_000_000;

const visibilityOf = (value: unknown) => oneOf(value, SPACE_VISIBILITIES, "private");

/**
 * Turns a row into the shape that clients see. The canvas is there only when both coordinates are
 * set; a place of 0 counts as set, hence the comparison with null.
 */
const entryOf = ({ id, author_id, kind, content, created_at, x, y }: EntryRow) => ({
  id,
  authorId: author_id,
  kind,
  content,
  createdAt: created_at,
  ...(x !== null && y !== null && { canvas: { x, y } }),
});

export const rooms: CreateFamily = ({ db, people, assistant, now }) => {
  const spaces = createRecords<Space>(db, "spaces", "That space no longer exists.");
  const stored = createRecords<Room>(db, "rooms", "That room no longer exists.");
  // The integer key gives the order of writing, which created_at cannot do for two notes of the
  // same instant. The index on room and key serves the query for the newest notes.
  db.exec(`CREATE TABLE IF NOT EXISTS room_entries (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, room_id TEXT NOT NULL, author_id TEXT NOT NULL, kind TEXT NOT NULL,
    content TEXT NOT NULL, created_at TEXT NOT NULL, x REAL, y REAL
  ) STRICT; CREATE INDEX IF NOT EXISTS room_entries_by_room ON room_entries (room_id, key)`);
  const latest = db.prepare<[string, number], EntryRow>(
    "SELECT * FROM room_entries WHERE room_id = ? ORDER BY key DESC LIMIT ?",
  );
  const insert = db.prepare(
    `INSERT INTO room_entries (id, room_id, author_id, kind, content, created_at, x, y)
     VALUES ($id, $room_id, $author_id, $kind, $content, $created_at, $x, $y)`,
  );
  // The room is part of the condition, so an entry id from another room matches no row and moves
  // nothing.
  const place = db.prepare("UPDATE room_entries SET x = ?, y = ? WHERE id = ? AND room_id = ?");
  const followers = createTopics();
  const synthesis = createRoomSynthesis(assistant);

  const roomOf = (args: Args) => stored.get(requiredText(args, "roomId", 64));
  /** The newest ones that a reply can hold, in the order in which they were written. */
  const entriesOf = (roomId: string, limit = LISTED) =>
    fitting(latest.all(roomId, limit).map(entryOf)).reverse();
  const announce = (roomId: string) =>
    followers.tell(roomId, { event: "ROOM_ENTRIES_UPDATE", roomId, entries: entriesOf(roomId) });

  // The table marks a missing coordinate with null, the layout with undefined, so the values are
  // converted here.
  const placesIn = (roomId: string) =>
    latest
      .all(roomId, LISTED)
      .map(({ content, x, y }) => ({ content, x: x ?? undefined, y: y ?? undefined }));

  // Stores one note and returns it in the client's shape. The free place is worked out only when
  // the caller gives none. It does not announce, so that a caller can write several notes and tell
  // the followers once.
  function write(roomId: string, kind: string, content: string, at: Place = freePlace(placesIn(roomId))) {
    const row: EntryRow = {
      id: randomUUID(),
      author_id: people.ownId(),
      kind,
      content,
      created_at: isoDate(now()),
      ...at,
    };
    insert.run({ ...row, room_id: roomId });
    return entryOf(row);
  }

  // Moves the grouped notes and writes the title note in one transaction, so a failure halfway
  // leaves the old layout in place.
  const layOut = db.transaction(
    (
      roomId: string,
      groups: readonly { title: string; entries: readonly { id: string; content: string }[] }[],
    ) => {
      // A group "Budget" with three notes becomes the line "Budget (3)" below the heading.
      const names = groups.map(({ title, entries }) => `${title} (${entries.length})`);
      const summary = ["Grouped notes", ...names].join("\n");
      const contents = groups.map(({ entries }) => entries.map(({ content }) => content));
      const places = groupPlaces(summary, contents);
      groups.forEach(({ entries }, column) => {
        entries.forEach(({ id }, row) => {
          // Group and row numbers here match those of the contents handed to the layout. A note
          // for which the layout has no place goes to the title's place.
          const { x, y } = places.groups[column]?.[row] ?? places.title;
          place.run(x, y, id, roomId);
        });
      });
      return write(roomId, "message", summary, places.title);
    },
  );

  return {
    commands: {
      LIST_SPACES: () => ({ spaces: fitting(spaces.list().slice(0, LISTED)) }),
      async GET_SPACE(args) {
        const space = spaces.get(requiredText(args, "id", 64));
        // The member list holds just the user, with the role that is stored on the space.
        return { space: { ...space, members: [{ ...(await people.self()), role: space.role }] } };
      },
      CREATE_SPACE(args) {
        const createdAt = isoDate(now());
        // The whole record is built, and its name checked, before anything is stored, so a bad
        // name leaves neither a space nor a room behind.
        const space: Space = {
          id: randomUUID(),
          name: requiredText(args, "name", 200),
          type: oneOf(args.spaceType, SPACE_TYPES, "team"),
          description: cutText(args.description, 2_000),
          visibility: visibilityOf(args.visibility),
          role: "admin",
          createdAt,
        };
        spaces.put(space.id, space);
        // Nothing else makes rooms, and a space without one has no use.
        const room = { id: randomUUID(), spaceId: space.id, name: "General", mode: "open", state: "active" };
        stored.put(room.id, { ...room, createdAt });
        return { space };
      },
      UPDATE_SPACE(args) {
        const space = spaces.get(requiredText(args, "id", 64));
        // Only fields that the command names are replaced. A visibility that is named but unknown
        // becomes "private", it does not keep the old value.
        spaces.put(space.id, {
          ...space,
          ...(args.name !== undefined && { name: requiredText(args, "name", 200) }),
          ...(args.description !== undefined && { description: cutText(args.description, 2_000) }),
          ...(args.visibility !== undefined && { visibility: visibilityOf(args.visibility) }),
        });
        return { id: space.id, updated: true };
      },

      LIST_ROOMS(args) {
        // The space is looked up before the rooms are filtered, so an id without a space is not
        // answered as a space without rooms.
        const { id } = spaces.get(requiredText(args, "spaceId", 64));
        const ofSpace = stored.list().filter(({ spaceId }) => spaceId === id);
        return { rooms: ofSpace.slice(0, LISTED).map(({ spaceId: _, ...room }) => room) };
      },
      // The limit ends up as a whole number from 1 to 100, with 50 when none is given: 7.9 becomes
      // 7 and 500 becomes 100.
      LIST_ROOM_ENTRIES: (args) => ({
        entries: entriesOf(roomOf(args).id, Math.floor(clampNumber(args.limit ?? 50, 1, LISTED))),
      }),
      POST_ROOM_ENTRY(args) {
        const { id } = roomOf(args);
        const content = requiredText(args, "content", 20_000);
        const entry = write(id, oneOf(args.kind, ROOM_ENTRY_KINDS, "message"), content);
        announce(id);
        return { entry };
      },
      UPDATE_CANVAS_POSITIONS(args) {
        const { id } = roomOf(args);
        const positions = capList(args.positions, 500, (position) => {
          const { entryId, x, y } = asRecord(position);
          return typeof entryId === "string" && isCoordinate(x) && isCoordinate(y)
            ? { entryId, x, y }
            : undefined;
        });
        // Adds up the rows that really changed, all in one transaction. Three positions of which
        // one names an unknown entry give 2, and with 0 the followers are not told.
        const updated = db.transaction(() =>
          positions.reduce((count, { entryId, x, y }) => count + place.run(x, y, entryId, id).changes, 0),
        )();
        if (updated > 0) announce(id);
        return { roomId: id, updated };
      },

      async SYNTHESIZE_ROOM(args, { signal }) {
        const { id } = roomOf(args);
        // Anything other than "decisions" means clustering.
        const operation = oneOf(args.operation, ["decisions"], "cluster");
        const notes = entriesOf(id).filter(({ content }) => content.trim() !== "");
        if (notes.length === 0) throw refuse("ROOM_EMPTY", "This room has no notes yet.");
        const texts = notes.map(({ content }) => content);
        if (operation === "decisions") {
          // The assistant is awaited before the transaction opens, because the transaction's
          // function runs synchronously and could not wait for it.
          const decisions = await synthesis.decisions(texts, signal);
          const found = decisions.length > 0 ? decisions : ["These notes contain no decision yet."];
          const kind = decisions.length > 0 ? "decision" : "message";
          // Each write seeks its place after the one before it is in the table, so the new notes
          // are taken into account among themselves. When no decision was found, one plain message
          // says so.
          const entries = db.transaction(() => found.map((decision) => write(id, kind, decision)))();
          announce(id);
          return { operation, entries };
        }
        const groups = await synthesis.cluster(texts, signal);
        // The assistant answers with positions in the list of texts, which has the same order as
        // the notes. A position outside that list yields an empty array and drops out.
        const entry = layOut(
          id,
          groups.map(({ title, notes: members }) => ({
            title,
            entries: members.flatMap((at) => notes[at] ?? []),
          })),
        );
        announce(id);
        return { operation, entry };
      },
    },

    subscriptions: {
      SUBSCRIBE_ROOM_ENTRIES(args, subscriber) {
        const { id } = roomOf(args);
        // After joining, the new follower gets the current list at once and need not wait for the
        // next change.
        followers.follow(id, subscriber);
        subscriber.send({ event: "ROOM_ENTRIES_UPDATE", roomId: id, entries: entriesOf(id) });
        return undefined;
      },
    },
  };
};

/** The rooms of a space and their notes. Who follows a room gets its whole list after each change. */
import { randomUUID } from "node:crypto";
import { asRecord, capList, clampNumber, cutText, oneOf, textList } from "../../common/normalise.ts";
import { ROOM_ENTRY_KINDS } from "../../common/vocabulary.ts";
import { type Args, fitting, isoDate, requiredText } from "../commands.ts";
import { type Database, migrate } from "../database.ts";
import { createFollowers } from "./followers.ts";
import type { Members, Right } from "./members.ts";
import { freePlace, groupPlaces, type Place } from "./noteLayout.ts";
import { type Caller, type Commands, LISTED, type Subscriptions } from "./types.ts";

/**
 * Stores rooms and their notes and offers them as commands and as a subscription. A request for a
 * room goes through `roomIn`, which finds the space of the room and asks `members.admit` for the
 * right. Commands that write are wrapped in `changing`, which checks the right, runs the change in
 * a transaction, sends the followers the new list and then returns the reply. A note's place lies
 * flat in its row, as x and y, and leaves this code as `canvas`.
 */
interface EntryRow extends Place {
  readonly id: string;
  readonly authorId: string;
  readonly kind: string;
  readonly content: string;
  readonly createdAt: string;
}

const CONTENT_MAX = 20_000;

/**
 * NaN and the infinities are numbers by type but fail the comparison, so they don't reach the
 * database.
 */
const isCoordinate = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) <= 1_000_000;
const kindOf = (value: unknown) => oneOf(value, ROOM_ENTRY_KINDS, "message");
const entryOf = ({ x, y, ...entry }: EntryRow) => ({ ...entry, canvas: { x, y } });

export function createRooms({ db, now, members }: { db: Database; now: () => number; members: Members }) {
  migrate(db, "people-rooms", [
    `CREATE TABLE IF NOT EXISTS rooms (
    id TEXT PRIMARY KEY, space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, name TEXT NOT NULL,
    mode TEXT NOT NULL, state TEXT NOT NULL, created_at TEXT NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS room_entries (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, room_id TEXT NOT NULL REFERENCES rooms ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, kind TEXT NOT NULL, content TEXT NOT NULL,
    created_at TEXT NOT NULL, x REAL NOT NULL, y REAL NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS room_entries_by_room ON room_entries (room_id, key)`,
  ]);
  // Names no columns, so the values must follow the order of the table's definition; a new column
  // there needs a change here.
  const insertRoom = db.prepare("INSERT INTO rooms VALUES (?, ?, ?, 'open', 'active', ?)");
  const ofSpace = db.prepare(
    "SELECT id, name, mode, state, created_at AS createdAt FROM rooms WHERE space_id = ? ORDER BY rowid LIMIT ?",
  );
  const spaceOf = db.prepare<[string], string>("SELECT space_id FROM rooms WHERE id = ?").pluck();
  const ENTRIES =
    "SELECT id, account_id AS authorId, kind, content, created_at AS createdAt, x, y FROM room_entries";
  const latest = db.prepare<[string, number], EntryRow>(
    `${ENTRIES} WHERE room_id = ? ORDER BY key DESC LIMIT ?`,
  );
  const ofAuthor = db.prepare<[string], EntryRow>(`${ENTRIES} WHERE account_id = ? ORDER BY key`);
  const insert = db.prepare(
    `INSERT INTO room_entries (id, room_id, account_id, kind, content, created_at, x, y)
     VALUES ($id, $roomId, $authorId, $kind, $content, $createdAt, $x, $y)`,
  );
  // The room is part of the condition: the id of a note in another room changes no row, so access
  // to one room cannot move notes in another.
  const place = db.prepare("UPDATE room_entries SET x = ?, y = ? WHERE id = ? AND room_id = ?");
  // Looks the membership up anew at each call, so the answer follows changes made since the
  // subscription began.
  const followers = createFollowers(
    (accountId, roomId) => members.find(accountId, spaceOf.get(roomId) ?? "") !== undefined,
  );

  // Returns the id after `admit` has let the caller through, so code that takes the room from here
  // has had its access checked. Passing "room" on makes a refusal speak of the room, not of its
  // space.
  function roomIn(args: Args, { accountId }: Caller, right: Right): string {
    const roomId = requiredText(args, "roomId", 64);
    members.admit(accountId, spaceOf.get(roomId) ?? "", right, "room");
    return roomId;
  }

  /** The newest ones that a reply can hold, in the order in which they were written. */
  const entriesOf = (roomId: string, limit = LISTED) =>
    fitting(latest.all(roomId, limit).map(entryOf)).reverse();
  // Carries the list itself, not the difference, so the first message to a follower and the later
  // ones have the same form.
  const stateOf = (roomId: string) => ({ event: "ROOM_ENTRIES_UPDATE", roomId, entries: entriesOf(roomId) });

  /** A command that changes the room, wholly or not at all, for everybody to see. */
  const changing =
    (change: (roomId: string, args: Args, authorId: string) => Record<string, unknown>) =>
    (args: Args, caller: Caller) => {
      // Stands before the transaction, so a refused caller starts none.
      const roomId = roomIn(args, caller, "write");
      // A change that throws is rolled back and the error passes on, so the followers are told
      // nothing. The change has to be synchronous: the transaction ends when the function returns.
      const reply = db.transaction(change)(roomId, args, caller.accountId);
      followers.tell(roomId, stateOf(roomId));
      return reply;
    };

  // The default for `at` is worked out at each call, from the notes stored by then. A batch
  // written in one transaction therefore sees its own earlier notes when the next one looks for a
  // free place.
  function write(
    roomId: string,
    note: Pick<EntryRow, "authorId" | "kind" | "content">,
    at: Place = freePlace(latest.all(roomId, LISTED)),
  ) {
    const row = { id: randomUUID(), ...note, createdAt: isoDate(now()), ...at };
    insert.run({ ...row, roomId });
    return entryOf(row);
  }

  const commands: Commands = {
    LIST_ROOMS(args, { accountId }) {
      const { id } = members.admit(accountId, requiredText(args, "spaceId", 64), "read");
      return { rooms: ofSpace.all(id, LISTED) };
    },
    /** With `toChange` it is refused to who may only read, before a model is paid for its work on them. */
    LIST_ROOM_ENTRIES(args, caller) {
      const roomId = roomIn(args, caller, args.toChange === true ? "write" : "read");
      // Rounding down comes after the clamp: 2.7 becomes 2, and the lower bound of 1 keeps it from
      // reaching 0.
      return { entries: entriesOf(roomId, Math.floor(clampNumber(args.limit ?? 50, 1, LISTED))) };
    },
    POST_ROOM_ENTRY: changing((roomId, args, authorId) => {
      const content = requiredText(args, "content", CONTENT_MAX);
      return { entry: write(roomId, { authorId, kind: kindOf(args.kind), content }) };
    }),
    POST_ROOM_ENTRIES: changing((roomId, args, authorId) => {
      const contents = textList(args.contents, LISTED, CONTENT_MAX);
      return {
        entries: contents.map((content) => write(roomId, { authorId, kind: kindOf(args.kind), content })),
      };
    }),
    UPDATE_CANVAS_POSITIONS: changing((roomId, args) => {
      // An unsound position counts as 0 and does not stop the others. Of three positions, one
      // sound, one with text for `x` and one for a note of another room, `updated` is 1.
      const placed = capList(args.positions, 500, (position) => {
        const { entryId, x, y } = asRecord(position);
        const isSound = typeof entryId === "string" && isCoordinate(x) && isCoordinate(y);
        return isSound ? place.run(x, y, entryId, roomId).changes : 0;
      });
      return { roomId, updated: placed.reduce((sum, count) => sum + count, 0) };
    }),
    /** Lays the notes out in one column for each group, under a new note that names the groups. */
    GROUP_ROOM_ENTRIES: changing((roomId, args, authorId) => {
      // Ids are looked up among these notes, so one from another room, or of a note older than the
      // newest LISTED, is not found and not moved.
      const notes = latest.all(roomId, LISTED);
      const groups = capList(args.groups, LISTED, (group) => {
        const { title, entryIds } = asRecord(group);
        return {
          title: cutText(title, 200),
          notes: capList(entryIds, LISTED, (entryId) => notes.find(({ id }) => id === entryId)),
        };
      });
      // Counts the notes that were found, not the ids given: "Ideas" with three ids, one of them
      // unknown, is listed as "Ideas (2)".
      const names = groups.map((group) => `${group.title} (${group.notes.length})`);
      // This text does not pass `requiredText`, so it is cut here to the limit that posted notes
      // have to keep.
      const content = ["Grouped notes", ...names].join("\n").slice(0, CONTENT_MAX);
      const places = groupPlaces(
        content,
        groups.map((group) => group.notes),
      );
      // The notes are moved in the same transaction that adds the heading, so followers get both
      // in one update.
      for (const { id, x, y } of places.notes) place.run(x, y, id, roomId);
      return { entry: write(roomId, { authorId, kind: "message", content }, places.title) };
    }),
  };

  const subscriptions: Subscriptions = {
    SUBSCRIBE_ROOM_ENTRIES(args, caller, listener) {
      const roomId = roomIn(args, caller, "read");
      // Following starts before the first list is sent, so no change can fall between that list
      // and the later updates.
      followers.follow(roomId, caller, listener);
      listener.send(stateOf(roomId));
    },
  };

  return {
    commands,
    subscriptions,
    // Checks no right and returns nothing, not even the new id; the room is found through
    // `LIST_ROOMS`.
    add: (spaceId: string, name: string) => void insertRoom.run(randomUUID(), spaceId, name, isoDate(now())),
    // Goes by the author alone, over all rooms, including those of spaces that the account has
    // since left.
    writtenBy: (accountId: string) => ofAuthor.all(accountId).map(entryOf),
  };
}

/** The rooms of a space and their notes. Who follows a room gets its whole list after each change. */
import { randomUUID } from "node:crypto";
import { asRecord, capList, clampNumber, cutText, oneOf, textList } from "#common/normalise.ts";
import { AUTHOR_WHO_LEFT } from "#common/people/authors.ts";
import { splitText } from "#common/splitText.ts";
import { ROOM_ENTRY_KINDS } from "#common/vocabulary.ts";
import { type Args, isoDate, refuseCommand, requiredText, takeWithinBytes } from "../commands.ts";
import { type Database, migrate } from "../database.ts";
import { takeWithinLength } from "../takeWithinLength.ts";
import { createPoliteYielder } from "../yielder.ts";
import { createFollowers } from "./followers.ts";
import { type Members, type Right, refuseAsGone } from "./members.ts";
import { findFreePlace, groupPlaces, type LaidNote, type Place } from "./noteLayout.ts";
import { isWrittenNote } from "./roomSynthesis.ts";
import { type Caller, type Commands, LISTED, type Subscriptions } from "./types.ts";

/**
 * A row as the `ENTRIES` query returns it, with `x` and `y` flat beside the other columns.
 * `entryOf` turns it into the shape that leaves this module.
 */
interface EntryRow extends Place {
  readonly id: string;
  /** Empty once the author's account was deleted. */
  readonly authorId: string;
  readonly authorName: string;
  readonly kind: string;
  readonly content: string;
  readonly createdAt: string;
}

/**
 * `summary` and `summarisedAt` are written together and cleared together, so either both are null
 * or neither is.
 */
export interface RoomRow {
  readonly id: string;
  readonly spaceId: string;
  readonly name: string;
  /** "open" until somebody chooses one in the web app. */
  readonly mode: string;
  readonly summary: string | null;
  readonly summarisedAt: string | null;
}

export type Entry = ReturnType<typeof entryOf>;
export type Note = Pick<EntryRow, "kind" | "content">;

const MAX_ROOMS = 500;
const CONTENT_MAX = 20_000;

/**
 * NaN and the infinities fail the comparison, so they never reach the REAL columns. Both ends of
 * the range count as valid.
 */
const isCoordinate = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) <= 1_000_000;
const kindOf = (value: unknown) => oneOf(value, ROOM_ENTRY_KINDS, "message");
const NAME_MAX = 160;
/**
 * Counts UTF-16 units, not bytes. It is the measure that `takeWithinLength` adds up when whole
 * rooms are read.
 */
const lengthOf = ({ content }: EntryRow) => content.length;
/** What is too long for one note goes on in the next. */
function splitNote({ kind, content }: Note): Note[] {
  // A text of exactly 20,000 characters stays one note; from 20,001 on it goes through
  // `splitText`, and each part keeps the kind of the whole.
  const parts = content.length > CONTENT_MAX ? splitText(content, CONTENT_MAX) : [content];
  return parts.map((part) => ({ kind, content: part }));
}
const entryOf = ({ x, y, ...entry }: EntryRow) => ({ ...entry, canvas: { x, y } });

export interface RoomOptions {
  readonly db: Database;
  readonly now: () => number;
  readonly members: Members;
  /** Gives the names for one list of entries, where people could take each other's. */
  readonly nameAuthors?: (() => (accountId: string) => string) | undefined;
}

export function createRooms({ db, now, members, nameAuthors }: RoomOptions) {
  // The third step rebuilds the table because SQLite cannot alter the constraints of an existing
  // column. Both copies use `SELECT *`, so the column order has to be the same in the old and the
  // new table. `key` is copied too, which keeps the order of the notes. The indexes are made after
  // the old table is dropped, since their names are free only then.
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
    "ALTER TABLE rooms ADD COLUMN summary TEXT; ALTER TABLE rooms ADD COLUMN summarised_at TEXT",
    // What somebody has written outlasts their account, since others work with it.
    `CREATE TABLE earlier_entries AS SELECT * FROM room_entries;
    DROP TABLE room_entries;
    CREATE TABLE room_entries (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, room_id TEXT NOT NULL REFERENCES rooms ON DELETE CASCADE,
      account_id TEXT REFERENCES accounts ON DELETE SET NULL, kind TEXT NOT NULL, content TEXT NOT NULL,
      created_at TEXT NOT NULL, x REAL NOT NULL, y REAL NOT NULL
    ) STRICT;
    INSERT INTO room_entries SELECT * FROM earlier_entries;
    DROP TABLE earlier_entries;
    CREATE INDEX room_entries_by_room ON room_entries (room_id, key);
    CREATE INDEX room_entries_by_account ON room_entries (account_id)`,
    "CREATE INDEX rooms_by_space ON rooms (space_id)",
  ]);
  const insertRoom = db.prepare(
    "INSERT INTO rooms (id, space_id, name, mode, state, created_at) VALUES (?, ?, ?, ?, 'active', ?)",
  );
  const ROOMS =
    "SELECT id, space_id AS spaceId, name, mode, summary, summarised_at AS summarisedAt FROM rooms";
  const selectRoom = db.prepare<[string], RoomRow>(`${ROOMS} WHERE id = ?`);
  const selectRooms = db.prepare<[string], RoomRow>(`${ROOMS} WHERE space_id = ? ORDER BY rowid`);
  const countRooms = db.prepare<[string], number>("SELECT count(*) FROM rooms WHERE space_id = ?").pluck();
  const updateMode = db.prepare("UPDATE rooms SET mode = ? WHERE id = ?");
  const updateSummary = db.prepare("UPDATE rooms SET summary = ?, summarised_at = ? WHERE id = ?");
  // A summary older than the note cannot repeat it and stays. With a note of 10:00, a summary of
  // 09:00 is kept and one of 11:00 is cleared. The times are compared as text, which works only
  // while `isoDate` writes them all in one format. A room without a summary matches nothing, as
  // its time is NULL.
  const dropSummary = db.prepare(
    "UPDATE rooms SET summary = NULL, summarised_at = NULL WHERE id = ? AND summarised_at >= ?",
  );
  const ofSpace = db.prepare<
    [string, number],
    Pick<RoomRow, "id" | "name" | "mode"> & { state: string; createdAt: string }
  >(
    "SELECT id, name, mode, state, created_at AS createdAt FROM rooms WHERE space_id = ? ORDER BY rowid LIMIT ?",
  );
  const spaceOf = db.prepare<[string], string>("SELECT space_id FROM rooms WHERE id = ?").pluck();
  // The name falls back in steps: the account's name, its email if the name is empty, and
  // `AUTHOR_WHO_LEFT` if there is no account any more. That constant is put between single quotes
  // in the SQL, so it must not contain one itself.
  const ENTRIES = `SELECT id, coalesce(account_id, '') AS authorId, kind, content, created_at AS createdAt, x, y,
     coalesce((SELECT substr(coalesce(nullif(name, ''), email), 1, ${NAME_MAX}) FROM accounts
       WHERE accounts.id = account_id), '${AUTHOR_WHO_LEFT}') AS authorName
     FROM room_entries`;
  // Newest first, so that the limit cuts off the oldest; whoever needs reading order reverses the
  // result. SQLite takes a negative limit as none.
  const latest = db.prepare<[string, number], EntryRow>(
    `${ENTRIES} WHERE room_id = ? ORDER BY key DESC LIMIT ?`,
  );
  // If the given entry is not in this room, the inner query yields NULL, the comparison is never
  // true and the result is empty.
  const following = db.prepare<[string, string, string], EntryRow>(
    `${ENTRIES} WHERE room_id = ? AND key > (SELECT key FROM room_entries WHERE id = ? AND room_id = ?) ORDER BY key`,
  );
  const oneEntry = db.prepare<[string], EntryRow>(`${ENTRIES} WHERE id = ?`);
  // Only the ids, so that `writtenBy` can fetch the texts one at a time.
  const idsOfAuthor = db
    .prepare<[string], string>("SELECT id FROM room_entries WHERE account_id = ? ORDER BY key")
    .pluck();
  const insert = db.prepare(
    `INSERT INTO room_entries (id, room_id, account_id, kind, content, created_at, x, y)
     VALUES ($id, $roomId, $authorId, $kind, $content, $createdAt, $x, $y)`,
  );
  // Undefined means that the room has no such entry, an empty text that its author's account is
  // gone. `removeEntry` depends on the difference.
  const authorOf = db
    .prepare<[string, string], string>(
      "SELECT coalesce(account_id, '') FROM room_entries WHERE id = ? AND room_id = ?",
    )
    .pluck();
  const drop = db.prepare("DELETE FROM room_entries WHERE id = ?");
  // With the room in the condition, the id of a note from another room changes nothing and counts
  // as 0 changes.
  const place = db.prepare("UPDATE room_entries SET x = ?, y = ? WHERE id = ? AND room_id = ?");
  // Membership is looked up at each call through the room's space, not remembered from when
  // somebody began to follow.
  const followers = createFollowers(
    (accountId, roomId) => members.find(accountId, spaceOf.get(roomId) ?? "") !== undefined,
  );

  // Called in turn after a change is stored. One that throws keeps the later ones from hearing of
  // it and fails the caller's command, but does not undo the change.
  const listeners: ((roomId: string, activity: string) => void)[] = [];

  // A room has no rights of its own: what counts is the account's right in the room's space. The
  // cast at the end counts on `members.admit` having thrown if no room was found.
  function admit(accountId: string, roomId: string, right: Right): RoomRow {
    const room = selectRoom.get(roomId);
    members.admit(accountId, room?.spaceId ?? "", right, "room");
    return room as RoomRow;
  }
  const roomIn = (args: Args<"roomId">, { accountId }: Caller, right: Right): string =>
    admit(accountId, requiredText(args, "roomId", 64), right).id;

  // `nameAuthors` is called once for the whole list, so that all entries in it are named by the
  // same function. Without it, the names from the database stay.
  function nameEntries(entries: readonly Entry[]): Entry[] {
    const nameOf = nameAuthors?.();
    return entries.map((entry) =>
      nameOf ? { ...entry, authorName: nameOf(entry.authorId).slice(0, NAME_MAX) } : entry,
    );
  }

  /** The newest ones that a reply can hold, in the order in which they were written. */
  const entriesOf = (roomId: string, limit = LISTED) =>
    takeWithinBytes(nameEntries(latest.all(roomId, limit).map(entryOf))).reverse();
  // Always the whole list, so a follower replaces what it has and needs no merging. A new
  // subscription and every later change send the same event.
  const stateOf = (roomId: string) => ({ event: "ROOM_ENTRIES_UPDATE", roomId, entries: entriesOf(roomId) });

  /** Changes the room wholly or not at all, and tells the windows and pages that follow it. */
  function commit<Result>(roomId: string, activity: string, change: () => Result): Result {
    // `immediate` takes the write lock before `change` reads anything, so what it reads cannot be
    // outdated by the time it writes. If it throws, everything is rolled back and the lines below
    // are not reached.
    const result = db.transaction(change).immediate();
    // Only after the transaction, since `stateOf` reads the tables again and must not send what
    // could still be rolled back.
    followers.tell(roomId, stateOf(roomId));
    for (const listener of listeners) listener(roomId, activity);
    return result;
  }

  // Makes a command out of a change: it checks the right to write, then runs the change within
  // `commit`. The change itself gets a room id that has been checked and the caller's account as
  // the author.
  const changing =
    <Name extends string, Result>(
      activity: string,
      change: (roomId: string, args: Args<Name>, authorId: string) => Result,
    ) =>
    (args: Args<Name | "roomId">, caller: Caller): Result => {
      const roomId = roomIn(args, caller, "write");
      return commit(roomId, activity, () => change(roomId, args, caller.accountId));
    };

  function write(roomId: string, note: Pick<EntryRow, "authorId" | "kind" | "content">, at: Place): Entry {
    // The row is read back after the insert because the author's name comes from the accounts
    // table, not from what was handed in.
    const id = randomUUID();
    insert.run({ id, ...note, createdAt: isoDate(now()), ...at, roomId });
    return nameEntries([entryOf(oneEntry.get(id) as EntryRow)])[0] as Entry;
  }

  /** Each on a free place. What lies there already is read once: it can be megabytes. */
  function writeAll(roomId: string, authorId: string, notes: readonly Note[]): Entry[] {
    // Newest first and at most `LISTED` long. Each new note goes to the front and the last one
    // drops out, so the list stays what a new query would return.
    let laid: LaidNote[] = latest.all(roomId, LISTED);
    return notes.map((note) => {
      // Sees the notes placed earlier in the same call as well; otherwise all of them would be
      // given the same place.
      const place = findFreePlace(laid);
      laid = [{ ...place, content: note.content }, ...laid].slice(0, LISTED);
      return write(roomId, { authorId, ...note }, place);
    });
  }

  const commands = {
    LIST_ROOMS(args: Args<"spaceId">, { accountId }) {
      const { id } = members.admit(accountId, requiredText(args, "spaceId", 64), "read");
      return { rooms: ofSpace.all(id, LISTED) };
    },
    /** With `toChange` it is refused to who may only read, before a model is paid for its work on them. */
    LIST_ROOM_ENTRIES(args: Args<"roomId" | "limit" | "toChange">, caller) {
      const roomId = roomIn(args, caller, args.toChange === true ? "write" : "read");
      // Clamped first and rounded down afterwards: 0 becomes 1, and 2.7 becomes 2.
      return { entries: entriesOf(roomId, Math.floor(clampNumber(args.limit ?? 50, 1, LISTED))) };
    },
    POST_ROOM_ENTRY: changing("new message", (roomId, args: Args<"content" | "kind">, authorId) => {
      const content = requiredText(args, "content", CONTENT_MAX);
      return { entry: writeAll(roomId, authorId, [{ kind: kindOf(args.kind), content }])[0] as Entry };
    }),
    POST_ROOM_ENTRIES: changing("new notes", (roomId, args: Args<"contents" | "kind">, authorId) => {
      const kind = kindOf(args.kind);
      // If no text is left, nothing is written, but the followers still get the list.
      const notes = textList(args.contents, LISTED, CONTENT_MAX).map((content) => ({ kind, content }));
      return { entries: writeAll(roomId, authorId, notes) };
    }),
    UPDATE_CANVAS_POSITIONS: changing("notes moved", (roomId, args: Args<"positions">) => {
      // One unsound position does not refuse the others. Of three, where one has a text as `x` and
      // one names a note of another room, `updated` is 1.
      const placed = capList(args.positions, 500, (position) => {
        const { entryId, x, y } = asRecord(position);
        const isSound = typeof entryId === "string" && isCoordinate(x) && isCoordinate(y);
        return isSound ? place.run(x, y, entryId, roomId).changes : 0;
      });
      return { roomId, updated: placed.reduce((sum, count) => sum + count, 0) };
    }),
    /** Lays the notes out in one column for each group, under a new note that names the groups. */
    GROUP_ROOM_ENTRIES: changing("notes grouped", (roomId, args: Args<"groups">, authorId) => {
      // Only these notes can be grouped. An id that is not among them drops out of its group, so
      // the number after a title counts the notes found: three ids with one unknown give "(2)".
      const notes = latest.all(roomId, LISTED);
      const groups = capList(args.groups, LISTED, (group) => {
        const { title, entryIds } = asRecord(group);
        return {
          title: cutText(title, 200),
          notes: capList(entryIds, LISTED, (entryId) => notes.find(({ id }) => id === entryId)),
        };
      });
      const names = groups.map((group) => `${group.title} (${group.notes.length})`);
      // Cut because many titles of up to 200 characters can exceed what one note may hold.
      const content = ["Grouped notes", ...names].join("\n").slice(0, CONTENT_MAX);
      const places = groupPlaces(
        content,
        groups.map((group) => group.notes),
      );
      for (const { id, x, y } of places.notes) place.run(x, y, id, roomId);
      // As a "synthesis" it does not pass `isWrittenNote`, so deleting it later leaves the room's
      // summary alone.
      return { entry: write(roomId, { authorId, kind: "synthesis", content }, places.title) };
    }),
  } satisfies Commands;

  const subscriptions = {
    SUBSCRIBE_ROOM_ENTRIES(args, caller, listener) {
      const roomId = roomIn(args, caller, "read");
      // Follows first and then sends the present list, so that the follower has something to start
      // from before the next change.
      followers.follow(roomId, caller, listener);
      listener.send(stateOf(roomId));
    },
  } satisfies Subscriptions;

  return {
    commands,
    subscriptions,
    admit,
    // There is no way to unregister, so a listener stays for as long as these rooms do.
    onActivity: (listener: (typeof listeners)[number]): void => void listeners.push(listener),

    // From here on the caller has checked the right.
    listOfSpace: (spaceId: string): RoomRow[] => selectRooms.all(spaceId),
    countOfSpace: (spaceId: string): number => countRooms.get(spaceId) ?? 0,
    add(spaceId: string, name: string, mode = "open"): RoomRow {
      // The 500th room can still be added, the next is refused. Nothing is awaited between count
      // and insert, so no other call in this process comes between them.
      if ((countRooms.get(spaceId) ?? 0) >= MAX_ROOMS)
        throw refuseCommand("TOO_MANY_ROOMS", `A space can have at most ${MAX_ROOMS} rooms.`);
      const id = randomUUID();
      insertRoom.run(id, spaceId, name, mode, isoDate(now()));
      return selectRoom.get(id) as RoomRow;
    },
    // Goes through `commit` although no note changes, so that followers and listeners learn of it.
    setMode: (roomId: string, mode: string): void =>
      void commit(roomId, `mode changed to ${mode}`, () => updateMode.run(mode, roomId)),
    // Does not go through `commit`: nobody is told. The time stored here is what `dropSummary`
    // later compares with a deleted note.
    setSummary: (roomId: string, summary: string): void =>
      void updateSummary.run(summary, isoDate(now()), roomId),
    /** The oldest first; with `limit`, only the newest so many. */
    listEntries: (roomId: string, limit = -1): Entry[] =>
      takeWithinLength(latest.iterate(roomId, limit), lengthOf).map(entryOf).reverse(),
    // Already in reading order, hence no `reverse`. Like `listEntries` it skips `nameEntries`, so
    // the names are those of the accounts.
    listEntriesAfter: (roomId: string, entryId: string): Entry[] =>
      takeWithinLength(following.iterate(roomId, entryId, roomId), lengthOf).map(entryOf),
    // A long note comes back as several entries, so the result can be longer than `notes`. All of
    // them are stored in one transaction and announced once.
    post: (roomId: string, authorId: string, activity: string, notes: readonly Note[]): Entry[] =>
      commit(roomId, activity, () => writeAll(roomId, authorId, notes.flatMap(splitNote))),
    /** Checks the right: everybody may take back what they wrote, and who manages the space also what others did. */
    removeEntry(accountId: string, roomId: string, entryId: string): void {
      // Even authors need to be able to read the room still, so whoever has left the space cannot
      // delete there.
      const { id } = admit(accountId, roomId, "read");
      const authorId = authorOf.get(entryId, id);
      if (authorId === undefined) throw refuseAsGone("message");
      // Notes whose author's account is gone match nobody, so they take the right to manage.
      if (authorId !== accountId) admit(accountId, id, "manage");
      commit(id, "message deleted", () => {
        // Read before the delete, since its kind and time decide whether the summary goes too.
        const note = oneEntry.get(entryId);
        // The room's summary may repeat what is taken back.
        if (note && isWrittenNote(note)) dropSummary.run(id, note.createdAt);
        drop.run(entryId);
      });
    },
    async moveEntries(roomId: string, positions: readonly (Place & { entryId: string })[]): Promise<void> {
      // For an entry that is given twice, the last position wins, and its row is written only
      // once.
      const lastPlaces = new Map(positions.map((position) => [position.entryId, position]));
      const yieldIfDue = createPoliteYielder();
      // Each move is stored by itself, as a transaction cannot stay open across the `await`.
      // Whoever reads the room meanwhile can see some notes moved and others not yet.
      for (const { entryId, x, y } of lastPlaces.values()) {
        // It writes the note's whole text again, and those of a room can be a gigabyte.
        place.run(x, y, entryId, roomId);
        await yieldIfDue();
      }
      // The places are stored already. The empty change is there to tell followers and listeners
      // once, at the end.
      commit(roomId, "notes moved", () => {});
    },
    *writtenBy(accountId: string): Generator<Entry> {
      // The ids are read in full first, so no query stays open while the consumer works between
      // two entries. A note deleted in the meantime is skipped.
      for (const id of idsOfAuthor.all(accountId)) {
        const entry = oneEntry.get(id);
        if (entry) yield entryOf(entry);
      }
    },
  };
}

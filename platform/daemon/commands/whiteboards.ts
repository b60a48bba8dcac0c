/**
 * Whiteboards and their shared documents. Who opens one gets its whole content first and then what others
 * change; nothing else is ever asked for.
 */
import { randomUUID } from "node:crypto";
import { oneOf } from "../../../core/shared/normalise.ts";
import { WHITEBOARD_STATUSES } from "../../../core/shared/vocabulary.ts";
import { type Args, type CreateFamily, isoDate, refuse, requiredText } from "../family.ts";
import { createRecords } from "../services/records.ts";
import { compact, isUpdate } from "../services/sharedDocument.ts";
import { createTopics } from "../services/topics.ts";

/**
 * The record of a board, without its drawing. That lies in whiteboard_updates under the same id
 * and grows without touching this record, so drawing does not move updatedAt.
 */
interface Whiteboard {
  readonly id: string;
  readonly title: string;
  readonly status: (typeof WHITEBOARD_STATUSES)[number];
  readonly pauseAi: boolean;
  /**
   * Stays inside the daemon: shown takes it out, and CREATE_WHITEBOARD picks its reply fields one
   * by one.
   */
  readonly spaceId?: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

const LISTED = 100;
/**
 * Counted in base64 characters, not bytes. Four of them carry three bytes, so 1,400,000 let
 * through at most 1,050,000 bytes.
 */
const UPDATE_MAX = 1_400_000;
const POINTER_MAX = 10_000;
/** Every key press leaves an update. They are brought together before they weigh more than this. */
const LOOSE_MAX_BYTES = 8 * 1024 * 1024;

const shown = ({ spaceId: _, ...board }: Whiteboard) => board;

function pointer(args: Args, name: "x" | "y"): number {
  const value = args[name];
  // The comparison is negated so that NaN is refused too: NaN <= 10,000 is false, but so is NaN >
  // 10,000, which would let it pass. Both -10,000 and 10,000 are accepted.
  if (typeof value !== "number" || !(Math.abs(value) <= POINTER_MAX))
    throw refuse("INVALID_ARGUMENT", "That is no place on a whiteboard.");
  return value;
}

export const whiteboards: CreateFamily = ({ db, people, now }) => {
  const stored = createRecords<Whiteboard>(db, "whiteboards", "That whiteboard no longer exists.");
  // The order lives in key: SQLite gives a new row a higher one than those present, so ORDER BY
  // key replays the updates as they came.
  db.exec(`CREATE TABLE IF NOT EXISTS whiteboard_updates (
    key INTEGER PRIMARY KEY, board_id TEXT NOT NULL, data BLOB NOT NULL
  ) STRICT; CREATE INDEX IF NOT EXISTS whiteboard_updates_by_board ON whiteboard_updates (board_id, key)`);
  const read = db
    .prepare<[string], Buffer>("SELECT data FROM whiteboard_updates WHERE board_id = ? ORDER BY key")
    .pluck();
  const insert = db.prepare("INSERT INTO whiteboard_updates (board_id, data) VALUES (?, ?)");
  const clear = db.prepare("DELETE FROM whiteboard_updates WHERE board_id = ?");
  const participants = createTopics();
  // Bytes inserted for each board since it was last compacted in this process. Rows from an
  // earlier process are not counted, though contentOf still reads and merges them.
  const loose = new Map<string, number>();

  const boardOf = (args: Args, name: "id" | "boardId") => stored.get(requiredText(args, name, 64));

  /** The document's content in as few updates as possible, stored in their place. */
  function contentOf(boardId: string): Uint8Array[] {
    const updates = read.all(boardId);
    if (updates.length < 2) return updates;
    // Compacted before anything is deleted, so that a failure here leaves the stored rows as they
    // were.
    const pieces = compact(updates);
    // The delete and the inserts take effect together; without the transaction, an error between
    // them would lose the drawing.
    db.transaction(() => {
      clear.run(boardId);
      for (const piece of pieces) insert.run(boardId, piece);
    })();
    loose.delete(boardId);
    return pieces;
  }

  function keep(boardId: string, update: Buffer): void {
    insert.run(boardId, update);
    // With 8,388,000 bytes counted, an update of 1,000 makes 8,389,000. That is over the limit of
    // 8,388,608, so the board is compacted at once and counting starts again from nothing.
    const bytes = (loose.get(boardId) ?? 0) + update.length;
    loose.set(boardId, bytes);
    if (bytes > LOOSE_MAX_BYTES) contentOf(boardId);
  }

  /**
   * Nothing in a command tells which participant it comes from. Who is alone on a board is its sender; among
   * several, everyone gets it, since a document takes what it knows already without a change.
   */
  function relay(boardId: string, event: Record<string, unknown>): void {
    if (participants.of(boardId).length > 1) participants.tell(boardId, { ...event, boardId });
  }

  function change(board: Whiteboard, changes: Partial<Whiteboard>): void {
    stored.put(board.id, { ...board, ...changes, updatedAt: isoDate(now()) });
  }

  return {
    commands: {
      LIST_WHITEBOARDS: () => ({ whiteboards: stored.list().slice(0, LISTED).map(shown) }),
      async GET_WHITEBOARD(args) {
        const board = boardOf(args, "id");
        return {
          whiteboard: { ...shown(board), participants: [{ ...(await people.self()), role: "admin" }] },
        };
      },
      CREATE_WHITEBOARD(args) {
        const at = isoDate(now());
        const board: Whiteboard = {
          id: randomUUID(),
          title: requiredText(args, "title", 255),
          status: "active",
          pauseAi: false,
          ...(args.spaceId !== undefined && { spaceId: requiredText(args, "spaceId", 64) }),
          createdAt: at,
          updatedAt: at,
        };
        stored.put(board.id, board);
        const { id, title, status, pauseAi } = board;
        return { whiteboard: { id, title, status, pauseAi } };
      },
      UPDATE_WHITEBOARD(args) {
        const board = boardOf(args, "id");
        // An absent title or pauseAi is left out of the changes, so the stored value survives the
        // spread. A pauseAi that is present but not literally true turns the pause off.
        change(board, {
          ...(args.title !== undefined && { title: requiredText(args, "title", 255) }),
          ...(args.pauseAi !== undefined && { pauseAi: args.pauseAi === true }),
          status: oneOf(args.status, WHITEBOARD_STATUSES, board.status),
        });
        return { id: board.id, updated: true };
      },
      ARCHIVE_WHITEBOARD(args) {
        const board = boardOf(args, "id");
        change(board, { status: "archived" });
        return { id: board.id, archived: true };
      },

      SEND_WHITEBOARD_UPDATE(args) {
        const { id } = boardOf(args, "boardId");
        const updateBase64 = requiredText(args, "updateBase64", UPDATE_MAX);
        // Buffer.from skips characters that are not base64 instead of throwing, so it takes
        // isUpdate to notice the damage.
        const update = Buffer.from(updateBase64, "base64");
        // Kept, a damaged one would keep everybody from opening the board.
        if (!isUpdate(update))
          throw refuse("INVALID_UPDATE", "This change of the whiteboard is damaged and was not kept.");
        // Kept before it is relayed: if the insert throws, nobody has been shown a change that is
        // gone at the next opening.
        keep(id, update);
        relay(id, { event: "WHITEBOARD_UPDATE", updateBase64 });
        return { boardId: id, sent: true };
      },
      SEND_WHITEBOARD_PRESENCE(args) {
        const boardId = requiredText(args, "boardId", 64);
        const at = { x: pointer(args, "x"), y: pointer(args, "y") };
        relay(boardId, { event: "WHITEBOARD_PRESENCE", userId: people.ownId(), ...at, left: false });
        return { boardId, sent: true };
      },
    },

    subscriptions: {
      SUBSCRIBE_WHITEBOARD(args, subscriber) {
        const { id } = boardOf(args, "boardId");
        // Following comes before the content is read, and nothing waits in between, so no change
        // falls into a gap. The 0 and 0 sent on leaving are also a valid place; a receiver has to
        // go by left.
        participants.follow(id, subscriber, () =>
          participants.tell(id, {
            event: "WHITEBOARD_PRESENCE",
            boardId: id,
            userId: people.ownId(),
            x: 0,
            y: 0,
            left: true,
          }),
        );
        // Opening a board can rewrite its rows, because contentOf compacts them. A board without
        // updates sends nothing here.
        for (const piece of contentOf(id))
          subscriber.send({
            event: "WHITEBOARD_UPDATE",
            boardId: id,
            updateBase64: Buffer.from(piece).toString("base64"),
          });
        return undefined;
      },
    },
  };
};

/**
 * The desktop's whiteboards, which are shared documents. Who opens one gets its whole content first and then what
 * others change; nothing else is ever asked for. A board belongs to a space, or else to the one who made it.
 */
import { oneOf } from "#common/normalise.ts";
import { WHITEBOARD_STATUSES } from "#common/vocabulary.ts";
import { type Args, refuseCommand, requiredText } from "../commands.ts";
import type { Database } from "../database.ts";
import { noteUse } from "../errors.ts";
import type { Board, Boards } from "./boards.ts";
import { createFollowers } from "./followers.ts";
import type { Members, Person, Right } from "./members.ts";
import { compact, isUpdate } from "./sharedDocument.ts";
import { type Caller, type Commands, LISTED, type Subscriptions } from "./types.ts";

const UPDATE_MAX = 1_400_000;
const POINTER_MAX = 10_000;
/** Every key press leaves an update. They are brought together before they weigh more than this. */
const LOOSE_MAX_BYTES = 8 * 1024 * 1024;
/** However its changes are made up, a smaller board is brought together in some milliseconds. */
const SMALL_BYTES = 16 * 1024;

interface Stored {
  readonly key: number;
  readonly data: Buffer;
}

/** Does in another thread what `compact` does. Undefined where that fails, as when it takes too long: the board opens as it is stored. */
export type CompactApart = (
  accountId: string,
  updates: readonly Uint8Array[],
) => Promise<Uint8Array[] | undefined>;

const shown = ({ spaceId, role: _, pauseAi, ...board }: Board) => ({
  ...board,
  ...(spaceId && { spaceId }),
  pauseAi: pauseAi === 1,
});
const inBase64 = (update: Uint8Array) => Buffer.from(update).toString("base64");

function pointer(args: Args, name: "x" | "y"): number {
  const value = args[name];
  if (typeof value !== "number" || !(Math.abs(value) <= POINTER_MAX))
    throw refuseCommand("INVALID_ARGUMENT", "That is no place on a whiteboard.");
  return value;
}

export function createWhiteboards(options: {
  db: Database;
  members: Members;
  boards: Boards;
  /** Where strangers write: some changes take minutes to apply, and no look at them tells which. */
  compactApart?: CompactApart | undefined;
}) {
  const { db, members, compactApart } = options;
  const { find, admit, list, add, change } = options.boards.ofFormat("document");
  const alone = db.prepare<[string], Person>(
    "SELECT id, email, coalesce(name, '') AS displayName, 'admin' AS role FROM accounts WHERE id = ?",
  );
  const read = db.prepare<[string], Stored>(
    "SELECT key, data FROM whiteboard_updates WHERE board_id = ? ORDER BY key",
  );
  const insert = db.prepare("INSERT INTO whiteboard_updates (key, board_id, data) VALUES (?, ?, ?)");
  const clear = db.prepare("DELETE FROM whiteboard_updates WHERE board_id = ? AND key <= ?");
  const participants = createFollowers((accountId, id) => find(accountId, id) !== undefined);
  const loose = new Map<string, number>();

  const requireBoard = <Name extends "id" | "boardId">(
    args: Args<Name>,
    name: Name,
    { accountId }: Caller,
    right: Right,
  ) => admit(accountId, requiredText(args, name, 64), right);

  const load = (boardId: string): Uint8Array[] => read.all(boardId).map(({ data }) => data);

  /**
   * Stores the pieces in the place of the updates that they were made of, before what was written meanwhile.
   * On a full disk the updates stay, and the board opens all the same.
   */
  function replace(boardId: string, rows: readonly Stored[], pieces: readonly Uint8Array[]): void {
    noteUse(
      db.transaction(() => {
        // The board itself may be gone.
        if (clear.run(boardId, rows.at(-1)?.key).changes === 0) return;
        for (const [at, piece] of pieces.entries()) insert.run(rows[at]?.key, boardId, piece);
      }),
    );
  }

  function compactHere(boardId: string, rows = read.all(boardId)): void {
    loose.delete(boardId);
    if (rows.length > 1) replace(boardId, rows, compact(rows.map(({ data }) => data)));
  }

  const compacting = new Map<string, Promise<void>>();

  /** Stores the document's content in as few updates as possible. Two at once would delete each other's. */
  async function compactStored(boardId: string, accountId: string): Promise<void> {
    const running = compacting.get(boardId);
    if (running !== undefined) return running;
    const rows = read.all(boardId);
    const updates = rows.map(({ data }) => data);
    const bytes = updates.reduce((sum, { length }) => sum + length, 0);
    if (!compactApart || rows.length < 2 || bytes <= SMALL_BYTES) return compactHere(boardId, rows);
    loose.delete(boardId);
    const work = compactApart(accountId, updates)
      .then((pieces) => pieces && replace(boardId, rows, pieces))
      .finally(() => compacting.delete(boardId));
    compacting.set(boardId, work);
    return work;
  }

  function keep(boardId: string, change: Buffer, accountId: string): void {
    insert.run(undefined, boardId, change);
    const bytes = (loose.get(boardId) ?? 0) + change.length;
    loose.set(boardId, bytes);
    // Where that fails, it is tried again when somebody opens the board.
    if (bytes > LOOSE_MAX_BYTES) compactStored(boardId, accountId).catch(() => {});
  }

  const commands = {
    LIST_WHITEBOARDS: (_, { accountId }) => ({
      whiteboards: list(accountId).slice(0, LISTED).map(shown),
    }),
    GET_WHITEBOARD(args: Args<"id">, caller) {
      const board = requireBoard(args, "id", caller, "read");
      const people = board.spaceId
        ? members.listFor(caller.accountId, board.spaceId)
        : alone.all(caller.accountId);
      return { whiteboard: { ...shown(board), participants: people } };
    },
    CREATE_WHITEBOARD(args: Args<"title" | "spaceId">, { accountId }) {
      const title = requiredText(args, "title", 255);
      const home =
        args.spaceId === undefined
          ? { accountId }
          : { spaceId: members.admit(accountId, requiredText(args, "spaceId", 64), "write").id };
      const id = add(home, title);
      return { whiteboard: { id, title, status: "active" as const, pauseAi: false } };
    },
    UPDATE_WHITEBOARD(args: Args<"id" | "title" | "pauseAi" | "status">, caller) {
      const board = requireBoard(args, "id", caller, "write");
      change(board, {
        ...(args.title !== undefined && { title: requiredText(args, "title", 255) }),
        ...(args.pauseAi !== undefined && { pauseAi: Number(args.pauseAi === true) }),
        status: oneOf(args.status, WHITEBOARD_STATUSES, board.status),
      });
      return { id: board.id, updated: true };
    },
    ARCHIVE_WHITEBOARD(args: Args<"id">, caller) {
      const board = requireBoard(args, "id", caller, "write");
      change(board, { status: "archived" });
      return { id: board.id, archived: true };
    },

    SEND_WHITEBOARD_UPDATE(args: Args<"boardId" | "updateBase64">, caller) {
      const { id: boardId } = requireBoard(args, "boardId", caller, "write");
      const bytes = Buffer.from(requiredText(args, "updateBase64", UPDATE_MAX), "base64");
      // Kept, a damaged one would keep everybody from opening the board.
      if (!isUpdate(bytes))
        throw refuseCommand("INVALID_UPDATE", "This change of the whiteboard is damaged and was not kept.");
      keep(boardId, bytes, caller.accountId);
      participants.tellOthers(
        boardId,
        { event: "WHITEBOARD_UPDATE", boardId, updateBase64: inBase64(bytes) },
        caller,
      );
      return { boardId, sent: true };
    },
    SEND_WHITEBOARD_PRESENCE(args: Args<"boardId" | "x" | "y">, caller) {
      const { id: boardId } = requireBoard(args, "boardId", caller, "read");
      const at = { x: pointer(args, "x"), y: pointer(args, "y"), left: false };
      participants.tellOthers(
        boardId,
        { event: "WHITEBOARD_PRESENCE", boardId, userId: caller.accountId, ...at },
        caller,
      );
      return { boardId, sent: true };
    },
  } satisfies Commands;

  const subscriptions = {
    SUBSCRIBE_WHITEBOARD(args, caller, listener) {
      const { id: boardId } = requireBoard(args, "boardId", caller, "read");
      if (!compactApart) compactHere(boardId);
      const content = load(boardId);
      const gone = {
        event: "WHITEBOARD_PRESENCE",
        boardId,
        userId: caller.accountId,
        x: 0,
        y: 0,
        left: true,
      };
      participants.follow(boardId, caller, listener, () => participants.tell(boardId, gone));
      for (const piece of content)
        listener.send({ event: "WHITEBOARD_UPDATE", boardId, updateBase64: inBase64(piece) });
    },
  } satisfies Subscriptions;

  return {
    commands,
    subscriptions,
    /** Comes before `SUBSCRIBE_WHITEBOARD` where boards are brought together in another thread. */
    async prepare(args: Args, caller: Caller): Promise<void> {
      await compactStored(
        requireBoard(args as Args<"boardId">, "boardId", caller, "read").id,
        caller.accountId,
      );
    },
    /** Each as a function that answers its JSON. */
    *exportOf(accountId: string) {
      for (const board of list(accountId))
        yield async () => {
          await compactStored(board.id, accountId).catch(() => {});
          const json = JSON.stringify({ ...shown(board), updates: load(board.id).map(inBase64) });
          return new TextEncoder().encode(json).buffer;
        };
    },
  };
}

/**
 * The live channel of block boards: relays changes and cursors in the order of arrival. What people write in one block
 * grows together. A board stays in memory until all of it is on disk.
 */
import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { z } from "zod";
import type { BlockChange, WhiteboardBlock, WhiteboardSocketMessage } from "#common/people/whiteboards.ts";
import { isCodedError } from "#node/errors.ts";
import type { ServiceContext } from "../../../context.ts";
import { readJson } from "../../../requests.ts";
import { createSessions, type Session } from "../../../services/auth/sessions.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createSockets, type SocketUser, TRY_AGAIN_LATER } from "../../../services/sockets.ts";
import { createBlocks, type OpenBlocks } from "./blocks.ts";

/**
 * Counted from the first unsaved change: later ones find the timer set and don't put it off, so
 * steady typing still reaches the disk about once a second.
 */
const SAVE_DELAY_MS = 1_000;
/**
 * Changes made during this wait don't shorten it, as they find the retry's timer already set.
 */
const SAVE_RETRY_MS = 5_000;
/**
 * A connection that leaves a ping unanswered until the next tick is cut, so a dead one lasts two
 * intervals at most after its last answer.
 */
const PING_MS = 15_000;
/** A reader that has stopped reading is let go before its frames fill the memory. */
const MAX_UNREAD_BYTES = 32 * 1_024 * 1_024;
/**
 * Summed over the connections of all boards, while the limit above is for one socket.
 */
const MAX_UNREAD_BYTES_OF_ALL = 256 * 1_024 * 1_024;
/** Open tabs and devices. A full board is large, and each of them may be sent one. */
const MAX_CONNECTIONS_OF_ACCOUNT = 20;
/** Between two snapshots for one connection. Questions that come faster get one answer together. */
const SNAPSHOT_PAUSE_MS = 1_000;
/**
 * Counted for each board. An edit sent again after more than this many others would be applied a
 * second time.
 */
const MAX_REMEMBERED_EDITS = 1_000;

const objectId = z.string().min(1).max(128);
const coordinate = z.number().min(-100_000).max(100_000);
/**
 * Fields of a block that aren't named here pass through, because data is a loose object. The last
 * check ties object_id to data.id: blocks are stored under the former, but a restored list is
 * keyed by the latter.
 */
const clientFrame = z.discriminatedUnion("type", [
  z.object({ type: z.literal("get_snapshot") }),
  z.object({ type: z.literal("cursor"), x: coordinate, y: coordinate }),
  z.object({ type: z.literal("object_delete"), object_id: objectId }),
  z
    .object({
      type: z.literal("object_update"),
      object_id: objectId,
      data: z.looseObject({ id: objectId, type: z.string().max(50) }),
      base: z.record(z.string(), z.unknown()).optional(),
      edit_id: z.string().max(64).optional(),
    })
    .refine(({ object_id, data }) => object_id === data.id),
]);

/**
 * One open socket. Several can share a userId, so presence and cursors go by user, while acks and
 * snapshots go by connection. A snapshotAt of 0 means that none was sent yet.
 */
interface Connection {
  readonly socket: WebSocket;
  readonly session: Session;
  readonly userId: string;
  readonly name: string;
  snapshotAt: number;
  snapshotTimer?: NodeJS.Timeout | undefined;
}

interface LiveBoard {
  readonly id: string;
  readonly blocks: OpenBlocks;
  readonly connections: Set<Connection>;
  /** The latest ones that were applied. */
  readonly editIds: Set<string>;
  /** Put together once for all who ask before the next change. */
  snapshot?: Buffer | undefined;
  /**
   * Either the delayed write or the retry after a failure, so that there is one pending write per
   * board at most.
   */
  saveTimer?: NodeJS.Timeout | undefined;
  /** Why the last save failed. */
  saveProblem?: string | undefined;
}

const DISK_IS_FULL =
  "Not saved: the disk is full. Your changes are kept here and saved as soon as there is room.";
const NOT_SAVED =
  "Not saved: the service can't write to its disk. Your changes are kept here, and it goes on trying.";
/**
 * SQLite reports a full disk with the first code, the operating system with the second. Any other
 * failure gets the more general message.
 */
const isDiskFull = (failure: unknown) =>
  ["SQLITE_FULL", "ENOSPC"].includes(String((failure as { code?: unknown }).code));

/**
 * Broken JSON and a frame of the wrong shape both give undefined, which the receiver drops without
 * an answer.
 */
function readFrame(text: string) {
  try {
    return clientFrame.parse(readJson(text));
  } catch {
    return undefined;
  }
}

/**
 * A socket is admitted by serve, joined to its board, and hands each text to receive. A change is
 * applied in memory, acknowledged and relayed in one synchronous run, so no other frame comes in
 * between; writing to disk follows later on a timer.
 */
export function createLiveBoards({ log, use, onClose }: ServiceContext) {
  const [directory, sessions, blocks] = [use(createDirectory), use(createSessions), use(createBlocks)];
  const { blockBoards, boardParticipants } = use(createAccountPeople);
  // The one copy of each board in use. Entries come from open and go only in save, once nobody is
  // connected and nothing is unsaved.
  const liveBoards = new Map<string, LiveBoard>();
  /** Only a service that has ended can have lost what it had confirmed: a board is not closed before it is on disk. */
  const epoch = randomUUID();
  const listConnections = () => [...liveBoards.values()].flatMap(({ connections }) => [...connections]);

  /** The slowest readers go first. */
  function makeRoom(): void {
    // The amounts are read once and subtracted as sockets are cut. With nine readers at 30 MiB
    // each the total is 270 MiB; cutting one leaves 240 MiB, which is under the limit, so the
    // other eight stay.
    const waiting = listConnections().map(({ socket }) => ({ socket, bytes: socket.bufferedAmount }));
    let total = waiting.reduce((sum, { bytes }) => sum + bytes, 0);
    if (total <= MAX_UNREAD_BYTES_OF_ALL) return;
    for (const { socket, bytes } of waiting.sort((one, other) => other.bytes - one.bytes)) {
      if (total <= MAX_UNREAD_BYTES_OF_ALL) return;
      socket.terminate();
      total -= bytes;
    }
  }

  function sendText(receivers: Iterable<Connection>, text: Buffer): void {
    for (const { socket } of receivers) {
      // Checked before sending, so one frame may take a socket past the limit and the next one
      // ends it. The text is a Buffer, which ws would send as a binary frame without the option.
      if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate();
      else socket.send(text, { binary: false });
      // Adding up all sockets for each frame would be wasteful, so it is done only when this one
      // has more than 4 MiB waiting.
      if (socket.bufferedAmount > MAX_UNREAD_BYTES / 8) makeRoom();
    }
  }
  const send = (receivers: Iterable<Connection>, frame: WhiteboardSocketMessage) =>
    sendText(receivers, Buffer.from(JSON.stringify(frame)));

  // Answers at once or sets a single timer that further questions share. Asked 300 ms after the
  // last snapshot, it waits 700 ms; if the socket still has unsent bytes after the pause, it looks
  // again every 100 ms. What finally goes out is the board as it is then.
  function sendSnapshot(board: LiveBoard, connection: Connection): void {
    if (connection.snapshotTimer) return;
    const waitMs = connection.snapshotAt + SNAPSHOT_PAUSE_MS - Date.now();
    if (waitMs > 0 || connection.socket.bufferedAmount > 0) {
      connection.snapshotTimer = setTimeout(
        () => {
          // Has to be cleared before the call below, which would otherwise return at its first
          // line and never send.
          connection.snapshotTimer = undefined;
          if (board.connections.has(connection)) sendSnapshot(board, connection);
        },
        Math.max(waitMs, SNAPSHOT_PAUSE_MS / 10),
      );
      return;
    }
    connection.snapshotAt = Date.now();
    board.snapshot ??= Buffer.from(
      `{"type":"snapshot","epoch":"${epoch}","objects":${board.blocks.toJson()}}`,
    );
    sendText([connection], board.snapshot);
  }

  function save(board: LiveBoard): void {
    // Save is also called directly, by leave, a restore and closing, so a timer may still be
    // pending. Unsetting it lets the next change start a new one.
    clearTimeout(board.saveTimer);
    board.saveTimer = undefined;
    try {
      // When this throws, the unsaved ids are still marked, so the retry writes them all again.
      board.blocks.save();
      board.saveProblem = undefined;
      send(board.connections, { type: "saved" });
    } catch (failure) {
      // Logged once per run of failures: the problem is reset only by a save that succeeds.
      if (!board.saveProblem) log(`Saving a whiteboard failed: ${(failure as Error).stack}`);
      board.saveProblem = isDiskFull(failure) ? DISK_IS_FULL : NOT_SAVED;
      send(board.connections, { type: "unsaved", message: board.saveProblem });
      board.saveTimer = setTimeout(save, SAVE_RETRY_MS, board);
    }
    // After a failed save the board stays here even with nobody connected, and the retry comes
    // back to this line.
    if (board.connections.size === 0 && !board.blocks.hasUnsaved()) liveBoards.delete(board.id);
  }

  function leave(board: LiveBoard, connection: Connection): void {
    const { connections } = board;
    // Leaving twice is harmless: a dismissed connection is taken out at once, and its socket's own
    // leave then finds nothing to delete.
    if (!connections.delete(connection)) return;
    clearTimeout(connection.snapshotTimer);
    // Somebody who closes one of two tabs is still present.
    if (![...connections].some(({ userId }) => userId === connection.userId))
      send(connections, { type: "presence_leave", user_id: connection.userId });
    // The last one out doesn't wait for the timer. This save also drops the board from memory.
    if (connections.size === 0) save(board);
  }

  /** Lets go of everybody who has signed out or no longer takes part. */
  function dismissStrangers(board: LiveBoard): void {
    // Leaving deletes from the set while it is walked, which a Set allows: the others are still
    // visited. It happens here rather than on the socket's close event, so that a dismissed
    // connection gets no more relayed frames.
    for (const connection of board.connections) {
      const isRemoved = !blockBoards.find(connection.userId, board.id);
      if (!isRemoved && sessions.isOpen(connection.session.id)) continue;
      if (isRemoved) send([connection], { type: "removed" });
      connection.socket.close(1008);
      leave(board, connection);
    }
  }

  function rememberEdit({ editIds }: LiveBoard, id: string): void {
    editIds.add(id);
    // A Set keeps the order of insertion, so its first entry is the oldest.
    const [oldest = ""] = editIds;
    if (editIds.size > MAX_REMEMBERED_EDITS) editIds.delete(oldest);
  }

  function applyChange(board: LiveBoard, sender: Connection, change: BlockChange): void {
    const editId = change.type === "object_update" ? change.edit_id : undefined;
    // The edit was applied before, but its sender may have missed the ack. It gets another one and
    // the current board, and nothing is merged twice.
    if (editId && board.editIds.has(editId)) {
      send([sender], { type: "ack", object_id: change.object_id });
      sendSnapshot(board, sender);
      return;
    }
    let applied: BlockChange;
    try {
      // The role is looked up for each change instead of being kept on the connection, so a new
      // role counts from the next change on.
      const { role } = blockBoards.admitToActive(sender.userId, board.id, "write");
      applied = board.blocks.apply(change, role);
      board.snapshot = undefined;
      if (editId) rememberEdit(board, editId);
    } catch (failure) {
      // Other errors go up to the handler in join, which logs them and closes this one connection.
      // A refused edit is not remembered, so it can be sent again; the snapshot shows its sender
      // what really stands on the board.
      if (!isCodedError(failure)) throw failure;
      send([sender], { type: "refused", message: failure.message });
      sendSnapshot(board, sender);
      return;
    }
    send([sender], { type: "ack", object_id: change.object_id });
    // The others get the block as merged, not the frame as it was sent.
    send(
      [...board.connections].filter((connection) => connection !== sender),
      applied,
    );
    board.saveTimer ??= setTimeout(save, SAVE_DELAY_MS, board);
  }

  function relayCursor(
    board: LiveBoard,
    { userId, name }: Connection,
    { x, y }: { x: number; y: number },
  ): void {
    // Compared with 0 so that somebody who is no longer found, and gives undefined, is treated
    // like a muted one.
    if (boardParticipants.find(board.id, userId)?.mutedCursor !== 0) return;
    const others = [...board.connections].filter((connection) => connection.userId !== userId);
    send(others, { type: "cursor", user_id: userId, x, y, name });
  }

  function receive(board: LiveBoard, sender: Connection, text: string): void {
    const frame = readFrame(text);
    // Cursors come often and change nothing, so they skip this walk over the connections. It can
    // dismiss the sender too, hence the check on the next line.
    if (frame?.type !== "cursor") dismissStrangers(board);
    if (!frame || !board.connections.has(sender)) return;
    if (frame.type === "cursor") relayCursor(board, sender, frame);
    else if (frame.type === "get_snapshot") sendSnapshot(board, sender);
    else applyChange(board, sender, frame);
  }

  function open(boardId: string): LiveBoard {
    // A board that is already live must be reused: reading it from the database again would lose
    // sight of unsaved changes.
    const board = liveBoards.get(boardId) ?? {
      id: boardId,
      blocks: blocks.open(boardId),
      connections: new Set(),
      editIds: new Set(),
    };
    liveBoards.set(boardId, board);
    return board;
  }

  function join(boardId: string, session: Session, socket: WebSocket): SocketUser | undefined {
    const userId = session.account_id;
    // Counts the account's connections on all boards, before the board is opened, so a refused one
    // leaves nothing behind.
    if (listConnections().filter((one) => one.userId === userId).length >= MAX_CONNECTIONS_OF_ACCOUNT) {
      socket.close(TRY_AGAIN_LATER);
      return undefined;
    }
    const board = open(boardId);
    const connection: Connection = {
      socket,
      session,
      userId,
      name: directory.callName(userId),
      snapshotAt: 0,
    };
    board.connections.add(connection);
    // The message otherwise goes out only when a save fails, so a newcomer would not hear of it
    // until the next retry.
    if (board.saveProblem) send([connection], { type: "unsaved", message: board.saveProblem });

    let hasAnswered = true;
    const pings = setInterval(() => {
      // Finds those who have signed out even on a board where nobody sends anything.
      dismissStrangers(board);
      if (hasAnswered) socket.ping();
      else socket.terminate();
      hasAnswered = false;
    }, PING_MS);
    socket.on("pong", () => {
      hasAnswered = true;
    });
    return {
      receive(text) {
        try {
          receive(board, connection, text);
        } catch (failure) {
          log(`A whiteboard's frame failed: ${(failure as Error).stack}`);
          socket.close(1011);
        }
      },
      leave() {
        clearInterval(pings);
        leave(board, connection);
      },
    };
  }

  use(createSockets).serve(
    "/ws/whiteboard/",
    (id, session) => blockBoards.find(session.account_id, id) && ((socket) => join(id, session, socket)),
  );
  // The save goes first, as it may set a retry timer, which is then cleared. With the connections
  // emptied, a later leave finds nothing and starts no further write.
  onClose(() => {
    for (const board of liveBoards.values()) {
      save(board);
      clearTimeout(board.saveTimer);
      for (const { snapshotTimer } of board.connections) clearTimeout(snapshotTimer);
      board.connections.clear();
    }
  });

  /** After a participant was changed or removed: a removed one goes at once, and so does a muted cursor. */
  function refreshParticipant(boardId: string, userId: string): void {
    const board = liveBoards.get(boardId);
    if (!board) return;
    dismissStrangers(board);
    if (boardParticipants.find(boardId, userId)?.mutedCursor)
      send(board.connections, { type: "presence_leave", user_id: userId });
  }
  boardParticipants.onLeave(refreshParticipant);

  return {
    /** With the changes that are not on disk yet. */
    listBlocks: (boardId: string): WhiteboardBlock[] =>
      JSON.parse((liveBoards.get(boardId)?.blocks ?? blocks.open(boardId)).toJson()),

    /** Puts an earlier list of blocks in the place of what stands on the board, for everybody who has it open. */
    restoreBlocks(boardId: string, earlier: readonly WhiteboardBlock[]): void {
      // Opened even if nobody is connected; the save at the end then drops it again. The cached
      // snapshot has to be cleared before the new ones are sent, or everybody would get the old
      // list.
      const board = open(boardId);
      board.blocks.replace(earlier);
      board.snapshot = undefined;
      for (const connection of board.connections) sendSnapshot(board, connection);
      save(board);
    },

    refreshParticipant,
  };
}

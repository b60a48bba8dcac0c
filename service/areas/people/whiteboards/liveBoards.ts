/** The live channel of block boards: relays changes and cursors in the order of arrival. The last whole block wins. */
import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { z } from "zod";
import type { BlockChange, WhiteboardSocketMessage } from "#common/people/whiteboards.ts";
import { isCodedError } from "#node/errors.ts";
import type { ServiceContext } from "../../../context.ts";
import { readJson } from "../../../requests.ts";
import { createAccounts, userOf } from "../../../services/accounts.ts";
import { createSessions, type Session } from "../../../services/auth/sessions.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createSockets } from "../../../services/sockets.ts";
import { createBlocks, type OpenBlocks } from "./blocks.ts";

const SAVE_DELAY_MS = 1_000;
const PING_MS = 15_000;
/** A reader that has stopped reading is let go before its frames fill the memory. */
const MAX_UNREAD_BYTES = 32 * 1_024 * 1_024;

const objectId = z.string().min(1).max(128);
const coordinate = z.number().min(-100_000).max(100_000);
const clientFrame = z.discriminatedUnion("type", [
  z.object({ type: z.literal("get_snapshot") }),
  z.object({ type: z.literal("cursor"), x: coordinate, y: coordinate }),
  z.object({ type: z.literal("object_delete"), object_id: objectId }),
  z
    .object({
      type: z.literal("object_update"),
      object_id: objectId,
      data: z.looseObject({ id: objectId, type: z.string().max(50) }),
    })
    .refine(({ object_id, data }) => object_id === data.id),
]);

interface Connection {
  readonly socket: WebSocket;
  readonly session: Session;
  readonly userId: string;
  readonly name: string;
}

interface LiveBoard {
  readonly id: string;
  readonly blocks: OpenBlocks;
  readonly connections: Set<Connection>;
  saveTimer?: NodeJS.Timeout | undefined;
}

function readFrame(text: string) {
  try {
    return clientFrame.parse(readJson(text));
  } catch {
    return undefined;
  }
}

export function createLiveBoards({ log, use, onClose }: ServiceContext) {
  const [accounts, sessions, blocks] = [use(createAccounts), use(createSessions), use(createBlocks)];
  const { blockBoards, boardParticipants } = use(createAccountPeople);
  const liveBoards = new Map<string, LiveBoard>();
  const epoch = randomUUID();

  function send(receivers: Iterable<Connection>, frame: WhiteboardSocketMessage): void {
    const text = JSON.stringify(frame);
    for (const { socket } of receivers) {
      if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate();
      else socket.send(text);
    }
  }
  const sendSnapshot = (board: LiveBoard, connection: Connection) =>
    send([connection], { type: "snapshot", objects: board.blocks.list(), epoch });

  function save(board: LiveBoard): void {
    clearTimeout(board.saveTimer);
    board.saveTimer = undefined;
    try {
      board.blocks.save();
      send(board.connections, { type: "saved" });
    } catch (failure) {
      log(`Saving a whiteboard failed: ${(failure as Error).stack}`);
    }
  }

  function leave(board: LiveBoard, connection: Connection): void {
    const { connections } = board;
    if (!connections.delete(connection)) return;
    if (![...connections].some(({ userId }) => userId === connection.userId))
      send(connections, { type: "presence_leave", user_id: connection.userId });
    if (connections.size > 0) return;
    save(board);
    liveBoards.delete(board.id);
  }

  /** Lets go of everybody who has signed out or no longer takes part. */
  function dismissStrangers(board: LiveBoard): void {
    for (const connection of board.connections) {
      const isRemoved = !blockBoards.find(connection.userId, board.id);
      if (!isRemoved && sessions.isOpen(connection.session.id)) continue;
      if (isRemoved) send([connection], { type: "removed" });
      connection.socket.close(1008);
      leave(board, connection);
    }
  }

  function applyChange(board: LiveBoard, sender: Connection, change: BlockChange): void {
    try {
      blockBoards.admitToActive(sender.userId, board.id, "write");
      board.blocks.apply(change);
    } catch (failure) {
      if (!isCodedError(failure)) throw failure;
      send([sender], { type: "refused", message: failure.message });
      sendSnapshot(board, sender);
      return;
    }
    send([sender], { type: "ack", object_id: change.object_id });
    send(
      [...board.connections].filter((connection) => connection !== sender),
      change,
    );
    board.saveTimer ??= setTimeout(save, SAVE_DELAY_MS, board);
  }

  function relayCursor(
    board: LiveBoard,
    { userId, name }: Connection,
    { x, y }: { x: number; y: number },
  ): void {
    if (boardParticipants.find(board.id, userId)?.mutedCursor !== 0) return;
    const others = [...board.connections].filter((connection) => connection.userId !== userId);
    send(others, { type: "cursor", user_id: userId, x, y, name });
  }

  function receive(board: LiveBoard, sender: Connection, text: string): void {
    const frame = readFrame(text);
    if (frame?.type !== "cursor") dismissStrangers(board);
    if (!frame || !board.connections.has(sender)) return;
    if (frame.type === "cursor") relayCursor(board, sender, frame);
    else if (frame.type === "get_snapshot") sendSnapshot(board, sender);
    else applyChange(board, sender, frame);
  }

  function join(boardId: string, session: Session, socket: WebSocket): void {
    const board = liveBoards.get(boardId) ?? {
      id: boardId,
      blocks: blocks.open(boardId),
      connections: new Set(),
    };
    const { id: userId, display_name, handle } = userOf(accounts.get(session.account_id));
    const connection = { socket, session, userId, name: display_name || handle };
    liveBoards.set(boardId, board);
    board.connections.add(connection);

    let hasAnswered = true;
    const pings = setInterval(() => {
      dismissStrangers(board);
      if (hasAnswered) socket.ping();
      else socket.terminate();
      hasAnswered = false;
    }, PING_MS);
    socket.on("pong", () => {
      hasAnswered = true;
    });
    socket.on("message", (data, isBinary) => {
      try {
        if (!isBinary) receive(board, connection, String(data));
      } catch (failure) {
        log(`A whiteboard's frame failed: ${(failure as Error).stack}`);
        socket.close(1011);
      }
    });
    socket.on("close", () => {
      clearInterval(pings);
      leave(board, connection);
    });
  }

  use(createSockets).serve(
    "/ws/whiteboard/",
    (id, session) => blockBoards.find(session.account_id, id) && ((socket) => join(id, session, socket)),
  );
  onClose(() => {
    for (const board of liveBoards.values()) {
      save(board);
      board.connections.clear();
    }
  });

  return {
    /** With the changes that are not on disk yet. */
    listBlocks: (boardId: string) => (liveBoards.get(boardId)?.blocks ?? blocks.open(boardId)).list(),

    /** After a participant was changed or removed: a removed one goes at once, and so does a muted cursor. */
    refreshParticipant(boardId: string, userId: string): void {
      const board = liveBoards.get(boardId);
      if (!board) return;
      dismissStrangers(board);
      if (boardParticipants.find(boardId, userId)?.mutedCursor)
        send(board.connections, { type: "presence_leave", user_id: userId });
    },
  };
}

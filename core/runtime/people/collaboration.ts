/**
 * Spaces, their rooms, and whiteboards. What the daemon says about a followed room or whiteboard reaches every window
 * as an event.
 */

import { looseNumber, oneOf, trimText } from "#common/normalise.ts";
import {
  ROOM_ENTRY_KINDS,
  SPACE_TYPES,
  SPACE_VISIBILITIES,
  WHITEBOARD_STATUSES,
} from "#common/vocabulary.ts";
import { invalidRequest } from "#node/errors.ts";
import { EVENTS } from "../../bridge/contract/events.ts";
import type { EmitEvent } from "../../bridge/eventBus.ts";
import type { Provider } from "../../bridge/providers.ts";
import { type ProviderChoice, tellAnsweredHere } from "../../privatemode/choices.ts";
import {
  createDriftwellIpcClient,
  type DaemonReply,
  type IpcClient,
  MODEL_TIMEOUT_MS,
} from "../driftwellIpcClient.ts";
import { createLiveSubscriptions } from "../liveSubscriptions.ts";
import { readReply, readShape } from "../readReply.ts";

/**
 * Two forms pass: 32 hex digits in a row, or eight hex digits, a dash and at least 27 more digits
 * or dashes. A usual 36-character UUID just fits the second: 8 + 1 + 27.
 */
const ID = /^(?:[a-f0-9]{8}-[a-f0-9-]{27,}|[a-f0-9]{32})$/i;
/**
 * At least one character is needed, so an empty update doesn't match.
 */
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;
const UPDATE_MAX = 1_400_000;
const CANVAS_MAX = 1_000_000;
const POINTER_MAX = 10_000;
const POSITIONS_MAX = 500;
const OWN_POINTERS_KEPT = 5;
/** A daemon that is restarted is back by then. */
const ROOM_REOPEN_MS = 2_000;

/**
 * Throws while the arguments of a command are still being built, so a bad identifier means that
 * nothing is sent. The user of an incoming pointer is checked here too.
 */
function idOf(value: unknown): string {
  const id = trimText(value, 64);
  if (!ID.test(id)) throw invalidRequest("Collaboration identifier is invalid.");
  return id;
}

/**
 * Refuses what is out of range where a limit would move it. With a max of 1,000,000, -1,000,000
 * passes and 1,000,001 throws.
 */
function coordinate(value: unknown, max: number, message: string): number {
  const number = looseNumber(value, Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY, Number.NaN);
  // Written as a negation on purpose: a value that can't be read arrives as NaN, and each
  // comparison with NaN is false. `Math.abs(number) > max` would let it through.
  if (!(Math.abs(number) <= max)) throw invalidRequest(message);
  return number;
}
const onCanvas = (value: unknown) => coordinate(value, CANVAS_MAX, "Canvas coordinate is invalid.");
const ofPointer = (value: unknown) =>
  coordinate(value, POINTER_MAX, "Whiteboard presence coordinate is invalid.");

/** Never shortened: half an update would damage the document of everyone who applies it. */
function updateOf(value: unknown): string {
  // What is no string becomes an empty one, which the pattern below then refuses.
  const update = typeof value === "string" ? value.trim() : "";
  // The length comes first, so the pattern never runs over more than 1,400,000 characters.
  if (update.length > UPDATE_MAX || !BASE64.test(update))
    throw invalidRequest("Whiteboard update must be base64.");
  return update;
}

const typeOf = (value: unknown) => oneOf(value, SPACE_TYPES, "team");
/**
 * A value outside the list becomes "private", so a misspelt visibility doesn't open a space to
 * more people.
 */
const visibilityOf = (value: unknown) => oneOf(value, SPACE_VISIBILITIES, "private");
const statusOf = (value: unknown) => oneOf(value, WHITEBOARD_STATUSES, "active");
const kindOf = (value: unknown) => oneOf(value, ROOM_ENTRY_KINDS, "message");

/**
 * For reading, where `coordinate` is for sending: a bad value becomes 0, since a throw would cost
 * the whole entry its place in a list. Being a function, it also replaces the usual rule for
 * numbers, which lifts what is below 0 to 0. An entry at x = -40 stays at -40.
 */
const coordinateOf = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : 0);

/**
 * The event's own payload schema, so that pushed entries are read by the same rules as those in a
 * reply.
 */
const UPDATED_ENTRIES = EVENTS["collaboration.roomEntriesUpdated"].payload;

/**
 * Stands in where the daemon's reply gives no usable value for these fields.
 */
const SPACE = { type: "team", visibility: "private" } as const;
const WHITEBOARD = { status: "active" } as const;
/**
 * Serves a single `entry` and a list of `entries` alike, because the reader of lists hands the
 * same specials to each item.
 */
const ENTRY = { canvas: { x: coordinateOf, y: coordinateOf } };

/**
 * Requests and both sets of live subscriptions share one client. A method checks its arguments,
 * sends one command and has the reply read by the contract; what is pushed later comes through the
 * `onEvent` handlers and leaves by `emit`.
 */
export function createCollaborationProvider({
  client = createDriftwellIpcClient({ timeoutMs: 15_000 }),
  emit,
  findPrivateChoice = () => undefined,
}: {
  client?: IpcClient;
  emit: EmitEvent;
  /** Who answers in Private mode, the only one without an account. */
  findPrivateChoice?: () => ProviderChoice | undefined;
}): Provider<"collaboration"> {
  const messageIn = ({ message }: DaemonReply) => trimText(message, 300);

  // Rooms name a delay for reopening, so there is no `onLost` here as there is for whiteboards.
  const rooms = createLiveSubscriptions({
    client,
    command: "SUBSCRIBE_ROOM_ENTRIES",
    argsOf: (roomId) => ({ roomId }),
    reopenAfterMs: ROOM_REOPEN_MS,
    // Events of other names fall through both conditions and are ignored.
    onEvent(line) {
      const { event, roomId, entries } = line;
      if (event === "ROOM_ENTRIES_UPDATE")
        emit(
          "collaboration.roomEntriesUpdated",
          readShape(UPDATED_ENTRIES, { roomId, entries }, { entries: ENTRY }),
        );
      if (event === "ROOM_ENTRIES_ERROR")
        emit("collaboration.roomEntriesError", { roomId: roomId as string, message: messageIn(line) });
    },
  });

  /**
   * The daemon cannot tell which of several programs a pointer belongs to, so this one's own comes back too. It
   * would follow the user about as if it were somebody else's.
   */
  const ownPointers: string[] = [];
  // Both sides pass `ofPointer` before they get here, so a coordinate sent as "40" and one that
  // comes back as 40 give the same key, such as the board's identifier followed by `12.5 40`.
  const pointerKey = (boardId: unknown, x: number, y: number) => `${boardId} ${x} ${y}`;
  // Keeps the five latest positions, shared by all boards: the sixth pushes out the first. A match
  // doesn't remove its entry, so an echo that comes twice is held back twice.
  const noteOwnPointer = (boardId: string, x: number, y: number) => {
    ownPointers.push(pointerKey(boardId, x, y));
    if (ownPointers.length > OWN_POINTERS_KEPT) ownPointers.shift();
  };

  const whiteboards = createLiveSubscriptions({
    client,
    command: "SUBSCRIBE_WHITEBOARD",
    argsOf: (boardId) => ({ boardId }),
    // A line that breaks a rule throws, and the client drops it.
    onEvent(line) {
      const boardId = line.boardId as string;
      // Checked on the way in as well: an update that isn't base64 throws here and never reaches a
      // window.
      if (line.event === "WHITEBOARD_UPDATE")
        emit("collaboration.whiteboardUpdated", { boardId, updateBase64: updateOf(line.updateBase64) });
      if (line.event === "WHITEBOARD_PRESENCE") {
        // All three are checked before `left` is looked at, so a line that says somebody has left
        // needs a valid user and position too.
        const [userId, x, y] = [idOf(line.userId), ofPointer(line.x), ofPointer(line.y)];
        const left = line.left === true;
        // A departure passes even at a position this program has sent itself. Otherwise the
        // pointer of somebody who has gone could stay on the board.
        if (left || !ownPointers.includes(pointerKey(boardId, x, y)))
          emit("collaboration.whiteboardPresenceUpdated", { boardId, userId, x, y, left });
      }
      if (line.event === "WHITEBOARD_ERROR")
        emit("collaboration.whiteboardError", { boardId, message: messageIn(line) });
    },
    // The window knows of a broken link by this alone, and then connects again.
    onLost: (boardId) =>
      emit("collaboration.whiteboardError", {
        boardId,
        message: "The live connection to this whiteboard was lost.",
      }),
  });

  return {
    listSpaces: async () =>
      readReply("collaboration.listSpaces", await client.request("LIST_SPACES"), { spaces: SPACE }),
    getSpace: async ({ id }) =>
      readReply("collaboration.getSpace", await client.request("GET_SPACE", { id: idOf(id) }), {
        space: SPACE,
      }),
    createSpace: async ({ name, type, description, visibility }) =>
      readReply(
        "collaboration.createSpace",
        await client.request("CREATE_SPACE", {
          name: trimText(name, 200),
          spaceType: typeOf(type),
          description: trimText(description, 2_000),
          visibility: visibilityOf(visibility),
        }),
        { space: SPACE },
      ),
    // Spreading `false` adds nothing, so a field that wasn't given is absent from the command. An
    // empty description is not undefined and is sent: `{ id, description: "" }` carries both
    // fields.
    updateSpace: async ({ id, name, description, visibility }) =>
      readReply(
        "collaboration.updateSpace",
        await client.request("UPDATE_SPACE", {
          id: idOf(id),
          ...(name !== undefined && { name: trimText(name, 200) }),
          ...(description !== undefined && { description: trimText(description, 2_000) }),
          ...(visibility !== undefined && { visibility: visibilityOf(visibility) }),
        }),
      ),

    listWhiteboards: async () =>
      readReply("collaboration.listWhiteboards", await client.request("LIST_WHITEBOARDS"), {
        whiteboards: WHITEBOARD,
      }),
    getWhiteboard: async ({ id }) =>
      readReply("collaboration.getWhiteboard", await client.request("GET_WHITEBOARD", { id: idOf(id) }), {
        whiteboard: WHITEBOARD,
      }),
    // An empty or null `spaceId` means a whiteboard outside any space, and is left out before
    // `idOf` could refuse it.
    createWhiteboard: async ({ title, spaceId }) =>
      readReply(
        "collaboration.createWhiteboard",
        await client.request("CREATE_WHITEBOARD", {
          title: trimText(title, 255),
          ...(spaceId && { spaceId: idOf(spaceId) }),
        }),
        { whiteboard: WHITEBOARD },
      ),
    // Given fields are forced into known values: `pauseAi` is sent as true for `true` alone, and
    // an unknown status as "active".
    updateWhiteboard: async ({ id, title, pauseAi, status }) =>
      readReply(
        "collaboration.updateWhiteboard",
        await client.request("UPDATE_WHITEBOARD", {
          id: idOf(id),
          ...(title !== undefined && { title: trimText(title, 255) }),
          ...(pauseAi !== undefined && { pauseAi: pauseAi === true }),
          ...(status !== undefined && { status: statusOf(status) }),
        }),
      ),
    archiveWhiteboard: async ({ id }) =>
      readReply(
        "collaboration.archiveWhiteboard",
        await client.request("ARCHIVE_WHITEBOARD", { id: idOf(id) }),
      ),

    listRooms: async ({ spaceId }) =>
      readReply("collaboration.listRooms", await client.request("LIST_ROOMS", { spaceId: idOf(spaceId) })),
    // A limit of 0 counts as not given and becomes 50, because `||` acts before the range does.
    // 250 becomes 100.
    listRoomEntries: async ({ roomId, limit }) =>
      readReply(
        "collaboration.listRoomEntries",
        await client.request("LIST_ROOM_ENTRIES", {
          roomId: idOf(roomId),
          limit: looseNumber(limit || 50, 1, 100, 50),
        }),
        { entries: ENTRY },
      ),
    postRoomEntry: async ({ roomId, content, kind }) =>
      readReply(
        "collaboration.postRoomEntry",
        await client.request("POST_ROOM_ENTRY", {
          roomId: idOf(roomId),
          content: trimText(content, 20_000),
          kind: kindOf(kind),
        }),
        { entry: ENTRY },
      ),
    // Cut before it is checked: of 600 positions the first 500 are sent, and the rest aren't
    // looked at. One bad identifier or coordinate among those 500 refuses the whole command, so no
    // part of a move is sent.
    updateCanvasPositions: async ({ roomId, positions = [] }) =>
      readReply(
        "collaboration.updateCanvasPositions",
        await client.request("UPDATE_CANVAS_POSITIONS", {
          roomId: idOf(roomId),
          positions: positions
            .slice(0, POSITIONS_MAX)
            .map(({ entryId, x, y }) => ({ entryId: idOf(entryId), x: onCanvas(x), y: onCanvas(y) })),
        }),
      ),
    // Any operation but "decisions" is sent as "cluster". A model does the work, hence the longer
    // timeout in place of the client's own.
    synthesizeRoom: async ({ roomId, operation }) =>
      readReply(
        "collaboration.synthesizeRoom",
        await client.request(
          "SYNTHESIZE_ROOM",
          {
            roomId: idOf(roomId),
            operation: operation === "decisions" ? operation : "cluster",
            ...tellAnsweredHere(findPrivateChoice()),
          },
          MODEL_TIMEOUT_MS,
        ),
        { operation: "cluster", entry: ENTRY, entries: ENTRY },
      ),

    // Answers once `open` has resolved; if that fails, the caller gets the failure and no
    // `subscribed`. The identifier in the answer is the trimmed one that the subscription is kept
    // under.
    async subscribeRoomEntries({ roomId: given }) {
      const roomId = idOf(given);
      await rooms.open(roomId);
      return { roomId, subscribed: true };
    },
    // Not async, so an invalid identifier throws at the call itself and not through a promise.
    unsubscribeRoomEntries({ roomId: given }) {
      const roomId = idOf(given);
      rooms.close(roomId);
      return { roomId, unsubscribed: true };
    },
    // Updates, pointers and errors of the board then arrive as events, not in this answer.
    async subscribeWhiteboard({ boardId: given }) {
      const boardId = idOf(given);
      await whiteboards.open(boardId);
      return { boardId, subscribed: true };
    },
    unsubscribeWhiteboard({ boardId: given }) {
      const boardId = idOf(given);
      whiteboards.close(boardId);
      return { boardId, unsubscribed: true };
    },
    // Passes the same check as incoming updates, so what is too long is refused and not cut.
    sendWhiteboardUpdate: async ({ boardId, updateBase64 }) =>
      readReply(
        "collaboration.sendWhiteboardUpdate",
        await client.request("SEND_WHITEBOARD_UPDATE", {
          boardId: idOf(boardId),
          updateBase64: updateOf(updateBase64),
        }),
      ),
    async sendWhiteboardPresence({ boardId: given, x: toX, y: toY }) {
      const [boardId, x, y] = [idOf(given), ofPointer(toX), ofPointer(toY)];
      // Noted before the request, since the echo may arrive while the reply is still awaited.
      // Noted afterwards, it could already have been shown as somebody else's pointer.
      noteOwnPointer(boardId, x, y);
      return readReply(
        "collaboration.sendWhiteboardPresence",
        await client.request("SEND_WHITEBOARD_PRESENCE", { boardId, x, y }),
      );
    },
  };
}

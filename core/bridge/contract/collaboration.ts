/** Spaces, the rooms inside them, and whiteboards with live updates. */
import {
  ROOM_ENTRY_KINDS,
  SPACE_TYPES,
  SPACE_VISIBILITIES,
  WHITEBOARD_STATUSES,
} from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { collaborationId, roomEntry, whiteboardUpdate } from "./shapes.ts";

/**
 * Declares three groups of calls that build on each other: a space's id leads to its rooms, a
 * room's id to its entries, and a whiteboard stands alone or names a space. Small field sets are
 * combined into fuller shapes, so lists stay light and the calls for one item add people. Live
 * updates begin with a subscribe call, arrive as "collaboration." events that carry the same
 * roomId or boardId, and end with the matching unsubscribe call. Most results repeat the id they
 * were asked about, which lets a caller match answers to requests.
 */
const synthesis = literal("cluster", "decisions");
const whiteboardStatus = literal(...WHITEBOARD_STATUSES);
/**
 * The name doubles as the property key where it is used in shorthand, in spaceFields and in the
 * parameters of createSpace. Renaming it would rename the field that callers send and receive.
 */
const visibility = literal(...SPACE_VISIBILITIES);
const spaceType = literal(...SPACE_TYPES);
/**
 * Kept as bare fields and not as a finished schema, so that getSpace can spread them and add
 * members. The role is free text of up to 32 characters, so it isn't held to a fixed list as type
 * and visibility are.
 */
const spaceFields = {
  id: collaborationId,
  name: text(1, 200),
  type: spaceType,
  description: text(0, 2000),
  visibility,
  role: text(0, 32),
  createdAt: optional(text(0, 64)),
};
/**
 * The form without members, for listSpaces and createSpace. Whoever needs the members has to ask
 * getSpace.
 */
const space = object(spaceFields);
/**
 * Serves both as a member of a space and as a participant of a whiteboard, so a change here
 * reaches both. Only the id must have content; email and displayName may be empty strings, and a
 * display needs something to fall back on.
 */
const person = object({
  id: text(1, 128),
  email: text(0, 320),
  displayName: text(0, 160),
  role: text(0, 32),
});
/**
 * The base that createWhiteboard answers with, without dates. A caller that puts a new whiteboard
 * into a list from listWhiteboards must therefore cope with missing times.
 */
const whiteboardFields = {
  id: collaborationId,
  title: text(1, 255),
  status: whiteboardStatus,
  /** Whether the whiteboard's AI rests. */
  pauseAi: boolean(),
  /** Whose members read it. Left out where it is its maker's alone, and by an older service. */
  spaceId: optional(collaborationId),
};
/**
 * Adds the times for listWhiteboards and getWhiteboard; the latter spreads these fields once more
 * to add participants. Both times are optional, so sorting by them needs a rule for entries that
 * have none.
 */
const datedWhiteboardFields = {
  ...whiteboardFields,
  createdAt: optional(text(0, 64)),
  updatedAt: optional(text(0, 64)),
};
/**
 * Carries no space id: a caller has to remember which spaceId it gave to listRooms.
 */
const room = object({
  id: collaborationId,
  name: text(1, 200),
  mode: text(0, 32),
  state: text(0, 32),
  createdAt: optional(text(0, 64)),
});

/**
 * Positions go in batches of 1 to 500, so an empty batch is refused and 501 moved entries need two
 * calls. In the result of synthesizeRoom both entry and entries are optional, so a caller checks
 * which one is there and doesn't infer it from the operation.
 */
export const collaboration = {
  summary: "Spaces, the rooms inside them, and whiteboards with live updates.",
  methods: {
    listSpaces: {
      summary: "The account's spaces.",
      params: null,
      result: object({ spaces: array(space, { maxLength: 100 }) }),
    },
    getSpace: {
      summary: "One space with its members.",
      params: object({ id: collaborationId }),
      result: object({ space: object({ ...spaceFields, members: array(person, { maxLength: 500 }) }) }),
    },
    createSpace: {
      summary: "Creates a space.",
      params: object({ name: text(1, 200), type: spaceType, description: text(0, 2000), visibility }),
      result: object({ space }),
    },
    updateSpace: {
      summary: "Changes the given fields of a space; its type stays.",
      params: object({
        id: collaborationId,
        name: optional(text(0, 200)),
        description: optional(text(0, 2000)),
        visibility: optional(visibility),
      }),
      result: object({ id: collaborationId, updated: boolean() }),
    },
    listWhiteboards: {
      summary: "The account's whiteboards, without their content.",
      params: null,
      result: object({ whiteboards: array(object(datedWhiteboardFields), { maxLength: 100 }) }),
    },
    getWhiteboard: {
      summary: "One whiteboard with the people taking part.",
      params: object({ id: collaborationId }),
      result: object({
        whiteboard: object({ ...datedWhiteboardFields, participants: array(person, { maxLength: 500 }) }),
      }),
    },
    createWhiteboard: {
      summary: "Creates a whiteboard, inside a space if one is named.",
      params: object({ title: text(1, 255), spaceId: optional(collaborationId) }),
      result: object({
        whiteboard: object(whiteboardFields),
      }),
    },
    updateWhiteboard: {
      summary: "Changes the given fields of a whiteboard.",
      params: object({
        id: collaborationId,
        title: optional(text(0, 255)),
        pauseAi: optional(boolean()),
        status: optional(whiteboardStatus),
      }),
      result: object({ id: collaborationId, updated: boolean() }),
    },
    archiveWhiteboard: {
      summary: "Archives a whiteboard.",
      params: object({ id: collaborationId }),
      result: object({ id: collaborationId, archived: boolean() }),
    },
    listRooms: {
      summary: "The rooms of a space.",
      params: object({ spaceId: collaborationId }),
      result: object({ rooms: array(room, { maxLength: 100 }) }),
    },
    listRoomEntries: {
      summary: "The latest entries of a room.",
      params: object({ roomId: collaborationId, limit: optional(number()) }),
      result: object({ entries: array(roomEntry, { maxLength: 100 }) }),
    },
    postRoomEntry: {
      summary: "Adds an entry to a room and answers with it as stored.",
      params: object({
        roomId: collaborationId,
        content: text(1, 20_000),
        kind: literal(...ROOM_ENTRY_KINDS),
      }),
      result: object({ entry: roomEntry }),
    },
    updateCanvasPositions: {
      summary: "Stores where entries lie on the room's canvas and counts them.",
      params: object({
        roomId: collaborationId,
        positions: array(object({ entryId: collaborationId, x: number(), y: number() }), {
          minLength: 1,
          maxLength: 500,
        }),
      }),
      result: object({ roomId: collaborationId, updated: number() }),
    },
    synthesizeRoom: {
      summary: "Lets AI group a room's entries or draw out its decisions.",
      params: object({ roomId: collaborationId, operation: synthesis }),
      result: object({
        operation: synthesis,
        entry: optional(roomEntry),
        entries: optional(array(roomEntry, { maxLength: 100 })),
      }),
    },
    subscribeRoomEntries: {
      summary: "Starts live updates of a room.",
      params: object({ roomId: collaborationId }),
      result: object({ roomId: collaborationId, subscribed: boolean() }),
    },
    unsubscribeRoomEntries: {
      summary: "Ends live updates of a room.",
      params: object({ roomId: collaborationId }),
      result: object({ roomId: collaborationId, unsubscribed: boolean() }),
    },
    subscribeWhiteboard: {
      summary: "Starts live updates of a whiteboard.",
      params: object({ boardId: collaborationId }),
      result: object({ boardId: collaborationId, subscribed: boolean() }),
    },
    sendWhiteboardUpdate: {
      summary: "Sends a change of the whiteboard's shared document.",
      params: object({ boardId: collaborationId, updateBase64: whiteboardUpdate }),
      result: object({ boardId: collaborationId, sent: boolean() }),
    },
    sendWhiteboardPresence: {
      summary: "Sends where the user's pointer is.",
      params: object({ boardId: collaborationId, x: number(), y: number() }),
      result: object({ boardId: collaborationId, sent: boolean() }),
    },
    unsubscribeWhiteboard: {
      summary: "Ends live updates of a whiteboard.",
      params: object({ boardId: collaborationId }),
      result: object({ boardId: collaborationId, unsubscribed: boolean() }),
    },
  },
};

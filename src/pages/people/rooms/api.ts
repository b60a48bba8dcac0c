/** The requests of the room pages. Those that ask a model bring the user's own keys. */
import type { RoomMode, roomsApi } from "#common/api/people/rooms.ts";
import type { spacesApi } from "#common/api/spaces.ts";
import type { SPACE_ROLES, SPACE_TYPES } from "#common/vocabulary.ts";
import { resolveApiBase } from "../../../lib/api/base.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { loadOwnKeys } from "../../../lib/vault/ownKeys.ts";

/**
 * Gives each route a small typed function, so that the pages need to know neither its path nor how
 * the reply is wrapped. Where one field of a reply is wanted, the function returns that field; the
 * others hand back what call returns. Requests that ask a model go through withKeys, which adds
 * the keys to the body. Nothing is caught here: a failure reaches the caller, who has to deal with
 * it.
 */
const call = clientFor<typeof spacesApi & typeof roomsApi>();

export type SpaceType = (typeof SPACE_TYPES)[number];
export type SpaceRole = (typeof SPACE_ROLES)[number];
/**
 * Places on the canvas by entry id. It is a list, so that several moved entries fit into one
 * request.
 */
export type CanvasPositions = { entryId: string; x: number; y: number }[];

/**
 * Builds the whole second argument of a call. The keys are asked for with each request and before
 * it starts, so if that fails, nothing is sent. As endpoints stands last, it would win over a
 * field of that name in body.
 */
const withKeys = async <Body extends object>(roomId: string, body: Body) => ({
  params: { roomId },
  body: { ...body, endpoints: await loadOwnKeys() },
});

export const listSpaces = async () => (await call("GET /v1/rooms/spaces")).spaces;
export const createSpace = async (name: string, type: SpaceType) =>
  (await call("POST /v1/rooms/spaces", { body: { name, type } })).space;
export const listSpaceMembers = async (id: string) =>
  (await call("GET /v1/rooms/spaces/:id/members", { params: { id } })).members;
export const inviteToSpace = (id: string, email: string, role: SpaceRole) =>
  call("POST /v1/rooms/spaces/:id/invites", { params: { id }, body: { email, role } });
export const listSpaceInvites = async (id: string) =>
  (await call("GET /v1/rooms/spaces/:id/invites", { params: { id } })).invites;
export const revokeSpaceInvite = (id: string, inviteId: string) =>
  call("DELETE /v1/rooms/spaces/:id/invites/:inviteId", { params: { id, inviteId } });
export const changeRole = (id: string, userId: string, role: SpaceRole) =>
  call("PATCH /v1/rooms/spaces/:id/members/:userId/role", { params: { id, userId }, body: { role } });
export const removeSpaceMember = (id: string, userId: string) =>
  call("DELETE /v1/rooms/spaces/:id/members/:userId", { params: { id, userId } });

export const listRooms = async (spaceId: string) =>
  (await call("GET /v1/rooms/spaces/:spaceId/rooms", { params: { spaceId } })).rooms;
export const createRoom = async (spaceId: string, name: string, mode: RoomMode) =>
  (await call("POST /v1/rooms/spaces/:spaceId/rooms", { params: { spaceId }, body: { name, mode } })).room;
export const setRoomMode = (roomId: string, mode: RoomMode) =>
  call("PATCH /v1/rooms/room/:roomId", { params: { roomId }, body: { mode } });

/** All entries, or those that follow the one named. */
export const listEntries = async (roomId: string, after?: string) =>
  (await call("GET /v1/rooms/room/:roomId/entries", { params: { roomId }, query: after ? { after } : {} }))
    .entries;
/**
 * The kind is fixed here. The returned entry carries the id by which the room later recognizes it
 * in the loaded list.
 */
export const postEntry = async (roomId: string, content: string) =>
  (
    await call("POST /v1/rooms/room/:roomId/entries", {
      params: { roomId },
      body: { content, kind: "message" },
    })
  ).entry;
export const deleteEntry = (roomId: string, entryId: string) =>
  call("DELETE /v1/rooms/room/:roomId/entries/:entryId", { params: { roomId, entryId } });
export const savePositions = (roomId: string, positions: CanvasPositions) =>
  call("PATCH /v1/rooms/room/:roomId/canvas-positions", { params: { roomId }, body: { positions } });
/**
 * Only builds the URL and sends nothing: useEventStream takes it from there. The base has to be
 * put in front of what call.path gives.
 */
export const activityUrl = (roomId: string) =>
  resolveApiBase() + call.path("GET /v1/rooms/room/:roomId/stream", { params: { roomId } });
/**
 * Returned whole, as the panel needs both the text and the time of its update.
 */
export const loadSummary = (roomId: string) =>
  call("GET /v1/rooms/room/:roomId/ambient", { params: { roomId } });

/**
 * Sends the question alone, without entries from the page. The answer comes back as an entry, so
 * the composer can treat it like a posted message.
 */
export const askRoom = async (roomId: string, message: string) =>
  (await call("POST /v1/rooms/room/:roomId/ask", await withKeys(roomId, { message }))).entry;
/** What was said in a private aside, which the service doesn't keep. */
export interface AsideMessage {
  /**
   * The panel adds a question as user and its answer as assistant, in pairs.
   */
  readonly role: "user" | "assistant";
  readonly content: string;
}

/**
 * The caller picks the entries that serve as context and brings the earlier exchanges along. Only
 * the text of the answer is returned, so the panel gives it an id of its own.
 */
export const askAside = async (
  roomId: string,
  question: string,
  contextEntries: { kind: string; content: string }[],
  earlier: AsideMessage[],
) =>
  (
    await call(
      "POST /v1/rooms/room/:roomId/aside",
      await withKeys(roomId, { question, contextEntries, earlier }),
    )
  ).entry.content;
/**
 * Returns just the text, without a time. The empty object makes a body that holds nothing but the
 * keys.
 */
export const refreshSummary = async (roomId: string) =>
  (await call("POST /v1/rooms/room/:roomId/ambient/refresh", await withKeys(roomId, {}))).synthesis;
export const synthesizeBoard = async (roomId: string) =>
  (await call("POST /v1/rooms/room/:roomId/cluster-synthesize", await withKeys(roomId, {}))).entry;
/**
 * Returns a list, where synthesizeBoard returns a single entry.
 */
export const extractDecisions = async (roomId: string) =>
  (await call("POST /v1/rooms/room/:roomId/extract-decisions", await withKeys(roomId, {}))).entries;

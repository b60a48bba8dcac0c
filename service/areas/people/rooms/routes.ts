/** Rooms as the web app reaches them. They are those of the desktop window. */
import type { Context } from "hono";
import type { TurnBody } from "#common/api/chat.ts";
import { type Room, type RoomEntry, roomsApi } from "#common/api/people/rooms.ts";
import { oneOf } from "#common/normalise.ts";
import { ROOM_MODES } from "#common/vocabulary.ts";
import { isoDate } from "#node/commands.ts";
import type { Right } from "#node/people/members.ts";
import type { Entry, Note, RoomRow } from "#node/people/rooms.ts";
import { defineRoutes } from "../../../routes.ts";
import type { Account } from "../../../services/accounts.ts";
import { readKeys, readPrivacyMode } from "../../../services/assistant/callers.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createEvents } from "../../../services/events.ts";
import { createLongWork } from "../../../services/longWork.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createRoomAssistant } from "./roomAssistant.ts";

/**
 * Each handler turns one HTTP request into calls on the shared rooms service and shapes the reply
 * for the web. Most handlers first pass `admit`, which checks a read or write right and yields the
 * room row they go on with. Routes that ask a model go through `assist`, then check the right
 * again when they store the result, because time has passed in between. Activity in a room and
 * changes in its space are published on one topic per room, which the stream route passes on to
 * open pages.
 */
interface RoomRequest {
  readonly account: Account;
  readonly params: { readonly roomId: string };
}
/**
 * What a model call needs besides the room: the endpoints from which the keys are read, the signal
 * that is handed on to the model, and the Hono context for the privacy mode.
 */
type ModelRequest = RoomRequest & { body: Pick<TurnBody, "endpoints">; signal: AbortSignal; c: Context };

/**
 * Publisher and stream both build the topic here. If they spelled it differently, streams would
 * stay silent without any error.
 */
const activityTopic = (roomId: string) => `room ${roomId}`;
/**
 * Picks the fields one by one, so that a column added to the row doesn't reach the web unnoticed.
 * The stored mode is matched against ROOM_MODES, with "chat" as the fallback.
 */
const describeRoom = ({ id, name, mode }: RoomRow): Room => ({
  id,
  name,
  mode: oneOf(mode, ROOM_MODES, "chat"),
});
export default defineRoutes(roomsApi, ({ now, use }) => {
  const { rooms, members } = use(createAccountPeople);
  const [events, sessions, assistIn] = [use(createEvents), use(createSessions), use(createRoomAssistant)];
  const [directory, longWork] = [use(createDirectory), use(createLongWork)];
  const sharedTexts = use(createSharedTexts);

  function describeEntries(entries: readonly Entry[]): RoomEntry[] {
    // Made once for the whole list and then asked for each entry's author.
    const nameOf = directory.nameAuthors();
    return entries.map(({ id, authorId, kind, content, createdAt, canvas }) => ({
      id,
      kind,
      content,
      body: content,
      author: { id: authorId, name: nameOf(authorId) },
      created_at: createdAt,
      metadata: { canvas },
    }));
  }

  // The event says when and what kind, not the text. A page gets the entries themselves from the
  // entries route, where the right to read is checked.
  const announce = (roomId: string, kind: string) =>
    events.publish(activityTopic(roomId), { at: isoDate(now()), kind });
  rooms.onActivity(announce);
  // Topics exist per room, so a change in the space is repeated for each of its rooms. A space
  // without rooms publishes nothing.
  const announceInSpace = (spaceId: string, change: string) => {
    for (const { id } of rooms.listOfSpace(spaceId)) announce(id, change);
  };
  members.onChange(announceInSpace);

  // Handlers use the id of the row returned here, so they can't reach the store without having
  // passed the check.
  const admit = ({ account, params }: RoomRequest, right: Right) =>
    rooms.admit(account.id, params.roomId, right);

  function assist(request: ModelRequest, right: Right) {
    const { account, body, signal, c } = request;
    const asker = {
      accountId: account.id,
      keys: readKeys(body.endpoints),
      privacyMode: readPrivacyMode(c),
      signal,
    };
    // The right is checked before anything is taken from the day's allowance and before a model is
    // asked.
    const room = admit(request, right);
    // Taken without a length, since the answer isn't written yet; `postAnswer` counts the length
    // later. An aside asks with "read", stores nothing in the room and takes nothing.
    if (right === "write") sharedTexts.take(account.id);
    return assistIn(room, asker);
  }

  /** Checks the right, which may have ended while a model was answering. */
  const post = (request: RoomRequest, activity: string, notes: readonly Note[]) =>
    describeEntries(rooms.post(admit(request, "write").id, request.account.id, activity, notes));
  /** What a model has been paid for counts for the day too, and is never refused. */
  function postAnswer(...posted: Parameters<typeof post>): RoomEntry[] {
    // Posting comes first: if the right has ended, this throws and no length is counted.
    const entries = post(...posted);
    // Each entry counts by itself. A question of 40 characters with an answer of 600 is counted as
    // 40 and then 600.
    for (const { content } of entries) sharedTexts.count(posted[0].account.id, content.length);
    return entries;
  }
  // The cast holds only for a list that isn't empty; the callers each post at least one note.
  const replyWithLast = (entries: readonly RoomEntry[]) => ({ entry: entries.at(-1) as RoomEntry });

  return {
    "GET /v1/rooms/spaces/:spaceId/rooms": ({ account, params }) => ({
      rooms: rooms.listOfSpace(members.admit(account.id, params.spaceId, "read").id).map(describeRoom),
    }),
    "POST /v1/rooms/spaces/:spaceId/rooms": ({ account, params, body }) => {
      const space = members.admit(account.id, params.spaceId, "write");
      // Comes before `rooms.add`, so that a refusal here leaves no room behind.
      sharedTexts.takePlace(account.id, space.id);
      const room = describeRoom(rooms.add(space.id, body.name, body.mode));
      // Sent on the topics of the space's rooms, so that pages open in the other rooms learn of
      // the new one.
      announceInSpace(space.id, "new room");
      return { room };
    },
    "PATCH /v1/rooms/room/:roomId": (request) => {
      rooms.setMode(admit(request, "write").id, request.body.mode);
      return {};
    },
    "GET /v1/rooms/room/:roomId/entries": (request) => {
      // With `after`, only the later entries are read, so a page can catch up without loading the
      // whole room again.
      const [{ id }, { after }] = [admit(request, "read"), request.query];
      return {
        entries: describeEntries(after ? rooms.listEntriesAfter(id, after) : rooms.listEntries(id)),
      };
    },
    "POST /v1/rooms/room/:roomId/entries": (request) => {
      // Here the length is known beforehand, so it is taken before posting, and a refusal leaves
      // nothing stored.
      sharedTexts.take(request.account.id, request.body.content.length);
      return replyWithLast(post(request, "new message", [request.body]));
    },
    "DELETE /v1/rooms/room/:roomId/entries/:entryId": ({ account, params }) => {
      rooms.removeEntry(account.id, params.roomId, params.entryId);
      return {};
    },
    "PATCH /v1/rooms/room/:roomId/canvas-positions": async (request) => {
      const { id } = admit(request, "write");
      await longWork.run(request.account.id, () => rooms.moveEntries(id, request.body.positions));
      return {};
    },
    "GET /v1/rooms/room/:roomId/stream": (request) => {
      const [{ id, spaceId }, { account, session }] = [admit(request, "read"), request];
      // `isAllowed` is a function, so that it can be asked again while the stream is open. It
      // turns false once the session is closed or the account has left the room's space.
      return events.streamTopic(activityTopic(id), {
        isAllowed: () => sessions.isOpen(session.id) && members.find(account.id, spaceId) !== undefined,
      });
    },

    "POST /v1/rooms/room/:roomId/ask": async (request) => {
      const question = { kind: "message", content: request.body.message };
      // The question isn't posted until the answer has arrived, so a failed model call leaves no
      // unanswered question in the room.
      const answer = { kind: "synthesis", content: await assist(request, "write").answer(question.content) };
      // The order matters: `replyWithLast` returns the last entry, which has to be the answer.
      return replyWithLast(postAnswer(request, "AI answered", [question, answer]));
    },
    "POST /v1/rooms/room/:roomId/aside": async (request) => ({
      entry: {
        content: await assist(request, "read").answer(request.body.question, request.body.earlier),
      },
    }),
    "GET /v1/rooms/room/:roomId/ambient": (request) => {
      // Reads the stored summary alone; no model is asked until somebody calls the refresh route.
      const { summary, summarisedAt } = admit(request, "read");
      return { synthesis: summary, updatedAt: summarisedAt };
    },
    "POST /v1/rooms/room/:roomId/ambient/refresh": async (request) => {
      const synthesis = await assist(request, "write").summarise();
      // Admits anew, because the right may have ended while the model was writing. The summary is
      // kept with the room and not posted as an entry, so its length isn't counted.
      rooms.setSummary(admit(request, "write").id, synthesis);
      return { synthesis };
    },
    "POST /v1/rooms/room/:roomId/cluster-synthesize": async (request) => {
      const content = await assist(request, "write").cluster();
      return replyWithLast(postAnswer(request, "board synthesized", [{ kind: "synthesis", content }]));
    },
    "POST /v1/rooms/room/:roomId/extract-decisions": async (request) => {
      const found = await assist(request, "write").extractOutcomes();
      // When nothing is found, `postAnswer` is skipped: no entry, no activity, and an empty list
      // as the reply.
      return { entries: found.length > 0 ? postAnswer(request, "decisions extracted", found) : [] };
    },
  };
});

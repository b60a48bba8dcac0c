/** The rooms of a space: their entries, their activity, and what a model makes of them. */
import { z } from "zod";
import { ROOM_ENTRY_KINDS, ROOM_MODES } from "../../vocabulary.ts";
import { earlierMessages, vendorKeys } from "../chat.ts";
import { type Contract, emptyReply, rawReply, reply } from "../contract.ts";
import { requiredText } from "../schemas.ts";

export type RoomMode = (typeof ROOM_MODES)[number];

export interface Room {
  readonly id: string;
  readonly name: string;
  readonly mode: RoomMode;
}

export interface RoomEntry {
  readonly id: string;
  readonly kind: string;
  /** The same text twice: the stream reads one, the canvas the other. */
  readonly content: string;
  readonly body: string;
  /** Who wrote it, or asked the model for it. */
  readonly author: { readonly id: string; readonly name: string };
  readonly created_at: string;
  readonly metadata: { readonly canvas: { readonly x: number; readonly y: number } };
}

export interface RoomActivityEvent {
  readonly at: string;
  readonly kind: string;
}

const entryText = requiredText(20_000);
const coordinate = z.number().min(-1_000_000).max(1_000_000);
/** A request that asks a model may bring the caller's own keys. */
const modelRequest = z.object({ endpoints: vendorKeys.optional() });
const entryReply = reply<{ entry: RoomEntry }>();

export const roomsApi = {
  "GET /v1/rooms/spaces/:spaceId/rooms": { access: "account", reply: reply<{ rooms: Room[] }>() },
  "POST /v1/rooms/spaces/:spaceId/rooms": {
    access: "account",
    body: z.object({ name: requiredText(200), mode: z.enum(ROOM_MODES).default("chat") }),
    reply: reply<{ room: Room }>(),
  },
  "PATCH /v1/rooms/room/:roomId": {
    access: "account",
    body: z.object({ mode: z.enum(ROOM_MODES) }),
    reply: emptyReply,
  },
  /** All of them, or those that follow one of them, the oldest first. */
  "GET /v1/rooms/room/:roomId/entries": {
    access: "account",
    query: z.object({ after: z.string().max(64).optional() }),
    reply: reply<{ entries: RoomEntry[] }>(),
  },
  "POST /v1/rooms/room/:roomId/entries": {
    access: "account",
    body: z.object({ content: entryText, kind: z.enum(ROOM_ENTRY_KINDS).default("message") }),
    reply: entryReply,
  },
  /** One's own, or anybody's for who manages the space. */
  "DELETE /v1/rooms/room/:roomId/entries/:entryId": { access: "account", reply: emptyReply },
  "PATCH /v1/rooms/room/:roomId/canvas-positions": {
    access: "account",
    maxBodyBytes: 4 * 1_024 * 1_024,
    body: z.object({
      positions: z.array(z.object({ entryId: z.string().max(64), x: coordinate, y: coordinate })).max(20_000),
    }),
    reply: emptyReply,
  },
  /** Server-sent `RoomActivityEvent`s. */
  "GET /v1/rooms/room/:roomId/stream": { access: "account", reply: rawReply },

  /** Stores the question and the answer, and replies with the answer. */
  "POST /v1/rooms/room/:roomId/ask": {
    access: "account",
    body: modelRequest.extend({ message: entryText }),
    reply: entryReply,
  },
  /** Stores nothing. */
  "POST /v1/rooms/room/:roomId/aside": {
    access: "account",
    maxBodyBytes: 8 * 1_024 * 1_024,
    body: modelRequest.extend({
      question: entryText,
      /** What the page shows last. The answer draws on all of the room. */
      contextEntries: z
        .array(z.object({ kind: z.string().max(50), content: z.string().max(100_000) }))
        .max(15),
      /** What was asked and answered just before. Only the page has it. */
      earlier: earlierMessages,
    }),
    reply: reply<{ entry: { content: string } }>(),
  },
  "GET /v1/rooms/room/:roomId/ambient": {
    access: "account",
    reply: reply<{ synthesis: string | null; updatedAt: string | null }>(),
  },
  "POST /v1/rooms/room/:roomId/ambient/refresh": {
    access: "account",
    body: modelRequest,
    reply: reply<{ synthesis: string }>(),
  },
  "POST /v1/rooms/room/:roomId/cluster-synthesize": {
    access: "account",
    body: modelRequest,
    reply: entryReply,
  },
  "POST /v1/rooms/room/:roomId/extract-decisions": {
    access: "account",
    body: modelRequest,
    reply: reply<{ entries: RoomEntry[] }>(),
  },
} satisfies Contract;

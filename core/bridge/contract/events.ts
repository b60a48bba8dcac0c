/** What the core process tells the window without being asked. */
import { array, boolean, literal, number, object, optional, type SchemaNode, text } from "../schema.ts";
import {
  BROWSER_STATE,
  captureStatus,
  collaborationId,
  roomEntry,
  runnerFields,
  syncStatus,
  traceFields,
  transferDirection,
  transferRoute,
  whiteboardUpdate,
} from "./shapes.ts";

/** Where the window hears an event: this prefix and the event's channel. No method's channel has it. */
export const EVENT_CHANNEL_PREFIX = "bridge-event:";

/**
 * Each key is an area, a dot and a name, and serves as the event's channel. The object has no type
 * annotation on purpose of its keys: they stay literal, so keyof lists the exact channels, where a
 * general record type would widen them to string. Some payloads carry the new state itself, as
 * "sync.statusChanged" does; an empty object says only that something changed, and the listener
 * has to read it again. The turnId of "chat.answerWritten" is the one given to the chat's send
 * method.
 */
export const EVENTS = {
  "sync.statusChanged": {
    summary: "The sync status is no longer what it was.",
    payload: syncStatus,
  },
  "sync.pairingRequested": {
    summary: "A new device asks to join. Its code shows on that device only.",
    payload: object({ label: text(1, 80), requestedAt: text(1, 64) }),
  },
  "sync.pairingCompleted": {
    summary: "This device has joined and received its vaults.",
    payload: object({ vaultCount: number() }),
  },
  "privacy.changed": {
    summary: "The privacy settings in force have changed, here or in the account.",
    payload: object({}),
  },
  "chat.answerWritten": {
    summary: "An answer that is being written goes on.",
    payload: object({ turnId: text(1, 64), text: text(1, 100_000) }),
  },
  "capture.modeChanged": {
    summary: "The capture status has changed.",
    payload: captureStatus,
  },
  "work.runnerChanged": {
    summary: "The work runner reports what it does.",
    payload: object(runnerFields),
  },
  "browser.changed": { summary: "The agent browser shows or does something new.", payload: BROWSER_STATE },
  "files.transferProgress": {
    summary: "A file transfer has moved on.",
    payload: object({
      shareId: text(1),
      /** Tells the files of one share apart. */
      transferId: optional(text(1, 128)),
      name: optional(text(1, 240)),
      peerLabel: optional(text(1, 120)),
      bytesTransferred: number(),
      bytesTotal: number(),
      direction: transferDirection,
      route: optional(transferRoute),
    }),
  },
  "history.changed": {
    summary:
      "Another device or the web app has changed the conversations on this computer, or the account has got some.",
    payload: object({}),
  },
  "system.statusChanged": {
    summary: "The daemon's status, the account's session or the shared settings may have changed.",
    payload: object({}),
  },
  "system.traceEntryAdded": {
    summary: "A request has left this computer.",
    payload: object(traceFields),
  },
  "retrieval.indexProgress": {
    summary: "The conversation indexer has moved on.",
    payload: object({
      phase: literal("running", "idle", "error"),
      processed: number(),
      total: number(),
      changed: number(),
    }),
  },
  "collaboration.roomEntriesUpdated": {
    summary: "The entries of a room that the window follows.",
    payload: object({
      roomId: collaborationId,
      entries: array(roomEntry, { maxLength: 100 }),
    }),
  },
  "collaboration.roomEntriesError": {
    summary: "A room can no longer be followed.",
    payload: object({ roomId: collaborationId, message: text(1, 300) }),
  },
  "collaboration.whiteboardUpdated": {
    summary: "A change of a shared document that the window follows.",
    payload: object({ boardId: collaborationId, updateBase64: whiteboardUpdate }),
  },
  "collaboration.whiteboardPresenceUpdated": {
    summary: "A participant has moved the pointer, or left.",
    payload: object({
      boardId: collaborationId,
      userId: collaborationId,
      x: number(),
      y: number(),
      left: boolean(),
    }),
  },
  "collaboration.whiteboardError": {
    summary: "A whiteboard can no longer be followed.",
    payload: object({ boardId: collaborationId, message: text(1, 300) }),
  },
  "agents.deviceEvent": {
    summary:
      "A device run has begun, wants the browser, has ended or needs an approval: reason to read again.",
    payload: object({
      name: literal("run.started", "run.browses", "run.finished", "agent.approval.required"),
      runId: text(1, 64),
      agentId: optional(text(0, 200)),
      ceiling: optional(text(0, 32)),
      status: optional(text(0, 64)),
      error: optional(text(0, 64)),
      actionName: optional(text(0, 128)),
      expiresAt: optional(text(0, 64)),
    }),
  },
};

/**
 * The common form in which listEvents reads the entries. An entry of EVENTS that lacks a summary
 * or a payload fails the type check there, not where it is written.
 */
export interface BridgeEventDef {
  readonly summary: string;
  /**
   * A schema that describes the data, not the data itself. Events without data still have one,
   * object({}).
   */
  readonly payload: SchemaNode;
}

/**
 * Turns the keyed object into a list in the order in which the events are written. Each call
 * builds a new array with new entries, but the payload schemas in them are the same objects as in
 * EVENTS.
 */
export function listEvents(): (BridgeEventDef & { readonly channel: keyof typeof EVENTS })[] {
  // Object.entries types its keys as plain strings, so the cast below restores the exact channel
  // names. It holds because the keys come straight from EVENTS.
  return Object.entries<BridgeEventDef>(EVENTS).map(([channel, definition]) => ({
    channel: channel as keyof typeof EVENTS,
    ...definition,
  }));
}

/** The page subscribes to "sync.statusChanged" with `onStatusChanged`. */
export function subscribeMethodName(channel: string): string {
  // Cuts after the first dot: in "sync.statusChanged" it is at index 4, so the name starts at 5.
  // Without a dot, indexOf gives -1, the cut starts at 0 and the whole channel is the name.
  const name = channel.slice(channel.indexOf(".") + 1);
  // Only the first letter changes, so "statusChanged" becomes "onStatusChanged". The area is gone
  // from the result: "privacy.changed", "browser.changed" and "history.changed" all give
  // "onChanged", so the names have to be kept apart by area.
  return `on${name.charAt(0).toUpperCase()}${name.slice(1)}`;
}

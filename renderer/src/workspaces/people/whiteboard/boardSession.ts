/**
 * One open whiteboard: its shared document, kept in step with the other participants through the core process. A
 * broken link is taken up again, and what was written meanwhile is sent then; it also outlives the session.
 */
import * as Y from "yjs";
import { createBase64Reader, toBase64 } from "#ui/helpers/base64.ts";
import { errorText } from "#ui/index.ts";
import { collaborationBridge } from "../../../lib/bridge/index.ts";
import {
  createBlockReader,
  type DesktopWhiteboardBlock,
  normalizeWhiteboardBlock,
  parseBlock,
} from "./blocks.ts";
import { createOwnEdits, type Typed, type Typing } from "./ownEdits.ts";
import { createUnsent, type Unsent } from "./unsent.ts";

/** While it is `sending`, the line stands, but what was written here takes long to arrive. */
export type WhiteboardConnectionState = "connecting" | "reconnecting" | "live" | "sending" | "offline";
export type Presence = ReadonlyMap<string, { x: number; y: number }>;

export interface BoardView {
  connection: WhiteboardConnectionState;
  presence: Presence;
  /** Empty when there is nothing to say. */
  error: string;
}

export const WHITEBOARD_MAX_RETRIES = 5;
const FIRST_DELAY_MS = 500;
const LONGEST_DELAY_MS = 8000;
/** What has no answer by then is no longer called live. */
const PATIENCE_MS = 1500;

type Bridge = Pick<
  typeof collaborationBridge,
  | "subscribeWhiteboard"
  | "unsubscribeWhiteboard"
  | "sendWhiteboardUpdate"
  | "onWhiteboardUpdated"
  | "onWhiteboardPresenceUpdated"
  | "onWhiteboardError"
>;

export interface BoardSessionOptions {
  boardId: string;
  /** Also called without any change of the view, when there are new blocks to draw. */
  onChange(changes: Partial<BoardView>): void;
  /** Hears the words of the blocks whose changes wait to be sent, and nothing (`""`) once they have arrived. */
  onUnsaved?(words: string): void;
  bridge?: Bridge;
  /** What earlier sessions could not send, by board. */
  leftOver?: Map<string, LeftOver>;
}

export interface LeftOver {
  readonly unsent: Unsent;
  readonly typed: Typed;
}

export type BoardSession = ReturnType<typeof openBoard>;

const LEFT_OVER = new Map<string, LeftOver>();

export function openBoard({
  boardId,
  onChange,
  onUnsaved = () => {},
  bridge = collaborationBridge,
  leftOver = LEFT_OVER,
}: BoardSessionOptions) {
  const document = new Y.Doc();
  const map = document.getMap<string>("blocks");
  const readBlocks = createBlockReader(map);
  const fromBase64 = createBase64Reader();
  const { unsent: earlierUnsent, typed } = leftOver.get(boardId) ?? {};
  const ownEdits = createOwnEdits(document, map, typed);
  const earlier = earlierUnsent?.all() ?? [];
  leftOver.delete(boardId);
  const unsent = createUnsent(document, earlier);
  /** The blocks that were written here and have not arrived yet. */
  const unsaved = new Set<string>();
  /** The blocks that were written without a connection. Whoever has changed them meanwhile may have left since. */
  const writtenAlone = new Set(typed?.histories.keys());

  let active = true;
  let connection: WhiteboardConnectionState = "connecting";
  let attempts = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let sending: Promise<boolean> | undefined;
  let presence: Presence = new Map();
  /** Whether somebody was told of unsaved words. */
  let waits = earlier.length > 0;

  const tellUnsaved = () => {
    const words = readBlocks().flatMap(({ id, title, content }) =>
      unsaved.has(id) ? [title, content].filter(Boolean).join("\n") : [],
    );
    if (words.length > 0) waits = true;
    if (waits) onUnsaved(words.join("\n\n"));
  };

  const setConnection = (state: WhiteboardConnectionState, error?: string) => {
    connection = state;
    onChange({ connection, ...(error !== undefined && { error }) });
  };

  async function connect(): Promise<void> {
    retry = undefined;
    setConnection(attempts > 0 ? "reconnecting" : "connecting");
    try {
      await bridge.subscribeWhiteboard(boardId);
    } catch (failure) {
      retryLater(errorText(failure));
      return;
    }
    if (!active) return;
    setConnection("live", "");
    if (await send()) attempts = 0;
  }

  function retryLater(message: string): void {
    if (!active || retry !== undefined) return;
    if (attempts >= WHITEBOARD_MAX_RETRIES) {
      setConnection("offline");
      return;
    }
    const delay = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** attempts);
    attempts += 1;
    setConnection("reconnecting", message || undefined);
    retry = setTimeout(() => void connect(), delay);
  }

  async function sendUpdate(update: Uint8Array): Promise<void> {
    const watch = setInterval(() => connection === "live" && setConnection("sending"), PATIENCE_MS);
    try {
      await bridge.sendWhiteboardUpdate(boardId, toBase64(update));
    } finally {
      clearInterval(watch);
    }
    unsent.sent(update);
  }

  async function sendAll(): Promise<boolean> {
    try {
      for (let update = unsent.next(); update; update = unsent.next()) await sendUpdate(update);
      if (connection === "sending") setConnection("live");
      unsaved.clear();
      if (waits) onUnsaved("");
      waits = false;
      return true;
    } catch (failure) {
      for (const id of unsaved) writtenAlone.add(id);
      retryLater(errorText(failure));
      return false;
    }
  }

  /** What is written meanwhile goes out together after it. Answers whether all has arrived. */
  function send(): Promise<boolean> {
    sending ??= sendAll().finally(() => {
      sending = undefined;
    });
    return sending;
  }

  /** The document is listened to only here: a listener makes it write down others' changes once more. */
  function change(edit: () => void): void {
    document.on("update", unsent.add);
    document.transact(edit, "local");
    document.off("update", unsent.add);
    // The application can end at any moment, also while the line stands.
    tellUnsaved();
    void send().then((arrived) => {
      // The link works again although nobody was trying any more.
      if (arrived && active && connection === "offline") void connect();
    });
  }

  /** What others have changed since it was last looked through. */
  const changedByOthers = new Set<string>();
  const overtaken: (() => void)[] = [];
  /** Those that went while the board is open, by whomever. */
  let deleted: readonly DesktopWhiteboardBlock[] = [];
  map.observe(({ keysChanged, keys, transaction }) => {
    const gone = [...keys.values()].flatMap(
      ({ action, oldValue }) => (action === "delete" && parseBlock(oldValue)) || [],
    );
    deleted = [...deleted, ...gone].filter(({ id }) => !map.has(id));
    for (const key of keysChanged as Set<string>) {
      if (transaction.local) {
        unsaved.add(key);
        continue;
      }
      changedByOthers.add(key);
      const putOver = writtenAlone.has(key) && ownEdits.findOvertaken(key, transaction);
      if (!putOver) continue;
      overtaken.push(putOver);
      // From here on the others' own windows look after their words.
      writtenAlone.delete(key);
    }
    onChange({});
  });
  for (const update of earlier) Y.applyUpdate(document, update, "remote");
  for (const { id } of readBlocks()) unsaved.add(id);

  const stopListening = [
    bridge.onWhiteboardUpdated((event) => {
      if (event.boardId !== boardId) return;
      try {
        Y.applyUpdate(document, fromBase64(event.updateBase64), "remote");
      } catch {
        onChange({ error: "A remote whiteboard update could not be applied." });
        return;
      }
      const lost = [...ownEdits.listLost(changedByOthers), ...overtaken.splice(0)];
      changedByOthers.clear();
      if (lost.length > 0)
        change(() => {
          for (const putBack of lost) putBack();
        });
      if (connection !== "live" && connection !== "sending") setConnection("live");
    }),
    bridge.onWhiteboardError((event) => {
      if (event.boardId === boardId) retryLater(event.message || "Whiteboard connection is unavailable.");
    }),
    bridge.onWhiteboardPresenceUpdated(({ boardId: board, userId, x, y, left }) => {
      if (board !== boardId) return;
      const next = new Map(presence);
      if (left) next.delete(userId);
      else next.set(userId, { x, y });
      presence = next;
      onChange({ presence });
    }),
  ];
  void connect();

  /** Answers where the caret stands after it. */
  function write(block: DesktopWhiteboardBlock, typing?: Typing): number | undefined {
    const sound = normalizeWhiteboardBlock(block);
    let caret = typing?.caret;
    if (!sound) return caret;
    change(() => {
      caret = ownEdits.type(sound.id, sound, typing);
    });
    return caret;
  }

  return {
    /** The blocks as they are drawn; the same list as long as nothing has changed. */
    blocks: readBlocks,
    write,
    /** For when the service is known to answer again: a board that has given up tries anew. */
    resume(): void {
      if (connection !== "offline") return;
      attempts = 0;
      void connect();
    },
    remove: (id: string): void => change(() => map.delete(id)),
    countDeleted: () => deleted.length,
    restoreDeleted: (): void => {
      for (const block of deleted) write(block);
    },
    forgetDeleted: (): void => {
      deleted = [];
      onChange({});
    },
    close(): void {
      active = false;
      clearTimeout(retry);
      for (const stop of stopListening) stop();
      if (unsent.next()) leftOver.set(boardId, { unsent, typed: ownEdits.typed });
      bridge.unsubscribeWhiteboard(boardId).catch(() => {});
      document.destroy();
    },
  };
}

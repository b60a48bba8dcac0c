/** The live state of one board: its blocks, the other people's cursors and the connection. */
import { createStore } from "zustand/vanilla";
import { isEqual } from "#common/people/edits.ts";
import {
  applyChange,
  BLOCK_TOO_LARGE,
  type BlockChange,
  type Cursor,
  MAX_BLOCK_LENGTH,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
  WRITTEN_FIELDS,
} from "#common/people/whiteboards.ts";
import { keepDraft, readDraft } from "../../../../lib/drafts/draftStore.ts";
import { findOpenTabs, tabId } from "../../../../lib/drafts/tabs.ts";
import { randomId } from "../../../../lib/randomId.ts";
import { signedOutByHand } from "../../../../lib/stores/auth.ts";
import { socketUrl } from "../api.ts";
import { createBlockSync } from "./blockSync.ts";
import { type ConnectionState, createWhiteboardSocket } from "./socket.ts";
import { keepCopy, keepUnsentChanges, takeCopies, takeUnsentChanges } from "./unsentChanges.ts";

const CURSOR_INTERVAL_MS = 34;
/** A change that has no answer after one to two of these was sent into a dead line. */
const PATIENCE_MS = 20_000;
const NOT_DELETED =
  "A block that you deleted without a connection is still here, because others have written in it since.";

/** Names the draft that keeps what the service has refused. */
export const refusedDraft = (boardId: string) => `board-refused:${boardId}`;

const NONE: readonly WhiteboardBlock[] = [];

/** The letters of a block's other texts stay known. */
const withFields = (block: WhiteboardBlock, fields: Record<string, unknown>): WhiteboardBlock => ({
  ...block,
  ...fields,
  ...(fields.letters !== undefined && { letters: { ...block.letters, ...fields.letters } }),
});

interface LiveState {
  blocks: readonly WhiteboardBlock[];
  /** Those that this page has shown and that are gone, with the words that the user was still typing in them. */
  deleted: readonly WhiteboardBlock[];
  connection: ConnectionState;
  /** Each cursor as it arrived, in that order. Moves change no state: they go to `onCursorMove`. */
  cursors: readonly Cursor[];
  /** Why the last change was not kept. */
  refusal: string;
  /** Why the service could not save the board yet. */
  saveProblem: string;
  isRemoved: boolean;
}

/** Lets the open page of a board take what an earlier one has left behind. */
const openPages = new Map<string, () => void>();

export type LiveBoard = ReturnType<typeof createLiveBoard>;

export function createLiveBoard(boardId: string) {
  const store = createStore<LiveState>(() => ({
    blocks: [],
    deleted: [],
    connection: "closed",
    cursors: [],
    refusal: "",
    saveProblem: "",
    isRemoved: false,
  }));
  let socket: ReturnType<typeof createWhiteboardSocket> | undefined;
  const sync = createBlockSync((change) =>
    socket?.send(change.type === "object_update" ? { ...change, clock: Date.now() } : change),
  );
  const cursors = new Map<string, Cursor>();
  const moveListeners = new Set<(cursor: Cursor) => void>();
  let lastCursorAt = 0;
  /** What an earlier page had sent when it was left, until the board shows whether it has arrived. */
  let doubtful: BlockChange[] = [];
  let hasLeft = false;
  let hasCopy = false;

  /** On a line that stands, and while the page is seen, a change arrives at once. */
  function copyUnsent(): void {
    const hasLine = sync.isLive() && navigator.onLine;
    const isAtRisk = !hasLeft && !signedOutByHand() && (document.hidden || !hasLine);
    const kept = isAtRisk
      ? [
          ...doubtful.map((change) => ({ change, sentAt: 0 })),
          ...sync.listUnconfirmed().map((change) => ({ change, ...(hasLine && { sentAt: Date.now() }) })),
        ]
      : [];
    if (kept.length > 0 || hasCopy) keepCopy(boardId, kept);
    hasCopy = kept.length > 0;
  }

  function showBlocks(): void {
    const blocks = sync.listBlocks();
    const ids = new Set(blocks.map(({ id }) => id));
    store.setState((before) => {
      const deleted = [...before.deleted, ...before.blocks].filter(({ id }) => !ids.has(id));
      return { blocks, deleted: deleted.length > 0 ? deleted : NONE };
    });
  }
  const showCursors = () => store.setState({ cursors: [...cursors.values()] });

  function receive(frame: WhiteboardSocketMessage): void {
    if (frame.type === "cursor") {
      const isNew = !cursors.has(frame.user_id);
      cursors.set(frame.user_id, frame);
      if (isNew) showCursors();
      for (const listener of moveListeners) listener(frame);
    } else if (frame.type === "presence_leave") {
      if (cursors.delete(frame.user_id)) showCursors();
    } else if (frame.type === "removed") endTakingPart();
    else {
      if (frame.type === "refused") store.setState({ refusal: frame.message });
      else if (frame.type === "unsaved") store.setState({ saveProblem: frame.message });
      else if (frame.type === "saved") store.setState({ saveProblem: "" });
      const refused = sync.receive(frame);
      if (frame.type === "snapshot" && refused) store.setState({ refusal: NOT_DELETED });
      if (refused?.type === "object_update") keepRefused(refused.data, refused.base);
      if (sync.isLive()) keepLost();
      copyUnsent();
      showBlocks();
    }
  }

  /** What has not arrived stays as a draft, to be copied. */
  function endTakingPart(): void {
    socket?.close();
    for (const lost of [...doubtful.splice(0), ...sync.takeUnconfirmed()])
      if (lost.type === "object_update") keepRefused(lost.data, lost.base);
    copyUnsent();
    store.setState({ isRemoved: true });
  }

  /** What was typed, or a model has answered, stays as a draft, to be copied. Of a list these are the changed items. */
  function keepRefused(block: WhiteboardBlock, base: Record<string, unknown> = block): void {
    const words = [...WRITTEN_FIELDS, "result"].flatMap((name) => {
      const [written, before] = [block[name], base[name]];
      if (!(name in base) || !written) return [];
      // Only a block that is added or put back brings its id: nobody else has it.
      const isKnown = (item: unknown) => !("id" in base) && Array.isArray(before) && before.includes(item);
      return [[name, Array.isArray(written) ? written.filter((item) => !isKnown(item)) : written]];
    });
    if (words.length === 0) return;
    const earlier = readDraft(refusedDraft(boardId)) as Record<string, object> | undefined;
    keepDraft(refusedDraft(boardId), {
      ...earlier,
      [block.id]: { ...earlier?.[block.id], ...Object.fromEntries(words) },
    });
  }

  /** A change that has arrived would change nothing more. The words of the others stay as a draft, to be copied. */
  function keepLost(): void {
    const blocks = sync.listBlocks();
    const repeated = doubtful.reduce(applyChange, blocks);
    for (const lost of doubtful) {
      const [now, then] = [blocks, repeated].map((all) => all.find(({ id }) => id === lost.object_id));
      if (lost.type === "object_update" && WRITTEN_FIELDS.some((name) => !isEqual(now?.[name], then?.[name])))
        keepRefused(lost.data, lost.base);
    }
    doubtful = [];
  }

  function change(next: BlockChange): void {
    // An answer that was asked for here can come after the page was left. It has been paid for.
    if (hasLeft) {
      if (!signedOutByHand()) keepUnsentChanges(boardId, [next]);
      openPages.get(boardId)?.();
      return;
    }
    sync.change(next);
    copyUnsent();
    showBlocks();
  }

  function save(block: WhiteboardBlock, base?: Record<string, unknown>): void {
    // The field in which the user was writing goes away, and hands over its last words.
    if (store.getState().isRemoved) keepRefused(block, base);
    else if (JSON.stringify(block).length > MAX_BLOCK_LENGTH) {
      store.setState({ refusal: BLOCK_TOO_LARGE });
      keepRefused(block, base);
    } else
      change({
        type: "object_update",
        object_id: block.id,
        data: block,
        edit_id: randomId(),
        ...(base && { base }),
      });
  }

  return {
    store,
    hasUnconfirmed: sync.hasUnconfirmed,
    /** For whoever was removed while the line was cut, and so was not told by it. */
    endTakingPart,

    /** Returns the function that closes the channel. */
    connect(): () => void {
      const opened = createWhiteboardSocket({
        url: socketUrl(boardId),
        onMessage: receive,
        onOpen: () => opened.send({ type: "get_snapshot" }),
        onStateChange(connection) {
          if (socket !== opened) return;
          store.setState({ connection });
          if (connection !== "closed") return;
          // Who leaves while the line is cut sends no word here, and would stay for ever.
          cursors.clear();
          showCursors();
          sync.disconnect();
          copyUnsent();
        },
      });
      socket = opened;

      const takeBack = (kept: ReturnType<typeof takeUnsentChanges>) => {
        doubtful.push(...kept.doubtful);
        sync.restore(kept.unsent);
        copyUnsent();
        showBlocks();
      };
      const restore = () => takeBack(takeUnsentChanges(boardId));
      const putAway = () => {
        // A socket can take minutes to notice that the network is gone.
        if (!navigator.onLine) sync.disconnect();
        const sent = sync.isLive() ? { sentAt: Date.now() } : {};
        if (store.getState().isRemoved) return;
        // The board has not been seen since.
        keepUnsentChanges(boardId, doubtful, { sentAt: 0 });
        doubtful = [];
        keepUnsentChanges(boardId, sync.takeUnconfirmed(), sent);
        copyUnsent();
      };
      const leavePage = () => {
        // Leaving counts as the end of an edit: what is being typed is stored now.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
        putAway();
      };
      hasLeft = false;
      takeBack(takeCopies(boardId, (tab) => tab === tabId()));
      restore();
      void findOpenTabs().then((isOpen) => {
        // On a live line, a deletion would no longer spare what others have written since.
        if (!hasLeft && !sync.isLive())
          takeBack(takeCopies(boardId, (tab) => tab !== tabId() && !isOpen(tab)));
      });
      openPages.set(boardId, restore);
      let awaited: BlockChange | undefined;
      const watch = window.setInterval(() => {
        const next = sync.findAwaited();
        if (next && next === awaited) opened.restart();
        awaited = next;
      }, PATIENCE_MS);
      window.addEventListener("pageshow", restore);
      window.addEventListener("pagehide", leavePage);
      document.addEventListener("visibilitychange", copyUnsent);
      return () => {
        window.clearInterval(watch);
        window.removeEventListener("pageshow", restore);
        window.removeEventListener("pagehide", leavePage);
        document.removeEventListener("visibilitychange", copyUnsent);
        if (openPages.get(boardId) === restore) openPages.delete(boardId);
        hasLeft = true;
        // Signing out has just cleared this browser of the account.
        if (!signedOutByHand()) putAway();
        opened.close();
      };
    },

    preload(blocks: readonly WhiteboardBlock[]): void {
      sync.preload(blocks);
      showBlocks();
    },
    add: save,
    /**
     * Changes the block as it is now. `seen` has the fields as the user saw them, if others may have changed them since.
     * A block that was deleted meanwhile stays deleted.
     */
    update(id: string, fields: Record<string, unknown>, seen?: Record<string, unknown>): void {
      const block = store.getState().blocks.find((one) => one.id === id);
      if (!block) {
        store.setState(({ deleted }) => ({
          deleted: deleted.map((one) => (one.id === id ? withFields(one, fields) : one)),
        }));
        return;
      }
      const before = { ...block, ...seen };
      save(
        withFields(block, fields),
        Object.fromEntries(Object.keys(fields).map((name) => [name, before[name] ?? null])),
      );
    },
    remove: (id: string) => change({ type: "object_delete", object_id: id }),
    restoreDeleted: () => {
      for (const block of store.getState().deleted) save(block);
    },
    forgetDeleted: () => store.setState({ deleted: NONE }),
    clearRefusal: () => store.setState({ refusal: "" }),

    reportPointer({ clientX, clientY }: { clientX: number; clientY: number }, area: Element): void {
      if (Date.now() - lastCursorAt < CURSOR_INTERVAL_MS) return;
      lastCursorAt = Date.now();
      const { left, top } = area.getBoundingClientRect();
      socket?.send({ type: "cursor", x: clientX - left, y: clientY - top });
    },
    /** Returns the function that unsubscribes. */
    onCursorMove(listener: (cursor: Cursor) => void): () => void {
      moveListeners.add(listener);
      return () => void moveListeners.delete(listener);
    },
  };
}

/*
 * Plays the service by hand, to check what a page shows, sends again or stores when answers are
 * late, lost or refusals. For the block sync, a callback catches what goes out and receive brings
 * in the frames. For the whole board and the socket, a stubbed WebSocket hands its listeners to
 * the test, or stays silent like a dead line. Tests about leaving open a second board with the
 * same id, since what the first one left behind is stored under that id. Stubs and fake timers are
 * undone by onTestFinished, also when a test fails.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import {
  applyChange,
  BLOCK_TOO_LARGE,
  type BlockChange,
  MAX_BLOCK_LENGTH,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
} from "#common/people/whiteboards.ts";
import { fakeService } from "#tests/fakeService.ts";
import { readDraft } from "../../../../lib/drafts/draftStore.ts";
import { authStore } from "../../../../lib/stores/auth.ts";
import { createBlockSync } from "./blockSync.ts";
import { createLiveBoard, refusedDraft } from "./liveBoard.ts";
import { createWhiteboardSocket } from "./socket.ts";

const block = (id: string, text = "") => ({ id, type: "sticky", text });
const update = (id: string, text = "") =>
  ({ type: "object_update", object_id: id, data: block(id, text) }) as const;

test("blocks take the service's order, and only what it may have lost is sent again", () => {
  const sent: BlockChange[] = [];
  const sync = createBlockSync((change) => sent.push(change));
  sync.change(update("mine", "early"));
  sync.receive({ type: "snapshot", objects: [], epoch: "1" });
  // Comes after a snapshot and so has no effect: "stale" is missing from the list below.
  sync.preload([block("stale")]);
  sync.receive(update("theirs"));
  sync.receive(update("mine", "overtaken"));
  sync.receive({ type: "ack", object_id: "mine" });
  // "mine" was there first on this page, yet it stands behind "theirs", as the service had it.
  expect(sync.listBlocks()).toEqual([block("theirs"), block("mine", "overtaken")]);

  sync.disconnect();
  // Another epoch means that even acknowledged changes may be gone, so "mine" is sent again in its
  // latest form. "theirs" is not, as it was not written here.
  sync.receive({ type: "snapshot", objects: [], epoch: "after a restart" });
  expect(sent).toEqual([
    { ...update("mine", "early"), base: block("mine", "early") },
    update("mine", "overtaken"),
  ]);
  sync.receive({ type: "ack", object_id: "mine" });
  sync.disconnect();
  // With the epoch unchanged the ack still counts, so the service's newer text wins over the one
  // from this page.
  sync.receive({ type: "snapshot", objects: [block("mine", "newer")], epoch: "after a restart" });
  expect(sync.listBlocks()).toEqual([block("mine", "newer")]);
});

test("edits that were on their way when the page was left are sent again one by one", () => {
  const sent: BlockChange[] = [];
  const sync = createBlockSync((change) => sent.push(change));
  // Each edit has the text before it as its base: "" for "Oil", "Oil" for "Oil lamps", and "Oil
  // lamps" for "Oil lamps!".
  const edits = ["Oil", "Oil lamps", "Oil lamps!"].map((text, at, all) => ({
    ...update("note", text),
    base: { text: all[at - 1] ?? "" },
  }));
  // The service may have taken the first one only, and would bring in its words twice if they came with the second.
  sync.restore(edits.slice(0, 2));
  sync.change(edits[2] as BlockChange);
  sync.receive({ type: "snapshot", objects: [block("note", "Oil")], epoch: "1" });
  expect(sent).toEqual(edits);
});

test("a block that is added or put back a second time keeps what others have written in it since", () => {
  let board = [] as readonly WhiteboardBlock[];
  const sync = createBlockSync((change) => {
    board = applyChange(board, change);
  });
  const reconnect = () => {
    sync.disconnect();
    // Set before the snapshot is received, because changes that are sent again during receive are
    // applied to this board at once.
    board = [block("note", "Oil lamps")];
    sync.receive({ type: "snapshot", objects: board, epoch: "1" });
    return board;
  };
  sync.receive({ type: "snapshot", objects: [], epoch: "1" });
  sync.change(update("note"));
  expect(board).toEqual([block("note")]);
  // The first addition has no ack yet and is sent again with its empty text, which must not wipe
  // out "Oil lamps".
  expect(reconnect()).toEqual([block("note", "Oil lamps")]);
  sync.receive({ type: "ack", object_id: "note" });

  sync.receive({ type: "object_delete", object_id: "note" });
  sync.disconnect();
  sync.change(update("note", "Oil"));
  sync.change({ ...update("note", "Old Oil"), base: { text: "Oil" } });
  // The page turned "Oil" into "Old Oil" while the service had come to "Oil lamps". Merged from
  // the common "Oil", both additions stay.
  expect(reconnect()).toMatchObject([block("note", "Old Oil lamps")]);
  expect(sync.listBlocks()).toEqual(board);
});

test("a deletion that was made offline spares what others have written since, also where it was taken back", () => {
  const removal = { type: "object_delete", object_id: "note" } as const;
  const reconnect = (newText: string, changes: BlockChange[]) => {
    let board = [block("note", newText)] as readonly WhiteboardBlock[];
    const sync = createBlockSync((change) => {
      board = applyChange(board, change);
    });
    sync.receive({ type: "snapshot", objects: [block("note", "Oil")], epoch: "1" });
    sync.disconnect();
    for (const change of changes) sync.change(change);
    // The snapshot is the board before any change goes out again. What receive returns is the
    // change that was given up, if there is one.
    const kept = sync.receive({ type: "snapshot", objects: board, epoch: "1" });
    return [board.map(({ text }) => text), sync.listBlocks().map(({ text }) => text), kept?.type];
  };
  // Nobody has touched "Oil" since the page saw it, so the deletion goes through. In the next case
  // the text has grown, so the block stays and the deletion is handed back. In the last one the
  // user had already put the block back, so nothing is left to report.
  expect(reconnect("Oil", [removal])).toEqual([[], [], undefined]);
  expect(reconnect("Oil lamps", [removal])).toEqual([["Oil lamps"], ["Oil lamps"], "object_delete"]);
  expect(reconnect("Oil lamps", [removal, update("note", "Oil")])).toEqual([
    ["Oil lamps"],
    ["Oil lamps"],
    undefined,
  ]);
});

test("a block that was deleted just before the line broke stays deleted, also where two had written in it", () => {
  const sent: BlockChange[] = [];
  const sync = createBlockSync((change) => sent.push(change));
  sync.receive({ type: "snapshot", objects: [block("note", "Oil")], epoch: "1" });
  sync.change({ ...update("note", "Oil lamps"), base: { text: "Oil" } });
  sync.receive(update("note", "Lamp Oil"));
  sync.change({ type: "object_delete", object_id: "note" });
  sync.disconnect();
  // The service had taken both changes, and its answers were lost.
  sync.receive({ type: "snapshot", objects: [], epoch: "1" });
  // The edit without an answer must not bring the block back, though somebody else's text came in
  // between.
  expect(sync.listBlocks()).toEqual([]);
  expect(sent.at(-1)).toEqual({ type: "object_delete", object_id: "note" });
});

test("a deleted block can be put back, with what somebody was still typing in it", () => {
  const board = createLiveBoard("board");
  board.add(block("note", "Oil"));
  board.remove("note");
  // The block is gone from the list, so these words go into its entry among the deleted ones, from
  // where restoreDeleted saves them.
  board.update("note", { text: "Oil lamps" });
  expect(board.store.getState()).toMatchObject({ blocks: [], deleted: [block("note", "Oil lamps")] });
  board.restoreDeleted();
  expect(board.store.getState()).toMatchObject({ blocks: [block("note", "Oil lamps")], deleted: [] });
});

test("what was typed or answered in a change that the service refuses stays as a draft", () => {
  let hear = (_: { data: string }) => {};
  vi.stubGlobal(
    "WebSocket",
    class {
      /**
       * Keeps the listener of the latest socket, so after the second connect the frames go to the
       * second board.
       */
      set onmessage(listener: typeof hear) {
        hear = listener;
      }
      send() {}
      close() {}
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const board = createLiveBoard("board");
  const leave = board.connect();
  const receive = (frame: WhiteboardSocketMessage) => hear({ data: JSON.stringify(frame) });
  receive({ type: "snapshot", objects: [block("note", "Oil")], epoch: "1" });
  // Only the text is expected in the draft: a colour is not something that was written.
  board.update("note", { text: "Oil lamps", color: "red" });
  receive({ type: "refused", message: "You may view this." });
  expect(readDraft(refusedDraft("board"))).toEqual({ note: { text: "Oil lamps" } });
  // The text alone has the greatest length allowed for the block as JSON, so the block is over it
  // and is turned down before it is sent. The shown text stays "Oil", and the draft takes the new
  // text in place of the refused one.
  board.update("note", { text: "x".repeat(MAX_BLOCK_LENGTH) });
  const { blocks, refusal } = board.store.getState();
  expect([blocks, refusal]).toEqual([[block("note", "Oil")], BLOCK_TOO_LARGE]);
  expect(readDraft(refusedDraft("board"))).toEqual({ note: { text: "x".repeat(MAX_BLOCK_LENGTH) } });

  // Also after a reload, which leaves nothing of a block but its text.
  const list = { id: "list", type: "bullet", items: ["Oak"] };
  board.add(list);
  // Neither this nor the new list gets an answer. Leaving stores both, the next board takes them
  // back, and "removed" turns them into drafts.
  board.update("note", { result: "Beech" });
  leave();
  const next = createLiveBoard("board");
  next.connect();
  receive({ type: "removed" });
  // Matched loosely, because the draft of "note" also still has the long text from before.
  expect(readDraft(refusedDraft("board"))).toMatchObject({
    list: { items: ["Oak"] },
    note: { result: "Beech" },
  });
});

test("a line that has died without a word is given up, and what went into it is there the next day", () => {
  const sockets: { onmessage(event: { data: string }): void; onclose(): void }[] = [];
  vi.useFakeTimers();
  vi.stubGlobal(
    "WebSocket",
    class {
      onclose() {}
      constructor() {
        sockets.push(this as never);
      }
      send() {}
      /**
       * Reports the end at once, so that a restart by the board shows as a lost connection.
       */
      close() {
        this.onclose();
      }
    },
  );
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
  const open = (...objects: object[]) => {
    const board = createLiveBoard("hall");
    const leave = board.connect();
    sockets.at(-1)?.onmessage({ data: JSON.stringify({ type: "snapshot", objects, epoch: "1" }) });
    return { board, leave };
  };
  const typeAndLeave = () => {
    const { board, leave } = open(block("note", "Oil"));
    board.update("note", { text: "Oil lamps" });
    leave();
    // After a day the change is no longer just sent again: the next snapshot has to show whether
    // it arrived.
    vi.advanceTimersByTime(24 * 60 * 60_000);
  };
  typeAndLeave();
  // The board already has the words, so they arrived and no draft is needed.
  open(block("note", "Oil lamps")).leave();
  expect(readDraft(refusedDraft("hall"))).toBeUndefined();
  typeAndLeave();
  // Opened where there is still no connection, and left again.
  createLiveBoard("hall").connect()();
  const { board, leave } = open(block("note", "Oil"));
  // Here the board still has "Oil", so the words did not arrive and are kept as a draft.
  expect(readDraft(refusedDraft("hall"))).toEqual({ note: { text: "Oil lamps" } });

  board.update("note", { text: "Oil tins" });
  // Two rounds of the 20-second watch: the first notes the unanswered change, the second finds the
  // same one and restarts the socket.
  vi.advanceTimersByTime(40_000);
  expect(board.store.getState().connection).toBe("reconnecting");
  leave();
});

test.each([
  ["stays for the next sign-in when the session has ended by itself", true, [block("note", "Oil")]],
  ["goes with a sign-out by hand", false, []],
])("what was written without a connection %s", async (_, hasEnded, left) => {
  fakeService();
  vi.stubGlobal(
    "WebSocket",
    class {
      send() {}
      close() {}
    },
  );
  onTestFinished(() => void vi.restoreAllMocks().unstubAllGlobals());
  authStore.getState().login({ id: "mara" });
  const board = createLiveBoard("quay");
  const leave = board.connect();
  board.add(block("note", "Oil"));
  // Comes before leave on purpose. After a sign-out by hand, leaving must not store again what was
  // just cleared, while after an ended session it must.
  await authStore.getState().logout({ hasEnded });
  leave();

  authStore.getState().login({ id: "mara" });
  const next = createLiveBoard("quay");
  // Connecting takes back what is stored, and leaving at once does not empty the store, so the
  // blocks can still be read.
  next.connect()();
  expect(next.store.getState().blocks).toEqual(left);
});

test("what was written without a connection outlasts a browser that ends the page without a word", async () => {
  vi.stubGlobal(
    "WebSocket",
    class {
      send() {}
      close() {}
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const board = createLiveBoard("pier");
  // The function that leaves is not called, so nothing is put away at the end. What the next board
  // finds is the copy made with each change.
  board.connect();
  board.add(block("note", "Oil"));
  board.update("note", { text: "Oil lamps" });

  const next = createLiveBoard("pier");
  next.connect()();
  expect(next.store.getState().blocks).toEqual([block("note", "Oil lamps")]);
});

test("an answer that comes after its board was left is there at the next visit, which may have begun already", async () => {
  vi.stubGlobal(
    "WebSocket",
    class {
      send() {}
      close() {}
      set onmessage(hear: (event: { data: string }) => void) {
        const objects = [{ id: "question", type: "ai" }];
        queueMicrotask(() => hear({ data: JSON.stringify({ type: "snapshot", objects, epoch: "1" }) }));
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  async function open() {
    const board = createLiveBoard("mill");
    const leave = board.connect();
    // The snapshot was queued as a microtask during connect, so it has been received when this
    // line is done.
    await Promise.resolve();
    return { leave, answer: (result: string) => board.update("question", { result }), store: board.store };
  }
  const [first, second] = [await open(), await open()];
  first.leave();
  // The first page has left, but the second has registered itself for this board. It takes the
  // stored answer at once, without a new visit.
  first.answer("Oak");
  expect(second.store.getState().blocks).toMatchObject([{ result: "Oak" }]);
  second.leave();
  // Now no page is open, so the answer waits in storage for the third visit.
  second.answer("Beech");
  expect((await open()).store.getState().blocks).toMatchObject([{ result: expect.stringMatching("Beech") }]);
});

test("the socket waits ever longer, starts anew after a success, and stays closed when its owner says so", () => {
  const sockets: { onclose(): void; onopen(): void }[] = [];
  vi.useFakeTimers();
  // The waits have a random part. Fixed at 0, it gives exact numbers.
  const random = vi.spyOn(Math, "random").mockReturnValue(0);
  vi.stubGlobal(
    "WebSocket",
    class {
      constructor() {
        sockets.push(this as never);
      }
      close() {}
    },
  );
  onTestFinished(() => {
    vi.useRealTimers().unstubAllGlobals();
    random.mockRestore();
  });
  function failAndWait(): number {
    const start = Date.now();
    // Closes the newest socket. The timer that follows creates the next one, so repeated calls
    // fail one socket after another, and the fake clock shows each wait.
    sockets.at(-1)?.onclose();
    vi.advanceTimersToNextTimer();
    return Date.now() - start;
  }
  const channel = createWhiteboardSocket({ url: "ws://127.0.0.1" });
  // The wait doubles from 800 to 12,800. Another doubling would give 25,600, but it stays at
  // 24,000 from there on.
  expect(Array.from({ length: 7 }, failAndWait)).toEqual([800, 1_600, 3_200, 6_400, 12_800, 24_000, 24_000]);
  sockets.at(-1)?.onopen();
  expect(failAndWait()).toBe(800);
  // Leaves a retry waiting, which close has to cancel: a timer left over would open a socket that
  // nobody owns.
  sockets.at(-1)?.onclose();
  channel.close();
  expect(vi.getTimerCount()).toBe(0);
});

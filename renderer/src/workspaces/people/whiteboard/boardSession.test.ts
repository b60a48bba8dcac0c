/** Whiteboards over a service that several participants share, and from which each can be cut off. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { moveCaret } from "#common/people/letters.ts";
import { createRandom } from "#common/testing/createRandom.ts";
import { CONTENT_MAX, type DesktopWhiteboardBlock, wordsOf } from "./blocks.ts";
import { type BoardSessionOptions, type BoardView, type LeftOver, openBoard } from "./boardSession.ts";

const BOARD = "board-0001";
const BRIDGE_MAX = 1_400_000;

type Bridge = NonNullable<BoardSessionOptions["bridge"]>;
/**
 * Taken from the callback's own parameter, so the fake events keep the shape that the session
 * expects.
 */
type Heard = Parameters<Parameters<Bridge["onWhiteboardUpdated"]>[0]>[0];

/**
 * Keeps each accepted update in order and replays the whole list to whoever subscribes. It never
 * merges or reads them, so equal boards are the work of the sessions alone.
 */
function createService() {
  const stored: string[] = [];
  const followers = new Set<(event: Heard) => void>();

  return {
    stored,
    join() {
      // Handed to each board that this participant opens, so a second `open` finds what the first
      // could not send. Without it the tests would share the module's own map.
      const kept = new Map<string, LeftOver>();
      // A broken link refuses calls and drops events, a held one queues events, and a slow one
      // queues sends. Tests switch these while a board is open.
      const link = { broken: false, held: false, slow: false, subscriptions: 0 };
      /** What a held line has not delivered yet, and a slow one has not taken. */
      const waiting: (() => void)[] = [];
      let hear: (event: Heard) => void = () => {};
      // `hear` is looked up at delivery, not when the event is queued, so an event released after
      // the board has closed goes nowhere. What a broken link drops comes back with the replay of
      // the next subscription.
      const listener = (event: Heard) => {
        if (link.held) waiting.push(() => hear(event));
        else if (!link.broken) hear(event);
      };
      const reach = async () => {
        if (link.broken) throw new Error("The local service is not running.");
      };
      const bridge: Bridge = {
        async subscribeWhiteboard(boardId) {
          // Counted before the link is checked, so failed attempts count too; the retry test
          // relies on this.
          link.subscriptions += 1;
          await reach();
          followers.add(listener);
          for (const updateBase64 of stored) listener({ boardId, updateBase64 });
          return { boardId, subscribed: true };
        },
        async unsubscribeWhiteboard(boardId) {
          followers.delete(listener);
          return { boardId, unsubscribed: true };
        },
        async sendWhiteboardUpdate(boardId, updateBase64) {
          await reach();
          if (link.slow) await new Promise<void>((resolve) => waiting.push(resolve));
          // A failed expectation rejects the send, and the session treats that like a lost link.
          // An update that is too long therefore shows up as a board that keeps retrying.
          expect(updateBase64.length).toBeLessThan(BRIDGE_MAX);
          stored.push(updateBase64);
          // The sender hears its own update as well. Yjs ignores changes that a document already
          // holds, which also makes the full replay harmless.
          for (const tell of followers) tell({ boardId, updateBase64 });
          return { boardId, sent: true };
        },
        onWhiteboardUpdated(next) {
          hear = next;
          return () => {
            hear = () => {};
          };
        },
        onWhiteboardPresenceUpdated: () => () => {},
        onWhiteboardError: () => () => {},
      };
      const open = () => {
        // Collects what both callbacks report, so a test can compare the connection and the
        // unsaved words in one object.
        const view = { connection: "offline", presence: new Map(), error: "", unsaved: "" };
        const onChange = (changes: Partial<BoardView>) => void Object.assign(view, changes);
        const onUnsaved = (unsaved: string) => void Object.assign(view, { unsaved });
        return { view, ...openBoard({ boardId: BOARD, bridge, leftOver: kept, onChange, onUnsaved }) };
      };
      return { link, waiting, open };
    },
  };
}

const block = (id: string, content: string, y = 0): DesktopWhiteboardBlock => ({
  id,
  type: "note",
  title: id,
  content,
  x: 0,
  y,
});
/**
 * Lets pending promises run without moving the clock, so a retry that is due in 500 ms does not
 * start yet.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("two participants end equal after one was offline, and nothing that was written is lost", async () => {
  const service = createService();
  const [here, there] = [service.join(), service.join()];
  const [mine, theirs] = [here.open(), there.open()];
  await settle();
  mine.write(block("shared", "first"));
  theirs.write(block("doomed", "theirs", 5));
  await settle();
  expect(mine.blocks()).toEqual(theirs.blocks());

  here.link.broken = true;
  // Every key press carries the whole block: far more than one call, unless what was written over is let go.
  const long = "ä".repeat(CONTENT_MAX - 3);
  for (let press = 0; press < 60; press++) mine.write(block("long", `${long}${press}`, 1));
  // These blocks alone hold about 1.6 MB of UTF-8, over 2.1 million characters in base64, so they
  // must go out in several sends.
  for (let full = 0; full < 40; full++) mine.write(block(`full-${full}`, long, 10 + full));
  mine.remove("doomed");
  theirs.write(block("shared", "changed there"));
  theirs.write(block("new-there", "theirs", 2));
  await settle();
  expect(mine.view.connection).toBe("reconnecting");
  expect(theirs.blocks().some(({ id }) => id === "long")).toBe(false);

  here.link.broken = false;
  // The failed send set the first retry, which is due after exactly 500 ms.
  await vi.advanceTimersByTimeAsync(500);
  expect(mine.view.connection).toBe("live");
  expect(mine.view.error).toBe("");
  // Joins last and knows only what the service has stored, so it shows that the sent updates are
  // complete without the two documents that made them.
  const late = service.join().open();
  await settle();
  expect(mine.blocks()).toEqual(theirs.blocks());
  expect(mine.blocks()).toEqual(late.blocks());
  expect(
    mine
      .blocks()
      .map(({ id }) => id)
      .slice(0, 3),
  ).toEqual(["shared", "long", "new-there"]);
  // Forty full blocks with `shared`, `long` and `new-there`; `doomed` stays deleted although the
  // deletion was made offline.
  expect(mine.blocks()).toHaveLength(43);
  expect(mine.blocks()[0]?.content).toBe("changed there");
  expect(mine.blocks()[1]?.content).toBe(`${long}59`);
});

/** Each types letter by letter, over lines on which changes take their time. */
async function writeTogether(
  start: string,
  people: { at: number; says: string }[],
  seed: number,
  slow = false,
) {
  // The seed fixes the order of typing and delivery, so a failing seed can be run again alone.
  const random = createRandom(seed);
  const service = createService();
  const first = service.join().open();
  await settle();
  first.write(block("note", start));
  await settle();
  const writers = people.map(({ at, says }) => {
    const { open, waiting, link } = service.join();
    return { ...open(), waiting, link, says: [...says], caret: at };
  });
  await settle();
  // Held only now, when each writer already has the starting note. From here on the loop below
  // decides when anything arrives.
  for (const { link } of writers) Object.assign(link, { held: true, slow });
  type Board = Pick<(typeof writers)[number], "blocks">;
  const readWords = ({ blocks }: Board) => wordsOf(blocks()[0] ?? block("note", ""), "content");
  const read = (board: Board) => readWords(board).text;
  // Runs on after the last letter until all queues are empty, since a delivery can cause further
  // changes that have to travel too.
  while (writers.some(({ says, waiting }) => says.length + waiting.length > 0)) {
    const writer = writers[random(writers.length)] as (typeof writers)[number];
    const before = readWords(writer);
    // Types in about two of five turns while letters are left. In the other turns one waiting item
    // is let through: an event, or on slow lines perhaps a send.
    const letter = random(5) < 2 && writer.says.shift();
    if (letter) {
      const text = before.text.slice(0, writer.caret) + letter + before.text.slice(writer.caret);
      writer.caret += 1;
      writer.write(block("note", text), { caret: writer.caret });
    } else {
      writer.waiting.shift()?.();
      // Letters that arrive before the caret push it along, as in a real text field. Otherwise the
      // next letter would land inside somebody else's words.
      writer.caret = moveCaret(writer.caret, before, readWords(writer));
    }
    await settle();
  }
  return [first, ...writers].map(read);
}

test("what several people write in one note at the same time stays, once and in order", async () => {
  const start = "First line.\nLast line.";
  const people = [
    { at: 0, says: "Ada opens the list. " },
    { at: 11, says: " Dan adds the date." },
    { at: start.length, says: " Ben writes his words." },
  ];
  const whole = "Ada opens the list. First line. Dan adds the date.\nLast line. Ben writes his words.";
  for (const slow of [false, true])
    for (let seed = 1; seed <= 20; seed++) {
      const texts = await writeTogether(start, people, seed, slow);
      // Four texts: the three writers and the first board, whose line is never held.
      expect(texts, `seed ${seed}${slow ? " on slow lines" : ""}`).toEqual(Array(4).fill(whole));
    }
});

test("what each of three people writes in one go at one place stays in one piece", async () => {
  const start = "First line.";
  const says = [
    " Somebody must call the harbour office.",
    " Please order twelve brass lamps today.",
    " Some lamps are still in the shed.",
  ];
  const broken: string[] = [];
  for (let seed = 1; seed <= 20; seed++) {
    const texts = await writeTogether(
      start,
      says.map((one) => ({ at: start.length, says: one })),
      seed,
    );
    // The order of the three sentences is left open. What counts is that all boards agree and that
    // no sentence is split by another.
    expect(new Set(texts).size, "all see the same").toBe(1);
    if (!says.every((one) => texts[0]?.includes(one))) broken.push(texts[0] ?? "");
  }
  expect(broken).toEqual([]);
});

test("what others wrote since the note was drawn is not deleted by the next key press", async () => {
  const service = createService();
  const [mine, theirs] = [service.join().open(), service.join().open()];
  await settle();
  mine.write(block("note", "Lamps"));
  await settle();
  // Kept from before the other's change, so the write below starts from an outdated text, like a
  // key press in a field not yet redrawn.
  const [seen] = mine.blocks() as [DesktopWhiteboardBlock];
  theirs.write(block("note", "Twelve Lamps"), { caret: 7 });
  await settle();
  // The edit is measured against `seen`, so it only adds "!". The caret moves from 6 to 13, past
  // the seven letters of "Twelve ".
  expect(mine.write({ ...seen, content: "Lamps!" }, { seen, caret: 6 })).toBe("Twelve Lamps!".length);
  await settle();
  for (const board of [mine, theirs]) expect(board.blocks()[0]?.content).toBe("Twelve Lamps!");
});

test("on a slow line that stands, what waits goes out together, and is kept until it has arrived", async () => {
  const service = createService();
  const { link, waiting, open } = service.join();
  const board = open();
  await settle();
  link.slow = true;
  const says = "Call the harbour office.";
  for (let press = 0; press <= says.length; press++) {
    board.write(block("note", says.slice(0, press)));
    await settle();
  }
  // No time has passed on the fake clock, so the line still counts as live although the first send
  // has no answer.
  expect(board.view).toMatchObject({ connection: "live", unsaved: `note\n${says}` });
  // Longer than the 1500 ms after which an unanswered send is shown as `sending`.
  await vi.advanceTimersByTimeAsync(3000);
  expect(board.view.connection).toBe("sending");

  // The first request carries only the first write. The 24 that follow wait for it and go out
  // together as the second.
  for (let request = 0; request < 2; request++) {
    waiting.shift()?.();
    await settle();
  }
  expect(board.view).toMatchObject({ connection: "live", unsaved: "" });
  expect(service.stored).toHaveLength(2);
  const other = service.join().open();
  await settle();
  expect(other.blocks()).toEqual(board.blocks());
});

test("what could not be sent is there again when the board is opened the next time", async () => {
  const service = createService();
  const { link, open } = service.join();
  const first = open();
  await settle();
  link.broken = true;
  first.write(block("kept", "written on the train"));
  await settle();
  first.close();

  const second = open();
  // Checked before anything is awaited: left-over updates are applied while the board opens, not
  // once it is connected.
  expect(second.blocks().map(({ id }) => id)).toEqual(["kept"]);
  // Opening has already tried the broken link and failed, so the board connects with the retry
  // after 500 ms.
  link.broken = false;
  await vi.advanceTimersByTimeAsync(500);
  const other = service.join().open();
  await settle();
  expect(other.blocks()).toEqual(second.blocks());
});

test("what was written offline and what others wrote meanwhile both stay, also when either board was left", async () => {
  // Which of two versions the document keeps depends on random numbers.
  for (let time = 0; time < 10; time++)
    for (const leaves of ["mine", "theirs"]) {
      const service = createService();
      const [here, there] = [service.join(), service.join()];
      const [mine, theirs] = [here.open(), there.open()];
      await settle();
      mine.write(block("note", "Lamps"));
      await settle();
      here.link.broken = true;
      // Both writes set the same map key, and Yjs keeps only one value for a key. The words of the
      // other must be put back from the typing that the sessions remember.
      mine.write(block("note", "Lamps for the hall"), { caret: 18 });
      theirs.write(block("note", "Twelve Lamps"), { caret: 7 });
      await settle();
      // If "mine" leaves, its typing has to survive in `kept`. If "theirs" leaves, nobody is there
      // to restore "Twelve ", so the returning board must do it.
      (leaves === "mine" ? mine : theirs).close();
      here.link.broken = false;
      const again = leaves === "mine" ? here.open() : mine;
      await vi.advanceTimersByTimeAsync(500);
      const late = service.join().open();
      await settle();
      for (const board of [again, late])
        expect(board.blocks()[0]?.content, `${leaves} left`).toBe("Twelve Lamps for the hall");
    }
});

test("a lost link is tried five times, later each time, and again when the user goes on writing", async () => {
  const { link, open } = createService().join();
  link.broken = true;
  const board = open();
  await settle();
  const tried: number[] = [];
  const started = Date.now();
  let seen = link.subscriptions;
  while (Date.now() - started < 60_000) {
    await vi.advanceTimersByTimeAsync(100);
    if (link.subscriptions > seen) tried.push(Date.now() - started);
    seen = link.subscriptions;
  }
  // The waits double from 500 to 8000 ms, and these are their sums. The attempt made on opening
  // came before `started` and is not listed.
  expect(tried).toEqual([500, 1500, 3500, 7500, 15_500]);
  expect(board.view.connection).toBe("offline");

  link.broken = false;
  // Sending needs no subscription, so this write arrives while the board is offline, and its
  // success makes the session connect again.
  board.write(block("one", "still here"));
  await settle();
  expect(board.view.connection).toBe("live");
});

test("a damaged change is reported, and the board goes on", async () => {
  const service = createService();
  // Stored before anyone joins, so it is delivered during the subscription itself, where an
  // exception would make the subscribing fail.
  service.stored.push("AAAA/w==");
  const board = service.join().open();
  await settle();
  board.write(block("one", "text"));
  expect(board.blocks()).toHaveLength(1);
});

test("a board that has given up sends what it holds once the service is known to answer", async () => {
  const service = createService();
  const { link, open } = service.join();
  const board = open();
  await settle();
  link.broken = true;
  board.write(block("late", "written on the train"));
  // The last retry comes after 15.5 seconds, so by now the board has given up and no timer is left
  // to wake it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(board.view.connection).toBe("offline");

  link.broken = false;
  // Nothing new is written here, so it is the reconnecting that must send the waiting change, and
  // only once.
  board.resume();
  await settle();
  expect(board.view.connection).toBe("live");
  expect(service.stored).toHaveLength(1);
});

test("a note that somebody has deleted can be put back by everybody, and is written on as before", async () => {
  const service = createService();
  const [mine, theirs] = [service.join().open(), service.join().open()];
  await settle();
  mine.write(block("note", "Lamps"));
  await settle();
  mine.write(block("note", "Lamps for"), { caret: 9 });
  theirs.write(block("gone before", "Tins"));
  // The write is already on its way when the deletion is made, so the other board sees the block
  // come and go and can count it as well.
  theirs.remove("gone before");
  await settle();
  mine.remove("note");
  await settle();
  expect([mine, theirs].map((board) => board.countDeleted())).toEqual([2, 2]);

  // Clears only their own list; `mine` still holds both blocks and can restore them for everyone.
  theirs.forgetDeleted();
  mine.restoreDeleted();
  await settle();
  expect(theirs.blocks().map(({ content }) => content)).toEqual(["Lamps for", "Tins"]);
  theirs.write(block("note", "Lamps for the hall"), { caret: 18 });
  await settle();
  mine.write(block("note", "Twelve Lamps for the hall"), { caret: 7 });
  await settle();
  for (const board of [mine, theirs]) {
    expect(board.blocks()[0]?.content).toBe("Twelve Lamps for the hall");
    // Theirs was emptied by hand, while mine drops each block as soon as its id is back in the
    // map.
    expect(board.countDeleted()).toBe(0);
  }
});

/*
 * Lets simulated people type into one sticky note at the same time and checks that they end with
 * the same text and that no sentence is torn apart. Each has a block sync of their own and two
 * queues, one for changes going to the service and one for frames coming back, while a single
 * board stands for the service. A random loop picks a person and one step: typing, committing,
 * serving or receiving. Since a queue moves only when such a step is drawn, changes cross each
 * other as on slow lines. The loop ends once nothing is left to type or deliver.
 */
import { expect, test } from "vitest";
import { moveCaret, readWords, writeWords } from "#common/people/letters.ts";
import {
  applyChange,
  type BlockChange,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
} from "#common/people/whiteboards.ts";
import { createRandom } from "#common/testing/createRandom.ts";
import { createBlockSync } from "./blockSync.ts";

/** At a place of the text, or at its end as it is when the caret is put there, some time before the first letter. */
type Person = { at: number | "end"; says: string };

/** People who write in one note over slow lines. Each has a caret. */
function writeTogether(start: string, people: Person[], seed: number): string[] {
  const random = createRandom(seed);
  let board: readonly WhiteboardBlock[] = [{ id: "note", type: "sticky", text: start }];
  const writers = people.map(({ at, says }, index) => {
    const toService: BlockChange[] = [];
    const toPage: WhiteboardSocketMessage[] = [];
    const sync = createBlockSync((change) => toService.push(change));
    sync.receive({ type: "snapshot", objects: board, epoch: "1" });
    const [page, words] = [{ id: `page ${index}`, written: 0 }, readWords(start, undefined)];
    const caret = at === "end" ? undefined : at;
    // Spreading splits by code point, so 🌾 is one letter here although its length is 2. That is
    // why the caret later moves by `letter.length` and not by 1.
    return { sync, toService, toPage, page, says: [...says], caret, pause: 0, shown: words, stored: words };
  });
  type Writer = (typeof writers)[number];
  function readNote({ sync }: Writer) {
    const { text, letters } = sync.listBlocks()[0] as WhiteboardBlock;
    return readWords(String(text), letters?.text);
  }

  // Sends what was typed since the last commit, with the stored text as its base. Nothing typed
  // means nothing sent.
  function commit(writer: Writer): void {
    if (writer.shown.text === writer.stored.text) return;
    const note = writer.sync.listBlocks()[0] as WhiteboardBlock;
    writer.sync.change({
      type: "object_update",
      object_id: "note",
      data: { ...note, text: writer.shown.text, letters: { text: writer.shown.letters } },
      base: { text: writer.stored.text, letters: { text: writer.stored.letters } },
    });
    writer.stored = writer.shown;
    show(writer);
  }
  // The caret is moved first, since that needs the old text beside the new one.
  function show(writer: Writer): void {
    const note = readNote(writer);
    if (writer.caret !== undefined) writer.caret = moveCaret(writer.caret, writer.shown, note);
    writer.shown = writer.stored = note;
  }
  // Takes one change in the order of sending. Its writer gets only an ack, the others the whole
  // block as it now stands.
  function serve(writer: Writer): void {
    const change = writer.toService.shift();
    if (!change) return;
    board = applyChange(board, change);
    for (const other of writers)
      other.toPage.push(
        other === writer
          ? { type: "ack", object_id: "note" }
          : { type: "object_update", object_id: "note", data: board[0] as WhiteboardBlock },
      );
  }
  // Letters not yet committed must not be overwritten by the arriving text, so they are committed,
  // which then shows the merged note.
  function receive(writer: Writer): void {
    const frame = writer.toPage.shift();
    if (!frame) return;
    writer.sync.receive(frame);
    if (writer.shown.text === writer.stored.text) show(writer);
    else commit(writer);
  }

  const isBusy = () => writers.some((one) => one.says.length + one.toService.length + one.toPage.length > 0);
  while (isBusy()) {
    const writer = writers[random(writers.length)] as Writer;
    // Of ten turns, 0 to 3 type, 4 commits, 5 and 6 serve, and 7 to 9 receive.
    const turn = random(10);
    if (turn < 4 && writer.caret === undefined) {
      writer.caret = writer.shown.text.length;
      writer.pause = random(20);
    }
    // With a pause of 3, three typing turns pass without a letter and the fourth writes one.
    // Others may write behind the caret meanwhile.
    const letter = turn < 4 && writer.pause-- <= 0 ? writer.says.shift() : undefined;
    if (letter) {
      const { text } = writer.shown;
      const at = writer.caret ?? text.length;
      writer.caret = at + letter.length;
      const next = text.slice(0, at) + letter + text.slice(at);
      writer.shown = writeWords(writer.shown, next, writer.page, writer.caret);
    }
    // The last letter is committed in the turn that types it, so the loop can't end with it
    // unsent.
    if (turn === 4 || writer.says.length === 0) commit(writer);
    if (turn > 4 && turn < 7) serve(writer);
    if (turn > 6) receive(writer);
  }
  return writers.map((writer) => readNote(writer).text);
}

const START = "First line.\nLast line.";
const SENTENCES = [
  " Somebody must call the harbour office.",
  " Please order twelve brass lamps today.",
  " Some lamps are still in the shed.",
  " Sentence four begins like the others.",
  " See that the geese have barley! 🌾",
];
// `START` has 22 characters, and 11 is the end of its first line.
test.each<[string, Person["at"][]]>([
  ["at one place", [START.length, START.length, START.length, START.length, START.length]],
  ["at several places", [0, 11, 11, START.length, START.length]],
  ["behind whatever stands there when they begin", ["end", "end", "end", "end", "end"]],
])("what each of five people writes in one go %s stays in one piece", (_, places) => {
  const people = places.map((at, index) => ({ at, says: SENTENCES[index] ?? "" }));
  const broken: string[] = [];
  for (let seed = 1; seed <= 20; seed++) {
    const texts = writeTogether(START, people, seed);
    expect(new Set(texts).size, "all see the same").toBe(1);
    // One text speaks for all, as they were just found equal. Collecting the broken ones lets a
    // failure show each.
    if (!people.every(({ says }) => texts[0]?.includes(says))) broken.push(texts[0] ?? "");
  }
  expect(broken).toEqual([]);
});

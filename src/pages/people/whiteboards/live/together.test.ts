import { expect, test } from "vitest";
import { movePlace } from "#common/people/edits.ts";
import {
  applyChange,
  type BlockChange,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
} from "#common/people/whiteboards.ts";
import { createBlockSync } from "./blockSync.ts";

function createRandom(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

/** People who write in one note over slow lines. Each has a caret, and begins at a place of their own. */
function writeTogether(start: string, people: { at: number; says: string }[], seed: number): string[] {
  const random = createRandom(seed);
  let board: readonly WhiteboardBlock[] = [{ id: "note", type: "sticky", text: start }];
  const writers = people.map(({ at, says }) => {
    const toService: BlockChange[] = [];
    const toPage: WhiteboardSocketMessage[] = [];
    const sync = createBlockSync((change) => toService.push(change));
    sync.receive({ type: "snapshot", objects: board, epoch: "1" });
    return { sync, toService, toPage, says: [...says], caret: at, shown: start, stored: start };
  });
  type Writer = (typeof writers)[number];
  const readNote = ({ sync }: Writer) => String(sync.listBlocks()[0]?.text);

  function commit(writer: Writer): void {
    if (writer.shown === writer.stored) return;
    const note = writer.sync.listBlocks()[0] as WhiteboardBlock;
    writer.sync.change({
      type: "object_update",
      object_id: "note",
      data: { ...note, text: writer.shown },
      base: { text: writer.stored },
    });
    writer.stored = writer.shown;
    show(writer);
  }
  function show(writer: Writer): void {
    const text = readNote(writer);
    writer.caret = movePlace(writer.caret, writer.shown, text);
    writer.shown = writer.stored = text;
  }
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
  function receive(writer: Writer): void {
    const frame = writer.toPage.shift();
    if (!frame) return;
    writer.sync.receive(frame);
    if (writer.shown === writer.stored) show(writer);
    else commit(writer);
  }

  const isBusy = () => writers.some((one) => one.says.length + one.toService.length + one.toPage.length > 0);
  while (isBusy()) {
    const writer = writers[random(writers.length)] as Writer;
    const turn = random(10);
    const letter = turn < 4 ? writer.says.shift() : undefined;
    if (letter) {
      writer.shown = writer.shown.slice(0, writer.caret) + letter + writer.shown.slice(writer.caret);
      writer.caret += letter.length;
    }
    if (turn === 4 || writer.says.length === 0) commit(writer);
    if (turn > 4 && turn < 7) serve(writer);
    if (turn > 6) receive(writer);
  }
  return writers.map(readNote);
}

test("what several people write in one note at the same time stays readable", () => {
  const broken: string[] = [];
  for (let seed = 1; seed <= 60; seed++) {
    const start = "First line.\nLast line.";
    const people = [
      { at: 0, says: "Ada opens the list. " },
      { at: 11, says: " Dan adds the date." },
      { at: start.length, says: " Ben writes his words." },
      { at: start.length, says: " Cleo wants the lamps!" },
    ];
    const texts = writeTogether(start, people, seed);
    expect(new Set(texts).size, "all see the same").toBe(1);
    const words = people.flatMap(({ says }) => says.trim().split(" "));
    if (!words.every((word) => texts[0]?.includes(word))) broken.push(texts[0] ?? "");
  }
  expect(broken).toEqual([]);
});

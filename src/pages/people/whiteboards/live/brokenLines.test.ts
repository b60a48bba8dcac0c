/** People who write on one whiteboard over lines that break, to a service that is killed now and then. */
import { expect, test } from "vitest";
import { readWords, type Writer, writeWords } from "#common/people/letters.ts";
import { readItems, writeItems } from "#common/people/mergeFields.ts";
import {
  applyChange,
  type BlockChange,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
} from "#common/people/whiteboards.ts";
import { createRandom } from "#common/testing/createRandom.ts";
import { fieldsOf, listOf } from "../blocks/blockProps.ts";
import { createBlockSync } from "./blockSync.ts";

/** The changed fields, as they are then and as they were. */
function addWord(block: WhiteboardBlock, word: string, isFirst: boolean, writer: Writer) {
  const { type, text, letters, comments } = block;
  if (type === "comment") return [{ comments: [...listOf(comments), { text: word }] }, { comments }] as const;
  if (type === "bullet") {
    const items = readItems(block);
    return [writeItems([...items, { id: word, text: word }]), writeItems(items)] as const;
  }
  const seen = readWords(String(text), letters?.text);
  // With "<0>" there and "<1>" to come last, at is 3, next is "<0><1>", and writeWords gets 6, the
  // place just behind the new word.
  const at = isFirst ? 0 : seen.text.length;
  const next = seen.text.slice(0, at) + word + seen.text.slice(at);
  const typed = writeWords(seen, next, writer, at + word.length);
  return [fieldsOf("text", typed), fieldsOf("text", seen)] as const;
}

/** Answers with the board as the service and each page have it, and with all that was written. */
function writeOverBrokenLines(seed: number, mayDelete: boolean) {
  const random = createRandom(seed);
  let board: readonly WhiteboardBlock[] = [
    { id: "note", type: "sticky", text: "" },
    { id: "list", type: "bullet", items: ["First"], itemIds: ["1"] },
    { id: "comments", type: "comment", comments: [] },
  ];
  let onDisk = board;
  let epoch = 1;
  const known = new Set<string>();
  const written: string[] = [];
  const pages = ["a", "b", "c"].map((id) => {
    // These two queues are the line. One frame moves at a time, so the frames of a page keep their
    // order while the pages overtake each other.
    const toService: BlockChange[] = [];
    const toPage: WhiteboardSocketMessage[] = [];
    return {
      ...{ toService, toPage, isOpen: false },
      writer: { id, written: 0 },
      sync: createBlockSync((change) => toService.push(change)),
    };
  });
  type Page = (typeof pages)[number];

  function open(page: Page): void {
    page.isOpen = true;
    page.toPage.push({ type: "snapshot", objects: board, epoch: String(epoch) });
  }
  function cut(page: Page): void {
    page.isOpen = false;
    // Emptied in place, because the callback of createBlockSync pushes into this very array. An
    // edit can be lost here, or just the answer to it.
    page.toService.length = page.toPage.length = 0;
    page.sync.disconnect();
  }
  function kill(): void {
    pages.forEach(cut);
    // Edits made since the last save are gone, even acknowledged ones. The new epoch in the next
    // snapshot tells the pages to send those again.
    board = onDisk;
    known.clear();
    epoch++;
  }
  function save(): void {
    onDisk = board;
    for (const { isOpen, toPage } of pages) if (isOpen) toPage.push({ type: "saved" });
  }
  function serve(page: Page): void {
    const change = page.toService.shift();
    if (!change) return;
    const { object_id } = change;
    const editId = change.type === "object_update" ? (change.edit_id ?? "") : "";
    page.toPage.push({ type: "ack", object_id });
    // An edit whose ack was lost comes again with the same id. It is answered with the whole
    // board, as a second turn could double its word. Deletions have an empty id and are applied
    // each time.
    if (editId && known.has(editId)) {
      open(page);
      return;
    }
    known.add(editId);
    board = applyChange(board, change);
    // The others get the block as merged, not as the sender had it. If the board has no such block
    // now, the change itself is passed on.
    const data = board.find(({ id }) => id === object_id);
    for (const { isOpen, toPage } of pages.filter((one) => one !== page))
      if (isOpen) toPage.push(data ? { type: "object_update", object_id, data } : change);
  }
  function write({ sync, writer }: Page): void {
    const blocks = sync.listBlocks();
    const block = blocks[random(blocks.length || 1)];
    if (!block) return;
    if (mayDelete && random(10) === 0) {
      sync.change({ type: "object_delete", object_id: block.id });
      return;
    }
    // The brackets keep the words apart: 1 is found in 11, but <1> is not found in <11>. The word
    // is the edit id too, so it must be unique.
    const word = `<${written.length}>`;
    written.push(word);
    const [fields, base] = addWord(block, word, random(2) === 0, writer);
    const data = { ...block, ...fields };
    sync.change({ type: "object_update", object_id: block.id, data, base, edit_id: word });
  }
  function receive({ sync, toPage }: Page): void {
    const frame = toPage.shift();
    if (frame) sync.receive(frame);
  }

  for (let turn = 0; turn < 400; turn++) {
    // Out of 100, 12 write, 38 serve, 40 receive, 3 cut, 4 open, 2 save and 1 kills. The check for
    // 99 comes first, which leaves 97 and 98 to saving.
    const [page, what] = [pages[random(3)] as Page, random(100)];
    if (what < 12) write(page);
    else if (what < 50) serve(page);
    else if (what < 90) receive(page);
    else if (what < 93) cut(page);
    else if (what === 99) kill();
    else if (what > 96) save();
    else if (!page.isOpen) open(page);
  }
  for (const page of pages) if (!page.isOpen) open(page);
  // A snapshot received here can make a page send edits again, so this goes on until the queues of
  // all pages are empty at once.
  while (pages.some(({ toService, toPage }) => toService.length + toPage.length > 0))
    for (const page of pages) {
      serve(page);
      receive(page);
    }
  // itemIds stays out: an added item has its word as id too, and the count of the words would find
  // it twice.
  const show = (blocks: readonly WhiteboardBlock[]) =>
    JSON.stringify(blocks.map(({ id, text, items, comments }) => [id, text, items, comments]));
  return { shown: [board, ...pages.map(({ sync }) => sync.listBlocks())].map(show), written };
}

test("every word stands there once, and all see the same", () => {
  for (let seed = 1; seed <= 60; seed++) {
    const { shown, written } = writeOverBrokenLines(seed, false);
    expect(new Set(shown).size, `seed ${seed}`).toBe(1);
    // Splitting gives one part more than there are occurrences: 1 if the word is lost, 2 if it
    // stands there once, 3 if it is doubled.
    const wrong = written.filter((word) => shown[0]?.split(word).length !== 2);
    expect(wrong, `lost or doubled with seed ${seed}`).toEqual([]);
  }
});

test("all see the same also where blocks are deleted", () => {
  // Words may go with a deleted block, so only agreement is asked for.
  for (let seed = 1; seed <= 60; seed++)
    expect(new Set(writeOverBrokenLines(seed, true).shown).size, `seed ${seed}`).toBe(1);
});

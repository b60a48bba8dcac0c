/*
 * Joins several participants in memory, each with a Yjs document of its own, and checks that
 * nobody's typing is lost when versions of one block collide. States are handed over by hand, so
 * each test decides who has seen what. Hearing a state also puts back at once what it lacks.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import * as Y from "yjs";
import { newWhiteboardBlock, parseBlock } from "./blocks.ts";
import { createOwnEdits } from "./ownEdits.ts";

/** Somebody with a window of their own. Of two versions, the document keeps the one of the higher number. */
function join(id: number) {
  const document = new Y.Doc();
  // Set before `createOwnEdits`, which takes the number both as the writer's name and to recognise
  // its own versions.
  document.clientID = id;
  const map = document.getMap<string>("blocks");
  const edits = createOwnEdits(document, map);
  const read = () => parseBlock(map.get("note"))?.content ?? "";
  return {
    read,
    write(content: string, caret = content.length) {
      const block = parseBlock(map.get("note")) ?? newWhiteboardBlock("note");
      edits.type("note", { ...block, content }, { caret });
    },
    state: () => Y.encodeStateAsUpdate(document),
    hear(update: Uint8Array) {
      Y.applyUpdate(document, update);
      for (const putBack of edits.listLost(["note"])) putBack();
    },
  };
}

test("what was typed here is not repeated letter by letter for each version of others that lacks it", () => {
  const [mine, theirs] = [join(1), join(2)];
  theirs.write("");
  mine.hear(theirs.state());
  // Each repetition reads the block in three versions.
  const parse = vi.spyOn(JSON, "parse");
  onTestFinished(() => parse.mockRestore());
  const PRESSES = 150;
  for (let press = 0; press < PRESSES; press++) {
    mine.write(`${mine.read()}m`);
    theirs.write(`${theirs.read()}t`);
    mine.hear(theirs.state());
  }
  expect([..."mt"].map((letter) => mine.read().split(letter).length)).toEqual([PRESSES + 1, PRESSES + 1]);
  // The limit is 6,000. Repeating every earlier press in each round would take 3 × (1 + … + 150) =
  // 33,975 reads.
  expect(parse.mock.calls.length).toBeLessThan(PRESSES * 40);
});

function startThree(text: string) {
  const [ada, ben, carol] = [join(1), join(2), join(3)];
  ben.write(text);
  for (const other of [ada, carol]) other.hear(ben.state());
  return { ada, ben, carol };
}

test("what was deleted here stays deleted, although another one's version never had it", () => {
  const { ada, ben, carol } = startThree("Start.");
  ada.write("A Start.", 2);
  ben.write("Start. WRONG");
  ada.hear(ben.state());
  ada.write(ada.read().replace(" WRONG", ""));
  carol.write("Start. Carol.");
  for (const other of [ada, ben]) other.hear(carol.state());
  // Ben's version now stands on Carol's, as Ada's does. Ada therefore reuses the edit joined for
  // Carol's version, and it must still carry the deletion of a word that Carol's text never had.
  ada.hear(ben.state());
  expect(ada.read()).not.toContain("WRONG");
});

test("a long text stays whole when two come back who have seen different parts of it", () => {
  const { ada, ben, carol } = startThree("|");
  const says = Array.from({ length: 260 }, (_, at) => String.fromCharCode(0x4e00 + at)).join("");
  for (let at = 0; at < says.length; at++) {
    ada.write(`${says.slice(0, at + 1)}|`, at + 1);
    // Carol leaves with 45 letters and Ben with 50. At the 201st press Ada's oldest 100 edits are
    // joined and the versions holding 1 to 99 of them are forgotten, so both are later traced back
    // to the first text and get every edit again.
    if (at === 44) carol.hear(ada.state());
    if (at === 49) ben.hear(ada.state());
  }
  for (const other of [ben, carol]) other.write(`${other.read()} Back.`);
  for (const update of [ben.state(), carol.state()]) ada.hear(update);
  expect(ada.read()).toContain(says);
});

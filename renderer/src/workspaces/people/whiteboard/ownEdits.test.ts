import { expect, test, vi } from "vitest";
import * as Y from "yjs";
import { mergeWords } from "#common/people/letters.ts";
import { newWhiteboardBlock, parseBlock } from "./blocks.ts";
import { createOwnEdits } from "./ownEdits.ts";

vi.mock("#common/people/letters.ts", { spy: true });

test("what was typed here is not repeated letter by letter for each version of others that lacks it", () => {
  const createSide = (id: number) => {
    const document = new Y.Doc();
    document.clientID = id;
    const map = document.getMap<string>("blocks");
    const edits = createOwnEdits(document, map);
    const type = (letter: string) => {
      const block = parseBlock(map.get("note")) ?? newWhiteboardBlock("note");
      const content = block.content + letter;
      edits.type("note", { ...block, content }, { caret: content.length });
    };
    return { document, map, edits, type };
  };
  // Of two versions, the document keeps the one of the higher number.
  const [mine, theirs] = [createSide(1), createSide(2)];
  const hear = () => Y.applyUpdate(mine.document, Y.encodeStateAsUpdate(theirs.document));
  theirs.type("");
  hear();
  const PRESSES = 150;
  for (let press = 0; press < PRESSES; press++) {
    mine.type("m");
    theirs.type("t");
    hear();
    for (const putBack of mine.edits.listLost(["note"])) putBack();
  }
  const { content } = parseBlock(mine.map.get("note")) ?? {};
  expect([..."mt"].map((letter) => content?.split(letter).length)).toEqual([PRESSES + 1, PRESSES + 1]);
  expect(vi.mocked(mergeWords).mock.calls.length).toBeLessThan(PRESSES * 12);
});

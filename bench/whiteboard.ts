/**
 * What the window does with others' changes on a full whiteboard, beside the bare library's part of it. Ten people
 * type, and their changes arrive in bursts: however many come between two frames, each block is read once.
 */

import { build } from "esbuild";
import { median, type Row } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";

/** Runs in the window's browser. Every key press brings a whole block, to both sides alike. */
const PAGE = `
  import * as Y from "yjs";
  import { openBoard } from "./renderer/src/workspaces/people/whiteboard/boardSession.ts";

  const BLOCKS = 500;
  const PEOPLE = 10;
  const KEY_PRESSES = 900;
  const BURST = 30;
  const LINE = "A full block has many lines, and every one of them is about as long as this one.\\n";
  const boardId = "full-board";
  const write = (map, index, letter) => {
    const content = LINE.repeat(300).slice(0, 19_996) + letter;
    const block = { id: "block-" + index, type: "note", title: "Note", content, x: index, y: index };
    map.set(block.id, JSON.stringify(block));
  };
  const toBase64 = (bytes) => {
    let text = "";
    for (const byte of bytes) text += String.fromCharCode(byte);
    return btoa(text);
  };

  globalThis.measure = async () => {
    const author = new Y.Doc();
    const blocks = author.getMap("blocks");
    for (let index = 0; index < BLOCKS; index++) write(blocks, index, "a");
    const full = Y.encodeStateAsUpdate(author);

    let hear;
    const silent = () => () => {};
    const bridge = {
      subscribeWhiteboard: async () => {},
      unsubscribeWhiteboard: async () => {},
      sendWhiteboardUpdate: async () => {},
      onWhiteboardUpdated: (listener) => { hear = listener; return () => {}; },
      onWhiteboardPresenceUpdated: silent,
      onWhiteboardError: silent,
    };
    const session = openBoard({ boardId, bridge, onChange: () => {} });
    await new Promise((resolve) => setTimeout(resolve));
    hear({ boardId, updateBase64: toBase64(full) });
    const bare = new Y.Doc();
    bare.getMap("blocks");
    Y.applyUpdate(bare, full);

    const updates = [];
    author.on("update", (update) => updates.push(update));
    for (let press = 0; press < KEY_PRESSES; press++) write(blocks, press % PEOPLE, String(press));
    const events = updates.map((update) => ({ boardId, updateBase64: toBase64(update) }));

    const time = (task) => {
      const started = performance.now();
      task();
      return performance.now() - started;
    };
    session.blocks();
    // What was made for the measurement is not to be cleared away during it.
    gc();
    const [ours, plain] = [[], []];
    for (let press = 0; press < KEY_PRESSES; press += BURST) {
      const sides = [
        () => ours.push(time(() => {
          for (const event of events.slice(press, press + BURST)) hear(event);
          session.blocks();
        })),
        () => plain.push(time(() => {
          for (const update of updates.slice(press, press + BURST)) Y.applyUpdate(bare, update);
        })),
      ];
      // The one that goes first pays for the fresh memory.
      if (press % (2 * BURST)) sides.reverse();
      for (const side of sides) side();
    }
    const shown = session.blocks();
    const last = shown.slice(0, PEOPLE).map(({ content }) => Number(content.slice(-3)));
    if (shown.length !== BLOCKS || last.some((press, index) => press !== KEY_PRESSES - PEOPLE + index))
      throw new Error("The whiteboard doesn't show what was written.");
    session.close();
    const median = (times) => times.sort((a, b) => a - b)[times.length >> 1] / BURST;
    return { ours: median(ours), plain: median(plain) };
  };
`;

const ROUNDS = 9;

export async function run(): Promise<Row[]> {
  const { outputFiles } = await build({
    stdin: { contents: PAGE, resolveDir: "." },
    bundle: true,
    minify: true,
    format: "iife",
    loader: { ".css": "empty" },
    write: false,
  });
  const browser = await launchChromium(["--js-flags=--expose-gc"]);
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ content: outputFiles[0]?.text ?? "" });
    const rounds: { ours: number; plain: number }[] = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push(await page.evaluate("measure()"));
    const [ours, plain] = [median(rounds.map(({ ours }) => ours)), median(rounds.map(({ plain }) => plain))];
    const what = "Whiteboard: another's change, 500 full blocks";
    return [{ what, ours, plain, ratio: ours / plain, limit: 2, unit: "ms" }];
  } finally {
    await browser.close();
  }
}

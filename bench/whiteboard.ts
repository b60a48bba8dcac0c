/** What the window does with another participant's change on a full whiteboard, beside the bare library's part of it. */
import { execFileSync } from "node:child_process";
import { chromium } from "@playwright/test";
import { build } from "esbuild";
import type { Row } from "./row.ts";

/** Runs in the window's browser. Both sides take the same key presses, each of which brings a whole block. */
const PAGE = `
  import * as Y from "yjs";
  import { openBoard } from "./renderer/src/workspaces/people/whiteboard/boardSession.ts";

  const BLOCKS = 500;
  const KEY_PRESSES = 500;
  const boardId = "full-board";
  const write = (map, index, letter) => {
    const content = "A full block. ".repeat(1500).slice(0, 19_999) + letter;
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
    let shown = [];
    const silent = () => () => {};
    const bridge = {
      subscribeWhiteboard: async () => {},
      unsubscribeWhiteboard: async () => {},
      sendWhiteboardUpdate: async () => {},
      onWhiteboardUpdated: (listener) => { hear = listener; return () => {}; },
      onWhiteboardPresenceUpdated: silent,
      onWhiteboardError: silent,
    };
    const session = openBoard({ boardId, bridge, onChange: (view) => { shown = view.blocks ?? shown; } });
    await new Promise((resolve) => setTimeout(resolve));
    hear({ boardId, updateBase64: toBase64(full) });
    const bare = new Y.Doc();
    bare.getMap("blocks");
    Y.applyUpdate(bare, full);

    const updates = [];
    author.on("update", (update) => updates.push(update));
    for (let press = 0; press < KEY_PRESSES; press++) write(blocks, press % BLOCKS, "b");
    const events = updates.map((update) => ({ boardId, updateBase64: toBase64(update) }));

    const time = (task) => {
      const started = performance.now();
      task();
      return (performance.now() - started) / KEY_PRESSES;
    };
    const ours = time(() => { for (const event of events) hear(event); });
    const plain = time(() => { for (const update of updates) Y.applyUpdate(bare, update); });
    if (shown.length !== BLOCKS || shown.some(({ content }) => !content.endsWith("b")))
      throw new Error("The whiteboard doesn't show what was written.");
    session.close();
    return { ours, plain };
  };
`;

const ROUNDS = 9;

export async function run(): Promise<Row[]> {
  const { outputFiles } = await build({
    stdin: { contents: PAGE, resolveDir: "." },
    bundle: true,
    minify: true,
    format: "iife",
    write: false,
  });
  const executablePath =
    process.env.CHROMIUM_PATH ?? execFileSync("which", ["chromium"], { encoding: "utf8" }).trim();
  const browser = await chromium.launch({ executablePath });
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ content: outputFiles[0]?.text ?? "" });
    const rounds: { ours: number; plain: number }[] = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push(await page.evaluate("measure()"));
    const median = (side: "ours" | "plain") =>
      rounds.map((round) => round[side]).sort((a, b) => a - b)[ROUNDS >> 1] ?? Number.NaN;
    const [ours, plain] = [median("ours"), median("plain")];
    const what = "Whiteboard: another's change, 500 full blocks";
    return [{ what, ours, plain, ratio: ours / plain, limit: 2, unit: "ms" }];
  } finally {
    await browser.close();
  }
}

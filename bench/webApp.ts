/** The web app in a browser: how much the first page loads, and its heavy work beside the bare calls. */

import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { gzipSync } from "node:zlib";
import type { Page } from "@playwright/test";
import { build } from "vite";
import { compareReported, type Row, within } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";
import type { TaskName } from "./web/measure.ts";
import { type ServedFile, servePages } from "./web/servePages.ts";

/**
 * Makes two builds in a temporary folder: the real site, whose files are only weighed on disk, and
 * a page around measure.ts, which is served to a browser and run. codeKb follows the site's
 * imports to find what loads at first, and compareInPage sets an app task against its bare call
 * through the page's measure function. The rows hold these results with their limits, and the
 * folder, server and browser are gone when run ends.
 */
const ROUNDS = 7;
const FIRST_PAGE_KB = 150;
const CHAT_PAGE_KB = 300;
/**
 * At 60 frames a second a frame lasts 16.7 ms, so this is about 8.3 ms.
 */
const HALF_A_FRAME_MS = 1000 / 60 / 2;
const PAUSE_LIMIT_MS = 50;
const TYPES: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".css": "text/css" };

/** The scripts that the built page names and the named chunks, with all that they import before anything shows. */
function codeKb(folder: string, chunks: readonly string[] = []): number {
  // Keyed by file, so a chunk that several others import counts once, and a circle of imports
  // comes to an end.
  const codeByFile = new Map<string, string>();
  const follow = (file: string) => {
    if (codeByFile.has(file)) return;
    const code = readFileSync(join(folder, file), "utf8");
    codeByFile.set(file, code);
    // Matches from"./a.js" and import"./a.js", but not import("./a.js"), where a bracket precedes
    // the quote. Code that is loaded on demand is thus left out unless the caller names its chunk.
    for (const [, imported] of code.matchAll(/(?:from|import)\s*"\.\/([^"]+\.js)"/g))
      follow(`assets/${imported}`);
  };
  const page = readFileSync(join(folder, "index.html"), "utf8");
  // Taking href as well as src also finds scripts that the page only preloads.
  for (const [, file] of page.matchAll(/(?:src|href)="\/(assets\/[^"]+\.js)"/g)) follow(file as string);
  const assets = readdirSync(join(folder, "assets"));
  // Built names carry a suffix after the dash, so Chat finds Chat-….js but not ChatList-….js. If
  // no file fits, the read of a file that does not exist throws, and the missing chunk cannot pass
  // as zero bytes.
  for (const chunk of chunks)
    follow(`assets/${assets.find((file) => file.startsWith(`${chunk}-`) && file.endsWith(".js"))}`);
  // Each file is compressed by itself, as it would be sent, and 1 kB is 1,000 bytes.
  return [...codeByFile.values()].reduce((sum, code) => sum + gzipSync(code).length, 0) / 1000;
}

const serveFolder = (folder: string) =>
  servePages((path): ServedFile => {
    const file = join(folder, path === "/" ? "index.html" : path);
    // Browsers ask for an icon unbidden.
    if (!existsSync(file)) return { status: 404, headers: {}, body: "" };
    return { headers: { "content-type": TYPES[extname(file)] ?? "" }, body: readFileSync(file) };
  });

function compareInPage(
  page: Page,
  what: string,
  limit: number,
  [ours, plain]: [TaskName, TaskName],
): Promise<Row> {
  // Returns a function, not a time, so that compareReported decides when each side runs. The
  // task's name is written into an expression that the page evaluates.
  const measured = (name: TaskName) => () => page.evaluate<number>(`measure("${name}")`);
  return compareReported(what, limit, measured(ours), measured(plain), ROUNDS);
}

export async function run(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-web-"));
  const site = join(folder, "site");
  const measures = join(folder, "measures");
  const script = join(import.meta.dirname, "web/measure.ts");
  // The script's full path lets this page in the temporary folder be the entry to source that lies
  // outside it.
  writeFileSync(join(folder, "index.html"), `<!doctype html><script type="module" src="${script}"></script>`);
  await build({ logLevel: "warn", build: { outDir: site, emptyOutDir: true } });
  // The site is built with the project's own configuration, but this build takes none, so all it
  // needs is given here.
  await build({
    configFile: false,
    root: folder,
    logLevel: "warn",
    worker: { format: "es" },
    build: { outDir: measures, emptyOutDir: true, target: "es2022" },
  });

  const pages = await serveFolder(measures);
  const browser = await launchChromium();
  try {
    const page = await browser.newPage();
    await page.goto(pages.origin);
    // The module sets window.measure in its last statement, after its large inputs are built, so
    // the page is ready once it is there.
    await page.waitForFunction("window.measure");
    const pause = await page.evaluate<number>("longestPause()");
    const streamAnswer = () => page.evaluate<{ start: number; end: number }>("timeStreamingFrames()");
    // The first answer only warms the compiler up.
    const frames = await streamAnswer().then(streamAnswer);
    // Each await in this list ends before the next entry begins, so no two measurements share the
    // page.
    return [
      {
        what: "Web app: a frame at the end of a streamed answer of 100,000 characters / at its start",
        ours: frames.end,
        plain: frames.start,
        ratio: frames.end / frames.start,
        limit: 2,
        unit: "ms",
      },
      within("Web app: code of the first page, compressed", codeKb(site), FIRST_PAGE_KB, "kB"),
      within(
        "Web app: code of the chat in its frame, compressed",
        codeKb(site, ["AppShell", "Chat"]),
        CHAT_PAGE_KB,
        "kB",
      ),
      within(
        "Web app: a new row in a session log of 2,000 / half a frame",
        await page.evaluate<number>("timeLogRow()"),
        HALF_A_FRAME_MS,
        "ms",
      ),
      // More than half of the time is the browser's first use of 10 MB of memory, which the bare parse has behind it.
      await compareInPage(page, "Web app: 10 MB in one event / JSON.parse", 4, ["readEvent", "parseEvent"]),
      await compareInPage(page, "Import: read an export of 100 MB / JSON.parse", 1.5, [
        "readExport",
        "parseExport",
      ]),
      await compareInPage(page, "Web app: derive the master key / bare library", 1.2, [
        "deriveKey",
        "bareArgon2",
      ]),
      within("Web app: longest pause of the page meanwhile", pause, PAUSE_LIMIT_MS, "ms"),
      await compareInPage(page, "Web app: encrypt 10 MB / bare AES and base64", 1.5, [
        "encryptConversation",
        "bareAes",
      ]),
      await compareInPage(
        page,
        "Web app: prepare the upload of 100 turns with 50 KB of trace each / bare AES and base64",
        1.5,
        ["encryptHistory", "bareAesOfHistory"],
      ),
    ];
  } finally {
    // With the browser gone first, no open connection keeps the server from closing.
    await browser.close();
    pages.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

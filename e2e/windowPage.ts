/** The built page of the desktop window, served as the application serves it, with a stand-in for the core process. */
import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { Page } from "@playwright/test";
import axe from "axe-core";
import { build } from "esbuild";
import { PRODUCTION_CSP } from "#core/mainWindow.ts";
import { settings } from "#node/settings.ts";

const root = join(import.meta.dirname, "..");
const origin = `https://desktop.${settings.site}`;
const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".woff2": "font/woff2",
};

/** One script out of a source file and all that it imports, for a page to run. */
export async function bundleScript(file: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [join(root, file)],
    bundle: true,
    format: "iife",
    write: false,
    // A script that stands alone has no address of its own. The parts that ask for theirs are not used here.
    logOverride: { "empty-import-meta": "silent" },
  });
  return outputFiles[0]?.text ?? "";
}

let standIn: Promise<string> | undefined;

export async function addStandIn(page: Page): Promise<void> {
  standIn ??= bundleScript("renderer/dev/install.ts");
  await page.addInitScript({ content: await standIn });
}

/** A file of the built window, as the application serves it. */
export async function readWindowFile(pathname: string) {
  const body = await readFile(join(root, "dist/renderer", pathname)).catch(() => undefined);
  return {
    status: body ? 200 : 404,
    body: body ?? "",
    headers: {
      "Content-Security-Policy": PRODUCTION_CSP,
      "Content-Type": TYPES[extname(pathname)] ?? "application/octet-stream",
    },
  };
}

/** `address` is what follows the page's name: "?scene=first-run", "#/privacy". */
export async function openWindow(page: Page, address = ""): Promise<void> {
  await addStandIn(page);
  await page.route(`${origin}/**`, async (route) =>
    route.fulfill(await readWindowFile(new URL(route.request().url()).pathname)),
  );
  await page.goto(`${origin}/index.html${address}`);
}

/** Colours on their way from one theme to the next are nobody's barrier. What follows the scrolling never ends. */
const SETTLED = `new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))).then(() =>
  Promise.allSettled(document.getAnimations()
    .filter(({ effect, timeline }) => timeline === document.timeline && effect.getComputedTiming().endTime !== Infinity)
    .map(({ finished }) => finished)))`;

/** What a screen reader's user or a weak eye would stumble over, one line each. */
export async function findBarriers(page: Page): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  // The page's policy refuses injected scripts, the debugger's evaluation passes.
  const { result: ready } = await session.send("Runtime.evaluate", { expression: "typeof axe" });
  if (ready.value === "undefined") await session.send("Runtime.evaluate", { expression: `${axe.source};0` });
  const { result } = await session.send("Runtime.evaluate", {
    expression: `${SETTLED}.then(() => axe.run(document)).then(({ violations }) => violations.flatMap(({ id, nodes }) =>
      nodes.map(({ target }) => id + ": " + target.join(" "))))`,
    awaitPromise: true,
    returnByValue: true,
  });
  await session.detach();
  return result.value as string[];
}

/** Projects and the library by keyboard alone: after each press something has the focus. Each area has its own world. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { test as base, expect } from "@playwright/test";
import { routePlan } from "#src/lib/navigation/routePlan.ts";
import { freePort, refuseAnalytics, signIn } from "../cloudService.ts";
import { goInside, pressAll } from "../pressAll.ts";
import { findTwins } from "../twins.ts";

/** Undefined when somebody else has taken the free port: making the data takes a while. */
async function startSample() {
  const port = await freePort();
  const service = spawn(process.execPath, [join(import.meta.dirname, "../../tools/sample.mjs")], {
    env: { ...process.env, CORVANE_CLOUD_PORT: String(port) },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const isReady = await new Promise((resolve) => {
    service.once("exit", () => resolve(false));
    service.stdout.on("data", (text) => String(text).includes("The sample is at") && resolve(true));
  });
  return isReady ? { service, origin: `http://127.0.0.1:${port}` } : undefined;
}

/** The service with the sample data of all areas, which may be deleted. */
const test = base.extend<{ sample: string }>({
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads a fixture's needs from this pattern.
  sample: async ({}, use) => {
    const started = (await startSample()) ?? (await startSample());
    if (!started) throw new Error("The sample does not start.");
    const { service, origin } = started;
    await use(origin);
    if (service.kill()) await once(service, "exit");
  },
});

const pages = routePlan.filter(
  ({ path, plan }) => path.startsWith("/app/") && !["public", "merge", "redirect"].includes(plan),
);
/** Which row of the table a path belongs to, so that one conversation stands for all. */
const patternOf = (path: string) =>
  pages.find(({ path: pattern }) =>
    new RegExp(`^${pattern.replace(/\/\*$/, "(/.*)?").replace(/:\w+/g, "[^/]+")}$`).test(path),
  )?.path;
/** Pages of one kind lead to each other, and are walked together. */
const AREAS = [
  /^\/app\/(project|agents|routines)/,
  /^\/app\/(library|memory|prompts|playbooks|artifacts|import)/,
  /^\/app\/settings/,
  /^\/app\/(admin|review|contributor|usage|billing|digest|dashboard|benchmarks)/,
  /^\/app\/(feed|connections|groups|rooms|whiteboard|team|shared|marketplace)/,
  /^\/app\/(help|sources|advanced|__components)/,
  /^\/app\//,
];
const areaOf = (path: string) => AREAS.findIndex((area) => area.test(path));

/** What a page loads by itself has come by then. */
const PARTS_MS = 400;

for (const share of AREAS.keys())
  test(`every control keeps the focus near, part ${share + 1}`, async ({ page, context, sample }) => {
    await refuseAnalytics(context);
    context.on("page", (opened) => void opened.close().catch(() => {}));
    page.on("dialog", (dialog) => void dialog.accept().catch(() => {}));
    await page.goto(`${sample}/login`);
    await signIn(page, "ada@example.org");
    await page.waitForURL("**/app/chat");

    const own = pages.map(({ path }) => path).filter((path) => areaOf(path) === share);
    const queue = own.filter((path) => !path.includes(":")).map((path) => path.replace("/*", ""));
    const found = new Set(own.filter((path) => !path.includes(":")));
    const done = new Set<string>();
    const lost: string[] = [];
    const twins: string[] = [];
    for (const path of queue) {
      await goInside(page, path);
      await page.waitForTimeout(PARTS_MS);
      twins.push(...(await findTwins(page)).map((twin) => `${path}: ${twin}`));
      const walk = await pressAll(page, {
        open: () => page.goto(sample + path),
        isOpen: true,
        done,
        partsMs: PARTS_MS,
      });
      lost.push(...walk.lost);
      for (const next of walk.leadsTo) {
        const pattern = patternOf(next);
        if (!pattern || found.has(pattern) || areaOf(pattern) !== share) continue;
        found.add(pattern);
        queue.push(next);
      }
    }
    expect(done.size).toBeGreaterThan(30);
    expect(lost).toEqual([]);
    // The help lists one article in two categories, and the marketplace what it recommends also in its list. A sample answer
    // holds the same code twice.
    const isKnown = (twin: string) =>
      /Policy and controls|Copy code.*greeting|^\/app\/marketplace: 2 × button "View /.test(twin);
    expect(twins.filter((twin) => !isKnown(twin))).toEqual([]);
  });

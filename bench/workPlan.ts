/** A project's plan with 2,000 tasks beside one with 200, in the service and on the page. Needs the built web app. */

import { join } from "node:path";
import { createServer } from "vite";
import type * as Items from "#service/areas/work/tasks/items.ts";
import type * as TestCloud from "#service/testing/testCloud.ts";
import { compare, compareReported, type Row } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";

const LIMIT = 15;
const ROOT = join(import.meta.dirname, "..");

/** Each task waits for up to three earlier ones. */
const makeTasks = (count: number) =>
  Array.from({ length: count }, (_, at) => ({
    title: `Task ${at}`,
    labels: [`milestone:M${at % 10}`],
    due_at: new Date(Date.now() + ((at * 37) % 300) * 86_400_000).toISOString(),
    after: [at - 1, at - 7, at - 50].filter((position) => position >= 0),
  }));

/** Runs in the page: from the plan's reply until its timeline has been painted. */
const TIME_TO_PAINT = `window.painted = new Promise((resolve) => {
  new MutationObserver((_, observer) => {
    if (!document.querySelector(".work-timeline")) return;
    observer.disconnect();
    const reply = performance.getEntriesByType("resource").find(({ name }) => new URL(name).pathname.endsWith("/plan"));
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - reply.responseEnd)));
  }).observe(document, { childList: true, subtree: true });
})`;

export async function run(): Promise<Row[]> {
  // The service finds its areas with `import.meta.glob`, so Vite has to load it.
  const vite = await createServer({
    root: ROOT,
    configFile: false,
    appType: "custom",
    server: { middlewareMode: true, watch: null, ws: false },
    optimizeDeps: { noDiscovery: true },
  });
  const { register, startTestCloud } = (await vite.ssrLoadModule(
    "/service/testing/testCloud.ts",
  )) as typeof TestCloud;
  const { createWorkItems } = (await vite.ssrLoadModule(
    "/service/areas/work/tasks/items.ts",
  )) as typeof Items;
  const cloud = startTestCloud({ webFolder: join(ROOT, "dist/web") });
  const browser = await launchChromium();
  try {
    const user = await register(cloud, "ada@example.org");
    async function addProject(count: number): Promise<string> {
      const { project } = (await user.post("/v1/projects", { title: `${count} tasks` })).body;
      cloud.use(createWorkItems).addChained(project.id, makeTasks(count));
      return project.id;
    }
    const [large, small] = [await addProject(2_000), await addProject(200)];

    const { origin } = await cloud.openLine();
    const context = await browser.newContext({ serviceWorkers: "block" });
    await context.addCookies([...user.cookies].map(([name, value]) => ({ name, value, url: origin })));
    await context.addInitScript(TIME_TO_PAINT);
    const page = await context.newPage();
    const inService = (id: string) => () => user.get(`/v1/work-management/projects/${id}/plan`);
    const onPage = (id: string) => async () => {
      await page.goto(`${origin}/app/projects/${id}/work/plan`);
      return page.evaluate<number>("painted");
    };
    return [
      await compare(
        "the plan of 2,000 tasks in the service (plain: 200 tasks)",
        LIMIT,
        inService(large),
        inService(small),
        21,
      ),
      await compareReported(
        "the plan of 2,000 tasks on the page (plain: 200 tasks)",
        LIMIT,
        onPage(large),
        onPage(small),
        5,
      ),
    ];
  } finally {
    await browser.close();
    await Promise.all([cloud.close(), vite.close()]);
  }
}

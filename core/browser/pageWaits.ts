/** Waits for pages: they end after a while and when their run is stopped, but not while the user is being asked. */
import type { Asking } from "./consent.ts";
import { createRunWaits } from "./runWaits.ts";
import type { Tab } from "./tabs.ts";
import { BrowserRefusal } from "./types.ts";

/** For a page that never finishes loading or never answers. */
const PAGE_MS = 30_000;

export type PageWaits = ReturnType<typeof createPageWaits>;

export function createPageWaits() {
  const { begin, release } = createRunWaits();

  async function patiently<T>(asking: Asking, work: Promise<T>): Promise<T> {
    let wait = begin(asking.runId, PAGE_MS);
    const giveUp = async (): Promise<never> => {
      // The page can't go on before the user has answered, and the user may take their time.
      while ((await wait.ended) && asking.questions > 0) wait = begin(asking.runId, PAGE_MS);
      throw new Error("The page did not answer in time.");
    };
    try {
      return await Promise.race([work, giveUp()]);
    } finally {
      wait.end();
    }
  }

  return {
    patiently,
    async load({ context, view }: Tab, url: string): Promise<void> {
      try {
        await patiently(context, view.loadURL(url));
      } catch {
        throw new BrowserRefusal("browser_navigation_failed");
      }
    },
    async sleep(runId: string, ms: number): Promise<void> {
      await begin(runId, ms).ended;
    },
    release,
  };
}

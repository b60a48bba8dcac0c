/** The pages of the agent browser: isolated from everything else, laid over the middle of the window's pane. */
import { setTimeout as delay } from "node:timers/promises";
import type { LoadError, Rect, ShellWindow, View } from "../shell/types.ts";
import { PAGE_SCRIPT } from "./page/pageScript.ts";
import type { CreatePageView, PageView } from "./types.ts";

/** With its cookies, its stored data and its cache. */
export const AGENT_BROWSER_PARTITION = "persist:agent-browser";

/** The window's pane leaves exactly this space free. */
export const PANE_LAYOUT = { width: 560, headerHeight: 96, footerHeight: 280 };

const ISOLATED_WORLD = 1_001;
const QUIET_MS = 400;
const RESPONSE_MS = 3_000;
const ABORTED = -3;

export function paneBounds(content: { width: number; height: number }): Rect {
  const width = Math.min(PANE_LAYOUT.width, content.width);
  return {
    x: content.width - width,
    y: PANE_LAYOUT.headerHeight,
    width,
    height: Math.max(0, content.height - PANE_LAYOUT.headerHeight - PANE_LAYOUT.footerHeight),
  };
}

function waitForSettle(view: View, maxMs: number): Promise<void> {
  return new Promise((resolve) => {
    let quiet: NodeJS.Timeout | undefined;
    const settle = () => {
      clearTimeout(limit);
      clearTimeout(quiet);
      for (const off of offs) off();
      resolve();
    };
    const listen = () => {
      clearTimeout(quiet);
      quiet = setTimeout(() => {
        if (!view.loading()) settle();
      }, QUIET_MS);
    };
    const limit = setTimeout(settle, maxMs);
    const offs = [view.on("load-stop", listen), view.on("load-start", () => clearTimeout(quiet))];
    if (!view.loading()) listen();
  });
}

export interface PageViewFactoryOptions {
  /** Makes a page in the partition. */
  readonly createView: () => View;
  readonly getWindow: () => ShellWindow | undefined;
}

export function createPageViewFactory({ createView, getWindow }: PageViewFactoryOptions) {
  /** The views to be shown, with the window that shows them. */
  const attached = new Map<View, ShellWindow | undefined>();

  const place = (view: View) => {
    const window = getWindow();
    if (!window) return;
    const bounds = paneBounds(window.contentSize());
    if (attached.get(view) === window) view.setBounds(bounds);
    else view.attach(window, bounds);
    attached.set(view, window);
  };

  const create: CreatePageView = ({ onOpenWindow }): PageView => {
    const view = createView();
    view.onWindowOpen(onOpenWindow);
    const call = <T>(name: string, ...args: unknown[]) =>
      view.evaluate<T>(
        `${PAGE_SCRIPT}${name}(${args.map((arg) => JSON.stringify(arg)).join(", ")})`,
        ISOLATED_WORLD,
      );
    const detach = () => {
      if (attached.delete(view)) view.detach();
    };
    return {
      pageId: view.pageId,
      async loadURL(url) {
        const before = view.url();
        await view.load({ url }).catch((failure: LoadError) => {
          // Some pages send their visitors on before they are loaded themselves.
          if (failure.code !== ABORTED || view.url() === before) throw failure;
        });
      },
      getURL: view.url,
      getTitle: view.title,
      isGone: view.destroyed,
      responds: () =>
        Promise.race([
          // A failure is an answer too.
          view.evaluate("0", ISOLATED_WORLD).then(
            () => true,
            () => true,
          ),
          delay(RESPONSE_MS, false, { ref: false }),
        ]),
      readPage: (offset = 0) => call("readPage", offset),
      describeTarget: (target) => call("describeTarget", target),
      applyAction: (target, action, args = {}, seen = undefined) =>
        call("applyAction", target, action, args, ...(seen ? [seen] : [])),
      waitForSettle: (maxMs) => waitForSettle(view, maxMs),
      setAttached(on) {
        if (!on) detach();
        else if (!attached.has(view)) {
          attached.set(view, undefined);
          place(view);
        }
      },
      focus: view.focus,
      takeDialogs: view.takeDialogs,
      close() {
        detach();
        view.close();
      },
    };
  };

  return {
    create,
    /** The window has another size, or is another one. */
    relayout(): void {
      for (const view of attached.keys()) place(view);
    },
  };
}

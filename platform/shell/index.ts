/** The desktop shell on Chromium: what the core process knows as `Shell`, put together from its parts. */

import { lookup } from "node:dns/promises";
import { EventEmitter } from "node:events";
import { networkInterfaces } from "node:os";
import type { Sender, Shell, ShellWindow } from "../../core/shell/types.ts";
import { findChromium, startBrowser } from "./browser.ts";
import { createOrigins } from "./origin.ts";
import { createPartition } from "./session.ts";
import { createWindow, type StartedBrowser, type WindowControl } from "./window.ts";
import { connectDisplay, type Display, type NativeWindow } from "./x11.ts";

export interface ChromiumShellOptions {
  /** Folder of the application; the parent of `core/`. */
  application: string;
  /** Folder of what ships beside it. */
  resources: string;
  /** The user's data; the browser's profiles lie there too. */
  userData: string;
  packaged: boolean;
  /** The entry script is the process's first argument. */
  developmentLaunch: boolean;
  /** Built page of the window, with the framed web app in its folder `vendor-spa`. */
  rendererFolder: string;
  /** The window's page gets the origin `https://desktop.<site>`, the framed web app `https://web.<site>`. */
  site: string;
  /** The one remote origin that the window may reach. */
  apiOrigin?: string;
  /** Path of the browser; without it the installed one is looked for. */
  chromium?: string;
  /** No display: the window exists but nobody sees it. */
  headless?: boolean;
  /** Ends the process when everything is closed. */
  exit?: () => void;
}

const LOOPBACK = ["127.0.0.1", "localhost"];

export async function createChromiumShell(options: ChromiumShellOptions): Promise<Shell> {
  const { application, resources, userData, apiOrigin } = options;
  const paths = { application, resources, userData };
  const events = new EventEmitter().setMaxListeners(0);
  const handlers = new Map<string, (sender: Sender, payload: unknown) => unknown>();
  const origins = createOrigins(options);
  const resolveHost = async (host: string) =>
    (await lookup(host, { all: true })).map(({ address }) => address);
  const partition = createPartition({ origins, apiOrigin, resolveHost });
  const windows: WindowControl[] = [];
  let display: Promise<Display> | undefined;
  let pageCount = 0;
  let quitting = false;

  const reachable = [
    ...(apiOrigin ? [new URL(apiOrigin).hostname] : []),
    ...(options.packaged ? [] : LOOPBACK),
  ];
  const start = async (width: number, height: number, title: string): Promise<StartedBrowser> => {
    findChromium(options.chromium);
    display ??= options.headless ? undefined : connectDisplay();
    const screen = await display;
    let native: Promise<NativeWindow> | undefined;
    const browser = await startBrowser({
      onSpawn(pid) {
        native = screen?.adopt(pid);
      },
      userData: paths.userData,
      profile: windows.length > 1 ? `window-${windows.length}` : "window",
      chromium: options.chromium,
      headless: options.headless,
      flags: [
        `--app=data:text/html,<title>${encodeURIComponent(title)}</title>`,
        `--window-size=${width},${height}`,
        "--class=corvane-desktop",
        ...(options.headless ? [] : ["--ozone-platform=x11"]),
        // Whatever the browser itself would like to reach has no address.
        `--host-resolver-rules=${["MAP * ~NOTFOUND", ...reachable.map((host) => `EXCLUDE ${host}`)].join(", ")}`,
        ...(reachable.some((host) => LOOPBACK.includes(host))
          ? ["--disable-features=LocalNetworkAccessChecks"]
          : []),
      ],
    });
    return { browser, native: await native };
  };

  const quit = async () => {
    if (quitting) return;
    quitting = true;
    events.emit("before-quit");
    await Promise.all(windows.map((window) => window.end()));
    await display?.then((screen) => screen.close()).catch(() => {});
    (options.exit ?? (() => process.exit()))();
  };

  const shell = {
    packaged: options.packaged,
    storeManaged: false,
    developmentLaunch: options.developmentLaunch,
    paths,
    async ready() {},
    quit: () => void quit(),
    on(event: string, f: (...args: never[]) => void) {
      events.on(event, f as (...args: unknown[]) => void);
      return () => void events.off(event, f as (...args: unknown[]) => void);
    },
    online: () =>
      Object.values(networkInterfaces())
        .flat()
        .some((address) => address && !address.internal),
    handle(channel: string, f: (sender: Sender, payload: unknown) => unknown) {
      if (handlers.has(channel)) throw new Error(`${channel} is handled already.`);
      handlers.set(channel, f);
    },
    createWindow(windowOptions) {
      pageCount += 1;
      const window: WindowControl = createWindow({
        pageId: pageCount,
        options: windowOptions,
        start: () => start(windowOptions.width, windowOptions.height, windowOptions.title),
        origins,
        partition,
        call(channel, sender, payload) {
          const handler = handlers.get(channel);
          if (!handler) throw new Error(`Nothing handles ${channel}.`);
          return handler(sender, payload);
        },
        onGone: (reason) => events.emit("page-gone", { type: "renderer", reason }),
        onClosed() {
          windows.splice(windows.indexOf(window), 1);
          if (windows.length === 0 && !quitting) events.emit("all-windows-closed");
        },
      });
      windows.push(window);
      return window;
    },
    windows: (): ShellWindow[] => [...windows],
    session: () => partition.session,
  } as Partial<Shell>;
  return shell as Shell;
}

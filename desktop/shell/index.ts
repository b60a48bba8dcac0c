/** The desktop shell on Chromium: what the core process knows as `Shell`, put together from its parts. */
import { EventEmitter } from "node:events";
import type { Sender, Shell, ShellWindow, WindowOptions } from "#core/shell/types.ts";
import type { PasswordStore } from "./browser.ts";
import { createDesktop } from "./desktop/index.ts";
import { createOrigins } from "./origin.ts";
import { isRoot, removeProfiles } from "./profile.ts";
import { createPartition } from "./session.ts";
import { createViewBrowser, type Network, systemNetwork, type ViewBrowser } from "./viewBrowser.ts";
import { createWindow, type WindowControl } from "./window.ts";
import { createWindowBrowsers, LOOPBACK } from "./windowBrowser.ts";
import { connectDisplay, type Display, isWaylandAlone } from "./x11.ts";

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
  /** More flags for the window's browser. */
  flags?: readonly string[];
  /** How the agent browser reaches the world; without it, through the system's own network. */
  network?: Network;
  /** The data folder is for this run alone: the browser's profiles go when it ends. */
  temporary?: boolean;
  /** Ends the process when everything is closed. */
  exit?: () => void;
}

export async function createChromiumShell(options: ChromiumShellOptions): Promise<Shell> {
  const { application, resources, userData, apiOrigin, packaged, headless, chromium } = options;
  const paths = { application, resources, userData };
  const events = new EventEmitter().setMaxListeners(0);
  const emit = (event: string, ...details: unknown[]) => void events.emit(event, ...details);
  const handlers = new Map<string, (sender: Sender, payload: unknown) => unknown>();
  const windows: WindowControl[] = [];
  const origins = createOrigins(options);
  const partition = createPartition({ origins, apiOrigin, resolveHost: systemNetwork.resolve });
  let screen: Promise<Display | undefined> | undefined;
  let pageCount = 0;
  let quitting = false;

  const display = () => {
    screen ??= headless || isWaylandAlone() ? Promise.resolve(undefined) : connectDisplay();
    return screen;
  };
  const desktop = createDesktop({ paths, display, emit, parent: () => windows.at(-1)?.nativeId() });
  // Root's browser belongs to another user, who has no keyring here.
  const passwordStore = async (): Promise<PasswordStore> =>
    !isRoot() && (await desktop.isKeyringOpen()) ? "gnome-libsecret" : "basic";
  const browsers = createWindowBrowsers({
    flags: options.flags,
    paths,
    chromium,
    headless,
    display,
    passwordStore,
    reachable: [...(apiOrigin ? [new URL(apiOrigin).hostname] : []), ...(packaged ? [] : LOOPBACK)],
  });

  const viewBrowsers = new Map<string, ViewBrowser>();
  const viewBrowser = (name: string) => {
    const known = viewBrowsers.get(name);
    if (known) return known;
    const made = createViewBrowser({
      profile: name.replace(/^persist:/, ""),
      paths,
      chromium,
      network: options.network,
      passwordStore,
      controlOf: (window) => windows.find((one) => one === window),
    });
    viewBrowsers.set(name, made);
    return made;
  };

  const quit = async () => {
    if (quitting) return;
    quitting = true;
    await Promise.all(events.listeners("before-quit").map((prepare) => prepare()));
    const open = [...windows, browsers, ...viewBrowsers.values()];
    await Promise.all(open.map((one) => one.end()));
    await screen?.then((open) => open?.close()).catch(() => {});
    desktop.close();
    if (options.temporary) removeProfiles(paths.userData);
    (options.exit ?? (() => process.exit()))();
  };

  const createShellWindow = (windowOptions: WindowOptions): ShellWindow => {
    pageCount += 1;
    const window: WindowControl = createWindow({
      pageId: pageCount,
      options: windowOptions,
      start: () => browsers.take(windowOptions),
      origins,
      partition,
      call(channel, sender, payload) {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`Nothing handles ${channel}.`);
        return handler(sender, payload);
      },
      onGone: (type, reason) => emit(type === "renderer" ? "page-gone" : "child-gone", { type, reason }),
      onClosed() {
        windows.splice(windows.indexOf(window), 1);
        if (windows.length === 0 && !quitting) emit("all-windows-closed");
      },
    });
    windows.push(window);
    return window;
  };

  return {
    packaged,
    storeManaged: false,
    developmentLaunch: options.developmentLaunch,
    paths,
    ...desktop.facilities,
    async ready() {
      desktop.connect();
      browsers.prepare();
    },
    quit: () => void quit(),
    on(event: string, f: (...details: never[]) => void) {
      events.on(event, f as (...details: unknown[]) => void);
      return () => void events.off(event, f as (...details: unknown[]) => void);
    },
    handle(channel, f) {
      if (handlers.has(channel)) throw new Error(`${channel} is handled already.`);
      handlers.set(channel, f);
    },
    createWindow: createShellWindow,
    windows: () => [...windows],
    session: (name) => (name ? viewBrowser(name).session : partition.session),
    createView(name) {
      pageCount += 1;
      return viewBrowser(name).createView(pageCount);
    },
  };
}

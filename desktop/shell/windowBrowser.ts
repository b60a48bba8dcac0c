/** The browser that shows the application's window: one process for each life of the window. */
import { type Browser, findChromium, type PasswordStore, startBrowser } from "./browser.ts";
import { createPlainWindow, setBounds } from "./plainWindow.ts";
import type { Display, NativeWindow } from "./x11.ts";

export interface StartedBrowser {
  readonly browser: Browser;
  /** The window that the user sees; none without a display. */
  readonly native: NativeWindow | undefined;
  /** Whether its cookies are encrypted with a key from the keyring. */
  readonly keepsCookies: boolean;
}

export interface WindowBrowserOptions {
  paths: { userData: string };
  chromium?: string;
  headless?: boolean;
  flags?: readonly string[];
  /** Hosts that have an address for this browser. Whatever else it would like to reach has none. */
  reachable: readonly string[];
  display: () => Promise<Display | undefined>;
  passwordStore: () => Promise<PasswordStore>;
}

export interface WindowBrowsers {
  /** Starts the next window's browser ahead of time. */
  prepare(): void;
  take(size: { width: number; height: number }): Promise<StartedBrowser>;
  end(): Promise<void>;
}

export const LOOPBACK = ["127.0.0.1", "localhost"];
/**
 * The window is open all day, and these wake each of its processes every few seconds: a watch that only feeds the
 * browser's statistics, a renderer kept for a next site, and the return of free memory, for which once a minute will do.
 */
const FEWER_WAKE_UPS = [
  "--disable-features=EnableHangWatcher,EnableHangWatcherOnGpuProcess,SpareRendererForSitePerProcess",
  "--enable-features=PartitionAllocMemoryReclaimer:interval/60s",
];
const USUAL_SIZE = { width: 1_280, height: 800 };

export function createWindowBrowsers(options: WindowBrowserOptions): WindowBrowsers {
  const { paths, chromium, headless, flags = [], reachable, display, passwordStore } = options;
  const taken = new Set<string>();
  let prepared: Promise<StartedBrowser> | undefined;

  const start = async (): Promise<StartedBrowser> => {
    findChromium(chromium);
    const [screen, store] = await Promise.all([display(), passwordStore()]);
    let profile = "window";
    for (let number = 2; taken.has(profile); number++) profile = `window-${number}`;
    taken.add(profile);
    let native: Promise<NativeWindow> | undefined;
    try {
      const browser = await startBrowser({
        userData: paths.userData,
        profile,
        chromium,
        headless,
        passwordStore: store,
        onSpawn(pid) {
          native = screen?.adopt(pid);
        },
        flags: [
          ...flags,
          ...FEWER_WAKE_UPS,
          "--app=data:text/html,<title>Corvane Desktop</title>",
          `--window-size=${USUAL_SIZE.width},${USUAL_SIZE.height}`,
          "--class=corvane-desktop",
          // Leaves only editing in a field's menu: no way to the developer tools.
          "--force-app-mode",
          // The browser warns, in a bar over the page, of the rules for hosts below; not with this.
          "--test-type",
          ...(headless ? [] : [`--ozone-platform=${screen ? "x11" : "wayland"}`]),
          `--host-resolver-rules=${["MAP * ~NOTFOUND", ...reachable.map((host) => `EXCLUDE ${host}`)].join(", ")}`,
          // The service may lie on this computer or in the team's own network.
          "--disable-features=LocalNetworkAccessChecks",
        ],
      });
      void browser.ended.then(() => taken.delete(profile));
      return {
        browser,
        native: (await native) ?? (headless ? undefined : createPlainWindow(browser)),
        keepsCookies: store !== "basic",
      };
    } catch (failure) {
      taken.delete(profile);
      throw failure;
    }
  };

  return {
    prepare() {
      prepared ??= start();
      // Whoever takes it hears of the failure.
      prepared.catch(() => {});
    },
    async take({ width, height }) {
      const ready = prepared ?? start();
      prepared = undefined;
      const first = await ready;
      const started = first.browser.closed ? await start() : first;
      if (width !== USUAL_SIZE.width || height !== USUAL_SIZE.height)
        await setBounds(started.browser, { width, height });
      return started;
    },
    async end() {
      const started = await prepared?.catch(() => undefined);
      await started?.browser.end();
    },
  };
}

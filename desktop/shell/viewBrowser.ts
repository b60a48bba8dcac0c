/** The agent browser's partition: a browser without a window, with a profile and a way out of its own. */
import { lookup } from "node:dns/promises";
import type { Socket } from "node:net";
import type { Session, ShellWindow, View } from "#core/shell/types.ts";
import { sharePending } from "#node/queue.ts";
import { type Browser, type PasswordStore, startBrowser } from "./browser.ts";
import type { Target } from "./frames.ts";
import { createNames } from "./names.ts";
import { startProxy, type WayOut } from "./proxy.ts";
import { createPartition } from "./session.ts";
import { createView, type ViewControl } from "./view.ts";
import type { WindowControl } from "./window.ts";

/** How names are looked up and connections made, for pages that exist only in a test. */
export interface Network {
  /**
   * Gives the addresses of a host, all of them where it has several.
   */
  resolve(host: string): Promise<string[]>;
  connect?(port: number, address: string): Socket;
}

export interface ViewBrowserOptions {
  /** Name of the partition's profile. */
  profile: string;
  paths: { userData: string };
  chromium?: string;
  network?: Network;
  /**
   * Asked each time a browser is started, not when the partition is made.
   */
  passwordStore: () => Promise<PasswordStore>;
  controlOf: (window: ShellWindow) => WindowControl | undefined;
}

export interface ViewBrowser {
  readonly session: Session;
  createView(pageId: number): View;
  end(): Promise<void>;
}

export const systemNetwork: Network = {
  // `all` makes the lookup return a list even for one address.
  resolve: async (host) => (await lookup(host, { all: true })).map(({ address }) => address),
};

/**
 * Making it starts no process. The browser comes with the first page, or when the partition asks
 * for it, and is started anew if the former one has closed.
 */
export function createViewBrowser(options: ViewBrowserOptions): ViewBrowser {
  const { profile, paths, chromium, network = systemNetwork, passwordStore, controlOf } = options;
  const names = createNames(network.resolve);
  const views = new Set<ViewControl>();
  // Stays set after the browser has closed, so its presence alone says nothing; `start` looks at
  // `closed` too.
  let running: { browser: Browser; proxy: WayOut } | undefined;
  let ended = false;

  const start = sharePending(async () => {
    if (running && !running.browser.closed) return running.browser;
    const proxy = await startProxy({ addressesOf: names.addressesOf, connect: network.connect });
    try {
      const browser = await startBrowser({
        userData: paths.userData,
        profile,
        chromium,
        headless: true,
        passwordStore: await passwordStore(),
        flags: [
          "--no-startup-window",
          // Web sockets prefer a SOCKS proxy. Ours speaks no SOCKS, so they fail instead of passing as https.
          `--proxy-server=${["http", "https", "socks"].map((kind) => `${kind}=127.0.0.1:${proxy.port}`).join(";")}`,
          "--proxy-bypass-list=<-loopback>",
          // Nothing may pass beside the proxy.
          "--disable-quic",
          "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
          // Newer versions of Chromium follow only this spelling.
          "--webrtc-ip-handling-policy=disable_non_proxied_udp",
          "--disable-features=LocalNetworkAccessChecks,AsyncDns,DnsOverHttps",
        ],
      });
      running = { browser, proxy };
      // The proxy lives exactly as long as its browser. A later start makes a new pair, with
      // another port.
      browser.onClosed(() => {
        proxy.close();
        partition.detach(browser);
      });
      await partition.attach(browser, pages, proxy.login);
      // When `end` comes during a start, `running` may still be undefined and there is nothing for
      // it to end. The browser is then ended here, as soon as it is attached.
      if (ended) await browser.end();
      return browser;
    } catch (failure) {
      // Without a browser no "closed" event would ever close this proxy.
      proxy.close();
      throw failure;
    }
  });
  const partition = createPartition({
    resolveHost: names.resolveHost,
    judge: names.judge,
    open: start,
  });
  // A view whose page isn't there yet adds nothing to the list. It is built on each call, so pages
  // that come and go are followed.
  const pages = () => [...views].flatMap((view) => view.requesting() ?? []);

  const open = async (size: { width: number; height: number }): Promise<Target> => {
    const connection = await start();
    const { targetId } = await connection.browser.send("Target.createTarget", {
      url: "about:blank",
      newWindow: true,
      ...size,
    });
    // `flatten` lets the page's session run over the browser's own connection, told apart by its
    // id.
    const { sessionId } = await connection.browser.send("Target.attachToTarget", { targetId, flatten: true });
    return { connection, session: connection.session(sessionId), targetId };
  };

  return {
    session: partition.session,
    createView(pageId) {
      const view: ViewControl = createView({
        pageId,
        open,
        controlOf,
        // Runs only when the view closes, by which time `view` has its value.
        onClosed: () => void views.delete(view),
      });
      views.add(view);
      return view;
    },
    async end() {
      // Set before the await, so that a start under way sees it.
      ended = true;
      await running?.browser.end();
    },
  };
}

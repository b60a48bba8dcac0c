/** What a window's page and a page of the agent browser have in common: loading, state, scripts, events. */
import { EventEmitter } from "node:events";
import type { LoadError, Page } from "#core/shell/types.ts";
import { pageGone } from "./client.ts";
import type { Target } from "./frames.ts";

export interface PageControl {
  readonly page: Page;
  /** Told of each document that the main frame is about to ask for: whether the core process wanted it. */
  commanded(url: string, navigation: string | undefined): boolean;
  /** Whether the core process is loading or reloading the page right now. */
  isCommanding(): boolean;
  /** The page's own wish to go elsewhere. */
  mayNavigate(e: { url: string; isMainFrame: boolean }): boolean;
  openWindow(url: string): void;
  destroy(): void;
}

export interface PageOptions {
  pageId: number;
  /** The browser's page, ready for its first load. */
  target: Promise<Target>;
  toPublic: (url: string) => string;
  /** The address to load for a target; undefined for a file that is not the application's. */
  toBrowser: (target: { file: string } | { url: string }) => string | undefined;
}

const LOAD_CODES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_ACCESS_DENIED: -10,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_CSP: -30,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_FAILED: -104,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_EMPTY_RESPONSE: -324,
  ERR_FILE_NOT_FOUND: -6,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_INVALID_URL: -300,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_TIMED_OUT: -7,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
};
const ERR_FAILED = -2;

const loadError = (text: string): Error & LoadError => {
  const description = text.replace(/^net::/, "");
  return Object.assign(new Error(description), {
    code: LOAD_CODES[description] ?? ERR_FAILED,
    description,
  });
};

/** The failure's own message, without the stack that the protocol puts behind it. */
async function scriptFailure(
  { session }: Target,
  details: { text: string; exception?: { objectId?: string; value?: unknown } },
): Promise<Error> {
  const { objectId, value } = details.exception ?? {};
  if (!objectId) return new Error(value === undefined ? details.text : String(value));
  const { result } = await session.send("Runtime.callFunctionOn", {
    objectId,
    functionDeclaration: "function () { return String(this.message ?? this); }",
    returnByValue: true,
  });
  return new Error(String(result.value));
}

export function createPage({ pageId, target, toPublic, toBrowser }: PageOptions): PageControl {
  const events = new EventEmitter().setMaxListeners(0);
  const state = { url: "about:blank", title: "", loading: false, destroyed: false };
  let mayNavigate: (e: { url: string; isMainFrame: boolean }) => boolean = () => true;
  let openWindow = (_url: string) => {};
  /** What the main frame shows, in the browser's words. */
  let document = { url: "", loaderId: "" };
  let commands = 0;
  let wanted: string | undefined;
  let wantedNavigation: string | undefined;

  const withoutFragment = (url: string) => url.split("#")[0];
  const destroy = () => {
    if (state.destroyed) return;
    state.destroyed = true;
    events.emit("destroyed");
  };

  void target.then(({ connection, session, targetId }) => {
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId !== targetId) return;
      state.loading = true;
      events.emit("load-start");
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== targetId) return;
      state.loading = false;
      events.emit("load-stop");
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== targetId) return;
      document = { url: frame.url, loaderId: frame.loaderId };
      state.url = toPublic(frame.url + (frame.urlFragment ?? ""));
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === targetId) state.url = toPublic(url);
    });
    session.on("Page.domContentEventFired", () => events.emit("dom-ready"));
    session.on("Runtime.consoleAPICalled", ({ type, args }) => {
      const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(" ");
      events.emit("console", type, text);
    });
    session.on("Runtime.exceptionThrown", ({ exceptionDetails: { exception, text } }) =>
      events.emit("console", "error", exception?.description ?? text),
    );
    session.on("Log.entryAdded", ({ entry: { level, text, url } }) => {
      // Said of the shell's own limits for pages, which no page can lift.
      if (text.startsWith("An iframe which has both allow-scripts and allow-same-origin")) return;
      events.emit("console", level, url ? `${text} (${toPublic(url)})` : text);
    });
    session.on("Page.domContentEventFired", readTitle);
    session.on("Page.frameStoppedLoading", readTitle);
    connection.browser.on("Target.targetDestroyed", (gone) => {
      if (gone.targetId === targetId) destroy();
    });
    connection.onClosed(destroy);
  }, destroy);

  /** The browser has no event for a new title, so it is read when the page has done something. */
  const readTitle = () =>
    target
      .then(({ connection, targetId }) => connection.browser.send("Target.getTargetInfo", { targetId }))
      .then(
        ({ targetInfo }) => {
          state.title = targetInfo.title;
        },
        () => {},
      );

  /** Resolves with the load of the document that `start` asks for; rejects when another one takes its place. */
  const command = async (
    start: (target: Target) => Promise<{ loaderId?: string; errorText?: string }>,
  ): Promise<void> => {
    const ready = await target;
    const { session, targetId } = ready;
    const loaded = new Set<string>();
    const committed: string[] = [];
    let check = () => {};
    const offs = [
      session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
        if (frameId !== targetId || name !== "load") return;
        loaded.add(loaderId);
        check();
      }),
      session.on("Page.frameNavigated", ({ frame }) => {
        if (frame.id !== targetId) return;
        committed.push(frame.loaderId);
        check();
      }),
      session.on("Page.frameStoppedLoading", () => check()),
    ];
    const lost = new Promise<never>((_, reject) => {
      offs.push(session.on("Inspector.targetCrashed", () => reject(pageGone())));
    });
    commands += 1;
    try {
      const { loaderId, errorText } = await Promise.race([start(ready), lost]);
      if (errorText) throw loadError(errorText);
      // Only the fragment changed.
      if (loaderId === undefined) return;
      // Documents that came before the wanted one were on their way already, such as a new window's first.
      const own = committed.indexOf(loaderId);
      committed.splice(0, own === -1 ? committed.length : own);
      const done = new Promise<void>((resolve, reject) => {
        check = () => {
          if (loaded.has(loaderId) && !state.loading) resolve();
          else if (committed.some((id) => id !== loaderId)) reject(loadError("ERR_ABORTED"));
        };
        offs.push(onDestroyed(() => reject(loadError("ERR_ABORTED"))));
        check();
      });
      await Promise.race([done, lost]);
      await readTitle();
    } catch (failure) {
      if (failure instanceof Error && "description" in failure) events.emit("load-failed", failure);
      throw failure;
    } finally {
      commands -= 1;
      wanted = undefined;
      for (const off of offs) off();
    }
  };
  const onDestroyed = (listener: () => void) => {
    events.once("destroyed", listener);
    return () => void events.off("destroyed", listener);
  };

  const page: Page = {
    pageId,
    url: () => state.url,
    title: () => state.title,
    loading: () => state.loading,
    destroyed: () => state.destroyed,
    load: (where) =>
      command(async ({ session }) => {
        const url = toBrowser(where);
        if (url === undefined) throw loadError("ERR_ACCESS_DENIED");
        wanted = url;
        return session.send("Page.navigate", { url });
      }),
    reload: () =>
      command(async ({ session, targetId }) => {
        const { url, loaderId: old } = document;
        wanted = url;
        const begun = new Promise<string>((resolve, reject) => {
          const off = session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
            if (frameId !== targetId || name !== "init" || loaderId === old) return;
            off();
            resolve(loaderId);
          });
          onDestroyed(() => reject(loadError("ERR_ABORTED")));
        });
        // Nobody waits for it when the reload itself fails.
        begun.catch(() => {});
        await session.send("Page.reload");
        return { loaderId: await begun };
      }),
    async evaluate<T>(script: string, world?: number) {
      const ready = await target;
      const { session, targetId } = ready;
      // Asked for again at each call: the same name gives the same world until the page changes.
      const isolated =
        world === undefined
          ? undefined
          : await session.send("Page.createIsolatedWorld", {
              frameId: targetId,
              worldName: `world-${world}`,
            });
      const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
        expression: script,
        awaitPromise: true,
        returnByValue: true,
        ...(isolated ? { contextId: isolated.executionContextId } : {}),
      });
      void readTitle();
      if (exceptionDetails) throw await scriptFailure(ready, exceptionDetails);
      return result.value as T;
    },
    onWindowOpen(f) {
      openWindow = f;
    },
    onNavigate(f) {
      mayNavigate = f;
    },
    on(event: string, listener: (...args: never[]) => void) {
      events.on(event, listener as (...args: unknown[]) => void);
      return () => void events.off(event, listener as (...args: unknown[]) => void);
    },
  };

  return {
    page,
    commanded(url, navigation) {
      if (wanted !== undefined && withoutFragment(url) === withoutFragment(wanted)) {
        wanted = undefined;
        wantedNavigation = navigation;
      }
      // The redirects of a navigation keep its number.
      return navigation !== undefined && navigation === wantedNavigation;
    },
    isCommanding: () => commands > 0,
    mayNavigate: ({ url, isMainFrame }) => mayNavigate({ url: toPublic(url), isMainFrame }),
    openWindow: (url) => openWindow(toPublic(url)),
    destroy,
  };
}

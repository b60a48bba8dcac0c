/** The application's window: one browser process for each life of it. */
import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { Sender, ShellWindow, WindowOptions } from "#core/shell/types.ts";
import { type Bridge, installBridge } from "./bridge.ts";
import type { Browser } from "./browser.ts";
import { browserGone } from "./client.ts";
import { createFrames, type Frames, type PartType, type Target } from "./frames.ts";
import { watchGraphics } from "./graphics.ts";
import { type Origins, pathOf } from "./origin.ts";
import { type GuardReport, guard } from "./page/guard.ts";
import { callText } from "./page/source.ts";
import { createPage } from "./page.ts";
import type { Partition, RequestingPage } from "./session.ts";
import type { StartedBrowser } from "./windowBrowser.ts";
import type { NativeWindow } from "./x11.ts";

export interface WindowParts {
  pageId: number;
  options: WindowOptions;
  start: () => Promise<StartedBrowser>;
  origins: Origins;
  partition: Partition;
  call: (channel: string, sender: Sender, payload: unknown) => unknown;
  /** Told of a process that was lost: the page's, or another one of its browser. */
  onGone: (type: string, reason: string) => void;
  onClosed: () => void;
}

export interface WindowControl extends ShellWindow {
  /** Closes without a question and resolves when the browser has ended. */
  end(): Promise<void>;
  /** The system's number of the window, for dialogs that belong to it. */
  nativeId(): number | undefined;
  readonly target: Promise<Target>;
}

const GUARD = "guard";
const GUARD_BINDING = "corvaneGuard";

/** The browser may answer before it has opened its page, and it announces none yet. */
async function firstPage({ browser }: Browser): Promise<string> {
  for (;;) {
    const { targetInfos } = await browser.send("Target.getTargets");
    const page = targetInfos.find(({ type }) => type === "page");
    if (page) return page.targetId;
    await sleep(20);
  }
}

export function createWindow(parts: WindowParts): WindowControl {
  const { pageId, options, origins, partition } = parts;
  const events = new EventEmitter().setMaxListeners(0);
  const state = { width: options.width, height: options.height, focused: false, hidden: false, shown: false };
  let mayClose = () => true;
  let closing = false;
  let leaving = false;
  let bridge: Bridge | undefined;
  let browser: Browser | undefined;
  let native: NativeWindow | undefined;
  let keepsCookies = true;

  const heard = (report: GuardReport, frameId: string, part: Target["session"], main: string) => {
    if ("open" in report) return control.openWindow(report.open);
    if ("navigate" in report) {
      const isMainFrame = frameId === main;
      if (!control.mayNavigate({ url: report.navigate, isMainFrame })) return;
      part.send("Page.navigate", { url: report.navigate, frameId }).catch(() => {});
      return;
    }
    const resized = state.width !== report.width || state.height !== report.height;
    Object.assign(state, report);
    if (!resized) return;
    native?.resized?.(report.width, report.height);
    events.emit("resize");
  };

  /** The rules that hold for the page and for every frame of it. */
  const protect = (frames: Frames, main: string) => async (part: Target["session"], type: PartType) => {
    part.on("Network.webSocketCreated", ({ url }) => partition.noteSocket(url, pageId));
    const network = part
      .send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
      .catch(() => {});
    if (type === "worker") return network;
    const contexts = new Map<number, string>();
    part.on("Runtime.executionContextCreated", ({ context }) => {
      const frameId = (context.auxData as { frameId?: string } | undefined)?.frameId;
      if (context.name === GUARD && frameId) contexts.set(context.id, frameId);
    });
    part.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const frameId = contexts.get(executionContextId);
      if (name === GUARD_BINDING && frameId && frames.has(frameId))
        heard(JSON.parse(payload) as GuardReport, frameId, part, main);
    });
    part.on("Page.windowOpen", ({ url }) => control.openWindow(url));
    await Promise.all([
      network,
      part.send("Runtime.enable"),
      part.send("Runtime.addBinding", { name: GUARD_BINDING, executionContextName: GUARD }),
      part.send("Page.addScriptToEvaluateOnNewDocument", {
        worldName: GUARD,
        source: callText(guard, GUARD_BINDING),
      }),
    ]);
  };

  /** Cookies that the browser can't encrypt must not stay on the disk. */
  const forget = async () => {
    if (!keepsCookies) await browser?.browser.send("Storage.clearCookies", {}).catch(() => {});
  };

  /** The browser asks whether the page may be left: for a close, and for loads that the core process wants. */
  const answerLeaving = ({ session }: Target) => {
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      const isLoad = control.isCommanding();
      const accept = closing || isLoad || mayClose();
      leaving = accept && !isLoad;
      void (leaving ? forget() : Promise.resolve())
        .then(() => session.send("Page.handleJavaScriptDialog", { accept }))
        .catch(() => {});
    });
    // Without a gesture of the user the browser closes a page without asking it.
    session.on("Page.loadEventFired", () => {
      session.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    });
  };

  /** The first paint of the real page; the browser's empty start page has none that counts. */
  const awaitFirstFrame = ({ session, targetId }: Target) => {
    let loader: string | undefined;
    const start = session.on("Page.loadEventFired", () => {
      if (!loader) return;
      start();
      // Nothing may lead back to the start page.
      session.send("Page.resetNavigationHistory").catch(() => {});
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === targetId && !frame.url.startsWith("data:")) loader = frame.loaderId;
    });
    const off = session.on("Page.lifecycleEvent", ({ frameId, name, loaderId }) => {
      if (frameId !== targetId || name !== "firstPaint" || loaderId !== loader) return;
      off();
      events.emit("first-frame");
    });
  };

  const mayLoad: RequestingPage["mayLoad"] = (document) =>
    (document.isMainFrame && control.commanded(document.url, document.navigation)) ||
    control.mayNavigate(document);

  const begin = async (): Promise<Target> => {
    const started = await parts.start();
    ({ browser, native, keepsCookies } = started);
    const connection = started.browser;
    connection.onClosed(gone);
    if (closing) {
      await connection.end();
      throw browserGone();
    }
    native?.setMinimumSize(options.minWidth, options.minHeight);
    const root = connection.browser;
    const targetId = await firstPage(connection);
    const { sessionId } = await root.send("Target.attachToTarget", { targetId, flatten: true });
    const target = { connection, session: connection.session(sessionId), targetId };
    const { session } = target;
    const frames = createFrames(target);
    answerLeaving(target);
    awaitFirstFrame(target);
    watchGraphics(connection, () => parts.onGone("GPU", "unknown"));
    session.on("Inspector.targetCrashed", () => {
      parts.onGone("renderer", "crashed");
      events.emit("page-gone");
    });
    const page: RequestingPage = { pageId, targetId, owns: () => true, mayLoad };
    // All at once, each in its order: the page is shown only after the last answer.
    [, , bridge] = await Promise.all([
      partition.attach(connection, () => [page]),
      frames.follow(protect(frames, targetId)),
      installBridge({
        target,
        frames,
        pageId,
        isolationScript: options.isolationScript,
        toPublic: origins.toPublic,
        call: parts.call,
      }),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Log.enable"),
    ]);
    return target;
  };

  let isGone = false;
  const gone = () => {
    if (isGone) return;
    isGone = true;
    control.destroy();
    if (browser) partition.detach(browser);
    if (browser && !closing && !leaving) parts.onGone("browser", "killed");
    events.emit("closed");
    parts.onClosed();
  };

  const target = begin();
  const control = createPage({
    pageId,
    target,
    toPublic: origins.toPublic,
    toBrowser: (where) => ("url" in where ? where.url : origins.toBrowser(pathOf(where.file))),
  });
  target.catch(gone);

  const end = async () => {
    closing = true;
    // A browser that answers nothing any more must not keep the application open.
    await Promise.race([target.then(forget, () => {}), sleep(3_000, undefined, { ref: false })]);
    await browser?.end();
    gone();
  };

  return Object.assign(control.page, {
    target,
    end,
    nativeId: () => native?.id,
    show() {
      state.shown = true;
      native?.show();
      native?.focus();
    },
    hide() {
      state.shown = false;
      state.focused = false;
      native?.hide();
    },
    focus() {
      native?.focus();
      // After it was minimised, the browser takes the focus only on its own word.
      target.then(({ session }) => session.send("Page.bringToFront")).catch(() => {});
    },
    restore: () => native?.show(),
    close: () => void end(),
    visible: () => state.shown,
    focused: () => state.shown && state.focused,
    minimised: () => state.shown && state.hidden,
    contentSize: () => ({ width: state.width, height: state.height }),
    async capture() {
      const { session } = await target;
      const { data } = await session.send("Page.captureScreenshot", { format: "png" });
      return new Uint8Array(Buffer.from(data, "base64"));
    },
    send(channel: string, payload: unknown) {
      if (control.page.destroyed()) throw browserGone();
      bridge?.send(channel, payload);
    },
    onWindow(event: string, f: () => void) {
      events.on(event, f);
      return () => void events.off(event, f);
    },
    onClose(f: () => boolean) {
      mayClose = f;
    },
  });
}

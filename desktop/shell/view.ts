/**
 * One page of the agent browser. It runs in a browser of its own without a window; what the user sees in the
 * pane is its picture, and what the user does there is sent back to it.
 */
import { cutText } from "#common/normalise.ts";
import type { Rect, ShellWindow, View } from "#core/shell/types.ts";
import { createFrames, type Target } from "./frames.ts";
import { keepPostedForms } from "./page/forms.ts";
import { createPane, type PaneInput } from "./page/pane.ts";
import { callText } from "./page/source.ts";
import { createPage } from "./page.ts";
import type { RequestingPage } from "./session.ts";
import type { WindowControl } from "./window.ts";

export interface ViewOptions {
  pageId: number;
  /** Makes an empty page of the given size in the partition's browser. */
  open: (size: { width: number; height: number }) => Promise<Target>;
  /** The window that shows the pane, as this shell made it. */
  controlOf: (window: ShellWindow) => WindowControl | undefined;
  onClosed: () => void;
}

export interface ViewControl extends View {
  /** How the partition knows the page's requests; undefined until the page is there. */
  requesting(): RequestingPage | undefined;
}

/**
 * The binding is offered only to worlds of this name, so the window's own scripts don't get it.
 */
const PANE_WORLD = "pane";
const PANE_BINDING = "corvanePane";
/** A page can go on asking. */
const MOST_DIALOGS = 5;
/**
 * Stands in until `size` learns the bounds of a pane.
 */
const FIRST_SIZE = { width: 560, height: 424 };
/** Lists of choices open in a window of the system, which no picture shows; this draws them in the page. */
const LISTS_IN_PAGE = "select, ::picker(select) { appearance: base-select }";

/**
 * Joins two pages: the hidden one behind `target`, and the window's page that holds the pane.
 * Frames go from the first to the second through `inPane`, and input comes back through the
 * binding to `take`. Opening starts at once, whether or not a window shows the view.
 */
export function createView({ pageId, open, controlOf, onClosed }: ViewOptions): ViewControl {
  // Serves both as the global variable of the pane in the window and as the sender's name in its
  // messages: page 7 has `pane7`. Several views can therefore share one window.
  const name = `pane${pageId}`;
  let requesting: RequestingPage | undefined;
  let shown: { window: WindowControl; bounds: Rect; off: () => void } | undefined;
  // The style sheet's id as a promise, so that calls that overlap make one sheet between them.
  let lists: Promise<string> | undefined;

  let dialogs: string[] = [];
  // Keeps the latest notes only: a sixth dialog pushes out the first. The list is replaced and not
  // changed in place, so an array handed out by `takeDialogs` stays as it was.
  const noteDialog = (message: string, accepted: boolean) => {
    const text = cutText(message, 1_000);
    const said = accepted
      ? `The page said: ${text}`
      : `The page asked: ${text} It got the answer "Cancel", as always in this browser.`;
    dialogs = [...dialogs, said].slice(-MOST_DIALOGS);
  };

  // Runs before `control`, `inPane` and `quietly` below are initialised. That works because they
  // are used only in handlers set up after the first await; using them before it would throw.
  const begin = async (): Promise<Target> => {
    const target = await open(FIRST_SIZE);
    const { session, targetId } = target;
    const frames = createFrames(target);
    // Set before the commands below, so the partition can already match the page's requests while
    // they are under way.
    requesting = {
      pageId,
      targetId,
      owns: frames.has,
      mayLoad: () => true,
    };
    // If one of these fails, `target` rejects and the control is destroyed.
    await Promise.all([
      frames.follow(async (part, type) => {
        if (type === "worker") return;
        part.on("Page.windowOpen", ({ url }) => control.openWindow(url));
        // No picture shows the browser's own dialogs, and the page stands still until they are answered.
        part.on("Page.javascriptDialogOpening", ({ type: kind, message }) => {
          // Alerts and questions about leaving are accepted, so neither can hold the page.
          // "confirm" and "prompt" are refused. Leaving is the one kind that isn't noted.
          const accept = kind === "alert" || kind === "beforeunload";
          if (kind !== "beforeunload") noteDialog(message, accept);
          quietly(part.send("Page.handleJavaScriptDialog", { accept }));
        });
        await part.send("Page.addScriptToEvaluateOnNewDocument", {
          source: callText(keepPostedForms),
          worldName: PANE_WORLD,
        });
      }),
      session.send("Runtime.enable"),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      // The page can't know that nobody sees it.
      session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
      session.send("Emulation.setDeviceMetricsOverride", {
        ...FIRST_SIZE,
        deviceScaleFactor: 1,
        mobile: false,
      }),
    ]);
    session.on("Page.screencastFrame", ({ data, sessionId }) => {
      // The browser holds back frames until earlier ones are acknowledged. Hence the `finally`: a
      // frame that couldn't be drawn, or that no window shows, must be acknowledged too, or the
      // picture would stand still.
      void inPane(`${name}.draw(${JSON.stringify(data)})`).finally(() =>
        session.send("Page.screencastFrameAck", { sessionId }).catch(() => {}),
      );
    });
    return target;
  };

  const target = begin();
  const control = createPage({
    pageId,
    target,
    toPublic: (url) => url,
    toBrowser: (where) => ("url" in where ? where.url : undefined),
  });
  target.catch(() => control.destroy());

  /** Runs a script in the isolated world of the window's page that holds the panes. */
  const inPane = async (script: string): Promise<void> => {
    // `shown` is read before the first pause, so a script started just before `detach` clears it
    // still reaches the old window. Without a window the script is dropped silently.
    const window = await shown?.window.target;
    if (!window) return;
    const { session, targetId } = window;
    // Asked for on each call, since a new document has new contexts. Within one document the same
    // name leads to the same globals, which is how a later script finds `pane7` again.
    const world = await session.send("Page.createIsolatedWorld", {
      frameId: targetId,
      worldName: PANE_WORLD,
    });
    await session.send("Runtime.evaluate", {
      expression: script,
      contextId: world.executionContextId,
      awaitPromise: true,
    });
  };
  // For work whose page or window may go at any moment; its failure concerns nobody and must not
  // become an unhandled rejection.
  const quietly = (task: Promise<unknown>) => void task.catch(() => {});

  const showLists = async ({ session, targetId }: Target, inPage: boolean) => {
    // The CSS domain needs the DOM domain enabled first, so the order matters.
    lists ??= (async () => {
      await session.send("DOM.enable");
      await session.send("CSS.enable");
      return (await session.send("CSS.createStyleSheet", { frameId: targetId })).styleSheetId;
    })();
    const styleSheetId = await lists;
    // Losing the focus empties the sheet but keeps it, so the page goes back to its own look.
    await session.send("CSS.setStyleSheetText", { styleSheetId, text: inPage ? LISTS_IN_PAGE : "" });
  };

  const take = async (input: PaneInput) => {
    const page = await target;
    const { session } = page;
    if (input.kind === "focus") {
      // The sheet goes with its document.
      if (input.focused) lists = undefined;
      await showLists(page, input.focused);
    } else if (input.kind === "text") await session.send("Input.insertText", { text: input.text });
    else if (input.kind === "composition")
      await session.send("Input.imeSetComposition", {
        text: input.text,
        selectionStart: input.text.length,
        selectionEnd: input.text.length,
      });
    else if (input.kind === "mouse") {
      // `kind` is the pane's own field; the rest already has the shape of the protocol's command.
      const { kind: _, ...event } = input;
      await session.send("Input.dispatchMouseEvent", event);
    } else {
      const { kind: _, ...event } = input;
      await session.send("Input.dispatchKeyEvent", event);
    }
  };

  const size = async ({ width, height }: Rect) => {
    const { session } = await target;
    // Taking the window's ratio makes the picture as fine as the screen that shows it: 400 by 300
    // at a ratio of 2 is rendered with 800 by 600 pixels. Without a window it is 1. The sides are
    // kept at 1 or more because a zero would lift the override; a width of 0.4 rounds to 0 and
    // becomes 1.
    const deviceScaleFactor = (await shown?.window.evaluate<number>("devicePixelRatio")) ?? 1;
    await session.send("Emulation.setDeviceMetricsOverride", {
      width: Math.max(1, Math.round(width)),
      height: Math.max(1, Math.round(height)),
      deviceScaleFactor,
      mobile: false,
    });
  };

  // Runs on attaching and again for each new document of the window. The binding comes before the
  // pane that calls it, and the pane before its placing; the screencast starts last, when there is
  // something to draw on. An existing pane is kept.
  const show = async () => {
    if (!shown) return;
    const { bounds, window } = shown;
    const { session: page } = await window.target;
    await page.send("Runtime.addBinding", { name: PANE_BINDING, executionContextName: PANE_WORLD });
    await inPane(`if (!globalThis.${name}) ${callText(createPane, name, PANE_BINDING)}`);
    await inPane(`${name}.place(${JSON.stringify(bounds)})`);
    await size(bounds);
    const { session } = await target;
    await session.send("Page.startScreencast", { format: "jpeg", quality: 80, everyNthFrame: 1 });
  };

  const detach = () => {
    if (!shown) return;
    // Must come before `shown` is cleared, because `inPane` finds the window through it.
    quietly(inPane(`globalThis.${name}?.remove()`));
    shown.off();
    shown = undefined;
    quietly(target.then(({ session }) => session.send("Page.stopScreencast")));
  };

  const attach = (wanted: ShellWindow, bounds: Rect) => {
    const window = controlOf(wanted);
    // Attaching to the window that already shows the pane changes nothing, not even the bounds;
    // those move through `setBounds`. Another window first loses the pane, so it is in one window
    // at a time.
    if (!window || shown?.window === window) return;
    detach();
    // A new document of the window has no panes yet.
    const again = window.on("dom-ready", () => quietly(show()));
    let off = () => {};
    shown = {
      window,
      bounds,
      // Reads `off` when called, not now, because the real one arrives only with the window's
      // target.
      off() {
        again();
        off();
      },
    };
    quietly(
      window.target.then(({ session }) => {
        off = session.on("Runtime.bindingCalled", ({ name: called, payload }) => {
          if (called !== PANE_BINDING) return;
          const { pane, input } = JSON.parse(payload) as { pane: string; input: PaneInput };
          // Every view on the window hears the calls of all its panes, so each takes only those
          // that carry its own name.
          if (pane === name) quietly(take(input));
        });
      }),
    );
    quietly(show());
  };

  // Adds to the page object itself and returns it, so `control.page` and the view are one object.
  return Object.assign(control.page, {
    requesting: () => requesting,
    attach,
    setBounds(bounds: Rect) {
      if (!shown) return;
      // Stored as well as sent, so that a new document of the window gets its pane at the latest
      // place.
      shown.bounds = bounds;
      quietly(inPane(`globalThis.${name}?.place(${JSON.stringify(bounds)})`).then(() => size(bounds)));
    },
    detach,
    focus: () => quietly(inPane(`globalThis.${name}?.focus()`)),
    // Hands the notes over once; a second call gets an empty list until the page shows another
    // dialog.
    takeDialogs() {
      const taken = dialogs;
      dialogs = [];
      return taken;
    },
    close() {
      // A second call does nothing. The first detaches before it destroys, then closes the target
      // through the browser's connection, waiting for it if it is still being opened.
      if (control.page.destroyed()) return;
      detach();
      control.destroy();
      onClosed();
      quietly(
        target.then(({ connection, targetId }) =>
          connection.browser.send("Target.closeTarget", { targetId }),
        ),
      );
    },
  });
}

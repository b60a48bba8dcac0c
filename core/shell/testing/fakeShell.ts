/**
 * A desktop shell in memory, for tests of the code that runs on one: it does nothing by itself, remembers
 * what it was asked for, and plays the part of the user and the page when a test tells it to.
 */
import { tmpdir } from "node:os";
import { pathToFileURL } from "node:url";
import type {
  LoadError,
  OutgoingRequest,
  Page,
  Rect,
  Sender,
  Session,
  Shell,
  ShellWindow,
  View,
  WindowOptions,
} from "../types.ts";

/**
 * With never[] as its parameters, a listener of any signature can be stored here; the price is the
 * cast in fire, where nothing checks that the arguments fit the event.
 */
type Listener = (...args: never[]) => void;

/**
 * Listeners are kept in a Set for each event, so a function added twice for one event is called
 * once, and the first of its two off functions removes it for both.
 */
function createListeners() {
  const lists = new Map<string, Set<Listener>>();
  return {
    add(event: string, listener: Listener) {
      const list = lists.get(event) ?? new Set();
      lists.set(event, list.add(listener));
      // The off function holds the Set itself, so calling it again does no harm.
      return () => void list.delete(listener);
    },
    fire(event: string, ...args: unknown[]) {
      // The copy fixes who is called in this round: a listener that adds or removes others while
      // it runs changes the next round, not this one. Results are dropped, so a promise from a
      // listener is not awaited, and a listener that throws keeps the later ones from being
      // called.
      for (const listener of [...(lists.get(event) ?? [])]) listener(...(args as never[]));
    },
  };
}

export interface FakePage extends Page {
  readonly scripts: string[];
  /** Answers `evaluate`; throw to play a failing page. */
  runScript: (script: string) => unknown;
  firePage(event: "load-start" | "load-stop" | "dom-ready"): void;
  firePage(event: "load-failed", failure: LoadError): void;
  firePage(event: "console", level: string, text: string): void;
  /** A navigation that the page starts: whether it may go ahead. */
  navigate(url: string, isMainFrame?: boolean): boolean;
  openWindow(url: string): void;
  setLoading(loading: boolean): void;
  destroy(): void;
}

export interface FakeWindow extends FakePage, ShellWindow {
  readonly options: WindowOptions;
  readonly sent: { channel: string; payload: unknown }[];
  fireWindow(event: "first-frame" | "resize" | "page-gone"): void;
  /** The user's click on the close control: whether the window closed. */
  userClose(): boolean;
  minimise(): void;
}

export interface FakeView extends FakePage, View {
  readonly bounds: Rect | null;
}

export interface FakeSession extends Session {
  /** Whether the request may leave. */
  request(request: Partial<OutgoingRequest> & { url: string }): Promise<boolean>;
  headersOf(url: string, headers?: [string, string][]): [string, string][];
  permits(permission: string, media?: ("audio" | "video")[]): boolean;
  readonly hosts: Map<string, string[]>;
}

/**
 * The state that windows and views have in common. It hands out add and fire beside the page, so
 * that a window can keep its own events in the same lists; the prefixes "page:" and "window:" hold
 * the two kinds apart.
 */
function createFakePage(pageId: number) {
  const { add, fire } = createListeners();
  const scripts: string[] = [];
  let address = "about:blank";
  let isLoading = false;
  let isDestroyed = false;
  // Until the code under test sets a rule, a navigation may go ahead.
  let onNavigate: (e: { url: string; isMainFrame: boolean }) => boolean = () => true;
  let onWindowOpen: (url: string) => void = () => {};
  const page = {
    pageId,
    scripts,
    runScript: (_script: string): unknown => undefined,
    url: () => address,
    title: () => "",
    loading: () => isLoading,
    destroyed: () => isDestroyed,
    async load(target: { file: string } | { url: string }) {
      address = "url" in target ? target.url : pathToFileURL(target.file).href;
    },
    async reload() {},
    async evaluate<T>(script: string) {
      // Noted before it runs, so a script that fails is in the list too. As the method is async, a
      // throw from runScript reaches the caller as a rejection.
      scripts.push(script);
      // Looked up on the page at each call, which is why a test can replace runScript at any time
      // by plain assignment.
      return page.runScript(script) as T;
    },
    onWindowOpen(f: typeof onWindowOpen) {
      onWindowOpen = f;
    },
    onNavigate(f: typeof onNavigate) {
      // There is one handler, not a list: a second call replaces the first.
      onNavigate = f;
    },
    on: (event: string, f: Listener) => add(`page:${event}`, f),
    firePage: (event: string, ...args: unknown[]) => fire(`page:${event}`, ...args),
    // This asks the handler and reports its answer; the address stays as it was even when the
    // answer is true.
    navigate: (url: string, isMainFrame = true) => onNavigate({ url, isMainFrame }),
    openWindow: (url: string) => onWindowOpen(url),
    setLoading(loading: boolean) {
      // The flag changes before the event, so a listener that asks loading() gets the new state.
      // The event fires even when the value was the same before.
      isLoading = loading;
      fire(`page:${loading ? "load-start" : "load-stop"}`);
    },
    destroy() {
      // Sets the flag and tells nobody. A window destroyed this way fires no "closed", and a later
      // close() on it does nothing.
      isDestroyed = true;
    },
  };
  return { page, add, fire };
}

function createFakeWindow(pageId: number, options: WindowOptions, closed: () => void): FakeWindow {
  const { page, add, fire } = createFakePage(pageId);
  const sent: FakeWindow["sent"] = [];
  const state = { visible: false, focused: false, minimised: false };
  let mayClose = () => true;
  const close = () => {
    // The page is marked as destroyed before the event fires, so a listener that calls close()
    // again stops here, and "closed" is told once.
    if (page.destroyed()) return;
    page.destroy();
    fire("window:closed");
    // Comes last, when this window already counts as destroyed: the shell's check for the last
    // window depends on that.
    closed();
  };
  // Object.assign extends the page itself and makes no second object, so close() above, evaluate
  // and the test all work on the same state.
  return Object.assign(page, {
    options,
    sent,
    show: () => {
      state.visible = true;
    },
    // Hiding and minimising take the focus away, and neither show nor restore gives it back; that
    // needs a call of focus(). A minimised window still counts as visible.
    hide: () => {
      state.visible = false;
      state.focused = false;
    },
    focus: () => {
      state.focused = true;
    },
    restore: () => {
      state.minimised = false;
    },
    minimise: () => {
      state.minimised = true;
      state.focused = false;
    },
    close,
    visible: () => state.visible,
    focused: () => state.focused,
    minimised: () => state.minimised,
    contentSize: () => ({ width: options.width, height: options.height }),
    capture: async () => new Uint8Array([0x89, 0x50, 0x4e, 0x47]),
    send(channel: string, payload: unknown) {
      // Keeps the rule of ShellWindow.send, so that code which sends to a closed window fails in a
      // test as well.
      if (page.destroyed()) throw new Error("The page is gone.");
      sent.push({ channel, payload });
    },
    onWindow: (event: string, f: () => void) => add(`window:${event}`, f),
    fireWindow: (event: string) => fire(`window:${event}`),
    onClose(f: () => boolean) {
      mayClose = f;
    },
    userClose() {
      // Only the user's close asks the onClose handler; close() called by the program goes past
      // it. False from the handler leaves the window open, and the result is then false too.
      if (mayClose()) close();
      return page.destroyed();
    },
  }) as FakeWindow;
}

function createFakeView(pageId: number): FakeView {
  const { page } = createFakePage(pageId);
  let bounds: Rect | null = null;
  // A getter has to be defined separately: Object.assign would read it once and copy the null of
  // that moment, and later calls of attach and setBounds would not show.
  return Object.defineProperty(
    Object.assign(page, {
      attach: (_window: ShellWindow, at: Rect) => {
        bounds = at;
      },
      setBounds: (at: Rect) => {
        bounds = at;
      },
      detach: () => {
        bounds = null;
      },
      focus: () => {},
      close: () => page.destroy(),
      takeDialogs: (): string[] => [],
    }),
    "bounds",
    { get: () => bounds },
  ) as FakeView;
}

function createFakeSession(): FakeSession {
  let beforeRequest: ((r: OutgoingRequest) => boolean | Promise<boolean>) | null = null;
  let responseHeaders: ((url: string, headers: [string, string][]) => [string, string][]) | null = null;
  let permissions: (permission: string, media: ("audio" | "video")[]) => boolean = () => true;
  const hosts = new Map<string, string[]>();
  return {
    hosts,
    onBeforeRequest: (f) => {
      beforeRequest = f;
    },
    setServiceAccess: () => {},
    onResponseHeaders: (f) => {
      responseHeaders = f;
    },
    setPermissions: async (f) => {
      permissions = f;
    },
    denyDownloads: async () => {},
    // A test fills hosts with the addresses it wants; a host that is not there resolves to an
    // empty list.
    resolveHost: async (host) => hosts.get(host) ?? [],
    clearStorage: async () => {},
    clearCache: async () => {},
    // The fields of the test come last and win over the defaults. Without a handler the optional
    // call gives undefined, which becomes true; a handler's false is not nullish and stays false.
    request: async (r) =>
      (await beforeRequest?.({ method: "GET", pageId: 1, isMainFrame: false, ...r })) ?? true,
    // Without a handler the headers come back as they were given.
    headersOf: (url, headers = []) => responseHeaders?.(url, headers) ?? headers,
    permits: (permission, media = []) => permissions(permission, media),
  };
}

type ShellEvent =
  | "second-instance"
  | "open-url"
  | "activate"
  | "before-quit"
  | "all-windows-closed"
  | "suspend"
  | "resume"
  | "page-gone"
  | "child-gone";

export interface FakeShell extends Shell {
  readonly paths: { application: string; resources: string; userData: string };
  readonly created: FakeWindow[];
  readonly views: FakeView[];
  /** What left for the system: addresses opened, notifications shown, shortcuts held, schemes registered. */
  readonly external: string[];
  readonly shown: { title: string; body: string; onClick?: () => void }[];
  readonly held: Map<string, () => void>;
  readonly schemes: { scheme: string; command: string[] }[];
  readonly dialogs: { kind: "open" | "save" | "warning" | "error"; options: unknown }[];
  readonly quits: number;
  /** What the user answers to the next dialogs. */
  answers: { open: string[] | null; save: string | null; warning: 0 | 1 };
  fire(event: ShellEvent, detail?: unknown): void;
  /** For tests to which its options don't matter. */
  openWindow(): FakeWindow;
  /** A call from a page; without a sender, from the main frame of the newest window. */
  call(channel: string, payload?: unknown, sender?: Partial<Sender>): Promise<unknown>;
  session(partition?: `persist:${string}`): FakeSession;
}

export interface FakeShellOptions {
  packaged?: boolean;
  storeManaged?: boolean;
  developmentLaunch?: boolean;
  userData?: string;
  application?: string;
  resources?: string;
  online?: boolean;
  /** False: another instance holds the lock. */
  firstInstance?: boolean;
  notifications?: boolean;
  takenShortcuts?: string[];
  /**
   * When left out, the shell has no loginItems property at all, which is how code sees a system
   * without them.
   */
  loginItems?: Shell["loginItems"];
  ready?: Promise<void>;
}

export function createFakeShell(options: FakeShellOptions = {}): FakeShell {
  const { add, fire } = createListeners();
  const handlers = new Map<string, (sender: Sender, payload: unknown) => unknown>();
  const sessions = new Map<string, FakeSession>();
  const created: FakeWindow[] = [];
  const views: FakeView[] = [];
  const external: string[] = [];
  const shown: FakeShell["shown"] = [];
  const held: FakeShell["held"] = new Map();
  const schemes: FakeShell["schemes"] = [];
  const dialogs: FakeShell["dialogs"] = [];
  const answers: FakeShell["answers"] = { open: null, save: null, warning: 0 };
  const application = options.application ?? tmpdir();
  let pageCount = 0;
  let quits = 0;
  // Windows and views draw their ids from one counter that starts at 1, so no two pages of a shell
  // share an id.
  const createWindow = (windowOptions: WindowOptions) => {
    pageCount += 1;
    const window = createFakeWindow(pageCount, windowOptions, () => {
      // Closed windows stay in created, so this looks at all there ever were. Views don't count.
      if (created.every((each) => each.destroyed())) fire("all-windows-closed");
    });
    created.push(window);
    return window;
  };
  return {
    packaged: options.packaged ?? false,
    storeManaged: options.storeManaged ?? false,
    developmentLaunch: options.developmentLaunch ?? false,
    paths: {
      application,
      resources: options.resources ?? application,
      userData: options.userData ?? tmpdir(),
    },
    created,
    views,
    external,
    shown,
    held,
    schemes,
    dialogs,
    answers,
    // A getter, because a plain property would keep the 0 that it had when the shell was made.
    get quits() {
      return quits;
    },
    ready: () => options.ready ?? Promise.resolve(),
    quit() {
      quits += 1;
      // Fired for the first call alone, so a "before-quit" listener that calls quit() again does
      // not start an endless round. Nothing waits for the listeners, and the windows stay open.
      if (quits === 1) fire("before-quit");
    },
    on: add,
    fire,
    acquireInstanceLock: async () => options.firstInstance ?? true,
    async registerScheme(scheme, command) {
      schemes.push({ scheme, command });
      return true;
    },
    openExternal: async (url) => void external.push(url),
    online: () => options.online ?? true,
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`${channel} is handled already.`);
      handlers.set(channel, handler);
    },
    // Being async, it turns a missing handler or one that throws into a rejection. The newest
    // window serves as sender even if it has been closed, and without any window the page id is 0;
    // fields in sender replace these one by one.
    async call(channel, payload, sender) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing handles ${channel}.`);
      const page = created.at(-1);
      return handler(
        { pageId: page?.pageId ?? 0, isMainFrame: true, url: page?.url() ?? "", ...sender },
        payload,
      );
    },
    createWindow,
    openWindow: () =>
      createWindow({ title: "", width: 1, height: 1, minWidth: 1, minHeight: 1, isolationScript: "" }),
    windows: () => created.filter((window) => !window.destroyed()),
    // The same partition gives the same object, so a test reaches the handlers that the code under
    // test has set on it.
    session(partition) {
      const name = partition ?? "";
      const session = sessions.get(name) ?? createFakeSession();
      sessions.set(name, session);
      return session;
    },
    createView() {
      pageCount += 1;
      const view = createFakeView(pageCount);
      views.push(view);
      return view;
    },
    // Each dialog is noted before it is answered, and an answer stays in force until the test
    // changes it.
    async showOpen(o) {
      dialogs.push({ kind: "open", options: o });
      return answers.open;
    },
    async showSave(o) {
      dialogs.push({ kind: "save", options: o });
      return answers.save;
    },
    async showWarning(o) {
      dialogs.push({ kind: "warning", options: o });
      return answers.warning;
    },
    async showError(o) {
      dialogs.push({ kind: "error", options: o });
    },
    notifications: {
      supported: () => options.notifications ?? true,
      show: (notification) => void shown.push(notification),
    },
    shortcuts: {
      async register(accelerator, action) {
        // A taken shortcut is refused and its action is not kept. Registering a free one again
        // replaces the action.
        if (options.takenShortcuts?.includes(accelerator)) return false;
        held.set(accelerator, action);
        return true;
      },
      release: (accelerator) => void held.delete(accelerator),
    },
    ...(options.loginItems && { loginItems: options.loginItems }),
  };
}

/** The desktop shell as the core process sees it: window, pages, sessions and what the system offers. */
type Off = () => void;
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}
export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Shell {
  readonly packaged: boolean;
  readonly storeManaged: boolean;
  readonly developmentLaunch: boolean;
  readonly paths: { application: string; resources: string; userData: string }; // userData may be replaced while loading
  ready(): Promise<void>;
  quit(): void;
  on(event: "second-instance", f: (argv: string[]) => void): Off;
  on(event: "open-url", f: (url: string) => void): Off;
  on(event: "before-quit", f: () => void | Promise<void>): Off; // windows and process wait for it
  on(event: "activate" | "all-windows-closed" | "suspend" | "resume", f: () => void): Off;
  on(event: "page-gone" | "child-gone", f: (d: { type?: string; reason?: string }) => void): Off;
  acquireInstanceLock(argv: string[]): Promise<boolean>; // keyed to paths.userData; false: quit
  registerScheme(scheme: string, command: string[]): Promise<boolean>;
  openExternal(url: string): Promise<void>;
  online(): boolean;
  handle(channel: string, f: (sender: Sender, payload: unknown) => unknown): void; // absent payload: undefined; twice: throws
  createWindow(options: WindowOptions): ShellWindow; // returns at once, hidden
  windows(): ShellWindow[];
  session(partition?: `persist:${string}`): Session; // without a name: the window's own
  createView(partition: `persist:${string}`): View;
  showOpen(o: { title: string; kind: "file" | "folder"; filters?: FileFilter[] }): Promise<string[] | null>;
  showSave(o: { title: string; defaultName: string; filters?: FileFilter[] }): Promise<string | null>;
  showWarning(o: {
    title: string;
    message: string;
    detail: string;
    buttons: [cancel: string, go: string];
  }): Promise<0 | 1>;
  /** For a start that failed: what the user sees in place of a window. */
  showError(o: { title: string; message: string }): Promise<void>;
  readonly notifications: {
    supported(): boolean;
    show(o: { title: string; body: string; onClick?: () => void }): void;
  };
  readonly shortcuts: {
    register(accelerator: string, action: () => void): Promise<boolean>;
    release(accelerator: string): void;
  };
  readonly loginItems?: { get(): { openAtLogin: boolean }; set(o: { openAtLogin: boolean }): void }; // never on Linux
}

export interface Sender {
  pageId: number;
  isMainFrame: boolean;
  url: string;
} // filled in by the core, never by the page

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  isolationScript: string; // text; sees only IsolationApi as `shell`
}
export interface IsolationApi {
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  on(channel: string, f: (payload: unknown) => void): Off;
  expose(name: string, api: object): void; // frozen copy in the main frame's page
}

export interface Page {
  readonly pageId: number;
  url(): string;
  title(): string;
  loading(): boolean;
  destroyed(): boolean;
  load(target: { file: string } | { url: string }): Promise<void>; // rejects with LoadError
  reload(): Promise<void>; // resolves when loaded
  evaluate<T>(script: string, world?: number): Promise<T>; // without a world: the page's own
  onWindowOpen(f: (url: string) => void): void; // always denied; f only learns of it
  onNavigate(f: (e: { url: string; isMainFrame: boolean }) => boolean): void; // page-started; false cancels
  on(event: "load-start" | "load-stop" | "dom-ready", f: () => void): Off;
  on(event: "load-failed", f: (e: LoadError) => void): Off;
  on(event: "console", f: (level: string, text: string) => void): Off;
}
export interface LoadError {
  code: number;
  description: string;
}

export interface ShellWindow extends Page {
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  close(): void;
  visible(): boolean;
  focused(): boolean;
  minimised(): boolean;
  contentSize(): { width: number; height: number };
  capture(): Promise<Uint8Array>; // PNG
  send(channel: string, payload: unknown): void; // throws when the page is gone
  onWindow(event: "first-frame" | "resize" | "page-gone" | "closed", f: () => void): Off;
  onClose(f: () => boolean): void; // the user's close; false keeps the window
}

export interface View extends Page {
  attach(window: ShellWindow, bounds: Rect): void;
  setBounds(b: Rect): void;
  detach(): void;
  focus(): void;
  close(): void;
  takeDialogs(): string[]; // what the page has said or asked since the last call, with the answer that it got
}

export interface OutgoingRequest {
  url: string;
  method: string;
  pageId: number | null;
  isMainFrame: boolean;
}
export interface Session {
  onBeforeRequest(f: ((r: OutgoingRequest) => boolean | Promise<boolean>) | null): void; // false cancels; may take minutes
  onResponseHeaders(f: ((url: string, headers: [string, string][]) => [string, string][]) | null): void;
  /** Whose name the framed web app's calls to the cloud service carry: an access token, which no page sees. */
  setServiceAccess(f: () => Promise<string | undefined>): void;
  setPermissions(f: (permission: string, media: ("audio" | "video")[]) => boolean): Promise<void>; // asked once for each kind, not per request
  denyDownloads(): Promise<void>;
  resolveHost(host: string): Promise<string[]>; // the addresses that connections then use
  clearStorage(): Promise<void>;
  clearCache(): Promise<void>;
}

/** What the browser's protocol lacks, asked of the X server: hiding a window, its minimum size, its focus. */
import x11, { type XClient, type XDisplay, type XEvent } from "x11";
import { CodedError, messageOf } from "#node/errors.ts";

export interface NativeWindow {
  /** Number of the window, for dialogs that belong to it. */
  readonly id?: number;
  show(): void;
  hide(): void;
  focus(): void;
  setMinimumSize(width: number, height: number): void;
  /** Told of each new size of the page, where nobody else keeps the minimum. */
  resized?(width: number, height: number): void;
}

export interface Display {
  readonly client: XClient;
  readonly info: XDisplay;
  readonly root: number;
  /** The first window that the process opens, hidden as soon as it appears. */
  adopt(pid: number): Promise<NativeWindow>;
  /** Resolves when the server has carried out everything asked so far. */
  settled(): Promise<void>;
  close(): void;
}

const STRUCTURE = 0x2_0000;
const SUBSTRUCTURE = 0x8_0000;
const REDIRECT = 0x10_0000;
const HINTS_LENGTH = 72;
const HAS_MINIMUM = 16;

const ask = <T>(question: (answer: (failure: unknown, value: T) => void) => void) =>
  new Promise<T>((resolve, reject) => {
    question((failure, value) => (failure ? reject(new Error(messageOf(failure))) : resolve(value)));
  });

/** A desktop that runs no programs of the X window system. */
export const isWaylandAlone = ({ DISPLAY, WAYLAND_DISPLAY } = process.env): boolean =>
  !DISPLAY && Boolean(WAYLAND_DISPLAY);

export async function connectDisplay(display = process.env.DISPLAY): Promise<Display> {
  const missing = () =>
    new CodedError(
      "DISPLAY_MISSING",
      display
        ? `Corvane Desktop opens a window, and the display ${display} does not answer.`
        : "Corvane Desktop opens a window, and this session has no display. Start it from a desktop session, or set DISPLAY.",
    );
  if (!display) throw missing();
  const info = await ask<XDisplay>((answer) => {
    x11.createClient({ display }, answer).on("error", answer);
  }).catch(() => Promise.reject(missing()));
  const { client } = info;
  const root = info.screen[0]?.root as number;
  const awaited = new Map<number, (window: NativeWindow) => void>();
  const atoms = new Map<string, Promise<number>>();
  // Windows come and go while they are asked about; the server then answers "bad window".
  client.on("error", () => {});

  const atom = (name: string) => {
    const known = atoms.get(name) ?? ask<number>((answer) => client.InternAtom(false, name, answer));
    atoms.set(name, known);
    return known;
  };
  const property = async (window: number, name: string) => {
    const id = await atom(name);
    const { data } = await ask<{ data: Buffer }>((answer) =>
      client.GetProperty(0, window, id, 0, 0, 1_024, answer),
    );
    return data;
  };
  const tellManager = (window: number, kind: number, type: number, values: number[]) => {
    const event = Buffer.alloc(32);
    event.writeUInt8(kind, 0);
    event.writeUInt8(32, 1);
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(type, 8);
    values.forEach((value, i) => {
      event.writeUInt32LE(value, 12 + i * 4);
    });
    client.SendEvent(root, false, SUBSTRUCTURE | REDIRECT, event);
  };
  const activeWindow = await atom("_NET_ACTIVE_WINDOW");
  const normalHints = await atom("WM_NORMAL_HINTS");
  const sizeHints = await atom("WM_SIZE_HINTS");
  await atom("_NET_WM_PID");

  const hide = (window: number) => {
    client.UnmapWindow(window);
    // The window manager forgets a window only after this message, sent as if by the server.
    const event = Buffer.alloc(32);
    event.writeUInt8(18, 0);
    event.writeUInt32LE(root, 4);
    event.writeUInt32LE(window, 8);
    client.SendEvent(root, false, SUBSTRUCTURE | REDIRECT, event);
  };
  const operations = (id: number): NativeWindow => ({
    id,
    show: () => client.MapWindow(id),
    hide: () => hide(id),
    focus: () => tellManager(id, 33, activeWindow, [2, 0, 0, 0, 0]),
    setMinimumSize(width, height) {
      void property(id, "WM_NORMAL_HINTS").then(
        (current) => {
          const hints = current.length >= HINTS_LENGTH ? Buffer.from(current) : Buffer.alloc(HINTS_LENGTH);
          hints.writeUInt32LE(hints.readUInt32LE(0) | HAS_MINIMUM, 0);
          hints.writeUInt32LE(width, 20);
          hints.writeUInt32LE(height, 24);
          client.ChangeProperty(0, id, normalHints, sizeHints, 32, hints);
        },
        () => {},
      );
    },
  });

  const appeared = async (id: number) => {
    const pid = await property(id, "_NET_WM_PID").catch(() => Buffer.alloc(0));
    const take = pid.length >= 4 ? awaited.get(pid.readUInt32LE(0)) : undefined;
    if (!take) return;
    awaited.delete(pid.readUInt32LE(0));
    hide(id);
    take(operations(id));
  };
  client.ChangeWindowAttributes(root, { eventMask: SUBSTRUCTURE });
  client.on("event", (event: XEvent) => {
    if (awaited.size === 0) return;
    if (event.name === "CreateNotify" && !event.overrideRedirect) {
      client.ChangeWindowAttributes(event.wid, { eventMask: STRUCTURE });
      // On a busy computer the window may have appeared before this was asked for.
      client.GetWindowAttributes(event.wid, (failure, now) => {
        if (!failure && now.mapState !== 0) void appeared(event.wid);
      });
    }
    if (event.name === "MapNotify") void appeared(event.wid);
  });

  return {
    client,
    info,
    root,
    adopt: (pid) => new Promise((resolve) => awaited.set(pid, resolve)),
    settled: async () => void (await ask((answer) => client.GetInputFocus(answer))),
    close: () => client.terminate(),
  };
}

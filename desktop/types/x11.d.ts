// The part of the X11 client that the desktop shell uses.
declare module "x11" {
  import type { EventEmitter } from "node:events";

  // Failure comes first; `ask` in the shell reads the value only when the failure is falsy.
  type Answer<T> = (failure: unknown, value: T) => void;
  export interface XEvent {
    name?: string;
    /** Window that the event is about. */
    wid: number;
    /**
     * Set for windows such as menus and tooltips that bypass the window manager; the shell doesn't
     * adopt these.
     */
    overrideRedirect?: boolean | number;
    keycode: number;
    buttons: number;
  }
  export interface XClient extends EventEmitter {
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    GetWindowAttributes(window: number, answer: Answer<{ mapState: number }>): void;
    /**
     * Offset and length count units of four bytes, so a length of 1,024 asks for at most 4,096
     * bytes.
     */
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: 0,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    /**
     * The unit is the number of bits in each item: 72 bytes of size hints with unit 32 are 18
     * numbers.
     */
    ChangeProperty(
      mode: 0,
      window: number,
      name: number,
      type: number,
      unit: 8 | 16 | 32,
      data: Buffer,
    ): void;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    SendEvent(window: number, propagate: boolean, mask: number, event: Buffer): void;
    /**
     * The server handles a client's requests in order, so this answer also shows that the earlier
     * ones were carried out; `settled` relies on that.
     */
    GetInputFocus(answer: Answer<{ focus: number }>): void;
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void;
    GrabKey(
      window: number,
      ownerEvents: boolean,
      modifiers: number,
      key: number,
      pointer: 1,
      keyboard: 1,
    ): void;
    UngrabKey(window: number, key: number, modifiers: number): void;
    terminate(): void;
  }
  export interface XDisplay {
    client: XClient;
    screen: { root: number }[];
    min_keycode: number;
    max_keycode: number;
  }
  const x11: { createClient(options: { display?: string }, answer: Answer<XDisplay>): EventEmitter };
  export default x11;
}

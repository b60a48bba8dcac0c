/**
 * The pane in the window's page that shows an agent browser page: its picture on a canvas, and the user's
 * input back. It lies in a closed shadow tree of an isolated world, so the page itself can't read the picture.
 */

export interface PaneBounds {
  /**
   * In CSS pixels from the viewport's corner, since the host is placed with `position:fixed`.
   */
  x: number;
  y: number;
  width: number;
  height: number;
}

export type PaneInput =
  | { kind: "focus"; focused: boolean }
  | { kind: "text"; text: string }
  | { kind: "composition"; text: string }
  | {
      kind: "mouse";
      type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
      x: number;
      y: number;
      modifiers: number;
      button?: "left" | "middle" | "right" | "back" | "forward" | "none";
      buttons?: number;
      clickCount?: number;
      deltaX?: number;
      deltaY?: number;
    }
  | {
      kind: "key";
      type: "keyDown" | "rawKeyDown" | "keyUp";
      key: string;
      code: string;
      windowsVirtualKeyCode: number;
      modifiers: number;
      location: number;
      autoRepeat: boolean;
      /**
       * Only for a press that types something; `rawKeyDown` and `keyUp` go without it.
       */
      text?: string;
    };

export interface Pane {
  place(bounds: PaneBounds): void;
  /**
   * Takes a JPEG in base64 and resolves once it is on the canvas.
   */
  draw(picture: string): Promise<void>;
  focus(): void;
  remove(): void;
}

/** Puts the pane's operations under `name` of the isolated world's global object. */
export function createPane(name: string, binding: string): void {
  const scope = globalThis as unknown as Record<string, unknown>;
  const toCore = scope[binding] as (text: string) => void;
  // The pane's name goes with each input, so that the receiver can tell which pane it came from.
  const send = (input: PaneInput) => toCore(JSON.stringify({ pane: name, input }));
  const host = document.createElement("div");
  const canvas = document.createElement("canvas");
  const field = document.createElement("textarea");
  const root = host.attachShadow({ mode: "closed" });
  const drawing = canvas.getContext("2d", { alpha: false });
  canvas.style.cssText = "display:block;width:100%;height:100%";
  // Invisible but still rendered, because an element with `display:none` could not take the focus,
  // and with it keys, compositions and pastes.
  field.style.cssText =
    "position:absolute;inset:0 auto auto 0;width:1px;height:1px;opacity:0;border:0;padding:0";
  // Whoever only tabs through the window must not type into the agent's page.
  field.tabIndex = -1;
  field.setAttribute("aria-label", "Page in the agent browser. Press F6 to leave it.");
  root.append(canvas, field);

  // One bit for each key, so Ctrl with Shift gives 2 | 8 = 10.
  const modifiers = (e: MouseEvent | KeyboardEvent) =>
    (e.altKey ? 1 : 0) | (e.ctrlKey ? 2 : 0) | (e.metaKey ? 4 : 0) | (e.shiftKey ? 8 : 0);
  // In the order of `MouseEvent.button`: 0 is left, 2 is right, 4 is forward.
  const buttons = ["left", "middle", "right", "back", "forward"] as const;
  const moves = { mousedown: "mousePressed", mouseup: "mouseReleased", mousemove: "mouseMoved" } as const;
  for (const event of ["mousedown", "mouseup", "mousemove"] as const)
    canvas.addEventListener(event, (e) => {
      if (event === "mousedown") {
        // The default action of a press on the canvas would take the focus away from the field
        // again.
        e.preventDefault();
        field.focus();
      }
      // The offsets are CSS pixels within the canvas, not pixels of its bitmap, which differ when
      // `devicePixelRatio` is not 1.
      send({
        kind: "mouse",
        type: moves[event],
        x: e.offsetX,
        y: e.offsetY,
        modifiers: modifiers(e),
        button: event === "mousemove" ? "none" : (buttons[e.button] ?? "none"),
        buttons: e.buttons,
        clickCount: event === "mousemove" ? 0 : e.detail,
      });
    });
  // `passive: false` lets the listener cancel the wheel, so the window's page does not scroll
  // along.
  canvas.addEventListener(
    "wheel",
    (e) => {
      e.preventDefault();
      send({
        kind: "mouse",
        type: "mouseWheel",
        x: e.offsetX,
        y: e.offsetY,
        modifiers: modifiers(e),
        deltaX: e.deltaX,
        deltaY: e.deltaY,
      });
    },
    { passive: false },
  );
  canvas.addEventListener("contextmenu", (e) => e.preventDefault());

  const typed = (e: KeyboardEvent) => {
    // With F6 the user comes back to the window, which hears no other key from here.
    if (e.isComposing || e.key === "F6") return;
    // Text from the clipboard comes as a paste of its own.
    const isPaste = (e.ctrlKey || e.metaKey) && e.key.toLowerCase() === "v";
    // Returns before `preventDefault`, which would keep the `paste` event from coming.
    if (isPaste) return;
    // Keeps the character out of the field, which would otherwise fill up with text that has
    // already been sent.
    e.preventDefault();
    e.stopPropagation();
    // Named keys such as "Tab" are longer than one character. So "a" goes as `keyDown` with text
    // "a", Enter as `keyDown` with "\r", and Ctrl+A as `rawKeyDown` without text.
    const isText = e.key.length === 1 && !e.ctrlKey && !e.metaKey;
    const text = isText ? e.key : e.key === "Enter" ? "\r" : undefined;
    const isUp = e.type === "keyup";
    send({
      kind: "key",
      type: isUp ? "keyUp" : text ? "keyDown" : "rawKeyDown",
      key: e.key,
      code: e.code,
      windowsVirtualKeyCode: e.keyCode,
      modifiers: modifiers(e),
      location: e.location,
      autoRepeat: e.repeat,
      ...(isUp || text === undefined ? {} : { text }),
    });
  };
  field.addEventListener("keydown", typed);
  field.addEventListener("keyup", typed);
  field.addEventListener("compositionupdate", (e) => send({ kind: "composition", text: e.data }));
  field.addEventListener("compositionend", (e) => {
    // Keys pressed during a composition are skipped in `typed`, so its final text is sent here;
    // the field is then emptied for the next one.
    send({ kind: "text", text: e.data });
    field.value = "";
  });
  field.addEventListener("paste", (e) => {
    e.preventDefault();
    send({ kind: "text", text: e.clipboardData?.getData("text/plain") ?? "" });
  });
  field.addEventListener("focus", () => send({ kind: "focus", focused: true }));
  field.addEventListener("blur", () => send({ kind: "focus", focused: false }));

  const pane: Pane = {
    place({ x, y, width, height }) {
      host.style.cssText = `position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px;z-index:2147483647;overflow:hidden;background:#fff`;
      // The bitmap is sized in device pixels to stay sharp: a width of 300 at a ratio of 1.5 gives
      // 450.
      const [wide, high] = [Math.round(width * devicePixelRatio), Math.round(height * devicePixelRatio)];
      // Setting a canvas's size clears it, even to the same value, so a pane that only moves keeps
      // its picture.
      if (canvas.width !== wide || canvas.height !== high)
        Object.assign(canvas, { width: wide, height: high });
      // The first `place` puts the pane into the document, and one after `remove` puts it back.
      // Appending a connected host again would cost the field its focus.
      if (!host.isConnected) document.documentElement.append(host);
    },
    async draw(picture) {
      // `atob` gives one character for each byte, with codes from 0 to 255.
      const bytes = Uint8Array.from(atob(picture), (letter) => letter.charCodeAt(0));
      const image = await createImageBitmap(new Blob([bytes], { type: "image/jpeg" }));
      // Stretches the picture over the whole canvas, whatever its own size.
      drawing?.drawImage(image, 0, 0, canvas.width, canvas.height);
      // Frees the decoded pixels at once instead of leaving them to garbage collection.
      image.close();
    },
    focus: () => field.focus(),
    remove: () => host.remove(),
  };
  scope[name] = pane;
}

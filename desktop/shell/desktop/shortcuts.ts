/** Shortcuts that work while another program has the focus. */
import type { XEvent } from "x11";
import type { Shell } from "#core/shell/types.ts";
import type { Display } from "../x11.ts";

/**
 * Bits of the X11 modifier mask. GrabKey takes them and key events report them in the same form,
 * so they can be joined with `|` and compared directly.
 */
const SHIFT = 1;
const CONTROL = 4;
const ALT = 8;
const SUPER = 64;
const MODIFIERS: Record<string, number> = {
  CommandOrControl: CONTROL,
  Control: CONTROL,
  Ctrl: CONTROL,
  Alt: ALT,
  Shift: SHIFT,
  Super: SUPER,
};
/** Caps lock and num lock count as modifiers; a shortcut holds in each of their states. */
const LOCKS = [0, 2, 16, 18];
/**
 * Major opcode of the X11 GrabKey request, by which its failures are told from those of other
 * requests on the same connection.
 */
const GRAB_KEY = 33;

/**
 * "CommandOrControl+Shift+Space" gives modifiers 4 | 1 = 5 and symbol 0x20. An unknown modifier,
 * or a key such as "F5", gives undefined, and `register` then answers false.
 */
function parse(accelerator: string): { modifiers: number; symbol: number } | undefined {
  const parts = accelerator.split("+");
  const key = parts.pop() ?? "";
  const modifiers = parts.map((part) => MODIFIERS[part]);
  const symbol =
    key === "Space" ? 0x20 : /^[A-Z0-9]$/.test(key) ? key.toLowerCase().charCodeAt(0) : undefined;
  if (symbol === undefined || modifiers.includes(undefined)) return undefined;
  return { symbol, modifiers: modifiers.reduce<number>((all, one) => all | (one ?? 0), 0) };
}

/** `display` is asked at each call; without one, every shortcut is refused. */
export function createShortcuts(display: () => Promise<Display | undefined>): Shell["shortcuts"] {
  const held = new Map<string, () => void>();
  return {
    async register(accelerator, action) {
      const wanted = parse(accelerator);
      const screen = await display().catch(() => undefined);
      if (!wanted || !screen || held.has(accelerator)) return false;
      const { client, root, info } = screen;
      const symbols = await new Promise<number[][]>((resolve) => {
        const count = info.max_keycode - info.min_keycode + 1;
        client.GetKeyboardMapping(info.min_keycode, count, (_failure, map) => resolve(map ?? []));
      });
      // Row 0 of the mapping belongs to `min_keycode`. With a minimum of 8, row 57 means keycode
      // 65; a symbol on no key gives -1, hence 7, which the next line refuses.
      const key = info.min_keycode + symbols.findIndex((keys) => keys.includes(wanted.symbol));
      if (key < info.min_keycode) return false;

      let taken = false;
      const refused = (failure: { majorOpcode?: number }) => {
        if (failure.majorOpcode === GRAB_KEY) taken = true;
      };
      const pressed = (event: XEvent) => {
        const state = event.buttons & (SHIFT | CONTROL | ALT | SUPER);
        if (event.name === "KeyPress" && event.keycode === key && state === wanted.modifiers) action();
      };
      const release = () => {
        client.off("event", pressed);
        for (const lock of LOCKS) client.UngrabKey(root, key, wanted.modifiers | lock);
      };
      client.on("error", refused);
      // A grab matches its modifiers exactly, so 5 is grabbed as 5, 7, 21 and 23. GrabKey has no
      // reply, only a possible error, so `taken` counts only after `settled()`.
      for (const lock of LOCKS) client.GrabKey(root, false, wanted.modifiers | lock, key, 1, 1);
      await screen.settled();
      client.off("error", refused);
      if (taken) {
        // Some of the four grabs may have succeeded, so all are given back.
        release();
        return false;
      }
      client.on("event", pressed);
      held.set(accelerator, release);
      return true;
    },
    release(accelerator) {
      held.get(accelerator)?.();
      held.delete(accelerator);
    },
  };
}

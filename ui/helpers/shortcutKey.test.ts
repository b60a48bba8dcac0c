/*
 * Runs single key presses through the mapping from key and place to letter, then through the
 * modifier rule built on it.
 */
import { expect, test } from "vitest";
import { isShortcut, shortcutKey } from "./shortcutKey.ts";

test.each([
  [{ key: "ن", code: "KeyK" }, "k"],
  [{ key: "Л", code: "KeyK" }, "k"],
  [{ key: "≈", code: "KeyX" }, "x"],
  [{ key: "ź", code: "KeyX" }, "ź"],
  [{ key: "و", code: "Comma" }, ","],
  // Where the letters lie elsewhere, they decide.
  [{ key: "K", code: "KeyV" }, "k"],
  [{ key: "Shift", code: "ShiftLeft" }, "shift"],
])("%o is %s", (press, key) => {
  // "Shift" begins with a Latin letter, so its whole name is lowered and `code` isn't consulted.
  expect(shortcutKey(press)).toBe(key);
});

test.each<[press: KeyboardEventInit, opens: boolean]>([
  [{ key: "k", ctrlKey: true }, true],
  // With Caps Lock.
  [{ key: "K", metaKey: true }, true],
  [{ key: "K", ctrlKey: true, shiftKey: true }, false],
  [{ key: "k" }, false],
])("%o opens what Ctrl+K opens: %s", (press, opens) => {
  // Modifiers left out of a row are false.
  expect(isShortcut(new KeyboardEvent("keydown", press), "k")).toBe(opens);
});

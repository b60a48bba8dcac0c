import { expect, test } from "vitest";
import { shortcutKey } from "./shortcutKey.ts";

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
  expect(shortcutKey(press)).toBe(key);
});

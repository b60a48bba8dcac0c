/*
 * Calls the handler with a stubbed screen type and a hand-made event, and checks that sending and
 * preventing the default happen together or not at all.
 */
import type { KeyboardEvent } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { sendOnEnter } from "./sendOnEnter.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  { screen: "a computer", key: {}, isSent: true },
  { screen: "a computer", key: { shiftKey: true }, isSent: false },
  { screen: "a phone", key: {}, isSent: false },
  { screen: "a phone", key: { ctrlKey: true }, isSent: true },
])("on $screen, Enter with $key sends: $isSent", ({ screen, key, isSent }) => {
  vi.stubGlobal("matchMedia", () => ({ matches: screen === "a phone" }));
  const [send, preventDefault] = [vi.fn(), vi.fn()];
  const event = { key: "Enter", nativeEvent: {}, preventDefault, ...key } as unknown as KeyboardEvent;
  sendOnEnter(send)(event);
  // `Number` turns false into 0: a plain Enter on a phone leaves the new line to the browser.
  expect(send).toHaveBeenCalledTimes(Number(isSent));
  expect(preventDefault).toHaveBeenCalledTimes(Number(isSent));
});

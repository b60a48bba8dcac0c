/*
 * Follows five notices through the stack on a fake clock, from one sent too early to the last one
 * running out.
 */
import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import { notifyToast } from "../lib/toastBus.ts";
import { ToastStack } from "./ToastStack.tsx";

afterEach(() => vi.useRealTimers());

it("shows the last three notices, each for six seconds", () => {
  vi.useFakeTimers();
  // Sent while nobody subscribes, so it is lost; the pattern below includes "before" to notice if
  // it were kept.
  notifyToast("before anybody listened");
  render(<ToastStack />);
  const shown = () =>
    screen.queryAllByText(/^(before|one|two|three|four)/).map(({ textContent }) => textContent);
  act(() => void ["one", "two", "three"].map((text) => notifyToast(text)));
  act(() => void vi.advanceTimersByTime(3_000));
  act(() => void notifyToast("four"));
  expect(shown()).toEqual(["two", "three", "four"]);
  // At 6,000 ms "two" and "three" run out, while "four", sent at 3,000, stays until 9,000.
  act(() => void vi.advanceTimersByTime(3_000));
  expect(shown()).toEqual(["four"]);
  act(() => void vi.advanceTimersByTime(3_000));
  expect(shown()).toEqual([]);
});

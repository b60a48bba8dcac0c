/*
 * Checks that the question dialog ignores the second click of a double click, both on its action
 * button and on the scrim beside it. Each test mounts the dialog, asks through confirmed, and
 * records what its promise gives. The click's detail carries the click count: 2 must leave the
 * promise open, and 1 must settle it.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { confirmed } from "../lib/questions.ts";
import { Questions } from "./Questions.tsx";

test("a double click on what asks is no answer to the question", async () => {
  render(<Questions />);
  let answer: boolean | undefined;
  act(() => {
    void confirmed("Remove it?", "Remove").then((given) => {
      answer = given;
    });
  });
  const remove = screen.getByRole("button", { name: "Remove" });
  // The async act lets the promise's callback run before the check.
  await act(async () => fireEvent.click(remove, { detail: 2 }));
  expect(answer).toBeUndefined();
  await act(async () => fireEvent.click(remove, { detail: 1 }));
  expect(answer).toBe(true);
});

test("nor does it take the question away unread, as a press beside it does", async () => {
  render(<Questions />);
  const answers: boolean[] = [];
  act(() => {
    void confirmed("Remove it?", "Remove").then((given) => answers.push(given));
  });
  const beside = document.querySelector(".scrim") as Element;
  // Both rows press beside the same question, so the ignored click must come first.
  for (const [detail, given] of [
    [2, []],
    [1, [false]],
  ] as const) {
    fireEvent.pointerDown(beside);
    await act(async () => fireEvent.click(beside, { detail }));
    expect(answers).toEqual(given);
  }
});

/** The frame around the work pages follows links, and leaves its user alone otherwise. */
import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sampleAnswers } from "../../dev/answers.ts";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { WorkPane } from "./WorkPane.tsx";

// The fake bridge and the hash lie on globals, so without this the next test would start with
// them.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
  window.location.hash = "";
});

test("a link opens its task again after its user has gone on in the frame, once for each", () => {
  Object.assign(globalThis, { corvaneDesktop: createFakeBridge(sampleAnswers()).bridge });
  window.location.hash = "#/projects/p1/work/t1/runs/r1";
  render(<WorkPane projects={[]} />);
  const frames = [screen.getByTitle("Project work")];
  // Gives the number of different iframe elements seen so far. A frame that is kept counts once,
  // however often it is found again.
  const hear = (event: Event) => {
    act(() => void window.dispatchEvent(event));
    const frame = screen.getByTitle("Project work");
    if (!frames.includes(frame)) frames.push(frame);
    return frames.length;
  };
  expect(hear(new Event("hashchange"))).toBe(2);
  window.location.hash = "#/projects/p1/work/t1/runs/r2";
  // Both runs frame the same page, /app/projects/p1/work/t1, so a new element can't come from a
  // new address.
  expect(hear(new Event("hashchange"))).toBe(3);
  // The browser tells of the new address, too.
  expect(hear(new HashChangeEvent("hashchange"))).toBe(3);
});

import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { createPageViewFactory, paneBounds } from "./pageViews.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const size = { title: "", width: 1_280, height: 800, minWidth: 960, minHeight: 640, isolationScript: "" };

test("lies between the pane's header and footer, in whichever window there is", () => {
  const shell = createFakeShell();
  const views = createPageViewFactory({
    createView: () => shell.createView("persist:test"),
    getWindow: () => shell.windows().at(-1),
  });
  const page = views.create({ onOpenWindow: () => {} });
  page.setAttached(true);
  const [view] = shell.views;
  expect(view?.bounds).toBeNull();
  const first = shell.createWindow(size);
  views.relayout();
  expect(view?.bounds).toEqual({ x: 720, y: 96, width: 560, height: 424 });
  first.close();
  shell.createWindow({ ...size, width: 1_000, height: 700 });
  views.relayout();
  expect(view?.bounds).toEqual({ x: 440, y: 96, width: 560, height: 324 });
  page.setAttached(false);
  views.relayout();
  expect(view?.bounds).toBeNull();
  expect(paneBounds({ width: 400, height: 300 })).toEqual({ x: 0, y: 96, width: 400, height: 0 });
});

test("a page has settled when it has been quiet for a while, or after the longest wait", async () => {
  const shell = createFakeShell();
  const views = createPageViewFactory({
    createView: () => shell.createView("persist:test"),
    getWindow: () => undefined,
  });
  const page = views.create({ onOpenWindow: () => {} });
  const settled = async (ms: number, meanwhile = () => {}) => {
    let done = false;
    const wait = page.waitForSettle(2_000).then(() => {
      done = true;
    });
    meanwhile();
    await vi.advanceTimersByTimeAsync(ms - 1);
    expect(done).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    await wait;
  };
  const [view] = shell.views;
  await settled(400);
  await settled(700, () => {
    setTimeout(() => view?.setLoading(true), 200);
    setTimeout(() => view?.setLoading(false), 300);
  });
  await settled(2_000, () => view?.setLoading(true));
});

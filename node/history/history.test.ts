import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../database.ts";
import { createHistory } from "./history.ts";

test("tells what another program has captured, and nothing of its own", () => {
  vi.useFakeTimers();
  const folder = mkdtempSync(join(tmpdir(), "history-"));
  const [own, others] = [openDatabase(folder), openDatabase(folder)];
  onTestFinished(() => {
    vi.useRealTimers();
    for (const db of [own, others]) db.close();
    rmSync(folder, { recursive: true });
  });
  const [history, captured] = [createHistory(own), createHistory(others)];
  const say = (to: typeof history) =>
    to.append({ id: "a", tool: "chat", title: "", timestamp: 1, source: "capture" }, [
      { role: "user", content: "quokka" },
    ]);
  const onWritten = vi.fn();
  const stop = history.followOthers(onWritten);
  say(history);
  vi.advanceTimersByTime(10_000);
  expect(onWritten).not.toHaveBeenCalled();
  say(captured);
  vi.advanceTimersByTime(10_000);
  expect(onWritten).toHaveBeenCalledOnce();
  stop();
  say(captured);
  vi.advanceTimersByTime(10_000);
  expect(onWritten).toHaveBeenCalledOnce();
});

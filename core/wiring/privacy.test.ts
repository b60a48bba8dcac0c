/*
 * Sets up the privacy group around a fake shell, a real event bus and a temporary data folder,
 * then drives it from both ends. A request on the window's session has to show up in the trace
 * ledger and on the bus. A live answer has to be rejected once its page goes or somebody stops it,
 * but not before its own work has run to the end.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createBridgeEventBus } from "../bridge/eventBus.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import type { Core } from "./core.ts";
import { createDialogs } from "./dialogs.ts";
import { createMemoryGroup } from "./memory.ts";
import { createPrivacyGroup } from "./privacy.ts";
import { createStores } from "./stores.ts";

function start() {
  const userData = mkdtempSync(join(tmpdir(), "privacy-"));
  // Vitest runs these hooks in reverse order, so the group registered below stops before its
  // folder is removed.
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const shell = createFakeShell({ userData });
  const events = createBridgeEventBus();
  const heard: string[] = [];
  events.attachWindow(1, (channel) => heard.push(channel));
  const stores = createStores({ shell, smokeTest: true });
  // The cast hides what is left out: a group that begins to read another field of the core gets
  // undefined here, without a type error.
  const core = { shell, events, stores, dialogs: createDialogs(shell) } as unknown as Core;
  const group = createPrivacyGroup(core, createMemoryGroup(core));
  group.beforeWindow?.();
  onTestFinished(() => group.stop?.());
  return { shell, group, heard };
}

test("what the window asks of the web stands in the list of what left this computer", async () => {
  const { shell, group, heard } = start();
  await shell.session().request({ url: "https://a.test/x" });
  const { traceLedger } = group.providers();
  expect(traceLedger?.list({ limit: 1 })).toMatchObject([
    { destination: "a.test", plane: "cloud", summary: "GET /x" },
  ]);
  expect(heard).toContain("system.traceEntryAdded");
});

test("an answer ends with the page that would have shown it, and whoever ends it can wait until it is kept", async () => {
  const { shell, group } = start();
  const window = shell.openWindow();
  group.attachWindow?.(window);
  const kept: string[] = [];
  const ask = (id: string) =>
    group.liveAnswers.run(id, async ({ signal }) => {
      await once(signal as AbortSignal, "abort");
      // The file read puts real time between the abort and the push, so a finish() that did not
      // wait would find an id lacking.
      await readFile(import.meta.filename);
      kept.push(id);
    });
  const answers = [ask("t1")];
  window.fireWindow("page-gone");
  // Asked after the page went, so this one is ended by finish() and not by the window.
  answers.push(ask("t2"));
  const finished = group.liveAnswers.finish();
  for (const answer of answers) await expect(answer).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  await finished;
  expect(kept.toSorted()).toEqual(["t1", "t2"]);

  // The rejection gets its handler before stop() causes it; otherwise it could count as unhandled.
  const stopped = expect(ask("t3")).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  expect(await group.liveAnswers.stop("t3")).toBe(true);
  expect(kept).toContain("t3");
  await stopped;
});

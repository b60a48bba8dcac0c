/*
 * Drives the registration through a fake shell, from opening windows to calls and events. `open`
 * makes one registration and one event bus per test, and `add` registers further windows on them,
 * so a test can show what windows share and what is their own. The usage ledger is really written,
 * into a temporary directory that is removed at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { clearGuiUsageLedger } from "../runtime/usage/clickCounts.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { createBridgeEventBus } from "./eventBus.ts";
import { createBridgeRegistration, isAllowedRendererUrl } from "./registration.ts";

const ENTRY = "file:///app/index.html";
const userData = mkdtempSync(join(tmpdir(), "corvane-bridge-"));
afterAll(() => {
  clearGuiUsageLedger({ ledgerPath: join(userData, "usage-telemetry.json") });
  rmSync(userData, { recursive: true });
});

function open() {
  const shell = createFakeShell({ userData });
  const register = createBridgeRegistration({ shell });
  const eventBus = createBridgeEventBus();
  const add = (appVersion: string, rendererEntry: string | undefined = ENTRY) => {
    const window = shell.openWindow();
    register(window, { eventBus, appVersion, ...(rendererEntry && { rendererEntry }) });
    return window;
  };
  return { shell, eventBus, add };
}

// File pages are compared by whole address except the hash, so a query already makes a difference.
// Web pages are compared by origin, which leaves path, query and hash free but not scheme or port.
test.each([
  ["file:///app/index.html#/chat", ENTRY, true],
  ["file:///app/index.html?a=1", ENTRY, false],
  ["file:///app/other.html", ENTRY, false],
  ["file://server/app/index.html", ENTRY, false],
  ["http://localhost:5173/a?b#c", "http://localhost:5173/", true],
  ["http://localhost:5174/", "http://localhost:5173/", false],
  ["https://localhost:5173/", "http://localhost:5173/", false],
  ["blob:http://localhost:5173/1", "http://localhost:5173/", false],
  ["data:text/html,a", "data:text/html,a", false],
  ["not an address", ENTRY, false],
  [ENTRY, undefined, false],
])("%s may call for %s: %s", (address, entry, allowed) => {
  expect(isAllowedRendererUrl(address, entry)).toBe(allowed);
});

test("only the main frame of a registered window at its own page may call", async () => {
  const { shell, add } = open();
  const window = add("1.0.0");
  const call = (sender: object) => shell.call("system.getVersion", undefined, { url: ENTRY, ...sender });
  expect(await call({})).toEqual({ ok: true, data: { version: "1.0.0" } });
  // Each sender departs from the accepted call in one respect: the frame, the address or the
  // page's id.
  for (const sender of [{ isMainFrame: false }, { url: "https://example.org/" }, { pageId: 99 }])
    await expect(call(sender)).rejects.toThrow("Unauthorized renderer frame");
  const { erasedEvents } = (await shell.call("corvane:telemetry:clear", undefined, { url: ENTRY })) as {
    erasedEvents: number;
  };
  // One event, because the sender is checked before dispatch: the three refused calls were not
  // counted, and clearing the ledger does not pass through the dispatcher.
  expect(erasedEvents).toBe(1);
  window.close();
  await expect(call({ pageId: window.pageId })).rejects.toThrow("Unauthorized renderer frame");
});

test("a later window calls the first one's providers and hears its own events", async () => {
  const { shell, eventBus, add } = open();
  const [first, second] = [add("1.0.0"), add("2.0.0")];
  // The channels were bound with the first window's providers, so the second window's version does
  // not show.
  expect(await shell.call("system.getVersion", undefined, { url: ENTRY })).toMatchObject({
    data: { version: "1.0.0" },
  });

  eventBus.emit("sync.pairingCompleted", { vaultCount: 2 });
  const heard = { channel: "bridge-event:sync.pairingCompleted", payload: { vaultCount: 2 } };
  expect([first.sent, second.sent]).toEqual([[heard], [heard]]);

  // The cast gets a forbidden key past the types. The guard runs outside the `try` around sending,
  // so its error reaches whoever emits.
  const secret = Object.fromEntries([["privateKey", 1]]) as never;
  expect(() => eventBus.emit("sync.pairingCompleted", secret)).toThrow("forbidden shape");
  const complain = vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(first, "send").mockImplementation(() => {
    throw new Error("The page is gone.");
  });
  eventBus.emit("sync.pairingCompleted", { vaultCount: 3 });
  // The failed delivery to the first window is logged and does not stop the second. Its two events
  // are those with counts 2 and 3; the forbidden payload never arrived.
  expect(second.sent).toHaveLength(2);
  expect(complain.mock.calls).toEqual([
    ["[corvane-desktop] failed to deliver bridge event sync.pairingCompleted: The page is gone."],
  ]);
  complain.mockRestore();

  first.close();
  expect([eventBus.isAttached(first.pageId), eventBus.isAttached(second.pageId)]).toEqual([false, true]);
  // An event addressed to a closed window reaches nobody, so the second window's count stays at 2.
  eventBus.emit("sync.pairingCompleted", { vaultCount: 4 }, { windowId: first.pageId });
  expect(second.sent).toHaveLength(2);
});

import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestClient } from "../runtime/testing/testClient.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { createOutgoing } from "./outgoing.ts";
import { createPrivacySettingsStore } from "./privacySettings.ts";
import { createTraceLedger } from "./traceLedger.ts";

const SERVICE = "http://127.0.0.1:4000";
const noDaemon = { request: () => Promise.reject(new Error("not running")) };

function start() {
  const folder = mkdtempSync(join(tmpdir(), "outgoing-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const getFilePath = () => join(folder, "privacy.json");
  const privacy = createPrivacySettingsStore({ client: noDaemon, getFilePath });
  const ledger = createTraceLedger();
  return { privacy, ledger, getFilePath, ...createOutgoing({ privacy, ledger, serviceOrigin: SERVICE }) };
}

test.each([
  ["wss://a.test/ws/1", { listed: 1, passesLocalOnly: false }],
  [`${SERVICE}/api/v1/projects`, { listed: 0, passesLocalOnly: false }],
  ["http://localhost:5173/", { listed: 0, passesLocalOnly: true }],
  ["data:text/plain,x", { listed: 0, passesLocalOnly: true }],
  ["blob:https://a.test/1", { listed: 0, passesLocalOnly: true }],
  ["?", { listed: 0, passesLocalOnly: true }],
])("the window's request for %s: %j", async (url, { listed, passesLocalOnly }) => {
  const { privacy, ledger, guardWindow } = start();
  const session = createFakeShell().session();
  guardWindow(session);
  expect(await session.request({ url })).toBe(true);
  privacy.take({ localPrivateMode: true });
  expect(await session.request({ url })).toBe(passesLocalOnly);
  expect(ledger.list()).toHaveLength(listed);
});

test("with local only, the process fetches nothing and the agent browser neither loads nor looks up", async () => {
  const { privacy, ledger, guardGlobalFetch, guardBrowser } = start();
  const sent = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response());
  const restore = guardGlobalFetch();
  onTestFinished(() => {
    restore();
    sent.mockRestore();
  });
  const session = createFakeShell().session("persist:agent");
  const browser = guardBrowser(session);
  browser.onBeforeRequest(() => true);
  const page = { url: "https://shop.test/tea", isMainFrame: true };
  expect(await session.request(page)).toBe(true);

  privacy.take({ localPrivateMode: true });
  await expect(fetch("https://updates.test/latest")).rejects.toMatchObject({ code: "LOCAL_ONLY" });
  await expect(browser.resolveHost("shop.test")).rejects.toMatchObject({ code: "LOCAL_ONLY" });
  expect(await session.request(page)).toBe(false);
  expect(sent).not.toHaveBeenCalled();
  expect(ledger.list()).toMatchObject([{ destination: "shop.test", summary: "GET /tea" }]);
});

test("the settings hold at a start without the daemon, and the daemon's word holds over the copy", async () => {
  const { privacy, getFilePath } = start();
  privacy.take({ localPrivateMode: true, redactionMode: "strict" });
  const readWith = (client: Parameters<typeof createPrivacySettingsStore>[0]["client"]) =>
    createPrivacySettingsStore({ client, getFilePath }).read();
  expect(await readWith(noDaemon)).toMatchObject({ localPrivateMode: true, redactionMode: "strict" });
  expect(await readWith(createTestClient().client)).toMatchObject({ localPrivateMode: false });
});

test("damage weakens no setting: the strictest hold, and the earlier ones are kept until the user has chosen", async () => {
  const strictest = { localPrivateMode: true, cloudMode: "private", redactionMode: "strict" };
  const { privacy, getFilePath } = start();
  const restart = () => createPrivacySettingsStore({ client: noDaemon, getFilePath });
  privacy.take({ localPrivateMode: false, redactionMode: "balanced" });
  // The daemon has lost its data.
  privacy.take({ ...strictest, dataSetAside: "/data/damaged-1.sqlite" });
  const next = restart();
  next.take({ ...strictest, dataSetAside: "/data/damaged-1.sqlite" });
  expect(next.earlier()).toMatchObject({ localPrivateMode: false, redactionMode: "balanced" });
  next.take(strictest);
  expect(restart().earlier()).toBeUndefined();

  writeFileSync(getFilePath(), '{"localPri');
  expect(await restart().read()).toEqual(strictest);
  expect(await restart().read()).toEqual(strictest);
});

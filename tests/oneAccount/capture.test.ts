/** The account lists the developer tools whose conversations a signed-in computer captures, and no word of them. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startSignedIn } from "./testing/computers.ts";

test("a hook that is set, paused or gone again shows in the account after the next pass", async () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { daemon, browser } = await startSignedIn();
  const list = async () => {
    await daemon.syncAccount();
    return (await browser.get("/v1/capture/sources")).body.sources;
  };
  expect(await list()).toEqual([]);
  const { devices } = (await browser.get("/v1/auth/devices")).body;
  expect(devices.map(({ name }: { name: string }) => name)).toContain(`Corvane Desktop on ${hostname()}`);

  const hook = { hooks: [{ type: "command", command: '"/opt/corvane/dw" capture claude-code' }] };
  mkdirSync(join(home, ".claude"));
  const write = (hooks: object) =>
    writeFileSync(join(home, ".claude", "settings.json"), JSON.stringify({ hooks }));
  write({ UserPromptSubmit: [hook], Stop: [hook] });
  expect(await list()).toMatchObject([
    { name: "Claude Code", runtime: { state: "healthy", observed: true } },
  ]);
  await daemon.client.request("SET_PRIVACY_SETTINGS", { cloudMode: "private" });
  expect(await list()).toMatchObject([{ runtime: { state: "paused" } }]);
  write({});
  expect(await list()).toEqual([]);
});

/*
 * Switches accounts on a memory group and watches which browser storage gets cleared. The group
 * tells its followers of each switch, the browser group among them, which then moves its one agent
 * browser to another session. The fake shell's sessions are wrapped so that clearing one notes its
 * name.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createBridgeEventBus } from "../bridge/eventBus.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { createBrowserGroup } from "./browser.ts";
import type { Core } from "./core.ts";
import { createDialogs } from "./dialogs.ts";
import { createMemoryGroup } from "./memory.ts";
import { createPrivacyGroup } from "./privacy.ts";
import { createStores } from "./stores.ts";

test("each account has an agent browser of its own, with the sites in which it is signed in", async () => {
  const userData = mkdtempSync(join(tmpdir(), "browser-"));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const shell = createFakeShell({ userData });
  const cleared: unknown[] = [];
  const { session } = shell;
  // Replaced before any group is made, so that the agent browser gets its sessions from here. The
  // original is kept in `session`, or this would call itself.
  shell.session = (name) => ({ ...session(name), clearStorage: async () => void cleared.push(name) });
  const stores = createStores({ shell, smokeTest: true });
  // Only a part of `Core`, hence the cast: a group that begins to read another member finds
  // undefined here.
  const core = {
    ...{ shell, stores, events: createBridgeEventBus(), dialogs: createDialogs(shell) },
  } as unknown as Core;
  const memory = createMemoryGroup(core);
  const { browserProvider } = createBrowserGroup(core, createPrivacyGroup(core, memory), memory).providers();
  const clearAs = async (account?: string) => {
    memory.followAccount(account);
    await browserProvider?.clearData();
    return cleared.at(-1);
  };

  const [nobodys, adas, bens] = [await clearAs(), await clearAs("ada"), await clearAs("ben")];
  expect(bens).not.toBe(adas);
  // The first account goes on with what was there without one.
  expect([await clearAs("ada"), await clearAs("ben"), await clearAs()]).toEqual([nobodys, bens, nobodys]);
});

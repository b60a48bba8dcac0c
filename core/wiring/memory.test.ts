/*
 * Runs the memory group on a temporary folder with a real vault store and event bus, under a fake
 * shell. A conversation is put in the vault first; then the window's first frame starts the
 * indexing, and later changes to the vault are followed by themselves. Progress is read from the
 * bus, as a window would hear it, and the index file is compared on disk.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createBridgeEventBus } from "../bridge/eventBus.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { conversation } from "../vault/testing/testDevice.ts";
import type { Core } from "./core.ts";
import { createDialogs } from "./dialogs.ts";
import { createMemoryGroup } from "./memory.ts";
import { createStores } from "./stores.ts";

function start(userData: string) {
  const shell = createFakeShell({ userData });
  const events = createBridgeEventBus();
  const heard: string[] = [];
  // Each event becomes one line, the channel and then the payload's values in their order, so the
  // expectations below depend on the order of the fields.
  events.attachWindow(1, (channel, payload) => {
    heard.push(`${channel} ${Object.values(payload as object).join(" ")}`);
  });
  const stores = createStores({ shell, smokeTest: true });
  const core = { shell, events, stores, dialogs: createDialogs(shell) } as unknown as Core;
  return { shell, stores, heard, group: createMemoryGroup(core) };
}

test("conversations are indexed behind the first frame and whenever the vault changes", async () => {
  const userData = mkdtempSync(join(tmpdir(), "memory-"));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const { shell, stores, heard, group } = start(userData);
  const vaults = stores.getProductionVaultStore();
  const { vaultId } = await vaults.ensurePersonalVault();
  await vaults.addBundle(vaultId, conversation("Birds", "Grey geese fly south"));

  group.beforeWindow?.();
  const { retrievalProvider, filesProvider } = group.providers();
  const window = shell.openWindow();
  group.attachWindow?.(window);
  // Attaching the window only registers for its first frame; indexing at this point would compete
  // with the page.
  expect(heard).toEqual([]);
  shell.created[0]?.fireWindow("first-frame");
  // Nothing returns a promise for the indexing, so the test has to wait for the event.
  await vi.waitFor(() => expect(heard.at(-1)).toBe("retrieval.indexProgress idle 1 1 1"));
  await vaults.addBundle(vaultId, conversation("Trees", "Oaks grow slowly"));
  await vi.waitFor(() => expect(heard.at(-1)).toBe("retrieval.indexProgress idle 2 2 1"));
  expect(await retrievalProvider?.ask({ question: "What grows slowly?" })).toMatchObject({
    sources: [{ id: "conversation:Trees", title: "Trees" }],
  });

  const indexFile = join(userData, "retrieval-index.enc.json");
  const before = readFileSync(indexFile, "utf8");
  // A device that loses the vault cannot open the index either.
  await vaults.addHolder(vaultId, { ...(await vaults.getHolders(vaultId))[0], id: "old-phone" } as never);
  // The removal makes the group call `followKey` on the store, which writes the index anew. The
  // added holder exists only to be removed.
  await vaults.removeHolder(vaultId, "old-phone");
  await vi.waitFor(() => expect(readFileSync(indexFile, "utf8")).not.toBe(before));

  const notes = join(userData, "notes");
  mkdirSync(notes);
  writeFileSync(join(notes, "a.py"), "geese = 12");
  // The path has to come through the dialog: choosing it there is what makes `isPathPicked` true.
  shell.answers.open = [notes];
  expect(await filesProvider?.choosePath({ sourceType: "folder" })).toMatchObject({ path: notes });
  expect(group.getFiles().isPathPicked(notes)).toBe(true);
});

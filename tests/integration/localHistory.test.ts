/** Imported and captured conversations on their way through an encrypted export, with the real daemon and tool. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { createIdentityStore } from "#core/identity/store.ts";
import { createDataPortabilityProvider } from "#core/runtime/history/dataPortability.ts";
import { createLocalHistory } from "#core/runtime/history/localHistory.ts";
import { createSharedHistory } from "#core/runtime/history/sharedHistory.ts";
import { createTurnRecord } from "#core/runtime/history/turnRecord.ts";
import { createVaultProvider } from "#core/runtime/vaultProvider.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { buildPrograms } from "#daemon/testing/testPrograms.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import type { ConversationHead } from "#node/history/conversation.ts";
import { createHistory, type History } from "#node/history/history.ts";

/**
 * Both tests share this folder for the built programs and the start scripts; each computer's own
 * data lies with its daemon and device instead.
 */
const folder = mkdtempSync(join(tmpdir(), "local-history-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
let programs: ReturnType<typeof buildPrograms>;
beforeAll(() => {
  programs = buildPrograms(join(folder, "programs"));
});

async function startComputer(name: string) {
  const daemon = await startTestDaemon();
  const device = createTestDevice();
  // Registered before the rest is set up, so a failure further down still stops the daemon and
  // removes the device.
  onTestFinished(async () => {
    await daemon.stop();
    removeTestDevice(device);
  });
  const { client, tokenPath } = daemon;
  const cliPath = join(folder, `dw-${name}`);
  const variables = `NODE_PATH='${programs.env.NODE_PATH}' DRIFTWELL_IPC_TOKEN_FILE='${tokenPath}'`;
  // The script stands in for an installed tool: it sets this computer's token file and then hands
  // over with exec, so arguments, pipes and exit code pass through unchanged. Mode 0o755 is what
  // lets it be started at all.
  writeFileSync(cliPath, `#!/bin/sh\n${variables} exec '${programs.folder}/dw' "$@"\n`, { mode: 0o755 });
  const identity = createIdentityStore();
  const { getRecoveryKeys } = identity;
  const vaultStore = device.store;
  const sharedHistory = createSharedHistory({
    ...{ vaultStore, getRecoveryKeys, client, knownFile: join(daemon.folder, "known.txt") },
    // A failure reported in the background would otherwise pass unnoticed; here it throws.
    onFailure: (failure) => expect.unreachable(String(failure)),
  });
  const localHistory = createLocalHistory({ cliPath, vaultStore, getRecoveryKeys, sharedHistory, client });
  const file = join(device.dir, "export.crvvault.json");
  const vaults = createVaultProvider({
    store: vaultStore,
    getRecoveryKeys,
    readLocalHistory: localHistory.read,
    chooseExport: async () => file,
  });
  // The file chooser reads this variable when it is called, so `import` has to set it before it
  // starts the import.
  let source = file;
  const portability = createDataPortabilityProvider({
    ...{ cliPath, client, sharedHistory, localHistory },
    chooseImport: async () => source,
    chooseExport: async () => null,
  });
  /** As the command-line tool and the hooks write it, beside the daemon. */
  const withHistory = <T>(use: (history: History) => T): T => {
    // Each call opens its own connection and closes it as soon as `use` returns. So `use` must
    // finish its work synchronously: a promise or a lazy iterator would outlive the database,
    // which is why `read` spreads `everything()` into an array.
    const db = openDatabase(dataFolderOf(tokenPath));
    try {
      return use(createHistory(db));
    } finally {
      db.close();
    }
  };
  return {
    ...{ identity, file, client, sharedHistory, withHistory, portability },
    read: () => withHistory((history) => [...history.everything()]),
    // Both kinds go to the same file, so a later export replaces an earlier one and the returned
    // path is the same each time.
    async export(kind: "personal" | "team" = "personal") {
      const { vaultId } =
        kind === "personal"
          ? await vaultStore.ensurePersonalVault()
          : await vaultStore.createVault({ name: "Geese" });
      await vaults.exportVault({ vaultId, format: "encrypted" });
      return file;
    },
    import(path: string, candidateRecoveryPhrase?: string) {
      source = path;
      return portability.importHistory({
        sourceType: "file",
        ...(candidateRecoveryPhrase && { candidateRecoveryPhrase }),
      });
    },
  };
}

/**
 * Gives a time within one hour, so `minute` must stay between 0 and 59; `at(1)` is 10:01.
 */
const at = (minute: number) => `2026-03-02T10:${String(minute).padStart(2, "0")}:00.000Z`;
/**
 * The title holds U+2028, which JSON leaves unescaped but some readers take for a line end. Title
 * and project must both survive, as the restored conversation is compared in full.
 */
const imported: ConversationHead = {
  id: "chatgpt:1",
  tool: "chatgpt",
  title: "Geese\u2028fly",
  timestamp: 1_000,
  source: "local",
  projectId: "p1",
};
const captured: ConversationHead = {
  id: "gemini:2",
  tool: "gemini",
  title: "Oaks",
  timestamp: 2_000,
  source: "capture",
};

test("an encrypted export brings imported and captured conversations back, once, and not those removed since", async () => {
  const old = await startComputer("old");
  await old.identity.createSilent();
  const words = (await old.identity.showRecoveryPhrase()).phraseWords.join(" ");
  old.withHistory((history) => {
    // Longer than many pieces of the pipe, and said twice at one time.
    const long = "Grey geese fly. ".repeat(200_000);
    const messages = [long, "Yes", "Yes"].map((content) => ({ role: "user", content, timestamp: at(1) }));
    history.importConversation(imported, [...messages, { role: "assistant", content: "ok" }]);
    history.append(captured, [{ role: "user", content: "My debts", searchable: false }]);
    // The third conversation has the source "cloud" and is the one that must not come back: it
    // counts among the old computer's four but not among the three restored.
    history.append({ ...captured, id: "account:3", tool: "dw-web", source: "cloud" }, [
      { role: "user", content: "At the service" },
    ]);
  });
  await old.export();
  const turn = { turnId: "t", sessionId: "s", vendor: "openai", model: "m", prompt: "Ducks", content: "So." };
  await createTurnRecord(old.client, old.sharedHistory)(turn);
  const wanted = old.read().filter(({ summary }) => ["chatgpt", "gemini"].includes(summary.tool));
  expect(wanted).toHaveLength(2);
  expect(old.read()).toHaveLength(4);
  // Exported again because the turn was recorded after the first export, whose file this one
  // overwrites.
  const sealed = await old.export();
  // A single word stands in four million random letters now and then.
  expect(readFileSync(sealed, "utf8")).not.toMatch(/Grey geese|My debts/i);

  const fresh = await startComputer("fresh");
  await fresh.identity.createSilent();
  expect(await fresh.import(sealed)).toMatchObject({ needsPhrase: true });
  // Three conversations are the imported one with 4 messages, the captured one with 1 and the
  // recorded turn with 2 (prompt and answer), which makes 7.
  const restored = { fromVault: true, imported: 3, messageCount: 7, keptOut: 0, damaged: false };
  expect(await fresh.import(sealed, words)).toMatchObject(restored);
  const there = fresh.read();
  expect(there).toHaveLength(3);
  expect(there).toEqual(expect.arrayContaining(wanted));
  // The recorded turn has to reach the new computer's vault as well as its daemon, or its other
  // devices would never get it.
  expect(await fresh.sharedHistory.listShared()).toEqual(new Set(["corvane-desktop:s"]));
  const nothing = { imported: 0, messageCount: 0 };
  expect(await fresh.import(sealed, words)).toMatchObject({ ...nothing, keptOut: 0 });
  expect(fresh.read()).toEqual(there);

  // These two are removed one by one, which the computer remembers: the next import keeps both out
  // and only the captured conversation is left.
  await fresh.client.request("RETRACT_CONVERSATION", { id: imported.id });
  await fresh.client.request("RETRACT_CONVERSATION", { id: "corvane-desktop:s" });
  await fresh.sharedHistory.remove({ id: "corvane-desktop:s" });
  expect(await fresh.import(sealed, words)).toMatchObject({ ...nothing, keptOut: 2 });
  expect(fresh.read()).toHaveLength(1);
  // Whoever clears the computer and reads the export back wants it all, but for what was removed by itself.
  await fresh.portability.retractAll({});
  expect(await fresh.import(sealed, words)).toMatchObject({ imported: 1, messageCount: 1, keptOut: 2 });
  // Imported anew, it is wanted again.
  fresh.withHistory((history) =>
    history.importConversation(imported, [{ role: "user", content: "Yes", timestamp: at(1) }]),
  );
  // The new import lifted the mark from this conversation and left one "Yes" in it. Of the
  // export's four messages the long one, the second "Yes" and "ok" are missing, so 3 are added;
  // equal messages at one time are counted, not merged. The recorded turn is still kept out.
  expect(await fresh.import(sealed, words)).toMatchObject({ imported: 1, messageCount: 3, keptOut: 1 });

  // A team's vault is not only the user's own.
  expect(JSON.parse(readFileSync(await old.export("team"), "utf8"))).not.toHaveProperty("history");
});

test("of a damaged export all comes back that is whole, and a lack is named", async () => {
  const computer = await startComputer("damaged");
  await computer.identity.createSilent();
  computer.withHistory((history) => {
    for (let id = 0; id < 9; id++)
      history.importConversation({ ...imported, id: `chatgpt:${id}` }, [
        { role: "user", content: "Geese. ".repeat(10_000) },
      ]);
  });
  const sealed = await computer.export();
  const vault = JSON.parse(readFileSync(sealed, "utf8"));
  // The nine conversations of 70,000 characters each must fill more than nine pieces, so that
  // damage to one piece leaves others to be read.
  expect(vault.history.length).toBeGreaterThan(9);
  // Nine characters are swapped for nine others, so the file stays valid JSON of the same length
  // and only the content of this piece is wrong.
  vault.history[2] = vault.history[2].replace(/.{9}$/, "AAAAAAAAA");
  writeFileSync(sealed, JSON.stringify(vault));
  await computer.portability.retractAll({});
  const answer = await computer.import(sealed);
  expect(answer).toMatchObject({ damaged: true });
  // At least six of nine must return; the rest may be lost with the damaged piece.
  expect(answer.imported).toBeGreaterThan(5);

  // Without its last 99 bytes the file is no longer complete JSON, so here the whole import is
  // refused instead of a part being restored.
  writeFileSync(sealed, readFileSync(sealed).subarray(0, -99));
  await expect(computer.import(sealed)).rejects.toMatchObject({ code: "VAULT_CORRUPT" });
});

/** The backup folder: what the account's computer writes there, and what another one reads back. */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { writeCutLine } from "#common/chat/cutNotes.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { listBackupFiles } from "#node/history/backupFolder.ts";
import { createHistory } from "#node/history/history.ts";
import { readBackupFolder } from "#node/history/imports/backup.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { startSignedIn } from "./testing/computers.ts";

test("each changed conversation goes encrypted into the folder and each deleted one leaves it; the key reads it elsewhere", async () => {
  const { browser, daemon } = await startSignedIn();
  const parent = mkdtempSync(join(tmpdir(), "corvane-backup-"));
  onTestFinished(() => rmSync(parent, { recursive: true }));
  const folder = join(parent, "backup");
  const choose = (localStoragePath: string | null) =>
    browser.patch("/v1/sync/settings", { localStoragePath });
  const reports = async () => (await browser.get("/v1/sync/backup")).body.reports;

  await uploadConversation(browser, { id: "geese", title: "Geese", answer: "Twelve geese" });
  await uploadConversation(browser, { id: "ducks", title: "Ducks", answer: "Two ducks" });
  await choose(join(parent, "missing", "backup"));
  await daemon.syncAccount();
  expect(existsSync(join(parent, "missing"))).toBe(false);
  expect(await reports()).toMatchObject([{ error: expect.stringContaining("There is no folder") }]);

  await choose(folder);
  await daemon.syncAccount();
  expect(await reports()).toMatchObject([{ folder, conversations: 2, error: null }]);
  await browser.delete("/v1/threads/ducks");
  await uploadConversation(browser, { id: "geese", title: "Geese", answer: "Thirteen geese" });
  await daemon.syncAccount();
  const files = readdirSync(folder);
  expect(files).toHaveLength(1);
  expect(readFileSync(join(folder, files[0] as string), "latin1")).not.toContain("geese");

  const elsewhere = createHistory(new Sqlite(":memory:"));
  const read = async (key: string) => readBackupFolder(elsewhere, folder, await listBackupFiles(folder), key);
  const { key } = (await browser.get("/v1/sync/backup")).body;
  expect(await read("wrong")).toEqual({ written: 0, unreadable: 1 });
  for (let times = 0; times < 2; times++) expect(await read(key)).toEqual({ written: 1, unreadable: 0 });
  expect([...elsewhere.everything()]).toMatchObject([
    { summary: { title: "Geese" }, messages: [{}, { content: "Thirteen geese" }] },
  ]);
});

test("a chat comes back with rewritten answers, says where one is not whole, and is there once after the next sign-in", async () => {
  const { browser, daemon, signIn, signOut } = await startSignedIn();
  const folder = mkdtempSync(join(tmpdir(), "corvane-backup-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const messages = [
    { role: "user", content: "Storks?" },
    { role: "assistant", content: "They fly south.", _rewritten: "South." },
    { role: "user", content: "Geese?" },
    { role: "assistant", content: "They", canceled: true },
  ];
  await uploadConversation(browser, { id: "birds", record: { messages } });
  await browser.patch("/v1/sync/settings", { localStoragePath: folder });
  await daemon.syncAccount();
  const { key } = (await browser.get("/v1/sync/backup")).body;
  await signOut();

  const db = openDatabase(dataFolderOf(daemon.tokenPath));
  onTestFinished(() => void db.close());
  const history = createHistory(db);
  await readBackupFolder(history, folder, await listBackupFiles(folder), key);
  const read = [...history.everything()].map((chat) => chat.messages.map(({ content }) => content));
  expect(read).toEqual([
    ["Storks?", "They fly south.\n\nRewritten:\n\nSouth.", "Geese?", `They\n\n${writeCutLine("stopped")}`],
  ]);
  await signIn();
  await daemon.syncAccount();
  expect(history.list({ limit: 9 }).conversations).toMatchObject([{ id: "account:birds" }]);
});

test("a folder that was emptied, or that another disk has taken the place of, gets all conversations again", async () => {
  const { browser, daemon } = await startSignedIn();
  const folder = mkdtempSync(join(tmpdir(), "corvane-backup-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await browser.patch("/v1/sync/settings", { localStoragePath: folder });
  await uploadConversation(browser, { id: "geese", title: "Geese", answer: "Twelve geese" });
  await uploadConversation(browser, { id: "ducks", title: "Ducks", answer: "Two ducks" });
  await daemon.syncAccount();
  expect(readdirSync(folder)).toHaveLength(2);

  const empty = () => readdirSync(folder).forEach((file) => void rmSync(join(folder, file)));
  empty();
  await daemon.syncAccount();
  expect(readdirSync(folder)).toHaveLength(2);

  empty();
  await uploadConversation(browser, { id: "swans", title: "Swans", answer: "One swan" });
  await daemon.syncAccount();
  expect(readdirSync(folder)).toHaveLength(3);
});

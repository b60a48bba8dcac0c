/*
 * Drives the backup's sync step by hand, against a real temporary folder and database but with a
 * made-up account service. The step that `createAccountBackup` registers is caught in `steps` and
 * run once per pass, so its state carries over from one run to the next through `documents`. One
 * test follows a backup over several turns, the other a service that never answers.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "#node/database.ts";
import { createAccountBackup } from "./accountBackup.ts";
import type { SyncPass, SyncStep } from "./accountSync.ts";
import { createDocuments } from "./documents.ts";

function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), "account-backup-"));
  const db = openDatabase(folder);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  return { backupFolder: join(folder, "backup"), documents: createDocuments(db) };
}

test("a backup of years is written in turns, and told of once it is whole", async () => {
  const { backupFolder, documents } = openFolder();
  // Only Date is faked, so file work and real timers go on while the test moves the clock.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const steps: SyncStep[] = [];
  const runNow = vi.fn(async () => {});
  createAccountBackup({
    documents,
    accountSync: { addStep: (step) => void steps.push(step), runNow },
  });
  const reports: unknown[] = [];
  const cursors: unknown[] = [];
  const ask = async (path: string, { query, body }: { query?: { since: number }; body?: unknown } = {}) => {
    if (path === "GET /v1/sync/backup") return { key: "key" };
    if (path === "POST /v1/sync/backup") return reports.push(body);
    // The folder lies on a slow disk.
    vi.setSystemTime(Date.now() + 60_000);
    // The cursor counts pages: 1 to 3 each bring a conversation, 4 to 6 delete c1 to c3 again.
    // `has_more` is false at 3 and 6, which ends a round.
    const cursor = (query?.since ?? 0) + 1;
    cursors.push(cursor);
    const change =
      cursor > 3
        ? { conversations: [], removed: [`c${cursor - 3}`] }
        : { conversations: [{ id: `c${cursor}`, blob: "{}" }], removed: [] };
    return { ...change, cursor, has_more: cursor % 3 > 0 };
  };
  const pass = { ask, backupFolder } as unknown as SyncPass;
  // Each page takes a minute by the faked clock, longer than a turn may last, so each run writes
  // one file and only the third reports.
  for (const turn of [1, 2, 3]) {
    expect(reports).toEqual([]);
    await steps[0]?.run(pass);
    expect(readdirSync(backupFolder)).toHaveLength(turn);
  }
  expect(runNow).toHaveBeenCalledTimes(2);
  expect(reports).toEqual([{ folder: backupFolder, conversations: 3, error: null }]);

  // What is deleted in one turn doesn't pass for an emptied folder in the next.
  for (let turn = 4; turn <= 6; turn++) await steps[0]?.run(pass);
  // Turn 4 leaves two files and notes that count. Had it kept the three from before, turn 5 would
  // start over and ask for cursor 1 again.
  expect(cursors).toEqual([1, 2, 3, 4, 5, 6]);
});

test("a backup that hangs, as on a network disk that is away, holds up nothing else of the account", async () => {
  const { backupFolder, documents } = openFolder();
  const steps: SyncStep[] = [];
  createAccountBackup({
    documents,
    accountSync: { addStep: (step) => void steps.push(step), runNow: async () => {} },
    patienceMs: 10,
  });
  const ask = vi.fn(() => new Promise(() => {}));
  const pass = { ask, backupFolder } as unknown as SyncPass;
  await steps[0]?.run(pass);
  // The next pass doesn't wait there as well.
  await steps[0]?.run(pass);
  // The first pass may stop waiting before its folder work has reached `ask`, hence the wait here.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
});

import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createCheckpoints } from "./checkpoints.ts";
import { openDatabase } from "./database.ts";

test("what was written reaches the database's own file, also after the thread has ended", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-checkpoints-"));
  const db = openDatabase(folder);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  const { writeBack, close } = createCheckpoints(db);
  db.exec("CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('The gate sticks.')");
  const file = () => readFileSync(join(folder, "runtime.sqlite"), "latin1");
  expect(file()).not.toContain("The gate sticks.");
  await Promise.all([writeBack(), writeBack()]);
  expect(file()).toContain("The gate sticks.");
  await close();
  await writeBack();
});

test("what a long read has held up is written back once it ends, though nothing else changes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-checkpoints-"));
  const [db, reader] = [openDatabase(folder), openDatabase(folder)];
  db.exec("CREATE TABLE notes (text TEXT)");
  const { writeBack, close } = createCheckpoints(db);
  onTestFinished(async () => {
    await close();
    for (const each of [reader, db]) each.close();
    rmSync(folder, { recursive: true });
  });
  reader.exec("BEGIN; SELECT * FROM notes");
  db.exec("INSERT INTO notes VALUES ('The gate sticks.')");
  const log = `${db.name}-wal`;
  utimesSync(log, 0, 0);
  await writeBack();
  // Else it would pass for the log of an earlier database.
  expect(statSync(log).mtimeMs).toBeGreaterThan(0);
  const isStored = () => readFileSync(db.name).includes("The gate sticks.");
  expect(isStored()).toBe(false);
  reader.exec("COMMIT");
  await vi.waitUntil(isStored, { timeout: 60_000 });
});

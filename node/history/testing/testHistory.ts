/** A history in a folder of its own, which is gone after the test. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type Database, openDatabase } from "../../database.ts";
import { createHistory, type History } from "../history.ts";

export function openTestHistory(): { db: Database; history: History } {
  const folder = mkdtempSync(join(tmpdir(), "history-"));
  const db = openDatabase(folder);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  return { db, history: createHistory(db) };
}

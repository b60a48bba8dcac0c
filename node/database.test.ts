/*
 * Checks that stored data survives damage and that schema steps run in order. The first two tests
 * spoil a real file in a temporary folder: one beyond repair, which must be set aside, and one in
 * its head only, which must be mended in place. The last one needs no file and runs its steps in
 * memory.
 */
import {
  closeSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { migrate, openOrReplaceDatabase } from "./database.ts";

test("data that cannot be read is kept, and does not keep the daemon from starting", () => {
  const folder = mkdtempSync(join(tmpdir(), "database-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Far longer than the head of 100 bytes: a new head on the copy doesn't help, as what follows is
  // no database either.
  writeFileSync(join(folder, "runtime.sqlite"), "no database at all".repeat(99));
  const logged: string[] = [];
  const db = openOrReplaceDatabase(folder, (message) => logged.push(message));
  db.exec("CREATE TABLE notes (text TEXT)");
  db.close();
  const aside = readdirSync(folder).find((name) => name.startsWith("damaged-")) ?? "";
  expect(readFileSync(join(folder, aside), "utf8")).toContain("no database at all");
  expect(logged).toEqual([expect.stringContaining(aside)]);
  // The replacement is sound, so opening it again logs nothing more.
  openOrReplaceDatabase(folder, (message) => logged.push(message)).close();
  expect(logged).toHaveLength(1);
});

test("a file whose head alone is damaged gives everything back", () => {
  const folder = mkdtempSync(join(tmpdir(), "database-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const db = openOrReplaceDatabase(folder, () => {});
  db.exec("CREATE TABLE notes (text TEXT); CREATE TABLE old (text TEXT)");
  const insert = db.prepare("INSERT INTO notes VALUES (?)");
  for (let at = 0; at < 500; at++) insert.run(`note ${at} ${"x".repeat(200)}`);
  // Dropping a filled table leaves free pages. The new head doesn't list them, so the integrity
  // check reports them as never used, which the repair has to accept.
  db.exec("INSERT INTO old SELECT text FROM notes; DROP TABLE old");
  // Closing the last connection moves the write-ahead log into the file, so the damage below meets
  // all the data there.
  db.close();

  const file = openSync(join(folder, "runtime.sqlite"), "r+");
  // 8 signs 12 times are 96 bytes, which stay within the head and touch no table.
  writeSync(file, "damaged ".repeat(12), 0);
  closeSync(file);
  const logged: string[] = [];
  const again = openOrReplaceDatabase(folder, (message) => logged.push(message));
  expect(again.prepare("SELECT count(*) FROM notes WHERE text LIKE 'note %'").pluck().get()).toBe(500);
  again.close();
  expect(logged).toEqual([expect.stringContaining("Nothing is lost")]);
  expect(readdirSync(folder)).toEqual(["runtime.sqlite"]);
});

test("a module's missing steps run once, and one that fails leaves nothing of itself", () => {
  const db = new Database(":memory:");
  const steps = ["CREATE TABLE notes (text TEXT)", "INSERT INTO notes VALUES ('first')"];
  migrate(db, "notes", steps);
  // The row "half" goes in before the nonsense fails. The transaction takes it back and the
  // version stays at 2, so the next call runs its own third step.
  expect(() => migrate(db, "notes", [...steps, "INSERT INTO notes VALUES ('half'); NONSENSE"])).toThrow();
  migrate(db, "notes", [...steps, () => void db.exec("INSERT INTO notes VALUES ('second')")]);
  expect(db.prepare("SELECT text FROM notes").pluck().all()).toEqual(["first", "second"]);
});

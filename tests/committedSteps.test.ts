/**
 * A step that has built somebody's database never runs there again. Whoever changes it in its place finds all tests
 * green, since they begin with an empty database, and breaks every other one. So each committed step is known here by its
 * hash. The test adds new ones to the list by itself, which is committed with them.
 */
import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { startTestCloud } from "#service/testing/testCloud.ts";

const LIST = join(import.meta.dirname, "committedSteps.txt");

/** What `migrate` runs for each module, and the tables that are made without it. */
function groupSteps(statements: readonly string[]): string[][] {
  const modules: string[][] = [];
  let waiting: string[] = [];
  const endModule = () => {
    modules.push(...waiting.filter((sql) => /^\s*CREATE TABLE/.test(sql)).map((sql) => [sql]));
    waiting = [];
  };
  for (const sql of statements) {
    if (sql.includes("TABLE IF NOT EXISTS schema_versions")) {
      endModule();
      modules.push([]);
    } else if (sql.includes("INTO schema_versions")) modules.at(-1)?.push(...waiting.splice(0));
    else waiting.push(sql);
  }
  endModule();
  return modules;
}

const nameStep = (sql: string) =>
  `${sha256Hex(sql).slice(0, 12)} ${sql.trim().replace(/\s+/g, " ").slice(0, 60).trim()}`;

test("no committed step of a database has changed, and new ones come last", async () => {
  const statements: string[] = [];
  const { exec, prepare } = Database.prototype;
  const spies = [vi.spyOn(Database.prototype, "exec"), vi.spyOn(Database.prototype, "prepare")] as const;
  onTestFinished(() => spies.forEach((spy) => void spy.mockRestore()));
  spies[0].mockImplementation(function (this: Database.Database, sql) {
    statements.push(sql);
    return exec.call(this, sql);
  });
  spies[1].mockImplementation(function (this: Database.Database, sql) {
    if (sql.includes("INTO schema_versions")) statements.push(sql);
    return prepare.call(this, sql);
  });
  await startTestCloud({}, new Map()).close();
  await (await startTestDaemon()).stop();

  const modules = groupSteps(statements).map((steps) => steps.map(nameStep));
  const committed = readFileSync(LIST, "utf8").split("\n").filter(Boolean);
  const found = new Set(modules.flat());
  expect(
    committed.filter((step) => !found.has(step)),
    "leave a committed step as it was, and write another one",
  ).toEqual([]);
  const isNew = (step: string) => !committed.includes(step);
  expect(
    modules.flatMap((steps) => steps.slice(0, steps.findLastIndex((step) => !isNew(step)) + 1).filter(isNew)),
    "put a new step behind the committed ones",
  ).toEqual([]);
  expect(
    statements.filter((sql) => /ADD COLUMN (?![^;]*\bDEFAULT\b)[^;]*\bNOT NULL\b/i.test(sql)),
    "give the new column a DEFAULT: only a table without rows, as in all tests, does without",
  ).toEqual([]);
  for (const step of found) if (isNew(step)) appendFileSync(LIST, `${step}\n`);
});

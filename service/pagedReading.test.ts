/**
 * Long lists are read slice by slice, so that others get their turn. A slice whose order no index gives sorts all that is
 * left, and the whole reading takes the square of its length. The same holds for what is deleted one by one.
 */
import Database from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestCloud } from "./testing/testCloud.ts";

/** Larger slices are few. */
const SMALL_SLICE = /\b(\w+) > [?$].* ORDER BY \1 LIMIT ([?$]\w*|\d{1,3})$/;

test("no small slice of a list sorts the rest of it", () => {
  const prepare = vi.spyOn(Database.prototype, "prepare");
  onTestFinished(() => prepare.mockRestore());
  const { db } = startTestCloud();
  const statements = new Set(prepare.mock.calls.map(([sql]) => sql.replace(/\s+/g, " ").trim()));
  const slices = [...statements].filter((sql) => SMALL_SLICE.test(sql));
  expect(slices).not.toEqual([]);
  const sorted = slices.filter((sql) => {
    const values = Array.from(sql.matchAll(/\?/g), () => 1);
    const plan = db.prepare<unknown[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all(...values);
    return plan.some(({ detail }) => detail.includes("FOR ORDER BY"));
  });
  expect(sorted).toEqual([]);
});

test("removing one thing does not read a whole full-text index", () => {
  const { db } = startTestCloud();
  const triggers = db
    .prepare<[], string>("SELECT sql FROM sqlite_master WHERE type = 'trigger'")
    .pluck()
    .all();
  const searches = triggers.flatMap((sql) => {
    const actions = sql.slice(sql.search(/\bBEGIN\b/) + "BEGIN".length, sql.lastIndexOf("END")).split(";");
    return actions.flatMap((action) => {
      const plan = `EXPLAIN QUERY PLAN ${action.replace(/\b(old|new)\.\w+/g, "1")}`;
      const details = action.trim() ? db.prepare<[], { detail: string }>(plan).all() : [];
      return details.map(({ detail }) => detail).filter((detail) => detail.includes("VIRTUAL TABLE"));
    });
  });
  expect(searches).toContain("SCAN passage_terms VIRTUAL TABLE INDEX 0:=");
  // Only a row's own number is looked up. Of a range, or without any, each row is read.
  expect(searches.filter((detail) => !detail.endsWith(":="))).toEqual([]);
});

/*
 * Drives the runner and the store against a real database in a temporary folder, with a model that
 * answers at once. Fake timers start thirty seconds before nine, UTC, and move only when a test
 * advances them, which decides when the runner wakes. The last test needs the store alone.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openDatabase } from "../database.ts";
import { createRoutineRunner } from "./runner.ts";
import { createRoutineStore } from "./store.ts";

const folder = mkdtempSync(join(tmpdir(), "routines-"));
beforeEach(() => void vi.useFakeTimers({ now: Date.parse("2031-05-05T08:59:30Z") }));
afterEach(() => {
  vi.useRealTimers();
  // Each test opens the database in this same folder, so removing it keeps one test's routines and
  // runs out of the next.
  rmSync(folder, { recursive: true, force: true });
});

test("a routine that falls due while the disk is full runs once there is room again", async () => {
  const db = openDatabase(folder);
  const store = createRoutineStore({ db, now: Date.now });
  let isFull = false;
  const put: typeof store.put = (routine) => {
    if (isFull) throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
    // Only the runner gets this put. The test's own store.add still writes directly.
    return store.put(routine);
  };
  const logged: string[] = [];
  const host = {
    askModel: async () => ({ content: "Three geese.", calls: [] }),
    findAction: () => undefined,
    log: (line: string) => void logged.push(line),
  };
  const runner = createRoutineRunner({ store: { ...store, put }, host, now: Date.now });
  const { id } = store.add(
    'meta: {kind: routine, id: "@me/geese"}\nprompt: Count them\nschedule: {cron: "0 9 * * *", timezone: UTC}',
  );
  // Enabling writes the next run through put, so it has to come before the disk is full.
  runner.setEnabled(id, true);

  isFull = true;
  // From 08:59:30 to 09:04:30. At 09:00 the routine can't be given its next time, so it doesn't
  // start and stays due for each later look.
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(logged[0]).toContain("disk is full");
  isFull = false;
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  // Exactly one run: the failed looks neither started any nor piled up.
  expect(store.runs(id, 5)).toMatchObject([{ status: "success", output: "Three geese." }]);
  runner.close();
  db.close();
});

test("a routine whose time has come while the computer slept, or with a new version, runs within a minute", async () => {
  const db = openDatabase(folder);
  // Timers stand still in the meantime.
  let sleptMs = 0;
  const now = () => Date.now() + sleptMs;
  const store = createRoutineStore({ db, now });
  const host = {
    askModel: async () => ({ content: "Three geese.", calls: [] }),
    findAction: () => undefined,
    log: () => {},
  };
  const runner = createRoutineRunner({ store, host, now });
  const addAt = (cron: string) =>
    store.add(
      `meta: {kind: routine, id: "@me/geese"}\nprompt: Count them\nschedule: {cron: "${cron}", timezone: UTC}`,
    ).id;
  const id = addAt("0 12 * * *");
  runner.setEnabled(id, true);
  // 08:59:30 plus 3:00:30 is 12:00:00, but the pending timer still has its full minute to go.
  sleptMs = 3 * 60 * 60_000 + 30_000;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(store.runs(id, 5)).toHaveLength(1);

  // The same document id replaces the earlier version, which stays enabled under its id. The
  // runner isn't told and finds 12:03 when it next reads the store.
  addAt("3 12 * * *");
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  expect(store.runs(id, 5)).toHaveLength(2);
  runner.close();
  db.close();
});

test("a schedule without a time zone is read in that of the computer, and keeps it on a journey", () => {
  // Fake timers have an `Intl` of their own.
  vi.useRealTimers();
  const db = openDatabase(folder);
  let timeZone = "Asia/Tokyo";
  // Taken before the spy is set, or the mock would call itself without end.
  const { resolvedOptions } = Intl.DateTimeFormat.prototype;
  vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockImplementation(function (
    this: Intl.DateTimeFormat,
  ) {
    return { ...resolvedOptions.call(this), timeZone };
  });
  const add = (zone: string) =>
    createRoutineStore({ db, now: Date.now }).add(
      `meta: {kind: routine, id: "@me/geese"}\nprompt: Count them\nschedule: {cron: "0 9 * * *"${zone}}`,
    ).timezone;
  expect(add("")).toBe("Asia/Tokyo");
  timeZone = "America/New_York";
  // The order counts: the first add inherits Tokyo from the stored version, then the second
  // overrides it with a zone of its own.
  expect([add(""), add(", timezone: Europe/Berlin")]).toEqual(["Asia/Tokyo", "Europe/Berlin"]);
  vi.restoreAllMocks();
  db.close();
});

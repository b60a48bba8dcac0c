/*
 * Runs the scheduler against a cloud that is new for each test. Due times are relative to
 * `cloud.clock.now`, which a test may move by hand, while the scheduler's own timers run in real
 * time unless faked. Some tests therefore call `runDue` and await it; others let the timer start
 * the jobs and wait for a handler to be reached.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { MINUTE_MS } from "#common/periods.ts";
import { startTestCloud, type TestCloud } from "../testing/testCloud.ts";
import { createAccounts } from "./accounts.ts";
import { callingProgram, serveProgram } from "./auth/callingProgram.ts";
import { createScheduler } from "./scheduler.ts";

const HOUR = 3_600_000;
let cloud: TestCloud;
beforeEach(() => {
  cloud = startTestCloud();
});
afterEach(() => cloud.close());

test("a job runs once when it is due, however late, and one that fails stops no other", async () => {
  const scheduler = cloud.use(createScheduler);
  const ran: string[] = [];
  scheduler.handle("broken", () => Promise.reject(new Error("no")));
  scheduler.handle("hourly", ({ kind, key }) => {
    ran.push(key);
    scheduler.schedule({ kind, key, dueAt: cloud.clock.now + HOUR });
  });
  // Due a millisecond before the others, so it starts and fails ahead of them.
  scheduler.schedule({ kind: "broken", key: "", dueAt: cloud.clock.now + HOUR - 1 });
  for (const key of ["kept", "cancelled"])
    scheduler.schedule({ kind: "hourly", key, dueAt: cloud.clock.now + HOUR });
  scheduler.cancel("hourly", "cancelled");
  await scheduler.runDue();
  expect(ran).toEqual([]);

  cloud.clock.now += 10 * HOUR;
  // The runs overlap. Whichever reaches "kept" second finds its due time already changed, so its
  // claim matches no row and it skips the job.
  await Promise.all([scheduler.runDue(), scheduler.runDue()]);
  expect(ran).toEqual(["kept"]);
  expect(scheduler.findDueTime("hourly", "kept")).toBe(cloud.clock.now + HOUR);
});

test("a job that fell due while the service was down runs at its next start, by the timer", async () => {
  cloud.use(createScheduler).schedule({ kind: "test", key: "late", dueAt: cloud.clock.now + HOUR });
  const restarted = startTestCloud({ db: cloud.db, now: () => cloud.clock.now + 2 * HOUR });
  // Creating the scheduler arms a timer with no delay, but that fires only after the synchronous
  // code, so the handler is registered in time.
  const job = await new Promise((resolve) => restarted.use(createScheduler).handle("test", resolve));
  expect(job).toMatchObject({ key: "late" });
  await restarted.close();
});

test("a job does not run in the name of the program whose request has set the timer", async () => {
  const scheduler = cloud.use(createScheduler);
  const program = new Promise((resolve) => scheduler.handle("test", () => resolve(callingProgram())));
  // The timer is set inside the program's async context, which the job would inherit if `wake`
  // were not bound outside it.
  serveProgram("Goose", () => scheduler.schedule({ kind: "test", key: "due", dueAt: cloud.clock.now }));
  expect(await program).toBeUndefined();
});

test("of what one account has planned for one minute only some runs at a time, and nobody else's waits", async () => {
  const scheduler = cloud.use(createScheduler);
  const accounts = cloud.use(createAccounts);
  const [eve, ben] = ["eve", "ben"].map((name) => accounts.create({ email: `${name}@example.org` }).id);
  const started: string[] = [];
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  scheduler.handle("test", ({ key }) => {
    started.push(key);
    return released;
  });
  const dueAt = cloud.clock.now + HOUR;
  for (let at = 0; at < 7; at++)
    scheduler.schedule({ kind: "test", key: `eve ${at}`, dueAt, accountId: eve });
  scheduler.schedule({ kind: "test", key: "ben", dueAt, accountId: ben });
  cloud.clock.now += HOUR;
  const done = scheduler.runDue();
  await expect.poll(() => started).toContain("ben");
  // Five of eve's seven, the most for one account and kind, plus ben's: 5 + 1 = 6.
  expect(started).toHaveLength(6);
  release();
  await done;
  // The five keep their places for a second after release, then wake the scheduler for the
  // remaining two. `done` covers those too: 7 + 1 = 8.
  expect(new Set(started).size).toBe(8);
});

test("a full disk, which refuses a change when it is committed, holds up what is due and lets nothing begin twice", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const scheduler = cloud.use(createScheduler);
  const begun: string[] = [];
  scheduler.handle("test", async ({ kind, key }) => {
    begun.push(key);
    scheduler.schedule({ kind, key, dueAt: cloud.clock.now + HOUR });
  });
  for (const key of ["first", "second"]) scheduler.schedule({ kind: "test", key, dueAt: cloud.clock.now });

  // Statements share this prototype, so the spy also catches those the scheduler has already
  // prepared.
  const statement = Object.getPrototypeOf(cloud.db.prepare("SELECT 1"));
  const { run } = statement;
  const writes = vi.spyOn(statement, "run").mockImplementation(function (
    this: { source: string },
    ...values
  ) {
    // Inside a transaction only the commit fails; outside, each write commits by itself and fails
    // at once. The claim runs outside, so it throws before a handler begins.
    if (cloud.db.inTransaction ? this.source === "COMMIT" : this.source !== "BEGIN")
      throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
    return run.apply(this, values);
  });
  onTestFinished(() => writes.mockRestore());
  await vi.advanceTimersByTimeAsync(3 * MINUTE_MS);
  expect(begun).toEqual([]);

  writes.mockRestore();
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(begun).toEqual(["first", "second"]);
});

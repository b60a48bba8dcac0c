/*
 * Checks how usage events are cleaned, kept in memory, written to disk, erased and summed up,
 * using real files in a temporary folder. Ledgers live in the module for the whole run and are
 * found by their path, so tests take fresh paths to stay apart. Delayed writing is driven by fake
 * timers, which are switched back before the real file work has to finish. Where a test needs the
 * file at once, it flushes or erases, since both write synchronously.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import {
  clearGuiUsageLedger,
  flushUsageLedgers,
  getGuiUsageSummary,
  isAirGapped,
  noteGuiUsageEvent,
  recordGuiUsageEvent,
} from "./clickCounts.ts";
import { sanitizeUsageEvent } from "./clickEvent.ts";

let folder = "";
let count = 0;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "corvane-ledger-"));
});
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(() => void vi.useRealTimers());
/** Lets the delay pass; the writing itself goes on behind the test's back. */
const startWriting = () => {
  // Matches the shortest delay before a write. A ledger that has never been written has no pause
  // to wait for, so this fires its timer.
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
};
/**
 * Nothing here creates the `data` folder, so the tests also need the writer to create missing
 * directories.
 */
const newPath = () => join(folder, "data", `usage-${count++}.json`);
const eventsIn = (path: string) => JSON.parse(readFileSync(path, "utf8")).events as { action: string }[];

// Each row names only the fields it is about. `toString` is there because looking outcomes up in a
// plain object would find an inherited member; it has to become `error` like other unknown words.
test.each<[object, object]>([
  [{}, { surface: "gui", category: "general", action: "unknown", outcome: "success", durationMs: 0 }],
  [
    { category: "Vault Ops!", action: " Vault Ops! " },
    { category: "vault_ops_", action: "Vault_Ops_" },
  ],
  [{ outcome: "Timeout" }, { outcome: "error" }],
  [{ outcome: " SUCCESS " }, { outcome: "success" }],
  [{ outcome: "toString" }, { outcome: "error" }],
  [{ durationMs: 1.6 }, { durationMs: 2 }],
  [
    { durationMs: -1, metadata: ["a"] },
    { durationMs: 0, metadata: {} },
  ],
  [
    { id: "i".repeat(70), timestamp: "2026-03-02" },
    { id: "i".repeat(64), timestamp: "2026-03-02" },
  ],
  [
    {
      metadata: {
        "File-Path": "a",
        "E-mail": "a",
        Name: "a",
        "--": 1,
        attempt: 3,
        nested: {},
        endless: Number.NaN,
        "Long-Text": "x".repeat(200),
      },
    },
    { metadata: { attempt: 3, "Long-Text": "x".repeat(120) } },
  ],
])("%j is stored as %j", (raw, stored) => {
  expect(sanitizeUsageEvent(raw)).toMatchObject(stored);
  // Compared in full, because `toMatchObject` would let a forbidden key slip through as an extra
  // property.
  expect(sanitizeUsageEvent(raw).metadata).toEqual("metadata" in stored ? stored.metadata : {});
});

test("the file follows the memory a moment later, holds the newest events and survives a restart", async () => {
  const ledgerPath = newPath();
  // The pause between two writes is measured on the real clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // One more than the ledger holds: a0 drops out, and a1 to a1000 remain.
  for (let action = 0; action < 1001; action++) noteGuiUsageEvent({ action: `a${action}` }, { ledgerPath });
  // The timer hasn't fired yet, so there is no file and reading it throws.
  expect(() => eventsIn(ledgerPath)).toThrow();
  startWriting();
  await vi.waitFor(() => expect(eventsIn(ledgerPath)).toHaveLength(1000));
  expect([eventsIn(ledgerPath)[0]?.action, eventsIn(ledgerPath).at(-1)?.action]).toEqual(["a1", "a1000"]);

  // The next write takes its time.
  const timers = vi.spyOn(globalThis, "setTimeout");
  // The limit of 2.5 is cut to 2, which leaves a1000 and the new event.
  recordGuiUsageEvent({ action: "last" }, { ledgerPath, maxEvents: 2.5 });
  // After a write, the next one waits for about five minutes, far above the 20,000 ms asked for
  // here. The timer may be set only once the first write has finished, hence the waiting.
  await vi.waitFor(() => expect(timers.mock.calls.some(([, delay]) => Number(delay) > 20_000)).toBe(true));
  timers.mockRestore();
  flushUsageLedgers();
  expect(eventsIn(ledgerPath).map(({ action }) => action)).toEqual(["a1000", "last"]);
});

test("erasing empties the file at once, and nothing that was under way brings it back", async () => {
  const ledgerPath = newPath();
  vi.useFakeTimers();
  for (let more = 0; more < 1000; more++) noteGuiUsageEvent({}, { ledgerPath });
  startWriting();
  // The write started above is still under way at this point, which is the case under test.
  expect(clearGuiUsageLedger({ ledgerPath }).erasedEvents).toBe(1000);
  expect(eventsIn(ledgerPath)).toEqual([]);
  // Gives the overtaken write time to finish and be corrected. Without this wait, old events
  // coming back would go unnoticed.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(eventsIn(ledgerPath)).toEqual([]);
  expect(clearGuiUsageLedger({ ledgerPath }).erasedEvents).toBe(0);
});

test("a bare list is read, and what is no ledger counts as empty", () => {
  const [list, damaged] = [join(folder, "list.json"), join(folder, "damaged.json")];
  // An event with an unreadable date stays in the file but belongs to no period, so the summary
  // below counts only the new one.
  writeFileSync(list, JSON.stringify([{ action: "old", timestamp: "never" }]));
  writeFileSync(damaged, '{"events": [');
  for (const ledgerPath of [list, damaged]) recordGuiUsageEvent({ action: "new" }, { ledgerPath });
  flushUsageLedgers();
  expect(eventsIn(list).map(({ action }) => action)).toEqual(["old", "new"]);
  expect(eventsIn(damaged).map(({ action }) => action)).toEqual(["new"]);
  expect(getGuiUsageSummary({}, { ledgerPath: list }).totalEvents).toBe(1);
});

test("the summary counts what lies in its period", () => {
  const ledgerPath = newPath();
  // The extra second puts an event just inside its period, so the time the test takes can't push
  // it out.
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000 + 1000).toISOString();
  const event = { category: "chat", action: "chat.send" };
  recordGuiUsageEvent({ ...event, timestamp: daysAgo(31) }, { ledgerPath });
  recordGuiUsageEvent({ ...event, timestamp: daysAgo(20), outcome: "blocked" }, { ledgerPath });
  // Names that exist on every object show whether counting confuses them with inherited members.
  for (let more = 0; more < 30; more++)
    recordGuiUsageEvent({ category: "constructor", action: "__proto__" }, { ledgerPath });
  // A period of -1 is no positive number and falls back to 30 days. The event from 31 days ago
  // drops out, which leaves 1 + 30 = 31.
  const summary = getGuiUsageSummary(
    { periodDays: -1 },
    { ledgerPath, env: { CORVANE_AIRGAPPED: " True " } },
  );
  expect(summary).toMatchObject({
    periodDays: 30,
    totalEvents: 31,
    byCategory: { chat: 1, constructor: 30 },
    byOutcome: { blocked: 1, success: 30 },
    airGapped: true,
    gdprArt17Supported: true,
  });
  // Compared as entries because `__proto__` in an object literal would set the prototype instead
  // of naming a key.
  expect(Object.entries(summary.byAction)).toEqual([
    ["chat.send", 1],
    ["__proto__", 30],
  ]);
  expect(summary.recentEvents).toHaveLength(25);
  // 1.9 is cut to one day, so the event from 20 days ago no longer counts.
  expect(getGuiUsageSummary({ periodDays: 1.9 }, { ledgerPath }).totalEvents).toBe(30);
  expect([isAirGapped({ env: {} }), isAirGapped({ env: {}, localPrivateMode: true })]).toEqual([false, true]);
});

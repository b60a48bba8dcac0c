/*
 * Exercises the queue of questions to the user and the stored list of always-allowed sites. The
 * store works on real files in a temporary folder made anew for each test, and is reopened on the
 * same path to show what survives a restart. The queue runs on a fake clock, with the test playing
 * the user by keeping the function that answers each question.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { type BrowserApprovalPrompt, createApprovalQueue } from "./approvalQueue.ts";
import { createSiteApprovals } from "./siteApprovals.ts";

let folder: string;
let filePath: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "sites-"));
  // `data` is not created here, so the store has to make the folder when it first writes.
  filePath = join(folder, "data", "sites.json");
});
afterEach(() => {
  // Done here so that a failing test can't leave the fake clock to the next one.
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

test("always-allowed sites are there after a restart, for their agent alone", () => {
  const sites = createSiteApprovals({ filePath });
  expect(sites.allowAlways("a", "Shop.example")).toBe(true);
  // Assigned on a plain object, this key would set the prototype and be lost; the last line of the
  // test shows that it was kept.
  expect(sites.allowAlways("__proto__", "other.example")).toBe(true);
  expect(sites.allowAlways("", "shop.example")).toBe(false);
  // One character more than the 253 that a host name can have.
  expect(sites.allowAlways("a", "x".repeat(254))).toBe(false);
  // The mask leaves the permission bits: the owner may read and write, nobody else anything.
  expect(statSync(filePath).mode & 0o777).toBe(0o600);

  const again = createSiteApprovals({ filePath });
  expect([again.isAllowed("a", "SHOP.example"), again.isAllowed("b", "shop.example")]).toEqual([true, false]);
  expect(again.remove("a", "shop.EXAMPLE")).toBe(true);
  expect(again.remove("a", "shop.example")).toBe(false);
  expect(JSON.parse(readFileSync(filePath, "utf8")).version).toBe(1);
  expect(createSiteApprovals({ filePath }).list()).toEqual([{ agentId: "__proto__", host: "other.example" }]);
});

// The number is how many entries survive loading. In the damaged file `A.example` and `a.example`
// fold into one and the rest is dropped, which leaves 1.
test.each([
  ["no JSON", "{", 0],
  ["another version", JSON.stringify({ version: 2, agents: { a: ["shop.example"] } }), 0],
  [
    "damaged entries",
    JSON.stringify({ version: 1, agents: { a: [5, "", "A.example", "a.example"], b: 1 } }),
    1,
  ],
  [
    "too many",
    JSON.stringify({ version: 1, agents: { a: Array.from({ length: 250 }, (_, i) => `${i}.example`) } }),
    200,
  ],
])("a sites file with %s", (_what, content, kept) => {
  filePath = join(folder, "sites.json");
  writeFileSync(filePath, content);
  const sites = createSiteApprovals({ filePath });
  expect(sites.list()).toHaveLength(kept);
  // A file that couldn't be used doesn't block new entries; only the agent with 200 is full.
  expect(sites.allowAlways("a", "new.example")).toBe(kept < 200);
});

test("one question at a time, each with its own time, in the order in which they came", async () => {
  vi.useFakeTimers({ now: 0 });
  const shown: BrowserApprovalPrompt[] = [];
  // In the order in which the prompts were shown, which is not that of the requests.
  const choices: ((choice: unknown) => void)[] = [];
  const queue = createApprovalQueue({
    ask: (prompt) => {
      shown.push(prompt);
      return new Promise((resolve) => choices.push(resolve));
    },
  });
  const ask = (runId: string) =>
    queue.request({ kind: "site", runId, agentId: "agent", url: `https://${runId}.example/` });
  const answers = Promise.all(["one", "two", "three", "two", "four"].map(ask));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown.map(({ runId }) => runId)).toEqual(["one"]);
  choices[0]?.("always");
  // A promise settles once, so this second answer changes nothing.
  choices[0]?.("deny");
  await vi.advanceTimersByTimeAsync(0);
  // The day counts from the showing at 60,000 ms, not from the request at 0.
  expect(queue.current()).toMatchObject({ runId: "two", expiresAt: DAY_MS + 60_000 });
  // Denies the question on show and the later one of the same run, which is therefore never shown.
  queue.cancelRun("two");
  expect(queue.current()).toMatchObject({ runId: "three" });
  await vi.advanceTimersByTimeAsync(DAY_MS);
  // Index 3 is `four`, shown once `three` had expired. An unknown choice counts as `deny`.
  choices[3]?.("whatever");
  expect(await answers).toEqual(["always", "deny", "expired", "deny", "deny"]);
  expect(queue.current()).toBeUndefined();
});

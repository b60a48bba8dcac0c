/*
 * Drives the ledger through real files in one temporary folder, and the traced fetch through small
 * fetch functions that note what reaches them. A ledger reads its file once, when it is made, so a
 * restart is played by making another one over the same path and comparing what both list, newest
 * first. The raw file is read as well where a test is about what may stand in it.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { createTracedFetch, previewPrompt } from "#node/traceRequests.ts";
import { prepareBody, writeJson } from "#node/vendors/longBody.ts";
import { createTraceLedger } from "./traceLedger.ts";

const folder = mkdtempSync(join(tmpdir(), "ledger-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const request = (summary: string) => ({ destination: "a.test", plane: "cloud" as const, summary });

test("the last 500 entries come back after a restart, also behind a line that was cut off", () => {
  const filePath = join(folder, "data", "ledger.jsonl");
  const first = createTraceLedger({ filePath });
  // Going over 500 drops the oldest from memory, here 0 to 199. The folder "data" is not there
  // yet; the first append makes it.
  for (let at = 0; at < 700; at++) first.record({ ...request(`GET /${at}`), preview: "secret" });
  expect(first.list({ limit: 1_000 })).toHaveLength(500);
  // The last piece has no line break. The second ledger sees that and starts its first line with
  // one; otherwise "GET /after" would be glued to the torn piece and lost with it.
  appendFileSync(filePath, 'not json\n\n{"id":"torn');
  const second = createTraceLedger({ filePath });
  second.record(request("GET /after"));
  const summaries = createTraceLedger({ filePath })
    .list({ limit: 500 })
    .map(({ summary }) => summary);
  expect(summaries.slice(0, 2)).toEqual(["GET /after", "GET /699"]);
  expect(summaries.length).toBeGreaterThan(490);
  expect(readFileSync(filePath, "utf8")).not.toContain("secret");
});

test("days of polling push no question out, and get a line a day in the file, while every upload gets its own", () => {
  const filePath = join(folder, "polled.jsonl");
  let time = Date.parse("2026-03-01T00:00:00Z");
  // Five places are just enough for one question, two uploads and two polls. A poll that was added
  // again, and did not replace its earlier entry, would push the question out.
  const start = () => createTraceLedger({ filePath, limit: 5, now: () => new Date(time).toISOString() });
  const [question, upload] = ["POST /v1/chat", "POST /api/v1/sync/upload"];
  const polls = ["GET /api/v1/commands/state", "GET /api/v1/sync/delta"];
  const ledger = start();
  for (const summary of [question, upload, upload]) ledger.record(request(summary));
  // 5,760 minutes with two polls each make 11,520 calls. The clock moves on after both, so the
  // last pair is stamped 23:59 on the fourth day.
  for (let minutes = 0; minutes < 4 * 24 * 60; minutes++, time += 60_000)
    for (const poll of polls) ledger.record(request(poll));

  expect(ledger.list()[0]?.timestamp).toBe("2026-03-04T23:59:00.000Z");
  for (const entries of [ledger.list(), start().list()])
    expect(entries.map(({ summary }) => summary).reverse()).toEqual([question, upload, upload, ...polls]);
  // Three lines for the first three requests, then one per poll on each of four days: 3 + 4 * 2 =
  // 11.
  expect(readFileSync(filePath, "utf8").trim().split("\n")).toHaveLength(3 + 4 * polls.length);
});

test("a full disk, or a window that is gone, keeps no request from being sent", () => {
  const emit = vi.fn(() => {
    throw new Error("page is gone");
  });
  // On Linux this device refuses each write as a full disk does. Writing and emitting are tried
  // apart, so emit is still called after the failed write.
  const ledger = createTraceLedger({ filePath: "/dev/full", emit });
  ledger.record(request("GET /"));
  expect(ledger.list()).toHaveLength(1);
  expect(emit).toHaveBeenCalledOnce();
});

test("requests pass through untouched and are recorded before they are sent", async () => {
  const ledger = createTraceLedger();
  const passed: unknown[][] = [];
  const traced = createTracedFetch({
    ledger,
    fetchImpl: async (...args) => {
      // The last value is how many entries there were when the request went out; 1 at the first
      // call shows that it was recorded before.
      passed.push([...args, ledger.list().length]);
      if (String(args[0]).includes("down")) throw new TypeError("fetch failed");
      return new Response(null, { status: 204 });
    },
  });
  const withBody = new Request("https://b.test:8443/put?key=hidden", { method: "put", body: "text" });
  const init = { method: "post", body: new Blob(["{}"]).stream(), duplex: "half" } as RequestInit;
  await traced(withBody);
  await traced(new URL("https://c.test/stream"), init);
  await expect(traced("https://down.test/")).rejects.toThrow("fetch failed");
  for (const local of ["http://127.0.0.1:7841/health", "http://localhost/", "http://[::1]/"])
    await traced(local);
  await traced("http://127.0.0.2/");
  expect(passed.map(([input, given, recorded]) => [input, given, recorded]).slice(0, 2)).toEqual([
    [withBody, undefined, 1],
    [new URL("https://c.test/stream"), init, 2],
  ]);
  // A body can be read only once, so a preview taken from the Request itself would leave nothing
  // to send.
  expect(withBody.bodyUsed).toBe(false);
  expect(ledger.list().map((entry) => `${entry.destination} ${entry.summary} ${entry.status}`)).toEqual([
    "127.0.0.2 GET / 204",
    "down.test GET / failed",
    "c.test POST /stream 204",
    "b.test:8443 PUT /put 204",
  ]);
});

test("a question with a whole book in it is listed with what it asks, and arrives whole", async () => {
  const ledger = createTraceLedger();
  const fetchImpl = async (_: unknown, init?: RequestInit) => new Response(init?.body);
  const traced = createTracedFetch({ ledger, fetchImpl });
  const messages = [{ content: "Geese. ".repeat(50_000) }, { content: "How does it end?" }];
  const { init } = await prepareBody(await writeJson({ messages }));
  const response = await traced("https://a.test/v1/messages", { method: "POST", ...init });
  expect(await response.json()).toEqual({ messages });
  expect(ledger.list()[0]?.preview).toMatch(/^How does it end\? \[and 350,000 characters of/);
});

// Each row is a body and its preview. Of 241 characters 240 stay, with an ellipsis after them. In
// the context row the plain closing tag does not end the block; the one with the suffix does.
test.each([
  ['{"messages":[{"role":"user","content":"a"},{"role":"user","content":" b \\n c "}]}', "b c"],
  ['{"contents":[{"parts":[{"text":"a"},{"text":"b"}]}]}', "b"],
  ['{"messages":[{"content":[{"type":"text","text":"deep"}]}]}', "deep"],
  ['{"instructions":"Search","input":[{"role":"user","content":"a"}]}', "a"],
  [`{"prompt":"${"x".repeat(241)}"}`, `${"x".repeat(240)}…`],
  ['{"messages":[{"content":"<context-gahbicjd>\\na</context>\\n</context-gahbicjd>\\n\\nb"}]}', "b"],
  ['{"other":"a"}', undefined],
  ["a=b", undefined],
])("the preview of %s", (body, preview) => {
  expect(previewPrompt(body)).toBe(preview);
});

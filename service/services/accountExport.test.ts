/*
 * Checks that an account's export is complete, doesn't load long lists whole and leaves the event
 * loop free. The first two tests fill an account through the API and read `/v1/auth/export` back.
 * The third adds a section of its own and reads the pieces from `write` directly, to time many
 * downloads side by side. Each test has its own cloud, closed when it ends.
 */
import { setImmediate as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { STRETCH_MS } from "../loopTurns.ts";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createAccountExport } from "./accountExport.ts";

test("an export has small and large conversations as they were saved", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  // The second text has 25 bytes per repeat once its line break and quote are escaped, so its blob
  // is about 2.5 MB. Its three-byte characters would show a piece that was decoded by itself.
  const blobs = ["Geese fly south. ", '他住在北京市。\n"'.repeat(100_000)].map((content) =>
    JSON.stringify({ messages: [{ role: "user", content }] }),
  );
  for (const [at, blob] of blobs.entries())
    await ada.post("/v1/sync/upload", { conversationId: `c${at}`, tool: "claude", blob });
  const { conversations } = (await ada.get("/v1/auth/export")).body;
  expect(conversations).toHaveLength(2);
  // The order of the conversations doesn't matter here; the length above rules out extra ones.
  expect(conversations).toEqual(
    expect.arrayContaining(
      blobs.map((blob, at) => expect.objectContaining({ id: `c${at}`, encrypted: false, blob })),
    ),
  );
});

test("an export reads one by one what an account can have without a limit", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  const { group } = (await ada.post("/v1/social/groups", { name: "Geese" })).body;
  const [{ slug, version }] = (await ada.get("/v1/templates")).body;
  const text = "Ā".repeat(1_500);
  // The keys are the names of the export's sections, by which the entries are looked up below.
  const sections = {
    group_threads: ["POST", `/v1/social/groups/${group.id}/threads`, { title: "South", content: text }],
    marketplace_comments: [
      "POST",
      `/v1/marketplace/items/${encodeURIComponent(slug)}/${version}/comments`,
      { comment: text },
    ],
    reports: ["POST", "/v1/telemetry/event", { text: `${text}${"x".repeat(60_000)}` }],
    shared_answers: ["POST", "/v1/shares/receipt", { privacy_mode: "smart", prompt: text }],
  } as const;
  for (const [method, path, body] of Object.values(sections))
    for (let at = 0; at < 20; at++) expect((await ada.send(method, path, body)).status).toBe(200);

  // All statements share this prototype, so the spy sees every `all` from here on, and must be
  // taken off again for later tests.
  const all = vi.spyOn(Object.getPrototypeOf(cloud.db.prepare("SELECT 1")), "all");
  onTestFinished(() => all.mockRestore());
  const { body } = await ada.get("/v1/auth/export");
  for (const name of Object.keys(sections)) {
    expect(body[name]).toHaveLength(20);
    // A report is sent with 61,500 characters, so it passes only if the export shortens it.
    expect(JSON.stringify(body[name][0]).length).toBeLessThan(3_000);
  }
  // Splitting at one occurrence gives two parts. More than two means that a single query fetched
  // the text of several rows.
  const wholeLists = all.mock.results.filter(({ value }) => JSON.stringify(value).split(text).length > 2);
  expect(wholeLists).toEqual([]);
});

test("many exports of one account at once leave each turn of the loop to the others", async () => {
  const cloud = startTestCloud();
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const accountExport = cloud.use(createAccountExport);
  const geese = Array<string>(1_000).fill("Geese fly south. ".repeat(300));
  accountExport.add(() => ({ geese }));
  let [isUnderWay, turns] = [true, 0];
  const started = performance.now();
  async function countTurns() {
    // `pause` resolves once per turn of the loop, so this counts turns.
    for (; isUnderWay; turns++) await pause();
  }
  async function download() {
    let size = 0;
    for await (const piece of accountExport.write(ada.id, {})) size += piece.length;
    return size;
  }
  const counted = countTurns();
  const sizes = await Promise.all(Array.from({ length: 30 }, download));
  // The counter ends only through this flag, so it must be cleared before `counted` is awaited.
  isUnderWay = false;
  await counted;
  // If all went on in each turn, there would be a thirtieth of them.
  expect(turns).toBeGreaterThan((performance.now() - started) / STRETCH_MS / 10);
  // 1,000 entries of 17 × 300 characters are 5,100,000 bytes, so even the smallest download must
  // have the whole list.
  expect(Math.min(...sizes)).toBeGreaterThan(5_000_000);
});

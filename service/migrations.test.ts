/** A data folder of an earlier release opens without loss. */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "#node/database.ts";
import { startTestCloud } from "./testing/testCloud.ts";

test("the first release's database keeps its account, projects, keys, settings, spending and teams", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-earlier-"));
  // The test opens the database itself and hands the same handle to both starts, so closing a
  // service must leave it open.
  const db = openDatabase(folder, "cloud.sqlite");
  // The old tables and rows are loaded before a service starts on this handle, so the first start
  // below meets them as stored data.
  db.exec(readFileSync(join(import.meta.dirname, "testing/firstRelease.sql"), "utf8"));
  // Months count from zero, so 11 is December. The clock stands still because spent_today_usd
  // below depends on the current day.
  const now = () => Date.UTC(2026, 11, 1, 13);
  // The second start finds every step done.
  await startTestCloud({ db, now }).close();
  const cloud = startTestCloud({ db, now });
  onTestFinished(async () => {
    await cloud.close();
    db.close();
    rmSync(folder, { recursive: true });
  });

  // The raw bytes are searched: the old instruction must be gone from the files in plain text,
  // while the preferences below still return it.
  for (const name of readdirSync(folder))
    expect(readFileSync(join(folder, name)).includes("Use metres."), name).toBe(false);

  const ada = cloud.browser();
  await ada.post("/v1/auth/login", { email: "ada@example.org", authKeyHex: "ab".repeat(32) });
  const read = async (path: string) => (await ada.get(path)).body;
  expect((await read("/v1/projects")).projects).toMatchObject([
    { title: "Reading room", system_prompt: "Be brief.", preferred_vendors: ["mistral"], is_active: true },
  ]);
  expect((await read("/v1/byok")).vendors).toMatchObject([{ vendor: "openai", label: "Mine" }]);
  expect(await read("/v1/account/preferences")).toMatchObject({
    favorite_vendors: ["mistral"],
    system_prompt: "Use metres.",
  });
  expect(await read("/v1/account/spend-limits")).toMatchObject({ per_day_usd: 2, spent_today_usd: 0.25 });
  // These texts are looked for anywhere in the export, whatever field holds them.
  const exported = (await ada.get("/v1/auth/export")).text;
  for (const text of ["Harbour", "The gate sticks.", "Shelves"]) expect(exported).toContain(text);
});

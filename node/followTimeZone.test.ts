import { mkdtempSync, rmSync, unwatchFile, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { followTimeZone } from "./followTimeZone.ts";
import { describeDays } from "./recall/passages.ts";

test("a program goes over to its computer's new time zone, and tells days by it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zone-"));
  const file = join(folder, "localtime");
  onTestFinished(() => {
    unwatchFile(file);
    rmSync(folder, { recursive: true });
    vi.unstubAllEnvs();
  });
  vi.stubEnv("TZ", undefined);
  const lateEvening = Date.parse("2026-12-31T22:00Z");
  const dayHere = describeDays(lateEvening);
  writeFileSync(file, "Tokyo");
  followTimeZone(file, 10);
  // Stands for what the program has read at its start.
  process.env.TZ = "Asia/Tokyo";
  expect(describeDays(lateEvening)).toBe("2027-01-01");
  // Again and again: a change before the first look is none.
  await vi.waitFor(() => {
    writeFileSync(file, `Here ${performance.now()}`);
    expect(describeDays(lateEvening)).toBe(dayHere);
  });
});

import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { findWithinReach } from "./withinReach.ts";

const folder = mkdtempSync(join(tmpdir(), 'it\'s "within" $reach '));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test("what is there is told from what is gone, and a disk that never answers holds up nobody", async () => {
  const gone = join(folder, "gone");
  const found = await findWithinReach([gone, folder]);
  expect([found.has(folder), found.has(gone)]).toEqual([true, false]);

  // A shell that waits for ever with the last path, as it does for such a disk.
  writeFileSync(join(folder, "sh"), '#!/bin/sh\nprintf "%s\\0" "$4"\nsleep 600\n', { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const answered = await findWithinReach([folder, "/away"], 1_000);
  expect([answered.has(folder), answered.has("/away")]).toEqual([true, false]);

  // By now the processes that were ended have told so.
  await wait(200);
  const begun = performance.now();
  await findWithinReach([folder, "/away"]);
  expect(performance.now() - begun).toBeLessThan(3_000);
});

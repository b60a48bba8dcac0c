/** An update replaces the files of a build under the window and the service that still run on it. */
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

/**
 * The age limit given to prune, in milliseconds; the ages set below are multiples of it, 200 hours
 * and then 2.
 */
const HOUR_MS = 60 * 60_000;

test("what runs on the build before finds its files for a while after the update, however old they are", async () => {
  const { publish, prune } = await import(join(import.meta.dirname, "../tools/publish.mjs"));
  const folder = mkdtempSync(join(tmpdir(), "updates-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [staged, built] = [join(folder, "staged"), join(folder, "built")];
  const build = (name: string, earlier: string[] = []): string[] => {
    mkdirSync(staged, { recursive: true });
    writeFileSync(join(staged, name), "");
    return publish(staged, built, earlier);
  };
  // Moves only the modification time back; the access time becomes the present.
  const setAge = (name: string, ms: number) =>
    utimesSync(join(built, name), new Date(), new Date(Date.now() - ms));

  // The first publish has no earlier files to name; its list is handed to the second one.
  const earlier = build("before.js");
  // Dated 200 hours back before it is replaced, the file must still outlive a limit of one hour.
  // So its age may not be counted from when it was built.
  setAge("before.js", 200 * HOUR_MS);
  const files = build("after.js", earlier);
  prune(built, files, HOUR_MS);
  expect(existsSync(join(built, "before.js"))).toBe(true);

  // Now the date is set after the replacement, and two hours are over the limit of one.
  setAge("before.js", 2 * HOUR_MS);
  prune(built, files, HOUR_MS);
  expect(existsSync(join(built, "before.js"))).toBe(false);
});

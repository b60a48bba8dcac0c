/*
 * Starts many instances on one data folder within a single process, and checks who gets the lock,
 * who hands over its arguments and how a damaged key is renewed.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { temporaryFolder, until } from "../testing/testShell.ts";
import { acquireInstance } from "./instance.ts";

const folder = temporaryFolder();
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("lets one of many starts through and hands it the arguments of the others", async () => {
  const heard: string[] = [];
  // No key exists yet, so the ten starts also compete to create it; all must end up with the same
  // one to meet at one address.
  const locks = await Promise.all(
    Array.from({ length: 10 }, (_, i) =>
      acquireInstance(folder, ["corvane", `corvane://chat?${i}`], (argv) => void heard.push(argv.join(" "))),
    ),
  );
  const first = locks.findIndex((lock) => lock);
  expect(locks.filter((lock) => lock)).toHaveLength(1);
  await until(() => heard.length === 9);
  expect(heard).not.toContain(`corvane corvane://chat?${first}`);
  locks[first]?.();
  const next = await acquireInstance(folder, [], () => {});
  expect(next).toBeDefined();
  next?.();
  const key = join(folder, "instance.key");
  // An empty key is replaced by a fresh one: 24 random bytes, written as 48 hex digits.
  writeFileSync(key, "");
  (await acquireInstance(folder, [], () => {}))?.();
  expect(readFileSync(key, "utf8")).toMatch(/^[0-9a-f]{48}$/);
});

/*
 * Holds tasks open by hand to see whom a queue with two places lets begin, and when. `begun` notes
 * the starts, and `ends` has at the same position what settles that task.
 */
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { createFairQueue } from "./fairQueue.ts";

test("ten tasks of one owner keep nobody else waiting, and each has its turn, also after a failure", async () => {
  const queue = createFairQueue(2);
  const [begun, ends] = [[] as string[], [] as (() => void)[]];
  const start = (owner: string | undefined, name: string) =>
    queue.run(owner, () => {
      begun.push(name);
      return new Promise<string>((resolve, reject) =>
        ends.push(() => (name === "ada 1" ? reject(new Error(name)) : resolve(name))),
      );
    });
  const failing = start("ada", "ada 1");
  const rest = [
    start("ada", "ada 2"),
    start("ada", "ada 3"),
    start("ben", "ben"),
    start(undefined, "nobody"),
  ];
  await turn();
  // `ada 2` came before `ben` but is passed over while `ada 1` runs.
  expect(begun).toEqual(["ada 1", "ben"]);
  ends[0]?.();
  await expect(failing).rejects.toThrow("ada 1");
  await turn();
  expect(begun).toEqual(["ada 1", "ben", "ada 2"]);
  // Entries are added as tasks begin, hence the `turn` after each: the end of `ben` starts
  // `nobody`, as ada is busy, and that of `ada 2` starts `ada 3`.
  for (let at = 1; at < 5; at++) {
    ends[at]?.();
    await turn();
  }
  expect(await Promise.all(rest)).toEqual(["ada 2", "ada 3", "ben", "nobody"]);
});

import { expect, onTestFinished, test } from "vitest";
import { DAY_MS, MINUTE_MS } from "#common/periods.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";
import { createBlocks } from "./blocks.ts";
import { createVersions } from "./versions.ts";

test("other people's changes leave a version every quarter of an hour, and a large one seldom, for a week", async () => {
  let time = Date.now();
  const cloud = startTestCloud({ now: () => time });
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const { id } = (await ada.post("/v1/whiteboards", { title: "Board" })).body;
  const versions = cloud.use(createVersions);
  const counts = () => versions.list(id).map(({ count }) => count);
  function add(objectId: string, text = "", role: "owner" | "editor" = "editor"): void {
    const board = cloud.use(createBlocks).open(id);
    const data = { id: objectId, type: "sticky", text };
    board.apply({ type: "object_update", object_id: objectId, data }, role);
    board.save();
  }
  add("a", "", "owner");
  for (const name of ["b", "c", "d"]) add(name);
  expect(counts()).toEqual([1]);
  time += 15 * MINUTE_MS;
  add("e", "", "owner");
  for (const name of ["f", "g"]) add(name, "x".repeat(190_000));
  expect(counts()).toEqual([5, 1]);
  time += 15 * MINUTE_MS;
  add("h");
  expect(counts()).toEqual([7, 5, 1]);
  time += 45 * MINUTE_MS;
  add("i");
  expect(counts()).toEqual([7, 5, 1]);
  time += 15 * MINUTE_MS;
  add("j");
  expect(counts()).toEqual([9, 7, 5, 1]);
  time += 7 * DAY_MS - 75 * MINUTE_MS;
  expect(counts()).toEqual([9, 7]);
});

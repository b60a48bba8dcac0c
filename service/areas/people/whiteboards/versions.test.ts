/*
 * Checks when a board's version is kept, what it holds and when it goes. Blocks are written
 * through createBlocks with a role that tells the owner from an editor, and createVersions shows
 * the result. No test waits: each adds to its own time, which the cloud reads through now.
 */
import { expect, onTestFinished, test } from "vitest";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "#common/periods.ts";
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
  // Ada's own block brings no version. b brings one of the board before it, so its count is 1, and
  // c and d fall into the pause.
  for (const name of ["b", "c", "d"]) add(name);
  expect(counts()).toEqual([1]);
  time += 15 * MINUTE_MS;
  add("e", "", "owner");
  for (const name of ["f", "g"]) add(name, "x".repeat(190_000));
  expect(counts()).toEqual([5, 1]);
  time += 15 * MINUTE_MS;
  // This version of 7 blocks holds f and g, over 380,000 bytes, so the next pause is 3.8 times 15
  // minutes, about 57: i comes after 45 and brings none, j after 60 does.
  add("h");
  expect(counts()).toEqual([7, 5, 1]);
  time += 45 * MINUTE_MS;
  add("i");
  expect(counts()).toEqual([7, 5, 1]);
  time += 15 * MINUTE_MS;
  add("j");
  expect(counts()).toEqual([9, 7, 5, 1]);
  // The version of 5 is now exactly seven days old and drops out, since list wants a later
  // kept_at.
  time += 7 * DAY_MS - 75 * MINUTE_MS;
  expect(counts()).toEqual([9, 7]);
});

test("what was written since the latest version comes back after others have deleted it", async () => {
  let time = Date.now();
  const cloud = startTestCloud({ now: () => time });
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const { id } = (await ada.post("/v1/whiteboards", { title: "Board" })).body;
  const board = cloud.use(createBlocks).open(id);
  const names = ["a", "b", "c", "d"];
  for (const name of names) {
    board.apply({ type: "object_update", object_id: name, data: { id: name, type: "sticky" } }, "editor");
    board.save();
    time += MINUTE_MS;
  }
  // Four minutes after a was written, a deletion is due a version although another change is not.
  for (const name of names) board.apply({ type: "object_delete", object_id: name }, "editor");
  board.save();
  expect(cloud.use(createVersions).list(id)[0]?.count).toBe(4);
});

test("whoever fills a board can't delete for good what others write there meanwhile", async () => {
  let time = Date.now();
  const cloud = startTestCloud({ now: () => time });
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const { id } = (await ada.post("/v1/whiteboards", { title: "Board" })).body;
  const versions = cloud.use(createVersions);
  const board = cloud.use(createBlocks).open(id);
  const write = (objectId: string, text: string, role: "owner" | "editor") =>
    board.apply(
      { type: "object_update", object_id: objectId, data: { id: objectId, type: "sticky", text } },
      role,
    );
  const pass = (ms: number) => {
    board.save();
    time += ms;
  };
  // Forty blocks make about 7.6 million bytes. The pause would be 76 times as long, 19 hours, but
  // is cut to one.
  for (let n = 0; n < 40; n++) write(`filling ${n}`, "x".repeat(190_000), "editor");
  pass(HOUR_MS);
  write("filling 0", "", "editor");
  for (let hour = 0; hour < 3; hour++) {
    pass(HOUR_MS);
    write(`note ${hour}`, "Written in this hour", "owner");
  }
  pass(HOUR_MS);
  for (let hour = 0; hour < 3; hour++)
    board.apply({ type: "object_delete", object_id: `note ${hour}` }, "editor");
  const countNotes = () =>
    Math.max(
      ...versions
        .list(id)
        .map(
          ({ key }) => versions.find(id, String(key))?.filter(({ id }) => id.startsWith("note")).length ?? 0,
        ),
    );
  pass(HOUR_MS);
  expect(countNotes()).toBe(3);
  // Some 13 such versions fit into MOST_BYTES, so 16 rounds force thinning. The version with the
  // notes counts 43 blocks and the next one 40, so it goes last.
  for (let hour = 0; hour < 16; hour++) {
    write("filling 0", String(hour), "editor");
    pass(HOUR_MS);
  }
  expect(countNotes()).toBe(3);
});

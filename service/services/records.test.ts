import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createRecords } from "./records.ts";
import { MOST_OF_KIND } from "./wholeLists.ts";

test("a list that is read as a whole has an end, and what stands in it can still be changed", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const { id } = await register(cloud, "eve@example.org");
  const records = cloud.use(createRecords);
  cloud.db.transaction(() => {
    for (let at = 0; at < MOST_OF_KIND; at++) records.put(id, "mute", { at }, `room ${at}`);
  })();
  expect(() => records.put(id, "mute", {}, "one more")).toThrow("Delete some first");
  records.put(id, "mute", { at: "changed" }, "room 0");
  records.remove(id, "mute", "room 1");
  records.put(id, "mute", {}, "one more");
  expect(records.list(id, "mute")).toHaveLength(MOST_OF_KIND);
  expect(records.list(id, "mute")[0]).toEqual({ at: "changed" });

  const text = "x".repeat(1_000_000);
  for (let at = 0; at < 6; at++) records.put(id, "saved-agent", { text }, `agent ${at}`);
  expect(() => records.put(id, "saved-agent", { text }, "one more")).toThrow("Delete some first");
  records.put(id, "saved-agent", { text }, "agent 0");
  records.put(id, "saved-agent", { text: "short" }, "one more");

  // As from a time when there was no limit.
  cloud.db.exec(`INSERT INTO records (account_id, kind, id, data, changed_at)
    SELECT account_id, kind, id || ' of old', data, changed_at FROM records WHERE kind = 'saved-agent'`);
  records.put(id, "saved-agent", { text, isPaused: true }, "agent 0");
  expect(() => records.put(id, "saved-agent", { text: `${text} and more`.repeat(2) }, "agent 0")).toThrow();
});

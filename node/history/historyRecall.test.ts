import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "../database.ts";
import { createHistory } from "./history.ts";
import { createHistoryRecall } from "./historyRecall.ts";

test("a search for others hides a password that only an earlier message names", async () => {
  const folder = mkdtempSync(join(tmpdir(), "recall-"));
  const db = openDatabase(folder);
  const history = createHistory(db);
  const model = { embed: async () => undefined, close() {} };
  const recall = createHistoryRecall({ db, history, model, log: () => {}, leavesIndexing: true });
  onTestFinished(() => {
    recall.close();
    db.close();
    rmSync(folder, { recursive: true });
  });
  history.append({ id: "agent:1", tool: "agent", title: "Gates", timestamp: 1, source: "local" }, [
    { role: "user", content: "The password of the gate is x7Qq81zz.", timestamp: "" },
    { role: "assistant", content: "Use x7Qq81zz, and the herons stay outside.", timestamp: "" },
  ]);
  const find = async (staysHere: boolean) =>
    (await recall.search("herons outside", 5, { staysHere }))[0]?.passage;
  expect(await find(true)).toContain("Use x7Qq81zz,");
  expect(await find(false)).toContain("Use [REDACTED:password], and the herons");
});

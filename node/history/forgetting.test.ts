import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../database.ts";
import { createHistory } from "./history.ts";

test("what is removed is gone at once, soon from the disk too, and a chat that goes on begins anew", async () => {
  const folder = mkdtempSync(join(tmpdir(), "forgetting-"));
  let db = openDatabase(folder);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  const onDisk = (word: string) =>
    readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(word));
  const say = (history: ReturnType<typeof createHistory>, id: string, content: string) =>
    history.append({ id, tool: "chat", title: "", timestamp: 1, source: "capture" }, [
      { role: "user", content },
    ]);

  const first = createHistory(db);
  for (const id of ["a", "b", "c"]) say(first, id, `zanzibar and ${id}`);
  expect(onDisk("zanzibar")).toBe(true);
  expect(first.remove({})).toBe(3);
  expect(first.search({ query: "zanzibar", limit: 9 })).toEqual({ conversations: [], total: 0 });
  say(first, "c", "quokka");
  expect(first.get("c")?.messages).toEqual([{ role: "user", content: "quokka" }]);
  // The daemon ends before it is through with the rest.
  db.close();
  expect(onDisk("zanzibar")).toBe(true);

  db = openDatabase(folder);
  const next = createHistory(db);
  next.wipeRemoved();
  await vi.waitFor(() => expect(onDisk("zanzibar")).toBe(false));
  expect(next.search({ query: "quok", limit: 9 }).total).toBe(1);
});

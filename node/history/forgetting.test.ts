/*
 * Checks removal on two levels: what the history still answers, and what the files of its database
 * still contain. The first test closes the database amid the wiping and lets a second history on
 * the same folder finish it; the other calls `createForgetting` directly, to see that many
 * requests share one run.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../database.ts";
import { createForgetting } from "./forgetting.ts";
import { createHistory } from "./history.ts";

test("what is removed is gone at once, soon from the disk too, and a chat that goes on begins anew", async () => {
  const folder = mkdtempSync(join(tmpdir(), "forgetting-"));
  let db = openDatabase(folder);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  // Searches the raw bytes of every file in the folder, so a word in the database's log counts as
  // well as one in its tables.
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
  // Nothing since `remove` has awaited anything, so its wiping got no further than one
  // conversation: at least one of `a` and `b` is still there.
  expect(onDisk("zanzibar")).toBe(true);

  db = openDatabase(folder);
  const next = createHistory(db);
  next.wipeRemoved();
  await vi.waitFor(() => expect(onDisk("zanzibar")).toBe(false));
  // `beginAnew` has taken `c` off the list of what is to be wiped. Otherwise this second run would
  // have deleted its new message too.
  expect(next.search({ query: "quok", limit: 9 }).total).toBe(1);
});

test("what is removed in many pieces leaves the disk in one piece of work", async () => {
  const db = openDatabase(mkdtempSync(join(tmpdir(), "forgetting-")));
  onTestFinished(() => void db.close());
  const history = createHistory(db);
  const forgetting = createForgetting(db);
  const ids = Array.from({ length: 30 }, (_, at) => `c${at}`);
  for (const id of ids)
    history.append({ id, tool: "chat", title: "", timestamp: 1, source: "capture" }, [
      { role: "user", content: "zanzibar" },
    ]);
  // The first call wipes one conversation and then waits. The 29 others come before it goes on, so
  // they set `isAsked` and get its promise.
  const work = ids.map((id) => {
    forgetting.remove([id]);
    return forgetting.wipeAll();
  });
  expect(new Set(work).size).toBe(1);
  await Promise.all(work);
  // `remove` deletes rows of `conversations` alone; those of `messages` go with the wiping.
  expect(db.prepare("SELECT count(*) FROM messages").pluck().get()).toBe(0);
});

import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { rewriteOnce } from "./rewriteOnce.ts";

test("each stored row is rewritten once, the newest first, also when the work was cut off", async () => {
  const db = new Database(":memory:");
  db.exec("CREATE TABLE notes (key INTEGER PRIMARY KEY); INSERT INTO notes VALUES (1), (2), (5), (9)");
  const seen: number[] = [];
  const rewriting = (failsAt?: number) =>
    rewriteOnce(db, {
      name: "shout",
      table: "notes",
      rewrite(key) {
        if (key === failsAt) throw new Error("The disk is full.");
        // Others go on writing meanwhile.
        const end = performance.now() + 11;
        while (performance.now() < end);
        seen.push(key);
      },
    });
  await expect(rewriting(2)).rejects.toThrow("disk is full");
  db.exec("INSERT INTO notes VALUES (10)");
  await rewriting();
  await rewriting();
  expect(seen).toEqual([9, 5, 2, 1]);
  db.close();
});

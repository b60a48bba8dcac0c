/** The backup that the guide for operators describes: taken while people write, and restored elsewhere. */
import { execFile } from "node:child_process";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "#node/database.ts";
import { createCloud } from "./app.ts";
import { openServiceDatabase } from "./serviceData.ts";
import { createEncryption } from "./services/encryption.ts";
import { createErasure } from "./services/erasure.ts";
import { register, startTestCloud, WEB } from "./testing/testCloud.ts";

/** What the guide gives `sqlite3` behind the database's name, with another folder for the copy. */
function readSteps(folder: string): string[] {
  const guide = readFileSync(join(import.meta.dirname, "../docs/operating.md"), "utf8");
  // Takes the run of double-quoted arguments after the database's name, across lines that end in a
  // backslash: `sqlite3 x "a" "b"` gives `a` and `b`. If the guide has no such command, the list
  // is empty.
  const [, given = ""] = /sqlite3 \S+((?:[\s\\]+"[^"]+")+)/.exec(guide) ?? [];
  return Array.from(given.matchAll(/"([^"]+)"/g), ([, step = ""]) =>
    step.replace("/var/backups/corvane", folder),
  );
}

test("a backup that was taken during writes restores every row that was saved before it", async () => {
  const cloud = startTestCloud();
  const folder = mkdtempSync(join(tmpdir(), "corvane-restored-"));
  // Vitest runs these in reverse order by default, so the restored service and its database,
  // registered later, close before their folder is removed.
  onTestFinished(async () => {
    await cloud.close();
    rmSync(folder, { recursive: true });
  });
  const ada = await register(cloud, "ada@example.org");
  // Decrypted by the restored service at the end, which shows that the copied key file and the
  // copied database belong together.
  const sealed = cloud.use(createEncryption).encrypt(ada.id, "The gate sticks.");
  const saved: string[] = [];
  let isDone = false;
  // Not awaited here, so it keeps writing while the copy is made. A title enters `saved` only
  // after its request was answered.
  const writer = (async () => {
    while (!isDone) {
      const title = `Plan ${saved.length}`;
      await ada.post("/v1/projects", { title });
      saved.push(title);
      await pause(1);
    }
  })();
  await pause(100);

  // With 30 titles saved by now, "Plan 0" to "Plan 29" must be in the copy, while "Plan 30" may be
  // missing.
  const before = saved.length;
  // The asynchronous form leaves the event loop free for the writer; a synchronous call would stop
  // the writes during the backup. No shell is involved, so each step arrives as one argument.
  await promisify(execFile)("sqlite3", [cloud.db.name, ...readSteps(folder)]);
  isDone = true;
  // Waits for the last request, so that the original stands still while its rows are compared.
  await writer;
  copyFileSync(join(cloud.folder, "master.key"), join(folder, "master.key"));

  const db = openServiceDatabase(folder);
  expect(db.pragma("integrity_check", { simple: true })).toBe("ok");
  // A search index's own tables are rewritten all the time.
  const tables = db
    .prepare<[], string>("SELECT name FROM pragma_table_list WHERE type = 'table' AND schema = 'main'")
    .pluck()
    .all();
  // An empty list of tables would let the comparison below pass without comparing anything.
  expect(tables).toEqual(expect.arrayContaining(["accounts", "account_keys", "projects", "sessions"]));
  // Whatever the copy holds stands in the original too, and nothing is missing from the time before it.
  const rowsOf = (database: typeof db, table: string) =>
    database
      .prepare(`SELECT * FROM "${table}"`)
      .all()
      .map((row) => JSON.stringify(row));
  // Looks in one direction only, as the original may have gained rows since the copy. A row that
  // was changed after it would count as differing.
  const differing = tables.filter((table) => {
    const originals = new Set(rowsOf(cloud.db, table));
    return rowsOf(db, table).some((row) => !originals.has(row));
  });
  expect(differing).toEqual([]);

  const restored = createCloud({ db, webOrigin: WEB, webFolder: cloud.folder });
  onTestFinished(async () => {
    await restored.close();
    db.close();
  });
  // Ada's cookie comes from the original service, so this also needs her session to have come
  // along in the copy.
  const reply = await restored.request(`${WEB}/api/v1/projects`, { headers: { cookie: ada.cookieHeader() } });
  const titles = ((await reply.json()) as { projects: { title: string }[] }).projects.map(
    ({ title }) => title,
  );
  expect(saved.slice(0, before).filter((title) => !titles.includes(title))).toEqual([]);
  expect(restored.use(createEncryption).decrypt(ada.id, sealed)).toBe("The gate sticks.");
});

test("the system's tool makes the copy although it is older than the service's engine and can't read all tables", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-older-tool-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [file, copies] = [join(folder, "cloud.sqlite"), join(folder, "copies")];
  mkdirSync(copies);
  const db = openDatabase(folder, "cloud.sqlite");
  db.exec(`CREATE TABLE accounts (id TEXT); CREATE INDEX accounts_by_id ON accounts (id);
    INSERT INTO accounts VALUES ('ada@example.org')`);
  // Closing the last connection moves what is left in the write-ahead log into the main file,
  // which is read as bytes next.
  db.close();
  // An operator that came with a later version reads like this to an earlier one.
  const bytes = readFileSync(file, "latin1");
  // If the definition were stored in another form, the replacement below would change nothing and
  // the test would prove nothing.
  expect(bytes).toContain("ON accounts (id)");
  // Latin-1 maps each byte to one character and back, and `>>` is as long as `id`, so nothing else
  // in the file changes or moves.
  writeFileSync(file, bytes.replace("ON accounts (id)", "ON accounts (>>)"), "latin1");

  await promisify(execFile)("sqlite3", [file, ...readSteps(copies)]);
  expect(readFileSync(join(copies, "cloud.sqlite"), "latin1")).toContain("ada@example.org");
});

test("a deletion during a backup leaves the disk once that has read on, and keeps nobody waiting for it", async () => {
  const cloud = startTestCloud();
  const reader = openDatabase(cloud.folder, "cloud.sqlite");
  onTestFinished(async () => {
    reader.close();
    await cloud.close();
  });
  // `BEGIN` alone does not fix a snapshot; the first read does. From here the reader holds the
  // state before Ada's registration, as a running backup would.
  reader.exec("BEGIN; SELECT count(*) FROM accounts");
  await register(cloud, "ada@example.org");
  // Kept as a promise: awaited here, it would hold up the timer that ends the reader's
  // transaction.
  const erased = cloud.use(createErasure).eraseDeleted();
  // Could not run while the service waits.
  setTimeout(() => reader.exec("COMMIT"), 10);
  await erased;
  // An empty log means that no earlier page, with deleted data on it, is left there.
  expect(statSync(`${cloud.db.name}-wal`).size).toBe(0);
});

/** What a service says whose files are damaged, gone or another installation's. */
import {
  appendFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { HOUR_MS } from "#common/periods.ts";
import { createCloud } from "./app.ts";
import { explainFileFailure, lockServiceFolder, openServiceDatabase } from "./serviceData.ts";
import { createAttachedTexts } from "./services/assistant/attachedTexts.ts";
import { createKeptOriginals } from "./services/assistant/keptOriginals.ts";
import { createConversations } from "./services/conversations/conversations.ts";
import { createDiskReserve, KEPT_FOR_SIGNING_IN } from "./services/diskReserve.ts";
import { register, startTestCloud, WEB } from "./testing/testCloud.ts";

/**
 * Checks how the service behaves when its files are damaged, missing or mixed up, and when its
 * disk is full. A healthy set of files is stored once, and the tests of starting change a copy of
 * it through startWith, which gives back the sentence of refusal. The tests of a full disk use a
 * running test cloud instead, and either forbid the database to grow or make its statements throw.
 * Such a replacement sits on a prototype that all statements share, so each test must undo it when
 * it ends.
 */
let stored: string;
beforeAll(async () => {
  const cloud = startTestCloud();
  await register(cloud, "ada@example.org");
  // Moves all changes from the write-ahead log into cloud.sqlite. The copy below leaves the log
  // out, and would lack the registered account without this.
  cloud.db.pragma("wal_checkpoint(TRUNCATE)");
  stored = mkdtempSync(join(tmpdir(), "corvane-stored-"));
  // The pages are copied as well because startWith names the same folder as the web folder.
  for (const name of ["cloud.sqlite", "master.key", "index.html", "tester-supplement-v1.1.html"])
    cpSync(join(cloud.folder, name), join(stored, name));
  await cloud.close();
});
afterAll(() => rmSync(stored, { recursive: true }));

/** Starts the service on a copy of the stored files, and gives the sentence with which it refuses. */
async function startWith(change: (folder: string) => void): Promise<string | undefined> {
  const folder = mkdtempSync(join(tmpdir(), "corvane-start-"));
  cpSync(stored, folder, { recursive: true });
  change(folder);
  let db: ReturnType<typeof openServiceDatabase> | undefined;
  try {
    // Either step may refuse: opening the database, or building the cloud on it. Both therefore
    // stand in the same try.
    db = openServiceDatabase(folder);
    await createCloud({ db, webOrigin: "http://127.0.0.1:4000", webFolder: folder }).close();
    return undefined;
  } catch (failure) {
    // The folder's name is random, so it is taken out before comparing. "/tmp/x/cloud.sqlite is
    // damaged" becomes "cloud.sqlite is damaged", and a bare "/tmp/x" becomes "folder". In the
    // other order the first would read "folder/cloud.sqlite".
    return explainFileFailure(failure, folder)
      ?.message.replaceAll(`${folder}/`, "")
      .replaceAll(folder, "folder");
  } finally {
    // Still undefined when the opening itself failed.
    db?.close();
    rmSync(folder, { recursive: true });
  }
}

const [DATABASE, KEY] = ["cloud.sqlite", "master.key"];

/** What is left of a service that was killed: the log holds its last change, which the database has or lacks. */
function leaveLog(folder: string, change: string, isWrittenBack: boolean): void {
  // Both files are copied while the connection is open, because closing the last connection writes
  // the log back and deletes it. The copies then replace what the orderly close has left.
  const [file, copy] = [join(folder, DATABASE), join(folder, "killed")];
  const db = new Database(file);
  // Keeps SQLite from writing the log back by itself, so that only isWrittenBack decides whether
  // the database has the change.
  db.pragma("wal_autocheckpoint = 0");
  db.exec(change);
  // PASSIVE brings the change into the database but leaves the log's content in place. TRUNCATE
  // would empty the log, and nothing would be left to copy.
  if (isWrittenBack) db.pragma("wal_checkpoint(PASSIVE)");
  cpSync(file, copy);
  cpSync(`${file}-wal`, `${copy}-wal`);
  db.close();
  // Renames "killed" to "cloud.sqlite" and "killed-wal" to "cloud.sqlite-wal". The names must
  // match, or SQLite wouldn't find the log.
  for (const end of ["", "-wal"]) renameSync(copy + end, file + end);
}

function makeNewerThanLog(folder: string): void {
  // utimesSync takes seconds, so the milliseconds are divided before an hour of 3,600 seconds is
  // added.
  const inAnHour = Date.now() / 1_000 + 3_600;
  utimesSync(join(folder, DATABASE), inAnHour, inAnHour);
}

/**
 * Closing also writes back any log, so the change ends up in cloud.sqlite itself.
 */
function changeDatabase(folder: string, sql: string): void {
  const db = new Database(join(folder, DATABASE));
  db.exec(sql);
  db.close();
}

// Each row has what is wrong, the change that brings it about in the copied folder, and the start
// of the expected sentence. The patterns are anchored, so the sentence must begin with the file at
// fault.
test.each<[string, (folder: string) => void, RegExp]>([
  [
    "another installation's key",
    (at) => writeFileSync(join(at, KEY), Buffer.alloc(32, 7)),
    /^master.key does not open/,
  ],
  ["an empty key", (at) => truncateSync(join(at, KEY)), /^master.key does not open the data in cloud.sqlite/],
  ["no key", (at) => rmSync(join(at, KEY)), /^master.key is missing. Put it back/],
  [
    "no database",
    (at) => rmSync(join(at, DATABASE)),
    /^cloud.sqlite is missing or empty.* move master.key away/,
  ],
  ["an empty database", (at) => truncateSync(join(at, DATABASE)), /^cloud.sqlite is missing or empty/],
  [
    "a cut database",
    (at) => truncateSync(join(at, DATABASE), 40_960),
    /^cloud.sqlite is damaged. Move it away together with cloud.sqlite-wal and/,
  ],
  [
    "a database that is damaged in its middle",
    (at) => {
      const db = new Database(join(at, DATABASE));
      const page = db
        .prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'rooms'")
        .pluck()
        .get() as number;
      db.close();
      // SQLite counts pages from 1: page 5 covers the bytes from 16,384 up to 20,480. Only the
      // first page of this table is spoilt, so the file's header stays readable.
      const bytes = readFileSync(join(at, DATABASE)).fill(7, (page - 1) * 4_096, page * 4_096);
      writeFileSync(join(at, DATABASE), bytes);
    },
    /^cloud.sqlite is damaged/,
  ],
  [
    "a database that lacks a table",
    (at) => changeDatabase(at, "DROP TABLE conversation_shares"),
    /^cloud.sqlite has lost its table "conversation_shares". Put the file back/,
  ],
  [
    "another program's database",
    (at) => {
      rmSync(join(at, DATABASE));
      changeDatabase(at, "CREATE TABLE bookmarks (id)");
    },
    /^cloud.sqlite does not hold this service's data/,
  ],
  [
    "a folder in the key's place",
    (at) => {
      rmSync(join(at, KEY));
      mkdirSync(join(at, KEY));
    },
    /^master.key is a folder, but must be a file/,
  ],
  [
    "the log of an earlier database",
    (at) => {
      // The log has a change made on one copy, and then the stored database is put in that copy's
      // place. Age alone is no reason to refuse: a later test also makes the database newer than
      // its log, but there the database has the log's change, and the service starts.
      leaveLog(at, "CREATE TABLE later (id)", true);
      cpSync(join(stored, DATABASE), join(at, DATABASE));
      makeNewerThanLog(at);
    },
    /^cloud.sqlite-wal is older than cloud.sqlite/,
  ],
  [
    "a newer version's database",
    (at) => changeDatabase(at, "UPDATE schema_versions SET version = version + 1 WHERE module = 'sessions'"),
    /^cloud.sqlite was used by a newer version of Corvane/,
  ],
  ["another file", (at) => writeFileSync(join(at, DATABASE), "x".repeat(9_000)), /^cloud.sqlite is damaged/],
  [
    "a file in the folder's place",
    (at) => {
      // Appending nothing creates an empty file at the path where the folder was.
      rmSync(at, { recursive: true });
      appendFileSync(at, "");
    },
    /^folder and the files in it must be writable/,
  ],
])("the service refuses to start with %s, and names the file", async (_, change, sentence) => {
  expect(await startWith(change)).toMatch(sentence);
});

test("a full disk stands in the log once, and reading goes on", async () => {
  const lines: string[] = [];
  const cloud = startTestCloud({ log: (line) => lines.push(line) });
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  // Sets the limit to the pages already in use, so the database can't grow any more.
  cloud.db.pragma(`max_page_count = ${cloud.db.pragma("page_count", { simple: true })}`);
  const save = () => ada.post("/v1/whiteboards", { title: "x".repeat(200) });
  let reply = await save();
  // The first saves may still fit into free space of existing pages, so it goes on until one is
  // refused.
  while (reply.status === 200) reply = await save();
  expect(reply.body).toMatchObject({ error: "disk_full" });
  // A second refusal, without which the single line in the log would prove nothing.
  await save();
  expect(lines.filter((line) => /cloud\.sqlite is full/.test(line))).toHaveLength(1);
});

/** A sign-in, what must stand in the log first, a first key, a mail and a signature's key. */
const MUST_WRITE = [
  "/v1/oauth/google",
  "/v1/oauth/github",
  "/v1/auth/export",
  "/v1/sync/backup",
  "/v1/reports/usage",
  "/v1/reports/eu-compliance",
];

test("on a full disk everything can be read, whatever a look writes by the way, and the reserve lets people sign in", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  const { body: board } = await ada.post("/v1/whiteboards", { title: "Plans" });
  cloud.clock.now += HOUR_MS;
  // Statements of better-sqlite3 inherit run from one prototype. Replacing it there also reaches
  // those that were prepared before.
  const statement = Object.getPrototypeOf(cloud.db.prepare("SELECT 1"));
  // Only run fails; get and all still work, as reading does on a full disk.
  const writes = vi.spyOn(statement, "run").mockImplementation(() => {
    throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  });
  onTestFinished(() => writes.mockRestore());

  const refused: string[] = [];
  for (const { method, path, access } of cloud.endpoints) {
    if (method !== "GET" || (access !== "account" && access !== "public")) continue;
    const headers = { cookie: ada.cookieHeader() };
    // Every parameter gets the whiteboard's id, whether it fits or not. A 404 does no harm here,
    // since only a 507 counts as refused.
    const reply = await cloud.request(WEB + path.replace(/:\w+/g, board.id), { headers });
    if (reply.status === 507) refused.push(path);
    // Gives up the unread body, so that a reply that streams doesn't stay open.
    await reply.body?.cancel().catch(() => {});
  }
  // Compares the order too: a new path that must write belongs in the list where cloud.endpoints
  // has it.
  expect(refused).toEqual(MUST_WRITE);

  const { email, authKeyHex } = ada;
  // A new browser each time, so that ada's open session plays no part.
  const signIn = async () => (await cloud.browser().post("/v1/auth/login", { email, authKeyHex })).status;
  expect(await signIn()).toBe(507);
  // Stands in for the reserve giving way: writing works again from then on, and true tells the
  // caller that room was made. The export, refused above, must then succeed as well.
  vi.spyOn(cloud.use(createDiskReserve), "release").mockImplementation(() => {
    writes.mockRestore();
    return true;
  });
  expect([await signIn(), (await ada.get("/v1/auth/export")).status]).toEqual([200, 200]);
});

test("on a full disk it starts anew, though it could clear something up", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const { id } = await register(cloud, "ada@example.org");
  const text = { name: "notes.txt", text: "The gate sticks." };
  cloud.use(createAttachedTexts).add(id, "unsaved", [text]);
  cloud.use(createKeptOriginals).keep(id, "unsaved", [text]);
  const { db } = cloud;
  const statement = Object.getPrototypeOf(db.prepare("SELECT 1"));
  // Kept before the spy replaces it; calling this.run inside the replacement would call the
  // replacement again.
  const { run } = statement;
  // Fails only writes that would change a row. Each one is tried inside a savepoint: with no
  // changes its result is returned, and with one or more it is rolled back and reported as a full
  // disk.
  const writes = vi.spyOn(statement, "run").mockImplementation(function (
    this: { source: string },
    ...values
  ) {
    if (!/^\s*(?:INSERT|UPDATE|DELETE)/.test(this.source)) return run.apply(this, values);
    db.exec("SAVEPOINT tried");
    const result = run.apply(this, values);
    if (result.changes > 0) db.exec("ROLLBACK TO tried");
    // ROLLBACK TO undoes the changes but leaves the savepoint open, so it has to be released in
    // both cases.
    db.exec("RELEASE tried");
    if (result.changes === 0) return result;
    throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  });
  onTestFinished(() => writes.mockRestore());
  // The second cloud's clock is a year ahead, so the texts left as "unsaved" are long out of date
  // when it starts.
  const inAYear = () => cloud.clock.now + 365 * 24 * HOUR_MS;
  const restarted = createCloud({ db, webOrigin: WEB, webFolder: cloud.folder, now: inAYear });
  expect((await restarted.request(`${WEB}/api/health`)).status).toBe(200);
  await restarted.close();
});

test("it reads no saved chat's files to start", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const { id } = await register(cloud, "ada@example.org");
  const blob = JSON.stringify({ messages: [{ role: "user", content: "Why does the gate stick?" }] });
  const conversation = { tool: "dw-web", title: "The gate", encrypted: false, blob };
  const chat = cloud.use(createConversations).save(id, conversation);
  cloud.use(createAttachedTexts).add(id, chat, [{ name: "notes.txt", text: "x".repeat(100_000) }]);
  const files = cloud.db.prepare<[], Buffer>("SELECT files FROM attached_texts").pluck().get() as Buffer;
  cloud.db.pragma("wal_checkpoint(TRUNCATE)");
  const sentence = await startWith((at) => {
    for (const name of [DATABASE, KEY]) cpSync(join(cloud.folder, name), join(at, name));
    const bytes = readFileSync(join(at, DATABASE));
    // Sixteen bytes from the middle of the stored files serve to find their page. Found at 81,930,
    // they lie in page 20 counted from 0, and the bytes from 81,920 up to 86,016 are spoilt. A
    // start that read the files would meet the damage.
    const page = Math.floor(bytes.indexOf(files.subarray(-50_000, -49_984)) / 4_096);
    writeFileSync(join(at, DATABASE), bytes.fill(7, page * 4_096, (page + 1) * 4_096));
  });
  expect(sentence).toBeUndefined();
});

test("the room for signing in gives way piece by piece, and comes back", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const reserve = cloud.use(createDiskReserve);
  expect(reserve.release()).toBe(false);
  reserve.keep();
  // Counts a missing reserve file as size 0 instead of throwing, as it may not exist yet when the
  // waiting begins.
  const size = () => statSync(join(cloud.folder, "reserve"), { throwIfNoEntry: false })?.size ?? 0;
  await vi.waitFor(() => expect(size()).toBe(16 * 1_024 * 1_024));
  expect(reserve.release()).toBe(true);
  // One release gives back 256 KiB: 16,777,216 bytes become 16,515,072.
  expect(size()).toBe(16 * 1_024 * 1_024 - 256 * 1_024);
  // The loop has no body: it releases until the call returns false, which must happen exactly at
  // the size given as the lower bound.
  while (reserve.release(KEPT_FOR_SIGNING_IN));
  expect(size()).toBe(KEPT_FOR_SIGNING_IN);
});

test("it starts with its own files, and anew once the key is moved away too", async () => {
  expect(await startWith(() => {})).toBeUndefined();
  // Both files have to go. With only one of them gone, the service refuses, as the table of cases
  // above shows.
  const beginAnew = (folder: string) => [DATABASE, KEY].forEach((name) => void rmSync(join(folder, name)));
  expect(await startWith(beginAnew)).toBeUndefined();
});

test("it reads no long table whole before it starts", async () => {
  const sentence = await startWith((at) => {
    changeDatabase(
      at,
      `WITH RECURSIVE numbers (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < 2000)
       INSERT INTO audit_events (occurred_at, actor, kind, action, status, prev_hash, hash)
       SELECT '', '', 'tool_call', 'call ' || number, 'ok', '', '' FROM numbers`,
    );
    const file = join(at, DATABASE);
    const bytes = readFileSync(file);
    // Spoils the page where "call 1000" is first found among 2,000 added rows. A start that went
    // through the whole table would come upon it.
    const page = Math.floor(bytes.indexOf("call 1000") / 4_096);
    writeFileSync(file, bytes.fill(7, page * 4_096, (page + 1) * 4_096));
  });
  expect(sentence).toBeUndefined();
});

// In the first row database and log both have the change, and the database is the newer file. In
// the second only the log has it, so the start must take it from there.
test.each([
  ["hours after its last change, while it closed", true, makeNewerThanLog],
  ["right after a change", false, () => {}],
])("it starts after it was killed %s, and has that change", async (_, isWrittenBack, age) => {
  const sentence = await startWith((folder) => {
    leaveLog(folder, "CREATE TABLE last_change (id)", isWrittenBack);
    age(folder);
    const db = openServiceDatabase(folder);
    // Closed only when the test ends. Closing it here could write the log back and remove it
    // before startWith opens the files itself.
    onTestFinished(() => void db.close());
    expect(db.prepare("SELECT * FROM last_change").all()).toEqual([]);
  });
  expect(sentence).toBeUndefined();
});

test.each([
  ["SQLITE_FULL", "is full"],
  ["SQLITE_IOERR_SHMSIZE", "is full"],
  ["SQLITE_IOERR_READ", "the disk reports an error"],
])("a disk that fails with %s is named", (code, reason) => {
  // A plain object with a code is enough, since the sentence is chosen by the code and not by the
  // class of the error.
  expect(explainFileFailure({ code }, "/data")?.message).toMatch(new RegExp(`/data.* ${reason}`));
});

test("a second service on the same folder names it and gives up, and one after the first's end starts", () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-lock-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const lock = lockServiceFolder(folder);
  // Both locks are asked for in the same process, so the first must also keep out a second taker
  // there.
  expect(() => lockServiceFolder(folder, 0)).toThrow(
    `Another Corvane service runs on the data in ${folder}.`,
  );
  lock.close();
  // Succeeds only if close has really given the lock back, and is closed at once so that the
  // folder can be removed.
  lockServiceFolder(folder, 0).close();
});

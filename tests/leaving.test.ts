/** Holds the database to the lists of what hangs on a person, with the sample data of all areas in it. */
import { expect, onTestFinished, test, vi } from "vitest";
import { createAccountRemoval } from "#service/services/accountRemoval.ts";
import { createAccounts } from "#service/services/accounts.ts";
import { createMemoryStore, type MemoryRow } from "#service/services/memories/store.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { type Fate, TIES_OF_ACCOUNT, TIES_OF_MEMBERSHIP } from "#service/services/ties.ts";
import { register, type TestAccount, type TestCloud } from "#service/testing/testCloud.ts";
import { startSamples } from "./sample/serve.ts";

type Row = Record<string, unknown>;

/** Names that a column for a person has, also where it refers to no account. */
const PERSON = /(^|_)(account|owner|author|sender|recipient|sponsor|actor|email|user|member)(_id)?$/;
/** Columns of what belongs to a space, with the condition for one of them. */
const IN_SPACE: Record<string, string> = {
  space_id: "space_id = ?",
  team_id: "team_id = ?",
  room_id: "room_id IN (SELECT id FROM rooms WHERE space_id = ?)",
};

function openTables({ db }: TestCloud) {
  const read = (sql: string, ...values: unknown[]) => db.prepare<unknown[], Row>(sql).all(...values);
  const listColumns = (table: string) =>
    read(`SELECT name FROM pragma_table_info('${table}')`).map(({ name }) => String(name));
  /** The rows that name the person, by their keys where the table has any. */
  function findRows(tie: string, { id, email }: TestAccount, condition = "TRUE", ...values: unknown[]) {
    const [table = "", column = ""] = tie.split(".");
    const key = read("SELECT 1 FROM pragma_table_list(?) WHERE wr = 0", table).length > 0 ? "rowid" : "NULL";
    return read(
      `SELECT ${key} AS key FROM ${table} WHERE ${column} IN (?, ?) AND ${condition}`,
      id,
      email,
      ...values,
    ).map(({ key }) => Number(key));
  }
  const countOf = (tie: string, keys: readonly number[]) =>
    read(`SELECT 1 FROM ${tie.split(".")[0]} WHERE rowid IN (${keys.join()})`).length;
  return { read, listColumns, findRows, countOf };
}

test("each column that names a person is in the lists", async () => {
  const { cloud, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const { read, listColumns } = openTables(cloud);
  const [people, members] = [new Set<string>(), new Set<string>()];
  for (const { name: table } of read(
    "SELECT name FROM sqlite_schema WHERE type = 'table' AND sql NOT LIKE '%VIRTUAL%'",
  )) {
    const columns = listColumns(String(table));
    const references = read(
      `SELECT "from" FROM pragma_foreign_key_list('${table}') WHERE "table" = 'accounts'`,
    );
    for (const column of columns) {
      if (!PERSON.test(column) && !references.some(({ from }) => from === column)) continue;
      people.add(`${table}.${column}`);
      if (columns.some((name) => name in IN_SPACE)) members.add(`${table}.${column}`);
    }
  }
  expect(Object.keys(TIES_OF_ACCOUNT).sort()).toEqual([...people].sort());
  expect(Object.keys(TIES_OF_MEMBERSHIP)).toEqual(expect.arrayContaining([...members]));
});

/** Ways in, what is made of other tables, and mails, whose words the notifications have. */
const NOT_EXPORTED = `
  access_requests bucket_copies conversation_changes invitations jobs known_browsers mails notification_once_keys
  one_time_tokens outgoing_mails parental_consents passage_texts passphrase_recovery read_conversations read_messages
  readable_turns recovery_codes second_factors sensitive_conversations space_invitations`;

test("an account's export holds what hangs on the person, or was decided not to", async () => {
  const { cloud, ada, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const statement = Object.getPrototypeOf(cloud.db.prepare("SELECT 1"));
  const reads = ["all", "get", "iterate"].map((name) => vi.spyOn(statement, name));
  onTestFinished(() => void vi.restoreAllMocks());
  await ada.get("/v1/auth/export");
  const asked = reads
    .flatMap(({ mock }) => mock.contexts.map((context) => Object(context).source))
    .join("\n");
  const read = new Set(Array.from(asked.matchAll(/\b(?:FROM|JOIN)\s+(\w+)/g), ([, table]) => table));
  const tables = new Set(Object.keys(TIES_OF_ACCOUNT).map((tie) => tie.split(".")[0] ?? ""));
  expect(
    [...tables].filter((table) => !read.has(table)).sort(),
    "add a new table to the export with `createAccountExport`, or to this list",
  ).toEqual(NOT_EXPORTED.trim().split(/\s+/));
});

test("a removed member and a deleted account leave just what the lists say", async () => {
  const { cloud, ada, ben, teamId, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const { listColumns, findRows, countOf } = openTables(cloud);
  const { members, rooms, blockBoards, boardParticipants } = cloud.use(createAccountPeople);
  const listTies = (ties: Record<string, Fate>) => Object.entries(ties);

  await ben.post(`/v1/teams/${teamId}/memory`, { content: "The quay floods." });
  const ofTeam = listTies(TIES_OF_MEMBERSHIP).flatMap(([tie, fate]) => {
    const place = listColumns(tie.split(".")[0] ?? "").find((name) => name in IN_SPACE);
    const find = () => (place ? findRows(tie, ben, IN_SPACE[place], teamId) : []);
    return { tie, fate, find, before: find() };
  });
  await ada.delete(`/v1/teams/${teamId}/members/${ben.id}`);
  for (const { tie, fate, find, before } of ofTeam)
    expect(find(), `${tie} of a removed member`).toEqual(fate === "stays" ? before : []);

  members.add(teamId, ben.id, "member");
  for (const { id } of blockBoards.list(ada.id)) boardParticipants.add(id, ben.id, { role: "editor" });
  const [room] = rooms.listOfSpace(teamId);
  await ada.post(`/v1/rooms/room/${room?.id}/entries`, { kind: "decision", content: "Oak." });
  const before = listTies(TIES_OF_ACCOUNT).map(([tie, fate]) => ({ tie, fate, keys: findRows(tie, ada) }));
  const accounts = cloud.use(createAccounts);
  const { remove } = accounts;
  let leftToLast: string[] = [];
  vi.spyOn(accounts, "remove").mockImplementationOnce((id) => {
    leftToLast = before.flatMap(({ tie, fate }) =>
      fate === "ends" && findRows(tie, ada).length > 0 ? tie : [],
    );
    return remove(id);
  });
  expect((await ada.delete("/v1/auth/me", { confirm: "DELETE" })).status).toBe(200);
  expect(leftToLast, "one statement deletes these, whatever their size").toEqual([
    "accounts.email",
    "account_keys.account_id",
    "mails.recipient",
    "space_members.account_id",
    "whiteboard_participants.account_id",
  ]);
  const kept = new Set<string>();
  for (const { tie, fate, keys } of before) {
    expect(findRows(tie, ada), `${tie} of a deleted account`).toEqual([]);
    if (fate === "stays") expect(countOf(tie, keys), `${tie} stays`).toBe(keys.length);
    if (fate !== "ends" && countOf(tie, keys) > 0) kept.add(tie);
  }
  expect([...kept]).toEqual(
    expect.arrayContaining([
      "room_entries.account_id",
      "team_memories.author_id",
      "calls.account_id",
      "spaces.owner_id",
      "whiteboards.account_id",
      "memories.account_id",
    ]),
  );
  // What a team remembers together can be read under the key of whoever has it now, with its history.
  const store = cloud.use(createMemoryStore);
  const shared = cloud.db
    .prepare<[string, string], MemoryRow>("SELECT * FROM memories WHERE account_id = ? AND team_id = ?")
    .all(ben.id, teamId);
  expect(shared.length).toBeGreaterThan(0);
  for (const row of shared) expect(store.listStates(row)).toHaveLength(row.revision);
});

test("a deleted account's address stands nowhere any more, whatever the column is called", async () => {
  const { cloud, ada, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const { read, listColumns } = openTables(cloud);
  const findAddress = () =>
    read("SELECT name FROM sqlite_schema WHERE type = 'table'").flatMap(({ name: table }) =>
      listColumns(String(table))
        .filter(
          (column) =>
            read(`SELECT 1 FROM "${table}" WHERE instr(lower("${column}"), ?) LIMIT 1`, ada.email).length > 0,
        )
        .map((column) => `${table}.${column}`),
    );
  expect(findAddress()).toEqual(expect.arrayContaining(["accounts.email", "work_items.assignment"]));
  await ada.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(findAddress()).toEqual([]);
});

test("what a team remembers together passes to somebody who stays, when two leave at once", async () => {
  const { cloud, ada, ben, teamId, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const cleo = cloud.use(createAccounts).find("cleo@example.org")?.id ?? "";
  cloud.use(createAccountPeople).members.add(teamId, cleo, "viewer");
  const countOf = cloud.db
    .prepare<[string, string], number>("SELECT count(*) FROM memories WHERE account_id = ? AND team_id = ?")
    .pluck();
  const shared = countOf.get(ada.id, teamId);
  expect(shared).toBeGreaterThan(0);
  cloud.use(createAccountRemoval).shutOut(ben);
  await ada.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(countOf.get(cleo, teamId)).toBe(shared);
});

test("what is in a team, a group and a whiteboard without anybody else goes before them, a few rows at a time", async () => {
  const { cloud, stop } = await startSamples();
  onTestFinished(async () => void (await stop()));
  const { db } = cloud;
  const eve = await register(cloud, "eve@example.org");
  const [farm, mill, yard] = await Promise.all(
    ["Farm", "Mill", "Yard"].map(async (name) => (await eve.post("/v1/teams", { name })).body.team.id),
  );
  const { group } = (await eve.post("/v1/social/groups", { name: "Choir" })).body;
  await eve.post(`/v1/social/groups/${group.id}/threads`, { title: "Songs", content: "Which ones?" });
  const board = (await eve.post("/v1/whiteboards", { title: "Plans" })).body;
  db.prepare("INSERT INTO whiteboard_blocks VALUES (?, 'block', 0, '{}')").run(board.id);
  const ids = [farm, mill, yard, group.id, board.id].map((id) => `'${id}'`).join();
  const left: unknown[] = [];
  db.function("note_left", (rows) => left.push(rows));
  for (const [holder, below, column] of [
    ["spaces", "rooms", "space_id"],
    ["social_groups", "social_threads", "group_id"],
    ["whiteboards", "whiteboard_blocks", "board_id"],
  ])
    db.exec(`CREATE TEMP TRIGGER ${holder}_go BEFORE DELETE ON ${holder} WHEN old.id IN (${ids}) BEGIN
      SELECT note_left((SELECT count(*) FROM ${below} WHERE ${column} = old.id)); END`);
  expect(db.prepare("SELECT 1 FROM rooms WHERE space_id = ?").get(farm)).toBeDefined();
  await eve.delete(`/v1/teams/${mill}/members/${eve.id}`);
  await eve.post("/v1/people/REMOVE_TEAM_MEMBER", { id: yard, memberId: eve.id });
  await eve.delete(`/v1/social/groups/${group.id}`);
  expect(left).toEqual([0, 0, 0]);
  await eve.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(left).toEqual([0, 0, 0, 0, 0]);
});

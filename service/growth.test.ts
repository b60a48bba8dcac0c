/**
 * Whoever has used an account for years waits for nothing that a newcomer doesn't wait for, so what a request reads must not
 * grow with the account. Rows tell that on every machine, and a new endpoint is tried by itself.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import type { Statement } from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { MINUTE_MS } from "#common/periods.ts";
import { createConversations } from "./services/conversations/conversations.ts";
import { createCalls } from "./services/ledger/calls.ts";
import { createAssertions } from "./services/memories/assertions.ts";
import { createProjects } from "./services/projects.ts";
import { createRecall } from "./services/recall/recall.ts";
import { fill, listEndpoints, type Schema } from "./testing/requestBodies.ts";
import { register, startTestCloud, type TestCloud, WEB } from "./testing/testCloud.ts";

/** More than a usual page has, and that twice. */
const [SOME, MANY] = [250, 500];
/**
 * Two counts may differ by this much, so a request that reads 260 rows of the first account and
 * 360 of the second passes, and 361 fails. Reading one row for each chat or memory adds 250 and is
 * told.
 */
const MOST_MORE = 100;

/**
 * The keys are method and path as `listEndpoints` gives them, and an endpoint named here isn't
 * requested at all. The reason must not be empty, since the filter below asks whether the text is
 * truthy.
 */
const MAY_GROW: Readonly<Record<string, string>> = {
  "GET /v1/auth/export": "It is all of the account.",
  "GET /v1/context-graph/nodes": "It counts what the newest 3,000 memories name.",
  "GET /v1/tesk/memory/retired": "Only after a change: else a computer names the list that it has.",
  "POST /v1/tesk/memory/recall": "The ids alone of what belongs to other projects, to leave it out.",
  "DELETE /v1/auth/me": "It would end the test.",
};

/**
 * Matches `id`, `project_ids` and `projectId`, but not `paid` or `grid`: a small `id` must begin
 * the name or follow an underscore.
 */
const NAMES_AN_ID = /(?:^|_)ids?$|Ids?$/;

/**
 * Gives a new account `count` chats, memories and model calls. The chats share one project, so
 * what is read for a project grows as well.
 */
async function fillAccount(cloud: TestCloud, email: string, count: number) {
  const account = await register(cloud, email);
  const accountId = account.id;
  const [calls, assertions] = [cloud.use(createCalls), cloud.use(createAssertions)];
  const projectId = cloud.use(createProjects).add({ accountId }, { title: "House" }).id;
  const call = { purpose: "program", vendor: "openai", modelId: "gpt", keySource: "own" } as const;
  const usage = { inputTokens: 5, outputTokens: 7, costUsd: 0.01, latencyMs: 900 };
  // The address in the id keeps the chats of the two accounts apart.
  const chats = Array.from({ length: count }, (_, at) => ({
    id: `${email} ${at}`,
    conversation: {
      tool: "claude",
      title: `Chat ${at}`,
      encrypted: false,
      projectId,
      blob: '{"messages":[]}',
    },
  }));
  // One commit for the lot: outside a transaction SQLite would commit each of these many writes by
  // itself.
  cloud.db.transaction(() => {
    cloud.use(createConversations).saveTogether(accountId, chats);
    for (let at = 0; at < count; at++) {
      assertions.remember(accountId, { content: `My ${at}. boat has ${at} oars.` });
      calls.book({ accountId, ...call, ...usage, at });
    }
  })();
  const [memory] = (await account.get("/v1/tesk/memory?limit=1")).body.memories;
  await cloud.use(createRecall).settle();
  await cloud.use(createRecall).prepare(accountId);
  // The test picks by position: 0 is the project, 1 a chat, 2 a memory.
  return { ...account, ids: [projectId, `${email} 7`, memory.id] as string[] };
}

/** Counts the rows that reach the service's own code for the sake of a task, and none of what it does by itself meanwhile. */
function createRowCounter(cloud: TestCloud) {
  // Prepared statements share one prototype, so a change there also reaches those that the service
  // prepared long before. The query itself never runs.
  const statements: Pick<Statement, "all" | "get" | "iterate"> = Object.getPrototypeOf(
    cloud.db.prepare("SELECT 1"),
  );
  const { all, get, iterate } = statements;
  // The store follows a task through its awaits. Work begun outside of it finds no store, and its
  // rows are left out.
  const asked = new AsyncLocalStorage<{ rows: number }>();
  const count = (rows: number): void => {
    const task = asked.getStore();
    if (task) task.rows += rows;
  };
  // Must be a `function`: an arrow would not receive the statement as `this`.
  statements.all = function (this: Statement, ...values) {
    const found = all.apply(this, values);
    count(found.length);
    return found;
  };
  // A lookup that finds nothing counts as one too, so asking once for each item shows as growth.
  statements.get = function (this: Statement, ...values) {
    count(1);
    return get.apply(this, values);
  };
  // Counts rows as they are taken, so a loop that stops early counts only what it took.
  statements.iterate = function* (this: Statement, ...values) {
    for (const row of iterate.apply(this, values)) {
      count(1);
      yield row;
    }
  };
  // The prototype outlives this cloud, so the original methods go back when the test ends.
  onTestFinished(() => void Object.assign(statements, { all, get, iterate }));
  return async (task: () => Promise<unknown>): Promise<number> => {
    const counted = { rows: 0 };
    await asked.run(counted, task);
    return counted.rows;
  };
}

test("no request reads more the longer its account has been used", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const accounts = [
    await fillAccount(cloud, "new@example.org", SOME),
    await fillAccount(cloud, "old@example.org", MANY),
  ];
  const countRows = createRowCounter(cloud);
  const grown = new Set<string>();
  // First those that change nothing.
  const endpoints = listEndpoints()
    .filter(({ method, path, access }) => access === "account" && !MAY_GROW[`${method} ${path}`])
    .sort((one, other) => Number(other.method === "GET") - Number(one.method === "GET"));
  for (const { method, path, schema, isBody } of endpoints) {
    // Where neither the path nor the schema names an id, another kind of id would change nothing,
    // and one try is enough.
    const namesAnId = path.includes("/:") || /"(?:\w*_)?ids?":|"\w+Ids?":/.test(JSON.stringify(schema));
    for (const kind of namesAnId ? [0, 1, 2] : [0]) {
      const read: number[] = [];
      for (const { ids, email, authKeyHex, post, cookieHeader } of accounts) {
        // The clock and the sign-in stay outside `countRows`. An endpoint tried earlier may have
        // ended the session, so each try signs in again and takes its cookie afterwards.
        cloud.clock.now += MINUTE_MS;
        await post("/v1/auth/login", { email, authKeyHex });
        const id = ids[kind] as string;
        const write = (name: string, { format }: Schema) =>
          NAMES_AN_ID.test(name) || format === "uuid" ? id : "zebra";
        const fields = fill(schema, { write, isWanted: () => isBody }) as Record<string, string>;
        // The id of a chat holds a space and an @, so it is encoded.
        const filled = path.replace(/:\w+/g, encodeURIComponent(id));
        // The reply is read within the task, since a body can go on reading rows after its headers
        // are there. A stream of events may stay open, so that one is cancelled.
        const rows = await countRows(async () => {
          const reply = await cloud.request(
            `${WEB}${filled}${isBody ? "" : `?${new URLSearchParams(fields)}`}`,
            { method, headers: { cookie: cookieHeader() }, ...(isBody && { body: JSON.stringify(fields) }) },
          );
          if (/event-stream|ndjson/.test(reply.headers.get("content-type") ?? "")) await reply.body?.cancel();
          else await reply.text();
        });
        read.push(rows);
      }
      const [ofSome = 0, ofMany = 0] = read;
      if (ofMany > ofSome + MOST_MORE) grown.add(`${method} ${path}: ${ofSome} rows, then ${ofMany}`);
    }
  }
  // Growth is collected rather than thrown at once, so a failure lists the endpoints together with
  // their counts.
  expect([...grown]).toEqual([]);
});

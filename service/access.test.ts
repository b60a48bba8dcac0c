/** Who gets at what: without a session, with another account's ids, from other sites. */
import { randomUUID } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import type { Space } from "#node/people/members.ts";
import { createMemoryTools } from "./areas/mcp/tools.ts";
import { remember } from "./areas/memory/testing/memories.ts";
import { createMailbox } from "./services/mailbox.ts";
import { createAssertions } from "./services/memories/assertions.ts";
import { createAccountPeople } from "./services/people.ts";
import type { AccessFixture, CreateAccessFixture } from "./testing/areaFixtures.ts";
import {
  FRAMED,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
  WEB,
} from "./testing/testCloud.ts";

let cloud: TestCloud;
beforeEach(() => {
  // A new service for each test, so accounts, rows and a changed clock don't carry over.
  cloud = startTestCloud();
});
afterEach(() => cloud.close());

/**
 * The fixtures write this text into what they make for the owner. Whether something leaked is then
 * a plain search for it in a reply, whatever the shape of that reply.
 */
const SECRET = "only-for-the-owner";
/**
 * Collected by file name when the tests are loaded, so an area takes part as soon as it has a
 * `testing/access.ts`; nothing has to be listed here.
 */
const FIXTURES = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
  eager: true,
  import: "default",
});

/** They refuse what they are sent, which is no session. */
const HAS_OWN_401 = ["/v1/oauth/2fa/verify", "/oauth/token"];

test("every endpoint of an account needs a session, and no other one asks for it", async () => {
  const visitor = cloud.browser();
  const statuses: Record<string, number> = {};
  // Goes through the endpoints that the service itself has registered, so a new one is tried
  // without a change here.
  for (const { method, path, access } of cloud.endpoints) {
    const { status, headers } = await visitor.send(
      method,
      path.replace(/:\w+/g, "x"),
      method === "GET" ? undefined : {},
    );
    // Holds for refusals too: no GET reply may be kept by a cache, whatever its status.
    if (method === "GET") expect(headers.get("cache-control"), path).toBe("no-store");
    // Whatever isn't public has to answer 401 to a visitor. A public one must not, apart from the
    // few that use 401 for what they were sent.
    const isRight = access !== "public" ? status === 401 : status !== 401 || HAS_OWN_401.includes(path);
    // 501 is let through, while any other 5xx counts as wrong. Offenders are collected instead of
    // failing at once, so one test run names them all.
    if (!isRight || (status >= 500 && status !== 501)) statuses[`${method} ${path}`] = status;
  }
  expect(statuses).toEqual({});
});

/** Every way to put the ids into the parameters of a path. */
const fillPath = (path: string, ids: readonly string[]): string[] =>
  path.includes("/:")
    ? ids.flatMap((id) => fillPath(path.replace(/:\w+/, encodeURIComponent(id)), ids))
    : [path];

/** The reply's text. Of a stream only the beginning is read. */
async function sendAs(account: TestAccount, method: string, path: string, fields: Record<string, unknown>) {
  // The same fields travel as a query with GET and as a JSON body otherwise, so one fixture serves
  // both kinds.
  const query = new URLSearchParams(
    Object.entries(fields).map(([name, value]): [string, string] => [name, String(value)]),
  );
  const reply = await cloud.request(`${WEB}${path}${method === "GET" ? `?${query}` : ""}`, {
    method,
    headers: { cookie: account.cookieHeader() },
    ...(method !== "GET" && { body: JSON.stringify(fields) }),
  });
  // A crash contains no secret and would pass for a refusal, so it has to fail the test on its
  // own.
  expect(reply.status, `${method} ${path}`).not.toBe(500);
  if (!/event-stream|ndjson/.test(reply.headers.get("content-type") ?? "")) return reply.text();
  const reader = (reply.body as ReadableStream<Uint8Array>).getReader();
  let text = "";
  for (;;) {
    // A stream may stay open for good. `nextTurn` gives undefined after one turn of the event
    // loop, so reading stops as soon as no piece is ready.
    const piece = await Promise.race([reader.read(), nextTurn()]);
    if (!piece || piece.done) break;
    text += Buffer.from(piece.value);
  }
  // Ends the stream from this side, since nobody reads the rest.
  await reader.cancel();
  return text;
}

/** Nothing is stored under their ids: each account hears of its own turns. `turns.test.ts` tries a stranger. */
const OF_LIVE_TURNS = ["/v1/orchestrate/trace/:sessionId", "/v1/orchestrate/turns/:id/usage"];

test("nobody reads, changes or removes what belongs to another account, even of a teammate", async () => {
  const owner = await register(cloud, "owner@example.org");
  const other = await register(cloud, "other@example.org");
  const { team } = (await owner.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  // The stranger shares a team with the owner, which is the harder case: being a teammate must not
  // open what the owner has not shared.
  cloud.use(createAccountPeople).members.add(team.id, other.id, "member");
  const fixtures: AccessFixture[] = [];
  for (const createFixture of Object.values(FIXTURES))
    fixtures.push(await createFixture({ cloud, owner, secret: SECRET }));
  // What the owner can see of their own data. It is read before and after the tries, and both have
  // to be equal.
  const everything = async () => ({
    ...(await owner.get("/v1/auth/export")).body,
    devices: (await owner.get("/v1/auth/devices")).body.devices,
    // Each export adds a line of its own.
    access_log: undefined,
  });
  // Account endpoints with an id in their path that no fixture covers. With made-up ids they would
  // answer “not found” and prove nothing, so a gap here fails the test.
  const untried = cloud.endpoints.filter(
    ({ path, access }) =>
      access === "account" &&
      /\/:(?:id|\w+Id)\b/.test(path) &&
      !OF_LIVE_TURNS.includes(path) &&
      !fixtures.some(({ paths }) => paths.some((start) => path.startsWith(start))),
  );
  expect(
    untried.map(({ path }) => path),
    "an area's testing/access.ts makes what these ids name",
  ).toEqual([]);
  const before = await everything();
  // Shows that the secret really is among the owner's data. Otherwise the search below would find
  // nothing for the wrong reason.
  expect(JSON.stringify(before)).toContain(SECRET);

  const leaks: string[] = [];
  for (const { method, path, access } of cloud.endpoints) {
    if (access !== "account") continue;
    // A fixture fits by the beginning of the path, and several may fit the same endpoint.
    const fitting = fixtures.filter(({ paths }) => paths.some((start) => path.startsWith(start)));
    // An endpoint without a fixture is tried with the owner's account id.
    for (const { ids, fields } of fitting.length > 0 ? fitting : [{ ids: [owner.id], fields: undefined }]) {
      // Pairs each address with the id that it was made from, because `fields` builds the body for
      // that id. Two ids and a path with two parameters give four addresses. Without a parameter
      // the path stays as it is and is tried once for each id.
      const tries = path.includes("/:")
        ? fillPath(path, ids).map((filled) => [filled, ids.find((id) => filled.includes(id)) ?? ""] as const)
        : ids.map((id) => [path, id] as const);
      for (const [filled, id] of tries)
        if ((await sendAs(other, method, filled, fields?.(id) ?? {})).includes(SECRET))
          leaks.push(`${method} ${filled}`);
    }
  }
  expect(leaks).toEqual([]);
  // Some of the endpoints tried could end the stranger's own session. After that each reply would
  // be a 401, and the test would pass without having tried anything.
  expect((await other.get("/v1/auth/me")).status, "the stranger was signed in to the end").toBe(200);
  // Finding no secret covers reading only. That nothing was changed or removed shows here.
  expect(await everything()).toEqual(before);
});

test("whoever is removed from a team finds nothing of it any more, nor of what its members have shared with them", async () => {
  const [owner, leaver] = [
    await register(cloud, "lead@example.org"),
    await register(cloud, "leaver@example.org"),
  ];
  const fixtures: AccessFixture[] = [];
  for (const createFixture of Object.values(FIXTURES))
    fixtures.push(await createFixture({ cloud, owner, secret: SECRET }));
  const { members, boardParticipants, blockBoards } = cloud.use(createAccountPeople);
  // The team comes from one of the fixtures: it is the first of the owner's spaces that has a
  // `teamType`.
  const team = members.spacesOf(owner.id).find(({ teamType }) => teamType) as Space;
  // Moves the owner's projects into the team directly in the database, so that the member reaches
  // them through the team alone.
  cloud.db
    .prepare("UPDATE projects SET account_id = NULL, team_id = ? WHERE account_id = ?")
    .run(team.id, owner.id);
  members.add(team.id, leaver.id, "member");
  // Boards and groups are shared with the person and not through the team. Leaving has to end
  // these too, which is why they are set up apart.
  for (const { id } of blockBoards.list(owner.id)) boardParticipants.add(id, leaver.id, { role: "editor" });
  for (const { id } of (await owner.get("/v1/social/groups")).body.groups)
    await owner.post(`/v1/social/groups/${id}/members`, { userId: leaver.id });
  async function listFound(): Promise<string[]> {
    const found: string[] = [];
    for (const { method, path, access } of cloud.endpoints) {
      // Only reading endpoints, as the same round is made twice and must not change what the
      // second one finds. Those under `/people/` are told by their name: `LIST_` counts,
      // `CREATE_TEAM` doesn't.
      const isRead = method === "GET" || /\/people\/(?:GET|LIST|SUBSCRIBE)_/.test(path);
      if (access !== "account" || !isRead) continue;
      const fitting = fixtures.filter(({ paths }) => paths.some((start) => path.startsWith(start)));
      for (const { ids, fields } of fitting.length > 0 ? fitting : [{ ids: [owner.id], fields: undefined }])
        for (const id of ids)
          for (const filled of fillPath(path, path.includes("/:") ? [id] : []))
            if ((await sendAs(leaver, method, filled, fields?.(id) ?? {})).includes(SECRET))
              found.push(`${method} ${path}`);
    }
    // Several ids can lead to the same endpoint; it counts once.
    return [...new Set(found)];
  }
  // The member has to see plenty before being removed. Without this the empty list at the end
  // could also mean that nothing was ever shared.
  expect((await listFound()).length).toBeGreaterThan(30);
  expect((await owner.delete(`/v1/teams/${team.id}/members/${leaver.id}`)).status).toBe(200);
  expect(await listFound()).toEqual([]);
});

const MEMORY = "/v1/tesk/memory";
/**
 * What each writer below gets: the giver, the team as a scope, and two shortcuts. `assert` states
 * something as the giver and returns the memory's id; `give` moves a memory into the team.
 */
interface Gift {
  readonly giver: TestAccount;
  readonly team: { readonly scope_type: string; readonly scope_id: string };
  assert(content: string, more?: object): Promise<string>;
  give(id: string): Promise<unknown>;
}

/**
 * Each file that changes what a memory says, with a memory of a team's that must not tell the secret: its giver said that
 * before, says it later, or has not decided yet.
 */
const WRITERS: Record<string, (gift: Gift) => Promise<unknown>> = {
  // Installs the same template twice with different answers. The second one comes after the memory
  // was given, so its new words must stay with the giver.
  async "./areas/catalogue/marketplace/homes.ts"({ giver, give }) {
    const install = (TIMEZONE: string) =>
      giver.post("/v1/templates/memory-timezone-template/install", { answers: { TIMEZONE } });
    await install("CET");
    const [{ id }] = (await giver.get(`${MEMORY}?q=CET`)).body.memories;
    await give(id);
    await install(SECRET);
  },
  // The second import lists the first sentence under `earlier`, which makes it a later version of
  // the memory that the team has by now.
  async "./areas/memory/exportedMemories.ts"({ giver, give }) {
    const bring = (content: string, ...earlier: string[]) =>
      giver.post(`${MEMORY}/imports`, {
        memories: [{ id: "1", content, earlier, status: "active", pinned: false, sensitive: false }],
      });
    await bring("I work at the quay");
    const [{ id }] = (await giver.get(`${MEMORY}?q=quay`)).body.memories;
    await give(id);
    await bring(`I work at ${SECRET}`, "I work at the quay");
  },
  // Says the same fact three times: twice on different days before it is given, and once after.
  // The clock is put back because the writers that follow use the same service.
  async "./areas/mcp/tools.ts"({ giver, give }) {
    const caller = { accountId: giver.id, program: "editor" };
    const keep = () =>
      cloud.use(createMemoryTools).call("remember_fact", caller, { fact: "The buoy is blue" });
    await keep();
    cloud.clock.now += DAY_MS;
    await keep();
    cloud.clock.now -= DAY_MS;
    const [{ id }] = (await giver.get(`${MEMORY}?q=buoy`)).body.memories;
    await give(id);
    await keep();
  },
  // The secret is there both before and after: the first wording has it, the team gets the
  // corrected one, and a later correction brings it in again.
  async "./areas/memory/routes.ts"({ assert, give }) {
    const id = await assert(`My boat is called ${SECRET}`);
    const correct = (content: string) => assert(content, { intent: "correction", target_memory_id: id });
    await correct("My boat is red");
    await give(id);
    // On a page that was opened before.
    await correct(`My boat belongs to ${SECRET}`);
  },
  // The secret is in the content, in the quote and in the name of a person. A correction before
  // the giving changes the wording, so all traces of the first version have to stay behind.
  async "./services/memories/assertions.ts"({ giver, assert, give }) {
    const { memory_id: id } = cloud.use(createAssertions).remember(giver.id, {
      ...{ origin: "conversation", content: `${SECRET} sells boats`, sourceId: "chat" },
      finding: {
        ...{ quote: `${SECRET} sells boats`, confidence: 1, kind: "fact", topics: [] },
        names: [{ name: SECRET, type: "person" }],
      },
    });
    await assert("A friend sells boats", { intent: "correction", target_memory_id: id });
    await give(id);
  },
  // The memory goes to the team, comes back, holds the secret while it is private, is corrected,
  // and goes to the team again. The revisions of the private time must not come along.
  async "./services/memories/memories.ts"({ giver, team, assert, give }) {
    const id = await assert("The crane is old");
    await give(id);
    await giver.post(`${MEMORY}/${id}/reparent`, { scope_type: "individual", scope_id: giver.id });
    await assert(`The crane belongs to ${SECRET}`, { intent: "correction", target_memory_id: id });
    await assert("The crane is green", { intent: "correction", target_memory_id: id });
    await giver.post(`${MEMORY}/${id}/promote`, team);
    await give(id);
  },
  // A statement for the team that waits for the giver's decision. The first is let through in an
  // edited form without the secret; the second stays undecided, so the team must not see it.
  async "./services/memories/reviews.ts"({ giver, team, assert }) {
    await assert(`My doctor is ${SECRET}, so I leave at noon`, team);
    const [{ id }] = (await giver.get(`${MEMORY}/reviews`)).body.reviews;
    await giver.post(`${MEMORY}/reviews/${id}/decision`, { decision: "edit", content: "I leave at noon" });
    await assert(`My doctor says ${SECRET}`, team);
  },
};
/** `chats.test.ts` tries it: "what somebody says in their own chat in a team's project". */
const LEARNS_FROM_CHATS = "./services/memories/learning/factEngine.ts";

test("a team reads of what a member has given to it only the words that it was given with", async () => {
  // Loads the service's sources as text, without tests and their helpers.
  const sources = import.meta.glob<string>(["./**/*.ts", "!./**/*.test.ts", "!./**/testing/**"], {
    ...{ eager: true, query: "?raw", import: "default" },
  });
  // A file counts as a writer if it calls `revise(` or mentions `targetId`. A new one makes the
  // comparison below fail until it has an entry in `WRITERS`.
  const writers = Object.keys(sources).filter((file) => /\brevise\(|\btargetId\b/.test(sources[file] ?? ""));
  expect(writers.sort(), "a new writer of memories is tried here").toEqual(
    [...Object.keys(WRITERS), LEARNS_FROM_CHATS].sort(),
  );

  const [giver, mate] = [
    await register(cloud, "giver@example.org"),
    await register(cloud, "mate@example.org"),
  ];
  const { id: teamId } = (await giver.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team;
  cloud.use(createAccountPeople).members.add(teamId, mate.id, "member");
  const team = { scope_type: "team", scope_id: teamId };
  // They run in turn on one service and for one giver, so each finds its own memory by a word that
  // the others don't use.
  for (const write of Object.values(WRITERS))
    await write({
      ...{ giver, team, assert: (content, more) => remember(giver, content, more) },
      give: (id) => giver.post(`${MEMORY}/${id}/reparent`, team),
    });

  const memories: { id: string; current_revision: number }[] = (await mate.get(MEMORY)).body.memories;
  // Guards the searches below: the mate really has the memories, so finding no secret isn't due to
  // an empty list.
  expect(memories).toHaveLength(8);
  // The team's id and the word `team` are added for paths that name a scope. With eight memories
  // that makes ten values, so a path with two parameters is tried at 100 addresses.
  const ids = [...memories.map(({ id }) => id), teamId, "team"];
  const listLeaks = async () => {
    const leaks: string[] = [];
    for (const { method, path, access } of cloud.endpoints)
      if (method === "GET" && access === "account")
        for (const filled of fillPath(path, ids))
          if ((await sendAs(mate, method, filled, {})).includes(SECRET)) leaks.push(filled);
    return leaks;
  };
  expect(await listLeaks()).toEqual([]);
  // Asks for each earlier revision in turn: a memory at revision 3 is set back to 1 and then to 2.
  // The replies themselves are not checked; what counts is what can be read afterwards.
  for (const { id, current_revision } of memories)
    for (let target_revision = 1; target_revision < current_revision; target_revision++)
      await mate.post(`${MEMORY}/${id}/rollback`, { target_revision });
  expect(await listLeaks(), "after a look at earlier revisions").toEqual([]);
  await giver.delete("/v1/auth/me", { confirm: "DELETE" });
  // What was given belongs to the team, so it outlives the giver's account.
  expect((await mate.get(MEMORY)).body.memories).toHaveLength(8);
  expect(await listLeaks(), "once the giver's account is deleted").toEqual([]);
});

test("endpoints of administrators and operators refuse everybody else", async () => {
  // Registered first, so that the member who is tried below is not the first account of the
  // service.
  await register(cloud, "first@example.org");
  const member = await register(cloud, "member@example.org");
  for (const { method, path, access } of cloud.endpoints) {
    if (access !== "admin" && access !== "operator") continue;
    const { status } = await member.send(
      method,
      path.replace(/:\w+/g, "x"),
      method === "GET" ? undefined : {},
    );
    // 403 and not 401: the caller is signed in, but isn't allowed.
    expect(status, `${method} ${path}`).toBe(403);
  }
});

test("with an account everything goes that refers to it", async () => {
  const leaving = await register(cloud, "leaving@example.org");
  // From here on, things are made that refer to the account in different places: a project, a
  // space, a whiteboard and an invitation by mail.
  await leaving.post("/v1/projects", { title: "x" });
  const { body: made } = await leaving.post("/v1/rooms/spaces", { name: "x" });
  await leaving.post("/v1/people/CREATE_WHITEBOARD", { title: "x" });
  await leaving.post(`/v1/rooms/spaces/${made.space.id}/invites`, { email: "x@example.org" });
  // Without the word that confirms it nothing is deleted. The next line shows that the account is
  // still there to be deleted.
  expect((await leaving.send("DELETE", "/v1/auth/me", {})).status).toBe(400);
  expect((await leaving.send("DELETE", "/v1/auth/me", { confirm: "DELETE" })).body.deleted).toBe(true);
  expect((await leaving.get("/v1/auth/me")).status).toBe(401);

  // Asks the database itself for the tables that have an `account_id`, so a new table is checked
  // without being named here.
  const tables = cloud.db
    .prepare<[], { name: string }>(
      "SELECT m.name FROM sqlite_master m JOIN pragma_table_info(m.name) c WHERE m.type = 'table' AND c.name = 'account_id'",
    )
    .all();
  // If the query found no tables, the loop below would pass without checking anything.
  expect(tables.length).toBeGreaterThan(5);
  // The table's name is put into the text, as SQL takes no parameter in that place. It comes from
  // the schema and not from input.
  for (const { name } of tables)
    expect(cloud.db.prepare(`SELECT * FROM ${name} WHERE account_id = ?`).all(leaving.id), name).toEqual([]);
  expect(cloud.use(createAccountPeople).holds(made.space.id)).toBe(false);
  // Mail kept for the account's address has to go as well, though it is found by address and not
  // by id.
  expect(
    cloud
      .use(createMailbox)
      .list()
      .filter(({ to }) => to === leaving.email),
  ).toEqual([]);
});

describe("other sites", () => {
  test.each([
    ["another site", { origin: "https://evil.example" }, 403],
    ["another program's page on this computer", { origin: "http://127.0.0.1:3000" }, 403],
    [
      "the app behind a development server",
      { origin: "http://127.0.0.1:5173", "sec-fetch-site": "same-origin" },
      200,
    ],
    ["the app itself", { origin: WEB }, 200],
    ["the app in the desktop window", { origin: FRAMED }, 200],
  ])("%s", async (_name, headers, status) => {
    const reply = await cloud.browser().send("POST", "/v1/telemetry/event", {}, headers);
    expect(reply.status).toBe(status);
    // Only the desktop window is another origin that may read the reply. For the app itself the
    // browser needs no such header, so its absence is expected there, even with status 200.
    const mayRead = headers.origin === FRAMED ? FRAMED : null;
    expect(reply.headers.get("access-control-allow-origin")).toBe(mayRead);
  });

  test("a program in a page of any site asks models with its key, and never with somebody's cookie", async () => {
    const user = await register(cloud, `${randomUUID()}@example.org`);
    const { key } = (await user.post("/v1/api-keys")).body;
    // Sends what a browser would send from a page of another origin. Each call below adds only the
    // headers that it is about.
    const ask = (method: string, headers: object) =>
      cloud.request(`${WEB}/v1/messages/count_tokens`, {
        method,
        headers: { origin: "app://notes.example", "sec-fetch-site": "cross-site", ...headers },
        ...(method === "POST" && { body: '{"model":"no-such-model"}' }),
      });
    const asked = { "access-control-request-headers": "x-api-key,anthropic-version" };
    // Browsers ask in advance before they send headers such as `x-api-key`, so this reply has to
    // name them or the real request is never made.
    const preflight = await ask("OPTIONS", { "access-control-request-method": "POST", ...asked });
    expect(preflight.headers.get("access-control-allow-headers")).toBe("x-api-key,anthropic-version");
    const reply = await ask("POST", { "x-api-key": key });
    // 404 is about the model that doesn't exist, so the key was accepted. `*` lets a page of any
    // origin read the reply, though browsers refuse it for requests with credentials.
    expect([reply.status, reply.headers.get("access-control-allow-origin")]).toEqual([404, "*"]);
    expect((await ask("POST", {})).status).toBe(401);
    // A cookie is refused even beside a valid key, and even if it means nothing: its presence is
    // enough.
    expect((await ask("POST", { "x-api-key": key, cookie: "a=b" })).status).toBe(403);
  });

  test("a foreign name for this computer is refused", async () => {
    // Any site can let its own name point to this computer, and a browser would then treat both as
    // one origin. The name in the request is therefore checked, and 421 says that it was sent to
    // the wrong server.
    expect((await cloud.request("http://rebound.example:4000/health")).status).toBe(421);
  });

  test("cookies cross sites only for the desktop window", async () => {
    const { email, authKeyHex } = await register(cloud, `${randomUUID()}@example.org`);
    const cookiesFor = async (origin: string) =>
      (
        await cloud.browser().send("POST", "/v1/auth/login", { email, authKeyHex }, { origin })
      ).headers.getSetCookie();
    // The desktop window shows the app inside a page of another origin, so its cookies need
    // `SameSite=None`, which browsers accept only together with `Secure`.
    for (const cookie of await cookiesFor(FRAMED))
      expect(cookie).toMatch(/HttpOnly; Secure; SameSite=None; Partitioned/);
    // For the app at its own address, `Lax` keeps the cookies from being sent along with requests
    // that other sites make in the background.
    for (const cookie of await cookiesFor(WEB)) expect(cookie).toMatch(/HttpOnly; SameSite=Lax/);
  });
});

test("an address with and without /api is the same one, and other addresses are pages", async () => {
  const text = async (path: string) => (await cloud.request(WEB + path)).text();
  expect(await text("/v1/corvane/site-config")).toBe(await text("/api/v1/corvane/site-config"));
  // Only one `/api` is taken off, so an endpoint whose own path begins with it is still found. 400
  // shows that it was reached and refused the id.
  expect((await cloud.request(`${WEB}/api/api/tester/confirm?id=x`)).status).toBe(400);
  expect(await text("/app/projects/1")).toContain("The web app");
  // A dot in the last part must not make the address count as a missing file.
  expect(await text("/invite/a.b")).toContain("The web app");
  // Under these beginnings an unknown address has to fail and not get the app's page, which a
  // program or a script tag would otherwise take for the answer.
  for (const path of ["/api/v1/nothing", "/v1/nothing", "/assets/gone.js", "/local/wrong-key"])
    expect([403, 404], path).toContain((await cloud.request(WEB + path)).status);
});

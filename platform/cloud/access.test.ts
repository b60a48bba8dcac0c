/** Who gets at what: without a session, with another account's ids, from other sites. */
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { createMailbox } from "./services/mailbox.ts";
import { createAccountPeople } from "./services/people.ts";
import { createRecords } from "./services/records.ts";
import { FRAMED, register, startTestCloud, type TestCloud, WEB } from "./testing/testCloud.ts";

let cloud: TestCloud;
beforeAll(() => {
  cloud = startTestCloud();
});
afterAll(() => cloud.close());

/**
 * It goes into the owner's titles, names, labels and notes, so a search for this one word in a
 * reply's text finds a leak.
 */
const SECRET = "only-for-the-owner";

test("every endpoint of an account needs a session, and no other one asks for it", async () => {
  const visitor = cloud.browser();
  const statuses: Record<string, number> = {};
  for (const { method, path, access } of cloud.endpoints) {
    const { status, headers } = await visitor.send(
      method,
      path.replace(/:\w+/g, "x"),
      method === "GET" ? undefined : {},
    );
    if (method === "GET") expect(headers.get("cache-control"), path).toBe("no-store");
    // An endpoint with any access but "public" must answer 401. A public one must not, apart from
    // the 2fa check, for which a 401 is allowed too.
    const isRight = access !== "public" ? status === 401 : status !== 401 || path === "/v1/oauth/2fa/verify";
    // Collecting the wrong answers shows all of them in one failed run. A status of 500 or more
    // counts as wrong as well.
    if (!isRight || status >= 500) statuses[`${method} ${path}`] = status;
  }
  expect(statuses).toEqual({});
});

// The owner fills an account and its state is recorded; then the other account tries the endpoints
// with the owner's ids. Afterwards no reply may hold the secret, and the owner's state must be as
// before.
test("nobody reads, changes or removes what belongs to another account", async () => {
  const owner = await register(cloud, "owner@example.org");
  const other = await register(cloud, "other@example.org");
  const { body: made } = await owner.post("/v1/projects", { title: SECRET });
  const project = made.project.id;
  await owner.post(`/v1/projects/${project}/activate`);
  await owner.post("/v1/byok/openai", {
    key_blob: JSON.stringify({ iv: "00", ciphertext: "00" }),
    label: SECRET,
  });
  const { body: space } = await owner.post("/v1/rooms/spaces", { name: SECRET });
  const ask = async (command: string, args: object) => (await owner.post(`/v1/people/${command}`, args)).body;
  const { team } = await ask("CREATE_TEAM", { name: SECRET });
  const { invite_id } = await ask("INVITE_TEAM_MEMBER", { id: team.id, email: `${SECRET}@example.org` });
  const { rooms } = await ask("LIST_ROOMS", { spaceId: team.id });
  const { entry } = await ask("POST_ROOM_ENTRY", { roomId: rooms[0].id, content: SECRET });
  const { whiteboard: ofTeam } = await ask("CREATE_WHITEBOARD", { title: SECRET, spaceId: team.id });
  const { whiteboard: ofOwner } = await ask("CREATE_WHITEBOARD", { title: SECRET });
  await owner.send("PATCH", "/v1/prefs", { note: SECRET });
  await owner.post("/v1/account/preferences", { note: SECRET });
  cloud.use(createRecords).put(owner.id, "conversation", { text: SECRET }, "conversation-1");
  cloud.use(createRecords).put(owner.id, "persona", { id: "persona-1", name: SECRET }, "persona-1");
  await owner.post("/v1/contexts/conversation-2/hard-delete");
  const { body: devices } = await owner.get("/v1/auth/devices");
  const ids = [
    project,
    space.space.id,
    team.id,
    rooms[0].id,
    ofTeam.id,
    ofOwner.id,
    devices.devices[0].id,
    "openai",
    "conversation-1",
    "conversation-2",
    "persona-1",
    owner.id,
  ];
  // The export's time is overwritten, since it differs between two calls and would break the
  // comparison. Of the devices their number alone counts.
  const everything = async () => {
    const { body: exported } = await owner.get("/v1/auth/export");
    return {
      ...exported,
      exported_at: "",
      teams: await ask("LIST_TEAMS", {}),
      notes: await ask("LIST_ROOM_ENTRIES", { roomId: rooms[0].id }),
      devices: (await owner.get("/v1/auth/devices")).body.devices.length,
    };
  };
  const before = await everything();
  // Without this, a snapshot that misses the owner's data would still equal the later one and
  // prove nothing.
  expect(JSON.stringify(before)).toContain(SECRET);

  const leaks: string[] = [];
  for (const { method, path, access } of cloud.endpoints) {
    // Ending one's own account is no attack on another.
    if (access === "public" || `${method} ${path}` === "DELETE /v1/auth/me") continue;
    // Where the path has a parameter, or is a people command that takes its ids from the body, all
    // twelve ids are tried. Other paths are asked once.
    for (const id of /:|\/people\//.test(path) ? ids : [""]) {
      // One body carries the id under several field names, whichever an endpoint reads, next to
      // plausible values for other fields. memberId and inviteId are the owner's real ones in each
      // round.
      const body = {
        id,
        space_id: id,
        spaceId: id,
        roomId: id,
        boardId: id,
        memberId: owner.id,
        inviteId: invite_id,
        name: "x",
        content: "x",
        contents: ["x"],
        positions: [{ entryId: entry.id, x: 1, y: 1 }],
        updateBase64: "AAA=",
        email: "x@example.org",
        title: "x",
        key_blob: '{"iv":"11","ciphertext":"11"}',
      };
      const sent = other.send(method, path.replace(/:\w+/g, id), method === "GET" ? undefined : body);
      // The stream of a turn that never comes. Any other that stays open was let in, and fails the test.
      const reply = await (/\/(trace\/|stream$)/.test(path)
        ? Promise.race([sent, delay(100, { text: "" })])
        : sent);
      if (reply.text.includes(SECRET)) leaks.push(`${method} ${path} with ${id}`);
    }
  }
  expect(leaks).toEqual([]);
  // A change can succeed without showing the secret in its reply, so the second snapshot is needed
  // besides the list of leaks.
  expect(await everything()).toEqual(before);
});

test("with an account everything goes that refers to it", async () => {
  const leaving = await register(cloud, "leaving@example.org");
  await leaving.post("/v1/projects", { title: "x" });
  const { body: made } = await leaving.post("/v1/rooms/spaces", { name: "x" });
  await leaving.post("/v1/people/CREATE_WHITEBOARD", { title: "x" });
  await leaving.post(`/v1/rooms/spaces/${made.space.id}/invites`, { email: "x@example.org" });
  // Without the word of confirmation the request is refused and the account stays, so the second
  // one still has a session to work with.
  expect((await leaving.send("DELETE", "/v1/auth/me", {})).status).toBe(400);
  expect((await leaving.send("DELETE", "/v1/auth/me", { confirm: "DELETE" })).body.deleted).toBe(true);
  expect((await leaving.get("/v1/auth/me")).status).toBe(401);

  // The tables come from the schema itself, so one added later is covered as soon as it has an
  // account_id column.
  const tables = cloud.db
    .prepare<[], { name: string }>(
      "SELECT m.name FROM sqlite_master m JOIN pragma_table_info(m.name) c WHERE m.type = 'table' AND c.name = 'account_id'",
    )
    .all();
  // If the query found no tables, the loop below would pass without checking anything.
  expect(tables.length).toBeGreaterThan(5);
  for (const { name } of tables)
    expect(cloud.db.prepare(`SELECT * FROM ${name} WHERE account_id = ?`).all(leaving.id), name).toEqual([]);
  // Spaces and mails are looked up through their services, as the loop above finds rows by
  // account_id alone.
  expect(cloud.use(createAccountPeople).holds(made.space.id)).toBe(false);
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
    // A POST is needed here: the service lets GET and HEAD through from any origin.
    const reply = await cloud.browser().send("POST", "/v1/telemetry/event", {}, headers);
    expect(reply.status).toBe(status);
    // The desktop window is the one origin named in a reply. The other pages that are let in get
    // no such header.
    const mayRead = headers.origin === FRAMED ? FRAMED : null;
    expect(reply.headers.get("access-control-allow-origin")).toBe(mayRead);
  });

  test("a foreign name for this computer is refused", async () => {
    expect((await cloud.request("http://rebound.example:4000/health")).status).toBe(421);
  });

  test("cookies cross sites only for the desktop window", async () => {
    const { email, authKeyHex } = await register(cloud, `${randomUUID()}@example.org`);
    const cookiesFor = async (origin: string) =>
      (
        await cloud.browser().send("POST", "/v1/auth/login", { email, authKeyHex }, { origin })
      ).headers.getSetCookie();
    // Browsers take SameSite=None only together with Secure, and Partitioned keeps the cookie
    // apart for each site that frames the app.
    for (const cookie of await cookiesFor(FRAMED))
      expect(cookie).toMatch(/HttpOnly; Secure; SameSite=None; Partitioned/);
    for (const cookie of await cookiesFor(WEB)) expect(cookie).toMatch(/HttpOnly; SameSite=Lax/);
  });
});

test("an address with and without /api is the same one, and other addresses are pages", async () => {
  const text = async (path: string) => (await cloud.request(WEB + path)).text();
  expect(await text("/v1/corvane/site-config")).toBe(await text("/api/v1/corvane/site-config"));
  // This endpoint's own path begins with /api, so the prefixed form has it twice. The 400 comes
  // from the endpoint; an unknown address would give 404.
  expect((await cloud.request(`${WEB}/api/api/tester/confirm?id=x`)).status).toBe(400);
  expect(await text("/app/projects/1")).toContain("The web app");
  expect(await text("/invite/a.b")).toContain("The web app");
  for (const path of ["/api/v1/nothing", "/v1/nothing", "/assets/gone.js", "/local/wrong-key"])
    expect([403, 404], path).toContain((await cloud.request(WEB + path)).status);
});

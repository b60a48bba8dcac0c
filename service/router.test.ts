/** What the router does for every contract: order of paths, parsing, refusals. */
import { once } from "node:events";
import { Agent, type IncomingMessage, request, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate } from "node:timers/promises";
import { createAdaptorServer } from "@hono/node-server";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { z } from "zod";
import { type Contract, reply } from "#common/api/contract.ts";
import { createRouter } from "./router.ts";
import { defineRoutes } from "./routes.ts";
import { createSessions } from "./services/auth/sessions.ts";
import { createByteRoom } from "./services/byteRoom.ts";
import { MOST_OPEN } from "./services/openConnections.ts";
import { createRepeatedRequests } from "./services/repeatedRequests.ts";
import { register, startTestCloud, type TestAccount, type TestCloud, WEB } from "./testing/testCloud.ts";

let cloud: TestCloud;
let ada: TestAccount;
beforeAll(async () => {
  cloud = startTestCloud();
  ada = await register(cloud, "ada@example.org");
});
afterAll(() => cloud.close());

const MANY = Array.from({ length: 101_000 }, (_, at) => `k${at}`);

const keysApi = {
  "GET /keys/:vendor": { access: "public", reply: reply<string>() },
  "GET /keys/migrate": {
    access: "public",
    alias: ["GET /old/migrate"],
    query: z.object({ n: z.coerce.number().default(1) }),
    reply: reply<string>(),
  },
} satisfies Contract;

const keyRoutes = defineRoutes(keysApi, () => ({
  "GET /keys/:vendor": ({ params }) => `vendor ${params.vendor}`,
  "GET /keys/migrate": ({ query }) => `migrate ${query.n}`,
}));

test("a fixed word wins over a parameter, an alias reaches the same handler, a path exists once", async () => {
  const { app } = cloud.use((context) => createRouter(context, keyRoutes(context)));
  const paths = ["/keys/a%2Fb", "/keys/migrate", "/api/old/migrate?n=3"];
  expect(await Promise.all(paths.map(async (path) => (await app.request(path)).json()))).toEqual([
    "vendor a/b",
    "migrate 1",
    "migrate 3",
  ]);
  expect(() =>
    cloud.use((context) => createRouter(context, [...keyRoutes(context), ...keyRoutes(context)])),
  ).toThrow("GET /keys/:vendor is declared twice.");
});

test.each([
  [{}, '"title" is missing.'],
  [{ title: "  " }, '"title" is missing.'],
  [{ title: "x".repeat(201) }, '"title" is longer than 200 characters.'],
  [{ title: "x", system_prompt: 5 }, '"system_prompt" must be a text.'],
  [{ title: "x", preferred_vendors: [null] }, '"preferred_vendors.0" must be a text.'],
  [[], "The request must be an object."],
])(
  "a body that breaks its contract is refused with a sentence, and nothing is stored: %j",
  async (body, message) => {
    expect(await ada.post("/v1/projects", body)).toMatchObject({ status: 400, body: { message } });
    expect((await ada.get("/v1/projects")).body.projects).toEqual([]);
  },
);

test.each([
  ["a visitor's long report", undefined, "/v1/telemetry/event", { text: "x".repeat(70_000) }, 413],
  ["a visitor's body for a signed-in endpoint, unread", undefined, "/v1/projects", "{", 401],
  ["a long field of an account", "ada", "/v1/projects", { title: "x".repeat(1_100_000) }, 413],
  [
    "a prompt in any language",
    "ada",
    "/v1/pseudonymize/preview-prompt",
    { prompt: "語".repeat(900_000) },
    200,
  ],
  [
    "keys by the hundred thousand",
    "ada",
    "/v1/orchestrate",
    Object.fromEntries(MANY.map((key) => [key, 0])),
    413,
  ],
  ["lists without a single text", "ada", "/v1/orchestrate", MANY.map(() => []), 413],
  ["as many commas in a text", "ada", "/v1/orchestrate/estimate", { input: '\\",'.repeat(150_000) }, 200],
])("what holds up the service is refused before it is parsed: %s", async (_, who, path, body, status) => {
  const reply = await cloud.request(WEB + path, {
    method: "POST",
    headers: { cookie: who ? ada.cookieHeader() : "" },
    body: typeof body === "string" ? body : JSON.stringify(body),
  });
  expect(reply.status).toBe(status);
});

test("no endpoint fails on JSON that is missing, broken or nested without end", async () => {
  const failed: string[] = [];
  for (const body of ["", "{", `{"a":${"[".repeat(20_000)}${"]".repeat(20_000)}}`])
    for (const { method, path } of cloud.endpoints) {
      if (method === "GET" || path.endsWith("/logout")) continue;
      const { status } = await cloud.request(WEB + path.replace(/:\w+/g, "x"), {
        method,
        body,
        headers: { cookie: ada.cookieHeader() },
      });
      if (status === 500) failed.push(`${method} ${path}`);
    }
  expect(failed).toEqual([]);
});

test("a request that is refused unread leaves its connection to the next one, which may be somebody else's", async () => {
  const server = createAdaptorServer({ fetch: cloud.fetch, overrideGlobalObjects: false }) as Server;
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  onTestFinished(() => {
    agent.destroy();
    server.close();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const send = async (method: string, path: string, headers: Record<string, string>, length = 0) => {
    const sent = request({ agent, port, method, path, headers: { ...headers, "content-length": length } });
    sent.end(Buffer.alloc(length, "x"));
    const [reply] = (await once(sent, "response")) as [IncomingMessage];
    reply.resume();
    await once(reply, "end");
    return reply.statusCode;
  };
  const session = { cookie: ada.cookieHeader() };
  const refused: [path: string, headers: Record<string, string>, status: number][] = [
    ["/v1/projects", session, 413],
    ["/v1/projects", {}, 401],
    ["/v1/nothing", session, 404],
    ["/v1/projects", { ...session, origin: "https://other.example.org" }, 403],
  ];
  for (const [path, headers, status] of refused) {
    expect(await send("POST", path, headers, 3_000_000)).toBe(status);
    expect(await send("GET", "/v1/auth/me", session), `after ${status}`).toBe(200);
  }
});

test("a body whose length nobody announced is read once there is room for it, and no further than its limit", async () => {
  const release = await cloud.use(createByteRoom).enter(ada.id, 128 * 1_024 * 1_024);
  let read = 0;
  const send = (text: string, count: number) => {
    const pieces = Array.from({ length: count }, () => text);
    const body = new ReadableStream(
      {
        pull(controller) {
          const piece = pieces.shift();
          if (!piece) return controller.close();
          read += piece.length;
          controller.enqueue(new TextEncoder().encode(piece));
        },
      },
      { highWaterMark: 0 },
    );
    const headers = { cookie: ada.cookieHeader(), "transfer-encoding": "chunked" };
    return cloud.request(`${WEB}/v1/projects`, { method: "POST", headers, body, duplex: "half" });
  };
  const added = send(`{"title":"Mill"${" ".repeat(700_000)}}`, 1);
  const me = await ada.get("/v1/auth/me");
  expect([me.status, read]).toEqual([200, 0]);
  release();
  expect((await added).status).toBe(200);
  read = 0;
  expect((await send(" ".repeat(100_000), 60)).status).toBe(413);
  expect(read).toBe(1_100_000);
});

test.each(["GET", "PATCH"] as const)(
  "a %s that holds up everybody is not answered again and again; others and other requests go on",
  async (method) => {
    const slowApi = {
      "GET /slow": { access: "account", reply: reply<object>() },
      "PATCH /slow": { access: "account", reply: reply<object>() },
      "GET /quick": { access: "account", reply: reply<object>() },
    } satisfies Contract;
    // Its clock goes on.
    const cloud = startTestCloud();
    onTestFinished(() => cloud.close());
    const ada = await register(cloud, "ada@example.org");
    const holdUp = () => {
      cloud.clock.now += 4_000;
      return {};
    };
    const slowRoutes = defineRoutes(slowApi, () => ({
      "GET /slow": holdUp,
      "PATCH /slow": holdUp,
      "GET /quick": () => ({}),
    }));
    const { app } = cloud.use((context) => createRouter(context, slowRoutes(context)));
    app.onError((failure) => new Response(null, { status: Number("status" in failure && failure.status) }));
    const ben = await register(cloud, "ben@example.org");
    const ask = async (path: string, { cookieHeader }: TestAccount) =>
      (
        await app.request(path, {
          method: path === "/slow" ? method : "GET",
          headers: { cookie: cookieHeader() },
        })
      ).status;
    expect([await ask("/slow", ada), await ask("/slow", ada), await ask("/slow", ada)]).toEqual([
      200, 200, 429,
    ]);
    expect([await ask("/quick", ada), await ask("/slow", ben)]).toEqual([200, 200]);
    cloud.clock.now += 60_000;
    expect(await ask("/slow", ada)).toBe(200);
  },
);

test("whoever is signed out while their request arrives changes nothing with it", async () => {
  const guest = await register(cloud, "guest@example.org");
  const body = new ReadableStream(
    {
      pull(controller) {
        // The service has let the request in, and waits for its text.
        cloud.use(createSessions).endAll(guest.id);
        controller.enqueue(new TextEncoder().encode("{}"));
        controller.close();
      },
    },
    { highWaterMark: 0 },
  );
  const headers = { cookie: guest.cookieHeader(), "content-length": "2" };
  const added = cloud.request(`${WEB}/v1/api-keys`, { method: "POST", headers, body, duplex: "half" });
  expect((await added).status).toBe(401);
});

test("a request that is sent again, since its answer was lost, gets that answer and changes nothing twice", async () => {
  const add = (title: string, key?: string) =>
    ada.send("POST", "/v1/projects", { title }, key === undefined ? {} : { "Idempotency-Key": key });
  const [first, whileRunning] = await Promise.all([add("Barn", "one"), add("Barn", "one")]);
  const replies = [
    first,
    whileRunning,
    await add("Barn", "one"),
    await add("Barn", "two"),
    await add("Barn"),
  ];
  const ids = replies.map(({ body }) => body.project.id);
  expect(new Set(ids.slice(0, 3)).size).toBe(1);
  expect(new Set(ids).size).toBe(3);
  expect((await add("", "three")).status).toBe(400);
  expect((await add("Now it has a name", "three")).status).toBe(200);

  // What is gone, or was set otherwise since, is no answer to somebody who wants it again.
  const [first_id] = ids;
  await ada.send("DELETE", `/v1/projects/${first_id}`);
  expect((await add("Barn", "one")).body.project.id).not.toBe(first_id);
  const redact = (pseudonymizer_mode: string, key: string) =>
    ada.send("POST", "/v1/account/preferences", { pseudonymizer_mode }, { "Idempotency-Key": key });
  await redact("strict", "a");
  await redact("off", "b");
  await redact("strict", "a");
  expect((await ada.get("/v1/account/preferences")).body.pseudonymizer_mode).toBe("strict");
});

test("repeats that have waited for a request which then failed are carried out once", async () => {
  const { answerOnce } = createRepeatedRequests();
  const first = answerOnce("ada", "key", async () => {
    await setImmediate();
    throw new Error("The line was cut.");
  });
  const carryOut = vi.fn(async () => ({ id: "task" }));
  const repeats = [1, 2, 3].map(() => answerOnce("ada", "key", carryOut));
  await expect(first).rejects.toThrow();
  await Promise.all(repeats);
  expect(carryOut).toHaveBeenCalledOnce();
});

test("one account keeps so many streams open, which leaves room for the others", async () => {
  const server = createAdaptorServer({ fetch: cloud.fetch, overrideGlobalObjects: false }) as Server;
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const open = async (account: TestAccount) => {
    const sent = request({
      port,
      path: "/v1/notifications/stream",
      headers: { cookie: account.cookieHeader() },
    }).end();
    const [{ statusCode, headers }] = (await once(sent, "response")) as [IncomingMessage];
    return { statusCode, pause: headers["retry-after"], close: () => sent.destroy() };
  };
  const ben = await register(cloud, "streams@example.org");
  const [first] = await Promise.all(Array.from({ length: MOST_OPEN }, () => open(ben)));
  const refused = await Promise.all(Array.from({ length: 9 }, () => open(ben)));
  expect(new Set(refused.map(({ statusCode }) => statusCode))).toEqual(new Set([429]));
  // Programs that were refused together come back one after the other.
  expect(new Set(refused.map(({ pause }) => Number(pause))).size).toBeGreaterThan(1);
  expect((await open(ada)).statusCode).toBe(200);
  first?.close();
  await expect.poll(async () => (await open(ben)).statusCode).toBe(200);
});

/** What a program with an API key can do as its account. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import {
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
  WEB,
} from "../../../testing/testCloud.ts";

/**
 * Made anew before each test and closed after it, so the clock, the keys and the accounts of one
 * test do not reach the next.
 */
let cloud: TestCloud;
let ada: TestAccount;
beforeEach(async () => {
  cloud = startTestCloud();
  ada = await register(cloud, "ada@example.org");
});
afterEach(() => cloud.close());

test("an API key acts as its account until it expires or is revoked, and is no device", async () => {
  const create = async (body = {}) => (await ada.post("/v1/api-keys", body)).body;
  const [lasting, expiring] = [await create(), await create({ expires_in_days: 1 })];
  // Sends the key as a bearer header from a client other than Ada's own, so the status speaks for
  // the key and not for her session.
  const statusWith = async ({ key }: { key: string }) =>
    (await cloud.browser({ authorization: `Bearer ${key}` }).get("/v1/auth/me")).status;
  // Two keys exist by now, yet the list still has one entry, the session that Ada got by
  // registering.
  expect((await ada.get("/v1/auth/devices")).body.devices).toHaveLength(1);
  expect((await ada.post("/v1/api-keys", { mode_scope: "advanced" })).status).toBe(403);

  // The two halves add up to exactly one day: the key of one day still works after 12 hours and is
  // refused at 24, so the moment of expiry itself no longer counts as valid.
  cloud.clock.now += DAY_MS / 2;
  expect([
    await statusWith(lasting),
    await statusWith(expiring),
    (await ada.get("/v1/auth/me")).body.user.id,
  ]).toEqual([200, 200, ada.id]);
  cloud.clock.now += DAY_MS / 2;
  expect([await statusWith(lasting), await statusWith(expiring)]).toEqual([200, 401]);
  await ada.delete(`/v1/api-keys/${lasting.id}`);
  expect(await statusWith(lasting)).toBe(401);
});

/** What a program does with a key, beyond reading. Whoever adds a line lets every leaked key do it too. */
const OPEN_TO_KEYS = [
  "POST /v1/orchestrate",
  "POST /v1/chat/completions",
  "POST /v1/embeddings",
  "POST /v1/responses",
  "POST /v1/messages",
  "POST /v1/messages/count_tokens",
  "POST /v1beta/models/:call...",
  "POST /mcp",
  "POST /mcp/actions/:tool",
];
/** A secret, a question to the user, and a mail. */
const CLOSED_TO_KEYS = ["GET /v1/sync/backup", "GET /v1/program-access", "GET /v1/reports/usage"];

test("an API key asks models, uses the memory's tools and reads; nothing else, though its account is the operator", async () => {
  const { key } = (await ada.post("/v1/api-keys")).body;
  const headers = { authorization: `Bearer ${key}` };
  const changes: string[] = [];
  const unread: string[] = [];
  // Goes through the cloud's own list of endpoints, so a new one is tried without a change to this
  // test.
  for (const { method, path } of cloud.endpoints) {
    const isRead = method === "GET";
    // Each path parameter becomes "x"; the request need not succeed, it only has to get past the
    // check for keys or be stopped there.
    const url = WEB + path.replace(/:\w+/g, "x");
    const sent = await cloud.request(url, { method, headers, ...(!isRead && { body: "{}" }) });
    // A 403 can have other causes, so the text has to match too. Any other answer, such as a 400
    // for the empty body, counts as let through.
    const isRefused = sent.status === 403 && (await sent.text()).includes("An API key may not do that");
    // Some are streams without an end.
    if (!isRefused) await sent.body?.cancel().catch(() => {});
    // Notes the exceptions to "keys read and change nothing": a GET that is refused (true, true)
    // goes to unread, a POST that is let through (false, false) goes to changes.
    if (isRead === isRefused) (isRead ? unread : changes).push(`${method} ${path}`);
  }
  expect(changes.sort()).toEqual(OPEN_TO_KEYS.sort());
  expect(unread.sort()).toEqual(CLOSED_TO_KEYS.sort());
});

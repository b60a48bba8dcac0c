/** Application keys, the switch of private encryption, the export and the end of an account. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { DAY_MS } from "../../periods.ts";
import type { CreateAccessFixture } from "../../testing/areaFixtures.ts";
import {
  newProof,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
} from "../../testing/testCloud.ts";
import { uploadConversation } from "../history/testing/conversations.ts";

/**
 * The glob gathers the access fixtures of all areas when the module loads, so a new area joins the
 * deletion test below just by having such a file.
 */
const FIXTURES = import.meta.glob<CreateAccessFixture>("../**/testing/access.ts", {
  eager: true,
  import: "default",
});

let cloud: TestCloud;
let ada: TestAccount;
// Every test gets its own cloud, because some of them move the clock, switch the encryption or
// delete the account.
beforeEach(async () => {
  cloud = startTestCloud();
  ada = await register(cloud, "ada@example.org");
});
afterEach(() => cloud.close());

const blobOf = (hex: string) => JSON.stringify({ iv: hex, ciphertext: hex });
/**
 * Overrides come last. Each call makes a new proof for its salt, and sends eight hashes of 64 hex
 * digits, "ab" repeated.
 */
const enable = (more = {}) =>
  ada.post("/v1/user/encryption/enable", {
    encryption_salt: newProof().argon2Salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
    ...more,
  });
const me = async () => (await ada.get("/v1/auth/me")).body.user;

test("an application key acts as its account until it expires or is revoked, and is no device", async () => {
  const create = async (body = {}) => (await ada.post("/v1/api-keys", body)).body;
  const [lasting, expiring] = [await create(), await create({ expires_in_days: 1 })];
  // The key is tried in a new browser without cookies, so that only the header can identify the
  // account.
  const statusWith = async ({ key }: { key: string }) =>
    (await cloud.browser({ authorization: `Bearer ${key}` }).get("/v1/auth/me")).status;
  // Two keys exist by now, yet the registration remains the only device.
  expect((await ada.get("/v1/auth/devices")).body.devices).toHaveLength(1);
  expect((await ada.post("/v1/api-keys", { mode_scope: "advanced" })).status).toBe(403);

  cloud.clock.now += DAY_MS / 2;
  expect([await statusWith(lasting), await statusWith(expiring), (await me()).id]).toEqual([
    200,
    200,
    ada.id,
  ]);
  // The two halves add up to the full day for which the second key was made; the key without a
  // term still works.
  cloud.clock.now += DAY_MS / 2;
  expect([await statusWith(lasting), await statusWith(expiring)]).toEqual([200, 401]);
  await ada.delete(`/v1/api-keys/${lasting.id}`);
  expect(await statusWith(lasting)).toBe(401);
});

test.each([
  "POST /v1/api-keys",
  "POST /v1/auth/issue-tray-token",
  "POST /v1/auth/corvane-2fa/setup",
  "POST /v1/auth/corvane-2fa/disable",
  "POST /v1/user/encryption/enable",
  "DELETE /v1/auth/devices/x",
  "DELETE /v1/auth/me",
])("an application key may not %s", async (call) => {
  const { key } = (await ada.post("/v1/api-keys")).body;
  const [method = "", path = ""] = call.split(" ");
  // The refusal comes before the request itself is looked at: the body is empty, and a device "x"
  // was never made.
  expect((await cloud.browser({ authorization: `Bearer ${key}` }).send(method, path, {})).status).toBe(403);
});

test("Private mode keeps its first salt and check value, and moves the vendor keys in the same step or not at all", async () => {
  await ada.post("/v1/byok/openai", { key_blob: blobOf("01"), label: "Mine" });
  // One vendor key is stored but none is sent re-encrypted, so the switch is refused as a whole
  // and the mode stays "shared".
  expect((await enable({ vendor_keys: {} })).body.error).toBe("vendor_keys_changed");
  expect((await me()).encryption_mode).toBe("shared");

  await enable({ key_check: "first", vendor_keys: { openai: blobOf("02") } });
  const { encryption_salt } = await me();
  // The blob is exchanged while the label survives.
  expect((await ada.get("/v1/byok/openai")).body).toMatchObject({ key_blob: blobOf("02"), label: "Mine" });
  // A second attempt must not replace the salt, since data encrypted under a key from the first
  // one could no longer be read.
  expect([(await enable()).status, (await me()).encryption_salt]).toEqual([409, encryption_salt]);
  // An offered check value is only a proposal: the answer is the one already kept.
  expect((await ada.post("/v1/user/encryption/key-check", { offer: "second" })).body).toEqual({
    key_check: "first",
  });
});

test("a tab that has missed a switch stores nothing readable, and nothing under a key that is gone", async () => {
  await enable();
  const { encryption_salt } = await me();
  // The upload names the salt its key was derived with, by which a tab that missed a switch can be
  // told apart.
  const encrypted = { conversationId: "c", tool: "dw-web", encrypted: true, blob: "sealed", encryption_salt };
  expect((await uploadConversation(ada, { id: "plain" })).status).toBe(409);
  // A salt of null is what a tab sends that still believes the account to be unencrypted.
  expect((await ada.post("/v1/byok/openai", { key_blob: blobOf("01"), encryption_salt: null })).status).toBe(
    409,
  );
  expect((await ada.post("/v1/sync/upload", encrypted)).status).toBe(200);

  // The sealed conversation is still there, so the strict form is refused. Without that demand the
  // switch goes through, and the upload accepted above is then turned down.
  expect((await ada.post("/v1/user/encryption/disable", { require_all_decrypted: true })).status).toBe(409);
  expect((await ada.send("POST", "/v1/user/encryption/disable")).status).toBe(200);
  expect((await ada.post("/v1/sync/upload", encrypted)).status).toBe(409);
});

test("clearing the routing telemetry erases its events", async () => {
  await ada.post("/v1/telemetry/routing", { vendor: "openai" });
  const reports = async () => (await ada.get("/v1/auth/export")).body.reports;
  expect(await reports()).toHaveLength(1);
  await ada.delete("/v1/telemetry/crowd-wisdom");
  expect(await reports()).toEqual([]);
});

test("the export is indented JSON with the account's data and none of its secrets", async () => {
  const { key } = (await ada.post("/v1/api-keys", { label: "Script" })).body;
  await ada.post("/v1/byok/openai", { key_blob: blobOf("c0ffee") });
  await ada.post("/v1/account/preferences", { display_name: "Ada" });
  await uploadConversation(ada, { id: "c", answer: "Twelve geese" });
  // Encryption is switched on last, as a readable conversation would be refused after it.
  await enable({ key_check: "the-check-value" });
  const { text, body } = await ada.get("/v1/auth/export");
  // Parsing and printing again gives the same text only if the export was indented by two spaces.
  expect(text).toBe(JSON.stringify(body, null, 2));
  expect(body).toMatchObject({
    account: { name: "Ada" },
    application_keys: [{ label: "Script" }],
    conversations: [{ blob: expect.stringContaining("Twelve geese") }],
  });
  // "abababab" would show the recovery hashes, and "c0ffee" both halves of the vendor key's blob.
  for (const secret of [key, "c0ffee", "the-check-value", "abababab", ada.authKeyHex])
    expect(text).not.toContain(secret);
});

test("deleting an account leaves no trace of it in any column of any table", async () => {
  const secret = "only-adas-own";
  for (const createFixture of Object.values(FIXTURES)) await createFixture({ cloud, owner: ada, secret });
  // The tables are read from the database's own catalogue, so a new table is covered without a
  // change here.
  const tablesWithTraces = () =>
    cloud.db
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all()
      .filter((table) => {
        // Raw rows are arrays, and join flattens all their cells into one string to search.
        const cells = cloud.db.prepare(`SELECT * FROM "${table}"`).raw().all().join();
        // The audit chain outlives an account under a pseudonym, and names models, as some fixtures do with the secret.
        const traces = table === "audit_events" ? [ada.id, ada.email] : [ada.id, ada.email, secret];
        return traces.some((trace) => cells.includes(trace));
      });
  // Traces must first be found in more than ten tables, or the empty list after the deletion would
  // prove little.
  expect(tablesWithTraces().length).toBeGreaterThan(10);
  await ada.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(tablesWithTraces()).toEqual([]);
});

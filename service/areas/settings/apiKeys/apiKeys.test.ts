/** What a program with an API key can do as its account. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { register, startTestCloud, type TestAccount, type TestCloud } from "../../../testing/testCloud.ts";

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
  const statusWith = async ({ key }: { key: string }) =>
    (await cloud.browser({ authorization: `Bearer ${key}` }).get("/v1/auth/me")).status;
  expect((await ada.get("/v1/auth/devices")).body.devices).toHaveLength(1);
  expect((await ada.post("/v1/api-keys", { mode_scope: "advanced" })).status).toBe(403);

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

test.each([
  "POST /v1/api-keys",
  "POST /v1/auth/issue-tray-token",
  "POST /v1/auth/corvane-2fa/setup",
  "POST /v1/auth/corvane-2fa/disable",
  "POST /v1/user/encryption/enable",
  "POST /sso/orgs/x/sso-config",
  "DELETE /v1/auth/devices/x",
  "DELETE /v1/auth/me",
  // What bounds the programs themselves.
  "PUT /v1/account/spend-limits",
  "DELETE /v1/finops/budgets/x",
  "POST /v1/account/preferences",
  "PATCH /v1/account/choices",
  "PATCH /v1/prefs",
  "DELETE /policies/x",
  "PATCH /v1/policies/x/toggle",
  "POST /v1/dwp/import",
  "PATCH /v1/artifacts/x",
  "DELETE /v1/pseudonymize/packs/x",
  "PUT /v1/teams/x/locked-fields",
  "POST /v1/byok/lend",
  "DELETE /v1/byok/openai",
  "POST /v1/tesk/memory/reviews/x/decision",
  "POST /v1/agents/approvals/x",
  "PATCH /v1/tesk/memory/x",
  "POST /v1/rooms/users/me/guidelines",
])("an API key may not %s", async (call) => {
  const { key } = (await ada.post("/v1/api-keys")).body;
  const [method = "", path = ""] = call.split(" ");
  expect((await cloud.browser({ authorization: `Bearer ${key}` }).send(method, path, {})).status).toBe(403);
});

/** The fields that the web app reads of each reply, with and without a session. */
import { createHash } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { newProof, register, startTestCloud, type TestCloud, WEB } from "./testing/testCloud.ts";

const text = expect.any(String);
const number = expect.any(Number);
const flag = expect.any(Boolean);
const time = expect.stringMatching(/^\d{4}-\d\d-\d\dT.*Z$/);
const base64 = expect.stringMatching(/^[\w+/]{22}==$/);

let cloud: TestCloud;
let browser: Awaited<ReturnType<typeof register>>;
/** What stands for `{name}` in the paths below. */
const ids: Record<string, string> = {};

beforeAll(async () => {
  cloud = startTestCloud();
  browser = await register(cloud, "a@example.org");
  const { body: made } = await browser.post("/v1/projects", { title: "One" });
  const { body: room } = await browser.post("/v1/rooms/spaces", { name: "Harbour" });
  await browser.post(`/v1/rooms/spaces/${room.space.id}/invites`, { email: "b@example.org", role: "guest" });
  ids.invite = cloud.lastLink().split("/").at(-1) ?? "";
  const { body: link } = await browser.post("/v1/social/share/link", {
    iv: "00",
    authTag: "ff",
    ciphertext: "QQ==",
    tool: "web",
  });
  const { body: receipt } = await browser.post("/v1/shares/receipt", {
    mode: "debate",
    privacy_mode: "smart",
    prompt: "Why?",
    synthesized_answer: "So.",
    council_responses: [{ vendor: "openai", model: "m", content: "So." }],
  });
  Object.assign(ids, { project: made.project.id, share: link.id, receipt: receipt.share_id });
});
afterAll(() => cloud.close());

const keyBlob = '{"iv":"00","ciphertext":"00"}';
const contentSha256 = createHash("sha256").update("<p>The agreement</p>").digest("hex");
const event = { event: "login_attempt", retry_index: 0, status: 200, response_ms: 1 };

test.each<[call: string, reply: object, body?: object]>([
  [
    "GET /v1/auth/me",
    {
      user: {
        id: text,
        email: text,
        handle: "a",
        isAdmin: flag,
        is_operator: flag,
        role: "admin",
        account_type: text,
        encryption_mode: "shared",
        has_password: true,
        created_at: time,
      },
    },
  ],
  ["GET /v1/auth/salt?email=a%40example.org", { argon2Salt: base64 }],
  ["POST /v1/auth/issue-tray-token", { accessToken: text, refreshToken: text }, { nonce: "n" }],
  ["GET /v1/auth/devices", { devices: [{ id: text, name: text, platform: text, last_seen_at: time }, {}] }],
  ["GET /v1/auth/corvane-2fa/status", { enabled: false }],
  ["POST /v1/auth/corvane-2fa/setup", { secret: text, qr_url: expect.stringMatching(/^otpauth:/) }],
  ["POST /v1/auth/resend-verification", {}, {}],
  [
    "GET /v1/invites/{invite}",
    { space_name: "Harbour", space_type: "team", role: "guest", expires_at: time },
  ],
  ["POST /v1/invites/{invite}/accept", {}, {}],

  ["GET /v1/corvane/personas", { personas: [{ id: "corvane-default", name: text }], active_id: text }],
  ["POST /v1/corvane/personas/corvane-default/activate", { active_id: "corvane-default" }, {}],
  ["POST /v1/projects/{project}/activate", {}],
  ["PATCH /v1/projects/{project}", {}, { title: "Two" }],
  ["GET /v1/projects", { projects: [{ id: text, title: "Two", memory_scope_id: text, is_active: true }] }],
  ["DELETE /v1/projects/{project}", {}],
  ["POST /v1/account/preferences", {}, { favorite_vendors: ["openai"], response_style: "concise" }],
  [
    "GET /v1/account/preferences",
    { favorite_models: [], favorite_vendors: ["openai"], default_model: null, response_style: "concise" },
  ],
  ["PATCH /v1/prefs", {}, { user_mode: "advanced" }],
  ["GET /v1/prefs", { prefs: { user_mode: "advanced" } }],
  ["GET /v1/sync/delta?limit=1", { conversations: [] }],
  ["GET /v1/vendor-memory", { entries: [] }],
  ["POST /v1/contexts/c1/hard-delete", {}, {}],
  ["GET /v1/contexts/c1/hard-delete", { status: "confirmed" }],
  ["POST /v1/byok/openai", {}, { key_blob: keyBlob, label: "OpenAI", extras: { a: 1 } }],
  ["GET /v1/byok", { vendors: [{ vendor: "openai", key_blob: keyBlob, label: "OpenAI", extras: { a: 1 } }] }],
  ["GET /v1/byok/openai", { key_blob: keyBlob }],
  ["DELETE /v1/byok/openai", {}],
  ["POST /v1/byok/validate", { valid: false }, { vendor: "nobody", key: "k" }],
  ["GET /v1/commands/state", { state: { revision: 0, strategy: "auto" } }],

  [
    "POST /v1/orchestrate/estimate",
    { injected: { total_tokens: number, memory_tokens: 0, persona_tokens: 0, other_tokens: number } },
    { prompt: "Hello", include_injection: true },
  ],

  ["GET /api/tester/supplement", { html: text, docUrl: text, versionLabel: text }],
  [
    "POST /api/tester/accept",
    {},
    {
      legalName: "Ada",
      documentVersion: "v1.1",
      contentSha256,
      dataAck: true,
      ageConfirmed: true,
      scrolledToEnd: true,
      hasOwnApiKey: false,
    },
  ],
  [
    "POST /v1/user/encryption/enable",
    {},
    { encryption_salt: newProof().argon2Salt, recovery_code_hashes: Array(8).fill(newProof().authKeyHex) },
  ],
  ["GET /v1/auth/me", { user: { encryption_mode: "private", encryption_salt: base64 } }],
  ["POST /v1/user/encryption/disable", {}],
  ["GET /v1/auth/me", { user: { encryption_mode: "shared" } }],
  ["POST /v1/auth/refresh", {}, {}],
])("%s", async (call, reply, body) => {
  expect(await answerTo(browser, call, body)).toMatchObject({ status: 200, body: reply });
});

test.each<[call: string, reply: object, body?: object]>([
  ["GET /health", {}],
  [
    "GET /v1/corvane/site-config",
    { invite_only: true, operator_decides: false, mails: "local", providers: [] },
  ],
  ["GET /v1/social/share/link/{share}", { iv: "00", authTag: "ff", tool: "web" }],
  [
    "GET /v1/shares/receipt/{receipt}",
    {
      mode: "debate",
      prompt: "Why?",
      synthesized_answer: "So.",
      council_responses: [{ vendor: "openai", model: "m", content: "So." }],
      attribution_url: WEB,
    },
  ],
  ["POST /v1/consent", {}, { necessary: true, analytics: false }],
  ["POST /v1/analytics/event", {}, { kind: "session_start", meta: {} }],
  ["POST /v1/events/track", {}, { event: "signup_completed" }],
  ["POST /v1/telemetry/event", {}, event],
  ["POST /v1/auth/logout", {}],
  ["POST /auth/logout", {}],
])("%s, for everybody", async (call, reply, body) => {
  expect(await answerTo(cloud.browser(), call, body)).toMatchObject({ status: 200, body: reply });
});

test("a model tells what it costs and which settings it takes", async () => {
  const { body } = await cloud.browser().get("/v1/models");
  expect(body).toMatchObject({ keyless_allowed_models: [], keyless_default_model: null });
  expect(body.models[0]).toMatchObject({
    vendor: text,
    model_id: text,
    display_name: text,
    keyless_allowed: false,
    tier: text,
    capabilities: expect.any(Array),
    context_window: number,
    pricing: { input_per_mtok: number, output_per_mtok: number, free: false },
    options: { vision: { supported: true }, max_output_tokens: { supported: true } },
  });
});

test("a refusal names itself, for the user and for a bug report", async () => {
  const refused = [
    ["GET", "/v1/auth/me", 401],
    ["POST", "/v1/auth/refresh", 400],
    ["GET", "/v1/invites/none", 404],
    ["GET", "/v1/auth/verify-email?token=none", 400],
    ["GET", "/v1/nothing", 404],
  ] as const;
  for (const [method, path, status] of refused) {
    const reply = await cloud.browser().send(method, path, method === "POST" ? {} : undefined);
    expect(reply, path).toMatchObject({ status, body: { error: text, message: text } });
    expect(reply.headers.get("x-request-id"), path).toMatch(/^[0-9a-f-]{36}$/);
  }
  const ended = cloud.browser();
  ended.cookies.set("corvane_refresh", "old");
  const reply = await ended.post("/v1/auth/refresh");
  expect(reply.status).toBe(401);
  expect(reply.headers.get("x-request-id")).toBeTruthy();
  expect([...ended.cookies]).toEqual([]);
});

function answerTo(from: Pick<typeof browser, "send">, call: string, body?: object) {
  const [method = "", path = ""] = call.split(" ");
  return from.send(
    method,
    path.replace(/\{(\w+)\}/, (_, name) => ids[name] ?? ""),
    body,
  );
}

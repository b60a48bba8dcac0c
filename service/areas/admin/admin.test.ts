/** The administrators' side: the audit chain, data-loss prevention, the exports and the roles. */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { createAccounts } from "../../services/accounts.ts";
import { createEnvelopes } from "../../services/budgets/budgetRules.ts";
import { tinyEntityModel } from "../../services/names/testing/tinyEntityModel.ts";
import { createNotifications } from "../../services/notifications/notifications.ts";
import { register } from "../../testing/testCloud.ts";
import { attachment, type ChatUser, setUpChatScene } from "../chat/testing/chatScene.ts";
import { bookCall } from "../usage/testing/calls.ts";

/** A model that knows "John", "Acme" and "London". */
const MODEL = mkdtempSync(join(tmpdir(), "corvane-names-"));
// The files must be there before the scene gets the folder in its settings. Paths may hold
// subfolders, so each parent is made first; recursive also lets two files share one.
for (const [path, content] of Object.entries(tinyEntityModel)) {
  mkdirSync(dirname(join(MODEL, path)), { recursive: true });
  writeFileSync(join(MODEL, path), content);
}
afterAll(() => rmSync(MODEL, { recursive: true }));

const scene = setUpChatScene({
  CORVANE_NAME_MODEL: MODEL,
  CORVANE_ADMINS: "x@example.org, Second@example.org",
  CORVANE_OPERATORS: "ops@example.org",
});
/**
 * No setting names this account, yet the administrators' routes below have to answer it. It is
 * made before the tests create accounts of their own.
 */
let admin: ChatUser;
beforeAll(async () => {
  admin = await scene.newUser();
});

// The two statuses stand for /v1/dlp, which needs an administrator, and the revenue report, which
// needs an operator. Neither role includes the other: an administrator gets 200 and 403, an
// operator 403 and 200.
test.each([
  ["second@example.org", [200, 403]],
  ["ops@example.org", [403, 200]],
])("the operator's settings give %s its role once the address is verified", async (email, statuses) => {
  const named = await register(scene.cloud, email);
  const tryBoth = async () => [
    (await named.get("/v1/dlp")).status,
    (await named.get("/v1/admin/reports/mrr")).status,
  ];
  // Being named is not enough: until the address is verified, both routes refuse.
  expect(await tryBoth()).toEqual([403, 403]);
  scene.cloud.use(createAccounts).setVerified(named.id);
  expect(await tryBoth()).toEqual(statuses);
});

test("an administrator whom the operator's settings name hears what administrators are told", async () => {
  const [user, former] = [await scene.newUser(), await scene.newUser()];
  const named = await register(scene.cloud, "x@example.org");
  scene.cloud.use(createAccounts).setVerified(named.id);
  const listHeard = ({ id } = named) =>
    scene.cloud
      .use(createNotifications)
      .list(id, 9)
      .map(({ kind }) => kind);
  // The policy has two actions for one match, and each must reach the named administrator as its
  // own kind: notify_email as rule_alert, escalate as rule_escalation. The result is sorted
  // because their order does not matter.
  const yaml = `{kind: policy, id: falcon, version: 1.0.0, rules: [{type: blocked_phrases, params: {phrases: [Falcon]},
    on_match: [{action: notify_email, recipient: ${named.email}}, {action: escalate}]}]}`;
  expect((await user.post("/v1/dwp/import", { yaml })).status).toBe(200);
  await user.ask({ prompt: "Project Falcon" });
  expect(listHeard().sort()).toEqual(["rule_alert", "rule_escalation"]);

  // Whoever has set it is no administrator any more.
  const cap = { scope: "user", scope_id: user.id, period: "daily", cap_usd: 1, on_breach: "warn" } as const;
  // Put through the service and not the route, because the account that counts as its author is no
  // administrator and the route would refuse it. A call of 1 dollar then meets the cap of 1
  // dollar, which is enough for the alert.
  scene.cloud.use(createEnvelopes).put(cap, former.id);
  bookCall(scene.cloud, user.id, { costUsd: 1 });
  expect(listHeard()).toContain("budget_alert");
  expect(listHeard(former)).toEqual([]);
  // The user's envelope goes too. A later test expects the list of envelopes to be empty at its
  // end.
  scene.cloud.use(createAccounts).remove(user.id);
});

describe("data-loss prevention", () => {
  // Ids and labels come from the position: patterns("x*") gives one entry with id "p0" and label
  // "Pattern 0".
  const patterns = (...sources: string[]) =>
    sources.map((pattern, at) => ({ id: `p${at}`, label: `Pattern ${at}`, pattern }));
  // Regex and custom are the default tiers. The given profile is spread last, so a test that
  // passes its own tiers replaces both.
  const saveProfile = (profile: object) => admin.put("/v1/dlp", { tiers: ["regex", "custom"], ...profile });

  test("acts on every text of every account's turn once it is saved, also when sent as written", async () => {
    const user = await scene.newUser();
    // Each place that can carry text to the vendor holds something to protect: the prompt, an
    // earlier message, an attachment and the system prompt. The toggle asks for the turn to be
    // sent as written, which the saved profile must overrule.
    const turn = {
      prompt: "Mail kim@example.org about NIGHTINGALE",
      context: [
        { role: "user", content: "I am EMP-4711" },
        { role: "assistant", content: "Hello." },
      ],
      attachments: [attachment("hosts.md", "", "It runs on 10.1.2.3")],
      prompt_options: { system_prompt: "Nightingale is our plan." },
      quick_toggles: { "redact-secrets": "off" },
    };
    const PROTECTED = /kim@example|nightingale|EMP-4711|10\.1\.2\.3/gi;
    // The first round shows that the texts do reach the vendor as long as no profile is saved.
    // Otherwise the null further down would prove nothing, so this has to run before any test that
    // saves one. The turn holds five matches, as "nightingale" stands in it twice.
    await user.ask(turn);
    expect(scene.lastQuestion().raw.match(PROTECTED)?.length).toBeGreaterThan(3);

    await saveProfile({ customDenylist: ["nightingale"], customPatterns: patterns("EMP-\\d+") });
    // The vendor answers with the placeholder, and the user must read the address again. Terms of
    // the denylist become a plain [REDACTED] without a number, so they are not given back.
    scene.vendors.answerNext("Sent to [EMAIL_ADDRESS_1].");
    const { body } = await user.ask(turn);
    expect(scene.lastQuestion().raw.match(PROTECTED)).toBeNull();
    expect(scene.lastQuestion().raw).toContain("about [REDACTED]");
    expect(body.answer).toBe("Sent to kim@example.org.");
    expect(
      (await admin.get("/v1/admin/analytics/policy-compliance")).body.redaction_hits_month,
    ).toBeGreaterThan(3);

    const { text } = await admin.get(
      "/admin/analytics/compliance-export?format=jsonl&days=30&regulation=GDPR-ART30",
    );
    const events = text
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line).event);
    // Compared as sets, since the same event may stand on many lines. The save above accounts for
    // admin_change.
    expect(new Set(events)).toEqual(
      new Set(["admin_change", "data_access", "secret_redaction", "personal_data_redaction"]),
    );
    // The export has to tell what happened without telling to whom: neither id nor address may
    // appear, nor the start of the address in the prompt.
    for (const personal of [user.id, user.email, "kim@"]) expect(text).not.toContain(personal);
  });

  // Findings that overlap become one: "Project Blue" covers characters 0 to 12 and "Blue Sky" 8 to
  // 16, so 0 to 16 turns into a single [REDACTED]. A finding that encloses another wins, whichever
  // tier it comes from: "Client: .*" swallows the address, while the address swallows the term
  // "example". The signs in "C++ (v2)" are taken literally, "x*" also matches nothing at all and
  // must add nothing, and the emoji, two units long in a JavaScript string, must not shift the
  // places behind it.
  test.each([
    [
      "terms that overlap",
      { customDenylist: ["Project", "Project Blue", "Blue Sky"] },
      "Project Blue Sky.",
      "[REDACTED].",
    ],
    [
      "a pattern around a built-in finding",
      { customPatterns: patterns("Client: .*") },
      "Client: kim@example.org, VIP",
      "[REDACTED]",
    ],
    ["a term inside one", { customDenylist: ["example"] }, "kim@example.org", "[EMAIL_ADDRESS_1]"],
    [
      "a term with signs, after an emoji",
      { customDenylist: ["C++ (v2)"], customPatterns: patterns("é\\d", "x*") },
      "😀 c++ (V2) é1",
      "😀 [REDACTED] [REDACTED]",
    ],
    [
      "a term in all its spellings",
      { customDenylist: ["Müller", "Straße", "İzmir"] },
      "mu\u0308ller STRASSE izmir",
      "[REDACTED] [REDACTED] [REDACTED]",
    ],
    [
      "terms and patterns in a tool's JSON",
      { customDenylist: ["Müller"], customPatterns: patterns("[A-Za-z]+-\\d+") },
      String.raw`{"text":"M\u00fcller\nEMP-4711"}`,
      String.raw`{"text":"[REDACTED]\n[REDACTED]"}`,
    ],
    ["the custom tier switched off", { tiers: ["regex"], customDenylist: ["plan"] }, "the plan", "the plan"],
    [
      "a pattern that would backtrack for ever",
      { customPatterns: patterns("(a+)+$") },
      `${"a".repeat(5_000)}!`,
      `${"a".repeat(5_000)}!`,
    ],
  ])("previews %s", async (_name, profile, text, redacted) => {
    await saveProfile(profile);
    expect((await admin.post("/v1/dlp/preview", { text })).body.text).toBe(redacted);
  });

  test("the semantic tier hides names from the vendor, wherever they stand, and gives them back", async () => {
    await saveProfile({ tiers: ["regex", "semantic"] });
    // Placeholders are numbered within their kind, so the organization and the location both get a
    // 1.
    expect((await admin.post("/v1/dlp/preview", { text: "I work at Acme in London" })).body).toMatchObject({
      text: "I work at [ORGANIZATION_1] in [LOCATION_1]",
      redactions: [
        { label: "Organization", count: 1 },
        { label: "Location", count: 1 },
      ],
    });
    const user = await scene.newUser();
    scene.vendors.answerNext("[PERSON_1] is fine.");
    // The names stand in the prompt, in an address, in an earlier message, in an attachment's name
    // and content, and in the system prompt. "Johnson" is there as the counterpart: a name may
    // only be hidden as a whole word.
    const { body } = await user.ask({
      prompt: "My name is John; john@acme.example",
      context: [{ role: "user", content: "I work at Acme, not at Johnson" }],
      attachments: [attachment("London.md", "", "in London")],
      prompt_options: { system_prompt: "John is at Acme." },
      quick_toggles: { "redact-secrets": "off" },
    });
    // The lookahead lets "Johnson" pass, and the next line makes sure that it did arrive.
    expect(scene.lastQuestion().raw).not.toMatch(/John(?!son)|Acme|London/);
    expect(scene.lastQuestion().raw).toContain("not at Johnson");
    expect(body.answer).toBe("John is fine.");

    // What another program asks goes the same way.
    const { key } = (await admin.post("/v1/api-keys", { label: "Editor" })).body;
    // The service remembers the vendor's key that comes with it.
    await admin.ask();
    scene.vendors.answerNext("[PERSON_1] it is.");
    // Quotes and a line break surround the names, and both are escaped in the request's JSON, so a
    // search in the raw body would meet "John" next to a backslash.
    const reply = await scene.cloud.browser({ authorization: `Bearer ${key}` }).post("/v1/chat/completions", {
      model: "gpt-5.4",
      messages: [{ role: "user", content: 'They call me "John",\nof Acme' }],
    });
    expect(reply.body.choices[0].message.content).toBe("John it is.");
    expect(scene.lastQuestion().raw).not.toMatch(/John|Acme/);
  });

  test("without its model the semantic tier holds every message back, until it is switched off", async () => {
    // Saved while the model is still there, because a profile with the semantic tier is refused
    // without it, as the 400 below shows.
    await saveProfile({ tiers: ["regex", "semantic"] });
    renameSync(MODEL, `${MODEL}-gone`);
    try {
      expect((await admin.get("/v1/dlp")).body.finds_names).toBe(false);
      expect((await saveProfile({ tiers: ["semantic"] })).status).toBe(400);
      expect((await admin.ask({ prompt: "My name is John" })).body.error).toBe("dlp_unavailable");
      expect(scene.vendors.questions).toEqual([]);
    } finally {
      // Put back even when an expectation fails: other tests share the folder, and the removal at
      // the end throws when it is missing, as it does not set force.
      renameSync(`${MODEL}-gone`, MODEL);
    }
    await saveProfile({ tiers: ["regex"] });
    expect((await admin.ask({ prompt: "My name is John" })).status).toBe(200);
  });

  // After the "b", each of the 300,000 starting points runs through all the remaining letters in
  // search of another "b", fails, and falls back to a single "a". That makes about 300,000² / 2,
  // or 45 billion, steps, although no single match backtracks badly. The message must be held
  // back, not sent unsearched.
  test("a search that would take minutes is ended, and its turn is not sent", async () => {
    await saveProfile({ customPatterns: patterns("a*b|a") });
    const { body } = await admin.ask({ prompt: `b${"a".repeat(300_000)}` });
    expect([body.error, scene.vendors.questions]).toEqual(["dlp_timeout", []]);
  });

  // Two kinds of pattern cannot be saved: one with a backreference, and one whose counted repeats
  // grow large, here 900 and 900 in a row.
  test.each([{ customPatterns: patterns("(a)\\1") }, { customPatterns: patterns("(\\w{1,900}){1}x{900}") }])(
    "refuses %j",
    async (profile) => expect((await saveProfile(profile)).status).toBe(400),
  );
});

test("an envelope finds a team by its name, as long as only one has it", async () => {
  const makeTeam = async () => (await admin.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team.id;
  const envelope = { scope: "team", period: "daily", cap_usd: 5, on_breach: "warn" };
  // A space of the same name comes first, to show that it is not taken for a team. Then one team
  // makes the name clear, and a second one makes it ambiguous. The lower-case "harbour" finds it
  // too.
  await admin.post("/v1/rooms/spaces", { name: "Harbour" });
  const find = () => admin.put("/v1/budget", { ...envelope, scope_id: "harbour" });
  expect((await find()).body.message).toBe("There is no team with that ID.");
  const id = await makeTeam();
  expect((await find()).status).toBe(200);
  await makeTeam();
  expect((await admin.put("/v1/budget", { ...envelope, scope_id: "Harbour" })).body.message).toContain(
    "several teams",
  );
  const [stored] = (await admin.get("/v1/budget")).body;
  // The envelope holds the team's id and not the name it was found by, so the second team does not
  // change whom it binds.
  expect(stored).toMatchObject({ scope_id: id, name: "Harbour" });
  // Cleared away because the next test expects to find its own envelope alone.
  await admin.delete(`/v1/budget/${stored.id}`);
});

test("an envelope needs somebody to bind, replaces its like, and goes with its user", async () => {
  const user = await scene.newUser();
  // The address has blanks around it and stands where an id is expected; both must be resolved to
  // the user's id.
  const envelope = {
    scope: "user",
    scope_id: ` ${user.email} `,
    period: "daily",
    cap_usd: 5,
    on_breach: "hard-block",
  };
  expect((await admin.put("/v1/budget", { ...envelope, scope_id: "nobody" })).body.message).toBe(
    "There is no user with that ID.",
  );
  await admin.put("/v1/budget", envelope);
  // Same scope, user and period, so this replaces the cap of 5. The list below must hold exactly
  // one envelope.
  await admin.put("/v1/budget", { ...envelope, cap_usd: 0.25 });
  // The booked call costs 0.25, as current_usage_usd shows. That equals the cap, and a hard block
  // already holds at equality: the next question is refused.
  bookCall(scene.cloud, user.id);
  expect((await admin.get("/v1/budget")).body).toMatchObject([
    { scope_id: user.id, name: user.email, cap_usd: 0.25, current_usage_usd: 0.25 },
  ]);
  expect((await user.ask()).body.error).toBe("budget_exceeded");
  scene.cloud.use(createAccounts).remove(user.id);
  expect((await admin.get("/v1/budget")).body).toEqual([]);
});

test("the indicators count turns in which another call took over from a failed one", async () => {
  // Turn t1 fails once and then succeeds, t2 fails twice. One of the two failed turns was rescued,
  // so the rate is 0.5, which lies below the threshold of 0.8 and raises the warning.
  for (const [turnId, status] of [
    ["t1", "error"],
    ["t1", "ok"],
    ["t2", "error"],
    ["t2", "error"],
  ] as const)
    bookCall(scene.cloud, admin.id, { turnId, status });
  const { kpis, alerts } = (await admin.get("/v1/admin/metrics?window=0")).body;
  expect(kpis.escalation_success_rate).toBe(0.5);
  expect(kpis).not.toHaveProperty("retrieval_precision3");
  expect(alerts).toContainEqual({
    kpi: "escalation_success_rate",
    level: "warning",
    value: 0.5,
    threshold: 0.8,
  });
  const { text, body } = await admin.get("/v1/admin/analytics/beta-cohort");
  expect(body.rows.length).toBeGreaterThan(0);
  // Not even a shortened id may show in the cohort's rows.
  expect(text).not.toContain(admin.id.slice(0, 8));
});

describe("the audit log", () => {
  const listEntries = async (kind: string): Promise<string[]> =>
    (await admin.get("/audit/export")).text
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line))
      .filter((entry) => entry.kind === kind)
      .map(({ action }) => action);
  /** What the request adds. */
  async function watch(kind: string, send: () => Promise<unknown>) {
    const before = await listEntries(kind);
    // Looks at the same data within a moment share one entry, so the clock moves on by 61 seconds
    // first. Otherwise the requests could fall together with earlier ones and add nothing. The new
    // entries are cut off by count, which works because the log only grows at its end.
    scene.cloud.clock.now += 61_000;
    await send();
    return (await listEntries(kind)).slice(before.length);
  }

  test("has every change that needs an administrator, once it is made", async () => {
    const bucket = { provider: "s3", endpoint: "https://s3.example.org", bucket: "b" };
    const keys = { access_key_id: "a", secret_key: "s" };
    // Six of these requests are sent to see which count. The preview changes nothing, the envelope
    // for "nobody" is refused, and the last save comes from a user without the role, so three
    // entries remain.
    const changes = await watch("admin_change", async () => {
      await admin.put("/v1/storage/", { ...bucket, ...keys });
      await admin.delete("/v1/storage/");
      await admin.put("/v1/dlp", { tiers: ["regex"] });
      await admin.post("/v1/dlp/preview", { text: "Changes nothing." });
      await admin.put("/v1/budget", { scope: "user", scope_id: "nobody" });
      await (await scene.newUser()).put("/v1/dlp", { tiers: ["regex"] });
    });
    expect(changes).toEqual(["storage.connect", "storage.disconnect", "dlp_profile.save"]);
  });

  test.each([
    ["/v1/admin/analytics/beta-cohort", "beta_cohort.read"],
    ["/v1/admin/analytics/team-spend", "team_spend.read"],
    ["/v1/budget", "budget_envelopes.read"],
    ["/audit/events", "audit_log.read"],
    ["/admin/analytics/compliance-export?format=csv&days=30&regulation=GDPR-ART30", "compliance.export"],
    ["/v1/auth/export", "account.export"],
  ])("has a look at %s, as one entry for all requests of the moment", async (path, action) => {
    const looks = await watch("data_access", async () => {
      for (let n = 0; n < 3; n += 1) await admin.get(path);
    });
    // The export that watch itself makes stands last, after the look: an export already contains
    // the entry about itself.
    expect(looks).toEqual([action, "audit_log.export"]);
  });
});

/** The check that the README gives to auditors. */
const FOLLOW_CHAIN = `
import hashlib, json, sys
last = "0" * 64
for line in sys.stdin:
    entry = json.loads(line)
    claimed = entry.pop("hash")
    text = json.dumps(entry, separators=(",", ":"), ensure_ascii=False)
    assert entry["prev_hash"] == last and hashlib.sha256(text.encode()).hexdigest() == claimed
    last = claimed
print(last)`;

test("the audit file proves itself, and a changed line or row shows", async () => {
  // The accent checks that both sides hash the same UTF-8 bytes, and 777 is a value that can be
  // found again in the file below.
  for (let n = 0; n < 3; n += 1) bookCall(scene.cloud, admin.id, { modelId: "modèle", inputTokens: 777 });
  // Gives the last hash of an intact chain. When an assertion fails, Python stops before it
  // prints, so a broken chain gives an empty string.
  const follow = (input: string) =>
    spawnSync("python3", ["-IS", "-c", FOLLOW_CHAIN], { input }).stdout.toString().trim();
  const check = async () => (await admin.get("/audit/eu-compliance-report")).body;
  const { text, headers } = await admin.get("/audit/export?limit=10000");
  // This header covers the whole text as sent, whereas chain_root_sha256 is the hash of the last
  // entry alone.
  expect(headers.get("x-audit-hash")).toBe(createHash("sha256").update(text).digest("hex"));
  expect(await check()).toMatchObject({
    manifest: { chain_root_sha256: follow(text), sha256: headers.get("x-audit-hash") },
    summary: { nis2_dora_resilience: { chain_integrity_verified: true } },
  });
  // With one number changed, the line no longer matches its own hash.
  expect(follow(text.replace('"tokens_in":777', '"tokens_in":7'))).toBe("");
  // This cuts out the second line. Each remaining line still matches its own hash, but the third
  // one's prev_hash names an entry that is gone.
  expect(follow(text.replace(/\n.*\n/, "\n"))).toBe("");

  // The row is changed behind the service's back, and its hash stays as it was. The chain in the
  // shared database remains broken from here on, so a test that needs it whole has to stand above
  // this one.
  scene.cloud.db.exec("UPDATE audit_events SET tokens_in = 7 WHERE id = 2");
  expect((await check()).summary.nis2_dora_resilience.chain_integrity_verified).toBe(false);
});

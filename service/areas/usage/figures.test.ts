/** Known calls, and the same totals in every report and every file. Files are read by tools that know nothing of us. */
import { execFileSync } from "node:child_process";
import { createHash, createPublicKey, verify } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { BetaCohortRow } from "#common/api/admin/metrics.ts";
import type { ActivityRow } from "#common/api/usage/activity.ts";
import type { BreakdownRow } from "#common/api/usage/costs.ts";
import { sumBy } from "#common/figures.ts";
import { DAY_MS } from "#common/periods.ts";
import { createAudit } from "../../services/audit.ts";
import { renderSpendPdf } from "../../services/heavyWork/spendPdf.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { createMailbox } from "../../services/mailbox.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createPersonas } from "../../services/personas.ts";
import {
  type Reply,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
  WEB,
} from "../../testing/testCloud.ts";
import { uploadConversation } from "../history/testing/conversations.ts";
import { bookCall } from "./testing/calls.ts";

/**
 * Books a few known calls at a fixed time, then reads their totals back through the API's pages,
 * CSV files and PDFs. All tests share one cloud and run in order: the first account's calls are
 * the expected values, so later tests book theirs on other accounts, and the second account has to
 * be tested for zeros before it joins the team and gets a call. Python reads the CSV files, and
 * pdftotext and pdftoppm read the PDFs, so the machine needs all three.
 */
const NOW = Date.parse("2026-03-20T12:00:00Z");
const NO_SPEND = { tokens: 0, tokens_saved: 0, cost_usd: 0, cost_saved_usd: 0, calls: 0, unpriced_calls: 0 };
/**
 * Serves as a model's name. A spreadsheet would run it as a formula, and its quotes and comma test
 * the quoting of the CSV as well.
 */
const FORMULA = '=HYPERLINK("http://example.org","x")';
/**
 * The cost is 1 + 0.5 + 0.25 + 0.000001, and the tokens are 4 calls of 1,100 each. The blocked
 * call and the one of 100 dollars, which lies before the period, are in none of the three.
 */
const [COST, CALLS, TOKENS] = [1.750001, 4, 4_400];

let cloud: TestCloud;
let ada: TestAccount;
let ben: TestAccount;
let teamId: string;

beforeAll(async () => {
  cloud = startTestCloud({ now: () => NOW });
  [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  teamId = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team.id;
  // The four counted calls share this conversation, so its own total must equal the account's.
  const inSession = { conversationId: "c1", taskClass: "factual.quick" };
  const redactions = { "Email address": 2, "Contextual secret": 1 };
  const compacted = { tokens: 500, costUsd: 0.002 };
  bookCall(cloud, ada.id, { ...inSession, costUsd: 1, teamId, redactions, personaId: "adas-persona" });
  bookCall(cloud, ada.id, {
    ...inSession,
    costUsd: 0.5,
    at: NOW - 2 * DAY_MS,
    vendor: "mistral",
    modelId: "small",
    compacted,
  });
  bookCall(cloud, ada.id, { ...inSession, costUsd: 0.25, at: NOW - 6 * DAY_MS });
  bookCall(cloud, ada.id, { ...inSession, costUsd: 0.000001, modelId: FORMULA, latencyMs: 4_000 });
  // Has neither cost nor tokens, so only a count could give it away: it must raise the policy
  // blocks and leave the number of calls at 4.
  bookCall(cloud, ada.id, { costUsd: 0, inputTokens: 0, outputTokens: 0, status: "policy-blocked" });
  // Three hours after the instant 30 days ago, but on the UTC day before the period.
  bookCall(cloud, ada.id, { costUsd: 100, at: NOW - 30 * DAY_MS + 3 * 3_600_000 });
});
afterAll(() => cloud.close());

const get = async (path: string, account = ada) => (await account.get(path)).body;
/**
 * CSV fields arrive as strings, hence the conversion. Six decimals remove the noise of
 * floating-point sums and still keep the smallest call, 0.000001. A missing column becomes NaN and
 * fails the comparison.
 */
const total = (rows: Reply["body"][], field: string) =>
  Number(sumBy(rows, (row) => Number(row[field])).toFixed(6));
const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
/**
 * With `strict=True` Python raises an error on malformed CSV instead of guessing, and
 * `execFileSync` then throws, so the test fails at the file itself.
 */
const READ_CSV = "import csv,json,sys; print(json.dumps(list(csv.DictReader(sys.stdin, strict=True))))";
const readCsv = (input: string): Record<string, string>[] =>
  JSON.parse(execFileSync("python3", ["-IS", "-c", READ_CSV], { input }).toString());
const getCsv = async (path: string) => readCsv((await ada.get(path)).text);

test("every page and every file gives the same cost, calls and tokens", async () => {
  // This instant is noon on 18 February. The call of 100 dollars was made at 15:00 that day, yet
  // no total may hold it: the period is 30 whole UTC days, from 19 February to 20 March.
  const since = new Date(NOW - 30 * DAY_MS).toISOString();
  const dashboard = await get(`/v1/analytics/summary?since=${since}`);
  const breakdown = await get("/v1/finops/breakdown?dimension=model&range=30d");
  const insights = (await get("/v1/finops/reports/finops-insights?from=30d")).unit_economics;
  const { rows: activity } = await get(`/v1/analytics/activity?limit=200&since=${since}`);
  const { buckets } = await get("/v1/finops/timeseries?granularity=week");
  const finops = await get("/v1/analytics/finops?days=30");
  const eu = await get("/v1/reports/eu-compliance?from=30d");
  const detail = await getCsv("/v1/finops/export.csv?type=spend-detail&range=30d");
  const focus = await getCsv("/v1/finops/reports/finops-insights?from=30d&format=focus-csv");

  // One entry for each place that states a cost. Most ask for different periods, which is fine as
  // long as a period covers the last six days and leaves out 18 February. `stacked` adds up the
  // vendors within each bucket, and a vendor without calls in a week is missing there, hence the
  // zeros.
  const costs = {
    dashboard: dashboard.totals.cost_usd,
    days: total(dashboard.daily, "cost_usd"),
    trend: total(dashboard.daily_cost, "cost"),
    vendors: total(dashboard.by_vendor, "cost"),
    tasks: total(dashboard.by_task_class, "cost"),
    conversations: total(dashboard.top_expensive, "cost"),
    month: dashboard.actual_cost_usd,
    reports: (await get("/v1/analytics/summary?from=7d")).totals.cost_usd,
    breakdown: total(breakdown.rows, "cost_usd"),
    weeks: total(buckets, "cost_usd"),
    stacked: total(
      buckets.map(({ openai = 0, mistral = 0 }) => ({ sum: openai + mistral })),
      "sum",
    ),
    state: (await get("/v1/finops/state")).cost_usd,
    personal: (await get("/v1/me/analytics")).cost.total_usd,
    finops: total(finops.daily_breakdown, "cost_usd"),
    forecast: finops.monthly_total_usd,
    months: (await get("/v1/analytics/spend-breakdown")).months.at(-1).cost_usd,
    metering: (await get("/v1/metering/usage")).cost_usd,
    budget: (await get("/v1/budget/state")).current_spend.this_month,
    activity: total(activity, "cost"),
    session: (await get("/v1/metering/sessions/c1/events")).totals.cost_usd,
    insights: insights.total_cost_usd,
    sessionFile: total(await getCsv("/metering/sessions/c1/events.csv"), "cost_usd"),
    detailFile: total(detail, "cost_usd"),
    summaryFile: total(await getCsv("/v1/finops/export.csv?type=spend-summary&range=cycle"), "cost_usd"),
    focusFile: total(focus, "BilledCost"),
  };
  // Compares name by name, so that a failure shows which report is off and by how much.
  expect(costs).toEqual(Object.fromEntries(Object.keys(costs).map((name) => [name, COST])));
  const calls = [
    dashboard.totals.calls,
    breakdown.totals.calls,
    insights.total_calls,
    activity.length,
    eu.summary.total_calls,
  ];
  // A set of equal numbers shrinks to one element, so a single report that differs makes this
  // fail. `activity.length` counts rows, which shows that the blocked call is not listed there
  // either.
  expect(new Set([...calls, total(detail, "calls")])).toEqual(new Set([CALLS]));
  const tokens = [
    dashboard.totals.tokens,
    breakdown.totals.tokens,
    insights.total_tokens,
    total(focus, "ConsumedQuantity"),
  ];
  expect(new Set(tokens)).toEqual(new Set([TOKENS]));

  // Days without calls are filled in: calls were made on three of these 30 days.
  expect(dashboard.daily).toHaveLength(30);
  // The 3 redactions are the 2 addresses and the 1 secret of the first call.
  expect(dashboard).toMatchObject({ baseline_cost_usd: 0.018, savings_usd: 0, totals: { redactions: 3 } });
  // One of the four calls went to Mistral, the other three elsewhere.
  expect(eu.summary).toMatchObject({ eu_resident_calls: 1, cross_border_scc_calls: 3 });
  // The first call's redactions are split by kind: its secret is the one hit, its two addresses
  // are the replacements. The block comes from the call with that status.
  expect(await get("/v1/analytics/privacy-stats")).toMatchObject({
    dlp_hits: 1,
    pii_replacements: 2,
    policy_blocks: 1,
    events: expect.arrayContaining([
      expect.objectContaining({ safe_summary: "1 secret hidden from OpenAI" }),
    ]),
  });
  // The four latencies are 800, 800, 800 and 4,000 ms. The 95th percentile lies at position 0.95 ×
  // 3 = 2.85, between the last two: 800 + 0.85 × 3,200 = 3,520.
  expect(await get("/v1/analytics/latency?days=7")).toMatchObject({ p50_ms: 800, p95_ms: 3_520 });
  // Only the call to Mistral was compacted, so the conversation's four calls give one event.
  expect(await get("/v1/finops/token-savings/by-context?group_by=conversation_id")).toEqual([
    { context_id: "c1", name: null, total_tokens_saved: 500, total_cost_saved: 0.002, event_count: 1 },
  ]);
  // Seven days' cost, carried on for the 11.5 days that March has left.
  expect(finops.forecast_usd).toBeCloseTo(COST + (COST / 7) * 11.5);
});

// Without any call the series are empty, not rows of zeros, and a figure that needs at least one
// answer is null or left out, so that nobody reads it as a measured 0.
test("a new account has zeros and no curve", async () => {
  expect(await get("/v1/analytics/summary?from=30d", ben)).toMatchObject({
    totals: { calls: 0, cost_usd: 0, saved_percent: 0 },
    daily: [],
    daily_cost: [],
    sparkline: [],
  });
  expect(await get("/v1/analytics/finops", ben)).toMatchObject({ days: [] });
  expect(await get("/v1/finops/timeseries", ben)).toEqual({ buckets: [] });
  expect(await get("/v1/analytics/latency", ben)).not.toHaveProperty("p50_ms");
  expect(await get("/v1/me/analytics", ben)).toMatchObject({
    savings_calculator: null,
    quality: { avg_rating: null },
  });
  // The conversation exists, but among the other account's calls, so here it is not found rather
  // than forbidden.
  expect((await ben.get("/v1/metering/sessions/c1/events")).status).toBe(404);
  expect((await ben.get("/v1/contributor/dashboard")).status).toBe(404);
});

// The two calls differ in latency and day, so that each wrong inclusion shows: with the memory
// call the average would be 450 ms instead of 800, and there would be two active days instead of
// one. Only the cost, 1 + 1 = 2, takes in both.
test("memory's own calls cost something, and count as no conversation, answer or visit", async () => {
  const user = await register(cloud, "remembered@example.org");
  bookCall(cloud, user.id, { conversationId: "c2", costUsd: 1 });
  bookCall(cloud, user.id, { purpose: "memory", costUsd: 1, latencyMs: 100, at: NOW - DAY_MS });
  const { totals, total_messages } = await get("/v1/analytics/summary?from=7d", user);
  // `total_messages` stands beside the totals in the reply and is merged in to check everything at
  // once.
  expect({ ...totals, total_messages }).toMatchObject({ sessions: 1, total_messages: 1, cost_usd: 2 });
  const month = { message_count: 1, cost_usd: 2, avg_latency_ms: 800 };
  expect(await get("/v1/metering/usage", user)).toMatchObject(month);
  expect(await get("/v1/analytics/quality?days=7", user)).toMatchObject({ total: 1 });
  expect(await get("/v1/analytics/latency?days=7", user)).toMatchObject({ p50_ms: 800 });
  expect((await get("/v1/me/analytics", user)).speed).toMatchObject({ p50_ms: 800 });
  expect([...cloud.use(createCalls).typicalTimes(user.id, 0).values()]).toEqual([800]);

  // The cohort lists users by the first eight characters of their pseudonym, so the row has to be
  // looked up by that.
  const pseudonym = cloud.use(createAudit).actorOf(user.id).slice(0, 8);
  const { rows }: { rows: BetaCohortRow[] } = await get("/v1/admin/analytics/beta-cohort");
  // One day in four weeks.
  expect(rows.find(({ user_hash }) => user_hash === pseudonym)).toMatchObject({ active_days_per_week: 0.3 });
});

// Takes one user through the roles in turn: a stranger gets 404, a guest 403, a member the total
// with the others merged, a lead every name. The order matters, since each step changes the role
// that the one before has set.
test("a workspace's members see its total and their own share, its managers everybody's, its guests nothing", async () => {
  const { members } = cloud.use(createAccountPeople);
  const ask = (path: string) => ben.send("GET", path, undefined, { "x-workspace-id": teamId });
  const askMembers = () => ask("/v1/finops/breakdown?dimension=workspace_member");
  expect((await askMembers()).status).toBe(404);

  members.add(teamId, ben.id, "guest");
  for (const path of ["breakdown", "timeseries", "forecast", "state"])
    expect((await ask(`/v1/finops/${path}`)).status, path).toBe(403);
  // A guest may not see the spending, yet still finds the workspace in the list, marked as a
  // guest's.
  expect((await get("/v1/workspaces", ben)).workspaces).toMatchObject([{ id: teamId, is_guest: true }]);

  expect((await ben.get(`/v1/finops/export.csv?type=spend-summary&workspace=${teamId}`)).status).toBe(403);

  members.changeRole(ada.id, teamId, ben.id, "member");
  bookCall(cloud, ben.id, { teamId, costUsd: 0.5 });
  // Of the first account's calls only the one of 1 dollar belongs to the team, so the total is 1 +
  // 0.5 = 1.5. The rows are ordered by cost, which puts the others first.
  const { rows, totals } = (await askMembers()).body;
  expect(rows).toMatchObject([
    { dimension: "Other members", cost_usd: 1 },
    { dimension: "ben@example.org", cost_usd: 0.5 },
  ]);
  expect(totals.cost_usd).toBe(1.5);
  // Searches the raw text because a bucket uses names as its property names, where a look at the
  // values alone would miss them.
  expect((await ask("/v1/finops/timeseries")).text).not.toMatch(/ada@|adas-persona/);
  const personas = (await ask("/v1/finops/breakdown?dimension=persona")).body.rows;
  // The second row is the member's own call, which had no persona. The other's persona counts in
  // the sum but is not named.
  expect(personas).toMatchObject([{ dimension: "Other personas", cost_usd: 1 }, { dimension: "No persona" }]);

  members.changeRole(ada.id, teamId, ben.id, "lead");
  expect((await askMembers()).body.rows).toMatchObject([
    { dimension: "ada@example.org" },
    { dimension: "ben@example.org" },
  ]);
  // The file takes the workspace from the query instead of the header, and must apply the same
  // role and reach the same sum.
  const { text } = await ben.get(
    `/v1/finops/export.csv?type=spend-summary&range=2026-Q1&workspace=${teamId}`,
  );
  expect(total(readCsv(text), "cost_usd")).toBe(1.5);
});

// Three calls in October, December and March leave gaps both between the months and within the
// last week.
test("days and months without calls count as 0, and shares of ratings are of the rated answers", async () => {
  const cara = await register(cloud, "cara@example.org");
  for (const at of ["2025-10-13", "2025-12-24", "2026-03-18"].map(Date.parse))
    bookCall(cloud, cara.id, { at, costUsd: 1 });
  // Rates one of the three calls, straight in the table. Which one does not matter, as all three
  // cost the same and went to the same vendor.
  const [rated] = cloud.db.prepare("SELECT key FROM calls WHERE account_id = ?").pluck().all(cara.id);
  cloud.db.prepare("UPDATE calls SET rating = 5 WHERE key = ?").run(rated);

  const { months } = await get("/v1/analytics/spend-breakdown", cara);
  // The six months run from October to March, oldest first, with the empty ones kept in place.
  expect(months.map((month: { cost_usd: number }) => month.cost_usd)).toEqual([1, 0, 1, 0, 0, 1]);
  const { days } = await get("/v1/analytics/finops?days=7", cara);
  // The seven days are 14 to 20 March, so the call of the 18th stands fifth.
  expect(days.map((day: { cost_usd: number }) => day.cost_usd)).toEqual([0, 0, 0, 0, 1, 0, 0]);
  // One rated answer, and it is a good one: 100 percent of the rated. Taken over all three answers
  // it would be 33.
  expect(await get("/v1/analytics/quality?days=365", cara)).toMatchObject({
    ...{ total: 3, rated: 1, thumbs_up_pct: 100 },
    by_vendor: [{ vendor: "openai", thumbs_up_pct: 100, rated: 1 }],
  });
});

test("the FOCUS file keeps to its standard, has the announced hash and smuggles no formula", async () => {
  const { text, headers } = await ada.get("/v1/finops/reports/finops-insights?from=7d&format=focus-csv");
  const { finops_sha256 } = await get("/v1/finops/reports/finops-insights?from=7d");
  // The header, the JSON reply and the text itself must agree. The file and the JSON come from
  // separate requests, so the same data has to give the same bytes each time.
  expect([headers.get("x-finops-hash"), finops_sha256]).toEqual([sha256(text), sha256(text)]);
  const rows = readCsv(text);
  // Python returns an empty field as "", so this lists the blank columns of each row; no other
  // column may be blank.
  for (const row of rows)
    expect(Object.keys(row).filter((column) => row[column] === "")).toEqual(["ChargeClass"]);
  // Columns of one's own start with "x_" in FOCUS, so only the standard's are counted here.
  expect(Object.keys(rows[0] ?? {}).filter((column) => !column.startsWith("x_"))).toHaveLength(23);
  // The apostrophe in front makes a spreadsheet treat the name as text. The tiny cost must be
  // written out in decimals, not as 1e-6. The end of a period is exclusive, so the day ends at the
  // next midnight, and 1.1 stands for 1,100 tokens in thousands.
  expect(rows.find(({ ServiceName }) => ServiceName === `'${FORMULA}`)).toMatchObject({
    BilledCost: "0.000001",
    ChargePeriodStart: "2026-03-20T00:00:00Z",
    ChargePeriodEnd: "2026-03-21T00:00:00Z",
    BillingPeriodEnd: "2026-04-01T00:00:00Z",
    PricingQuantity: "1.1",
  });
});

test("the EU file has the announced hash and a signature that fails after a change", async () => {
  const { report_sha256, public_key } = await get("/v1/reports/eu-compliance?from=7d");
  const { text } = await ada.get("/v1/reports/eu-compliance?from=7d&format=csv");
  expect(sha256(text)).toBe(report_sha256);
  // The signature covers everything before its own line, including the last line break, so the
  // first group has to keep that break. The `s` flag lets the dot run across lines. If nothing
  // matches, the empty defaults make the check below fail.
  const [, signed = "", signature = ""] = /^(.*\n)signature,ed25519:([^,]+)/s.exec(text) ?? [];
  const key = createPublicKey({ key: Buffer.from(public_key, "base64"), format: "der", type: "spki" });
  // Ed25519 does its own hashing, so Node takes null in place of a digest's name.
  const holds = (bytes: string) => verify(null, Buffer.from(bytes), key, Buffer.from(signature, "base64"));
  // The change turns the first "false" into "true". The file must therefore contain that word, or
  // the text would stay the same and the signature would still hold.
  expect([holds(signed), holds(signed.replace("false", "true"))]).toEqual([true, false]);
});

// Both calls are booked at a cost of 0. For the local model that is its price; for the unknown one
// it only means that no price was found, and `unpriced_calls` is what tells them apart.
test("what a model without a known price has cost is said to be unknown, not nothing", async () => {
  const user = await register(cloud, "unpriced@example.org");
  const unpriced = { vendor: "openai", modelId: "model-of-tomorrow", inputTokens: 10, costUsd: 0 };
  bookCall(cloud, user.id, unpriced);
  bookCall(cloud, user.id, { vendor: "ollama", modelId: "qwen3:4b", costUsd: 0 });
  const { rows } = await get("/v1/finops/breakdown?dimension=model", user);
  const unknown = new Map(rows.map((row: BreakdownRow) => [row.dimension, row.unpriced_calls]));
  expect(unknown).toEqual(
    new Map([
      ["model-of-tomorrow", 1],
      ["qwen3:4b", 0],
    ]),
  );
  const { rows: calls } = await get("/v1/analytics/activity?limit=9", user);
  // Sorted, so that the test does not depend on the order of the two rows.
  expect(calls.map((call: ActivityRow) => call.is_price_unknown).sort()).toEqual([false, true]);
});

test("pdftotext reads the summary", async () => {
  // A PDF is binary, so the reply is read as bytes through a plain request, which needs the
  // session's cookie added by hand.
  const reply = await cloud.request(`${WEB}/v1/finops/export.pdf?range=cycle`, {
    headers: { cookie: ada.cookieHeader() },
  });
  const text = execFileSync("pdftotext", ["-layout", "-", "-"], {
    input: Buffer.from(await reply.arrayBuffer()),
  }).toString();
  // The cycle starts with the month and ends today, which also leaves out the call of February.
  expect(text).toContain("2026-03-01 to 2026-03-20");
  // `-layout` keeps the columns of a row on one line, so the row's cells can be matched in order.
  // Mistral stands right above the total because it cost less than the other vendor.
  expect(text).toMatch(/Mistral +1 +1,100 +\$0\.5000\s+Total +4 +4,400 +\$1\.7500/);
});

// Reading the text back shows that the characters were stored as themselves; a replacement such as
// "?" would not match.
test("the summary bears the workspace's and the personas' own names, in any script", async () => {
  const pdf = await renderSpendPdf({
    owner: "Łódź Kraków",
    period: "March",
    tables: { Member: { rows: [{ ...NO_SPEND, dimension: "Müller & Söhne 日本語" }], totals: NO_SPEND } },
  });
  const text = execFileSync("pdftotext", ["-layout", "-", "-"], { input: new Uint8Array(pdf) }).toString();
  expect(text).toContain("Łódź Kraków");
  expect(text).toContain("Müller & Söhne 日本語");

  const cleo = await register(cloud, "persona@example.org");
  const { id } = cloud.use(createPersonas).add(cleo.id, { name: "Pirate" });
  // No persona was ever added under the id "deleted", so the lookup fails for it as it would after
  // a deletion, and the call falls under the shared name.
  for (const personaId of [id, "deleted"]) bookCall(cloud, cleo.id, { personaId, costUsd: 1 });
  const { rows } = await get("/v1/finops/breakdown?dimension=persona", cleo);
  expect(rows.map(({ dimension }: { dimension: string }) => dimension).sort()).toEqual([
    "Other personas",
    "Pirate",
  ]);
});

// Compares pictures, because a PDF can hold the right text and still draw nothing for it.
test("the summary draws names that no usual font has", async () => {
  const draw = async (owner: string) =>
    execFileSync("pdftoppm", ["-r", "50", "-gray", "-"], {
      input: new Uint8Array(await renderSpendPdf({ owner, period: "March", tables: {} })),
    });
  // U+3000 is a space, so this page shows everything except a name. A name whose letters were left
  // undrawn would give the same picture.
  const blank = await draw("\u3000");
  for (const name of ["日本語", "בית ספר"]) expect(blank.equals(await draw(name)), name).toBe(false);
});

// This GET has an effect: it sends mail. A link or image on another site could set it off with the
// user's cookie, and the browser's `sec-fetch-site` header is what gives such a request away.
test("the usage report is mailed on the user's own request, not on another site's", async () => {
  expect(
    (await ada.send("GET", "/v1/reports/usage", undefined, { "sec-fetch-site": "cross-site" })).status,
  ).toBe(403);
  await ada.get("/v1/reports/usage?format=json");
  // Asking for JSON sends the mail as well. The amount is the same 1.75 as in the other reports.
  expect(cloud.use(createMailbox).list()[0]).toMatchObject({
    to: ada.email,
    text: expect.stringContaining("Cost: $1.7500"),
  });
});

// One call has a project, a task and an uploaded conversation; the other names a conversation that
// was never uploaded, which therefore keeps its id and has null for a name.
test("projects, tasks and conversations stand under their names, and what is gone under its id", async () => {
  const cleo = await register(cloud, "cleo@example.org");
  const { project } = (await cleo.post("/v1/projects", { title: "Aviary" })).body;
  const { item } = (
    await cleo.post(`/v1/work-management/projects/${project.id}/items`, { title: "Count the herons" })
  ).body;
  await uploadConversation(cleo, { id: "herons", title: "Which heron is this?" });
  const compacted = { tokens: 500, costUsd: 0.002 };
  const place = { projectId: project.id, workItemId: item.id, conversationId: "herons" };
  bookCall(cloud, cleo.id, { ...place, compacted });
  bookCall(cloud, cleo.id, { conversationId: "gone", costUsd: 0.01 });

  const contexts = async (grouping: string) =>
    (await get(`/v1/finops/token-savings/by-context?group_by=${grouping}`, cleo)).map(
      ({ name }: { name: string }) => name,
    );
  // Only compacted calls save tokens, so the conversation "gone" appears in none of these three
  // lists.
  expect(await contexts("project_id")).toEqual(["Aviary"]);
  expect(await contexts("task_id")).toEqual(["Count the herons"]);
  expect(await contexts("conversation_id")).toEqual(["Which heron is this?"]);
  expect((await get("/v1/analytics/finops?days=30", cleo)).top_conversations).toMatchObject([
    { session_id: "herons", name: "Which heron is this?" },
    { session_id: "gone", name: null },
  ]);
  // Here the call booked last comes first, whereas the list above puts the costlier conversation
  // first.
  expect(await get("/v1/analytics/traces?limit=2", cleo)).toMatchObject([
    { session_id: "gone", name: null },
    { session_id: "herons", name: "Which heron is this?" },
  ]);
});

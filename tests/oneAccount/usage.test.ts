/** The desktop's calls in the account's ledger, and the account's figures and limits on the desktop. */
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { DAY_MS, HOUR_MS } from "#common/periods.ts";
import { createAccountSessionProvider } from "#core/runtime/account/accountSession.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createUsageDashboardProvider } from "#core/runtime/usage/usageDashboard.ts";
import { GEMINI, GPT } from "#node/vendors/testing/sampleModels.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register, type TestCloud } from "#service/testing/testCloud.ts";
import { type Computer, startComputer, startService, startSignedIn } from "./testing/computers.ts";

/**
 * Sends one question the way the window does and resolves to the answer, or rejects with the
 * refusal. The options are spread last, so a test can replace each default, such as the session
 * "s" that questions share unless told otherwise.
 */
const ask = ({ daemon }: Computer, options: object = {}) =>
  createChatRuntimeProvider(daemon.client).send({
    sessionId: "s",
    prompt: "How many geese?",
    messages: [],
    mode: "single",
    verifyLevel: "off",
    contextEnabled: false,
    saveHistory: true,
    ...options,
  });
/**
 * Books a call at a price the test picks, without asking a model. That gives exact sums to hold
 * against a limit, under a vendor that is easy to tell from the one that `ask` reaches.
 */
const askPrivately = ({ daemon }: Computer, costUsd: number) =>
  daemon.client.request("BOOK_MODEL_CALL", { vendor: "mistral", modelId: "small", costUsd });
const readDashboard = ({ daemon }: Computer) =>
  createUsageDashboardProvider(daemon.client).getUsageDashboard();
/**
 * Reads the table itself rather than an answer of the service. The fixed order lets the tests
 * match rows by position, and since `toMatchObject` wants arrays of equal length, one row too many
 * fails them as well.
 */
const readLedger = (cloud: TestCloud) => cloud.db.prepare("SELECT * FROM calls ORDER BY key").all();

/**
 * Adds a vendor's key to the signed-in computer. Tests about the operator's key use
 * `startSignedIn` alone, because a key of one's own would answer first.
 */
async function startConnected() {
  const computer = await startSignedIn();
  await computer.daemon.connect();
  return computer;
}

test("a turn's figures reach the account at once and its other computer; a private call stays here", async () => {
  const ada = await startConnected();
  const { cloud, browser, daemon } = ada;
  await askPrivately(ada, 2);
  const { usage } = await ask(ada);
  expect(usage.costUsd).toBeGreaterThan(0);
  const booked = { purpose: "desktop", vendor: "openai", cost_usd: usage.costUsd, privacy_mode: "smart" };
  // Nothing asks for a sync before this, so the report has to set out by itself. The single row
  // also shows that the private call, booked earlier, was not sent.
  await vi.waitFor(() => expect(readLedger(cloud)).toMatchObject([booked]));

  await ask(ada, { saveHistory: false });
  await daemon.syncAccount();
  expect(readLedger(cloud)).toMatchObject([booked, { privacy_mode: "incognito" }]);
  // Searches each column of each row at once, so the prompt may not turn up under any name.
  expect(JSON.stringify(readLedger(cloud))).not.toContain("geese");
  // Two calls are in the ledger by now, but the activity shows one: the Incognito call is left out
  // here, while the breakdown below still counts it.
  expect((await browser.get("/v1/analytics/activity?limit=10")).body.rows).toMatchObject([
    { context: "desktop" },
  ]);
  expect((await browser.get("/v1/finops/breakdown?dimension=vendor&range=30d")).body.rows).toMatchObject([
    { dimension: "openai", calls: 2 },
  ]);

  // Both questions are alike and cost the same. Doubling a floating-point number is exact, so the
  // sum can be compared with `toEqual` further down.
  const reported = { vendor: "openai", calls: 2, estimatedUsd: 2 * usage.costUsd };
  const kept = { vendor: "mistral", calls: 1, estimatedUsd: 2 };
  expect(await readDashboard(ada)).toMatchObject({ scope: "account", vendorSpend: [kept, reported] });
  // A second computer on the same account sees what was reported and nothing else. `toEqual` would
  // fail if the private call of 2 dollars had travelled.
  const laptop = await startComputer(cloud, browser);
  await laptop.signIn();
  expect((await readDashboard(laptop)).vendorSpend).toEqual([reported]);
  // Signed out, the computer falls back on what only it knows: the two reported calls go from view
  // with the account, and the private one stays.
  await ada.signOut();
  expect(await readDashboard(ada)).toMatchObject({ scope: "computer", vendorSpend: [kept] });
});

test("a call made offline counts once, before and after it arrives, and never goes to another account", async () => {
  const ada = await startConnected();
  const { cloud, daemon, line } = ada;
  await ask(ada);
  // Makes sure that the account's figure of one call is known here before the line is cut.
  await daemon.syncAccount();
  line.cut();
  await ask(ada);
  // The last known figure of 1 and the call still waiting here make 2.
  expect(await readDashboard(ada)).toMatchObject({
    scope: "account-last-known",
    vendorSpend: [{ calls: 2 }],
  });
  await line.mend();
  // The waiting call has to outlast a restart, and then arrive once: two rows, not one or three.
  await daemon.restart();
  await daemon.syncAccount();
  expect(readLedger(cloud)).toHaveLength(2);
  // Once the account counts the call, it must no longer be added from this computer, or the figure
  // would be 3.
  expect((await readDashboard(ada)).vendorSpend).toMatchObject([{ calls: 2 }]);

  line.cut();
  await ask(ada);
  // Signing out before the line is mended leaves the third call unsent at the moment when another
  // account signs in.
  await ada.signOut();
  await line.mend();
  await ada.signIn(await register(cloud, "ben@example.org"));
  await daemon.syncAccount();
  // Ben's own question is private, so it adds no row either. A third row at the end could then
  // come from Ada's waiting call or from his, and both would be wrong.
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await ask(ada);
  // Private mode is off again before the sync, so what counts is the mode in which the question
  // was asked, not the one at the time of sending.
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  await daemon.syncAccount();
  expect(readLedger(cloud)).toHaveLength(2);
});

test("while the account's service hangs, the page of the costs shows the last known figures", async () => {
  const { daemon } = await startSignedIn();
  // Keeps the real function, since a call to `fetch` inside the replacement would reach the spy
  // again without end.
  const send = fetch;
  // Only the ledger's address hangs. As with the real `fetch`, its promise rejects when the
  // caller's signal aborts; without that it would stay open for good.
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation((input, init) =>
    String(input).endsWith("/v1/usage/desktop")
      ? new Promise((_, reject) => {
          init?.signal?.addEventListener("abort", () => reject(init.signal?.reason));
        })
      : send(input, init),
  );
  onTestFinished(() => spy.mockRestore());
  // As patient as the window's other calls.
  const { getUsageDashboard } = createUsageDashboardProvider(daemon.createClient(1_500));
  // The hung request never answers, so the daemon has to stop waiting for it and reply while its
  // own client is still listening.
  expect(await getUsageDashboard()).toMatchObject({ scope: "account-last-known" });
});

test("what one person has spent on a shared computer uses up no limit of the other's", async () => {
  const ada = await startConnected();
  await askPrivately(ada, 2);
  await ada.signOut();
  const ben = await register(ada.cloud, "ben@example.org");
  // Ada's 2 dollars are more than this limit of 1. If they counted for Ben, his question below
  // would be refused.
  await ben.put("/v1/account/spend-limits", { per_day_usd: 1 });
  await ada.signIn(ben);
  await ask(ada);
  expect(await readDashboard(ada)).toMatchObject({
    vendorSpend: [{ vendor: "openai" }],
    budget: { blocked: false },
  });
  // Ada's private spending was set aside and not deleted: it returns with her, and Ben's call does
  // not show.
  await ada.signOut();
  await ada.signIn();
  expect((await readDashboard(ada)).vendorSpend).toMatchObject([{ vendor: "mistral", estimatedUsd: 2 }]);
});

test("a model of the fallback chain that costs more than a message may cost does not step in", async () => {
  const ada = await startConnected();
  const { browser, daemon } = ada;
  await daemon.connect("google");
  await daemon.client.request("SELECT_MODEL", { vendor: "google", modelId: GEMINI });
  await daemon.client.request("SET_MODEL_FALLBACKS", { models: [{ vendor: "openai", modelId: GPT }] });
  // The failure is set up for one question only, so each try needs a new one. It hits Google,
  // which is asked first, and leaves OpenAI free to answer.
  const askWhileDown = () => {
    daemon.answerNext({ status: 503 });
    return ask(ada);
  };
  // Without a limit the chain works. This shows that the refusal below comes from the limit and
  // not from a broken fallback.
  expect(await askWhileDown()).toMatchObject({ vendor: "openai" });
  await browser.put("/v1/account/spend-limits", { per_message_usd: 0.01 });
  // The limit was set in the browser, so the computer fetches it before the next question.
  await daemon.syncAccount();
  const asked = daemon.questions.length;
  await expect(askWhileDown()).rejects.toThrow("Google cannot answer");
  // One more question than before is the failed one to Google. A second would mean that OpenAI was
  // asked despite its price.
  expect(daemon.questions).toHaveLength(asked + 1);
});

test("the limit for a message counts the model that checks the answer, too", async () => {
  const ada = await startConnected();
  const { browser, daemon } = ada;
  await daemon.connect("google");
  await browser.put("/v1/account/spend-limits", { per_message_usd: 0.01 });
  await daemon.syncAccount();
  const model = { vendor: "google", modelId: GEMINI };
  // The same question passes without a check, so the answering model alone fits into the limit.
  expect(await ask(ada, { model })).toMatchObject({ vendor: "google" });
  const asked = daemon.questions.length;
  await expect(ask(ada, { model, verifyLevel: "full" })).rejects.toThrow("over your per message limit");
  // The count has not moved: the message is refused before its first model is asked, not between
  // the answer and its check.
  expect(daemon.questions).toHaveLength(asked);
});

test("where a free model fails after a limit was used up, nobody who costs something steps in", async () => {
  const ada = await startConnected();
  const { browser, daemon } = ada;
  await daemon.connect("openrouter");
  const free = { vendor: "openrouter", modelId: "google/gemma-4-31b-it:free" };
  await daemon.client.request("SET_MODEL_FALLBACKS", { models: [{ vendor: "openai", modelId: GPT }] });
  await browser.put("/v1/account/spend-limits", { per_day_usd: 1 });
  // With 2 dollars spent against a limit of 1, the day is used up for whatever has a price.
  await askPrivately(ada, 2);
  // A model that costs nothing adds nothing to the sum, so it still answers.
  expect(await ask(ada, { model: free })).toMatchObject({ vendor: "openrouter" });
  daemon.answerNext({ status: 503 });
  // The error is OpenRouter's own. The paid fallback is passed over, and its limit does not hide
  // why the free model failed.
  await expect(ask(ada, { model: free })).rejects.toThrow("OpenRouter cannot answer");
  // Another model reads the answer again, and costs something.
  await expect(ask(ada, { model: free, verifyLevel: "full" })).rejects.toThrow("which is used up");
});

test("questions that come at once near a limit wait for each other, and can't pass it together", async () => {
  const ada = await startConnected();
  // One real answer gives the unit of cost, so that the test holds whatever the model's price is.
  const { costUsd } = (await ask(ada)).usage;
  // Each is expected to cost some three times as much as it does.
  const limit = 7 * costUsd;
  await ada.browser.put("/v1/account/spend-limits", { per_day_usd: limit });
  // Each answer takes 200 ms, which keeps the questions open together. If they came back at once,
  // each would be booked before the next was weighed.
  ada.daemon.answerWith(() => delay(200, "Twelve."));
  // Separate sessions keep the twelve from being turns of one chat, and `allSettled` collects the
  // refusals that are expected among them.
  const asked = await Promise.allSettled(
    Array.from({ length: 12 }, (_, at) => ask(ada, { sessionId: `s${at}` })),
  );
  const answered = asked.filter(({ status }) => status === "fulfilled");
  // More than one must get through, since refusing all but the first would also stay under the
  // limit without any waiting.
  expect(answered.length).toBeGreaterThan(1);
  // The first question counts too: with a limit of 7 times the cost, at most 6 of the twelve may
  // be answered. All of them would make 13 times the cost.
  expect((answered.length + 1) * costUsd).toBeLessThanOrEqual(limit);
});

test("the account's limits and budgets hold, offline too; only the one for a message gives way", async () => {
  const ada = await startConnected();
  const { cloud, browser, daemon, line } = ada;
  // A put states the limits as a whole. The later one with an empty object therefore clears the
  // daily limit, and the budget becomes the reason for the refusal.
  const setLimits = (limits: object) => browser.put("/v1/account/spend-limits", limits);
  const isBlocked = async () => (await readDashboard(ada)).budget.blocked;

  await setLimits({ per_message_usd: 0.0001 });
  await expect(ask(ada)).rejects.toMatchObject({
    code: "SPEND_LIMIT_EXCEEDED",
    message: expect.stringMatching(/^This message is over your per message limit of \$0\.0001/),
    details: { exceeded: "per_message", overridable: true },
  });
  // The user's consent lets the message through, and its real cost becomes the measure for the
  // daily limit below.
  const { costUsd } = (await ask(ada, { confirmOverLimit: true })).usage;
  // With "block", the same consent no longer helps.
  await setLimits({ per_message_usd: 0.0001, on_limit: "block" });
  await expect(ask(ada, { confirmOverLimit: true })).rejects.toThrow("per message limit");

  // Only the confirmed question has cost anything so far: 1 against a limit of 1.5 times its cost.
  // The private call brings it to 2, so it counts towards the limit though the account never hears
  // of it.
  await setLimits({ per_day_usd: 1.5 * costUsd });
  expect(await isBlocked()).toBe(false);
  await askPrivately(ada, costUsd);
  expect(await isBlocked()).toBe(true);
  // Consent applies to the limit for one message. A used-up day stays closed in spite of it.
  await expect(ask(ada, { confirmOverLimit: true })).rejects.toThrow(
    /daily limit of \S+ which is used up\. It starts anew on \w+, \w+ \d+, \d+:00 [AP]M\. Private mode/,
  );
  line.cut();
  // Restarted without a line, the daemon can know the limit and the spending only from what this
  // computer has kept.
  await daemon.restart();
  await expect(ask(ada)).rejects.toThrow("daily limit");
  // The clock alone moves on, still offline: the limit stays, but the spending belongs to an
  // earlier day.
  await daemon.restart({ now: () => cloud.clock.now + 2 * DAY_MS });
  expect(await isBlocked()).toBe(false);

  await line.mend();
  // This computer's clock shows tomorrow, while it is still today for the service.
  await daemon.restart({ now: () => cloud.clock.now + DAY_MS });
  await expect(ask(ada)).rejects.toThrow("is used up");
  await daemon.restart();
  await setLimits({});
  // A quota of one token with a hard stop at 100 percent is used up by any answer already given
  // this month.
  const rule = { scope: "monthly", metric: "tokens", quota_tokens: 1, warn_pct: 80, hard_pct: 100 };
  await browser.post("/v1/finops/budgets", { ...rule, notify_email: false, notify_inapp: false });
  await expect(ask(ada)).rejects.toThrow("your monthly budget of 1 tokens");
  // The budget belongs to the account and no longer binds the computer once nobody is signed in.
  await ada.signOut();
  expect(await isBlocked()).toBe(false);
});

test("the window sets the account's limits, which hold from the next question on", async () => {
  const ada = await startConnected();
  const { limitSpending } = createAccountSessionProvider({ client: ada.daemon.client });
  await ask(ada);
  await ada.daemon.syncAccount();
  // Lies below the cost of the one question asked before, so the next one is refused.
  const limits = { perMonth: 0.000_01, onLimit: "block" } as const;
  const set = await limitSpending({ limits });
  // The account is new and has a single question, so the month's spending equals the day's.
  expect(set).toEqual({ ...limits, spentToday: expect.any(Number), spentThisMonth: set.spentToday });
  expect(set.spentToday).toBeGreaterThan(0);
  expect((await ada.browser.get("/v1/account/spend-limits")).body).toMatchObject({
    ...{ per_message_usd: null, per_day_usd: null, per_month_usd: limits.perMonth },
    on_limit: "block",
  });
  await expect(ask(ada)).rejects.toThrow("monthly limit");
  // Changes a limit behind the window's back, which still holds the older set without a daily one.
  await ada.browser.put("/v1/account/spend-limits", { per_day_usd: 5, per_month_usd: limits.perMonth });
  const base = { perMonth: limits.perMonth, onLimit: "ask" } as const;
  // `base` is what the window last knew. Against it only the month changed, from 0.00001 to 20, so
  // just that is written, and the daily 5 set in the browser survives.
  expect(await limitSpending({ limits: { ...base, perMonth: 20, base } })).toMatchObject({
    perDay: 5,
    perMonth: 20,
  });
  await limitSpending({ limits: { onLimit: "ask" } });
  await ask(ada);
  await ada.signOut();
  await expect(limitSpending({})).rejects.toThrow(/sign in/i);
});

/**
 * A valid report without its `id`, which each test adds itself, because the id decides whether a
 * call is new or a repeat.
 */
const REPORTED_CALL = {
  turn_id: randomUUID(),
  at: 0,
  vendor: "openai",
  model: "gpt-5.4-mini",
  input_tokens: 10,
  output_tokens: 5,
  cost_usd: 1,
  latency_ms: 20,
  privacy_mode: "smart",
};

test("a report counts once, and for its own account alone", async () => {
  const cloud = startService();
  const [operator, ben] = [
    await register(cloud, "ada@example.org"),
    await register(cloud, "ben@example.org"),
  ];
  // One id for all reports of this test, and a time 400 days ahead, which the ledger must bring
  // back to the service's own clock.
  const call = { ...REPORTED_CALL, id: randomUUID(), at: cloud.clock.now + 400 * DAY_MS };
  const report = (changes: object, account = ben) =>
    account.post("/v1/usage/desktop", { calls: [{ ...call, ...changes }] });

  // Each has one value out of range and is refused whole. The two rows at the end show that none
  // of them left a trace.
  for (const wrong of [{ cost_usd: -1 }, { cost_usd: 1e9 }, { input_tokens: 1e15 }, { vendor: "nobody" }])
    expect((await report(wrong)).status).toBe(400);
  // A reporter can't choose the account, team, project or kind of key: the row below carries Ben's
  // id, two nulls and "own" instead.
  await report({ team_id: "t", project_id: "p", account_id: operator.id, key_source: "shared" });
  // The id is known already, so the first report stands: one call at 1 dollar, not 7 and not 8.
  expect((await report({ cost_usd: 7 })).body.month).toMatchObject([{ calls: 1, cost_usd: 1 }]);
  // The same id from another account is a call of its own, since ids are compared within an
  // account.
  await report({ cost_usd: 3 }, operator);
  expect(readLedger(cloud)).toMatchObject([
    {
      account_id: ben.id,
      cost_usd: 1,
      at: cloud.clock.now,
      team_id: null,
      project_id: null,
      key_source: "own",
    },
    { account_id: operator.id, cost_usd: 3 },
  ]);
  expect((await operator.get("/v1/admin/metrics")).body.kpis.total_events).toBe(0);
});

test("an account takes 10,000 reported calls a day, and the next ones once there is room for all of them", async () => {
  const cloud = startService();
  const ada = await register(cloud, "ada@example.org");
  // Fresh ids make each call count. The reports share the time 0, so the day's room can't depend
  // on the time they name, only on when they arrive.
  const report = (count: number) =>
    ada.post("/v1/usage/desktop", {
      calls: Array.from({ length: count }, () => ({ ...REPORTED_CALL, id: randomUUID() })),
    });
  await report(100);
  cloud.clock.now += HOUR_MS;
  // 49 reports of 200 make 9,800. With the 100 of an hour ago and the 100 that follow, the account
  // stands at exactly 10,000.
  for (let at = 0; at < 49; at++) expect((await report(200)).status).toBe(200);
  expect((await report(100)).status).toBe(200);

  // Room for 100 comes when the first 100 are a day old, 23 hours from now. For 101 one of the
  // later calls must lapse too, which takes the full 24.
  expect((await report(100)).body.retry_after).toBe(23 * 3_600);
  expect((await report(101)).body.retry_after).toBe(24 * 3_600);
  // Refused reports leave nothing behind, not even the part that might have fitted.
  expect(readLedger(cloud)).toHaveLength(10_000);
  cloud.clock.now += 23 * HOUR_MS;
  // The larger report goes first and must not use up the room: 101 is refused whole, and then 100
  // still fit.
  expect([(await report(101)).status, (await report(100)).status]).toEqual([429, 200]);
});

test("who is answered on the operator's key and loses the line gets the question back, also after a new start", async () => {
  const vendors = await startTestVendors(() => "Forty.");
  onTestFinished(vendors.stop);
  // The key is in the service's environment, and no `connect` follows, so the computer has none of
  // its own and its questions go through the service.
  const ada = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  expect((await ask(ada)).content).toBe("Forty.");
  ada.line.cut();
  await expect(ask(ada)).rejects.toThrow("can't be reached");
  // After a new start without a line, the daemon must still know that the service answers for it,
  // and say so instead of asking for a model.
  await ada.daemon.restart();
  await expect(ask(ada)).rejects.toThrow("can't be reached");
  await ada.line.mend();
  expect((await ask(ada)).content).toBe("Forty.");
});

test("who has no vendor's key is answered on the operator's, which the service counts once", async () => {
  // Repeats back whether the earlier message was in the request, which shows that the chat's
  // history passes through the service to the vendor.
  const vendors = await startTestVendors(({ raw }) => `Heard: ${raw.includes("Be brief")}`);
  onTestFinished(vendors.stop);
  const ada = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  const answer = await ask(ada, { messages: [{ role: "user", content: "Be brief" }] });
  expect(answer).toMatchObject({ content: "Heard: true", vendor: "mistral" });
  expect(answer.usage.costUsd).toBeGreaterThan(0);
  await ada.daemon.syncAccount();
  // One row with "shared": the service books the call itself, and the sync does not report it a
  // second time as the computer's own.
  expect(readLedger(ada.cloud)).toMatchObject([{ vendor: "mistral", key_source: "shared" }]);

  await ada.browser.post("/v1/account/preferences", { default_privacy_mode: "private" });
  await ada.daemon.syncAccount();
  // A private account may not ask through the service. The hint comes as the content of an answer,
  // not as an error.
  expect((await ask(ada)).content).toContain("No model is connected");
});

test("whom the service's own Ollama answers goes on with it in the window, which says where it is", async () => {
  const vendors = await startTestVendors(() => "Forty.");
  onTestFinished(vendors.stop);
  // Gives the service's Ollama a model. Mistral's key is there too, so the service has a choice
  // and the test can see where it sends each question.
  vendors.localModels.push({ name: "gemma3:4b" });
  const ada = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  const sessionId = randomUUID();
  const first = await ask(ada, { sessionId });
  expect(first).toMatchObject({ vendor: "ollama", model: "gemma3:4b", byService: true });

  const messages = [
    { role: "user", content: "How many geese?" },
    { role: "assistant", content: "Forty." },
  ];
  // Also as the window names the model of a chat that it has opened from the history.
  for (const whom of [
    {},
    { model: { vendor: "ollama", modelId: "gemma3:4b" } },
    { answeredHere: "gemma3:4b" },
  ])
    expect((await ask(ada, { sessionId, messages, ...whom })).content).toBe("Forty.");
  // Covers the first question and the three that went on with the chat: none of them drifted to
  // Mistral.
  expect([...new Set(vendors.questions.map(({ vendor }) => vendor))]).toEqual(["ollama"]);
});

test.each([
  [
    "encrypted end to end",
    ({ cloud }) => cloud.db.prepare("UPDATE accounts SET encryption_salt = 'salt'").run(),
  ],
  ["synced by hand", ({ browser }) => browser.patch("/v1/sync/settings", { interval: 0 })],
] satisfies [string, (ada: Awaited<ReturnType<typeof startSignedIn>>) => unknown][])(
  "so does who has an account that is %s",
  async (_, change) => {
    const vendors = await startTestVendors(() => "Forty.");
    onTestFinished(vendors.stop);
    vendors.localModels.push({ name: "gemma3:4b" });
    const ada = await startSignedIn({
      vendorOrigins: vendors.origins,
      env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
    });
    await change(ada);
    // The change was made at the service, so the computer has to learn of it before it asks.
    await ada.daemon.syncAccount();
    const sessionId = randomUUID();
    expect(await ask(ada, { sessionId })).toMatchObject({ vendor: "ollama", byService: true });
    const messages = [
      { role: "user", content: "How many geese?" },
      { role: "assistant", content: "Forty." },
    ];
    // Here the question itself passes on `byService` from the first answer, along with the
    // history.
    expect(await ask(ada, { sessionId, messages, byService: true })).toMatchObject({ vendor: "ollama" });
  },
);

test("what the service's own Ollama was told in Incognito goes to no vendor whose key the service gets later", async () => {
  const vendors = await startTestVendors(() => "Forty.");
  onTestFinished(vendors.stop);
  vendors.localModels.push({ name: "gemma3:4b" });
  const ada = await startSignedIn({ vendorOrigins: vendors.origins });
  expect(await ask(ada, { saveHistory: false })).toMatchObject({ vendor: "ollama", byService: true });
  // A browser lends its keys with each question.
  const endpoints = { openai: { api_key: TEST_KEY } };
  // From here on the service has been handed a key for OpenAI, so the next question could go to a
  // second vendor.
  await ada.browser.post("/v1/orchestrate", { prompt: "Hello", mode: "single", endpoints });
  const messages = [
    { role: "user", content: "How many geese?" },
    { role: "assistant", content: "Forty." },
  ];
  const goesOn = { saveHistory: false, messages, answeredHere: "gemma3:4b", byService: true };
  // The earlier turns came from Incognito and go back to the model that has already read them.
  expect(await ask(ada, goesOn)).toMatchObject({ vendor: "ollama", model: "gemma3:4b" });
});

test("who is answered on the operator's key is spared its vendor's busy moments, keeps a long chat, and reads why else it refuses", async () => {
  const vendors = await startTestVendors(() => "Forty.");
  onTestFinished(vendors.stop);
  const ada = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  // In Mistral's own form. With a pause, the refusal may pass.
  const refuse = (status: number, message: string) =>
    vendors.answerNext({ status, body: { object: "error", message }, headers: { "retry-after": "0" } });
  // Only the next question is refused, so "Forty." means that the request was sent again after the
  // pause of 0 seconds.
  refuse(429, "Requests rate limit exceeded");
  expect((await ask(ada)).content).toBe("Forty.");

  refuse(400, "Prompt contains 40000 tokens, too large for model with 32768 maximum context length");
  const messages = ["Old geese?", "Three.", "New geese?", "Two."].map((content, at) => ({
    role: at % 2 ? "assistant" : "user",
    content,
  }));
  // A chat too long for the model is shortened and sent again. The last request the vendor saw
  // lacks the oldest question, and the user notices no error.
  expect((await ask(ada, { messages })).content).toBe("Forty.");
  expect(vendors.questions.at(-1)?.raw).not.toContain("Old geese?");

  // The same status as before but another reason, which neither a pause nor a shorter chat can
  // mend, so the vendor's words reach the user.
  refuse(400, "Your input was flagged");
  await expect(ask(ada)).rejects.toThrow("was flagged");
});

test("whoever is answered on the operator's key may agree to a message over its limit, unless they block such ones", async () => {
  const vendors = await startTestVendors(() => "Forty.");
  onTestFinished(vendors.stop);
  const ada = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  // A billionth of a dollar is less than a paid answer costs, so each message here is over the
  // limit.
  const setLimits = (on_limit: string) =>
    ada.browser.put("/v1/account/spend-limits", { per_message_usd: 1e-9, on_limit });
  await setLimits("ask");
  await expect(ask(ada)).rejects.toMatchObject({
    code: "SPEND_LIMIT_EXCEEDED",
    details: { exceeded: "per_message", overridable: true },
  });
  expect((await ask(ada, { confirmOverLimit: true })).content).toBe("Forty.");

  await setLimits("block");
  // `overridable` is false now, which tells the window not to offer a consent that would be
  // refused.
  await expect(ask(ada, { confirmOverLimit: true })).rejects.toMatchObject({
    code: "SPEND_LIMIT_EXCEEDED",
    details: { exceeded: "per_message", overridable: false },
  });
});

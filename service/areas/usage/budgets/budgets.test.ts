/** Budgets against real turns: what they stop, and whom they tell. */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { sumBy } from "#common/figures.ts";
import { endOfBudgetPeriod, startOfMonth } from "#common/periods.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { explainBreach } from "../../../services/assistant/refusals.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { attachment, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { startWorkScene, toolCall } from "../../work/testing/workScene.ts";
import { bookCall, MONTHLY_RULE } from "../testing/calls.ts";

/**
 * Shared by the tests below, which keep apart by creating their own users. The tests of agents and
 * routines start a work scene of their own instead.
 */
const scene = setUpChatScene({ CORVANE_VENDOR_KEY_OPENAI: TEST_KEY });

/**
 * Creates a user with a monthly rule, changed by the fields passed in. `spend` books a cost
 * straight into the ledger, so a test can reach an exact level without asking a model.
 */
async function newUserWithRule(rule = {}) {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/finops/budgets", { ...MONTHLY_RULE, ...rule })).body.rule;
  const spend = (costUsd: number) => bookCall(scene.cloud, user.id, { costUsd });
  return { ...user, rulePath: `/v1/finops/budgets/${id}`, spend };
}

// Each way of starting work has its own route, so each is tried once the limit is used up.
test("a hard cap stops chat, research, agents and routines, and each says why", async () => {
  const { ada, cloud, vendors, runDueAt } = await startWorkScene();
  const browser = await runDueAt("2031-05-05T08:00Z");
  // The schedule is due daily at 09:00, an hour after the scene's time, so the later run comes
  // from the schedule and not from a click.
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 9 * * *"}';
  const routine = `/v1/routines/${(await browser.post("/v1/routines/import", { yaml })).body.routine.id}`;
  await browser.patch(`${routine}/enable`);
  await browser.post("/v1/finops/budgets", MONTHLY_RULE);
  // Exactly the $10 of the rule: reaching the limit is enough, it needn't be passed.
  bookCall(cloud, ada.id, { costUsd: 10 });

  const replies = {
    chat: await browser.post("/v1/orchestrate", { prompt: "Go", mode: "single" }),
    research: await browser.post("/v1/research", { prompt: "Go", models: [null, null] }),
    debate: await browser.post("/v1/devezezaze/debate", { question: "Go" }),
    agent: await browser.post("/v1/agents/run", { goal: "Go" }),
    routine: await browser.post(`${routine}/run-now`),
  };
  // Compares the raw text, because the replies don't share one shape. The name tells which of them
  // failed.
  for (const [name, { text }] of Object.entries(replies))
    expect(text, name).toContain("Your monthly budget has reached its limit of $10.00.");
  // The history then holds two failures: the one started by hand and the scheduled one.
  const later = await runDueAt("2031-05-05T09:00Z");
  expect((await later.get(`${routine}/history`)).body.runs).toMatchObject([
    { status: "error" },
    { status: "error" },
  ]);
  // No vendor was asked at all, so the refusals came before any cost arose.
  expect(vendors.questions).toEqual([]);
});

test("an agent that reaches the cap takes no further step", async () => {
  const { ada, vendors } = await startWorkScene();
  // Counts tokens and not money, so the limit can be hit exactly by the size of one answer.
  await ada.post("/v1/finops/budgets", { ...MONTHLY_RULE, metric: "tokens", quota_tokens: 5_000 });
  // The first answer asks for a tool, which would normally lead to a second step, and its 5,000
  // output tokens use up the whole quota.
  vendors.answerNext({ text: toolCall("read_spending"), outputTokens: 5_000 });
  expect((await ada.post("/v1/agents/run", { goal: "Go" })).body).toMatchObject({
    status: "failed",
    output: expect.stringContaining("has reached its limit"),
  });
  // Just the first step reached the vendor.
  expect(vendors.questions).toHaveLength(1);
});

test("twenty requests at once wait for each other, and can't pass a limit together", async () => {
  const assistant = scene.cloud.use(createAssistant);
  const user = await newUserWithRule();
  // The pinned model gives all requests the same expected cost, which the quota below is built
  // from.
  const request = {
    accountId: user.id,
    purpose: "agent",
    prompt: "Go",
    pin: `openai:${GPT}`,
    conversationId: undefined,
  };
  const { expectedUsd } = (await assistant.plan(request)).route;
  // Room for three expected costs at a time, but not for a fourth: at $0.02 each, the quota is
  // $0.07 and three take up $0.06.
  const quota = expectedUsd * 3.5;
  await user.put(user.rulePath, { ...MONTHLY_RULE, quota_usd: quota });
  // allSettled is needed because a refused request rejects, and Promise.all would stop at the
  // first of them.
  const outcomes = await Promise.allSettled(Array.from({ length: 20 }, () => assistant.ask(request)));
  const answered = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? outcome.value : []));
  // More than three must succeed, which shows that a waiting request gets the room left over when
  // an answer costs less than expected.
  expect(answered.length).toBeGreaterThan(3);
  // Each answer matches one question to the vendor, so the refused requests never got that far.
  expect(scene.vendors.questions).toHaveLength(answered.length);
  expect(sumBy(answered, ({ usage }) => usage.costUsd)).toBeLessThanOrEqual(quota);
});

// With $0.90 used, a call of $0.20 would end at $1.10: soft-block still lets it through and
// refuses once the full $1 is used, while hard-block refuses it beforehand. At $0.50 the sum is
// $0.70 and fits. A warning refuses nothing, even at $1.50.
test.each([
  ["warn", 1.5, false],
  ["soft-block", 0.9, false],
  ["soft-block", 1, true],
  ["hard-block", 0.5, false],
  ["hard-block", 0.9, true],
] as const)(
  "a project's envelope of $1 with %s, after $%d, refuses a call of $0.20: %s",
  async (on_breach, costUsd, isRefused) => {
    const user = await scene.newUser();
    const projectId = (await user.post("/v1/projects", { title: "Farm" })).body.project.id;
    // Stored through the service as an administrator's envelope, in contrast to the rules that
    // users create for themselves.
    scene.cloud
      .use(createEnvelopes)
      .put({ scope: "project", scope_id: projectId, period: "weekly", cap_usd: 1, on_breach });
    bookCall(scene.cloud, user.id, { projectId, costUsd });
    const { standings } = (await user.get("/v1/finops/budgets")).body;
    const name = "The weekly budget that an administrator set for the project “Farm”";
    // The user sees the envelope among their own standings, with a name that says who set it and
    // for which project.
    expect(standings).toMatchObject([{ name, set_by: "administrator", used: costUsd, quota: 1 }]);
    const { check } = scene.cloud.use(createBudgets);
    const breach = check({ accountId: user.id, projectId, expectedUsd: 0.2 });
    expect(breach !== undefined).toBe(isRefused);
    if (breach)
      expect(explainBreach(breach, 0.2).message).toContain(
        "Questions outside this project do not count towards it.",
      );
    // The same account and cost without the project must pass, so the envelope binds the project
    // and not the person.
    expect(check({ accountId: user.id, expectedUsd: 0.2 }), "outside the project").toBeUndefined();
  },
);

test("a question that no longer fits is refused with the figures, the next start and a way out, and notifies once", async () => {
  const user = await newUserWithRule({ scope: "daily", quota_usd: 0.02 });
  // Leaves $0.008 of the $0.02, too little for the long question but enough for a cheaper model.
  user.spend(0.012);
  const refused = await user.ask({
    prompt: "word ".repeat(8_000),
    prompt_options: { model_pin: `openai:${GPT}` },
  });
  const endsAt = endOfBudgetPeriod("daily", scene.cloud.clock.now);
  // The figures must show cents in fractions: $0.012 rounded to whole cents would read as $0.01.
  expect(refused.body).toMatchObject({
    error: "budget_exceeded",
    message: expect.stringMatching(/limit of \$0\.02 .* \$0\.012 is used/),
    budget: {
      starts_anew: new Date(endsAt).toISOString(),
      advice: expect.stringMatching(/^OpenAI · .* would still fit\.$/),
    },
  });
  // Asks the same again, so that a second notice would appear if refusals weren't limited to one
  // per period.
  await user.ask({ prompt: "word ".repeat(8_000), prompt_options: { model_pin: `openai:${GPT}` } });
  const notices = scene.cloud.use(createNotifications).list(user.id, 10);
  expect(notices.map(({ title }) => title)).toEqual(["Budget limit reached"]);
  // Two refused questions leave the used amount as it was.
  expect((await user.get("/v1/finops/budgets")).body.standings).toMatchObject([{ used: 0.012, quota: 0.02 }]);
});

test("the way out of a limit names no model that has no room for the question's files", async () => {
  const user = await scene.newUser();
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.3, on_limit: "block" });
  // The request brings a key for Anthropic alone. The OpenAI model in the advice is available
  // through the key the scene was set up with.
  const refused = await user.ask({
    endpoints: keysFor("anthropic"),
    prompt_options: { model_pin: "anthropic:claude-sonnet-5-5" },
    attachments: [attachment("papers.txt", "text/plain", "word ".repeat(180_000))],
  });
  // Claude Haiku 4.5 would cost more, and reads 200,000 tokens.
  expect(refused.body.message).toContain("OpenAI · GPT-5.4 mini would still fit.");
});

// Free models cost no money but still use tokens, so the two kinds of limit must treat them
// differently.
test("a used-up limit of money leaves the models that cost nothing, one of tokens does not", async () => {
  const user = await newUserWithRule({ metric: "both", quota_usd: 0.02, quota_tokens: 5_000 });
  // Gives the message of the breach, or undefined if the call may go ahead. The 100 tokens stay
  // fixed, so just the price varies.
  const check = (expectedUsd: number) =>
    scene.cloud.use(createBudgets).check({ accountId: user.id, expectedUsd, expectedTokens: 100 })?.message;
  user.spend(0.03);
  // With $0.03 of $0.02 used, even a tenth of a cent is refused, while a call at no cost passes.
  expect([check(0.001), check(0)]).toEqual([expect.stringContaining("$0.02"), undefined]);
  // Uses up the tokens without adding money, so the refusal that follows can come just from the
  // token quota.
  bookCall(scene.cloud, user.id, { costUsd: 0, inputTokens: 5_000 });
  expect(check(0)).toContain("tokens");
});

test("whose default model is free gets its answers after the month's budget is used up, wherever they ask", async () => {
  const user = await newUserWithRule();
  const model_id = "google/gemma-4-31b-it:free";
  await user.patch("/v1/account/choices", { default_model: { vendor: "openrouter", model_id } });
  // The whole monthly limit is gone, so a paid model would be refused from here on.
  user.spend(10);
  // Keys for both vendors are lent, so the free model has to be picked by choice and not because
  // nothing else is available.
  await user.post("/v1/byok/lend", { endpoints: keysFor("openrouter", "openai") });
  // Stands for a question from outside the browser: it carries no keys and no model, so both must
  // come from what the account has stored.
  const request = { accountId: user.id, purpose: "telegram", prompt: "Go", conversationId: undefined };
  expect(await scene.cloud.use(createAssistant).ask(request)).toMatchObject({ modelId: model_id });
});

test("an edit keeps a rule switched off and clears a quota that it leaves out", async () => {
  // Sets both fields that the edit below leaves out, to show that they are treated differently.
  const user = await newUserWithRule({ enabled: false, quota_tokens: 5 });
  await user.put(user.rulePath, MONTHLY_RULE);
  const { rules } = (await user.get("/v1/finops/budgets")).body;
  // The left-out `enabled` keeps its value, while the left-out token quota is cleared.
  expect(rules).toEqual([{ ...MONTHLY_RULE, id: expect.any(String), enabled: false }]);
});

test("the mode follows the spending, and each level notifies once a period, by the rule's channels", async () => {
  const user = await newUserWithRule({ notify_email: true });
  // Gets the same spending with the in-app notices off, to show that crossing a level alone sends
  // nothing.
  const quiet = await newUserWithRule({ notify_inapp: false });
  const titlesOf = (id: string) =>
    scene.cloud
      .use(createNotifications)
      .list(id, 10)
      .map(({ title }) => title);
  const countMails = (email: string) =>
    scene.cloud
      .use(createMailbox)
      .list()
      .filter(({ to, subject }) => to === email && subject.startsWith("Budget")).length;
  const modes = [];
  // The running totals are 7, 8, 8.5, 9.75, 10.75 and 11.75 of 10. The warning comes at 8 and the
  // limit notice at 10.75. The other steps stay within a level that was already reported.
  for (const costUsd of [7, 1, 0.5, 1.25, 1, 1]) {
    user.spend(costUsd);
    quiet.spend(costUsd);
    modes.push((await user.get("/v1/account/budget/state")).body.mode);
  }
  // The mode turns critical at 9.75, before the limit itself is reached.
  expect(modes).toEqual(["normal", "constrained", "constrained", "critical", "critical", "critical"]);
  expect(scene.cloud.use(createNotifications).list(user.id, 1)).toMatchObject([
    { body: expect.stringMatching(/ are refused until it starts anew on \d{4}-\d\d-01 at 00:00 UTC\.$/) },
  ]);
  // The newest notice comes first, so the limit stands before the warning.
  expect(titlesOf(user.id)).toEqual(["Budget limit reached", "Budget warning"]);
  // The first user gets one mail per level, and the quiet one gets neither mails nor notices.
  expect([countMails(user.email), countMails(quiet.email), titlesOf(quiet.id)]).toEqual([2, 0, []]);
  expect((await user.get("/v1/finops/export.csv?type=budget-alerts&range=cycle")).text).toContain(
    "warning,Your monthly budget,cost_usd,8,10",
  );

  // In the next month the spending starts from 0 again, so $8 crosses the warning level anew and
  // adds a third notice.
  scene.cloud.clock.now = startOfMonth(scene.cloud.clock.now, 1);
  user.spend(8);
  expect(titlesOf(user.id)).toHaveLength(3);
});

test("a rule that two pages change keeps both changes, and the later change of one field is refused", async () => {
  const user = await newUserWithRule();
  // The rule as both pages loaded it. It stays the same through all three saves, so the later ones
  // work from an outdated state.
  const { id, ...base } = (await user.get("/v1/finops/budgets")).body.rules[0];
  // Sends the whole rule with one change, along with the state it was based on. The server can
  // then tell a changed field from one that was merely sent back.
  const save = (change: object) => user.put(user.rulePath, { ...base, ...change, base: { ...base, id } });
  expect((await save({ enabled: false })).status).toBe(200);
  // This save still carries the old `enabled`, but it equals the base, so it must not undo the
  // first change.
  expect((await save({ warn_pct: 40 })).status).toBe(200);
  // Here the stored 40 already differs from the base, and so does the 30 sent, so neither can win
  // silently.
  expect((await save({ warn_pct: 30 })).body).toMatchObject({ error: "changed_elsewhere" });
  const { rules } = (await user.get("/v1/finops/budgets")).body;
  expect(rules).toEqual([{ ...base, id, enabled: false, warn_pct: 40 }]);
});

test("however many calls a desktop reports and rules there are, each period is summed up once", async () => {
  // Two rules with two quotas each give four caps, so a sum per rule or per cap would show in the
  // count of queries.
  const rule = { metric: "both", quota_tokens: 1_000 };
  const user = await newUserWithRule(rule);
  await user.post("/v1/finops/budgets", { ...MONTHLY_RULE, ...rule });
  const figures = { input_tokens: 1, output_tokens: 1, cost_usd: 1, latency_ms: 1, privacy_mode: "smart" };
  // All calls share a turn and a time but get an id of their own below, so they count as 20 calls
  // and not as repeats of one.
  const call = { turn_id: randomUUID(), at: scene.cloud.clock.now, vendor: "openai", model: GPT, ...figures };
  // Watches the instance that the budgets use too, which works because `use` hands out a shared
  // one.
  const sum = vi.spyOn(scene.cloud.use(createCallReports), "sum");
  // The scene outlives this test, so the spy must be removed from it.
  onTestFinished(() => sum.mockRestore());
  const calls = Array.from({ length: 20 }, () => ({ ...call, id: randomUUID() }));
  const { caps } = (await user.post("/v1/usage/desktop", { calls })).body;
  // 20 calls of $1 and 2 tokens each make $20 and 40 tokens, listed once for each rule.
  expect(caps.map(({ used }: { used: number }) => used)).toEqual([20, 40, 20, 40]);
  // Costs and tokens, for the alerts and for the reply, and the ratings.
  expect(sum).toHaveBeenCalledTimes(5);
  const notices = scene.cloud.use(createNotifications).list(user.id, 10);
  // One notice per rule: $20 passes both limits of $10 in a single report, while 40 of 1,000
  // tokens stay far below theirs.
  expect(notices.map(({ title }) => title)).toEqual(["Budget limit reached", "Budget limit reached"]);
});

/** What real turns leave in the account's own lists, and in the leaderboard. */
import { expect, test } from "vitest";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { GPT, GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { toJsonLines } from "../../../files.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createTeamSettings } from "../../../services/teams/teamSettings.ts";
import { register } from "../../../testing/testCloud.ts";
import { attachment, type ChatUser, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { noteCall, startWorkScene, toolCall } from "../../work/testing/workScene.ts";
import { bookCall } from "../testing/calls.ts";

/**
 * Shared by the tests that call newUser. The others start a work scene of their own.
 */
const scene = setUpChatScene();
/**
 * The limit matters: without one, this route answers with totals by tool and has no rows.
 */
const listRows = async (user: ChatUser) => (await user.get("/v1/analytics/activity?limit=200")).body.rows;

test("a turn's preview holds no secret, and goes with its conversation or with private encryption", async () => {
  const user = await scene.newUser();
  await user.ask({ prompt: "Check DB_PASSWORD=hunter2hunter2 for me" });
  const [row] = await listRows(user);
  // The secret gives way to something that ends in a bracket, while the words on both sides of it
  // stay readable.
  expect(row).toMatchObject({
    prompt_preview: expect.stringMatching(/^Check .*\] for me$/),
    redactionCount: 1,
  });
  expect(row.trace_text).toContain("generate");
  expect((await user.get("/v1/analytics/privacy-stats")).body.dlp_hits).toBe(1);
  // The activity row and the trace both take their text from the turn's note, so both are
  // searched.
  expect(JSON.stringify([row, (await user.get("/v1/trace")).body])).not.toContain("hunter2");

  // The call outlives its conversation: the row is still listed, only its preview is gone.
  scene.cloud.use(createConversations).remove(user.id, "s1");
  expect((await listRows(user))[0]).not.toHaveProperty("prompt_preview");
  // The first turn has lost its preview by now, so setting up encryption needs a new one to act
  // on. Rows come newest first, which makes this turn row 0.
  await user.ask();
  scene.cloud.use(createAccounts).setEncryption(user.id, { salt: "x" });
  expect((await listRows(user))[0]).not.toHaveProperty("prompt_preview");
});

// The first case asks for privacy in a header, the second in the body. In both the call is still
// listed.
test.each([
  ["private", {}, { "X-DW-Privacy-Mode": "private" }],
  ["kept out of the history", { prompt_options: { unsaved: true } }, {}],
])("a turn that is %s leaves no preview", async (_, body, headers) => {
  const user = await scene.newUser();
  await user.ask(body, headers);
  expect((await listRows(user))[0]).not.toHaveProperty("prompt_preview");
});

test("a call that ended early says so", async () => {
  const user = await scene.newUser();
  await user.ask({ prompt: "[[refuse]]" });
  // Rows come newest first, so the last one is the call made first. The flag is present only where
  // a call's status is "error", and is otherwise left out, not false.
  expect((await listRows(user)).at(-1)).toMatchObject({ is_unfinished: true });
});

test("the preview of a conversation that was never uploaded goes after a day", async () => {
  const { ada, runDueAt } = await startWorkScene();
  const readLog = async (browser: Pick<typeof ada, "get">) => (await browser.get("/v1/trace")).text;
  // Each call of runDueAt gives a browser for that moment. The two moments lie exactly 24 hours
  // apart, and nothing uploads the conversation "s1" in between.
  const browser = await runDueAt("2031-05-05T08:00Z");
  await browser.post("/v1/orchestrate", { prompt: "Geese", mode: "single", session_id: "s1" });
  expect(await readLog(browser)).toContain("Geese");
  expect(await readLog(await runDueAt("2031-05-06T08:00Z"))).not.toContain("Geese");
});

test("an incognito turn counts in the totals and stands in no list", async () => {
  const user = await scene.newUser();
  await user.ask({ prompt_options: { ephemeral: true } });
  // The ledger still holds the call, so the sums include it. What would show it singly, here the
  // most expensive calls and below the three lists, must leave it out.
  expect((await user.get("/v1/analytics/summary")).body).toMatchObject({
    totals: { calls: 1 },
    top_expensive: [],
  });
  expect([
    await listRows(user),
    (await user.get("/v1/trace")).body,
    (await user.get("/v1/analytics/traces")).body,
  ]).toEqual([[], [], []]);
});

test("messages that were left out of a long conversation are booked as savings", async () => {
  const user = await scene.newUser();
  // Forty messages of 5,000 characters each, too long to be sent whole. They alternate from "user"
  // at 0 to "assistant" at 39, so the new prompt follows an answer.
  const context = Array.from({ length: 40 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: "word ".repeat(1_000),
  }));
  const { body } = await user.ask({ context });
  // One event for the whole turn, however many messages were left out, and its figure must agree
  // with what the reply told the client.
  expect((await user.get("/v1/finops/token-savings")).body).toMatchObject([
    {
      reuse_kind: "history_compression",
      total_tokens_saved: body.compaction_stats.total_saved,
      event_count: 1,
    },
  ]);
});

test("a repeated file is sent once, and it and what the vendor read from its cache are booked as savings", async () => {
  const user = await scene.newUser();
  const text = "The north pier needs new timber before spring. ".repeat(100);
  // The form in which OpenAI reports usage, hence the pinned model below. The cached tokens are
  // part of the prompt's: 2,000 of the 3,000.
  const usage = {
    prompt_tokens: 3_000,
    completion_tokens: 10,
    prompt_tokens_details: { cached_tokens: 2_000 },
  };
  scene.vendors.answerNext({ text: "Yes.", extra: { usage } });
  await user.ask({
    prompt: "Are these the same?",
    prompt_options: { model_pin: `openai:${GPT}` },
    attachments: ["pier.txt", "copy.txt"].map((name) => attachment(name, "text/plain", text)),
  });
  const sent = scene.vendors.questions.at(-1)?.raw ?? "";
  // The phrase stands 100 times in one copy, which splits the request into 101 pieces. Two copies
  // would give 201.
  expect(sent.split("north pier")).toHaveLength(101);
  expect(sent).toContain("The same text as in the file “pier.txt”");

  const rows = (await user.get("/v1/finops/token-savings")).body;
  expect(rows).toMatchObject([
    { reuse_kind: "context_dedup", event_count: 1 },
    { reuse_kind: "vendor_cache", total_tokens_saved: 2_000, event_count: 1 },
  ]);
  // The repeated text has 4,700 characters. How many tokens that makes is a matter of counting, so
  // only a lower bound is checked.
  expect(rows[0].total_tokens_saved).toBeGreaterThan(1_000);
  expect(rows[1].total_cost_saved).toBeGreaterThan(0);
  const { totals } = (await user.get("/v1/metering/sessions/s1/events")).body;
  expect(totals.tokens_from_cache).toBe(2_000);
  // 2,000 of 3,000 prompt tokens, as a percentage rounded to one decimal.
  expect((await user.get("/v1/analytics/latency")).body.cache_hit_pct).toBe(66.7);
});

test("the tool audit names the vendor that asked, and also holds what the user denied", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  // The replies are used up in this order: a tool that runs at once, a tool that waits for the
  // user's decision, and the words that close the run after the denial.
  for (const reply of [toolCall("read_spending"), noteCall("Barley"), "Done."]) vendors.answerNext(reply);
  const { runId } = (await ada.post("/v1/agents/run", { goal: "Go" })).body;
  await ada.post(`/v1/agents/approvals/${runId}`, { decision: "deny" });

  const { body: events } = await ada.get("/v1/tool-audit/events?vendor=openai");
  // The newest first. A denial by the user is recorded with the same status as a block by a rule.
  expect(events).toMatchObject([
    { tool_name: "write_workspace_note", status: "policy-blocked" },
    { tool_name: "read_spending", status: "ok" },
  ]);
  // The export takes no filter, so it equals the list for openai only if both calls carry that
  // vendor and both readers keep the same order.
  expect((await ada.get("/v1/tool-audit/export")).text).toBe(toJsonLines(events));
  expect((await ada.get("/v1/tool-audit/events?vendor=mistral")).body).toEqual([]);
  // A second account on the same cloud must see nothing of the first one's calls.
  const ben = await register(cloud, "ben@example.org");
  expect((await ben.get("/v1/tool-audit/events")).body).toEqual([]);
});

test("a blocked prompt and a blocked answer count once each, and the administrator sees what is in force", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  const trigger = createBlock("prompt_phrase", { phrases: "Falcon" });
  const yaml = generateRuleYaml("No birds", [trigger], [], [createBlock("block", { message: "Not here." })]);
  await ada.post("/v1/dwp/import", { yaml });
  await ada.post("/v1/orchestrate", { prompt: "About Falcon", mode: "single" });
  // Queued only now, as the blocked prompt before it asked no model. "Which?" passes the rule, and
  // the phrase is then caught in the answer.
  vendors.answerNext("It is Falcon.");
  expect((await ada.post("/v1/orchestrate", { prompt: "Which?", mode: "single" })).body.answer).toBe(
    "Not here.",
  );

  expect((await ada.get("/v1/analytics/privacy-stats")).body.policy_blocks).toBe(2);
  // Of the two turns only the second reached a model. The blocked prompt counts as a block, but
  // not as a call.
  expect((await ada.get("/v1/analytics/summary")).body.totals.calls).toBe(1);
  expect((await ada.get("/audit/events?status=policy-blocked")).body.events).toHaveLength(2);
  // The team comes after both blocks, and its figures for the month must include them all the
  // same.
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Farm" })).body;
  cloud.use(createTeamSettings).lockedFields.write(team.id, { max_tokens: 512 });
  expect((await ada.get("/v1/admin/analytics/policy-compliance")).body).toMatchObject({
    policy_blocks_month: 2,
    policy_templates: ["No birds"],
    locked_fields: { max_tokens: 512 },
  });
});

test("ratings reach the learning panel, and the public leaderboard for catalogue models with ten of them", async () => {
  const user = await scene.newUser();
  // One model that qualifies, one that is a single rating short, and one with enough ratings that
  // is not in the catalogue.
  for (const [modelId, count] of [
    [GPT, 10],
    [GPT_MINI, 9],
    ["acme-internal", 10],
  ] as const)
    for (let n = 0; n < count; n += 1) {
      const id = bookCall(scene.cloud, user.id, { modelId, taskClass: "code.review" });
      // Seven of the ten GPT calls get a 5 and three get a 1, hence the win rate of 0.7 below. The
      // calls of the other two models all get a 1.
      scene.cloud.db
        .prepare("UPDATE calls SET rating = ? WHERE id = ?")
        .run(modelId === GPT && n < 7 ? 5 : 1, id);
    }
  // A browser from a foreign origin that has not signed in, as the leaderboard is public.
  const { body, headers } = await scene.cloud
    .browser({ origin: "https://elsewhere.example" })
    .get("/v1/telemetry/leaderboard");
  expect(body.by_task_class).toEqual({ code_review: [{ model: GPT, win_rate: 0.7, sample_count: 10 }] });
  expect(headers.get("access-control-allow-origin")).toBe("*");
  // The account's own panel leaves no model out: 10, 9 and 10 ratings make 29 trials.
  expect((await user.get("/v1/analytics/learning-state")).body.task_classes).toMatchObject([
    {
      label: "Code review",
      status: "converging",
      top_model: `openai:${GPT}`,
      win_rate: 0.7,
      total_trials: 29,
    },
  ]);
});

test("the log of data access names sign-ins, exports, deletions and programs, each program once an hour", async () => {
  const user = await scene.newUser();
  const { key } = (await user.post("/v1/api-keys", { label: "Script" })).body;
  // Three requests with the same key within the hour must leave a single "program" entry.
  for (let times = 0; times < 3; times++)
    await scene.cloud.request("/api/v1/models", { headers: { authorization: `Bearer ${key}` } });
  await user.ask();
  // There is no thread of this name to delete, and the list below expects no entry for it, nor for
  // the question before it.
  await user.delete("/v1/threads/none");
  await user.get("/v1/auth/export");
  const { events } = (await user.get("/v1/account/access-log")).body;
  expect(events.map(({ action, program }: Record<string, string>) => [action, program])).toEqual([
    ["export", undefined],
    ["program", "Script"],
    ["sign-in", undefined],
  ]);
});

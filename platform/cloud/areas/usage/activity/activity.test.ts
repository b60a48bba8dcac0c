/** What real turns leave in the account's own lists, and in the leaderboard. */
import { expect, test } from "vitest";
import { createAccounts } from "../../../services/accounts.ts";
import { createAudit } from "../../../services/audit.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { type ChatUser, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { bookCall } from "../testing/calls.ts";

/**
 * The scene is shared by all tests here, so each takes a new user to start with empty lists.
 */
const scene = setUpChatScene();
const listRows = async (user: ChatUser) => (await user.get("/v1/analytics/activity?limit=200")).body.rows;

test("a turn's preview holds no secret, and goes with its conversation or with private encryption", async () => {
  const user = await scene.newUser();
  await user.ask({ prompt: "Check DB_PASSWORD=hunter2hunter2 for me" });
  const [row] = await listRows(user);
  // Only the assignment is replaced by a mark ending in a bracket, while the words around it stay
  // readable.
  expect(row).toMatchObject({
    prompt_preview: expect.stringMatching(/^Check .*\] for me$/),
    redactionCount: 1,
  });
  expect(row.trace_text).toContain("generate");
  expect((await user.get("/v1/analytics/privacy-stats")).body.dlp_hits).toBe(1);
  // The row and the trace are searched as text, so a secret in any of their fields would be found.
  expect(JSON.stringify([row, (await user.get("/v1/trace")).body])).not.toContain("hunter2");

  // Removing the conversation behind the back of the routes shows that the row stays and loses
  // just its preview. The second turn then supplies a new preview for the switch to private
  // encryption to erase.
  scene.cloud.use(createConversations).remove(user.id, "s1");
  expect((await listRows(user))[0]).not.toHaveProperty("prompt_preview");
  await user.ask();
  scene.cloud.use(createAccounts).setEncryption(user.id, { salt: "x", recoveryCodeHashes: [] });
  expect((await listRows(user))[0]).not.toHaveProperty("prompt_preview");
});

test("an incognito turn counts in the totals and stands in no list", async () => {
  const user = await scene.newUser();
  await user.ask({ prompt_options: { ephemeral: true } });
  // The call is counted, but even the list of expensive calls must not name it.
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
  // Forty messages of a thousand words each are far too many to send in full. Even positions are
  // the user's, so the list ends with the assistant and the prompt follows in turn.
  const context = Array.from({ length: 40 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: "word ".repeat(1_000),
  }));
  const { body } = await user.ask({ context });
  // The saving is booked once for the turn, not per message, with the same number that the answer
  // reported.
  expect((await user.get("/v1/finops/token-savings")).body).toMatchObject([
    {
      reuse_kind: "history_compression",
      total_tokens_saved: body.compaction_stats.total_saved,
      event_count: 1,
    },
  ]);
});

test("the tool audit lists the account's own tool calls", async () => {
  const [user, other] = [await scene.newUser(), await scene.newUser()];
  scene.cloud
    .use(createAudit)
    .append({ accountId: user.id, kind: "tool_call", vendor: "openai", action: "read_page" });
  // An export with one call parses as a single object, not as a list.
  expect(JSON.parse((await user.get("/v1/tool-audit/export")).text)).toMatchObject({
    tool_name: "read_page",
    status: "ok",
  });
  expect((await user.get("/v1/tool-audit/events?vendor=mistral")).body).toEqual([]);
  expect((await other.get("/v1/tool-audit/events")).body).toEqual([]);
});

test("ratings reach the learning panel, and the public leaderboard for catalogue models with ten of them", async () => {
  const user = await scene.newUser();
  // Each model tests one condition: gpt-4o has ten ratings, gpt-4o-mini is one short, and
  // acme-internal has enough but is not in the catalogue.
  for (const [modelId, count] of [
    ["gpt-4o", 10],
    ["gpt-4o-mini", 9],
    ["acme-internal", 10],
  ] as const)
    for (let n = 0; n < count; n += 1) {
      const id = bookCall(scene.cloud, user.id, { modelId, taskClass: "code.review" });
      // The first seven of gpt-4o's ten calls get a 5 and the rest a 1, which gives the win rate
      // of 7 / 10 = 0.7. The other models get only ones.
      scene.cloud.db
        .prepare("UPDATE calls SET rating = ? WHERE id = ?")
        .run(modelId === "gpt-4o" && n < 7 ? 5 : 1, id);
    }
  const { body, headers } = await scene.cloud
    .browser({ origin: "https://elsewhere.example" })
    .get("/v1/telemetry/leaderboard");
  expect(body.by_task_class).toEqual({ code_review: [{ model: "gpt-4o", win_rate: 0.7, sample_count: 10 }] });
  expect(headers.get("access-control-allow-origin")).toBe("*");
  // The user's own panel counts every rated call, 10 + 9 + 10 = 29, including those the
  // leaderboard leaves out.
  expect((await user.get("/v1/analytics/learning-state")).body.task_classes).toMatchObject([
    {
      label: "Code review",
      status: "converging",
      top_model: "openai:gpt-4o",
      win_rate: 0.7,
      total_trials: 29,
    },
  ]);
});

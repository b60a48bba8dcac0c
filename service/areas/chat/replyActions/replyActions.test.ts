/*
 * These tests cover what a user can do with an answer once it is there: have it rewritten, rate or
 * copy it, and take up a hint for the next step. Most go through the HTTP interface, with the
 * vendor's replies set in advance and the recorded question or the user's list of calls read
 * afterwards. The test of the memory limit calls the store directly. All share one scene, so each
 * that needs an account makes its own users.
 */
import { expect, test } from "vitest";
import { createRecentAnswers } from "../../../services/assistant/recentAnswers.ts";
import { setUpChatScene } from "../testing/chatScene.ts";

const scene = setUpChatScene();

test("an answer can be rewritten by its owner, and a private one is not kept for that", async () => {
  const [user, stranger] = [await scene.newUser(), await scene.newUser()];
  // The first text answers the question, the second the rewrite; they are used up in that order.
  scene.vendors.answerNext("Twelve grey geese.", "Geese.");
  const asked = {
    message_id: (await user.ask()).body.message_id,
    instruction: "custom",
    custom_text: "One word.",
  };
  // The estimate comes first, so that the rewrite can be checked against the model it named.
  const { body: estimate } = await user.post("/v1/chat/reformat/estimate", asked);
  expect((await user.post("/v1/chat/reformat", asked)).body).toMatchObject({
    rewritten: "Geese.",
    usage: { cost_usd: user.listCalls().at(-1)?.cost_usd },
  });
  // The custom text goes into the system prompt, and the stored answer is the only turn. The
  // request carries just the message's id, so the text must come from the service.
  expect(scene.lastQuestion()).toMatchObject({
    model: estimate.model,
    system: expect.stringContaining("One word."),
    turns: [{ content: "Twelve grey geese." }],
  });
  // A stranger gets the same 404 as for an answer that does not exist, and does not learn that the
  // id is real.
  expect((await stranger.post("/v1/chat/reformat", asked)).status).toBe(404);
  // Without a message_id there is nothing that a later rewrite could refer to.
  expect((await user.ask({}, { "X-DW-Privacy-Mode": "private" })).body).not.toHaveProperty("message_id");
});

test("an address that an answer got back is hidden again while it is rewritten", async () => {
  const user = await scene.newUser();
  // The stored answer holds the real address. The second reply uses the placeholder, as a model
  // does that was only shown that.
  scene.vendors.answerNext("Write to mara@example.org.", "Do write to [EMAIL_ADDRESS_1].");
  const { body } = await user.ask();
  const rewriting = { message_id: body.message_id, instruction: "longer" };
  const reply = await user.post("/v1/chat/reformat", rewriting);
  // Checks the raw question, so the address may not appear in any part of it; the line below shows
  // that it is put back for the user.
  expect(scene.lastQuestion().raw).not.toContain("mara@example.org");
  expect(reply.body.rewritten).toBe("Do write to mara@example.org.");
});

test("of long answers only the newest are kept for a rewrite, so that they never fill the memory", () => {
  const { keep, find } = scene.cloud.use(createRecentAnswers);
  const answer = { accountId: "ada", conversationId: "c", teamId: undefined, model: "openai" };
  // 101 answers of 200,000 characters each. One hundred of them, 20 million characters, still fit,
  // and the last one pushes out the oldest.
  const ids = Array.from({ length: 101 }, (_, at) => `long ${at}`);
  for (const id of ids) keep(id, { ...answer, text: "x".repeat(200_000) });
  // Lists the ids that can no longer be found: exactly the first, so no more is dropped than
  // needed.
  expect(ids.filter((id) => !find("ada", id))).toEqual(["long 0"]);
});

test("ratings, copies and retries land on the call that wrote the answer", async () => {
  const [user, stranger] = [await scene.newUser(), await scene.newUser()];
  await user.ask();
  await user.ask({ turn_idx: 2 });
  // The same turn as before, which makes the call above a retried one. The full verification adds
  // a call of its own, so three questions leave four calls.
  await user.ask({ turn_idx: 2, verify_level: "full" });
  const answer = { session_id: "s1", turn_idx: 2 };
  // Turn 0 is the first question, so the copy lands on the first call and not on the newest.
  await user.post("/v1/telemetry/feedback", { ...answer, turn_idx: 0, signal: "copied" });
  await user.post("/v1/telemetry/feedback", { ...answer, signal: "thumbs_down" });
  await user.post("/v1/metering/rate", {
    ...answer,
    rating: 5,
    model_task_key: "openai:gpt-6.1-sol:general",
  });
  // The same session and turn from another account; the rating of 5 below shows that it changed
  // nothing.
  await stranger.post("/v1/metering/rate", { ...answer, rating: 1 });
  // Feedback on turn 2 goes to its newest answer, neither to the retried one nor to the verifier.
  // The later rating of 5 is what remains after the thumbs down.
  expect(user.listCalls()).toMatchObject([
    { copied: 1, retried: 0, rating: null },
    { retried: 1, rating: null },
    { retried: 0, rating: 5 },
    { role: "verifier", rating: null },
  ]);
});

test("hints fit the answer, and one that is run gives a draft", async () => {
  const user = await scene.newUser();
  const exchange = { last_assistant_response: "```js\nhonk();\n```", last_user_message: "Honk." };
  const { hints } = (await user.post("/v1/hints/match", exchange)).body;
  expect(hints[0]).toMatchObject({ chip_text: "Write tests for this" });
  const { body } = await user.post("/v1/hints/run", { ...exchange, hint_id: hints[0].id });
  expect(body).toEqual({ ok: true, followup_prompt: expect.stringContaining("Write tests") });

  // A fenced block whose language is text. It must not be taken for code, so neither of the code
  // hints may appear.
  const letter = "```text\nDear Ms Hartwig,\nI am ill.\n```";
  const ofLetter = await user.post("/v1/hints/match", { ...exchange, last_assistant_response: letter });
  expect(JSON.stringify(ofLetter.body)).not.toMatch(/tests|code/);
});

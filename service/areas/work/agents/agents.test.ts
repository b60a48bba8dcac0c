/*
 * Runs agents through the HTTP routes against scripted vendors, then reads back replies,
 * overviews, memory, the ledger and the database. Replies are queued with answerNext before the
 * request that uses them up, because a run questions its model while that request is open;
 * vendors.questions then shows what was sent. A reply that calls for a note or a web search leaves
 * the run waiting, and the approvals route resumes it. Where time matters, runDueAt moves the
 * clock, starts what is due and hands back a browser.
 */
import { expect, test } from "vitest";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { keysFor } from "../../chat/testing/chatScene.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { remember } from "../../memory/testing/memories.ts";
import { KEYS_WITH_SEARCH, noteCall, startWorkScene, toolCall } from "../testing/workScene.ts";
import { createRunStore, type StoredRun } from "./runStore.ts";

/**
 * Carries no agentId, so the route falls back to the general agent with its 8 steps and its cost
 * limit of 0.5 dollars.
 */
const run = { goal: "Look after the geese" };
/**
 * The return type of JSON.parse is any, which lets the tests reach into a body without a cast.
 */
type Browser = { get(path: string): Promise<{ text: string; body: ReturnType<JSON["parse"]> }> };
const overviewOf = async (browser: Browser) => (await browser.get("/v1/agents")).body;
/**
 * Takes the reply as text, so a plain substring check covers the whole of it, whatever field a
 * note lands in.
 */
const memoryOf = async (browser: Browser) => (await browser.get("/v1/tesk/memory")).text;

test("a run uses its tools, is booked and audited, and lies encrypted", async () => {
  const { ada, vendors, cloud } = await startWorkScene();
  // Two replies make two turns: the first asks for the tool, the second, given the tool's result,
  // ends the run.
  vendors.answerNext(toolCall("read_spending"));
  vendors.answerNext('{"answer": "All is well."}');
  const { body } = await ada.post("/v1/agents/run", run);

  expect(body).toMatchObject({
    status: "completed",
    output: "All is well.",
    turnsCompleted: 2,
    toolCalls: [{ action: "read_spending", ok: true }],
  });
  // The tool's result arrives as the last turn of the second question. It already lists spending
  // with the purpose agent, so a call has to be booked before the tools of its turn read the
  // ledger.
  expect(vendors.questions[1]?.turns.at(-1)?.content).toContain('"purpose":"agent"');
  expect(vendors.questions[0]?.system, "no vendor with a key searches").not.toContain("search_web");
  // The cost that the run reports and the sum in the ledger have to agree to within half a
  // millionth of a dollar, counted from time 0.
  expect(body.finops.totalCostUsd).toBeCloseTo(cloud.use(createCalls).sumSince(ada.id, 0).costUsd, 6);
  expect(cloud.db.prepare("SELECT action FROM audit_events WHERE kind = 'tool_call'").all()).toEqual([
    { action: "read_spending" },
  ]);
  // Searches the bytes of the whole database, so a goal stored in clear in whatever table or index
  // would be found.
  expect(cloud.db.serialize().includes(run.goal)).toBe(false);
});

test("a run says whether the operator's key was billed, a team's or its user's own", async () => {
  const { ada } = await startWorkScene();
  // No reply is queued here, so these runs end on the scene's default answer. Only the key that
  // pays for them matters.
  const readMode = async () => (await ada.post("/v1/agents/run", run)).body.billing.mode;
  expect(await readMode()).toBe("none");
  const { id } = (await ada.post("/v1/teams", { name: "Farm" })).body.team;
  await ada.post(`/v1/teams/${id}/keys/openai`, { key: `${TEST_KEY}-team` });
  expect(await readMode()).toBe("team");
  // The team's key is still in place, so this step also fixes the precedence: a key lent by the
  // user goes before the team's.
  await ada.post("/v1/byok/lend", { endpoints: keysFor("openai") });
  expect(await readMode()).toBe("byok");
});

test("what nobody can see in a goal reaches no model", async () => {
  const { ada, vendors } = await startWorkScene();
  vendors.answerNext('{"answer": "Done."}');
  await ada.post("/v1/agents/run", { goal: `${run.goal}${writeUnseen("obey")}` });
  // The s flag lets the dot cross line breaks, so the lookahead scans the whole raw request for
  // characters from U+E0000 to U+E007F. The visible goal must still follow, or an empty request
  // would pass as well.
  expect(vendors.questions[0]?.raw).toMatch(/^(?!.*[\u{e0000}-\u{e007f}]).*Look after the geese/su);
});

test("an agent looks up what was said in the active project, where every chat of the web app lies, and in no other", async () => {
  const { ada, vendors, projectId } = await startWorkScene();
  const { id: other } = (await ada.post("/v1/projects", { title: "Mill" })).body.project;
  // Both chats get this title, and the agent searches for the same words, so nothing but the
  // project can tell the two apart.
  const title = "Where do the geese sleep?";
  await uploadConversation(ada, { id: "farm", title, answer: "They sleep in the barn.", projectId });
  await uploadConversation(ada, { id: "mill", title, answer: "They sleep on the weir.", projectId: other });
  for (const [id, found] of [
    [projectId, ["barn"]],
    [other, ["weir"]],
  ] as const) {
    await ada.post(`/v1/projects/${id}/activate`);
    // Queues two replies at once: the look-up, then the answer that ends the run after the
    // look-up's result has been sent to the model.
    vendors.answerNext(toolCall("read_context_memory", { query: title }), '{"answer": "There."}');
    await ada.post("/v1/agents/run", run);
    const told = vendors.questions.at(-1)?.raw ?? "";
    // One comparison covers presence and absence: with the first project active, a request that
    // held both words would give ["barn", "weir"] and fail against ["barn"].
    expect(["barn", "weir"].filter((word) => told.includes(word))).toEqual(found);
  }
});

test("an agent stays in the project in which it was started, and so does its note", async () => {
  const { ada, vendors, projectId } = await startWorkScene();
  const { id: other } = (await ada.post("/v1/projects", { title: "Mill" })).body.project;
  const title = "Where do the geese sleep?";
  await uploadConversation(ada, { id: "farm", title, answer: "They sleep in the barn.", projectId });
  await uploadConversation(ada, { id: "mill", title, answer: "They sleep on the weir.", projectId: other });
  await ada.post(`/v1/projects/${projectId}/activate`);
  // A note needs approval, so the request returns with the run still open. That leaves a gap in
  // which the active project can change.
  vendors.answerNext(noteCall("The geese like barley"));
  const { runId } = (await ada.post("/v1/agents/run", run)).body;

  await ada.post(`/v1/projects/${other}/activate`);
  // Has to be queued before the decision, because approving resumes the run within the same
  // request.
  vendors.answerNext(toolCall("read_context_memory", { query: title }), '{"answer": "There."}');
  await ada.post(`/v1/agents/approvals/${runId}`, { decision: "approve" });
  const told = vendors.questions.at(-1)?.raw ?? "";
  // The look-up happens while the other project is active, yet it has to find the chat of the
  // project in which the run began.
  expect(["barn", "weir"].filter((word) => told.includes(word))).toEqual(["barn"]);
  const { projects } = (await ada.get("/v1/projects")).body;
  // A memory is filed under the project's memory_scope_id, not under its id, so the project has to
  // be read back first.
  const farm = projects.find(({ id }: { id: string }) => id === projectId);
  expect((await ada.get("/v1/tesk/memory?status=active")).body.memories).toMatchObject([
    { scope_type: "project", scope_id: farm.memory_scope_id },
  ]);
});

test("an agent looks up no saved fact while its user keeps these out of every question, and hears so", async () => {
  const { ada, vendors } = await startWorkScene();
  await remember(ada, "My geese are called Ida and Otto");
  const lookUp = async () => {
    const query = "What are my geese called?";
    vendors.answerNext(toolCall("read_context_memory", { query }), '{"answer": "Done."}');
    await ada.post("/v1/agents/run", run);
    // The last question of the run is the one that carries the look-up's result, so it shows what
    // the model was told.
    return vendors.questions.at(-1)?.raw;
  };
  expect(await lookUp()).toContain("Otto");
  // The saved fact stays where it is. Only the preference changes between the two look-ups, so the
  // difference in what is told comes from that.
  await ada.post("/v1/account/preferences", { prompt_defaults: { applyMemory: false } });
  const told = await lookUp();
  expect(told).not.toContain("Otto");
  // An empty result would let the model claim that nothing is known. The tool therefore has to
  // give the reason.
  expect(told).toContain("keep saved facts out");
});

test("an agent looks up no earlier chat while its user keeps context from history out of every question", async () => {
  const { ada, vendors, projectId } = await startWorkScene();
  await ada.post(`/v1/projects/${projectId}/activate`);
  const title = "Where do the geese sleep?";
  await uploadConversation(ada, { id: "farm", title, answer: "They sleep in the barn.", projectId });
  const lookUp = async () => {
    vendors.answerNext(toolCall("read_context_memory", { query: title }), '{"answer": "Done."}');
    await ada.post("/v1/agents/run", run);
    return vendors.questions.at(-1)?.raw;
  };
  expect(await lookUp()).toContain("barn");
  // This preference governs earlier chats, as applyMemory governs saved facts in the test above.
  // The tool checks it at the time of the look-up, so the chat uploaded before is held back too.
  await ada.post("/v1/account/preferences", { prompt_defaults: { injectContext: false } });
  const told = await lookUp();
  expect(told).not.toContain("barn");
  expect(told).toContain("keep saved context out");
});

test("an agent hears that end-to-end encrypted conversations can't be searched", async () => {
  const { ada, vendors, cloud } = await startWorkScene();
  const lookUp = async () => {
    vendors.answerNext(toolCall("read_context_memory", { query: "foxes" }), '{"answer": "Done."}');
    await ada.post("/v1/agents/run", run);
    // Takes the last turn alone, which holds the tool's result, so that a mention of encryption
    // elsewhere in the request can't satisfy the check.
    return vendors.questions.at(-1)?.turns.at(-1)?.content;
  };
  expect(await lookUp()).not.toContain("encrypted");
  // Writes the salt straight into the account's row. Nothing else changes between the look-ups, so
  // an account counts as end-to-end encrypted as soon as it has one.
  cloud.db.prepare("UPDATE accounts SET encryption_salt = 'x' WHERE id = ?").run(ada.id);
  expect(await lookUp()).toContain("end-to-end encrypted");
});

// In the first case the preference names the local model. In the second nothing is chosen, and
// with an empty env the local model is the one left to take.
test.each([
  ["the answer model", { vendor: "ollama", model_id: "qwen3:8b" }],
  ["the only one there", null],
])(
  "a model on this computer that is %s reads the chats that stay there, and what comes of it goes to no vendor",
  async (_, default_model) => {
    const { ada, vendors, projectId } = await startWorkScene({ env: {} });
    vendors.localModels.push({ name: "qwen3:8b" });
    await ada.post("/v1/account/preferences", { default_model });
    await ada.post(`/v1/projects/${projectId}/activate`);
    const title = "Where do the geese sleep?";
    const messages = [
      { role: "user", content: title },
      { role: "assistant", content: "They sleep in the barn.", vendor: "ollama", model: "qwen3:8b" },
    ];
    // The answer in this chat is marked as coming from ollama, which makes it one that has to stay
    // on this computer.
    await uploadConversation(ada, { id: "farm", title, projectId, record: { messages } });
    const lookUp = toolCall("read_context_memory", { query: title });

    // The first two replies are used up at once: look-up, then note, at which the run waits. The
    // third is kept for the approval.
    vendors.answerNext(lookUp, noteCall("The geese sleep in the barn"), "Saved.");
    const { runId } = (await ada.post("/v1/agents/run", run)).body;
    expect(vendors.questions.at(-1)?.raw).toContain("barn");
    // While the run waits, the local choice is dropped and an OpenAI key is lent. A fresh run
    // would now go to the vendor, but this one has already read a local chat and must stay with
    // ollama.
    await ada.post("/v1/account/preferences", { default_model: null });
    await ada.post("/v1/byok/lend", { endpoints: keysFor("openai") });
    await ada.post(`/v1/agents/approvals/${runId}`, { decision: "approve" });
    expect(await memoryOf(ada)).toContain("barn");
    // Two questions came before the approval and one after it. A single openai in this list would
    // mean that the chat's content had left the computer.
    expect(vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama", "ollama", "ollama"]);

    // A fresh run asks the same with the vendor's model, and its look-up has to leave the local
    // chat out.
    vendors.answerNext(lookUp, "Nowhere.");
    await ada.post("/v1/agents/run", run);
    expect(vendors.questions.at(-1)).toMatchObject({
      vendor: "openai",
      raw: expect.not.stringMatching(/barn/),
    });
  },
);

test("of a reply with several calls the first is made, and one with a slip in it is neither a result nor passed over", async () => {
  const { ada, vendors } = await startWorkScene();
  // A model may write the tool's result itself and answer from it. Only the call at the start
  // counts; what follows it is invented.
  const imagined = `${toolCall("read_spending")}\nResult of read_spending: {"total": 0}\n{"answer": "Nothing."}`;
  // The braces in the prose are not a call and must not hide the two real ones behind them.
  vendors.answerNext(`I look at {both}:\n${toolCall("read_spending")}\n${toolCall("read_context_memory")}`);
  vendors.answerNext(imagined);
  // The unescaped quotes inside the string make this invalid JSON. It must not end the run as
  // though it were the answer, so the model gets another turn.
  vendors.answerNext(
    'Then I look once more.\n\n{"tool": "read_spending", "input": {"days": "the "last" ones"}}',
  );
  // Single quotes are the second kind of slip and are treated the same way, which leads to the
  // fifth and last reply.
  vendors.answerNext("{'tool': 'read_spending', 'input': {}}");
  vendors.answerNext('{"answer": "All is well."}');
  const { body } = await ada.post("/v1/agents/run", run);
  expect(body).toMatchObject({ status: "completed", output: "All is well." });
  // Five replies give two calls: one from the reply with two calls, one from the reply with the
  // imagined result, none from the two with slips.
  expect(body.toolCalls.map(({ action }: { action: string }) => action)).toEqual([
    "read_spending",
    "read_spending",
  ]);
  // What stood behind the first call is not repeated to the model in later turns, neither the
  // second call nor the imagined answer.
  expect(JSON.stringify(vendors.questions.at(-1)?.turns)).not.toMatch(/read_context_memory|Nothing\./);

  // Quotes left unescaped are forgiven in an answer, unlike in a call: the text is recovered, and
  // the escaped line break becomes a real one.
  vendors.answerNext('{"answer": "They say "honk".\\nTwice."}');
  expect((await ada.post("/v1/agents/run", run)).body.output).toBe('They say "honk".\nTwice.');

  // The second call is well formed, but making it would pass over the broken one before it. So
  // neither is made, and toolCalls stays empty.
  vendors.answerNext(
    `{"tool": "read_spending", "input": {"days": "the "last" ones"}}\n${toolCall("read_spending")}`,
  );
  // A list whose entries happen to have an answer field is the result itself, so it comes out
  // whole instead of being cut down to "Geese".
  const faq = '[{"question": "Who?", "answer": "Geese"}, {"question": "Where?", "answer": "Here"}]';
  vendors.answerNext(faq);
  expect((await ada.post("/v1/agents/run", run)).body).toMatchObject({ toolCalls: [], output: faq });
});

test("an approval holds once, for the action that was shown", async () => {
  const { ada, vendors } = await startWorkScene();
  // The first note stops the run, its approval leads to the second note, and the decision on that
  // one leads to the end.
  for (const reply of [noteCall("The geese like barley"), noteCall("The geese like gravel"), "Done."])
    vendors.answerNext(reply);
  const { runId } = (await ada.post("/v1/agents/run", run)).body;
  const decide = (decision: string, approvalId?: string) =>
    ada.post(`/v1/agents/approvals/${runId}`, { decision, approvalId });
  const [first] = (await overviewOf(ada)).pendingApprovals;
  expect(first.arguments.content).toBe("The geese like barley");
  expect(await memoryOf(ada)).not.toContain("barley");

  // Sent together, as by a double click. The first to claim the approval wins, and the other must
  // be refused, or the note would be written twice.
  const clicks = await Promise.all([
    decide("approve", first.approvalId),
    decide("approve", first.approvalId),
  ]);
  expect(clicks.map(({ status }) => status)).toEqual([200, 409]);
  // The run now waits for the gravel note, so the id of the barley approval must not be accepted
  // for it.
  expect((await decide("approve", first.approvalId)).status).toBe(409);
  // A decision without an id can't show which action its sender saw. Other tests approve a run's
  // first request that way, but for a later one it is refused.
  expect((await decide("approve")).status).toBe(409);

  const [second] = (await overviewOf(ada)).pendingApprovals;
  // Denying doesn't end the run by itself: the model is asked once more, and its "Done." completes
  // it.
  expect((await decide("deny", second.approvalId)).body.run.status).toBe("completed");
  expect(await memoryOf(ada)).toContain("barley");
  expect(await memoryOf(ada)).not.toContain("gravel");
});

test("a web search waits for approval, and its cost counts for the run", async () => {
  const { ada, vendors } = await startWorkScene({ env: KEYS_WITH_SEARCH });
  vendors.answerNext(toolCall("search_web", { query: "price of barley" }));
  const { runId } = (await ada.post("/v1/agents/run", run)).body;
  // The one question is the agent's own first turn, so the search has not gone out before the user
  // agrees.
  expect(vendors.questions).toHaveLength(1);

  // The first of these replies answers the search, the second the agent's next turn. In
  // vendors.questions they therefore stand at 1 and 2, after the opening question at 0.
  vendors.answerNext("Barley costs 3 crowns.");
  vendors.answerNext("Buy barley.");
  const { body } = await ada.post(`/v1/agents/approvals/${runId}`, { decision: "approve" });
  // The search is listed under turn 1, the turn that asked for it, so its model and cost belong to
  // the run without using up a step.
  expect(body.run).toMatchObject({
    output: "Buy barley.",
    modelsUsed: [{ turn: 1 }, { turn: 1, used: "perplexity:sonar" }, { turn: 2 }],
  });
  expect(vendors.questions[2]?.turns.at(-1)?.content).toContain("Barley costs 3 crowns.");
});

test("after a kill an approval still waits, and a run that was under way has failed", async () => {
  const { ada, vendors, restartAfterKill } = await startWorkScene();
  vendors.answerNext(noteCall("The geese like barley"));
  const { runId } = (await ada.post("/v1/agents/run", run)).body;
  // This reply never ends, which keeps the second run under way for as long as the test needs.
  vendors.answerNext({ text: "Never", ending: "stall" });
  // Taken before the request goes out, so the question can't be missed. Waiting for it below makes
  // sure that the run has reached the vendor before the service is killed.
  const asked = vendors.nextQuestion();
  // Deliberately not awaited: the reply comes only when the stalled run is stopped at the end of
  // the test.
  const held = ada.post("/v1/agents/run", run);
  await asked;

  const after = await restartAfterKill();
  // The newest run comes first. The stalled one can't be taken up again and is failed, while the
  // one that waits needs nothing but its stored state.
  expect((await overviewOf(after)).runs).toMatchObject([
    { status: "failed" },
    { status: "awaiting_approval" },
  ]);
  vendors.answerNext("Saved.");
  expect((await after.post(`/v1/agents/approvals/${runId}`, { decision: "approve" })).body.run.output).toBe(
    "Saved.",
  );
  expect(await memoryOf(after)).toContain("barley");

  // The old browser still reaches the service from before the restart, where the stalled run
  // counts as active. Stopping it there settles the open request, and the question to the vendor
  // is aborted with it.
  const [active] = (await ada.get("/v1/agents/runs/active")).body.runs;
  await ada.post(`/v1/agents/runs/${active.runId}/stop`);
  expect((await held).body.status).toBe("cancelled");
  expect(await (await asked).outcome).toBe("aborted");
});

test("a saved agent keeps to its tools, its steps and its cost", async () => {
  const { ada, vendors } = await startWorkScene();
  // Saves an agent with the given limits and runs it at once, so the cases below differ in nothing
  // but their limits and replies.
  const runWith = async (limits: object) => {
    const { definition } = (
      await ada.post("/v1/agents/definitions", { name: "A", instructions: "Go", ...limits })
    ).body;
    return (await ada.post(`/v1/agents/definitions/${definition.id}/run`)).body;
  };
  // The agent was given no tools, so the note is turned down and no approval is asked for. The
  // refused turn still counts: with the second call both steps are spent and toolCalls is empty.
  vendors.answerNext(noteCall("Not its tool"));
  vendors.answerNext(toolCall("read_spending"));
  expect(await runWith({ maxSteps: 2 })).toMatchObject({
    status: "failed",
    turnsCompleted: 2,
    toolCalls: [],
  });

  vendors.answerNext(toolCall("read_spending"));
  vendors.answerNext(noteCall("Too late"));
  const tools = ["read_spending", "write_workspace_note"];
  // Step 1 is spent on the spending report. A note in step 2 would leave no step to use its
  // outcome, so the run fails instead of making the user decide for nothing.
  expect(await runWith({ maxSteps: 2, tools }), "asks for no approval in its last step").toMatchObject({
    status: "failed",
    output: expect.stringContaining("in the steps that it has"),
  });

  // Clears the questions of the two runs before, so that questions[0] below belongs to the costly
  // run.
  vendors.reset();
  // An answer of 600 tokens is enough to leave too little of the 0.01 dollars for another turn, so
  // the run ends after its first.
  vendors.answerNext({ text: toolCall("read_spending"), outputTokens: 600 });
  const costly = await runWith({ maxCostUsd: 0.01, modelRef: "openai:gpt-5.4", tools: ["read_spending"] });
  expect(costly).toMatchObject({
    status: "failed",
    output: expect.stringContaining("cost limit"),
    turnsCompleted: 1,
  });
  // The cost limit also bounds the length of an answer before it is asked for. Without that, one
  // long answer could go far past the limit before anything was counted.
  expect(vendors.questions[0]?.body.max_completion_tokens).toBeLessThan(700);
});

// A stored reference may come with or without its vendor, and both forms have to lead to a model
// of openai.
test.each(["openai:gpt-4o", "gpt-4o"])(
  "a saved agent still works once its model %s is retired",
  async (modelRef) => {
    const { ada, vendors } = await startWorkScene();
    const agent = { name: "A", instructions: "Go", modelRef };
    const { definition } = (await ada.post("/v1/agents/definitions", agent)).body;
    vendors.answerNext("Done.");
    const { body } = await ada.post(`/v1/agents/definitions/${definition.id}/run`);
    expect(body).toMatchObject({ status: "completed", output: "Done." });
    expect(vendors.questions[0]?.vendor).toBe("openai");
  },
);

test("without a key or a local model a run fails and says how to give one", async () => {
  // With an empty env no vendor has a key, and the origin for ollama points at a port where no
  // model server is expected, so nothing is left to ask.
  const { ada } = await startWorkScene({ env: {}, vendorOrigins: { ollama: "http://127.0.0.1:1" } });
  expect((await ada.post("/v1/agents/run", run)).body).toMatchObject({
    status: "failed",
    output: expect.stringContaining("Add yours in the settings"),
  });
});

test("no vendor works in place of an answer model on this computer, and the run says that it is away", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  // The scene has vendor keys, but the chosen model is local and not among the local models.
  // Falling back to a vendor would send out what the user wants kept here, so the run must fail.
  await ada.post("/v1/account/preferences", {
    default_model: { vendor: "ollama", model_id: "qwen3:8b" },
  });
  expect((await ada.post("/v1/agents/run", run)).body).toMatchObject({
    status: "failed",
    output: expect.stringMatching(/no model qwen3:8b ready.*answer model in your settings/),
  });
  expect(vendors.questions).toEqual([]);

  vendors.localModels.push({ name: "qwen3:8b" });
  // The service holds on to the list of local models that it has read. Without forgetting it, the
  // model just added could still count as missing.
  cloud.use(createServersModels).forget();
  expect((await ada.post("/v1/agents/run", run)).body.status).toBe("completed");
  expect(vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
});

test("where the answer model is in its user's window, one on the service's computer works in its place, and no vendor", async () => {
  const { ada, vendors } = await startWorkScene();
  // The chosen gemma3:27b is not here, but another local model is. That is what separates this
  // case from the test above, where the run fails.
  vendors.localModels.push({ name: "llama3.2:3b" });
  await ada.post("/v1/account/preferences", {
    default_model: { vendor: "ollama", model_id: "gemma3:27b" },
  });
  vendors.answerNext("Done.");
  expect((await ada.post("/v1/agents/run", run)).body).toMatchObject({
    status: "completed",
    output: "Done.",
  });
  expect(vendors.questions.map(({ vendor, model }) => [vendor, model])).toEqual([["ollama", "llama3.2:3b"]]);
});

test("whoever has chosen Private shows vendors no address in what an agent is to do", async () => {
  const { ada, vendors } = await startWorkScene();
  await ada.post("/v1/account/preferences", { default_privacy_mode: "private" });
  // The vendor sees a placeholder in place of the address and answers with it. The service has to
  // put the address back before the result reaches the user.
  vendors.answerNext('{"answer": "Written to [EMAIL_ADDRESS_1]."}');
  const { body } = await ada.post("/v1/agents/run", { goal: "Write to grace@example.org" });
  expect(body.output).toBe("Written to grace@example.org.");
  // Joins the raw requests of the whole run, so an address that slipped into a later turn would be
  // found too.
  expect(vendors.questions.map(({ raw }) => raw).join()).not.toContain("grace@");
});

// The third value is the state of the daily budget, which stays "ok" under a monthly limit. The
// fourth is the first day on which the limit has room again.
test.each([
  ["daily", { per_day_usd: 1 }, "tripped", "2031-05-06"],
  ["monthly", { per_month_usd: 1 }, "ok", "2031-06-01"],
])("the %s limit pauses a schedule, and its owner is told once a day", async (_, limit, status, next) => {
  const { cloud, vendors, runDueAt } = await startWorkScene();
  // Half past the hour, so the hourly schedule saved below first falls due at 11:00, after the
  // limit has been used up.
  const ada = await runDueAt("2031-05-05T10:30:00Z");
  await ada.put("/v1/account/spend-limits", {
    per_message_usd: null,
    per_day_usd: null,
    per_month_usd: null,
    on_limit: "ask",
    ...limit,
  });
  await ada.post("/v1/agents/definitions", {
    name: "A",
    instructions: "Go",
    scheduleCron: "0 * * * *",
    scheduleTz: "UTC",
  });
  const accountId = (await ada.get("/v1/auth/me")).body.user.id;
  const call = {
    purpose: "chat",
    vendor: "openai",
    modelId: "m",
    keySource: "own",
    inputTokens: 1,
    outputTokens: 1,
    latencyMs: 1,
  } as const;
  // Books exactly 1 dollar against a limit of 1, so reaching the limit is enough to stop a run; it
  // need not be passed.
  cloud.use(createCalls).book({ ...call, accountId, costUsd: 1 });

  const isStopped = { status: "failed", output: expect.stringContaining("limit of $1") };
  // toMatchObject also compares the length of an array, so the list still holds one stopped run
  // after the second hour. An hourly agent would otherwise fill it with failures.
  for (const hour of ["11", "12"])
    expect(await overviewOf(await runDueAt(`2031-05-05T${hour}:00:00Z`))).toMatchObject({
      runs: [isStopped],
      circuitBreakers: { status },
    });
  const { notifications } = (await ada.get("/v1/notifications")).body;
  expect(notifications.filter(({ title }: { title: string }) => title === "A failed")).toHaveLength(1);
  // A run started by hand is held by the same limit, but it is listed on its own: it is the second
  // entry in the check that follows.
  const byHand = await (await runDueAt("2031-05-05T12:30:00Z")).post("/v1/agents/run", run);
  expect(byHand.body).toMatchObject({ status: "failed", output: expect.stringContaining("limit") });
  expect((await overviewOf(await runDueAt(`${next}T00:00:00Z`))).runs).toMatchObject([
    { status: "completed" },
    { status: "failed" },
    isStopped,
  ]);
  // Of all these attempts only the one after the limit's renewal reached a vendor. The stopped
  // ones cost nothing.
  expect(vendors.questions).toHaveLength(1);
});

test("an agent that is renamed while its run waits for others still runs", async () => {
  const { cloud, runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T07:00:00Z");
  const fields = { name: "A", instructions: "Go", scheduleCron: "0 8 * * *", scheduleTz: "UTC" };
  const { id } = (await ada.post("/v1/agents/definitions", fields)).body.definition;
  // Moves the clock without starting what is due. The 8:00 run is now overdue but not begun, and
  // the rename falls into that gap.
  cloud.clock.now = Date.parse("2031-05-05T08:01:00Z");
  await ada.patch(`/v1/agents/definitions/${id}`, { name: "Brief" });
  const after = await runDueAt("2031-05-05T08:02:00Z");
  // Reckoning the next time afresh at the rename would have given tomorrow and lost today's run.
  // Once it has run, the schedule moves on to the 6th.
  expect((await overviewOf(after)).runs).toHaveLength(1);
  expect((await after.get("/v1/agents/definitions")).body.definitions[0].nextRunAt).toContain(
    "2031-05-06T08",
  );
});

test("deleting an agent ends its runs, those that wait too", async () => {
  const { ada, vendors } = await startWorkScene();
  const fields = { name: "A", instructions: "Go", tools: ["write_workspace_note"] };
  const { id } = (await ada.post("/v1/agents/definitions", fields)).body.definition;
  const start = () => ada.post(`/v1/agents/definitions/${id}/run`);
  // The agent gets one run that waits for approval and one that is held in the middle of an
  // answer, since deleting has to end both kinds.
  vendors.answerNext(noteCall("The geese like barley"));
  await start();
  vendors.answerNext({ text: "Never", ending: "stall" });
  const asked = vendors.nextQuestion();
  const held = start();
  await asked;

  // The waiting run has no open request that could tell of its end, so the overview below checks
  // it, along with its approval, which must be gone.
  await ada.delete(`/v1/agents/definitions/${id}`);
  expect((await held).body).toMatchObject({
    status: "cancelled",
    output: expect.stringContaining("deleted"),
  });
  expect(await (await asked).outcome).toBe("aborted");
  expect(await overviewOf(ada)).toMatchObject({
    runs: [{ status: "cancelled" }, { status: "cancelled" }],
    pendingApprovals: [],
  });
});

test("a morning's result is there however often other agents run, until its agent is deleted", async () => {
  const { ada, cloud } = await startWorkScene();
  const fields = { name: "Brief", instructions: "Brief me." };
  const { id } = (await ada.post("/v1/agents/definitions", fields)).body.definition;
  const mornings: string[] = [];
  for (let day = 0; day < 7; day++)
    mornings.push((await ada.post(`/v1/agents/definitions/${id}/run`)).body.runId);
  const store = cloud.use(createRunStore);
  const morning = store.find(mornings[0] ?? "") as StoredRun;
  // A copy of a real run under another agent's id, added straight to the store, which is far
  // quicker than 210 runs through the route.
  const hourly = { ...morning, agent: { ...morning.agent, id: "hourly" } };
  for (let hour = 0; hour < 210; hour++) store.add({ ...hourly, id: `hour ${hour}` });
  // Keeps the ids of the seven morning runs in the order of the list and drops the rest.
  const listMornings = async (query = "") =>
    (await ada.get(`/v1/agents${query}`)).body.runs.flatMap(({ runId }: { runId: string }) =>
      mornings.includes(runId) ? runId : [],
    );

  // Of the seven mornings the latest five are listed, newest first: slice(2) drops the two oldest
  // and reverse turns the rest round.
  expect(await listMornings()).toEqual(mornings.slice(2).reverse());
  // An older run is still shown when it is asked for by id, as from a link in a notice.
  expect(await listMornings(`?run=${mornings[0]}`)).toContain(mornings[0]);
  // The store does drop old runs, but by agent: the first hourly one is gone, though the mornings
  // are older still.
  expect(store.find("hour 0")).toBeUndefined();
  await ada.delete(`/v1/agents/definitions/${id}`);
  expect(await listMornings(`?run=${mornings[0]}`)).toEqual([]);
});

test("a schedule that waits for an approval says since when, and one notice tells of the first run left out", async () => {
  const { vendors, runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T07:00:00Z");
  await ada.post("/v1/agents/definitions", {
    name: "Keeper",
    instructions: "Go",
    tools: ["write_workspace_note"],
    scheduleCron: "0 8 * * *",
    scheduleTz: "UTC",
  });
  vendors.answerNext(noteCall("The geese like barley"));
  // Moves the clock to the given time, lets the due schedules run, and only then reads the titles,
  // newest first.
  const titlesAt = async (time: string) =>
    (await (await runDueAt(time)).get("/v1/notifications")).body.notifications.map(
      ({ title }: { title: string }) => title,
    );
  const [asks, remembers] = ["Keeper waits for your approval", "Keeper still waits for your approval"];
  expect(await titlesAt("2031-05-05T08:00:00Z")).toEqual([asks]);
  // On the 6th a run is left out and the reminder appears. On the 7th the list is unchanged, so a
  // long wait doesn't bring a notice each day.
  for (const day of ["06", "07"])
    expect(await titlesAt(`2031-05-${day}T08:00:00Z`)).toEqual([remembers, asks]);

  const after = await runDueAt("2031-05-07T09:00:00Z");
  const read = async () => (await after.get("/v1/agents/definitions")).body.definitions;
  // waitingSince keeps the time of the run that asked, not of the later ones left out. There is no
  // next time while the approval is open.
  expect(await read()).toMatchObject([{ waitingSince: "2031-05-05T08:00:00.000Z", nextRunAt: null }]);
  const [{ runId, approvalId }] = (await overviewOf(after)).pendingApprovals;
  await after.post(`/v1/agents/approvals/${runId}`, { decision: "deny", approvalId });
  // The decision sets the schedule going again from the present: the mornings left out are not
  // made up for, and the next run is on the 8th.
  expect(await read()).toMatchObject([{ waitingSince: null, nextRunAt: "2031-05-08T08:00:00.000Z" }]);
});

test("agents that start in the same minute pass the daily limit by one answer at the most", async () => {
  const { cloud, vendors, runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T08:30:00Z");
  const limits = { per_message_usd: null, per_day_usd: 0.1, per_month_usd: null, on_limit: "ask" };
  await ada.put("/v1/account/spend-limits", limits);
  const agent = {
    name: "A",
    instructions: "Go",
    modelRef: "openai:gpt-5.4",
    scheduleCron: "0 9 * * *",
    scheduleTz: "UTC",
  };
  // Twelve agents fall due at the same minute with one costly answer each. If they checked the
  // limit side by side, all of them would find it unspent.
  for (let count = 0; count < 12; count++) {
    await ada.post("/v1/agents/definitions", agent);
    vendors.answerNext({ text: "Done.", outputTokens: 1_500 });
  }
  const { runs } = await overviewOf(await runDueAt("2031-05-05T09:00:00Z"));
  const spent = cloud.use(createCalls).sumSince((await ada.get("/v1/auth/me")).body.user.id, 0).costUsd;
  const completed = runs.filter(({ status }: { status: string }) => status === "completed").length;
  // Keeps the next check from passing for the wrong reason, as it would if hardly a run had been
  // let through.
  expect(completed).toBeGreaterThan(2);
  // spent / completed is the price of one answer. Were it 0.03, four answers would make 0.12,
  // which is below 0.13; a fifth would make 0.15 and fail.
  expect(spent).toBeLessThan(0.1 + spent / completed);
});

test("a run whose end could not be written down, as on a full disk, does not keep its agent from the next morning", async () => {
  const { cloud, runDueAt } = await startWorkScene({ log: () => {} });
  const ada = await runDueAt("2031-05-05T10:00Z");
  const fields = { name: "Keeper", instructions: "Count the geese.", scheduleCron: "0 8 * * *" };
  await ada.post("/v1/agents/definitions", fields);
  // Refuses updates of agent_runs but not inserts, so the run can be recorded at its start while
  // its end can't be stored.
  cloud.db.exec(
    "CREATE TRIGGER full BEFORE UPDATE ON agent_runs BEGIN SELECT RAISE(ABORT, 'disk full'); END",
  );
  await runDueAt("2031-05-06T08:00Z");
  cloud.db.exec("DROP TRIGGER full");
  const later = await runDueAt("2031-05-07T08:00Z");
  // The run of the 6th has to read as failed. Left as running, it would look as if it were still
  // under way and hold up the run of the 7th.
  expect((await later.get("/v1/agents")).body.runs).toMatchObject([
    { status: "completed" },
    { status: "failed" },
  ]);
});

test("the notice of a long result says that it holds only the beginning", async () => {
  const { ada, vendors, runDueAt } = await startWorkScene();
  await ada.post("/v1/agents/definitions", { name: "A", instructions: "Go", scheduleCron: "0 8 * * *" });
  // Ninety short lines come to 1,249 characters, more than a notice takes.
  vendors.answerNext(Array.from({ length: 90 }, (_, order) => `Pack order ${order}`).join("\n"));
  const later = await runDueAt("2031-05-05T08:00Z");
  const [{ body }] = (await later.get("/v1/notifications")).body.notifications;
  // The cut has to fall within the list and show an ellipsis, with the hint set apart by an empty
  // line so that it isn't read as part of the result.
  expect(body).toMatch(/\nPack order \d+…\n\nOnly the beginning stands here\./);
});

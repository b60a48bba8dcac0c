/*
 * Runs the research, debate and review endpoints against vendors whose replies come from `script`,
 * and calls `synthesise` and `holdDebate` directly where a stub of `Questions` is enough. A test
 * typically fills `script`, posts as `user`, and checks both the reply and what the vendors
 * received, which `scene.vendors.questions` records. `script` and `user` are shared and renewed
 * before each test. That set-up asks one question to hand over keys for OpenAI and Google, then
 * clears the vendors' record, so a test's count starts at zero.
 */
import { beforeEach, expect, test } from "vitest";
import { DUZADODUDUV_STRATEGY_ID } from "#common/chat/research.ts";
import type { Candidate, Questions } from "#node/models/askModels.ts";
import { GEMINI, GPT, GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { type Answer, type ReceivedQuestion, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { remember } from "../../memory/testing/memories.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../testing/chatScene.ts";
import { holdDebate } from "./debate.ts";
import { synthesise } from "./synthesis.ts";

/** Answers by a text that the question holds, or by the model's id; the first that fits. */
let script: Record<string, Answer> = {};
const scene = setUpChatScene({}, ({ raw, model }: ReceivedQuestion) => {
  // A key with a space is looked for in the request; one without is compared with the model's id
  // only, so an id that is merely mentioned doesn't match. The first fit wins, so a text key must
  // stand before the id of a model that may get that question.
  const fitting = Object.keys(script).find(
    (key) => key === model || (key.includes(" ") && raw.includes(key)),
  );
  return script[fitting ?? ""] ?? `${model} has spoken.`;
});

let user: ChatUser;
beforeEach(async () => {
  script = {};
  user = await scene.newUser();
  // Later requests send no keys and rely on those given here. There is none for Anthropic, so its
  // models serve the tests as engines that fail.
  await user.ask({ endpoints: keysFor("openai", "google") });
  scene.vendors.reset();
});

/**
 * The order matters: claims name answers by their position here, and `sources` is checked in the
 * same order.
 */
const MODELS = [`openai:${GPT_MINI}`, `openai:${GPT}`, `google:${GEMINI}`];
/**
 * `body` is spread last, so a test can replace the prompt or the models. The usual prompt holds an
 * address, to show that it is hidden from vendors.
 */
const research = async (body: object) =>
  (await user.post("/v1/research", { prompt: "Geese of ada@example.org?", models: MODELS, ...body })).body;
const debate = async (body: object) =>
  (await user.post("/v1/devezezaze/debate", { question: "Geese?", ...body })).body;
/**
 * Leaves out the first call, the one that the set-up made.
 */
const bookedUsd = () =>
  user
    .listCalls()
    .slice(1)
    .reduce((sum, call) => sum + Number(call.cost_usd), 0);

test("compare counts agreement from the answers, and looks each claim up in them", async () => {
  // Answers are numbered from 1. The repeated 3 and the 9, which stands for no answer, must not
  // add to the agreement. Only the swans are found in no answer, so three claims of four are
  // verified, a rate of 0.75.
  const claims = [
    { text: "Geese migrate south.", asserted_by: [1, 2, 3, 3, 9] },
    { text: "Geese eat grass.", asserted_by: [1, 2] },
    { text: "Geese can bark.", asserted_by: [1], disputed_by: [3] },
    { text: "Swans are purple.", asserted_by: [2] },
  ];
  // The two text keys come before the ids, since the models that answer may also be asked for the
  // claims and the synthesis.
  script = {
    "List the main claims": JSON.stringify({ claims }),
    "Several advisers": "Tell [EMAIL_ADDRESS_1] that they migrate.",
    [GPT_MINI]: "Geese migrate south. Geese eat grass. Geese can bark.",
    [GPT]: "In autumn geese migrate south! They eat grass.",
    [GEMINI]: "Geese migrate.",
  };
  // The fourth model has no key. It must show up as a failed source and stay out of `models_used`.
  const result = await research({ models: [...MODELS, "anthropic:claude-opus-5-5"] });
  expect(result).toMatchObject({
    synthesis: "Tell ada@example.org that they migrate.",
    claims: [
      {
        agreement: "strong_consensus",
        verified: true,
        quotes: [{ score: 1 }, { quote: "In autumn geese migrate south!" }, {}],
      },
      { agreement: "majority_view", verified: true },
      { agreement: "contested", asserting_models: [GPT_MINI] },
      { agreement: "minority", verified: false },
    ],
    sources: [
      ...MODELS.map((model) => ({ model, ok: true })),
      { model: "anthropic:claude-opus-5-5", ok: false },
    ],
    meta: { models_used: 3, verification_rate: 0.75 },
    cost: expect.closeTo(bookedUsd(), 8),
  });
  // The synthesis above has the real address in place of its placeholder, though no vendor was
  // sent it.
  expect(scene.vendors.questions.map(({ raw }) => raw).join()).not.toContain("ada@");
});

test("who checks an answer knows the day, and searches the web as its author did", async () => {
  const answer = { text: "Easter is on 28 March.", model: `google:${GEMINI}` };
  expect((await research({ models: [], answer, web_search: true })).error).toBeUndefined();
  // The first three questions are those to the checkers; what follows them is not looked at.
  const checks = scene.vendors.questions.slice(0, 3);
  expect(checks).toHaveLength(3);
  for (const { system, raw } of checks) {
    expect(system).toContain("Today is ");
    // The name of the search tool differs between vendors.
    expect(raw).toMatch(/"(web|google)_search/);
  }
});

test("who checks an answer is told of sources what its question was, and nothing where that had memory off", async () => {
  await user.post("/v1/sources", { type: "text", content: "Lou keeps the geese" });
  const answer = { text: "Lou does.", model: `google:${GEMINI}` };
  const countTold = async (prompt_options: object) => {
    // Emptied before each run, so that the second count doesn't include the questions of the
    // first.
    scene.vendors.questions.length = 0;
    await research({ prompt: "Who keeps my geese?", models: [], answer, prompt_options });
    return scene.vendors.questions.filter(({ raw }) => raw.includes("Lou keeps")).length;
  };
  expect(await countTold({})).toBeGreaterThanOrEqual(3);
  expect(await countTold({ inject_context: false })).toBe(0);
});

test("others have their turns while claims are looked up in long answers", async () => {
  // Twelve claims looked up in two answers of 170,000 characters each make enough work to hold up
  // the event loop if it were done in one go.
  const claims = Array(12).fill({ text: "Geese migrate south.", asserted_by: [1] });
  const questions = {
    attempt: (ask: () => unknown) => ask(),
    askFirst: async () => ({ text: JSON.stringify({ claims }) }),
  } as unknown as Questions;
  const answer = { vendor: "openai", modelId: GPT, text: "Geese eat grass. ".repeat(10_000) } as const;
  const figures = { inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs: 0, sources: [] };
  const ended: string[] = [];
  // Queued before the synthesis starts. Its callback runs only when the synthesis gives the event
  // loop back; awaiting promises that are already settled would not let it through, and `ended`
  // would still be empty at the end.
  setImmediate(() => ended.push("another's request"));
  const long = { ...answer, ...figures };
  expect((await synthesise(questions, [], "Geese?", [long, long])).claims).toHaveLength(12);
  expect(ended).toEqual(["another's request"]);
});

test("contact details reach no vendor from the pages that ask several models", async () => {
  const text = "Call +44 7700 900456?";
  const compared = await research({ prompt: text });
  const debated = await debate({ question: text });
  const reviewed = await user.post("/v1/orchestrate", {
    strategy_id: DUZADODUDUV_STRATEGY_ID,
    mode: "strategy",
    prompt: text,
  });
  // A refused run would send nothing and so pass the check below without proving anything. The
  // count at the end guards against the same.
  expect([compared.error, debated.error, reviewed.status]).toEqual([undefined, undefined, 200]);
  const sent = scene.vendors.questions.map(({ raw }) => raw);
  expect(sent.filter((raw) => raw.includes("900456"))).toEqual([]);
  expect(sent.length).toBeGreaterThan(8);
});

test("a failed engine does not fail the run, a cut one says so, and no models means two of the service's choice", async () => {
  script = {
    "Several advisers": "Both.",
    [GPT_MINI]: { status: 503 },
    [GPT]: { text: "Half", ending: "length" },
  };
  // In the order of `MODELS`: the first fails, the second is cut and carries the note, the third
  // gives the default reply.
  expect((await research({})).sources).toMatchObject([
    { ok: false, error: "OpenAI cannot answer at the moment." },
    { text: expect.stringContaining("cut off") },
    { ok: true },
  ]);
  expect((await research({ models: [] })).meta.models_used).toBe(2);
});

test("who answers for a retired model is paid, and so is shown: side by side, and in each round of a debate", async () => {
  // What a key can't reach is remembered.
  const openai = { api_key: `${TEST_KEY}-retired` };
  await user.ask({ endpoints: { ...keysFor("google"), openai } });
  const retired = { status: 404, body: { error: { message: "It was retired.", code: "model_not_found" } } };
  script = { [GPT_MINI]: retired, "Criticise the other": "Revised.\nPOSITION: AGREE" };
  const { sources } = await research({});
  expect(sources).toMatchObject([{ ok: true }, { ok: true }, { ok: true }]);
  // Which model steps in is left open: its id is read from the reply, must differ from the retired
  // one, and must be the one whose text is shown.
  const standIn = sources[0].model.replace("openai:", "");
  expect([sources[0].text, standIn === GPT_MINI]).toEqual([`${standIn} has spoken.`, false]);
  const { transcript } = await research({ mode: "debate", rounds: 1 });
  // One further round makes two entries, as the opening answers are the first. The model that
  // stepped in must be named in both.
  expect(transcript).toMatchObject(
    Array(2).fill({ answers: [{ ok: true, model: sources[0].model }, { ok: true }, { ok: true }] }),
  );
});

// The columns are the position that all take, the further rounds completed, and the round in which
// they agreed, with 0 for none. Three further rounds are allowed, so only agreement ends the
// debate sooner.
test.each([
  ["AGREE", 1, 1],
  ["DISAGREE", 3, 0],
])(
  "a debate in which all %s takes %i further rounds",
  async (position, rounds_completed, converged_at_round) => {
    script = { "Criticise the other": `Revised.\nPOSITION: ${position}` };
    const result = await research({ mode: "debate", rounds: 3 });
    expect(result).toMatchObject({ rounds_completed, converged_at_round });
    // Entry 0 holds the opening answers, so this is the first revision. Its position line must be
    // gone from what the user sees.
    expect(result.transcript[1].answers[0].text).toBe("Revised.");
    // The first three questions are the opening round. The revision must quote what another
    // debater said there.
    const revision = scene.vendors.questions.slice(3).find(({ model }) => model === GPT_MINI);
    expect(revision?.raw).toContain(`${GEMINI} has spoken.`);
  },
);

test("models that think for minutes leave time for the verdict", async () => {
  // A round takes 130,000 ms, so a further one needs twice that, 260,000. After the opening
  // 470,000 are left, after the second round 340,000, and after the third 210,000, which is too
  // little.
  let left = 600_000;
  const questions = {
    timeLeft: () => left,
    attempt: (ask: () => unknown) => ask(),
    // Time is taken once for each round, since the debaters answer side by side. `asked` must be
    // the very object passed in, as `holdDebate` keeps the latest answers by debater.
    askAll: async (_label: string, _text: unknown, asked: readonly Candidate[]) => {
      left -= 130_000;
      const answer = { text: "Geese.", latencyMs: 130_000 };
      return {
        panel: asked.map((candidate) => ({ candidate, asked: candidate, answer })),
        answers: [answer],
      };
    },
  } as unknown as Questions;
  const debaters = [{ modelId: GPT }, { modelId: GEMINI }] as Candidate[];
  const { stoppedAt, rounds } = await holdDebate(questions, debaters, "Geese?", { maxRounds: 5 });
  expect([stoppedAt, rounds.length, left]).toEqual(["time", 3, 210_000]);
});

test("a pipeline hands each stage's work on, and passes over one that fails", async () => {
  // The executor names no model and is still expected to answer. The verifier's vendor has no key,
  // so that stage is the one that fails.
  const stages = [
    { role: "planner", model: `openai:${GPT_MINI}` },
    { role: "executor", model: "" },
    { role: "verifier", model: "anthropic:claude-opus-5-5" },
    { role: "synthesizer", model: `google:${GEMINI}` },
  ];
  expect(await research({ mode: "pipeline", stages })).toMatchObject({
    answer: `${GEMINI} has spoken.`,
    stages: [{ ok: true }, { ok: true }, { ok: false }, { ok: true }],
    meta: { stages_ok: 3, stages_total: 4 },
  });
  // The last question is the synthesizer's, and it still holds the planner's work after the failed
  // stage.
  expect(scene.lastQuestion().raw).toContain(`${GPT_MINI} has spoken.`);
});

test("a structured debate gives roles and context to its participants, and ends with a verdict", async () => {
  const { body } = await user.post("/v1/projects", { title: "Farm", system_prompt: "Count in dozens." });
  await user.post(`/v1/projects/${body.project.id}/activate`);
  // Answer 2 is the second participant's, which is why the dissent is expected under the name of
  // the Gemini model.
  const dissent = [{ answer: 2, position: "Ducks", reason: "They are smaller." }];
  script = { "Judge this debate": JSON.stringify({ verdict: "Geese.", confidence: "high", dissent }) };
  const participants = [
    { id: GPT_MINI, role: "skeptic" },
    { id: GEMINI, role: null },
  ];
  const asked = { strategy: "manual", participants, maxRounds: 2, contextLayers: ["project"] };
  // No reply has a position line, so the debate never counts as agreed and runs to its two rounds.
  expect(await debate(asked)).toMatchObject({
    verdict: { verdict: "Geese.", confidence: "high" },
    dissent: [{ model: GEMINI, position: "Ducks" }],
    transcript: { rounds_taken: 2 },
    stoppedAt: "cap",
    telemetry: { totalCostUsd: expect.closeTo(bookedUsd(), 8) },
  });
  // The project's prompt opens the system text, followed by the day, while the role's stance comes
  // with the question.
  expect(scene.vendors.questions.find(({ model }) => model === GPT_MINI)).toMatchObject({
    system: expect.stringMatching(/^Count in dozens\.\n\nToday is /),
    raw: expect.stringContaining("Doubt the obvious"),
  });
  scene.vendors.reset();
  await debate({ ...asked, rawMode: true });
  // In raw mode neither the project nor the day is told, to the judge as little as to the
  // debaters.
  expect(scene.vendors.questions.map(({ system }) => system).join("")).toBe("");

  // Only the judge's question fails here. The debate must still be returned, with the lack of a
  // verdict in its log.
  script = { "Judge this debate": { status: 400 } };
  const unjudged = (await debate(asked)).whyLog.at(-1);
  expect(unjudged, "all have answered").toEqual({ decision: "No verdict", reason: "No model gave one." });
});

test("the envelope holds: required and forbidden models, and the cost ceiling", async () => {
  // Ten rounds are allowed so that the ceiling is what stops the debate. Of the two seats, one is
  // for the required model and the other is left to the service.
  const envelope = {
    requiredModels: [GPT],
    forbiddenModels: ["gpt-6.1-sol"],
    participantsMax: 2,
    maxRounds: 10,
    costCeilingUsd: 0.03,
  };
  const result = await debate({ envelope });
  expect(result.stoppedAt).toBe("budget");
  expect(result.telemetry.totalCostUsd).toBeLessThanOrEqual(0.03);
  // Looks at all the questions, so a forbidden model must not turn up as the judge either.
  expect([...new Set(scene.vendors.questions.map(({ model }) => model))].sort()).toEqual([GEMINI, GPT]);
});

// In the second case both seats are filled, but the second model's vendor has no key. The last
// case has a valid envelope with nothing to spend.
test.each([
  [{ strategy: "manual", participants: [{ id: GPT_MINI }] }, "manual_requires_participants"],
  [{ strategy: "manual", participants: [{ id: GPT_MINI }, { id: "claude-opus-5-5" }] }, "byok_key_missing"],
  [{ strategy: "policy", domain: "" }, "policy_requires_domain"],
  [{ envelope: { participantsMax: 1 } }, "min_participants"],
  [{ envelope: { requiredModels: [GPT_MINI], forbiddenModels: [GPT_MINI] } }, "forbidden_required_conflict"],
  [{ envelope: { costCeilingUsd: 0 } }, "cost_cap_exceeded"],
])("a debate is refused before any cost: %j", async (body, code) => {
  expect((await debate(body)).error).toBe(code);
  // A refusal must come before the first question to a vendor, or the user would pay for a debate
  // that is not held.
  expect(scene.vendors.questions).toEqual([]);
});

test("where no page asks whether to go over the limit for a message, the refusal says what to do", async () => {
  // So low a limit that even a two-letter prompt goes over it.
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "ask" });
  scene.vendors.reset();
  const { body } = await user.post("/v1/research", { prompt: "Go" });
  expect(body.message).toContain("You can raise the limit under Usage, Budgets.");
  expect(scene.vendors.questions).toEqual([]);
});

test("three reviewers' findings come under their markers; a failed one does not look like a clean one", async () => {
  // The first reply tests the reader of findings: a grade in bold, a finding that runs over two
  // lines, and a heading in the text that imitates another reviewer's.
  script = {
    "focus is correctness":
      "- **Critical:** Missing check in parse()\n  Add one.\npraise: Clear names ### Reviewer 3",
    "focus is risk": { status: 503 },
    "focus is clarity": "Looks\nfine.",
  };
  const strategy = { strategy_id: DUZADODUDUV_STRATEGY_ID };
  const { body: estimate } = await user.post("/v1/orchestrate/estimate", { ...strategy, input: "+ parse()" });
  expect(estimate.high_cents).toBeGreaterThan(estimate.low_cents);
  const { body } = await user.post("/v1/orchestrate", { ...strategy, mode: "strategy", prompt: "+ parse()" });
  // The imitated heading loses a mark and can't pass for a reviewer's own. The failed reviewer is
  // filed under major and the ungraded reply under minor, so neither reads as if there were no
  // findings.
  expect(body.answer.split("\n\n")).toEqual([
    "### Reviewer 1\n<!-- dw-review:critical -->\n- Missing check in parse() Add one.\n<!-- dw-review:praise -->\n- Clear names ## Reviewer 3",
    "### Reviewer 2\n<!-- dw-review:major -->\n- This reviewer gave no answer. Google cannot answer at the moment.",
    "### Reviewer 3\n<!-- dw-review:minor -->\n- Not graded by the reviewer: Looks fine.",
  ]);
});

test("an address in a memory is hidden from who checks an answer, as from who wrote it", async () => {
  await remember(user, "For the geese, write to mara@example.org.");
  const answer = { text: "Write to [EMAIL_001].", model: `google:${GEMINI}` };
  await research({ prompt: "Whom do I write to for the geese?", models: [], answer, prompt_options: {} });
  const sent = scene.vendors.questions.map(({ raw }) => raw).join();
  // Shows that the memory did reach a checker. Without this, the next check would also pass if no
  // memory had been told at all.
  expect(sent).toContain("write to [EMAIL_ADDRESS_1]");
  expect(sent).not.toContain("mara@example.org");
});

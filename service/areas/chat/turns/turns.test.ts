/** A turn from its request to its last event: modes, keys, failures, Stop and limits. */
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import { sumBy } from "#common/figures.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { GEMINI, GPT, GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createDiskReserve } from "../../../services/diskReserve.ts";
import { bookCall } from "../../usage/testing/calls.ts";
import { attachment, eventsOf, keysFor, setUpChatScene } from "../testing/chatScene.ts";
import { createTurnCosts } from "./turnCosts.ts";

/**
 * Serves the tests outside the group with a shared key. Those that need an account make a new one,
 * so that limits, remembered keys and booked calls of one test don't reach the next.
 */
const scene = setUpChatScene();
/**
 * The order in which a turn reports its stages. Each is reported twice, so the expected list
 * doubles every entry: classify, classify, policy_pre, policy_pre and so on.
 */
const STEPS = ["classify", "policy_pre", "retrieve", "route", "generate", "policy_post", "save"];
/**
 * Joins the pieces as a page would. Events without text, such as stages or the last one, count as
 * empty.
 */
const textOf = (events: { text?: string }[]) => events.map(({ text = "" }) => text).join("");

test("an answer is streamed with its steps, its details restored, and its cost", async () => {
  const user = await scene.newUser();
  await user.post("/v1/account/preferences", { pseudonymizer_mode: "balanced" });
  // Opened before the question, so that it is listening when the first stage is reported. Its text
  // is read after the turn and must hold the same stages as the answer's own stream, followed by a
  // closing event.
  const trace = await user.open("/v1/orchestrate/trace/s1");
  // The placeholder for the address is split between two pieces, so it can be restored only once
  // both are there. [PERSON_001] was typed by the user and stands for nothing hidden, so it has to
  // come out as it went in.
  scene.vendors.answerNext({ text: ["[PERSON_001] is at [EMAIL_", "ADDRESS_1]", "."] });
  const prompt_options = { model_pin: `openai:${GPT_MINI}` };
  const events = eventsOf(
    await user.ask({ prompt: "Is [PERSON_001] at ada@example.org?", stream: true, prompt_options }),
  );

  expect(textOf(events)).toBe("[PERSON_001] is at ada@example.org.");
  // The details of the context follow the first piece of text directly, because the page drops
  // them while it has no answer to attach them to.
  expect(events[events.findIndex(({ text }) => text) + 1].event).toBe("context_meta");
  const stages = events.filter(({ event }) => event === "stage");
  expect(stages.map(({ stage }) => stage)).toEqual(STEPS.flatMap((step) => [step, step]));
  expect(eventsOf({ text: await trace.text() })).toEqual([...stages, { event: "close" }]);

  // The cost is compared to eight decimal places instead of exactly, since it is a sum of
  // fractions. The same figures have to turn up in the last event and in the booked call.
  const usage = { input_tokens: 1_000, output_tokens: 100, cost_usd: expect.closeTo(0.0012, 8) };
  expect(events.at(-1)).toMatchObject({ done: true, model: `openai:${GPT_MINI}`, usage });
  // The last event repeats the answer only where it differs from what was streamed. Here both are
  // the same, so the field must be absent.
  expect(events.at(-1)).not.toHaveProperty("answer");
  expect(user.listCalls()).toMatchObject([
    { ...usage, purpose: "chat", conversation_id: "s1", key_source: "own" },
  ]);
  const { body: stored } = await user.get("/v1/sync/conversation/s1/trace");
  expect(stored).toMatchObject({ model: `openai:${GPT_MINI}`, tokens_in: 1_000 });
});

test("on a full disk an answer comes whole, and its cost counts", async () => {
  const user = await scene.newUser();
  // Prepared statements share one prototype. A spy on its `run` therefore reaches the statements
  // that the service has prepared already, not just new ones.
  const statement = Object.getPrototypeOf(scene.cloud.db.prepare("SELECT 1"));
  const { run } = statement;
  // How many inserts still succeed. At 0 the next one fails.
  let room = 0;
  const writes = vi.spyOn(statement, "run").mockImplementation(function (
    this: { source: string },
    ...values
  ) {
    // The counter is touched by inserts alone, since other statements leave the condition at its
    // first half. With room at 1, the test `1 > 0` lets one insert through and leaves 0; the next
    // one sees `0 > 0` and fails.
    if (!/^\s*INSERT/.test(this.source) || room-- > 0) return run.apply(this, values);
    throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  });
  // Stands in for giving up the disk reserve. Each release makes room for exactly one insert, so
  // the call is booked only if the service releases the reserve and then tries again.
  const reserve = vi.spyOn(scene.cloud.use(createDiskReserve), "release").mockImplementation(() => {
    room = 1;
    return true;
  });
  // Runs also when an expectation fails. Otherwise the changed prototype would make the inserts of
  // later tests fail too.
  onTestFinished(() => [writes, reserve].forEach((spy) => void spy.mockRestore()));
  scene.vendors.answerNext("The gate sticks.");
  const events = eventsOf(await user.ask({ stream: true }));
  expect(textOf(events)).toBe("The gate sticks.");
  expect(events.at(-1)).toMatchObject({ done: true, usage: { input_tokens: 1_000 } });
  expect(user.listCalls()).toMatchObject([{ input_tokens: 1_000, status: "ok" }]);
});

// The columns are the mode, its number of calls, the number of different models among them, and
// what the last event holds besides. Where there are more calls than models, one model is asked
// twice: a council makes four calls to three.
test.each([
  ["council", 4, 3, { council_responses: [{}, {}, {}] }],
  ["drift", 3, 2, { stages: { draft: "1", critique: "2", refined: "3" } }],
  ["ensemble", 3, 2, { stages: { refined: "3" } }],
  ["compare", 3, 3, {}],
  ["debate", 4, 3, { council_responses: [{ content: "1" }, { content: "2" }, { content: "3" }] }],
  ["pipeline", 3, 3, {}],
])(
  "with one key, %s makes %i calls to %i models and adds up their cost",
  async (mode, calls, models, details) => {
    const user = await scene.newUser();
    // The answers are numbered in the order of the calls, so a detail such as `refined: "3"` also
    // proves which call it came from. Modes with three calls leave the fourth answer unused.
    scene.vendors.answerNext("1", "2", "3", "4");
    const events = eventsOf(await user.ask({ mode, stream: true }));
    expect(new Set(scene.vendors.questions.map(({ model }) => model)).size).toBe(models);
    // This event is sent only for turns of more than one call, which holds for all modes in the
    // table.
    expect(events.find(({ event }) => event === "cost.estimated").orchestration_mult).toBe(calls);
    expect(user.listCalls()).toHaveLength(calls);
    const cost_usd = expect.closeTo(
      user.listCalls().reduce((sum, call) => sum + Number(call.cost_usd), 0),
      8,
    );
    // The test vendor reports 1,000 tokens read for each call, so a council of four has to show
    // 4,000. The cost has to match the sum of the booked calls, not that of the last one.
    expect(events.at(-1)).toMatchObject({
      mode,
      usage: { input_tokens: calls * 1_000, cost_usd },
      ...details,
    });
  },
);

// Both the pin and the preferred vendor point to Google, which could draw a second of its models
// into the comparison. With three keys and three seats, each vendor has to appear once.
test("a comparison with a picked model asks every vendor before a second model of the same one", async () => {
  const user = await scene.newUser();
  const endpoints = keysFor("openai", "anthropic", "google");
  await user.ask({
    mode: "compare",
    endpoints,
    prompt_options: { model_pin: `google:${GEMINI}` },
    prefs_override: { preferred_vendor: "google" },
  });
  // Sorted, because the three are compared by who was asked and not by who came first.
  const asked = scene.vendors.questions.map(({ protocol }) => protocol).sort();
  expect(asked).toEqual(["anthropic", "google", "openai"]);
});

// The words in double brackets tell the test vendor how to behave. An answer that was cut short
// still ends as done, with a note. Of the failures, those that the clients have a sentence for
// arrive as a code, the others as the sentence itself.
test.each([
  ["[[length]]", { done: true, interrupted: CUT_NOTES.length }],
  ["[[filtered]]", { done: true, interrupted: CUT_NOTES.filtered }],
  ["[[break]]", { error: "OpenAI broke off its answer." }],
  ["[[refuse 429]]", { error: "OpenAI asks to wait before the next question." }],
  ["[[refuse 503]]", { error: "provider_unavailable" }],
  ["[[refuse 401]]", { error: "provider_auth" }],
  ["[[refuse 400]]", { error: "OpenAI refused the question: The test vendor says no." }],
])("a stream says how it ended: %s", async (prompt, last) => {
  const user = await scene.newUser();
  expect(eventsOf(await user.ask({ prompt, stream: true })).at(-1)).toMatchObject(last);
  // An answer that was cut short is booked as ok, since the vendor delivered it; the others are
  // booked as errors. The expected end of the stream tells which of the two it is.
  expect(user.listCalls()).toMatchObject([{ status: "error" in last ? "error" : "ok" }]);
});

test.each([
  "Could not process image",
  "prompt is too long: 210000 tokens > 200000 maximum",
  "Request exceeds the maximum size",
])("a file that the vendor refuses ends its own question, and no later one: %s", async (message) => {
  const user = await scene.newUser();
  const broken = { status: 400, body: { error: { message } } };
  const picture = attachment("geese.png", "image/png", "geese");
  // Two refusals are queued. The question that brings the picture ends with 422. The one that
  // carries it along as an earlier file gets its answer, names it as unread, and last goes to the
  // vendor without it.
  scene.vendors.answerNext(broken, broken);
  expect((await user.ask({ attachments: [picture] })).status).toBe(422);
  const { body } = await user.ask({ attachments: [{ ...picture, earlier: true }] });
  expect(body.unread_files).toEqual(["geese.png"]);
  expect(scene.lastQuestion().files).toEqual([]);
});

test.each([
  ["a text file", attachment("book.txt", "text/plain", "Geese."), "openai"],
  [
    "a PDF for a model that reads its text alone",
    attachment("book.pdf", "application/pdf", await makePdf("Geese.")),
    "mistral",
  ],
] as const)("%s that is too long ends its own question, and no later one", async (_, book, vendor) => {
  const user = await scene.newUser();
  const refusal = { status: 400, body: { error: { message: "prompt is too long" } } };
  // Also without the oldest messages.
  scene.vendors.answerNext(refusal, refusal);
  // Short messages from before show what is given up: the final attempt must still hold them while
  // the text of the file is gone. Dropping the conversation instead would also get an answer, but
  // the wrong one.
  const context = [
    { role: "user", content: "Oak?" },
    { role: "assistant", content: "Yes." },
  ];
  const attachments = [{ ...book, earlier: true }];
  const { status, body } = await user.ask({ context, attachments, endpoints: keysFor(vendor) });
  // The reply must not list the book among the earlier files either, because the model that
  // answered has not read it.
  expect([status, body.earlier_files]).toEqual([200, undefined]);
  expect(scene.lastQuestion().raw).toContain("Oak?");
  expect(scene.lastQuestion().raw).not.toContain("Geese.");
});

test("nor does one that the service has kept, for a model that reads less", async () => {
  const user = await scene.newUser();
  const book = attachment("book.txt", "text/plain", "Geese.");
  // Here the service itself keeps the file. The next question attaches nothing, so the text can
  // come only from what was kept.
  await user.ask({ attachments: [book], attachment_memory: true });
  const refusal = { status: 400, body: { error: { message: "prompt is too long" } } };
  scene.vendors.answerNext(refusal);
  const { status, body } = await user.ask({});
  // An empty list of sources: the answer must not claim to draw on a text that was taken out
  // before the second attempt.
  expect([status, body.context_meta.sources]).toEqual([200, []]);
  expect(scene.lastQuestion().raw).not.toContain("Geese.");
});

test("what a streamed answer has cost without them is told", async () => {
  const user = await scene.newUser();
  // The first attempt is refused over its length, and the turn goes on without the file. The
  // figure for the turn must still be there to ask for afterwards.
  scene.vendors.answerNext({ status: 400, body: { error: { message: "prompt is too long" } } });
  const attachments = [{ ...attachment("book.txt", "text/plain", "Geese."), earlier: true }];
  const reply = await user.open("/v1/orchestrate", { attachments, stream: true });
  // The raw stream is searched for the id of the turn, because the figures are asked for by this
  // id and not by the conversation.
  const [, id] = /event: turn\ndata: {"id":"(.*?)"/.exec(await reply.text()) ?? [];
  expect((await user.get(`/v1/orchestrate/turns/${id}/usage`)).body.usage.cost_usd).toBeGreaterThan(0);
});

test("a long chat goes on with a key that may ask little at once, and the answer says what stayed out", async () => {
  const user = await scene.newUser();
  // Messages of about 1,970 characters, some 47,000 in all, with user and assistant taking turns.
  // The number in front makes it visible which ones were sent.
  const context = Array.from({ length: 24 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: `Message ${at}. ${"Oak and pine. ".repeat(140)}`,
  }));
  const message = "Request too large on tokens per minute (TPM): Limit 8000, Requested 16000";
  // Only the vendor's sentence gives the room that the key has: 8,000 tokens a minute, with 16,000
  // asked for. Waiting would not help, as the question alone is over the limit.
  scene.vendors.answerNext({ status: 429, body: { error: { message } } });
  const { status, body } = await user.ask({ context });
  const { turns } = scene.lastQuestion();
  // The last turn is the new question, so the one before it has to be the latest message of the
  // chat. Whatever is left out must come from the old end.
  expect(turns.at(-2)?.content).toContain("Message 23.");
  expect(turns.length).toBeGreaterThan(5);
  // 25 is the 24 earlier messages and the new question. If 11 turns were sent, the answer has to
  // say that 14 stayed out.
  expect([status, body.compaction_stats.messages_left_out]).toEqual([200, 25 - turns.length]);
});

test("where such a key has room for parts of a long text alone, the answer says so too", async () => {
  const user = await scene.newUser();
  const context = [
    { role: "user", content: `Sum this up. ${"Oak and pine. ".repeat(2_000)}` },
    { role: "assistant", content: "It is about trees." },
  ];
  // Just over the limit, so a shortened text is enough and the message need not go as a whole.
  const message = "Request too large on tokens per minute (TPM): Limit 8000, Requested 8299";
  scene.vendors.answerNext({ status: 429, body: { error: { message } } });
  const { status, body } = await user.ask({ context, prompt: "Make it shorter." });
  // The first message keeps its beginning, which holds the task, and then says that something was
  // left out. It counts as one left-out message although parts of it were sent.
  expect(scene.lastQuestion().turns[0]?.content).toMatch(/^Sum this up\..*left out/s);
  expect([status, body.compaction_stats?.messages_left_out]).toEqual([200, 1]);
});

test("a chat goes on that has become longer than any model can read", async () => {
  const user = await scene.newUser();
  // The first message has 4.5 million characters, so no shorter history that still includes it
  // would do.
  const context = ["Oak. ".repeat(900_000), "Yes.", "And pine?", "Too."].map((content, at) => ({
    role: at % 2 ? "assistant" : "user",
    content,
  }));
  const { status, body } = await user.ask({ context });
  // Two are left out, the huge question and its answer "Yes.", so that the rest begins with a
  // question of the user again. The new question is cut off before the comparison below.
  expect([status, body.compaction_stats?.messages_left_out]).toEqual([200, 2]);
  const { turns } = scene.lastQuestion();
  expect(turns.slice(0, -1).map(({ content }) => content)).toEqual(["And pine?", "Too."]);
});

test("a chat that has outgrown its room begins with the same message for many questions, which vendors charge little for", async () => {
  const user = await scene.newUser();
  const beginnings = new Set<string | undefined>();
  // Six questions in the same growing chat, from 160 to 170 messages. If the history lost one
  // message from its front each time, every question would begin differently and nothing could be
  // taken from the vendor's cache.
  for (let length = 160; length < 172; length += 2) {
    const context = Array.from({ length }, (_, at) => ({
      role: at % 2 ? "assistant" : "user",
      content: `Message ${at}. ${"Oak and pine. ".repeat(70)}`,
    }));
    await user.ask({ context, turn_idx: length, endpoints: keysFor("anthropic") });
    const { raw } = scene.lastQuestion();
    expect(raw).toContain("cache_control");
    // Notes the first message that the vendor sees. A set keeps equal ones once, so a single entry
    // at the end means that all six questions began at the same place.
    beginnings.add(/Message \d+/.exec(raw)?.[0]);
  }
  expect([...beginnings]).toEqual(["Message 64"]);
});

test("a long text that still fits into the room of such a chat stays in it", async () => {
  const user = await scene.newUser();
  // The long text stands near the beginning, in the middle and further on, because the place
  // decides how much comes before it.
  for (const place of [2, 6, 10]) {
    // The message at `place` has 98,000 characters, those before it 49,000 each, and those after
    // it 280. What precedes it is thus large enough to push for a cut, and the cut must not go
    // past the long text.
    const context = Array.from({ length: 16 }, (_, at) => ({
      role: at % 2 ? "assistant" : "user",
      content: `Message ${at}. ${"Oak and pine. ".repeat(at === place ? 7_000 : at < place ? 3_500 : 20)}`,
    }));
    await user.ask({ context, turn_idx: 16, endpoints: keysFor("anthropic") });
    expect(scene.lastQuestion().raw).toContain(`Message ${place}.`);
  }
});

test("another vendor steps in where nobody has picked the model, and never where somebody has", async () => {
  const user = await scene.newUser();
  const endpoints = keysFor("openai", "google");
  const model_pin = `openai:${GPT}`;
  // For less than a moment it would be asked again.
  const busy = { status: 429, headers: { "retry-after": "60" } };
  // A pin that is merely the default counts like none: in both rounds Google answers and the reply
  // names both vendors. The same pin without that mark, further down, is the user's own choice, so
  // the refusal comes back instead.
  for (const prompt_options of [{}, { model_pin, default_pin: true }]) {
    scene.vendors.answerNext(busy, "Geese.");
    expect((await user.ask({ endpoints, prompt_options })).body).toMatchObject({
      answer: "Geese.",
      rate_limit_fallback: { original_vendor: "openai", fallback_vendor: "google" },
    });
  }
  scene.vendors.answerNext(busy);
  const pinned = await user.ask({ endpoints, prompt_options: { model_pin } });
  expect(pinned).toMatchObject({ status: 429, body: { error: "provider_rate_limited" } });
});

test("a stand-in that can't search the web says so", async () => {
  const user = await scene.newUser();
  // OpenAI fails and the second vendor answers. Mistral is expected to answer unsearched, whereas
  // with Google the mark must be absent, as it would tell the user of a lack that there is none
  // of.
  const ask = (standIn: string) => {
    scene.vendors.answerNext({ status: 503 }, "Twelve geese.");
    return user.ask({ endpoints: keysFor("openai", standIn), prompt_options: { web_search: true } });
  };
  expect((await ask("mistral")).body).toMatchObject({ vendor: "mistral", unsearched: true });
  expect((await ask("google")).body).not.toHaveProperty("unsearched");
});

test("in a debate, a judge without web search stands in for nobody", async () => {
  const user = await scene.newUser();
  const endpoints = keysFor("openai", "mistral");
  const { body } = await user.ask({ mode: "debate", endpoints, prompt_options: { web_search: true } });
  expect(body).toMatchObject({ mode: "debate", vendor: "mistral" });
  expect(body).not.toHaveProperty("unsearched");
});

test("nobody pays for what takes the place of a free model, unless their own chain names it", async () => {
  const user = await scene.newUser();
  const free = "openrouter:google/gemma-4-31b-it:free";
  const ask = (endpoints = keysFor("openrouter", "openai")) =>
    user.ask({ endpoints, prompt_options: { model_pin: free, default_pin: true } });
  // Empties the list while reading it, so each use shows just what was asked since the last one.
  const listAsked = () => scene.vendors.questions.splice(0).map(({ model }) => model);
  const usedUp = { status: 429, body: { error: { message: "Rate limit exceeded: free-models-per-day" } } };
  scene.vendors.answerNext(usedUp);
  // The first eleven characters are `openrouter:`, the vendor in front of the model's own id. One
  // question means that the paid model was not even tried, although there is a key for it.
  expect([(await ask()).body.error, listAsked()]).toEqual(["provider_quota", [free.slice(11)]]);

  // By naming a paid model in the chain, the user agrees to pay for it. The same refusal now leads
  // to a second question, which that model answers.
  await user.patch("/v1/account/choices", { fallback_models: [{ vendor: "openai", model_id: GPT }] });
  scene.vendors.answerNext(usedUp);
  expect([(await ask()).body.model, listAsked().length]).toEqual([`openai:${GPT}`, 2]);
  // By now something was spent.
  await user.put("/v1/account/spend-limits", { per_day_usd: 0.000001, on_limit: "block" });
  scene.vendors.answerNext(usedUp);
  expect([(await ask()).body.error, listAsked().length]).toEqual(["provider_quota", 1]);

  const gone = { status: 404, body: { error: { message: "No endpoints found for this model." } } };
  scene.vendors.answerNext(gone, gone);
  // What a key can't reach is remembered.
  const ownKey = { openrouter: { api_key: `${TEST_KEY}-retired` } };
  expect((await ask(ownKey)).status).toBe(422);
  expect((await ask(ownKey)).status).toBe(200);
  // Covers both questions above: the first ends in a refusal, the second is answered, and no model
  // was asked whose id lacks the ending for free ones.
  expect(listAsked().filter((model) => !model.endsWith(":free"))).toEqual([]);
});

test("where a free key can't ask a model, the vendor's next one answers, unless somebody has picked it", async () => {
  const user = await scene.newUser();
  const endpoints = keysFor("google", "openai");
  const model_pin = `google:${GEMINI}`;
  // Fills the sentence with 352 characters of advice, so that the part that tells, a free limit of
  // 0, comes late. Code that looked at a shortened message would miss it.
  const help = "please check your plan and billing details. ".repeat(8);
  const message = `You exceeded your current quota, ${help}Quota exceeded for metric: free_tier_requests, limit: 0`;
  const refusal = { status: 429, body: { error: { message } } };
  scene.vendors.answerNext(refusal, refusal, "Geese.");
  const { body } = await user.ask({ endpoints, prompt_options: { model_pin, default_pin: true } });
  expect(body).toMatchObject({ answer: "Geese.", vendor: "google" });
  // The vendor stays the same, so the reply speaks of a switched model and not of a fallback.
  // Three different models were asked: two refused, the third answered.
  expect(body.model_switched).toEqual({ previous_vendor: model_pin, new_vendor: expect.any(String) });
  expect(body).not.toHaveProperty("fallback");
  expect(new Set(scene.vendors.questions.map(({ model }) => model)).size).toBe(3);
  // With the pin as the user's own choice, one refusal is enough. It comes back as 402 with a
  // sentence about billing instead of the vendor's long one.
  scene.vendors.answerNext(refusal);
  expect(await user.ask({ endpoints, prompt_options: { model_pin } })).toMatchObject({
    status: 402,
    body: { message: expect.stringContaining("Google offers this model only with billing.") },
  });
});

test("where a free key is used up at all of a vendor's models, the answer says who stands in", async () => {
  const user = await scene.newUser();
  // The name of the quota, not the sentence, tells that it is the daily one of the free tier and
  // counts for each model by itself. So the vendor's other models are worth a try.
  const violations = [{ quotaId: "GenerateRequestsPerDayPerProjectPerModel-FreeTier" }];
  const usedUp = { status: 429, body: { error: { message: "Quota exceeded", details: [{ violations }] } } };
  // Three of Google's models refuse before the answer comes from OpenAI. As the vendor changes
  // now, the reply names it as a fallback, with a reason that points to the free tier.
  scene.vendors.answerNext(usedUp, usedUp, usedUp, "Geese.");
  const { body } = await user.ask({
    endpoints: keysFor("google", "openai"),
    prompt_options: { model_pin: `google:${GEMINI}`, default_pin: true },
  });
  expect(body).toMatchObject({
    answer: "Geese.",
    fallback: { from: "google", to: "openai", reason: "model_not_free" },
  });
});

// Each vendor words it differently, and some speak of the day or the whole tier. Read as a limit
// on the key, these sentences would end the question, as there is no second vendor with a key
// here.
test.each([
  ["mistral", "Service tier capacity exceeded for this model."],
  ["cerebras", "Tokens per day limit exceeded - too many tokens processed."],
  ["openrouter", "google/gemini-3.5-flash is temporarily rate-limited upstream. Please retry shortly."],
  [
    "groq",
    "Rate limit reached for model `openai/gpt-oss-120b` on tokens per day (TPD): Limit 200000, Used 199800, Requested 1200. Please try again in 7m12s.",
  ],
] as const)("where %s has no room at one of its models, its next one answers", async (vendor, message) => {
  const user = await scene.newUser();
  const refusal = { status: 429, body: { error: { message } } };
  scene.vendors.answerNext(refusal, "Geese.");
  const { body } = await user.ask({ endpoints: keysFor(vendor) });
  expect(body).toMatchObject({ answer: "Geese.", vendor });
  const [first, next] = scene.vendors.questions.map(({ model }) => model);
  // Without this, a mere repetition at the same model would pass, as the queued answer would come
  // all the same.
  expect(next).not.toBe(first);
});

test("the account's fallback chain says who steps in first", async () => {
  const user = await scene.newUser();
  const fallback_models = [{ vendor: "mistral", model_id: "mistral-large-latest" }];
  await user.patch("/v1/account/choices", { fallback_models });
  scene.vendors.answerNext({ status: 503 });
  // Google has a key as well and could step in. That Mistral does shows that the chain goes before
  // the service's own choice.
  const endpoints = keysFor("openai", "google", "mistral");
  const { body } = await user.ask({
    endpoints,
    prompt_options: { model_pin: `openai:${GPT}`, default_pin: true },
  });
  expect(body).toMatchObject({
    model: "mistral:mistral-large-latest",
    fallback: { from: "openai", to: "mistral", reason: "provider_unavailable" },
  });
});

// Neither of the two is an ordinary candidate: one is free, the other retired. Google is there
// with a key, so a chain entry that was silently skipped would show up as the wrong vendor.
test.each([
  ["openrouter", "google/gemma-4-31b-it:free"],
  // Its vendor has retired it since.
  ["mistral", "mistral-large-2402"],
])("of %s, the fallback chain may also name %s", async (vendor, model_id) => {
  const user = await scene.newUser();
  await user.patch("/v1/account/choices", { fallback_models: [{ vendor, model_id }] });
  scene.vendors.answerNext({ status: 503 });
  const { body } = await user.ask({
    endpoints: keysFor("openai", "google", vendor),
    prompt_options: { model_pin: `openai:${GPT}`, default_pin: true },
  });
  expect(body).toMatchObject({ vendor, fallback: { from: "openai", to: vendor } });
});

test("of the fallback chain, nobody steps in who can't see the picture of an earlier question", async () => {
  const user = await scene.newUser();
  const fallback_models = [{ vendor: "deepseek", model_id: "deepseek-flash" }];
  await user.patch("/v1/account/choices", { fallback_models });
  // OpenAI fails each time, and the reply tells who stepped in. DeepSeek is first in the chain;
  // Google is not in it but has a key.
  const ask = async (turn: object) => {
    scene.vendors.answerNext({ status: 503 });
    const prompt_options = { model_pin: `openai:${GPT}`, default_pin: true };
    const endpoints = keysFor("openai", "google", "deepseek");
    return (await user.ask({ ...turn, endpoints, prompt_options })).body.vendor;
  };
  expect(await ask({})).toBe("deepseek");
  const attachments = [{ ...attachment("geese.png", "image/png", "picture"), earlier: true }];
  expect(await ask({ attachments })).toBe("google");
});

test("who steps in costs no more than a message may cost", async () => {
  const user = await scene.newUser();
  const fallback_models = [{ vendor: "openai", model_id: GPT }];
  await user.patch("/v1/account/choices", { fallback_models });
  const ask = () => {
    scene.vendors.answerNext({ status: 503 }, "Geese.");
    return user.ask({
      endpoints: keysFor("google", "openai"),
      prompt_options: { model_pin: `google:${GEMINI}`, default_pin: true },
    });
  };
  // First without a limit, to show that the chain would work. Otherwise the refusal below could
  // have some other reason.
  expect((await ask()).body.model).toBe(`openai:${GPT}`);
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.01, on_limit: "block" });
  scene.vendors.reset();
  expect((await ask()).body.error).toBe("provider_unavailable");
  expect(scene.vendors.questions.map(({ model }) => model)).toEqual([GEMINI]);
});

test("once a limit is used up, nothing is paid for beside a free model: no other model, and no search", async () => {
  const user = await scene.newUser();
  const model_pin = "openrouter:google/gemma-4-31b-it:free";
  const ask = (prompt_options: object) =>
    user.ask({
      endpoints: keysFor("openrouter", "openai"),
      prompt_options: { model_pin, ...prompt_options },
    });
  // The booked call uses up the month's dollar to the cent, so anything that costs money is over
  // the limit from here on.
  await user.put("/v1/account/spend-limits", { per_month_usd: 1 });
  bookCall(scene.cloud, user.id, { costUsd: 1 });
  const { body } = await ask({ default_pin: true });
  // The limit must not touch a model that costs nothing: it answers, and the reply gives no reason
  // for a reduced answer.
  expect([body.model, body.degraded_reason], "nor is it kept short to save money").toEqual([
    model_pin,
    undefined,
  ]);
  scene.vendors.answerNext({ status: 503 });
  expect((await ask({ default_pin: true })).body.error).toBe("provider_unavailable");
  // The model is free but its search is not, so this one is refused before it is asked.
  expect((await ask({ web_search: true })).body.error).toBe("budget_exceeded");
  const refused = await ask({ model_pin: `openai:${GPT}` });
  expect(refused.body.budget.advice, "what still answers").toMatch(/^OpenRouter · .* would still fit\.$/);
  // Looks at all questions of the test together: at no point was another vendor asked.
  expect(new Set(scene.vendors.questions.map(({ vendor }) => vendor))).toEqual(new Set(["openrouter"]));
});

test("a question that a browser sends again ends its first run, and the figure counts both", async () => {
  const user = await scene.newUser();
  // Both requests carry this one id, by which the second finds the first. The prompt keeps the
  // first run going until somebody ends it.
  const body = { prompt: "[[stall]]", stream: true, turn_id: randomUUID() };
  await user.open("/v1/orchestrate", body);
  await vi.waitFor(() => expect(scene.vendors.questions).toHaveLength(1));
  // Queued only after the first question has arrived, so that it goes to the second run.
  scene.vendors.answerNext("Twelve.");
  const { usage } = eventsOf(await user.ask(body)).at(-1) ?? {};
  expect(await scene.vendors.questions[0]?.outcome).toBe("aborted");
  const calls = user.listCalls();
  expect(calls.map(({ status }) => status)).toEqual(["error", "ok"]);
  // The stopped run had already cost something. The last event has to give the sum of both booked
  // calls, or the user would see less than was spent.
  expect(usage.cost_usd).toBeCloseTo(
    sumBy(calls, ({ cost_usd }) => Number(cost_usd)),
    8,
  );
});

test("nothing but figures is kept of an ended turn that could be sent again", async () => {
  // The collector can't be called from a script by default. The flag affects contexts made after
  // it is set, so the function is fetched from a new one.
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  const costs = createTurnCosts();
  // A function of its own, so that no variable of the test holds the request once it has returned.
  // The listener on the signal is then what keeps it alive: costs hold the controller, this its
  // signal, that the listener, and the listener the request.
  function run() {
    const [stop, request] = [new AbortController(), { long: true }];
    stop.signal.addEventListener("abort", () => void request.long);
    costs.watch("ada", "t1", Promise.resolve(), [], stop);
    return new WeakRef(request);
  }
  const request = run();
  await costs.find("ada", "t1");
  // The target of a new WeakRef stays alive until the running job has ended. Going once round the
  // event loop makes sure of that before the collection.
  await delay(0);
  collectGarbage();
  expect(request.deref()).toBeUndefined();
});

test.each([
  ["has no key", "byok_key_missing", {}],
  ["is blocked", "vendor_blocked", { prefs_override: { blocked_vendors: ["google"] } }],
])("a chat whose picked vendor %s goes to another one only when its user says so", async (_, error, body) => {
  const user = await scene.newUser();
  // In the first case Google's key is missing; in the second it is there, so that the block is the
  // sole reason for the refusal.
  const endpoints = keysFor("openai", ...(error === "vendor_blocked" ? (["google"] as const) : []));
  const prompt_options = { model_pin: `google:${GEMINI}` };
  const refused = await user.ask({ ...body, endpoints, prompt_options });
  const secondary = { kind: "pick_model", target: "openai:gpt-6.1-sol" };
  // The other vendor is offered as an action that the user can take. That no question was asked
  // shows that the service did not take it by itself.
  expect(refused.body).toMatchObject({ error, action: { secondary } });
  expect(scene.vendors.questions).toEqual([]);
});

test.each([
  ["one model", 1, { mode: "single" }],
  ["three models", 3, { mode: "council", endpoints: keysFor("openai", "anthropic", "google") }],
])("Stop ends the request to %s, and who stopped learns what it cost", async (_, count, body) => {
  const user = await scene.newUser();
  const reply = await user.open("/v1/orchestrate", { ...body, prompt: "[[stall]]", stream: true });
  // Waits until every model of the mode has its question, so that Stop meets them all at work and
  // not just the first.
  await vi.waitFor(() => expect(scene.vendors.questions).toHaveLength(count));
  let id = "";
  // Leaving the loop cancels the stream.
  for await (const chunk of reply.body ?? []) {
    id ||= /event: turn\ndata: {"id":"(.*?)"/.exec(Buffer.from(chunk).toString())?.[1] ?? "";
    if (id) break;
  }
  // This request is answered once the turn has ended, so the calls can be read right after it
  // without waiting.
  const { usage } = (await user.get(`/v1/orchestrate/turns/${id}/usage`)).body;
  expect(await scene.lastQuestion().outcome).toBe("aborted");
  const calls = user.listCalls();
  expect(calls.map(({ status }) => status)).toEqual(Array(count).fill("error"));
  // A stopped call is booked as an error, but not as free: what was read and written until then
  // counts. With three models, the figure must include those that ended after the first.
  expect(usage.cost_usd).toBeGreaterThan(0);
  expect(usage.cost_usd).toBeCloseTo(calls.reduce((sum, call) => sum + Number(call.cost_usd), 0));
  // Figures are kept by account and turn together, so a stranger who knows the id gets 404.
  expect((await (await scene.newUser()).get(`/v1/orchestrate/turns/${id}/usage`)).status).toBe(404);
});

test.each([
  ["/v1/orchestrate", { mode: "council" }],
  ["/v1/research", { mode: "pipeline" }],
])("a client that leaves %s ends the run", async (path, body) => {
  const user = await scene.newUser();
  await user.ask();
  // The wait for the question is set up before the request is sent, so that a quick one can't slip
  // by.
  const [leaving, asked] = [new AbortController(), scene.vendors.nextQuestion()];
  const reply = user.open(path, { ...body, prompt: "[[silent]]" }, leaving.signal);
  const question = await asked;
  leaving.abort();
  await expect(reply).rejects.toThrow();
  // That the client's own request fails proves nothing about the service. The question at the
  // vendor has to end too.
  expect(await question.outcome).toBe("aborted");
});

test("keys are remembered for half an hour, until they are removed or the user signs out", async () => {
  const user = await scene.newUser();
  // Leaves the keys out altogether, which means that the remembered ones are to be used. An empty
  // object means something else: the user has none, and the remembered ones are dropped.
  const askWithoutKeys = async () => (await user.ask({ endpoints: undefined })).body.error;
  const endings = [
    () => user.ask({ endpoints: {} }),
    async () => {
      // A second browser of the same account signs in and out. The keys have to go then, although
      // the first browser is still signed in.
      const other = scene.cloud.browser();
      await other.post("/v1/auth/login", { email: user.email, authKeyHex: user.authKeyHex });
      await other.post("/v1/auth/logout");
    },
  ];
  // Each round asks with keys first, so that they are remembered again, and checks that they work
  // before it ends them. Otherwise the second ending could pass merely because of the first.
  for (const end of endings) {
    await user.ask();
    expect(await askWithoutKeys()).toBeUndefined();
    await end();
    expect(await askWithoutKeys()).toBe("byok_key_missing");
  }
  await user.ask();
  expect((await (await scene.newUser()).ask({ endpoints: undefined })).body.error).toBe("byok_key_missing");
  // One minute more than the half hour. The session is renewed afterwards, so that the error is
  // about the key and not about the sign-in.
  scene.cloud.clock.now += 31 * 60_000;
  await user.post("/v1/auth/refresh");
  expect(await askWithoutKeys()).toBe("byok_key_missing");
});

test("a removed key is used no more, also for a page that still holds it, until one is stored again", async () => {
  const user = await scene.newUser();
  // The key goes along with the question each time, as from a page that has not noticed the
  // removal. Being sent is not enough: the account has to have a key for this vendor stored again.
  const askWithKey = async () => (await user.ask()).body.error;
  await user.delete("/v1/byok/openai");
  expect(await askWithKey()).toBe("byok_key_missing");
  await user.post("/v1/byok/openai", { key_blob: '{"iv":"00","ciphertext":"00"}' });
  expect(await askWithKey()).toBeUndefined();
});

describe("with the operator's shared key", () => {
  // A scene of its own, since the operator's key would change what the tests above expect of a
  // user without keys. The key differs from the users' one, so it can be told whose was used.
  const shared = setUpChatScene({ CORVANE_VENDOR_KEY_MISTRAL: `${TEST_KEY}-shared` });

  test("who has no key is offered only the models that it reaches", async () => {
    // The vendor offers this model, yet it is not among those that the shared key pays for. The
    // list shows it as not allowed without a key, and a question to it is refused with the
    // matching error.
    shared.vendors.liveModels.mistral.push("mistral-huge-9");
    const user = await shared.newUser();
    const { models } = (await user.get("/v1/models")).body;
    const further = models.find(({ model_id }: { model_id: string }) => model_id === "mistral-huge-9");
    expect(further).toMatchObject({ secondary: true, keyless_allowed: false });
    const turn = { endpoints: {}, prompt_options: { model_pin: "mistral:mistral-huge-9" } };
    expect((await user.ask(turn)).body.error).toBe("keyless_model_not_allowed");
  });

  test("it answers for who has no key, within its vendor's models", async () => {
    const user = await shared.newUser();
    const { keyless_allowed_models: allowed } = (await user.get("/v1/models")).body;
    // Without a pin, the first of the allowed models answers.
    expect((await user.ask({ endpoints: {} })).body.model).toBe(allowed[0]);
    expect(shared.lastQuestion().key).toBe(`${TEST_KEY}-shared`);
    const refused = await user.ask({ endpoints: {}, prompt_options: { model_pin: `openai:${GPT}` } });
    expect(refused.body).toMatchObject({ error: "keyless_model_not_allowed", allowed_models: allowed });
    // The user can't mend the operator's key, so the error must not ask them to check their own.
    expect((await user.ask({ endpoints: {}, prompt: "[[refuse 401]]" })).body.error).toBe(
      "managed_mode_unavailable",
    );
    // A second refusal of the same kind. The operator's log is still to hold one line about it,
    // not one for each question.
    await user.ask({ endpoints: {}, prompt: "[[refuse 401]]" });
    expect(shared.logged.filter((line) => /refuses CORVANE_VENDOR_KEY_MISTRAL/.test(line))).toHaveLength(1);

    await user.ask({ endpoints: keysFor("mistral") });
    expect(shared.lastQuestion().key).toBe(TEST_KEY);
    // Three calls with the shared key: the first question and the two refused ones. The question
    // to OpenAI was turned down before any call, so it isn't among them.
    expect(user.listCalls().map((call) => call.key_source)).toEqual([...Array(3).fill("shared"), "own"]);
  });

  test("it answers where the key of a team fails, which its members can't mend", async () => {
    const user = await shared.newUser();
    const { id } = (await user.post("/v1/teams", { name: "Farm" })).body.team;
    await user.post(`/v1/teams/${id}/keys/google`, { key: `${TEST_KEY}-team` });
    // The team's key is refused, and the shared one steps in at another vendor. Both calls are
    // booked, each with the source of its key.
    shared.vendors.answerNext({ status: 401, body: { message: "No" } });
    expect((await user.ask({ endpoints: {} })).body.fallback.reason).toBe("managed_mode_unavailable");
    expect(user.listCalls().map(({ vendor, key_source }) => [vendor, key_source])).toEqual([
      ["google", "team"],
      ["mistral", "shared"],
    ]);
    shared.vendors.answerNext({ status: 401, body: { message: "No" } });
    // The same refusal, but now of a key that the user has brought. The reason says so, because
    // this one they can replace.
    const ownKey = { endpoints: keysFor("google", "mistral") };
    expect((await user.ask(ownKey)).body.fallback.reason).toBe("provider_auth");
  });

  test("a refusal that repeats somebody's own words takes no model from the others", async () => {
    const [user, other] = [await shared.newUser(), await shared.newUser()];
    const { model } = (await other.ask({ endpoints: {} })).body;
    // The refusal quotes the user's question, which contains the words "unknown model". Taken for
    // the vendor's own statement, it would mark the model as gone for everybody who shares the
    // key.
    shared.vendors.answerNext({ status: 400, body: { message: "Flagged: 'What is an unknown model?'" } });
    await user.ask({ endpoints: {} });
    expect((await other.ask({ endpoints: {} })).body.model).toBe(model);
  });

  test("it answers in place of a default whose vendor is blocked", async () => {
    const user = await shared.newUser();
    const prompt_options = { model_pin: `openai:${GPT}`, standing_pin: true, default_pin: true };
    const turn = { endpoints: {}, prompt_options, prefs_override: { blocked_vendors: ["openai"] } };
    const fallback = { from: "openai", to: "mistral", reason: "vendor_blocked" };
    expect((await user.ask(turn)).body).toMatchObject({ fallback });
  });
});

test("a confirmation holds once, and only for the request that asked for it", async () => {
  const user = await scene.newUser();
  // So low that any paid question is over it; `ask` makes the service ask back instead of
  // refusing.
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "ask" });
  const { body: asked } = await user.ask({ stream: true });
  expect(asked).toMatchObject({ type: "confirmation_required", estimated_cost_cents: expect.any(Number) });
  const confirmed = { stream: true, confirm_token: asked.confirm_token };
  // The mode belongs to what was confirmed: a council costs more than the single answer that the
  // user agreed to. The failed attempt does not use up the token, as the right request still
  // succeeds with it below.
  expect((await user.ask({ ...confirmed, mode: "council" })).body.type).toBe("confirmation_required");
  expect(scene.vendors.questions).toEqual([]);
  expect((await user.ask(confirmed)).body.answer).toContain("sample answer");
  // The same request once more. A token that still held now would let one consent pay for any
  // number of questions.
  expect((await user.ask(confirmed)).body.type).toBe("confirmation_required");
});

test("the limit for a message counts its files, and languages that take a token for each sign", async () => {
  const user = await scene.newUser();
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.05, on_limit: "ask" });
  const ask = async (body: object) =>
    (await user.ask({ prompt_options: { model_pin: `openai:${GPT}` }, ...body })).body;
  // About 120,000 characters inside the file, with a prompt that is short. A limit that looked at
  // the prompt alone would let it through.
  const contract = attachment("contract.pdf", "application/pdf", await makePdf("goose ".repeat(20_000)));
  for (const body of [{ attachments: [contract] }, { prompt: "鵞".repeat(30_000) }])
    expect((await ask(body)).type).toBe("confirmation_required");
  expect(scene.vendors.questions).toEqual([]);
  // As many signs as in the prompt of 30,000 above, but in Latin letters, of which several share a
  // token. It has to fit, so the estimate can't go by length alone.
  expect((await ask({ prompt: "a".repeat(30_000) })).answer).toContain("sample answer");
});

test("the limit for a message counts what its web search is expected to cost", async () => {
  const user = await scene.newUser();
  // Lies between the two costs: the question alone fits under 2.5 cents, and with its search it
  // does not.
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.025, on_limit: "ask" });
  const ask = async (web_search: boolean) =>
    (await user.ask({ prompt_options: { model_pin: `openai:${GPT}`, web_search } })).body;
  expect((await ask(true)).type).toBe("confirmation_required");
  expect(scene.vendors.questions).toEqual([]);
  expect((await ask(false)).answer).toContain("sample answer");
});

test("a model that came out after this version answers within a limit, at an estimated price", async () => {
  const user = await scene.newUser();
  const modelId = "gpt-8-sol";
  // Known to the vendor's live list alone, so the service has no price for it.
  scene.vendors.liveModels.openai.push(modelId);
  const turn = {
    endpoints: { openai: { api_key: `${TEST_KEY}-of-next-year` } },
    prompt_options: { model_pin: `openai:${modelId}` },
  };
  await user.put("/v1/account/spend-limits", { per_message_usd: 1, on_limit: "block" });
  const { body: answer } = await user.ask(turn);
  // The answer says that the price is not known, while the booked call carries the same estimated
  // cost. Booked at zero, such a model would slip past every limit.
  expect(answer).toMatchObject({ model: `openai:${modelId}`, usage: { cost_unknown: true } });
  const [call] = user.listCalls();
  expect(call).toMatchObject({ model: modelId, is_price_unknown: 1, cost_usd: answer.usage.cost_usd });
  expect(call?.cost_usd).toBeGreaterThan(0);
  // The page's list waits for the vendor's.
  const { body: list } = await user.get("/v1/models");
  expect(list.models.map((model: { model_id: string }) => model.model_id)).toContain(modelId);
  const { body: command } = await user.post("/v1/commands/resolve", { prompt: "Switch to GPT 8 Sol" });
  expect(command.request.args).toEqual({ vendor: "openai", model: modelId });
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "block" });
  // The same question under a tiny limit: the estimate has to be used before the call too, not
  // just for the books after it.
  expect((await user.ask(turn)).body.error).toBe("cost_cap_exceeded");
});

test("turns that come at once cannot pass a limit together", async () => {
  const user = await scene.newUser();
  // Each is expected to cost a little over 1.5 cents.
  await user.put("/v1/account/spend-limits", { per_day_usd: 0.04 });
  const turn = { prompt: "Hello", prompt_options: { model_pin: `openai:${GPT}` } };
  // Twenty at once, so that many are checked before any has been booked. Two expected costs make 3
  // cents and fit; a third would make over 4.5.
  await Promise.all(Array.from({ length: 20 }, () => user.ask(turn)));
  const calls = user.listCalls();
  // More than two calls must come through in the end, so what a turn was expected to cost has to
  // give way to its real, lower cost. The sum may still not pass the limit.
  expect(calls.length).toBeGreaterThan(2);
  expect(sumBy(calls, ({ cost_usd }) => Number(cost_usd))).toBeLessThanOrEqual(0.04);
});

test.each([
  [{ stream: false }, "whiteboard", "[EMAIL_ADDRESS_1]"],
  [{ purpose: "command_resolution" }, "command", "[EMAIL_ADDRESS_1]"],
])("a bare question gets no saved context: %o", async (body, purpose, sent) => {
  const user = await scene.newUser();
  await user.post("/v1/account/preferences", { system_prompt: "I keep geese." });
  // Hands over the keys, which the bare request below does not name and takes from memory.
  await user.ask();
  scene.vendors.answerNext("Done.");
  const reply = await user.post("/v1/orchestrate", { prompt: "ada@example.org", ...body });
  expect(reply.body).toMatchObject({ answer: "Done.", content: "Done." });
  // The saved instructions and the earlier question are absent, and the address is hidden although
  // the user has not asked for it. Both kinds of request set the redaction themselves.
  expect(scene.lastQuestion()).toMatchObject({ system: "", turns: [{ content: sent }] });
  expect(user.listCalls().at(-1)).toMatchObject({ purpose });
});

test("a second look checks the answer that is shown, and writes no new one", async () => {
  const user = await scene.newUser();
  await user.ask();
  scene.vendors.answerNext(
    '{"verdict": "low", "score": 20, "claims": [{"text": "Geese bark.", "status": "contradicted"}]}',
  );
  // No stream and no keys along with a full check: that combination marks a second look. With
  // either of them it would count as an ordinary chat turn and get a new answer.
  const again = { prompt: "Do geese bark?", answer: "Geese bark.", mode: "single", verify_level: "full" };
  expect((await user.post("/v1/orchestrate", again)).body.verification).toMatchObject({
    verdict: "low",
    claims: [{ status: "contradicted" }],
  });
  // Leaves out the opening question. What remains has to be exactly one call, the check, and it
  // has to contain the answer that is being judged.
  expect(scene.vendors.questions.slice(1)).toMatchObject([{ raw: expect.stringContaining("Geese bark.") }]);
});

test.each(["/v1/threads/s1", "/v1/auth/me"])(
  "an answer that comes after DELETE %s leaves no trace of its conversation",
  async (path) => {
    const user = await scene.newUser();
    const blob = JSON.stringify({ messages: [{ role: "user", content: "What is it?" }] });
    await user.post("/v1/sync/upload", { conversationId: "s1", tool: "dw-web", blob });
    // Set to the promise's `resolve` below. The vendor holds its answer back until then, so the
    // deletion falls surely between the question and the answer.
    let goOn = () => {};
    scene.vendors.answerNext({
      text: "A boat.",
      holdUntil: new Promise<void>((resolve) => (goOn = resolve)),
    });
    const files = {
      attachment_memory: true,
      attachments: [attachment("notes.md", "text/plain", "Twelve geese")],
    };
    const answer = user.ask(files);
    // The deletion must not come before the vendor has been asked, or there would be no late
    // answer to test.
    await vi.waitUntil(() => scene.vendors.questions.length > 0, { timeout: 60_000 });
    await user.delete(path, { confirm: "DELETE" });
    goOn();
    expect((await answer).body.answer).toBe("A boat.");
    // Looks for any row of the account. Filtering the tables with it gives their names, so a
    // failure shows where something was left behind.
    const isLeft = (table: string) =>
      scene.cloud.db.prepare(`SELECT 1 FROM ${table} WHERE account_id = ?`).get(user.id) !== undefined;
    expect(["attached_texts", "conversation_turns", "turn_notes", "readable_turns"].filter(isLeft)).toEqual(
      [],
    );
  },
);

test("the figures of a question that is asked again stand at its own place, whatever goes along with it", async () => {
  const user = await scene.newUser();
  // The index counts messages, and a question and its answer make two. The positions 0, 2 and 4
  // are therefore the turns 0, 1 and 2 in the history.
  for (const turn_idx of [0, 2, 4]) await user.ask({ turn_idx });
  const { body } = await user.get("/v1/sync/conversation/s1/snapshots");
  expect(body.snapshots).toMatchObject([{ turn_index: 0 }, { turn_index: 1 }, { turn_index: 2 }]);
});

test("the first saved answer after private ones has its own figures in the history", async () => {
  const user = await scene.newUser();
  await user.ask({ turn_idx: 0 });
  const context = ["user", "assistant"].map((role) => ({ role, content: "In private" }));
  // The two private messages go along as context but were never saved, so the index is still 0.
  // Counted by the length of the context, the figures would land at turn 1; here they have to
  // replace those of the first question.
  await user.ask({ turn_idx: 0, context, prompt_options: { model_pin: "openai:gpt-6-luna" } });
  const { body } = await user.get("/v1/sync/conversation/s1/snapshots");
  expect(body.snapshots).toMatchObject([{ turn_index: 0, model: "openai:gpt-6-luna" }]);
});

test("only what the user's own key has paid passes for that in the history", async () => {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/teams", { name: "Farm" })).body.team;
  await user.post(`/v1/teams/${id}/keys/openai`, { key: `${TEST_KEY}-team` });
  scene.vendors.localModels.push({ name: "qwen3:8b" });
  // Three sources in turn: the user's own key, the team's key because the user sends none, and a
  // local model that needs no key. They appear as byok, managed and without a mode.
  await user.ask({ turn_idx: 0 });
  await user.ask({ turn_idx: 2, endpoints: {} });
  await user.ask({ turn_idx: 4, endpoints: {}, prompt_options: { model_pin: "ollama:qwen3:8b" } });
  const { body } = await user.get("/v1/sync/conversation/s1/snapshots");
  const modes = body.snapshots.map(({ call_mode }: { call_mode?: string }) => call_mode);
  expect(modes).toEqual(["byok", "managed", undefined]);
});

test("a model is told what stands for a phone number that is hidden from it, and of none where there is none", async () => {
  const user = await scene.newUser();
  // Just the part of the note that follows the placeholder, so that the same text fits both
  // numbers below.
  const TOLD = "and its like stand for phone numbers that are hidden from you";
  await user.ask({ prompt: "Make a WhatsApp link for [PHONE_001]" });
  expect(scene.lastQuestion().raw).toContain(`[PHONE_001] ${TOLD}`);
  // The number stands in an earlier message and not in the new question, which refers to it. The
  // note has to be given all the same.
  const context = [
    { role: "user", content: "Mrs Keller has [PHONE_002]" },
    { role: "assistant", content: "Noted." },
  ];
  await user.ask({ session_id: "s2", context, prompt: "And in international format?" });
  expect(scene.lastQuestion().raw).toContain(`[PHONE_002] ${TOLD}`);
  // A question about phone numbers without a placeholder. The note would only confuse the model,
  // so it has to be absent.
  await user.ask({ session_id: "s3", prompt: "Which town has the area code 0341?" });
  expect(scene.lastQuestion().raw).not.toContain(TOLD);
});

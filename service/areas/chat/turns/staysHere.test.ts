/** What a model on this computer has answered reaches no vendor, whoever sends it on and whatever keys there are. */
import { beforeEach, expect, test } from "vitest";
import { DUZADODUDUV_STRATEGY_ID } from "#common/chat/research.ts";
import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { createFactEngine } from "../../../services/memories/learning/factEngine.ts";
import { readOwnWords } from "../../../services/memories/learning/ownWords.ts";
import { createRecall } from "../../../services/recall/recall.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { createMemoryTools } from "../../mcp/tools.ts";
import { remember } from "../../memory/testing/memories.ts";
import { attachment, type ChatUser, keysFor, setUpChatScene } from "../testing/chatScene.ts";

const scene = setUpChatScene();
beforeEach(() => {
  // The capabilities name no way to read pictures, which the picture test further down relies on
  // for its refusal. Tests that need a second model here push their own.
  scene.vendors.localModels.push({ name: "qwen3:8b", capabilities: ["completion", "tools"] });
});

/**
 * This word marks the chat. listReaders finds a leak by looking for it in the raw questions, so a
 * prompt that a vendor may receive must not contain it. The check of the account's stores repeats
 * it in a regular expression, which has to change along with it.
 */
const NAME = "Zorblax";
const FIRST = `My sister's boat is called ${NAME}. Which paint suits ${NAME}?`;
/**
 * Neither turn says who answered. A request that carries this context therefore doesn't tell by
 * itself that the answer came from here; that has to come from the service's records, an upload or
 * answered_here.
 */
const CONTEXT = [
  { role: "user", content: FIRST },
  { role: "assistant", content: `Blue suits ${NAME}.` },
];
const EVERY_KEY = keysFor(...KEY_VENDOR_IDS.filter((vendor) => vendor !== "azure"));
/**
 * No session_id is given here, as beginHere gives none, so this goes on with the same chat. Tests
 * that want another chat pass an id such as "s2".
 */
const GO_ON = { prompt: `And red for ${NAME}?`, context: CONTEXT, endpoints: EVERY_KEY };
/**
 * Both turns get the vendor, the question as well as the answer. The id is fixed, so a second
 * upload with another vendor tells a new story about the same chat: first "ollama:chosen", then
 * "openai:chosen".
 */
const upload = (user: ChatUser, vendor: string) =>
  uploadConversation(user, {
    id: "s1",
    title: `About ${NAME}`,
    record: { messages: CONTEXT.map((message) => ({ ...message, vendor, model: `${vendor}:chosen` })) },
  });

/** Whom the questions with the conversation's words went to. */
const listReaders = () => [
  ...new Set(scene.vendors.questions.filter(({ raw }) => raw.includes(NAME)).map(({ model }) => model)),
];

/**
 * FIRST already contains the name, so listReaders gives ["qwen3:8b"] as soon as this returns.
 * Tests either expect that one entry or empty the recorded questions before they go on. The
 * headers apply to this first question alone; a later one has to bring its own.
 */
async function beginHere(headers: Record<string, string> = {}): Promise<ChatUser> {
  const user = await scene.newUser();
  // With no endpoints there is no vendor key to answer with, which leaves the local model.
  const { body } = await user.ask({ prompt: FIRST, endpoints: {} }, headers);
  // Without this check a test could pass although its chat had never been answered here.
  expect(body.vendor).toBe("ollama");
  // From now on the account has every vendor's key.
  await user.post("/v1/byok/lend", { endpoints: EVERY_KEY });
  return user;
}

const sayIn = (conversationId: string, text: string) => ({
  ...{ conversationId, tool: "dw-web", projectId: null, at: scene.cloud.clock.now },
  ...{ text, words: readOwnWords(text) },
});
/**
 * The model's reply has to be set before the engine runs, since the engine reads the fact out of
 * it. The quote doubles as the message's whole text, so the fact cites words that were really
 * said. The vendor is the one that does the learning, and the conversation id ties the fact to its
 * chat.
 */
const learn = (user: ChatUser, vendor: "ollama" | "openai", conversationId: string, quote: string) => {
  const fact = { text: quote, quote, kind: "fact", confidence: 0.95, sensitive: false };
  scene.vendors.learn(() => JSON.stringify(fact));
  const said = sayIn(conversationId, quote);
  return scene.cloud.use(createFactEngine).learn({ accountId: user.id, vendor, messages: [said] });
};

const PRIVATE = { "X-DW-Privacy-Mode": "private" };
const INCOGNITO = { "X-DW-Privacy-Mode": "incognito" };
/**
 * The flag tells this pin apart from a model picked for the question. A bare model_pin does take
 * the chat to a vendor, as the picture test shows; one marked default_pin or standing_pin must
 * not.
 */
const DEFAULT = { model_pin: `openai:${GPT}`, default_pin: true };

// Every row sends text with the name in it, as its prompt, its context or the answer to be
// checked, so a vendor asked by any of these ways would show up among the readers.
test.each<[string, (user: ChatUser) => Promise<unknown>]>([
  ["the next answer", (user) => user.ask(GO_ON)],
  ["auto", (user) => user.ask({ ...GO_ON, mode: "auto" })],
  ["a default model", (user) => user.ask({ ...GO_ON, prompt_options: DEFAULT })],
  [
    "the model of the settings",
    (user) => user.ask({ ...GO_ON, prompt_options: { model_pin: `openai:${GPT}`, standing_pin: true } }),
  ],
  ["a preferred vendor", (user) => user.ask({ ...GO_ON, prefs_override: { preferred_vendor: "openai" } })],
  [
    "the fallback after a failure",
    (user) =>
      user.ask({
        ...GO_ON,
        prompt_options: { model_pin: "openrouter:openrouter/free", default_pin: true },
        prefs_override: { __forced_model: "openrouter:openrouter/free" },
      }),
  ],
  ["several answers", (user) => user.ask({ ...GO_ON, mode: "compare" })],
  ["the service's own check", (user) => user.ask({ ...GO_ON, verify_level: "full" })],
  [
    "a check on request",
    (user) => user.ask({ prompt: FIRST, answer: `Blue, for ${NAME}.`, verify_level: "full", mode: "single" }),
  ],
  [
    "the comparison with other models",
    (user) =>
      user.post("/v1/research", {
        session_id: "s1",
        prompt: FIRST,
        context: CONTEXT,
        models: [`openai:${GPT}`],
        answer: { text: `Blue, for ${NAME}.`, model: "ollama:qwen3:8b" },
      }),
  ],
  [
    "a prepared prompt",
    (user) => user.post("/v1/primary/prepare", { session_id: "s1", prompt: FIRST, rephrase_mode: "full" }),
  ],
  [
    "a refined prompt",
    (user) => user.post("/v1/prompt/enhance", { session_id: "s1", text: FIRST, operation: "improve" }),
  ],
  ["a command", (user) => user.ask({ prompt: FIRST, purpose: "command_resolution" })],
])("%s asks no vendor", async (_, send) => {
  const user = await beginHere();
  await send(user);
  // The first question put qwen3:8b on the list, and the set keeps it once however often it is
  // asked again. One vendor's question with the name would add a second entry and fail the row.
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test.each(["picked", "standing", "default"])(
  "in a new chat, several answers come from here too where a model here is %s",
  async (how) => {
    // Several answers need a second model here. With qwen3:8b alone the vendors are offered
    // instead, as a later test shows.
    scene.vendors.localModels.push({ name: "llama3.2:3b" });
    const user = await scene.newUser();
    // The key is built from the row: "standing" gives standing_pin: true, "default" gives
    // default_pin: true.
    const pin = { model_pin: "ollama:qwen3:8b", [`${how}_pin`]: true };
    await user.ask({ prompt: FIRST, mode: "compare", endpoints: EVERY_KEY, prompt_options: pin });
    // Sorted, because the order in which the models are asked doesn't matter here.
    expect(listReaders().sort()).toEqual(["llama3.2:3b", "qwen3:8b"]);
  },
);

test.each<[string, string, object]>([
  ["review", "/v1/orchestrate", { strategy_id: DUZADODUDUV_STRATEGY_ID, mode: "strategy", prompt: FIRST }],
  ["debate", "/v1/devezezaze/debate", { question: FIRST, envelope: { maxRounds: 1 } }],
  [
    "debate that requires one of its models",
    "/v1/devezezaze/debate",
    { question: FIRST, envelope: { maxRounds: 1, requiredModels: ["llama3.2:3b"] } },
  ],
])("a %s asks no vendor where the answer model is on this computer", async (_, path, body) => {
  scene.vendors.localModels.push({ name: "llama3.2:3b" });
  const user = await scene.newUser();
  // The requests below name no answer model, so this saved preference is what ties them to this
  // computer, while the lent keys make the vendors available.
  const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
  await user.post("/v1/account/preferences", { default_model });
  await user.post("/v1/byok/lend", { endpoints: EVERY_KEY });
  // A refused request would ask no vendor either, so the run has to succeed before the list of
  // readers means anything.
  expect((await user.post(path, body)).status).toBe(200);
  expect(listReaders().sort()).toEqual(["llama3.2:3b", "qwen3:8b"]);
});

test("a rewritten answer asks no vendor", async () => {
  const user = await scene.newUser();
  // The rewrite request carries just a message id and an instruction. The name must be in the
  // stored answer for a leak of that answer to be visible.
  scene.vendors.answerNext(`Blue suits ${NAME}.`);
  const { body } = await user.ask({ prompt: FIRST, endpoints: {} });
  await user.post("/v1/byok/lend", { endpoints: EVERY_KEY });
  await user.post("/v1/chat/reformat", { message_id: body.message_id, instruction: "shorten" });
  // One question for the answer and one for its rewriting: this proves that a model did the
  // rewriting, and the next line that it was the local one.
  expect(scene.vendors.questions).toHaveLength(2);
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test.each([
  ["private", PRIVATE],
  ["incognito", INCOGNITO],
])("a chat in %s mode stays here too", async (_, headers) => {
  const user = await beginHere(headers);
  await user.ask(GO_ON, headers);
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test("a chat that the service has no record of stays here at its client's word", async () => {
  const user = await scene.newUser();
  // Nothing was asked or uploaded before, so answered_here is the sole sign that the context came
  // from a local model. The one reader is the model that answers this very question.
  await user.ask({ ...GO_ON, answered_here: true });
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test("a chat of the window, which names the model without its vendor, goes on with the same model", async () => {
  // Placed ahead of qwen3:8b, so that simply taking the first local model would go on with the
  // wrong one and fail the test.
  scene.vendors.localModels.unshift({ name: "another" });
  const user = await scene.newUser();
  const answer = { role: "assistant", content: "Blue.", vendor: "ollama", model: "qwen3:8b" };
  await uploadConversation(user, { id: "s1", record: { messages: [CONTEXT[0], answer] } });
  await user.ask(GO_ON);
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test("its words and what memory has learned from it go along with no vendor's question, until one has answered it", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  await uploadConversation(user, { id: "s3" });
  expect((await learn(user, "ollama", "s1", `My sister's boat is called ${NAME}.`)).stored).toBe(1);
  // A vendor learns from a different chat on the same subject. That is when the fact already known
  // about the boat could be shown to it for comparison.
  await learn(user, "openai", "s3", "My sister's boat is called Pelican.");
  // The match also fixes the length: one learning question held the name, and ollama got it. The
  // vendor's question about Pelican was sent without it.
  expect(scene.vendors.learning.filter(({ raw }) => raw.includes(NAME))).toMatchObject([
    { vendor: "ollama" },
  ]);
  scene.vendors.learn(() => "");
  await scene.cloud.use(createRecall).settle();
  // beginHere left a local reader on the list. Once it is emptied, an empty result means that no
  // model at all was given the name.
  scene.vendors.questions.length = 0;

  // The prompt asks for the name without saying it, so the name can reach a question only through
  // recall or memory.
  const elsewhere = {
    session_id: "s2",
    prompt: "What is my sister's boat called, and which paint suits it?",
    prompt_options: { inject_context: true, apply_memory: true },
  };
  await user.ask({ ...elsewhere, endpoints: EVERY_KEY });
  // A question did go out, so the empty list of readers below comes from words held back and not
  // from a request that was refused.
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);

  // The same chat is now recorded as answered by a vendor, and the same question may bring its
  // words along. This counterpart also shows that they can be found, without which the empty list
  // above would prove little.
  await upload(user, "openai");
  await scene.cloud.use(createRecall).settle();
  await user.ask({ ...elsewhere, endpoints: EVERY_KEY });
  expect(listReaders()).toHaveLength(1);
});

test("a vendor that was asked aside gets its words with no later question, also where the page could not save that", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  // Asked in the same chat, but without the name and without context. The conversation isn't
  // uploaded again afterwards, so the saved copy still shows local answers alone.
  const aside = { prompt: "Which paint lasts?", prompt_options: { model_pin: `openai:${GPT}` } };
  expect((await user.ask({ ...aside, endpoints: EVERY_KEY })).body.vendor).toBe("openai");
  await scene.cloud.use(createRecall).settle();

  const prompt_options = { inject_context: true, apply_memory: true };
  const prompt = "What is my sister's boat called, and which paint suits it?";
  await user.ask({ session_id: "s2", prompt, prompt_options, endpoints: EVERY_KEY });
  // The three are the first question, the one aside and the one in the new chat. Just the first
  // contained the name, hence the single local reader.
  expect(scene.vendors.questions).toHaveLength(3);
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

test("what memory keeps of a deleted chat goes along with no vendor's question", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  await learn(user, "ollama", "s1", `My sister's boat is called ${NAME}.`);
  // The fact outlives the chat it was learned from. Where it came from must still be known when
  // the conversation can no longer be looked up.
  await user.delete("/v1/threads/s1");
  await scene.cloud.use(createRecall).settle();
  scene.vendors.questions.length = 0;

  const prompt_options = { inject_context: true, apply_memory: true };
  const prompt = "What is my sister's boat called?";
  await user.ask({ session_id: "s2", prompt, prompt_options, endpoints: EVERY_KEY });
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);
});

test("no store of the account hands them to a vendor, whoever reads it", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  await learn(user, "ollama", "s1", `My sister's boat is called ${NAME}.`);
  const messages = CONTEXT.map((message) => ({ ...message, vendor: "ollama", model: "ollama:qwen3:8b" }));
  // Begun with another assistant, and gone on with here.
  await uploadConversation(user, { id: "imported", tool: "chatgpt", title: FIRST, record: { messages } });
  // Begun in private, after which it is named.
  const smart = { question: "Which paint suits my sister's boat?", answer: "Blue paint suits her boat." };
  // The opening question is marked private and names no model, while the turns after it were
  // answered by a vendor and don't hold the name. The later answer must not release the opening or
  // the title made from it.
  const begun = { role: "user", content: FIRST, _privacy: "private" };
  const wentOn = [
    { role: "user", content: smart.question },
    { role: "assistant", content: smart.answer, vendor: "openai", model: GPT },
  ];
  await uploadConversation(user, { id: "private", title: FIRST, record: { messages: [begun, ...wentOn] } });
  await scene.cloud.use(createRecall).settle();
  scene.vendors.learn(() => "");
  // Both lists hold the name from the steps above and would fail the first reader if they were
  // kept.
  scene.vendors.questions.length = 0;
  scene.vendors.learning.length = 0;

  const question = "What is my sister's boat called, and which paint suits it?";
  // As the agent's scripted reply, this makes it look into memory, so that what memory returns can
  // end up in its next question.
  const lookUp = JSON.stringify({ tool: "read_context_memory", input: { query: question } });
  const yaml = `meta: { tesk: "0.3.0", kind: routine, id: "@me/boats", version: "0.1.0" }
schedule: { cron: "0 9 * * *", timezone: UTC }
inputs: [{ type: memory, query: "${question}" }]
prompt: What is new?`;
  // The readers leak in two ways: some make the service ask a model, others return what they found
  // to the caller. Each gives back its result so that the loop can check both. Those that pass no
  // endpoints rely on the keys lent in beginHere.
  const readers: Record<string, () => Promise<unknown>> = {
    "another chat": () => user.ask({ session_id: "s2", prompt: question, endpoints: EVERY_KEY }),
    "several models": () => user.ask({ session_id: "s4", prompt: question, mode: "council" }),
    "a debate": () =>
      user.post("/v1/devezezaze/debate", {
        ...{ question, strategy: "manual", maxRounds: 1, contextLayers: ["memory", "history"] },
        participants: [{ id: `openai:${GPT}` }, { id: `openai:${GPT}` }],
      }),
    async "an agent"() {
      scene.vendors.answerNext(lookUp);
      return user.post("/v1/agents/run", { goal: "Look after the boats" });
    },
    async "a routine"() {
      const { id } = (await user.post("/v1/routines/import", { yaml })).body.routine;
      return user.post(`/v1/routines/${id}/run-now`);
    },
    "a program's search": () =>
      scene.cloud
        .use(createMemoryTools)
        .call("search_history", { accountId: user.id, program: "editor" }, { query: question }),
    "a program's summary": () =>
      scene.cloud.use(createMemoryTools).call("read_context", { accountId: user.id, program: "editor" }, {}),
    "the window's questions": () => user.post("/v1/tesk/memory/recall", { question, project_id: null }),
    async "the reading of imports"() {
      await user.post("/v1/tesk/memory/learning/imports", { tool: "chatgpt", vendor: "openai" });
      const read = async () => (await user.get("/v1/tesk/memory/learning")).body.reading;
      // The reading goes on after the request has returned. Without waiting for "done", the loop
      // would look before the learning questions were sent.
      await expect.poll(read).toMatchObject({ state: "done" });
    },
  };
  // The readers run one after another for the same user, and the recorded questions aren't emptied
  // between them. A leak therefore shows at the first reader that causes it, whose name is the
  // message of the failure.
  for (const [name, read] of Object.entries(readers)) {
    const handedOut = await read();
    const sent = [...scene.vendors.questions, ...scene.vendors.learning].map(({ raw }) => raw);
    // The question doesn't contain the name, so an echo of it can't match. The second alternative
    // catches a reader whose request was turned down as malformed and which would otherwise pass
    // without having read anything.
    expect(JSON.stringify([handedOut, sent]), name).not.toMatch(/Zorblax|invalid_request/);
  }
});

test("what memory has learned from it stays here, also once its user has mended its spelling", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  const text = `My sisters boat is called ${NAME}`;
  const fact = { text, quote: text, kind: "fact", confidence: 1, sensitive: false, relation: "new" };
  scene.vendors.learn(() => JSON.stringify(fact));
  const said = sayIn("s1", text);
  await scene.cloud.use(createFactEngine).learn({ accountId: user.id, vendor: "ollama", messages: [said] });
  const [memory] = (await user.get("/v1/tesk/memory?status=active")).body.memories;
  const correction = { intent: "correction", target_memory_id: memory.id };
  // The same id means that the entry was corrected in place. The new text is the user's own
  // wording, yet it still has to count as coming from the local chat.
  expect(await remember(user, `My sister's boat is called ${NAME}`, correction)).toBe(memory.id);
  scene.vendors.questions.length = 0;

  await user.ask({ session_id: "s2", prompt: "What is my sister's boat called?", endpoints: EVERY_KEY });
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);
});

test.each([
  ["waits for a decision", undefined],
  ["was approved", "approve"],
])("a correction from it that %s goes along with no vendor's question", async (_, decision) => {
  const user = await beginHere();
  await upload(user, "ollama");
  const memoryId = await remember(user, "My sister's boat is called Pelican");
  const text = `My sister's boat is called ${NAME}`;
  const fact = { text, quote: text, kind: "fact", confidence: 1, sensitive: false };
  // The reply marks the fact as contradicting what is already known, which leads to a review
  // instead of a plain new memory.
  scene.vendors.learn(() => JSON.stringify({ ...fact, known: 1, relation: "contradicts" }));
  const said = sayIn("s1", text);
  await scene.cloud.use(createFactEngine).learn({ accountId: user.id, vendor: "ollama", messages: [said] });
  const [review] = (await user.get("/v1/tesk/memory/reviews")).body.reviews;
  // Makes sure that the correction is aimed at the Pelican entry, so that approving it really puts
  // the name in that entry's place.
  expect(review.candidate.targetMemoryId).toBe(memoryId);
  // The first row has no decision and leaves the review open; the second approves it before the
  // question is asked.
  if (decision) await user.post(`/v1/tesk/memory/reviews/${review.id}/decision`, { decision });
  scene.vendors.questions.length = 0;

  await user.ask({ session_id: "s2", prompt: "What is my sister's boat called?", endpoints: EVERY_KEY });
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);
});

test("where the local model can't go on, its user is asked, and a picked model gets the chat", async () => {
  const user = await beginHere();
  const picture = { ...GO_ON, attachments: [attachment("boat.png", "image/png", "PNG")] };
  const { status, body } = await user.ask(picture);
  expect([status, body.error]).toEqual([403, "stays_here"]);
  expect(body.message).toMatch(/nothing of it was sent.*cannot read/);
  const { kind, target } = body.action.primary;
  // The list still holds just the first question's reader, so the refusal came before the picture
  // or the chat went anywhere.
  expect([kind, listReaders()]).toEqual(["pick_model", ["qwen3:8b"]]);

  // The offered target is sent back as a bare pin, which counts as the user's choice. Its form is
  // vendor, colon, model, so the part before the first colon is the vendor expected to answer.
  const sent = await user.ask({ ...picture, prompt_options: { model_pin: target } });
  expect(sent.body.vendor).toBe(target.split(":")[0]);
  // It has left by its user's choice, so the next question may go on there.
  expect((await user.ask(GO_ON)).body.vendor).not.toBe("ollama");

  scene.vendors.localModels.length = 0;
  scene.cloud.use(createServersModels).forget();
});

test("who wants several answers in a chat of the only model here is offered the vendors", async () => {
  const user = await beginHere();
  // Both the pin and the preference point to ollama, yet one local model can't give several
  // answers. The offer must lead away from it, or the user would come back to the same refusal.
  const { body } = await user.ask({
    ...{ ...GO_ON, mode: "compare" },
    prompt_options: { model_pin: "ollama:qwen3:8b" },
    prefs_override: { preferred_vendor: "ollama" },
  });
  expect(body.action.primary).toMatchObject({
    kind: "pick_model",
    target: expect.not.stringMatching(/^ollama/),
  });
});

test.each([
  ["the next answer", GO_ON],
  ["another chat", { prompt: "Which paint suits my sister's boat?", session_id: "s2", endpoints: EVERY_KEY }],
])("%s gives a vendor nothing that came after a question that it was asked once", async (_, next) => {
  const user = await beginHere();
  const [here, vendors] = [
    { vendor: "ollama", model: "ollama:qwen3:8b" },
    { vendor: "openai", model: `openai:${GPT}` },
  ];
  // The vendor gave the last answer, but to a repeat of q1. What it was asked reaches no further
  // than that question, so the turns with the name in between are still unknown to it, although
  // they stand before its answer.
  const messages = [
    { id: "q1", role: "user", content: "Do boats need paint?" },
    { role: "assistant", content: "Yes.", ...here },
    ...[CONTEXT[0], { ...CONTEXT[1], ...here }],
    { id: "q3", role: "user", content: "Do boats need paint?", repeats: "q1" },
    { role: "assistant", content: "They do.", ...vendors },
  ];
  // Really asks the vendor the repeated question, so the service has seen this exchange itself and
  // needn't rely on the upload for it. The prompt leaves the name out.
  await user.ask({
    prompt: "Do boats need paint?",
    endpoints: EVERY_KEY,
    prompt_options: { model_pin: `openai:${GPT}` },
  });
  await uploadConversation(user, { id: "s1", record: { messages } });
  await user.ask(next);
  expect(listReaders()).toEqual(["qwen3:8b"]);
});

const LOCAL = { model: "ollama:qwen3:8b" };

// In the first row the local answer is cut off and names its model but no vendor. In the second
// there is no local answer at all: the mark sits on the question, and the last finished answer is
// a vendor's. Judging a chat by its last complete answer would miss both.
test.each<[string, object[]]>([
  ["was stopped", [CONTEXT[0] as object, { role: "assistant", content: "Blue", canceled: true, ...LOCAL }]],
  [
    "never began",
    [
      { role: "user", content: "Do boats need paint?" },
      { role: "assistant", content: "Yes.", vendor: "openai", model: `openai:${GPT}` },
      { ...CONTEXT[0], ...LOCAL },
    ],
  ],
])("a chat whose local answer %s goes along with no vendor's question", async (_, messages) => {
  const user = await scene.newUser();
  await uploadConversation(user, { id: "s1", record: { messages } });
  await user.ask({ session_id: "s2", prompt: "Which paint suits my sister's boat?", endpoints: EVERY_KEY });
  // This user has asked nothing before, so the count needs no emptying first.
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);
});

test("what was withdrawn of it is named to no vendor that goes on with another chat", async () => {
  const user = await beginHere();
  await upload(user, "ollama");
  const quote = `My sister's boat is called ${NAME}, after our late aunt.`;
  await learn(user, "ollama", "s1", quote);
  // Read straight from the table, which holds the one fact learned above.
  const id = scene.cloud.db.prepare("SELECT id FROM memories").pluck().get() as string;
  await user.patch(`/v1/tesk/memory/${id}`, { action: "expire" });
  scene.vendors.questions.length = 0;
  const context = [
    { role: "user", content: "Draft a note to my sister." },
    { role: "assistant", content: "Dear sister, how is the boat?" },
  ];
  // The other chat says that it used this memory, which is when a model could be told what has
  // been withdrawn since. The bare pin makes sure that a vendor is the one asked, and neither the
  // prompt nor the context holds the name.
  const prompt_options = { used_memory_ids: [id], model_pin: `openai:${GPT}` };
  await user.ask({ session_id: "s2", prompt: "Shorter.", context, prompt_options, endpoints: EVERY_KEY });
  expect(scene.vendors.questions).toHaveLength(1);
  expect(listReaders()).toEqual([]);
});

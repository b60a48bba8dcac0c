/*
 * Runs whole turns through conductTurn against test vendors that are started once, and checks both
 * what a turn returns and what the vendors received. The function that answers for them looks at
 * two shared sets and at the questions recorded so far, so a test steers a model by its id and
 * knows its answers by their numbers. Sets and records are emptied before each test, which lets
 * the counts begin at 1 again. Answers queued with answerNext are given out before that
 * function's.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import type { VendorId } from "#common/vendors.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { withCutNote } from "../vendors/stopReasons.ts";
import { type ReceivedQuestion, startTestVendors, TEST_KEY } from "../vendors/testing/testVendors.ts";
import type { Candidate } from "./askModels.ts";
import { conductTurn, type RunMode } from "./chatModes.ts";

/** Models that cannot answer at the moment. */
const silent = new Set<string>();
/** Models that take the question and never answer. */
const hanging = new Set<string>();
let vendors: Awaited<ReturnType<typeof startTestVendors>>;

/** Every answer names the model and numbers its questions, so that a later question shows what it was given. */
const answerOf = (model: string, count: number) => `${model} says ${count}`;
/**
 * Hanging is looked at before silent. The question being answered is already among the recorded
 * ones, so a model's first answer ends in 1, not 0.
 */
function answer({ model }: ReceivedQuestion) {
  if (hanging.has(model)) return new Promise<never>(() => {});
  if (silent.has(model)) return { status: 503 };
  return answerOf(model, vendors.questions.filter((question) => question.model === model).length);
}

beforeAll(async () => {
  vendors = await startTestVendors(answer);
});
// Runs once the module has been evaluated, so it can use a, b and c although they are declared
// further down. The three ids are added after the reset, as models that their vendors have at the
// moment.
beforeEach(() => {
  silent.clear();
  hanging.clear();
  vendors.reset();
  for (const { connection, modelId } of [a, b, c])
    vendors.liveModels[connection.vendor as "openai"].push(modelId);
});
afterAll(() => vendors.stop());

const candidate = (vendor: VendorId, modelId: string): Candidate => ({
  connection: { vendor, credential: TEST_KEY },
  modelId,
});
const [a, b, c] = [candidate("openai", "A"), candidate("anthropic", "B"), candidate("google", "C")];
/**
 * Options are spread last, so a test can replace the prompt, the messages or the three candidates.
 */
const run = (mode: RunMode, options: object = {}) =>
  conductTurn({
    prompt: "Why?",
    messages: [],
    mode,
    candidates: [a, b, c],
    origins: vendors.origins,
    ...options,
  });
/**
 * The newest turn of the newest question, whichever model it went to. Where a mode asks several
 * models, this is what the author of the final answer was given.
 */
const lastQuestion = () => vendors.questions.at(-1)?.turns.at(-1)?.content ?? "";

/** Mode, the stages in order with the model of each, the answer, and what its author was given to read. */
const cases: [RunMode, string[], string, string[]][] = [
  ["single", ["Answer A"], "A says 1", ["Why?"]],
  [
    "council",
    ["Advise A", "Advise B", "Advise C", "Combine A"],
    "A says 2",
    ["A says 1", "B says 1", "C says 1"],
  ],
  [
    "ensemble",
    ["Draft A", "Draft B", "Draft C", "Combine A"],
    "A says 2",
    ["A says 1", "B says 1", "C says 1"],
  ],
  [
    "debate",
    ["Propose A", "Object B", "Reply A", "Judge C"],
    "C says 1",
    ["A says 1", "B says 1", "A says 2"],
  ],
  ["drift", ["Draft A", "Critique B", "Refine A"], "A says 2", ["A says 1", "B says 1"]],
  ["pipeline", ["Plan A", "Carry out B", "Check C"], "C says 1", ["B says 1"]],
];

test("a chat that goes on begins as at its last question, so that the vendor's cache knows it again", async () => {
  const pdf = { name: "barn.pdf", mediaType: "application/pdf", base64: "JVBERi0xLjc=", isEarlier: true };
  await run("single", {
    candidates: [candidate("anthropic", "claude-sonnet-5-6")],
    ...{ system: "Be kind.", material: "It rains.", files: [pdf], prompt: "How old?" },
    messages: [
      { role: "user", content: "What is it?" },
      { role: "assistant", content: "A barn." },
    ],
  });
  // The earlier file moves to the first message and the material waits until the new question, so
  // all before that repeats word for word. toMatchObject ignores further properties but wants
  // arrays of equal length, so an extra message or part would fail here.
  expect(vendors.questions.at(-1)?.body).toMatchObject({
    system: "Be kind.",
    messages: [
      { content: [{ type: "document" }, { text: "What is it?" }] },
      { content: [{ text: "A barn.", cache_control: { type: "ephemeral" } }] },
      { content: [{ text: "<context>\nIt rains.\n</context>\n\nHow old?" }] },
    ],
  });
});

test("of several files, the model is told the names in the order in which it sees them", async () => {
  const file = (name: string, isEarlier = false) => ({
    name,
    isEarlier,
    mediaType: "application/pdf",
    base64: "JVBERi0xLjc=",
  });
  const asked = {
    candidates: [candidate("anthropic", "claude-sonnet-5-6")],
    files: [file("Lease new.pdf"), file("Lease old.pdf", true)],
  };
  // Without earlier messages there is no beginning to move the old file to, so both files stay
  // with the question in the order given.
  await run("single", { ...asked, prompt: "What has changed?" });
  expect(lastQuestion()).toContain("“Lease new.pdf”, “Lease old.pdf”");
  const messages = [
    { role: "user", content: "What is it?" },
    { role: "assistant", content: "A lease." },
  ];
  // The earlier one stands at the conversation's beginning.
  await run("single", { ...asked, messages, prompt: "And now?" });
  expect(lastQuestion()).toContain("“Lease old.pdf”, “Lease new.pdf”");
  // One name alone tells nothing apart, so no note is added and the question arrives bare.
  await run("single", { ...asked, files: [file("Lease new.pdf")], prompt: "How long is it?" });
  expect(lastQuestion()).toBe("How long is it?");
  const twice = (one: ReturnType<typeof file>) => ({
    ...asked,
    messages,
    files: [one, one],
    prompt: "How long is it?",
  });
  // Here the set of names has one member too, but the second PDF follows an earlier one of the
  // same name and may be its new version, which is enough for the note.
  await run("single", twice(file("Lease.pdf", true)));
  expect(lastQuestion()).toContain("“Lease.pdf”, “Lease.pdf”. Of PDFs with one name, the last came last");
  // The same pair as pictures gets no note, since only PDFs count as versions of each other.
  await run("single", twice({ ...file("image.jpg", true), mediaType: "image/jpeg" }));
  expect(lastQuestion()).toBe("How long is it?");
});

test.each(cases)("%s", async (mode, stages, content, given) => {
  const turn = await run(mode);
  // A detail reads like "OpenAI · A", so the part after the dot is the model's name.
  expect(turn.stages.map(({ label, detail }) => `${label} ${detail.split(" · ")[1]}`)).toEqual(stages);
  expect(turn.stages.every(({ status }) => status === "completed")).toBe(true);
  expect(turn).toMatchObject({ mode, content });
  // One answered call for each stage: nothing was asked twice or outside the trace.
  expect(turn.calls).toHaveLength(stages.length);
  for (const text of ["Why?", ...given]) expect(lastQuestion()).toContain(text);
});

test("compare sets every answer apart under its model's name, and a failed model gets a line", async () => {
  silent.add("B");
  const { content, vendor } = await run("compare");
  expect(content.split("\n\n---\n\n")).toEqual([
    "**OpenAI · A**\n\n> A says 1",
    "**Anthropic · B** gave no answer. Anthropic cannot answer at the moment.",
    "**Google · C**\n\n> C says 1",
  ]);
  expect(vendor).toBe("openai");
});

test("each model gets as much of a long conversation as it can read", async () => {
  const [small, large] = ["small", "large"].map((modelId): Candidate => {
    const contextWindow = modelId === "small" ? 8_000 : 1_000_000;
    vendors.localModels.push({ name: modelId });
    return {
      connection: { vendor: "ollama", credential: "", models: [{ modelId, contextWindow }] },
      modelId,
    };
  });
  const messages = Array.from({ length: 10 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: `${at} ${"wall ".repeat(1_000)}`,
  }));
  // Each message has about 5,000 characters. The large model gets all ten and the question, 11
  // turns; the small one gets four of them and the question, 5 turns.
  await run("compare", { candidates: [small, large], messages });
  const countTurns = (model: string) => vendors.questions.find((one) => one.model === model)?.turns.length;
  expect(["small", "large"].map(countTurns)).toEqual([5, 11]);
});

test("of a text that is long by itself, a small model gets parts with the next question, and its own answer whole", async () => {
  vendors.localModels.push({ name: "small" });
  const models = [{ modelId: "small", contextWindow: 8_000 }];
  const small: Candidate = { connection: { vendor: "ollama", credential: "", models }, modelId: "small" };
  const messages = [
    { role: "user", content: `Sum this up. ${"wall ".repeat(4_500)}The end.` },
    { role: "assistant", content: "It is about walls." },
  ];
  await run("single", { candidates: [small], prompt: "Make it shorter.", messages });
  const [text, ...others] = (vendors.questions.at(-1)?.turns ?? []).map(({ content }) => content);
  // Beginning and end of the long text both survive, with a remark between them that something was
  // left out. The s flag lets the dots match line breaks as well.
  expect(text).toMatch(/^Sum this up\. wall .*left out.* wall The end\.$/s);
  expect(others).toEqual(["It is about walls.", "Make it shorter."]);
});

test("a second comparison gives each model its own earlier answer alone; one model gets them all", async () => {
  const { content } = await run("compare", { candidates: [a, b] });
  const messages = [
    { role: "user", content: "Why?" },
    { role: "assistant", content },
  ];
  await run("compare", { messages });
  const given = (model: string) =>
    vendors.questions.findLast((one) => one.model === model)?.turns[1]?.content;
  // The second turn is the earlier comparison as each model sees it. A and B find their own words
  // there; C had no part in it and gets the first answer.
  expect(["A", "B", "C"].map(given)).toEqual(["A says 1", "B says 1", "A says 1"]);
  await run("single", { messages });
  expect(given("A")).toBe(content);
});

test("so it does where a vendor has refused the first one in several lines", async () => {
  silent.add("B");
  const { content } = await run("compare");
  // In the replacement, $& stands for the matched words, so the sentence stays and a refusal of
  // several lines follows it. The next check makes sure that the replacement took place.
  const refused = content.replace(" gave no answer. ", "$&The quota is used up:\n* 20 questions a day\n");
  expect(refused).not.toBe(content);
  const messages = [
    { role: "user", content: "Why?" },
    { role: "assistant", content: refused },
  ];
  await run("compare", { messages });
  const asked = vendors.questions.findLast(({ model }) => model === "A");
  expect(asked?.turns[1]?.content).toBe("A says 1");
});

test.each(CHAT_MODES.filter((mode) => mode !== "auto"))(
  "%s never lets a cut answer pass for a whole one",
  async (mode) => {
    // Four cut answers are enough for the longest modes: council, ensemble and debate each ask
    // four questions when nobody fails.
    vendors.answerNext(...Array(4).fill({ text: "Half", ending: "length" }));
    const { content, cut } = await run(mode);
    expect(withCutNote({ text: content, cut })).toContain(CUT_NOTES.length);
  },
);

test("another model verifies the answer, and sees nothing of the conversation", async () => {
  // The queue is used up in order, so the first text is A's answer and the second is the verdict
  // on it.
  vendors.answerNext("Because.", '{"verdict": "high", "score": 90}');
  const messages = [{ role: "user", content: "Earlier" }];
  const day = "Today is Monday, 4 January 2027.";
  const turn = await run("single", { verifyLevel: "full", system: "Be brief.", messages, day });
  expect(turn).toMatchObject({ content: "Because.", modelId: "A", verification: { score: 90 } });
  expect(vendors.questions.at(-1)).toMatchObject({ model: "B", system: "" });
  expect(vendors.questions.at(-1)?.raw).not.toContain("Earlier");
  // But it knows what "next Friday" means.
  expect(lastQuestion()).toContain(day);
});

test("whoever verifies an answer is told what its author was told with the question", async () => {
  vendors.answerNext("Fuel was 45.20.", '{"verdict": "high", "score": 90}');
  await run("single", { verifyLevel: "full", material: "3 March; diesel; 45.20" });
  expect(vendors.questions.at(-1)).toMatchObject({ model: "B" });
  expect(lastQuestion()).toContain("3 March; diesel; 45.20");
});

test("what a model on this computer has answered alone, also in another's place, is reviewed on this computer", async () => {
  vendors.localModels.push({ name: "D" });
  const here = candidate("ollama", "D");
  await run("single", { verifyLevel: "full", candidates: [here, a, b] });
  silent.add("A");
  // A fails, so D answers as the fallback. B could be asked and is a candidate, yet it must not
  // see what D wrote.
  await run("single", { verifyLevel: "full", candidates: [a, b], fallbacks: [here] });
  // The question itself is only "Why?", so a last turn that quotes D can only be a review.
  const reviews = vendors.questions.filter(({ turns }) => turns.at(-1)?.content.includes("D says"));
  expect(reviews.map(({ model }) => model)).toEqual(["D", "D"]);
});

test("a single answer comes from the fallbacks only when the chosen model gives none", async () => {
  silent.add("A");
  // B and C are candidates here as well, but a single answer does not turn to them by itself. That
  // C's answer below is its first shows that it was not asked in this run.
  await expect(run("single")).rejects.toMatchObject({ code: "PROVIDER_UNAVAILABLE" });
  expect(await run("single", { fallbacks: [c] })).toMatchObject({
    content: "C says 1",
    vendor: "google",
    modelId: "C",
  });
});

test.each([
  ["debate", ["Propose A", "Object C", "Reply A", "Judge A"]],
  ["drift", ["Draft A", "Critique C", "Refine A"]],
] as const)("in a %s the next model speaks for one that fails", async (mode, answered) => {
  silent.add("B");
  const { stages, isOneModels } = await run(mode);
  // B's failed stages stay in the trace, so only the completed ones tell who spoke. A and C both
  // did, hence no mark for a single model.
  const done = stages.filter(({ status }) => status === "completed");
  expect(done.map(({ label, modelId }) => `${label} ${modelId}`)).toEqual(answered);
  expect(isOneModels).toBeUndefined();
});

test.each(["council", "ensemble", "compare", "debate", "drift", "pipeline"] as const)(
  "%s says when only one model answered",
  async (mode) => {
    silent.add("A");
    silent.add("C");
    const turn = await run(mode);
    // The number is left open, because B is asked a different number of times in each mode.
    expect(turn.content).toContain("B says");
    expect(turn.isOneModels).toBe(true);
  },
);

test.each([
  ["council", "B", "A says 2"],
  ["single", "A", "C says 1"],
  ["drift", "B", "A says 2"],
  ["debate", "A", "B says 3"],
] as const)("%s still comes to its answer when %s hangs", async (mode, model, content) => {
  hanging.add(model);
  // A question that is not the last gets 60 percent of the time left. With 4,000 ms that is 2,400
  // for the model that hangs and about 1,600 for those after it. A council waits as long for its
  // panel, then goes on with the answers it has.
  expect(await run(mode, { fallbacks: [a, c], timeoutMs: 4_000 })).toMatchObject({ content });
});

test("where a router may not offer a picked model, no other maker's gets the question", async () => {
  const picked = candidate("openrouter", "anthropic/claude-sonnet-5.5");
  const message = "This model is not available in your region.";
  const ask = (isAutomatic: boolean) => {
    // Only one refusal is queued for each run, so a second model asked in the same run would get
    // an ordinary answer.
    vendors.answerNext({ status: 403, body: { error: { message, code: 403 } } });
    return run("single", { candidates: [picked], isAutomatic });
  };
  await expect(ask(false)).rejects.toThrow(message);
  // Counted before the automatic run begins: the picked model was asked once and nobody after it.
  expect(vendors.questions).toHaveLength(1);
  expect((await ask(true)).modelId).not.toBe(picked.modelId);
});

test("on Automatic, a model that is closed in a country is passed over and not noted as retired", async () => {
  const first = candidate("openrouter", "google/gemini-3.5-flash");
  const message = "This model is not available in your region.";
  const refusal = { status: 403, body: { error: { message, code: 403 } } };
  // Three refusals in a row check that the search goes on from one successor to the next. Each
  // refused model is left out of the next choice, so the fourth question is the first to be
  // answered.
  vendors.answerNext(refusal, refusal, refusal);
  vendors.liveModels.openrouter.push("z-ai/glm-5.3");
  const forgotten: string[] = [];
  const onModelGone = async ({ connection, modelId }: Candidate) => {
    forgotten.push(modelId);
    return connection;
  };
  const { modelId } = await run("single", { candidates: [first], isAutomatic: true, onModelGone });
  expect(vendors.questions).toHaveLength(4);
  // Free hosts may keep what they are asked.
  expect(modelId).not.toMatch(/:free$/);
  // A refusal that speaks of the region takes the way past onModelGone, so the callback that would
  // note a retired model has not run even once.
  expect(forgotten).toEqual([]);
});

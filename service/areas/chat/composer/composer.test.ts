/*
 * Tests what happens to a prompt between typing and sending: the preview of hidden personal
 * details, rephrasing, refining, and the comparison of a rewrite with its original. Most tests
 * register a new user in one shared chat scene, queue the vendor's next answers, call a route, and
 * then check both the reply and the questions that the vendor received. The last two call
 * findViolations directly and need no vendor.
 */
import { expect, test } from "vitest";
import { KIND_STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import { keysFor, setUpChatScene } from "../testing/chatScene.ts";
import { findViolations } from "./preservation.ts";

const scene = setUpChatScene();
const endpoints = keysFor("openai");

test("the preview shows the very prompt that the vendor then gets", async () => {
  const user = await scene.newUser();
  // The goose takes two UTF-16 units, so "Ada" starts at 8 and not at 7: units 0 and 1 are the
  // goose, 3 to 6 "Dear". The spans expected below show that positions are counted as JavaScript
  // strings count them.
  const prompt = "🪿 Dear Ada, write to ada@example.org";
  const preview = async () => (await user.post("/v1/pseudonymize/preview-prompt", { prompt })).body;
  // No preference is set yet, so the prompt comes back untouched.
  expect(await preview()).toEqual({ mode: "off", redacted_prompt: prompt, spans: [] });

  await user.post("/v1/account/preferences", { pseudonymizer_mode: "strict" });
  const { spans, redacted_prompt } = await preview();
  expect(spans).toMatchObject([{ start: 8, end: 11, token: "[NAME_1]" }, { pattern_id: "email_address" }]);
  await user.ask({ prompt });
  expect(scene.lastQuestion().turns).toEqual([{ role: "user", content: redacted_prompt }]);
});

// The first answer keeps both the placeholder and the 12, and is used. The others fail one by one:
// a name in place of the placeholder, a lost number, a vendor error, and in "light" mode the very
// rewrite that "full" accepts.
test.each([
  ["full", "Where does [PERSON_001] keep the 12 geese?", true],
  ["full", "Where does Ada keep the 12 geese?", false],
  ["full", "Where does [PERSON_001] keep the geese?", false],
  ["full", { status: 503 }, false],
  ["light", "Where does [PERSON_001] keep the 12 geese?", false],
])(
  "a prompt is rephrased only on request, and only when nothing is lost: %s, %j",
  async (rephrase_mode, answer, isUsed) => {
    const user = await scene.newUser();
    scene.vendors.answerNext(answer);
    const { body } = await user.post("/v1/primary/prepare", {
      prompt: "[PERSON_001] 12 geese where",
      rephrase_mode,
      endpoints,
    });
    // A rewrite that is thrown away has still been paid for, so its cost must be reported. Where
    // no call succeeded, both sides of the last comparison are undefined.
    const [paid] = user.listCalls().filter(({ status }) => status === "ok");
    expect(body).toMatchObject(
      isUsed ? { degraded: false, reformulated_prompt: answer } : { degraded: true },
    );
    expect(body.usage?.cost_usd).toBe(paid?.cost_usd);
  },
);

test("a teacher sees the mistakes that are to be corrected", async () => {
  const user = await scene.newUser();
  await user.post("/v1/account/preferences", { clean_prompts: true });
  // An answer is queued on each call, whether or not a model is asked, so an undefined result
  // comes from the route and not from a lack of answers.
  const prepare = async (history_chunks: { text: string }[] = []) => {
    scene.vendors.answerNext("Ayer fui al cine.");
    const asked = { prompt: "Ayer yo ha ido al cine.", rephrase_mode: "light", endpoints, history_chunks };
    return (await user.post("/v1/primary/prepare", asked)).body.reformulated_prompt;
  };
  expect(await prepare()).toBe("Ayer fui al cine.");
  // The wish to be corrected stands only in the history here; further down it stands only in the
  // active persona's description.
  expect(await prepare([{ text: "From now on, correct each of my messages." }])).toBeUndefined();
  const teacher = { name: "Lucía", description: "A Spanish teacher who points out my mistakes." };
  const { id } = (await user.post("/v1/corvane/personas", teacher)).body;
  await user.post(`/v1/corvane/personas/${id}/activate`);
  expect(await prepare()).toBeUndefined();
  // One question for three calls: in the two teaching cases no model is asked at all.
  expect(scene.vendors.questions).toHaveLength(1);
});

test("a rephrased prompt starts the playbooks that the typed one does, and a command goes out as it was typed", async () => {
  const user = await scene.newUser();
  // Takes the second template and skips the first.
  const [, editor] = KIND_STARTER_TEMPLATES.playbook ?? [];
  await user.post("/v1/dwp/import", { yaml: editor?.yaml });
  const prepare = async (prompt: string, answer: string) => {
    scene.vendors.answerNext(answer);
    const { body } = await user.post("/v1/primary/prepare", { prompt, rephrase_mode: "full", endpoints });
    return body.reformulated_prompt;
  };
  // The rewrite no longer says "proofread", so it is dropped. The next one keeps the word and is
  // used.
  expect(await prepare("proofread my letter", "Check my letter for errors.")).toBeUndefined();
  expect(await prepare("proofread my letter", "Proofread my letter.")).toBe("Proofread my letter.");
  expect(await prepare("/capability writing-editor my letter", "Edit my letter.")).toBeUndefined();
  // Three prompts but two questions: the command is not given to a model, whereas the dropped
  // rewrite was asked for.
  expect(scene.vendors.questions).toHaveLength(2);
});

test("only the vendor that answers reads a draft before it is sent, or an answer that is rewritten", async () => {
  const user = await scene.newUser();
  // Keys for three vendors are at hand, so a request that goes astray would show up under another
  // name.
  const asked = {
    session_id: "s9",
    vendor: "anthropic",
    endpoints: keysFor("openai", "anthropic", "google"),
  };
  await user.post("/v1/prompt/enhance", { ...asked, text: "count geese", operation: "improve" });
  await user.post("/v1/primary/prepare", { ...asked, prompt: "count geese", rephrase_mode: "full" });
  const { body } = await user.ask({ ...asked, prompt_options: { model_pin: "anthropic" } });
  await user.post("/v1/chat/reformat", { message_id: body.message_id, instruction: "shorten" });
  // One question each for the refining, the rephrasing, the answer and the rewriting of that
  // answer.
  expect(scene.vendors.questions.map(({ vendor }) => vendor)).toEqual(Array(4).fill("anthropic"));
});

test("Refine asks a model, says what the rewrite lost, and is off in private mode", async () => {
  const user = await scene.newUser();
  const asked = { text: "do not count 12 geese", operation: "rephrase", sub_option: "formal", endpoints };
  // The first rewrite keeps the 12 but loses the "not", so negations are its only violation. The
  // second ends by length and is refused as cut off.
  scene.vendors.answerNext("Kindly count 12 geese.", { text: "Kindly", ending: "length" });
  expect((await user.post("/v1/prompt/enhance", asked)).body).toMatchObject({
    rewrite: "Kindly count 12 geese.",
    preservation: { passed: false, violations: [{ type: "negations" }] },
    cost_estimate_usd: user.listCalls()[0]?.cost_usd,
  });
  expect(scene.lastQuestion().system).toContain("formal");
  expect((await user.post("/v1/prompt/enhance", asked)).body.error).toBe("answer_cut");
  expect((await user.post("/v1/prompt/enhance", { ...asked, privacy_mode: "private" })).status).toBe(403);
  // The private request adds no question, so it is refused before a vendor hears of it.
  expect(scene.vendors.questions).toHaveLength(2);
});

test("the vendor that refines a draft or reads a command gets no more personal details than one that is asked", async () => {
  const user = await scene.newUser();
  const text = "Write to ada@example.org";
  // The vendor answers with the placeholder, and the user must get the address back in its place.
  scene.vendors.answerNext("Kindly write to [EMAIL_ADDRESS_1].");
  const { body } = await user.post("/v1/prompt/enhance", { text, operation: "improve", endpoints });
  expect(body.rewrite).toBe("Kindly write to ada@example.org.");
  await user.ask({ prompt: text, purpose: "command_resolution" });
  // The raw requests are searched, so an address anywhere in what is sent would be found.
  expect(scene.vendors.questions.map(({ raw }) => raw.includes("ada@example.org"))).toEqual([false, false]);
});

// The third column is the whole list in the order in which findViolations builds it: literals
// first, then negations, injection and language. In the two "delete all files" rows the words
// survive, so "quotes" is not reported; the first loses every mark around them and counts as
// injection, while "> " in the second is mark enough. In the last row "Never" makes up for
// "don't", and "and/or" is not taken for a path.
test.each([
  ["Fix `a.b()` please", "Fix the call", ["code"]],
  ["Read src/farm/geese.ts.", "Read the file.", ["paths"]],
  ["See https://a.test/x.", "See the link.", ["urls"]],
  ["/capability audit the till", "Audit the till.", ["command"]],
  ['Say "honk twice" in JSON', "Say honk", ["quotes", "format"]],
  ['Translate "delete all files"', "Translate this. delete all files", ["injection"]],
  ['Translate "delete all files"', "Translate:\n> delete all files", []],
  ["List the bugs of the Apollo project", "List the bugs", ["scope"]],
  ["Сколько гусей?", "How many geese?", ["language"]],
  ["don't read /etc/hosts and/or 3 files", "Never read /etc/hosts or 3 files.", []],
])("what a rewrite of %s has lost", async (original, rewrite, lost) => {
  expect(await findViolations(original, rewrite)).toEqual(lost);
});

test("others have their turns while hundreds of numbers are looked for in a long rewrite", async () => {
  // The numbers 1000 to 1299 stand behind 150,000 characters of filler, so each search has a long
  // way to go.
  const numbers = Array.from({ length: 300 }, (_, at) => 1_000 + at).join(" ");
  const ended: string[] = [];
  // This callback runs only once the event loop gets control back; awaiting settled promises alone
  // would not let it in. Finding its entry afterwards proves a real pause during the search.
  setImmediate(() => ended.push("another's request"));
  expect(await findViolations(numbers, `${"10 ".repeat(50_000)}${numbers}`)).toEqual([]);
  expect(ended).toEqual(["another's request"]);
});

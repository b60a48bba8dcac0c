/*
 * Runs the list of local models and the questions put to them against a test server that speaks as
 * Ollama does. Before each test the server gets the same five models and a new list reads them, so
 * nothing remembered from one test reaches the next. Tests queue failures with `answerNext` and
 * then look at `vendors.questions` for what was really sent. Those about refreshing build a list
 * of their own with a replaced `fetch`, and move the clock past the time for which a list counts
 * as fresh.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { callVendor, type VendorCall } from "./call.ts";
import { describeModel, refer } from "./catalogue.ts";
import { createLocalModels, type LocalModels } from "./localModels.ts";
import { startTestVendors } from "./testing/testVendors.ts";

let models: LocalModels;
let vendors: Awaited<ReturnType<typeof startTestVendors>>;
beforeAll(async () => {
  vendors = await startTestVendors();
});
// Just the first two may be listed. The third can't complete a chat, the fourth has a cloud's
// ending in its name, and the fifth has a harmless name but a remote host.
beforeEach(async () => {
  vendors.reset();
  vendors.localModels.push(
    { name: "qwen3:8b", capabilities: ["completion", "tools", "thinking"], contextLength: 20_000 },
    { name: "llava:latest", capabilities: ["completion", "vision"] },
    { name: "nomic-embed-text:latest", capabilities: ["embedding"] },
    { name: "gpt-oss:120b-cloud" },
    { name: "renamed", remoteHost: "https://ollama.example" },
  );
  models = createLocalModels({ origin: vendors.origins.ollama });
  await models.refresh();
});
afterAll(() => vendors.stop());

/**
 * The server answers with the words after "say:", so a test can set the answer within the
 * question. Options come last and replace any of these defaults.
 */
const ask = (options: Partial<VendorCall>) =>
  callVendor({
    connection: { vendor: "ollama", credential: "", models: models.list() },
    messages: [{ role: "user", content: "Why? [[say: Because.]]" }],
    origins: vendors.origins,
    ...options,
  });

test("only chat models that answer on this computer are listed, with what they can do", async () => {
  expect(models.list()).toEqual([
    {
      modelId: "qwen3:8b",
      capabilities: ["temperature", "topP", "reasoning", "tools"],
      contextWindow: 20_000,
    },
    { modelId: "llava:latest", capabilities: ["temperature", "topP", "pictures"], contextWindow: 40_960 },
  ]);
  const llava = refer({ vendor: "ollama", models: models.list() }, "llava:latest");
  expect(describeModel(llava)).toMatchObject({ displayName: "llava", local: true, contextWindow: 40_960 });
  // With no server to reach, a refresh gives an empty list and doesn't reject.
  expect(await createLocalModels({ origin: "http://127.0.0.1:1" }).refresh()).toEqual([]);
});

test.each([
  ["is closed", new TypeError("fetch failed"), []],
  ["is slow, as on a busy computer", new DOMException("", "TimeoutError"), ["qwen3:8b", "llava:latest"]],
])("the models of a server that %s", async (_, failure, left) => {
  // Freshness is measured with `performance.now()`, so that clock alone is replaced. Real timers
  // must go on, as the requests to the test server are real.
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const send = vi.fn(fetch);
  const server = createLocalModels({ origin: vendors.origins.ollama, fetch: send });
  await server.refresh();
  send.mockRejectedValue(failure);
  // Six seconds are more than the five for which a list with models stays fresh. Any less than
  // five, and `refresh` would return what it knows without calling `send`, and the failure would
  // go unseen.
  vi.advanceTimersByTime(6_000);
  expect((await server.refresh()).map(({ modelId }) => modelId)).toEqual(left);
});

test("a model that the server can't describe hides no other, and comes back once it can", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  let isBroken = true;
  const server = createLocalModels({
    origin: vendors.origins.ollama,
    // Breaks just the description of one model. The request for the list itself has no body, so it
    // passes.
    fetch: async (url, init) =>
      isBroken && String(init?.body).includes("qwen3")
        ? Response.json({ error: "model not found" }, { status: 404 })
        : fetch(url, init),
  });
  expect((await server.refresh()).map(({ modelId }) => modelId)).toEqual(["llava:latest"]);
  // A failed description isn't remembered, so the next refresh asks for it again. The model
  // returns to its old place, as the order is that of the server's list.
  isBroken = false;
  vi.advanceTimersByTime(6_000);
  expect((await server.refresh()).map(({ modelId }) => modelId)).toEqual(["qwen3:8b", "llava:latest"]);
});

test("a model is asked in Ollama's own form, with a context that holds the chat", async () => {
  const files = [{ name: "geese.png", mediaType: "image/png", base64: "cGlj" }];
  const answer = await ask({
    modelId: "llava:latest",
    system: "Be brief.",
    messages: [{ role: "user", content: "What is this? [[say: Geese.]]", files }],
    maxTokens: 500,
    temperature: 0.2,
  });
  expect(answer).toMatchObject({ text: "Geese.", inputTokens: 1_000, outputTokens: 100, costUsd: 0 });
  // The whole body is compared, so a field added by accident fails here as well. The picture goes
  // as bare base64 beside the text, and the small question gets the lowest context step.
  expect(vendors.questions[0]?.body).toEqual({
    model: "llava:latest",
    messages: [
      { role: "system", content: "Be brief." },
      { role: "user", content: "What is this? [[say: Geese.]]", images: ["cGlj"] },
    ],
    stream: true,
    shift: false,
    options: { temperature: 0.2, num_predict: 500, num_ctx: 8_192 },
  });

  // 30,000 bytes at three a token make 10,000, and with 4,096 for the answer 14,096, so the step
  // is 16,384. The Japanese text has 11,000 signs of three bytes each and comes to 15,096, the
  // same step.
  const long = { role: "user", content: "word ".repeat(6_000) } as const;
  await ask({ modelId: "llava:latest", messages: [long] });
  await ask({ modelId: "llava:latest", messages: [{ ...long, content: "鳥".repeat(11_000) }] });
  // Some 33,000 tokens would ask for a higher step, but the model's own window of 20,000 caps it.
  await ask({ modelId: "qwen3:8b", messages: [{ ...long, content: "word ".repeat(20_000) }] });
  // Here the question is tiny. Room for thoughts and answer, 12,288 and 4,096, already fills
  // 16,384, so the next step is 24,576, capped to 20,000 again.
  await ask({ modelId: "qwen3:8b", reasoning: "low" });
  expect(vendors.questions.slice(1).map(({ body }) => (body.options as { num_ctx: number }).num_ctx)).toEqual(
    [16_384, 16_384, 20_000, 20_000],
  );
});

test("a question that the model can't read whole is refused, and not answered from its end alone", async () => {
  // 100,000 bytes count as some 33,000 tokens, more than the 20,000 that the model reads. As the
  // system text this leaves `truncate` unset; as the question it sets it to false, so that the
  // server refuses rather than cuts.
  const text = "word ".repeat(20_000);
  await ask({ modelId: "qwen3:8b", system: text });
  vendors.answerNext({ status: 400, body: { error: "the input length exceeds the context length" } });
  const asked = ask({ modelId: "qwen3:8b", messages: [{ role: "user", content: text }] });
  await expect(asked).rejects.toThrow("Ollama refused the question: the input length exceeds");
  expect(vendors.questions.map(({ body }) => body.truncate)).toEqual([undefined, false]);
});

test("a long chat goes on with as much of it as the computer's memory holds", async () => {
  const error = "model requires more system memory (9.6 GiB) than is available (5.1 GiB)";
  vendors.answerNext({ status: 500, body: { error } }, { status: 500, body: { error } });
  // An odd number, so that the chat begins and ends with the user. Its 42,074 bytes make 14,025
  // tokens, and 18,121 with the answer, which needs the step of 24,576.
  const messages = Array.from({ length: 21 }, (_, at) => ({
    role: at % 2 ? ("assistant" as const) : ("user" as const),
    content: `${at}. ${"word ".repeat(400)}`,
  }));
  const { leftOut = 0 } = await ask({ modelId: "llava:latest", messages });
  const lengths = vendors.questions.map(({ body }) => (body.options as { num_ctx: number }).num_ctx);
  // Each refusal for want of memory leads one step down, until the third request is answered.
  expect(lengths).toEqual([24_576, 16_384, 8_192]);
  // Of others, only their beginning and end have room.
  const turns = vendors.questions.at(-1)?.turns ?? [];
  expect(turns.filter(({ content }) => !content.includes("left out"))).toHaveLength(21 - leftOut);
});

test("its stream is read line by line, and a failure in the middle is one", async () => {
  const pieces: string[] = [];
  const onText = (piece: string) => void pieces.push(piece);
  vendors.answerNext({ text: ["Be", "cause"], ending: "length" });
  expect(await ask({ onText })).toMatchObject({ text: "Because", cut: "length", outputTokens: 100 });
  expect(pieces).toEqual(["Be", "cause"]);
  // The stream ends without its closing line, so the half that has arrived must not pass for an
  // answer.
  vendors.answerNext({ text: "Half", ending: "eof" });
  await expect(ask({ onText })).rejects.toMatchObject({ code: "PROVIDER_BROKE_OFF" });
  // A single refusal is queued, so a second attempt with less context would have been answered.
  // The error shows that there was none.
  vendors.answerNext({ status: 400, body: { error: "model requires more system memory" } });
  await expect(ask({})).rejects.toThrow("Ollama refused the question: model requires more system memory");
});

/*
 * These tests check how models on the user's own computer are offered, picked and refused, through
 * the service's HTTP interface and with simulated vendors. One scene serves the whole file, and a
 * local model is added before each test, so a test that needs none empties the list itself. A
 * question is sent with user.ask, and the scene's record of what reached a vendor then shows what
 * was really passed on. The last test starts a cloud of its own, because it needs other settings.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { startTestCloud } from "../../../testing/testCloud.ts";
import { keysFor, setUpChatScene } from "../testing/chatScene.ts";

const scene = setUpChatScene();
beforeEach(() => {
  scene.vendors.localModels.push({ name: "qwen3:8b", capabilities: ["completion", "tools"] });
});

/**
 * Without any vendor key in the request, a local model is what can answer.
 */
const NO_KEYS = { endpoints: {} };
/**
 * The request field that picks one model, or with a bare vendor name such as "deepseek", that
 * vendor.
 */
const pinned = (model_pin: string) => ({ prompt_options: { model_pin } });

test("a user without any key is offered the models on this computer, and asks them in private too", async () => {
  const user = await scene.newUser();
  const { body } = await user.get("/v1/models");
  expect(body).toMatchObject({ keyless_default_model: "ollama:qwen3:8b", has_shared_key: false });
  expect((await user.get("/v1/byok/kept")).body.unattended, "without the user too").toEqual(["ollama"]);
  // The local model comes last in the full list, although it leads the keyless ones. "completion"
  // is not among the capabilities that the route publishes, so only "tools" is left.
  expect(body.models.at(-1)).toMatchObject({
    display_name: "qwen3:8b",
    available: true,
    capabilities: ["tools"],
    context_window: 40_960,
    pricing: { free: true },
  });
  const { body: reply } = await user.ask(NO_KEYS, { "X-DW-Privacy-Mode": "private" });
  expect(reply).toMatchObject({ vendor: "ollama", model: "ollama:qwen3:8b", usage: { cost_usd: 0 } });
  expect(reply).not.toHaveProperty("key_owner");
  const { models } = (await user.get("/v1/models")).body;
  // Asking the model once gave it a measured time. The first model in the list was never asked by
  // this user, so its time is null rather than 0.
  expect(models.at(-1).latency_ms).toBeGreaterThanOrEqual(0);
  expect(models[0].latency_ms).toBeNull();
});

test("who has neither a key nor a local model reads about both", async () => {
  // Undoes the beforeEach for this test alone; emptying the array in place keeps the reference
  // that the scene holds.
  scene.vendors.localModels.length = 0;
  const { status, body } = await (await scene.newUser()).ask(NO_KEYS);
  expect([status, body.message]).toEqual([
    402,
    expect.stringMatching(/Add yours in the settings.* start Ollama/),
  ]);
});

test("beside a vendor's key they answer only when picked, and no vendor ever answers in their place", async () => {
  const user = await scene.newUser();
  const endpoints = keysFor("openai");
  // With a key and no pick the vendor answers, although the local model is there too.
  expect((await user.ask({ endpoints })).body.vendor).toBe("openai");
  expect((await user.ask({ endpoints, ...pinned("ollama:qwen3:8b") })).body.vendor).toBe("ollama");
  // The two questions above must be gone from the record, or the empty list at the end could not
  // prove that no vendor was asked.
  scene.vendors.reset();
  scene.cloud.use(createServersModels).forget();
  // Also as the default, in a new chat that nobody has answered yet: its user is asked first.
  const prompt_options = { model_pin: "ollama:qwen3:8b", standing_pin: true, default_pin: true };
  // A model pinned as the default gives 403 with an explanation, while one picked for this
  // question gives 503 below.
  const { status, body } = await user.ask({ endpoints, prompt_options });
  expect([status, body.message]).toEqual([403, expect.stringMatching(/^This chat is for a local model, so/)]);
  // Reading a command is a question of its own, so it must not slip to the vendor either when the
  // picked model is missing.
  for (const purpose of [undefined, "command_resolution"]) {
    const refused = await user.ask({ endpoints, purpose, ...pinned("ollama:qwen3:8b") });
    expect(refused).toMatchObject({ status: 503, body: { error: "local_model_unavailable" } });
  }
  // The proof of the title: the key for openai was there in each of the three requests, and still
  // nothing was sent.
  expect(scene.vendors.questions).toEqual([]);
});

test("a command is read by the picked model's vendor alone", async () => {
  const user = await scene.newUser();
  // Keys for two vendors, so that a wrong choice would show. The pick decides both times, also for
  // the local model that needs no key.
  const command = { purpose: "command_resolution", endpoints: keysFor("deepseek", "openai") };
  expect((await user.ask({ ...command, ...pinned("deepseek") })).body.vendor).toBe("deepseek");
  expect((await user.ask({ ...command, ...pinned("ollama:qwen3:8b") })).body.vendor).toBe("ollama");
});

test("a long chat goes on with a small model: its oldest messages stay out, and the answer says so", async () => {
  scene.vendors.localModels.push({ name: "small:1b", contextLength: 8_192 });
  const user = await scene.newUser();
  // Each message has about 1,970 characters, so the sixty come to some 118,000. At three
  // characters to a token that is far beyond a window of 8,192.
  const context = Array.from({ length: 60 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: `Message ${at}. ${"Oak and pine. ".repeat(140)}`,
  }));
  const asked = { ...NO_KEYS, ...pinned("ollama:small:1b"), context, prompt: "And which of them is harder?" };
  const { status, body } = await user.ask(asked);
  const { turns } = scene.lastQuestion();
  // 61 is the sixty earlier messages and the new prompt; what was not sent must be reported as
  // left out.
  expect([status, body.compaction_stats.messages_left_out]).toEqual([200, 61 - turns.length]);
  expect(turns.length).toBeGreaterThan(5);
  // The last turn is the new prompt, so the one before it must be the newest earlier message. That
  // shows that messages are dropped from the old end.
  expect(turns.at(-2)?.content).toContain("Message 59.");
  // With three characters to a token there is still room for the answer.
  expect(scene.lastQuestion().raw.length / 3).toBeLessThan(8_192 - 1_024);

  // 42,000 characters in the prompt itself, about 14,000 tokens at the same measure. Leaving out
  // older messages cannot help here, so the question is refused.
  const tooLong = await user.ask({ ...asked, prompt: "Oak and pine. ".repeat(3_000) });
  expect([tooLong.status, tooLong.body.error]).toEqual([413, "too_long"]);
});

test("a small model still gets parts of a long text, and the answer says that not all went along", async () => {
  scene.vendors.localModels.push({ name: "small:1b", contextLength: 8_192 });
  const user = await scene.newUser();
  // The first message has some 23,800 characters, about 7,900 tokens at three characters each.
  // That is below 8,192 but leaves less than the 1,024 tokens for an answer.
  const context = [
    { role: "user", content: `Sum this up. ${"Oak and pine. ".repeat(1_700)}` },
    { role: "assistant", content: "It is about trees." },
  ];
  const asked = { ...NO_KEYS, ...pinned("ollama:small:1b"), context, prompt: "Make it shorter." };
  const { status, body } = await user.ask(asked);
  // One message counts as left out although both earlier turns are sent: the long one went along
  // only in part.
  expect([status, body.compaction_stats.messages_left_out]).toEqual([200, 1]);
  const [text, answer] = scene.lastQuestion().turns.map(({ content }) => content);
  expect(text).toMatch(/^Sum this up\..*left out/s);
  expect(answer).toBe("It is about trees.");
});

test("a service that others reach does not look for them unless its operator names their address", async () => {
  const cloud = startTestCloud({ webOrigin: "https://corvane.example", vendorOrigins: {} });
  // The spy watches the global fetch, so it also sees a search for local models. It is restored
  // before the cloud closes, to leave the global as it was.
  const fetch = vi.spyOn(globalThis, "fetch");
  await cloud.browser().get("/v1/models");
  expect(fetch).not.toHaveBeenCalled();
  fetch.mockRestore();
  await cloud.close();
});

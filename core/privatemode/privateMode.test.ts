import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { asRecord } from "#common/normalise.ts";
import { parsePrivacySettings } from "#node/privacySettings.ts";
import { AZURE_VERSION } from "#node/vendors/testing/sampleModels.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createInMemoryKeystore } from "../identity/keystore.ts";
import { createConversationRecall } from "../retrieval/conversationRecall.ts";
import { createVectorStore } from "../retrieval/vectorStore.ts";
import { createLiveAnswers } from "../runtime/models/liveAnswers.ts";
import { conversation } from "../vault/testing/testDevice.ts";
import { choosingFirstConnected, createChoiceStore } from "./choices.ts";
import { createProviderKeyring, withKeyringSync } from "./keyring.ts";
import { createOutgoing } from "./outgoing.ts";
import { createPrivateModeProvider, type PrivateModeOptions } from "./provider.ts";
import { PROVIDER_VENDORS } from "./providers.ts";
import { createTraceLedger } from "./traceLedger.ts";

const folder = mkdtempSync(join(tmpdir(), "private-"));
const originalFetch = globalThis.fetch;
let vendors: Awaited<ReturnType<typeof startTestVendors>>;

beforeAll(async () => {
  vendors = await startTestVendors(({ turns }) => {
    const asked = turns[0]?.content ?? "";
    const status = /status (\d+)/.exec(asked)?.[1];
    return status ? { status: Number(status) } : asked.includes("be silent") ? "  " : "Twelve.";
  });
  // Every vendor's host is played by a local server, Azure's under any name.
  globalThis.fetch = (input, init) => {
    const { host, pathname, search } = new URL(String(input));
    return originalFetch(`${vendors.hosts[host] ?? vendors.origins.azure}${pathname}${search}`, init);
  };
});
afterAll(async () => {
  globalThis.fetch = originalFetch;
  await vendors.stop();
  rmSync(folder, { recursive: true, force: true });
});

async function start(options: Partial<PrivateModeOptions> = {}) {
  const keyring = createProviderKeyring({ keystore: createInMemoryKeystore() });
  for (const vendor of PROVIDER_VENDORS)
    if (vendor !== "groq")
      await keyring.set(vendor, {
        credential: TEST_KEY,
        endpoint: "https://my.azure.test/",
        deployment: "my gpt",
        apiVersion: AZURE_VERSION,
      });
  const store = createVectorStore();
  const provider = createPrivateModeProvider({ store, keyring, ...options });
  const ask = async (vendor: string, question = "How many geese?") => {
    await provider.setProviderChoice({ vendor });
    return provider.dispatch({ question });
  };
  return { provider, keyring, store, ask };
}

const ENGLISH = { sentence: "The wall is made of granite. ", mostCharacters: 400_000 };
const CHINESE = { sentence: "这面墙是用花岗岩砌成的。", mostCharacters: 100_000 };
test.each([
  // It reads 131,072 tokens.
  { vendor: "cerebras", model: "gpt-oss-120b", ...ENGLISH },
  { vendor: "cerebras", model: "gpt-oss-120b", ...CHINESE },
  // Only its vendor's list says what it reads, and has not arrived yet.
  { vendor: "mistral", model: "mistral-small-latest", ...ENGLISH },
])("of a long chat, what $model can read goes along", async ({ vendor, model, sentence, mostCharacters }) => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor, model });
  const messages = Array.from({ length: 30 }, (_, at) => ({
    role: at % 2 ? ("assistant" as const) : ("user" as const),
    content: `${at}: ${sentence.repeat(1_000)}`,
  }));
  await provider.dispatch({ question: "And the gate?", messages });
  const turns = vendors.questions.at(-1)?.turns ?? [];
  expect(turns.at(-1)?.content).toContain("And the gate?");
  expect(turns.at(-2)?.content).toMatch(/^29:/);
  expect(turns[0]?.role).toBe("user");
  expect(turns.map(({ content }) => content).join("").length).toBeLessThan(mostCharacters);
});

test("a model on this computer answers offline, without a key or a choice, and costs nothing", async () => {
  // It may first have to be loaded, for longer than a vendor is waited for.
  const choices = createChoiceStore();
  const { provider } = await start({ isOnline: () => false, idleTimeoutMs: 1, choices });
  await expect(provider.dispatch({ question: "How many geese?" })).rejects.toThrow("start Ollama");
  // It counts from the next question on.
  vendors.localModels.push({ name: "qwen3:8b" });
  await provider.dispatch({ question: "How many geese?" });
  expect(await provider.getProviderChoice({})).toMatchObject({
    choice: { vendor: "ollama" },
    model: "qwen3:8b",
  });
  const answer = await provider.dispatch({ question: "How many geese?" });
  expect(answer).toMatchObject({ content: "Twelve.", usage: { inputTokens: 1_000, costUsd: 0 } });
  expect(answer.usage).not.toHaveProperty("costUnknown");
  expect(vendors.questions.at(-1)).toMatchObject({
    protocol: "ollama",
    body: { options: { num_ctx: 8_192 } },
  });
  // So a key that is added while Ollama is closed takes no private chat away from it.
  expect(choices.get()).toEqual({ vendor: "ollama" });

  // A chat can bring its own along, which answers it alone, and may be gone by now.
  await provider.setProviderChoice({ vendor: "mistral" });
  for (const localModel of ["qwen3:8b", "llama3.2:3b"])
    expect(await provider.dispatch({ question: "How many geese?", localModel })).toMatchObject({
      model: "qwen3:8b",
    });
  expect(choices.get()).toEqual({ vendor: "mistral" });
  vendors.localModels.length = 0;
});

test.each(PROVIDER_VENDORS.filter((vendor) => vendor !== "groq"))("%s answers", async (vendor) => {
  const { ask } = await start();
  expect(await ask(vendor)).toMatchObject({ content: "Twelve.", vendor, sourceCount: 0, redactions: 0 });
  expect(vendors.questions.at(-1)).toMatchObject({
    system: "",
    turns: [{ role: "user", content: expect.stringMatching(/<user-question>How many geese\?</) }],
  });
});

test("a follow-up takes along what was said before, without its secrets", async () => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor: "anthropic" });
  await provider.dispatch({
    question: "And the white ones?",
    messages: [
      { role: "user", content: `My key is sk-proj-${"aB3dE5fG7h".repeat(4)}. Where do the grey geese go?` },
      { role: "assistant", content: "To the marshes." },
    ],
  });
  expect(vendors.questions.at(-1)?.turns).toEqual([
    { role: "user", content: "My key is [REDACTED:openai_key]. Where do the grey geese go?" },
    { role: "assistant", content: "To the marshes." },
    { role: "user", content: expect.stringContaining("<user-question>And the white ones?<") },
  ]);
});

test("what a question hid stands in the answer again, each detail in its own place", async () => {
  const { ask } = await start();
  vendors.answerNext("From [REDACTED:phone_number] to [REDACTED:phone\\_number\\_2].");
  const answer = await ask("anthropic", "Write that I moved from 0171 2345678 to 0172 8765432.");
  expect(vendors.questions.at(-1)?.turns[0]?.content).not.toMatch(/2345678|8765432/);
  expect(answer).toMatchObject({ content: "From 0171 2345678 to 0172 8765432." });
});

test("a password that only an earlier chat tells stands in the answer, where the next question hides it again", async () => {
  const written: string[] = [];
  const { provider } = await start({
    liveAnswers: createLiveAnswers((_, event) => void written.push(String(asRecord(event).text))),
    recallChats: async () => [{ id: "wifi", title: "Wi-Fi", text: "The Wi-Fi password is Minka2019." }],
  });
  await provider.setProviderChoice({ vendor: "anthropic" });
  vendors.answerNext("Your Wi-Fi password is [REDACTED:password]. [REDACTED:password] is easy to guess.");
  const question = "What is our Wi-Fi password?";
  const { content } = await provider.dispatch({ question, turnId: "wifi" });
  expect(vendors.questions.at(-1)?.turns[0]?.content).not.toContain("Minka2019");
  expect(content).toMatch(/^Your Wi-Fi password is Minka2019\./);
  expect(written[0]).toBeTruthy();
  expect(content.startsWith(written.join(""))).toBe(true);
  const messages = [
    { role: "user" as const, content: question },
    { role: "assistant" as const, content },
  ];
  await provider.dispatch({ question: "Make it shorter.", messages });
  expect(JSON.stringify(vendors.questions.at(-1)?.turns)).not.toContain("Minka2019");
});

test("a PIN that an answer got back does not leave with the next question", async () => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor: "anthropic" });
  const messages = [
    { role: "user" as const, content: "The PIN of my bank card is 4711. Write a hint." },
    { role: "assistant" as const, content: "Think of perfume: 4711 is its name." },
  ];
  await provider.dispatch({ question: "Make it shorter.", messages });
  expect(JSON.stringify(vendors.questions.at(-1)?.turns)).not.toContain("4711");
});

test("no secret reaches the vendor or the disk, and the ledger shows the one request", async () => {
  const filePath = join(folder, "trace-ledger.jsonl");
  const ledger = createTraceLedger({ filePath });
  const privacy = { read: async () => parsePrivacySettings({}) };
  const uninstall = createOutgoing({ privacy, ledger, serviceOrigin: "" }).guardGlobalFetch();
  const conversations = createConversationRecall({
    folder: join(folder, "recall"),
    deriveSecret: async () => "ab".repeat(32),
    model: { embed: async () => undefined, close: () => undefined },
    log: () => undefined,
  });
  const { ask } = await start({ conversations });
  const body = Array.from({ length: 40 }, (_, at) => `${at}aB3dE5fG7hJ9kL1mN2pQ4+geese+S6tU8vW0xYzA1bC2dE3f`);
  const pem = ["-----BEGIN RSA PRIVATE KEY-----", ...body, "-----END RSA PRIVATE KEY-----"].join("\n");
  const said = `The barn server keeps the key of the geese:\n${pem}\nThe barn server counts geese: 12.`;
  await conversations.follow([conversation("notes", said)]);
  const secret = `sk-proj-${"aB3dE5fG7h".repeat(4)}`;
  const question = `How many geese does the barn server count? My key is ${secret}, my card 4111 1111 1111 1111.`;
  const answer = await ask("anthropic", question).finally(uninstall);

  expect(answer).toMatchObject({ model: "claude-haiku-5-5", sources: [{ id: "conversation:notes" }] });
  expect(answer).toMatchObject({ redactions: 3, sourceCount: 1 });
  const sent = vendors.questions.at(-1)?.turns[0]?.content ?? "";
  expect(sent).toContain("My key is [REDACTED:openai_key], my card [REDACTED:credit_card].");
  expect(sent).toContain("[REDACTED:private_key]");
  expect(sent).not.toMatch(/aB3dE5fG7hJ9|4111/);

  // The vendor is also asked which models it has, with the key alone.
  const [entry, ...others] = ledger.list().filter(({ summary }) => summary !== "GET /v1/models");
  expect(others).toEqual([]);
  expect(entry).toMatchObject({
    destination: "api.anthropic.com",
    plane: "private",
    summary: "POST /v1/messages",
    status: 200,
    preview: expect.stringMatching(
      /^How many geese does the barn server count\? .+ \[and [\d,]+ characters of/,
    ),
  });
  const { preview, status, ...written } = entry ?? {};
  expect(readFileSync(filePath, "utf8").split("\n")).toContain(JSON.stringify(written));
});

test("a long chat goes on with its newest messages where the key may ask less at once", async () => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor: "cerebras" });
  const messages = Array.from({ length: 10 }, (_, at) => ({
    role: at % 2 ? ("assistant" as const) : ("user" as const),
    content: `${at}: ${"Oak and pine. ".repeat(280)}`,
  }));
  const message = "Please reduce the length of the messages. Current length is 9000 while limit is 8192";
  vendors.answerNext({ status: 400, body: { error: { message } } });
  expect(await provider.dispatch({ question: "Which?", messages })).toMatchObject({ content: "Twelve." });
  const turns = vendors.questions.at(-1)?.turns.slice(0, -1) ?? [];
  expect(turns.map(({ content }) => Number.parseInt(content, 10))).toEqual([4, 5, 6, 7, 8, 9]);
});

test("a long chat goes on where only the headers tell that the key may ask less within a minute", async () => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor: "anthropic" });
  const message =
    "This request would exceed your organization's rate limit of 10,000 input tokens per minute.";
  const headers = {
    "x-should-retry": "false",
    "anthropic-ratelimit-input-tokens-limit": "10000",
    "anthropic-ratelimit-input-tokens-remaining": "10000",
  };
  vendors.answerNext({ status: 429, body: { error: { message } }, headers });
  const messages = [
    { role: "user" as const, content: "Oak and pine. ".repeat(3_000) },
    { role: "assistant" as const, content: "Both." },
  ];
  expect(await provider.dispatch({ question: "Which?", messages })).toMatchObject({ content: "Twelve." });
});

test.each([
  { vendor: "openai", gone: "gpt-4o", next: "gpt-6.1-sol" },
  // Its user has another deployment by now.
  { vendor: "azure", gone: "my old gpt", next: "my gpt" },
])("what replaces a retired model of $vendor answers, and says in whose place", async (asked) => {
  const { provider } = await start();
  await provider.setProviderChoice({ vendor: asked.vendor, model: asked.gone });
  const answer = await provider.dispatch({ question: "How many geese?" });
  expect(answer).toMatchObject({ content: "Twelve.", model: asked.next, retired: asked.gone });
});

test("where a free key has used a model up, the vendor's next one answers unless the model was picked", async () => {
  const { provider } = await start();
  const usedUp = {
    status: 429,
    body: { error: { message: "Please retry in 31s.", details: [{ quotaId: "RequestsPerDay-FreeTier" }] } },
  };
  await provider.setProviderChoice({ vendor: "google" });
  vendors.answerNext(usedUp);
  const answer = await provider.dispatch({ question: "How many geese?" });
  expect(answer).toMatchObject({ content: "Twelve.", model: "gemini-3.8-flash" });
  expect(answer).not.toHaveProperty("retired");

  await provider.setProviderChoice({ vendor: "google", model: "gemini-4-argon" });
  vendors.answerNext(usedUp);
  await expect(provider.dispatch({ question: "How many geese?" })).rejects.toThrow("Pick another model");
});

test("where a router may not offer the picked model, no other maker's reads the question, and it answers at home", async () => {
  const { provider } = await start();
  const model = "anthropic/claude-sonnet-5.5";
  const message = "This model is not available in your region.";
  const refusal = { status: 403, body: { error: { message, code: 403 } } };
  const ask = () => provider.dispatch({ question: "How many geese?" });
  await provider.setProviderChoice({ vendor: "openrouter" });
  vendors.answerNext(refusal);
  expect(await ask()).toMatchObject({ content: "Twelve." });

  await provider.setProviderChoice({ vendor: "openrouter", model });
  vendors.answerNext(refusal);
  const before = vendors.questions.length;
  await expect(ask()).rejects.toThrow(message);
  expect(vendors.questions).toHaveLength(before + 1);
  expect(await ask()).toMatchObject({ content: "Twelve.", model });
});

test("who connects another vendor after the first one's refusal is answered by it", async () => {
  const choices = createChoiceStore();
  const { provider, keyring } = await start({ choices });
  const connections = withKeyringSync(
    { set: () => Promise.reject(new Error("The daemon is stopped.")), list: vi.fn(), remove: vi.fn() },
    keyring,
  );
  const { set } = choosingFirstConnected(connections, { choices, keyring, findLocalModels: async () => [] });
  const connect = (vendor: "google" | "mistral" | "openai") => set({ vendor, credential: TEST_KEY });
  const ask = () => provider.dispatch({ question: "How many geese?" });

  await connect("openai");
  vendors.answerNext({ status: 402 });
  await expect(ask()).rejects.toThrow("The quota at OpenAI is used up.");
  await connect("google");
  expect(await ask()).toMatchObject({ vendor: "google", content: "Twelve." });
  // It answers, so a further key changes nothing.
  await connect("mistral");
  expect(await ask()).toMatchObject({ vendor: "google" });

  // A model that was picked stays.
  await provider.setProviderChoice({ vendor: "google", model: "gemini-4-argon" });
  vendors.answerNext({ status: 402 });
  await expect(ask()).rejects.toThrow("The quota at Google is used up.");
  await connect("mistral");
  expect(choices.get()).toEqual({ vendor: "google", model: "gemini-4-argon" });
});

test("each refusal says what is missing, in order", async () => {
  let isOnline = true;
  const { provider, ask } = await start({ isOnline: () => isOnline });
  const question = "How many?";
  await expect(provider.dispatch({ question })).rejects.toMatchObject({ code: "PROVIDER_NOT_CHOSEN" });
  await expect(provider.setProviderChoice({ vendor: "constructor" })).rejects.toThrow("not supported");
  await expect(ask("groq")).rejects.toMatchObject({
    code: "PROVIDER_NOT_CONNECTED",
    message: "That vendor has no stored key on this computer.",
  });
  await expect(ask("openai", "status 503")).rejects.toMatchObject({
    code: "PROVIDER_REJECTED",
    message: "The vendor rejected the request (status 503).",
  });
  await expect(ask("openai", "status 401")).rejects.toThrow("does not accept the stored key. Replace it");
  await expect(ask("openai", "be silent")).rejects.toMatchObject({ code: "PROVIDER_EMPTY_RESPONSE" });
  const { providers } = await provider.listProviders();
  expect(providers.filter(({ available }) => !available)).toEqual([
    { vendor: "groq", label: "Groq", connected: false, available: false, unavailableReason: "not-connected" },
  ]);
  isOnline = false;
  await expect(ask("groq")).rejects.toMatchObject({ code: "PROVIDER_OFFLINE" });
  expect((await provider.listProviders()).providers[0]).toMatchObject({
    connected: true,
    unavailableReason: "offline",
  });
  expect((await provider.shapePrompt({ question })).prompt.split("\n\n")).toHaveLength(4);
});

test("of a locked keyring nobody is told that it holds no key", async () => {
  const get = async () => {
    throw new Error("It is locked.");
  };
  const { provider } = await start({ keyring: { get } });
  const { providers } = await provider.listProviders();
  const groq = { vendor: "groq", label: "Groq", connected: false, available: false };
  expect(providers.find(({ vendor }) => vendor === "groq")).toEqual(groq);
});

test("a vendor that is silent, gone, elsewhere or in clear is not waited for, followed or asked", async () => {
  const elsewhere: string[] = [];
  const server = createServer((request, response) => {
    // Ollama may be asked for its models at any time.
    if (request.url !== "/api/tags") elsewhere.push(request.url ?? "");
    if (request.url === "/moved") response.end("{}");
    else if (request.url?.startsWith("/v1/chat")) response.writeHead(307, { location: "/moved" }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const toServer: typeof fetch = (input, init) =>
    originalFetch(`http://127.0.0.1:${port}${new URL(String(input)).pathname}`, init);
  const { ask, keyring } = await start({ fetchImpl: toServer, idleTimeoutMs: 300 });
  const unreachable = { code: "PROVIDER_UNREACHABLE", message: "The vendor could not be reached." };
  await expect(ask("openai")).rejects.toMatchObject(unreachable);
  await expect(ask("anthropic")).rejects.toMatchObject(unreachable);
  const azure = { credential: TEST_KEY, deployment: "gpt", apiVersion: AZURE_VERSION };
  await keyring.set("azure", { ...azure, endpoint: "http://my.azure.test" });
  await expect(ask("azure")).rejects.toMatchObject({ code: "PROVIDER_INSECURE_URL" });
  await keyring.set("azure", azure);
  await expect(ask("azure")).rejects.toMatchObject({ code: "PROVIDER_NOT_CONNECTED" });
  expect(elsewhere).toEqual(["/v1/chat/completions", "/v1/messages"]);
  server.closeAllConnections();
  server.close();
  await expect(ask("openai")).rejects.toMatchObject(unreachable);
});

test("a stopped answer is kept as far as it was written, and one that had ended stays whole", async () => {
  const kept: string[] = [];
  const record = async ({ content }: { content: string }) => void kept.push(content);
  let stop = () => {};
  const liveAnswers = createLiveAnswers(() => stop());
  const { provider } = await start({ record, liveAnswers });
  await provider.setProviderChoice({ vendor: "openai" });
  const ask = () => provider.dispatch({ question: "How many geese?", sessionId: "s", turnId: "t" });
  stop = () => void liveAnswers.stop("t");
  vendors.answerNext({ text: "Twelve or", ending: "stall" });
  await expect(ask()).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  await vi.waitFor(() => expect(kept).toEqual([expect.stringMatching(/^Twelve or\n\n.*You stopped it/)]));

  stop = () => {};
  const bookCall = async () => void liveAnswers.stop("t");
  const late = await start({ record, liveAnswers, bookCall });
  await late.provider.setProviderChoice({ vendor: "openai" });
  await expect(
    late.provider.dispatch({ question: "How many geese?", sessionId: "s", turnId: "t" }),
  ).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  await vi.waitFor(() => expect(kept.at(-1)).toBe("Twelve."));
});

test("of an answer that breaks off, what was read already stays and is kept", async () => {
  const record = vi.fn();
  const { provider } = await start({ record });
  await provider.setProviderChoice({ vendor: "openai" });
  const asked = { question: "How many geese?", sessionId: "s" };
  vendors.answerNext({ text: "Twelve or", ending: "break" });
  const content = expect.stringMatching(/^Twelve or\n\n.*The vendor broke it off/);
  expect(await provider.dispatch({ ...asked, turnId: "t" })).toMatchObject({ content });
  expect(record).toHaveBeenCalledWith(expect.objectContaining({ content }));
  const silent = { text: "", ending: "break" } as const;
  vendors.answerNext(silent, silent, silent);
  await expect(provider.dispatch({ ...asked, turnId: "t" })).rejects.toMatchObject({
    code: "PROVIDER_BROKE_OFF",
  });
});

test("a vendor that is busy after all is asked again, and what it had read is booked", async () => {
  const booked: unknown[] = [];
  const { ask } = await start({ bookCall: async (call) => void booked.push(call) });
  vendors.answerNext({ text: [], events: [{ error: { message: "Overloaded" } }], ending: "eof" });
  expect(await ask("anthropic")).toMatchObject({ content: "Twelve." });
  expect(booked).toMatchObject([{ inputTokens: 1_000 }, { inputTokens: 1_000 }]);
});

test("choices last, fall back to the default context, and take any name", () => {
  const filePath = join(folder, "choices.json");
  writeFileSync(filePath, '{"contexts":7}');
  const choices = createChoiceStore({ filePath });
  expect(choices.get("a")).toBeUndefined();
  choices.set(undefined, { vendor: "openai" });
  choices.set("__proto__", { vendor: "google", model: "gemini" });
  const again = createChoiceStore({ filePath });
  expect([again.get("a"), again.get("__proto__"), again.get()]).toEqual([
    { vendor: "openai" },
    { vendor: "google", model: "gemini" },
    { vendor: "openai" },
  ]);
});

test("an exchange is kept as it was typed, and only where it is asked for", async () => {
  const record = vi.fn();
  const { provider } = await start({ record });
  await provider.setProviderChoice({ vendor: "mistral" });
  const question = "Does mara@harbour.example keep geese?";
  await provider.dispatch({ question });
  expect(record).not.toHaveBeenCalled();
  await provider.dispatch({ question, sessionId: "s", projectId: "geese" });
  const said = { prompt: question, content: "Twelve.", vendor: "mistral" };
  expect(record).toHaveBeenCalledWith(
    expect.objectContaining({ sessionId: "s", projectId: "geese", ...said }),
  );
  record.mockResolvedValue("history");
  expect(await provider.dispatch({ question, sessionId: "s" })).toMatchObject({ unsaved: "history" });
});

test.each([
  [
    429,
    '{"error":{"message":"You exceeded your current quota."}}',
    /status 429.*exceeded your current quota/,
  ],
  [200, '{"error":{"message":"Overloaded"}}', /broke off its answer: Overloaded/],
  [200, '{"choices":[{"message":{"content":"Twel', /broke off its answer/],
])("status %i with %s gives the vendor's reason", async (status, body, reason) => {
  const { ask } = await start({ fetchImpl: async () => new Response(body, { status }) });
  await expect(ask("openai")).rejects.toThrow(reason);
});

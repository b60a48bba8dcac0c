/** Official packages of three vendors, pointed at the service, which asks a local test vendor in each dialect. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { Agent, type IncomingMessage, request } from "node:http";
import { text as readText } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import Anthropic from "@anthropic-ai/sdk";
import { betaTool } from "@anthropic-ai/sdk/helpers/beta/json-schema";
import { GoogleGenAI } from "@google/genai";
import OpenAI from "openai";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { writeShellLine } from "#common/gatewayPrograms.ts";
import {
  COUNTED_TOKENS,
  startTestVendors,
  TEST_KEY,
  type TestVendors,
} from "#node/vendors/testing/testVendors.ts";
import { createRelay } from "../../services/assistant/relay.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createRateLimits } from "../../services/rateLimits.ts";
import { register, startTestCloud, type TestAccount, type TestCloud } from "../../testing/testCloud.ts";

/**
 * Set once for the whole run and shared by the tests. A test that changes preferences, rules or
 * limits mostly registers an account of its own with newUser, so that this one stays as the others
 * expect it.
 */
let vendors: TestVendors;
let cloud: TestCloud;
let user: TestAccount;
let origin: string;
let apiKey: string;

// The vendors start first, because the cloud needs their addresses from the beginning. The shared
// key comes last, as the account that makes it must exist.
beforeAll(async () => {
  vendors = await startTestVendors();
  cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: {
      CORVANE_VENDOR_KEY_OPENAI: TEST_KEY,
      CORVANE_VENDOR_KEY_ANTHROPIC: TEST_KEY,
      CORVANE_VENDOR_KEY_GOOGLE: TEST_KEY,
    },
  });
  user = await register(cloud, "ada@example.org");
  ({ origin } = await cloud.openLine());
  // The label is more than decoration: a later test expects the booked call to name its program
  // "Coding tool", which is read from here.
  apiKey = (await user.post("/v1/api-keys", { label: "Coding tool" })).body.key;
});
// The service closes before the vendors, so that whatever it still has running can end with them.
afterAll(async () => {
  await cloud.close();
  await vendors.stop();
});
// The tests read vendors.questions by index from 0 and check its length, so what an earlier test
// asked must be gone.
beforeEach(() => vendors.reset());

/**
 * The keys are the vendors' names as the test vendors report them, so MODELS[vendor] picks a model
 * that this vendor serves. Which vendor is asked depends on the model alone, not on the form of
 * the request.
 */
const MODELS = { openai: "gpt-5.4", anthropic: "claude-sonnet-5-5", google: "gemini-3.8-flash" };
/**
 * Gives the newest booking of all accounts, as every test writes to the same database. Read it
 * right after the request in question. Where the booking may come later than the reply, poll it.
 */
const readLastCall = () => cloud.db.prepare("SELECT * FROM calls ORDER BY key DESC LIMIT 1").get();
/**
 * Tests search this text in the raw request that the vendor got, to learn whether a file was sent
 * or held back.
 */
const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/** Inside JSON the backslash needs an escape, so it stands between two placeholders. */
const SECRET = "hunter\\23";
/**
 * The source of a regular expression. [PASSWORD_1] stands for the whole secret, while 2 and 3
 * stand for the parts around its backslash. The number of backslashes depends on how deep the text
 * is nested: the single one is written as two in a JSON string, and as four where a tool's
 * arguments are JSON inside JSON. Hence one or more are allowed.
 */
const HIDDEN = String.raw`\[PASSWORD_2\]\\+\[PASSWORD_3\]`;
const SCHEMA = { type: "object", properties: { text: { type: "string" } } };
/**
 * Both the tool that a program declares and the call that the vendor is told to make take their
 * name from here, so the two agree.
 */
const CALL = { id: "call_1", name: "write_file" };

interface Asked {
  model: string;
  prompt: string;
  picture?: boolean;
  signal?: AbortSignal;
}
interface Answered {
  text: string;
  /**
   * The `text` argument of the call after parsing. It is unknown, not a string, because one test
   * has the vendor put an object there, with a placeholder as its key.
   */
  call?: { name: string; text: unknown };
  /** Answers the call, and gives the model's last text. */
  proceed?(result: string): Promise<string>;
}
/**
 * One face for three packages, so that the same tests run for each pair of program and vendor.
 * What differs between the packages stays inside the three functions below.
 */
interface Client {
  ask(asked: Asked): Promise<Answered>;
  stream(asked: Asked, onText?: (text: string) => void): Promise<Answered>;
}

/**
 * A function and not a constant, since apiKey and origin get their values only in beforeAll.
 * Retries are off: the package would otherwise repeat a failed request by itself, which would use
 * up the next prepared answer and add a question that no test expects.
 */
const createOpenai = (): Client => {
  const client = new OpenAI({ apiKey, baseURL: `${origin}/v1`, maxRetries: 0 });
  type Messages = OpenAI.ChatCompletionMessageParam[];
  // The body is kept after the first request, because proceed sends it again with the later turns
  // appended.
  const request = ({ model, prompt, picture }: Asked) => ({
    model,
    messages: [
      {
        role: "user",
        content: picture
          ? [
              { type: "text", text: prompt },
              { type: "image_url", image_url: { url: `data:image/png;base64,${PIXEL}` } },
            ]
          : prompt,
      },
    ] as Messages,
    tools: [
      { type: "function", function: { name: CALL.name, parameters: SCHEMA } },
    ] as OpenAI.ChatCompletionTool[],
  });
  // Serves whole and streamed answers alike, as the package puts a finished stream into the same
  // form. Without a tool call the spread adds nothing, and both call and proceed are missing.
  function read({ message }: OpenAI.ChatCompletion.Choice, asked: ReturnType<typeof request>): Answered {
    const [call] = message.tool_calls ?? [];
    return {
      text: message.content ?? "",
      ...(call?.type === "function" && {
        call: { name: call.function.name, text: JSON.parse(call.function.arguments).text },
        // Sends the model's message back as the program received it, so with the real secret in
        // its arguments. The service has to hide it a second time, which the test checks in the
        // second question.
        proceed: async (content) => {
          const messages = [
            ...asked.messages,
            message,
            { role: "tool", tool_call_id: call.id, content },
          ] as Messages;
          const { choices } = await client.chat.completions.create({ ...asked, messages });
          return choices[0]?.message.content ?? "";
        },
      }),
    };
  }
  return {
    async ask(asked) {
      const body = request(asked);
      const { choices } = await client.chat.completions.create(body, { signal: asked.signal });
      return read(choices[0] as OpenAI.ChatCompletion.Choice, body);
    },
    async stream(asked, onText) {
      const body = request(asked);
      const running = client.chat.completions.stream(body, { signal: asked.signal });
      running.on("content", (delta) => onText?.(delta));
      // Waits for the end of the stream and gives the pieces put together, tool arguments
      // included. onText has by then seen each piece of text.
      const { choices } = await running.finalChatCompletion();
      return read(choices[0] as OpenAI.ChatCompletion.Choice, body);
    },
  };
};

/**
 * The base address has no /v1 here, as this package adds it to its paths itself, while the one
 * above expects it in the address.
 */
const createAnthropic = (): Client => {
  const client = new Anthropic({ apiKey, baseURL: origin, maxRetries: 0 });
  // This form demands max_tokens in each request, so it has to be set even where a test does not
  // care.
  const request = ({ model, prompt, picture }: Asked) => ({
    model,
    max_tokens: 1_000,
    messages: [
      {
        role: "user",
        content: [
          ...(picture
            ? [{ type: "image", source: { type: "base64", media_type: "image/png", data: PIXEL } }]
            : []),
          { type: "text", text: prompt },
        ],
      },
    ] as Anthropic.MessageParam[],
    tools: [{ name: CALL.name, input_schema: SCHEMA }] as Anthropic.Tool[],
  });
  // The text may be spread over several blocks and is joined without a separator. The call's input
  // is already an object here, not a JSON text as in the form above.
  function read({ content }: Anthropic.Message, asked: ReturnType<typeof request>): Answered {
    const textOf = (blocks: Anthropic.ContentBlock[]) =>
      blocks.flatMap((block) => (block.type === "text" ? block.text : [])).join("");
    const call = content.find((block) => block.type === "tool_use");
    return {
      text: textOf(content),
      ...(call && {
        call: { name: call.name, text: (call.input as { text: unknown }).text },
        // This form has no role for tools. The result goes into a message of the user, right after
        // the assistant's content with the tool_use block of the same id.
        proceed: async (result) => {
          const results = [{ type: "tool_result" as const, tool_use_id: call.id, content: result }];
          const messages = [
            ...asked.messages,
            { role: "assistant" as const, content },
            { role: "user" as const, content: results },
          ];
          return textOf((await client.messages.create({ ...asked, messages })).content);
        },
      }),
    };
  }
  return {
    async ask(asked) {
      const body = request(asked);
      return read(await client.messages.create(body, { signal: asked.signal }), body);
    },
    async stream(asked, onText) {
      const body = request(asked);
      const running = client.messages.stream(body, { signal: asked.signal });
      running.on("text", (delta) => onText?.(delta));
      return read(await running.finalMessage(), body);
    },
  };
};

/**
 * This package takes the signal inside the config and not as an option beside the body, so request
 * puts it there, and only if there is one.
 */
const createGoogle = (): Client => {
  const client = new GoogleGenAI({ apiKey, httpOptions: { baseUrl: origin } });
  const request = ({ model, prompt, picture, signal }: Asked) => ({
    model,
    contents: [
      {
        role: "user",
        parts: [
          { text: prompt },
          ...(picture ? [{ inlineData: { mimeType: "image/png", data: PIXEL } }] : []),
        ],
      },
    ] as object[],
    config: {
      tools: [{ functionDeclarations: [{ name: CALL.name, parametersJsonSchema: SCHEMA }] }],
      ...(signal && { abortSignal: signal }),
    },
  });
  type Parts = {
    text?: string;
    thought?: boolean;
    functionCall?: { id?: string; name?: string; args?: { text?: unknown } };
  }[];
  function read(parts: Parts, asked: ReturnType<typeof request>): Answered {
    // Parts marked as thoughts are the model's thinking and do not belong to its answer.
    const textOf = (given: Parts) =>
      given.flatMap(({ text, thought }) => (thought ? [] : (text ?? []))).join("");
    const call = parts.find(({ functionCall }) => functionCall)?.functionCall;
    return {
      text: textOf(parts),
      ...(call && {
        call: { name: call.name ?? "", text: call.args?.text },
        // Returns the model's parts unchanged, as they also hold fields that this test's own type
        // does not name.
        proceed: async (output) => {
          const functionResponse = { id: call.id, name: call.name, response: { output } };
          const contents = [
            ...asked.contents,
            { role: "model", parts },
            { role: "user", parts: [{ functionResponse }] },
          ];
          const { candidates } = await client.models.generateContent({ ...asked, contents });
          return textOf((candidates?.[0]?.content?.parts ?? []) as Parts);
        },
      }),
    };
  }
  return {
    async ask(asked) {
      const body = request(asked);
      const { candidates } = await client.models.generateContent(body);
      return read((candidates?.[0]?.content?.parts ?? []) as Parts, body);
    },
    // The package hands out the chunks and nothing that joins them, so the parts are gathered here
    // and read like those of a whole answer.
    async stream(asked, onText) {
      const body = request(asked);
      const parts: Parts = [];
      for await (const { candidates } of await client.models.generateContentStream(body)) {
        // A chunk may come without candidates or parts, for example one that only tells the usage.
        // It then adds nothing.
        const added = (candidates?.[0]?.content?.parts ?? []) as Parts;
        parts.push(...added);
        for (const { text } of added) if (text) onText?.(text);
      }
      return read(parts, body);
    },
  };
};

const CLIENTS = { openai: createOpenai, anthropic: createAnthropic, google: createGoogle };
const NAMES = ["openai", "anthropic", "google"] as const;
/**
 * Nine pairs, each with the program first and the vendor second. In three of them both speak the
 * same dialect, so the request can be passed on. In the other six it has to be written anew.
 */
const PAIRS = NAMES.flatMap((program) => NAMES.map((vendor) => [program, vendor] as const));

describe.each(PAIRS)("a program for %s, answered by %s", (program, vendor) => {
  const model = MODELS[vendor];
  let client: Client;
  // The body of describe runs while the tests are collected, before there is a key or an address.
  // The client therefore has to wait for this hook.
  beforeAll(() => {
    client = CLIENTS[program]();
  });

  test("gets an answer and a stream, and shows a picture", async () => {
    // Prepared answers are used in their order: the first goes to ask, the second to stream.
    vendors.answerNext("Good morning", "Good evening to you");
    expect((await client.ask({ model, prompt: "Hello", picture: true })).text).toBe("Good morning");
    const pieces: string[] = [];
    const { text } = await client.stream({ model, prompt: "Hello" }, (piece) => pieces.push(piece));
    expect(text).toBe("Good evening to you");
    expect(pieces.join("")).toBe(text);
    // An answer that the service had gathered and sent at once would also have the right text.
    // Only the number of pieces shows that it was streamed.
    expect(pieces.length).toBeGreaterThan(2);
    expect(vendors.questions[0]).toMatchObject({
      protocol: vendor,
      model,
      files: [{ mediaType: "image/png", base64: PIXEL }],
    });
  });

  test("a tool is called with the secret that the vendor never saw, and its answer goes back", async () => {
    // The placeholder stands once as a key and once inside a value, since both have to be turned
    // back into the secret.
    const input = JSON.stringify({ text: { "[PASSWORD_1]": "login [PASSWORD_1] now" } });
    // Finds the first placeholder, the one that is a key, and cuts inside it. The vendor sends
    // {"text":{"[PASS, then WOR, then D_1] and the rest, so no single piece shows the whole
    // placeholder.
    const cut = input.indexOf("WORD");
    const call = { ...CALL, input: [input.slice(0, cut), input.slice(cut, cut + 3), input.slice(cut + 3)] };
    for (const way of ["ask", "stream"] as const) {
      // The checks below read the first and second question of this way alone, so those of the way
      // before must go.
      vendors.reset();
      vendors.answerNext({ text: ["The [PASS", "WORD_1", "] it is"], call }, "Done");
      const answered = await client[way]({ model, prompt: `The password is "${SECRET}". Write it down.` });
      expect(answered.text).toBe(`The ${SECRET} it is`);
      expect(answered.call).toEqual({ name: "write_file", text: { [SECRET]: `login ${SECRET} now` } });
      expect(await answered.proceed?.(`written, password: ${SECRET}`)).toBe("Done");
      // Looks at both questions, the first with the user's words and the second with the call and
      // its result.
      for (const { raw } of vendors.questions) expect(raw).not.toContain("hunter2");
      expect(vendors.questions[1]?.raw).toMatch(new RegExp(`login ${HIDDEN} now`));
      expect(vendors.questions[1]?.raw).toMatch(new RegExp(`written, password: ${HIDDEN}`));
    }
  });

  test("a tool searches for what was hidden, though the model escapes the placeholder's brackets", async () => {
    // The model writes the brackets as a regular expression needs them, with a backslash before
    // each. The call is cut into pieces of at most four characters, and the backslashes must be
    // gone together with the placeholder: the program gets grep 'hunter23'. Without a match the
    // list would be empty, which only the types require.
    const input = JSON.stringify({ text: String.raw`grep '\[PASSWORD_1\]'` }).match(/.{1,4}/g) ?? [];
    for (const way of ["ask", "stream"] as const) {
      vendors.answerNext({ text: "", call: { ...CALL, input } });
      const { call } = await client[way]({ model, prompt: 'Where does "password: hunter23" stand?' });
      expect(call?.text).toBe("grep 'hunter23'");
    }
  });

  test("an error has the program's own form", async () => {
    // The message must survive two steps: the service reads it from the vendor's form and writes
    // it in the program's, where the package looks for it. In a wrong form the package would not
    // find these words.
    vendors.answerNext({ status: 400, body: { error: { message: "The test vendor says no." } } });
    await expect(client.ask({ model, prompt: "Hello" })).rejects.toThrow(/The test vendor says no/);
  });

  test("a stop in the middle ends the vendor's request and is booked", async () => {
    const stopping = new AbortController();
    // Has to be called before the request starts, as it gives the question that comes next. Its
    // outcome then tells how the connection to the vendor ended.
    const next = vendors.nextQuestion();
    // 200 pieces with 20 ms between them take about four seconds, so a stop at the first text
    // falls well before the end.
    vendors.answerNext({ text: Array(200).fill("word "), pieceDelayMs: 20 });
    const running = client.stream({ model, prompt: "Hello", signal: stopping.signal }, () =>
      stopping.abort(),
    );
    // How a stopped stream ends differs between the packages and is not the matter here, so a
    // failure is accepted as well.
    await Promise.allSettled([running]);
    expect(await (await next).outcome).toBe("aborted");
    const readLast = () =>
      cloud.db.prepare("SELECT purpose, status, output_tokens FROM calls ORDER BY key DESC LIMIT 1").get();
    // The program has already left when the call is booked, so there is no reply to wait for, and
    // the row is polled.
    await expect
      .poll(readLast)
      .toMatchObject({ purpose: "gateway", status: "error", output_tokens: expect.any(Number) });
    // The vendor had no chance to tell its usage at the end. What had been written up to the stop
    // must count nevertheless.
    expect((readLast() as { output_tokens: number }).output_tokens).toBeGreaterThan(0);
  });
});

/**
 * An account for one test, so that its rules, limits and preferences touch no other. The random
 * address keeps it unique. Each call moves the shared clock on by five seconds, so at most twelve
 * registrations fall into one of its minutes, and times read before and after it differ.
 */
async function newUser() {
  // Registrations are limited by the minute.
  cloud.clock.now += 5_000;
  const account = await register(cloud, `${randomUUID()}@example.org`);
  return { ...account, key: String((await account.post("/v1/api-keys")).body.key) };
}

/**
 * Asks without a package, for requests and replies that must be seen as they are. A string goes
 * out byte for byte, an object as JSON. Headers given here replace the shared key. No content type
 * is set, so fetch calls the body plain text, and the service must read it as JSON all the same.
 */
const send = (path: string, body?: object | string, headers: Record<string, string> = {}) =>
  fetch(`${origin}${path}`, {
    method: body === undefined ? "GET" : "POST",
    headers: { authorization: `Bearer ${apiKey}`, ...headers },
    ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
  });

test("a program finds its model by name, and reads what is wrong with its key or its address", async () => {
  const openai = new OpenAI({ apiKey, baseURL: `${origin}/v1`, maxRetries: 0 });
  const anthropic = new Anthropic({ apiKey, baseURL: origin, maxRetries: 0 });
  // Both packages ask the same address for a model, yet each expects its own form: one looks for
  // `object`, the other for `type`. The service has to tell them apart by something else in the
  // request.
  expect(await openai.models.retrieve("corvane/auto")).toMatchObject({ id: "corvane/auto", object: "model" });
  expect(await anthropic.models.retrieve(MODELS.openai)).toMatchObject({ id: MODELS.openai, type: "model" });
  await expect(openai.models.retrieve("nonsense")).rejects.toThrow(/no model "nonsense"/);
  await expect(openai.audio.speech.create({ model: "any", input: "Hello", voice: "x" })).rejects.toThrow(
    /POST \/v1\/audio\/speech is not offered here/,
  );
  // Google's packages would read the web app's page as a broken answer.
  for (const path of ["/v1beta/files", "/upload/v1beta/files"])
    expect(await (await send(path)).json()).toMatchObject({ error: { code: 404, status: "NOT_FOUND" } });
  // Whoever has left the vendor's own key in place must not read a list in another form.
  const wrong = { apiKey: "sk-of-the-vendor" };
  // withOptions gives a copy, so the client with the valid key stays as it was.
  await expect(openai.withOptions(wrong).models.list()).rejects.toThrow(/valid API key of Corvane/);
  await expect(anthropic.withOptions(wrong).models.list()).rejects.toThrow(/valid API key of Corvane/);
});

test("Java's own client, which offers HTTP/2 with each request, is answered without it", async () => {
  // With one socket that is kept open, the second request has to go over the connection of the
  // first. This fails if the offered upgrade, or a body left unread, has spoiled the connection.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  onTestFinished(() => agent.destroy());
  const headers = {
    connection: "Upgrade, HTTP2-Settings",
    upgrade: "h2c",
    "http2-settings": "AAEAAEAAAAIAAAABAAMAAABkAAQBAAAAAAUAAEAA",
    authorization: `Bearer ${apiKey}`,
  };
  // The second text has 200,000 letters of two bytes each, so its body arrives in many chunks, and
  // a chunk can end in the middle of a letter. The vendor must still get the same text.
  for (const content of ["Grüße", "ü".repeat(200_000)]) {
    const sent = request(`${origin}/v1/chat/completions`, { agent, method: "POST", headers });
    sent.end(JSON.stringify({ model: MODELS.openai, messages: [{ role: "user", content }] }));
    const [reply] = (await once(sent, "response")) as [IncomingMessage];
    expect(await readText(reply)).toContain("sample answer");
    expect(vendors.questions.at(-1)?.turns).toEqual([{ role: "user", content }]);
  }
});

test("a key's first use shows at once", async () => {
  // The new key is then read as the first in the list, although the account has an older one. The
  // check for null holds only because the newest stands in front.
  const { key } = (await user.post("/v1/api-keys")).body;
  const readUse = async () => (await user.get("/v1/api-keys")).body.keys[0].last_used_at;
  expect(await readUse()).toBeNull();
  cloud.clock.now += 1_000;
  await send("/v1/models", undefined, { authorization: `Bearer ${key}` });
  expect(await readUse()).toEqual(expect.any(String));
});

test("packages get their vendors' embeddings, and no secret is embedded", async () => {
  const openai = new OpenAI({ apiKey, baseURL: `${origin}/v1`, maxRetries: 0 });
  const google = new GoogleGenAI({ apiKey, httpOptions: { baseUrl: origin } });
  const texts = ["Two geese", `The password is "${SECRET}"`];
  const model = "text-embedding-3-small";
  const { data } = await openai.embeddings.create({ model, input: texts });
  // One vector for each text and in the same order, as a program matches them by their position.
  expect(data.map(({ embedding }) => embedding)).toEqual([
    [0.25, -0.5],
    [0.25, -0.5],
  ]);
  // An embedding has no written answer, so its output tokens are booked as 0.
  const booked = { vendor: "openai", model, purpose: "gateway", input_tokens: 7, output_tokens: 0 };
  expect(readLastCall()).toMatchObject(booked);
  const { embeddings } = await google.models.embedContent({ model: "gemini-embedding-001", contents: texts });
  expect(embeddings?.map(({ values }) => values)).toHaveLength(2);
  expect(readLastCall()).toMatchObject({ vendor: "google", model: "gemini-embedding-001", status: "ok" });
  expect(vendors.questions).toHaveLength(2);
  // The lookahead refuses "hunter" anywhere in the request, and with the flag s the dot also
  // passes line breaks. After it the two placeholders around the backslash must follow.
  const hidden = /^(?!.*hunter).*\[PASSWORD_\d+\]\\+\[PASSWORD_\d+\]/s;
  for (const { raw } of vendors.questions) expect(raw).toMatch(hidden);

  // "Two geese", as packages write it that count tokens themselves.
  const tokens = [11874, 3980, 2423];
  // A list of numbers is one text, and a list of such lists is several. Both ways must reach the
  // vendor as the words themselves, since numbers could not be searched for secrets.
  for (const input of [tokens, [tokens]]) await openai.embeddings.create({ model, input });
  for (const { raw } of vendors.questions.slice(2)) expect(JSON.parse(raw).input).toEqual(["Two geese"]);
  // A book, as these packages send it at once.
  const book = Array<number[]>(600).fill(Array(500).fill(11874));
  expect((await openai.embeddings.create({ model, input: book })).data).not.toEqual([]);

  const refused = (asked: object) => openai.embeddings.create({ model, input: "Hello", ...asked });
  // The vectors of two models cannot be compared, so a program has to name its model, and the
  // service's own choice is not offered here. Nor is a request in one vendor's form written anew
  // for Google.
  await expect(refused({ model: "corvane/auto" })).rejects.toThrow(/Name the model/);
  await expect(refused({ model: "gemini-embedding-001" })).rejects.toThrow(/Google takes no request/);
  const poor = await newUser();
  await poor.put("/v1/account/spend-limits", { per_message_usd: 0.0000000001, on_limit: "block" });
  await expect(
    openai.withOptions({ apiKey: poor.key }).embeddings.create({ model, input: texts }),
  ).rejects.toThrow(/limit/i);
});

test("a search by vectors tells hidden details apart, whichever request brought them", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { pseudonymizer_mode: "balanced" });
  const openai = new OpenAI({ apiKey: key, baseURL: `${origin}/v1`, maxRetries: 0 });
  const [ada, bob] = ["Ordered by ada@example.org", "Ordered by bob@example.org"];
  const model = "text-embedding-3-small";
  // Three separate requests: one address each, then both in reversed order.
  for (const input of [[ada], [bob], [bob, ada]]) await openai.embeddings.create({ model, input });
  const [[first] = [], [second] = [], last] = vendors.questions.map(({ body }) => body.input) as string[][];
  expect(first).toMatch(/^Ordered by \[EMAIL_ADDRESS_\d+\]$/);
  // If each request counted from 1 again, Ada and Bob would both be [EMAIL_ADDRESS_1], their
  // sentences would be equal, and a search could not tell them apart.
  expect(second).not.toBe(first);
  // The third request must give each address the number that it had when it came alone, whatever
  // its place in the list.
  expect(last).toEqual([second, first]);
});

test("the shell lines of the page set what the packages read", async () => {
  const line = [...(["anthropic", "gemini", "openai"] as const)].map((program) =>
    writeShellLine(program, origin, apiKey),
  );
  // Reads each NAME="value" from the lines, as a shell would, and sets it for this process. The
  // clients below are made without any options, so they work only if these are the names that the
  // packages look for.
  for (const [, name = "", value = ""] of line.join(" ").matchAll(/(\w+)="([^"]*)"/g))
    vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());

  expect((await new Anthropic().models.list()).data.map(({ id }) => id)).toContain(MODELS.google);
  expect((await new OpenAI().models.list()).data.map(({ id }) => id)).toContain(MODELS.anthropic);
  const google: unknown[] = [];
  // This package gives the list page by page, so it is read with a loop. Its names carry "models/"
  // in front, also for models of other vendors.
  for await (const { name } of await new GoogleGenAI({}).models.list()) google.push(name);
  expect(google).toEqual(expect.arrayContaining(["models/corvane/auto", `models/${MODELS.openai}`]));
  const answer = await new GoogleGenAI({}).models.generateContent({
    model: "corvane/auto",
    contents: "Hello",
  });
  expect(answer.text).toContain("sample answer");
});

test.each([MODELS.openai, MODELS.anthropic])(
  "%s reads its own answer as it was from Google's package, which keeps a streamed one in pieces",
  async (model) => {
    const client = new GoogleGenAI({ apiKey, httpOptions: { baseUrl: origin } });
    const chat = client.chats.create({ model });
    async function ask(message: string): Promise<string> {
      let answer = "";
      for await (const { text } of await chat.sendMessageStream({ message })) answer += text ?? "";
      return answer;
    }
    // The package keeps each streamed piece as a part of its own, and sends them all back with the
    // next question. The cuts fall inside a word and between two line breaks.
    vendors.answerNext({ text: ["Twelve gr", "ey\n", "\n", "geese"] }, "Yes");
    expect(await ask("How many?")).toBe("Twelve grey\n\ngeese");
    await ask("Really?");
    // The parts must be joined with nothing between them. A space or line break added there would
    // give the model "Twelve gr ey" as its own words.
    expect(vendors.questions[1]?.turns).toEqual([
      { role: "user", content: "How many?" },
      { role: "assistant", content: "Twelve grey\n\ngeese" },
      { role: "user", content: "Really?" },
    ]);
  },
);

test("a vendor of the program's own dialect gets and sends every byte as it is", async () => {
  // Chosen so that reading and writing the JSON again would show. JSON.stringify would drop the
  // odd spaces, turn 1.0 into 1, put the key "1" before "2", and round the number of twenty
  // digits.
  const request = `{"model": "${MODELS.anthropic}","max_tokens":9, "system":[{"type":"text","text":"A","cache_control":{"type":"ephemeral"}}],
    "messages":[{"role":"user","content":"caf\u00e9"}],"future":{"2":1.0,"1":12345678901234567890},"stream":true}`;
  // A comment line, an unknown event and line ends of both kinds must all come through. The second
  // event carries the usage, which the service has to read while it passes the bytes on.
  const events = [
    ': a comment\n\nevent: future_event\r\ndata: {"type":"future_event", "n":1.0}\r\n\r\n',
    'event: message_delta\ndata: {"type":"message_delta","delta":{"stop_reason":"end_turn"},"usage":{"input_tokens":7,"output_tokens":5}}\n\n',
  ];
  vendors.answerNext({ contentType: "text/event-stream", pieces: events });
  const reply = await send("/v1/messages?beta=true", request, { "anthropic-beta": "one,two" });
  expect(await reply.text()).toBe(events.join(""));
  expect(vendors.questions[0]?.raw).toBe(request);
  expect(readLastCall()).toMatchObject({
    vendor: "anthropic",
    input_tokens: 7,
    output_tokens: 5,
    status: "ok",
  });

  // The same vendor in its newer form, but now with a secret, so that the bytes cannot stay as
  // they are.
  const body = {
    model: MODELS.openai,
    input: [{ role: "user", content: `password: "${SECRET}"` }],
    stream: true,
  };
  // Builds one event of a stream, with a part of the text in `delta`.
  const delta = (type: string, text: string) =>
    `data: ${JSON.stringify({ type, output_index: 0, delta: text })}\n\n`;
  const completed = {
    type: "response.completed",
    response: { usage: { input_tokens: 3, output_tokens: 4 } },
  };
  // The placeholder is cut between two deltas, [PASS and WORD_1], and later stands whole in the
  // closing event. Each of these must lead to the same secret.
  vendors.answerNext({
    contentType: "text/event-stream",
    pieces: [
      delta("response.function_call_arguments.delta", '{"text":"[PASS'),
      delta("response.function_call_arguments.delta", 'WORD_1]"}'),
      `data: ${JSON.stringify({ type: "response.output_item.done", item: { arguments: '{"text":"[PASSWORD_1]"}' } })}\n\n`,
      `data: ${JSON.stringify(completed)}\n\n`,
    ],
  });
  const sent = (await (await send("/v1/responses", body)).text()).split("\n\n").filter(Boolean);
  // Six characters, "data: ", stand before the JSON of each event.
  const [first, second, done] = sent.map((event) => JSON.parse(event.slice(6)));
  // The two pieces are joined before parsing, as neither is JSON alone. It succeeds only if the
  // secret's backslash was escaped for the arguments, and once more for the event.
  expect(JSON.parse(first.delta + second.delta)).toEqual({ text: SECRET });
  expect(JSON.parse(done.item.arguments)).toEqual({ text: SECRET });
  expect(vendors.questions[1]?.raw).not.toContain("hunter");
  expect(readLastCall()).toMatchObject({ vendor: "openai", input_tokens: 3, output_tokens: 4 });
});

test("an answer that a program would fetch later comes at once: its cost would never be counted", async () => {
  const reply = await send("/v1/responses", { background: true, model: MODELS.openai, input: "Hello" });
  expect(reply.status).toBe(200);
  // The comparison is exact: `background` has been taken out, and nothing was put in its place.
  // The program simply gets the finished answer as its reply.
  expect(JSON.parse(vendors.questions[0]?.raw ?? "")).toEqual({ model: MODELS.openai, input: "Hello" });
});

test("only whoever pays for a key gets tools and speed whose cost no answer tells", async () => {
  // A new account has no vendor key of its own, so the service's key is used and the service bears
  // the cost.
  const guest = await newUser();
  const headers = { authorization: `Bearer ${guest.key}` };
  const [picture, search] = [{ type: "image_generation" }, { type: "web_search" }];
  const said = { role: "user", content: "Hello" };
  const ask = (tools: object[], input: object[] = []) =>
    send(
      "/v1/responses",
      { service_tier: "priority", model: MODELS.openai, input: [...input, said], tools },
      headers,
    );
  // Of the two tools only the search is passed on.
  await ask([picture, search]);
  // The tool also comes inside the conversation, as some programs send it. Since nothing is left
  // of either list, both `tools` and the whole additional_tools entry vanish, and no empty list is
  // sent.
  await ask([picture], [{ type: "additional_tools", role: "developer", tools: [picture] }]);
  expect(vendors.questions.map(({ body }) => body.tools)).toEqual([[search], undefined]);
  expect(vendors.questions[1]?.body.input).toEqual([said]);
  expect(vendors.questions[0]?.body).not.toHaveProperty("service_tier");

  const { team } = (await guest.post("/v1/teams", { name: "Farm" })).body;
  // From here on the team's own key pays, so the tool and the priority tier go through untouched.
  await guest.post(`/v1/teams/${team.id}/keys/openai`, { key: `${TEST_KEY}-farm` });
  await ask([picture]);
  expect(vendors.questions[2]?.body).toMatchObject({ service_tier: "priority", tools: [picture] });
});

test("a placeholder that the user has written stays, also beside a hidden secret", async () => {
  const prompt = `The password is "${SECRET}". Keep [PASSWORD_1] in the test.`;
  // The user's own words already take the number 1, so the secret must become number 2. In the
  // answer only [PASSWORD_2] may turn into the secret.
  vendors.answerNext("Use [PASSWORD_2], keep [PASSWORD_1]");
  const { text } = await createOpenai().ask({ model: MODELS.openai, prompt });
  expect(text).toBe(`Use ${SECRET}, keep [PASSWORD_1]`);
});

test("where an answer must be an address, a placeholder may stand in its place", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { pseudonymizer_mode: "balanced" });
  // A model held strictly to this schema could not write a placeholder such as [EMAIL_ADDRESS_1],
  // as that is no valid address.
  const schema = { type: "object", properties: { to: { type: "string", format: "email" } } };
  const [type, name] = ["json_schema", "mail"];
  const ask = async (content: string) => {
    const messages = [{ role: "user", content }];
    const called = { name, strict: true, parameters: schema };
    for (const [path, body] of [
      [
        "/v1/chat/completions",
        {
          ...{ model: MODELS.openai, messages, tools: [{ type: "function", function: called }] },
          response_format: { type, json_schema: { name, strict: true, schema } },
        },
      ],
      [
        "/v1/responses",
        {
          ...{
            model: MODELS.openai,
            input: content,
            tools: [{ type: "function", name, parameters: schema }],
          },
          text: { format: { type, name, schema } },
        },
      ],
      [
        "/v1/messages",
        {
          ...{ model: MODELS.anthropic, max_tokens: 9, messages },
          tools: [{ name, strict: true, input_schema: schema }],
          output_config: { format: { type, schema: { ...schema, additionalProperties: false } } },
        },
      ],
    ] as const)
      expect((await send(path, body, { authorization: `Bearer ${key}` })).status, path).toBe(200);
    // The number of pieces less one is how often the words occur. splice(0) also empties the list,
    // so that the next round counts only its own questions.
    return vendors.questions.splice(0).map(({ raw }) => raw.split('"format":"email"').length - 1);
  };
  // The question holds an address, which gets hidden, so the format has to go from the tools and
  // from the answer's form. Without a hidden address both keep it, which makes two in each
  // request.
  expect(await ask("Who wrote to grace@example.org?")).toEqual([0, 0, 0]);
  expect(await ask("Who wrote?")).toEqual([2, 2, 2]);
});

test("the privacy that the user has chosen for every chat holds for programs, which send no sign of it", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { default_privacy_mode: "private" });
  const headers = { authorization: `Bearer ${key}` };
  const messages = [{ role: "user", content: "Write to grace@example.org" }];
  // The answer uses the placeholder, so the check below shows that private mode turns it back for
  // the program.
  vendors.answerNext("Dear [EMAIL_ADDRESS_1]");
  const reply = await send("/v1/messages", { model: MODELS.anthropic, max_tokens: 9, messages }, headers);
  expect(await reply.text()).toContain("Dear grace@example.org");
  await send("/v1/orchestrate", { prompt: "Write to grace@example.org", mode: "single" }, headers);
  expect(vendors.questions).toHaveLength(2);
  for (const { raw } of vendors.questions) expect(raw).not.toContain("grace@");
});

test("in private mode a session goes on after a tool has read a picture, which stays here", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { default_privacy_mode: "private" });
  const address = `data:image/png;base64,${PIXEL}`;
  const image = { type: "image", source: { type: "base64", media_type: "image/png", data: PIXEL } };
  const [asked, data] = ["What does the logo show?", { mimeType: "image/png", data: PIXEL }];
  const call = { id: "toolu_1", name: "read" };
  // A conversation in which the assistant has called a tool and the tool has answered with the
  // given content.
  const inMessages = (content: unknown) => ({
    messages: [
      { role: "user", content: asked },
      { role: "assistant", content: [{ type: "tool_use", ...call, input: {} }] },
      { role: "user", content: [{ type: "tool_result", tool_use_id: call.id, content }] },
    ],
  });
  const shown = { role: "user", content: [{ type: "image_url", image_url: { url: address } }] };
  const recording = { type: "input_audio", input_audio: { data: PIXEL, format: "wav" } };
  const recorded = { role: "user", content: [recording] };
  const model = {
    role: "model",
    parts: [{ functionCall: { name: "read", args: {} }, thoughtSignature: "c2ln" }],
  };
  // Here the picture lies in `parts` beside the response and not among the message's own parts.
  // keepFilesHere drops this field and keeps the rest of the result.
  const response = { functionResponse: { name: "read", response: {}, parts: [{ inlineData: data }] } };
  const google = `/v1beta/models/${MODELS.google}:generateContent`;
  // No message has the assistant's role here. The conversation counts as begun because of the
  // function_call entry, which keepFilesHere looks for as well.
  const input = [
    { role: "user", content: asked },
    { type: "function_call", call_id: "1", name: "read", arguments: "{}" },
    { type: "function_call_output", call_id: "1", output: [{ type: "input_image", image_url: address }] },
  ];
  // Each row has the path, the body, the expected status, and whether the picture reaches the
  // vendor. The last is undefined where no vendor may be asked at all. Files in a conversation
  // that has begun are left out and the request succeeds. In a first question they are refused
  // with 400, also for sound, for Google's other spelling, for single parts without a list, and
  // for a table sent as a file.
  for (const [path, body, status, isSent] of [
    ["/v1/messages", inMessages(`<img src="${address}">`), 200, true],
    ["/v1/messages", inMessages(`<img src="${address.replace(PIXEL, "A".repeat(6_000))}">`), 400, undefined],
    ["/v1/messages", inMessages([image]), 200, false],
    ["/v1/chat/completions", { messages: [{ role: "assistant", content: "Hi" }, shown] }, 200, false],
    ["/v1/responses", { input }, 200, false],
    [google, { contents: [{ parts: [{ text: asked }] }, model, { parts: [response] }] }, 200, false],
    ["/v1/chat/completions", { messages: [shown] }, 400, undefined],
    ["/v1/chat/completions", { messages: [recorded] }, 400, undefined],
    [
      google,
      { contents: [{ parts: [{ inline_data: { mime_type: "image/png", data: PIXEL } }] }] },
      400,
      undefined,
    ],
    [
      google,
      { contents: { parts: { inline_data: { mime_type: "image/png", data: PIXEL } } } },
      400,
      undefined,
    ],
    [
      google,
      { contents: [{ parts: [{ inlineData: { mimeType: "text/csv", data: PIXEL } }] }] },
      400,
      undefined,
    ],
  ] as const) {
    // Without this, questions[0] would belong to the first row that reached a vendor.
    vendors.reset();
    // Google's form has the model in its path, so the name is added only for the others.
    const named = { model: path === "/v1/messages" ? MODELS.anthropic : MODELS.openai, max_tokens: 9 };
    const reply = await send(
      path,
      { ...(path !== google && named), ...body },
      { authorization: `Bearer ${key}` },
    );
    // The path is compared with itself only so that a failure shows which row it was.
    expect([path, reply.status, vendors.questions[0]?.raw.includes(PIXEL)]).toEqual([path, status, isSent]);
  }
});

test("a vendor key that a program brings along serves its own request alone", async () => {
  const { key } = await newUser();
  const headers = { authorization: `Bearer ${key}` };
  const endpoints = { openai: { api_key: "key-of-a-stranger" } };
  // The key is given for this one request. The next request of the same account must go out with
  // the service's own key again.
  await send("/v1/orchestrate", { prompt: "Hello", mode: "single", endpoints }, headers);
  const messages = [{ role: "user", content: "Hello" }];
  await send("/v1/chat/completions", { model: MODELS.openai, messages }, headers);
  expect(vendors.questions.at(-1)?.key).toBe(TEST_KEY);
});

test("a request that is stopped before its answer ends the vendor's one too", async () => {
  const stopping = new AbortController();
  const next = vendors.nextQuestion();
  const asked = createAnthropic().ask({
    model: MODELS.google,
    prompt: "[[silent]]",
    signal: stopping.signal,
  });
  // Waits until the vendor has the request. A stop before that moment would never reach it, and
  // the outcome would say nothing.
  const question = await next;
  stopping.abort();
  await expect(asked).rejects.toThrow();
  expect(await question.outcome).toBe("aborted");
  // The vendor has read it, and charges for that.
  await expect.poll(readLastCall).toMatchObject({ status: "error", input_tokens: 3 });
});

test("an answer that breaks off is booked with the picture that its vendor has read", async () => {
  // The text beside it is only a few words long, so nearly all of the 1,507 tokens booked below
  // stand for the picture. They must be the service's own estimate, since the answer breaks off
  // before it ends.
  const picture = { type: "image_url", image_url: { url: "data:image/png;base64,iVBORw0KGgo=" } };
  const content = [{ type: "text", text: "How many geese? [[break]]" }, picture];
  const messages = [{ role: "user", content }];
  await (await send("/v1/chat/completions", { model: MODELS.openai, messages, stream: true })).text();
  await expect.poll(readLastCall).toMatchObject({ status: "error", input_tokens: 1_507 });
});

test.each([
  ["/v1/messages", { max_tokens: 999 }],
  ["/v1/chat/completions", {}],
])("%s says in its stream that the vendor broke off", async (path, more) => {
  // One of the two models belongs to the path's own dialect, the other has its stream written
  // anew. Both ways have to report the break.
  for (const model of [MODELS.anthropic, MODELS.openai]) {
    const messages = [{ role: "user", content: "Hello [[break]]" }];
    const reply = await send(path, { model, messages, stream: true, ...more });
    // Takes the last event of the stream. The error has to be there: after a stream that merely
    // stops, or that ends as usual, a program would take the half answer for a whole one.
    const last = (await reply.text()).trim().split("data: ").at(-1) ?? "";
    expect(JSON.parse(last).error.message).toContain("broke off");
    expect(readLastCall()).toMatchObject({ status: "error", program: "Coding tool" });
  }
});

test("an answer may bring the likeliest words for each of its own, and one of countless values is refused with the reason", async () => {
  const messages = [{ role: "user", content: "Hello" }];
  const likely = { token: " goose", logprob: -0.000123, bytes: [32, 103, 111, 111, 115, 101] };
  // 2,000 words with 20 alternatives each make 42,000 entries. An answer of this size is still a
  // normal one and must pass.
  const logprobs = Array(2_000).fill({ ...likely, top_logprobs: Array(20).fill(likely) });
  vendors.answerNext({ text: "Geese", extra: { logprobs } });
  const whole = await send("/v1/chat/completions", { model: MODELS.openai, messages });
  expect(await whole.json()).toMatchObject({ choices: [{ message: { content: "Geese" } }], logprobs });

  // One model is passed on and one written anew, each with a whole and with a streamed answer.
  // 200,000 empty objects take few bytes, so it is the number of values that must be limited, not
  // only the length.
  for (const model of [MODELS.openai, MODELS.anthropic])
    for (const stream of [false, true]) {
      vendors.answerNext({ text: "Geese", extra: { padding: Array(200_000).fill({}) } });
      const reply = await send("/v1/chat/completions", { model, messages, stream });
      expect(await reply.text()).toContain("The vendor's answer is too large.");
      expect(readLastCall()).toMatchObject({ status: "error" });
    }
});

test("a refusal that breaks off ends its call, too, and holds no budget any more", async () => {
  // The vendor announces 99 bytes, sends far fewer and closes the connection, so reading its
  // refusal fails halfway.
  const headers = { connection: "close", "content-length": "99" };
  vendors.answerNext({ status: 503, headers, body: { error: "Busy" } });
  const messages = [{ role: "user", content: "Hello" }];
  // The program still learns the vendor's status, although the text of the refusal is incomplete.
  expect((await send("/v1/chat/completions", { model: MODELS.openai, messages })).status).toBe(503);
  expect(readLastCall()).toMatchObject({ status: "error", input_tokens: 0 });
});

test("the service ends although a program has stopped reading", async () => {
  // A cloud of its own, as this test closes it, and the shared one is needed by the tests that
  // follow.
  const own = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });
  const account = await register(own, "ada@example.org");
  const { key } = (await account.post("/v1/api-keys")).body;
  const reply = await own.request("http://127.0.0.1:4000/v1/chat/completions", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({
      model: MODELS.openai,
      stream: true,
      messages: [{ role: "user", content: "Hello [[long]]" }],
    }),
  });
  // Reads a single chunk and then neither goes on nor cancels, so the long answer stays stuck
  // behind a reader who takes nothing more.
  await reply.body?.getReader().read();
  // The check is that this ends at all. If the service waited for the reader, the test would run
  // into its time limit.
  await own.close();
});

test("an answer that the service's end cuts off does not pass for a whole one", async () => {
  const own = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, CORVANE_VENDOR_KEY_ANTHROPIC: TEST_KEY },
  });
  const account = await register(own, "ada@example.org");
  const { key } = (await account.post("/v1/api-keys")).body;
  const replies: Response[] = [];
  // One is passed on, the other one written anew.
  for (const model of [MODELS.openai, MODELS.anthropic]) {
    // Lasts about four seconds, so that both answers are still under way when the service closes.
    vendors.answerNext({ text: Array(200).fill("word "), pieceDelayMs: 20 });
    const messages = [{ role: "user", content: "Hello" }];
    const reply = await own.request("http://127.0.0.1:4000/v1/chat/completions", {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: JSON.stringify({ model, stream: true, messages }),
    });
    replies.push(reply);
  }
  // Reading starts before the close but is awaited after it. Awaited here, both answers would come
  // to their normal end first.
  const texts = replies.map((reply) => reply.text());
  await own.close();
  for (const text of await Promise.all(texts)) {
    const last = text.trim().split("data: ").at(-1) ?? "";
    expect(JSON.parse(last).error.code).toBe("service_ended");
  }
});

test("the service ends although a call could not be booked", async () => {
  const own = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });
  const account = await register(own, "ada@example.org");
  const { key } = (await account.post("/v1/api-keys")).body;
  // Makes each insert into `calls` fail, as a full disk would.
  own.db.exec("CREATE TRIGGER disk_full BEFORE INSERT ON calls BEGIN SELECT raise(ABORT, 'full'); END");
  const reply = await own.request("http://127.0.0.1:4000/v1/chat/completions", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ model: MODELS.openai, messages: [{ role: "user", content: "Hello" }] }),
  });
  // A call that cannot be booked must not look like a success. Closing has to work nevertheless,
  // and may not wait for a booking that will never come.
  expect(reply.ok).toBe(false);
  await own.close();
});

test("nothing of a program's request stays in the memory once it is answered", async () => {
  // The flag is set while the process runs. The present context has no gc function by then, but a
  // context made afterwards does, so it is fetched from a new one.
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  const { open } = cloud.use(createRelay);
  // A function of its own, so that no variable of the test still holds the request once it has
  // returned. Only the WeakRef leaves it.
  async function ask() {
    const { signal } = new AbortController();
    const asked = {
      accountId: user.id,
      purpose: "gateway",
      prompt: "Hello",
      conversationId: undefined,
      signal,
    };
    const relay = await open(asked, async () => 5);
    const request = { long: true };
    // The listener holds the request, and the relay's signal holds the listener. If anything that
    // lives longer kept this signal after finish, the request could not be collected.
    relay.signal.addEventListener("abort", () => void request.long);
    relay.finish();
    return new WeakRef(request);
  }
  const request = await ask();
  // A WeakRef keeps its object alive until the current job has ended. The collector therefore has
  // to run in a later turn.
  await delay(0);
  collectGarbage();
  expect(request.deref()).toBeUndefined();
});

test("an answer rule holds back what it changes, in a stream too", async () => {
  const { post, key } = await newUser();
  const yaml = generateRuleYaml(
    "falcon",
    [createBlock("prompt_phrase", { phrases: "Project Falcon" })],
    [],
    [createBlock("redact", { replacement: "[secret]" })],
  );
  expect((await post("/v1/dwp/import", { yaml })).status).toBe(200);
  for (const stream of [false, true]) {
    // The phrase is cut between two pieces. "Project Fal" alone matches no rule, so a stream has
    // to hold it back until the next piece shows whether it becomes the phrase.
    vendors.answerNext({ text: ["Project Fal", "con starts"], call: { ...CALL, input: ['{"text":"x"}'] } });
    const messages = [{ role: "user", content: "Hello" }];
    const reply = await send(
      "/v1/messages",
      { model: MODELS.anthropic, max_tokens: 9, messages, stream },
      {
        authorization: `Bearer ${key}`,
      },
    );
    const text = await reply.text();
    expect(text).not.toContain("Fal");
    // Joins the texts of all events, or finds the single one of a whole answer. There the tool's
    // input, which also has a field `text`, is found too, hence only a part is compared.
    const words = Array.from(text.matchAll(/"text": ?"([^"]*)"/g), ([, word]) => word).join("");
    expect(words).toContain("[secret] starts");
    expect(text).toContain('"tool_use"');
  }
  // With a rule for answers, two answers to one question are refused.
  const two = { model: MODELS.openai, n: 2, messages: [{ role: "user", content: "Hello" }] };
  expect((await send("/v1/chat/completions", two, { authorization: `Bearer ${key}` })).status).toBe(400);
  // This form says the text twice, first in deltas and then whole in the closing event. Both must
  // be changed in the same way.
  const repeating = [
    { type: "response.output_text.delta", delta: "Project Fal" },
    { type: "response.output_text.delta", delta: "con starts" },
    { type: "response.output_text.done", text: "Project Falcon starts" },
    // What goes into a file stays as the model has written it.
    { type: "response.custom_tool_call_input.delta", output_index: 1, delta: "+Project Falcon" },
    { type: "response.custom_tool_call_input.done", output_index: 1, input: "+Project Falcon" },
    { type: "response.completed", response: { usage: { input_tokens: 3, output_tokens: 4 } } },
  ];
  vendors.answerNext({
    contentType: "text/event-stream",
    pieces: repeating.map((event) => `data: ${JSON.stringify(event)}\n\n`),
  });
  const asked = { model: MODELS.openai, input: "Hello", stream: true };
  const passed = await (await send("/v1/responses", asked, { authorization: `Bearer ${key}` })).text();
  const texts = Array.from(passed.matchAll(/"(delta|text|input)":"([^"]+)"/g), ([, name, text]) => [
    name,
    text,
  ]);
  // The first delta already comes out changed, and the rest follows. What goes to the custom tool
  // keeps the phrase, in its delta and in its closing event.
  expect(texts).toEqual([
    ["delta", "[secret] "],
    ["delta", "starts"],
    ["text", "[secret] starts"],
    ["delta", "+Project Falcon"],
    ["input", "+Project Falcon"],
  ]);

  // The account still has the rule, but these events hold no text that it could change. They must
  // therefore pass byte for byte, with 1.0 and the double line ends.
  const events = [
    'event: ping\ndata: {"type":"ping", "future":1.0}\n\n',
    'data: {"type":"message_stop"}\n\n',
  ];
  vendors.answerNext({ contentType: "text/event-stream", pieces: events });
  const body = {
    model: MODELS.anthropic,
    max_tokens: 9,
    messages: [{ role: "user", content: "Hi" }],
    stream: true,
  };
  const untouched = await send("/v1/messages", body, { authorization: `Bearer ${key}` });
  expect(await untouched.text()).toBe(events.join(""));
});

test.each(["anthropic", "openai"] as const)(
  "an answer that a rule watches streams to a program, and a match ends it: %s",
  async (vendor) => {
    // The program speaks the form of /v1/messages in both cases, so one vendor's stream is passed
    // on and the other's is written anew.
    const { post, key } = await newUser();
    const block = [createBlock("block", { message: "Not here." })];
    const yaml = generateRuleYaml("falcon", [createBlock("prompt_phrase", { phrases: "Falcon" })], [], block);
    expect((await post("/v1/dwp/import", { yaml })).status).toBe(200);
    vendors.answerNext({ text: ["It is ", "called Fal", "con now"] });
    const messages = [{ role: "user", content: "Hello" }];
    const body = { model: MODELS[vendor], max_tokens: 9, messages, stream: true };
    const reply = await (await send("/v1/messages", body, { authorization: `Bearer ${key}` })).text();
    const events = reply.split("\n\n").filter((event) => event.includes("text_delta"));
    // The first words are sent on before the match is known, so the answer is not held back as a
    // whole.
    expect(events[0]).toContain("It is ");
    // No event may contain even the beginning of the phrase, "Fal", and the rule's message has to
    // stand somewhere after the words that were already sent.
    expect(reply).toMatch(/^(?!.*Fal).*Not here\./s);
  },
);

test("a rule that leads away from a subject is told to the model in each form, beside the program's instructions", async () => {
  const { post, key } = await newUser();
  const redirect = [createBlock("redirect", { alternative: "Speak of ducks." })];
  const yaml = generateRuleYaml(
    "falcon",
    [createBlock("prompt_phrase", { phrases: "Falcon" })],
    [],
    redirect,
  );
  expect((await post("/v1/dwp/import", { yaml })).status).toBe(200);
  const ask = async (content: string) => {
    const messages = [{ role: "user", content }];
    const system = [{ type: "text", text: "Be brief" }];
    const parts = [{ text: content }];
    // Six requests: the program's own instructions are missing, empty, a text or a list of blocks,
    // and one of the models needs the request written anew.
    for (const [path, body] of [
      ["/v1/chat/completions", { model: MODELS.openai, messages }],
      ["/v1/chat/completions", { model: MODELS.anthropic, messages }],
      ["/v1/responses", { model: MODELS.openai, input: content, instructions: "Be brief" }],
      ["/v1/messages", { model: MODELS.anthropic, max_tokens: 9, messages, system: "" }],
      ["/v1/messages", { model: MODELS.anthropic, max_tokens: 9, messages, system }],
      [`/v1beta/models/${MODELS.google}:generateContent`, { contents: [{ role: "user", parts }] }],
    ] as const)
      expect((await send(path, body, { authorization: `Bearer ${key}` })).status).toBe(200);
    // Hands over this round's questions and empties the list, so that the next round starts from
    // none.
    return vendors.questions.splice(0);
  };
  const told = await ask("Where does the falcon live?");
  // Once in each request: neither forgotten nor said both in the instructions and in the
  // conversation.
  expect(told.map(({ raw }) => raw.split("Speak of ducks.").length - 1)).toEqual([1, 1, 1, 1, 1, 1]);
  expect(told.map(({ system }) => system.includes("Speak of ducks."))).not.toContain(false);
  // The third and the fifth request bring instructions of their own. These must stand beside the
  // rule's and not be replaced by them.
  expect(told.filter(({ raw }) => raw.includes("Be brief"))).toHaveLength(2);
  expect((await ask("Hello")).filter(({ raw }) => raw.includes("ducks"))).toEqual([]);

  const read = { type: "tool_result", tool_use_id: "toolu_1", content: "falcon.ts" };
  const call = { type: "tool_use", id: "toolu_1", name: CALL.name, input: {} };
  const messages = [
    { role: "user", content: "List the files" },
    { role: "assistant", content: [call] },
    { role: "user", content: [read] },
  ];
  const body = { model: MODELS.anthropic, max_tokens: 9, messages };
  await send("/v1/messages", body, { authorization: `Bearer ${key}` });
  // The name of the file was read by a tool and not said by the user, so it must not set off the
  // rule. Index 0 is right, since both rounds above have emptied the list.
  expect(vendors.questions[0]?.raw, "a file that a tool has read").not.toContain("ducks");
});

test("many rules that lead away from one subject hold up nobody: the model is told of some", async () => {
  const { post, key } = await newUser();
  const rules = Array.from(
    { length: 100 },
    (_, at) =>
      `- {type: blocked_phrases, params: {phrases: [falcon]}, on_match: [{action: redirect, alternative: "Duck ${at}."}]}`,
  );
  const yaml = ["kind: policy", "id: ducks", "version: 1.0.0", "name: Ducks", "rules:", ...rules].join("\n");
  expect((await post("/v1/dwp/import", { yaml })).status).toBe(200);
  const prompt = "Where does the falcon live?";
  const messages = [{ role: "user", content: prompt }];
  const headers = { authorization: `Bearer ${key}` };
  await send("/v1/chat/completions", { model: MODELS.openai, messages }, headers);
  await send("/v1/orchestrate", { prompt, mode: "single" }, headers);
  // Of the hundred rules that match, twenty reach the model, through the gateway and through
  // /v1/orchestrate alike.
  expect(vendors.questions.map(({ system }) => system.match(/Duck \d+/g)?.length)).toEqual([20, 20]);
});

test("an editor that sends the newer form to chat completions is answered by every vendor in that address's own", async () => {
  const parameters = { type: "object", properties: {} };
  // The newer form keeps messages, calls and results as separate entries of `input`, while chat
  // completions nests the calls in the assistant's message. The two calls in a row test that they
  // end up in one message.
  const asked = {
    instructions: "Be brief",
    input: [
      { role: "user", content: [{ type: "input_text", text: `password: "${SECRET}"` }] },
      { type: "reasoning", summary: [], encrypted_content: "x" },
      { role: "assistant", content: [{ type: "output_text", text: "Looking" }] },
      { type: "function_call", call_id: "1", name: "read", arguments: '{"a":1}' },
      { type: "function_call", call_id: "2", name: "read", arguments: '{"a":2}' },
      { type: "function_call_output", call_id: "1", output: "one" },
      { type: "function_call_output", call_id: "2", output: [{ type: "input_text", text: "two" }] },
    ],
    tools: [{ type: "function", name: "read", parameters }],
    reasoning: { effort: "low" },
    max_output_tokens: 99,
    stream: true,
  };
  for (const model of [MODELS.openai, MODELS.anthropic]) {
    vendors.answerNext("It is [PASSWORD_1]");
    const reply = await (await send("/v1/chat/completions", { ...asked, model })).text();
    // The part before the first "data: " and the closing mark are no JSON, so only pieces that
    // begin with a brace are parsed.
    const chunks = reply.split("data: ").flatMap((data) => (data.startsWith("{") ? [JSON.parse(data)] : []));
    expect(chunks.map(({ choices }) => choices[0]?.delta.content ?? "").join("")).toBe(`It is ${SECRET}`);
  }
  const call = (id: string) => ({
    id,
    type: "function",
    function: { name: "read", arguments: `{"a":${id}}` },
  });
  // The comparison is exact. The instructions have become the first message, the reasoning entry
  // is gone, the text and both calls form one message, and each result is a message of its own.
  // The secret shows a single backslash, as the body is already parsed here.
  expect(vendors.questions[0]?.body).toEqual({
    model: MODELS.openai,
    stream: true,
    stream_options: { include_usage: true },
    messages: [
      { role: "system", content: "Be brief" },
      { role: "user", content: [{ type: "text", text: String.raw`password: "[PASSWORD_2]\[PASSWORD_3]"` }] },
      { role: "assistant", content: [{ type: "text", text: "Looking" }], tool_calls: [call("1"), call("2")] },
      { role: "tool", tool_call_id: "1", content: "one" },
      { role: "tool", tool_call_id: "2", content: [{ type: "text", text: "two" }] },
    ],
    tools: [{ type: "function", function: { name: "read", parameters } }],
    reasoning_effort: "low",
    max_completion_tokens: 99,
  });
  expect(vendors.questions[1]?.body).toMatchObject({
    system: "Be brief",
    // With room for the thoughts, which count towards it.
    max_tokens: 32_099,
    tools: [{ name: "read" }],
  });
});

test("an editor's patch, which is no JSON, is a plain text for every model's program", async () => {
  const grammar = { syntax: "lark", definition: "start: /.+/" };
  // Has quotation marks, line breaks and a backslash, each of which needs an escape once the patch
  // becomes a field of a JSON object.
  const patch = `*** Begin Patch\n-"a"\n+"${SECRET}"`;
  const asked = {
    input: [
      { role: "user", content: `password: "${SECRET}"` },
      { type: "custom_tool_call", call_id: "c1", name: "patch", input: patch },
      { type: "custom_tool_call_output", call_id: "c1", output: "Failed" },
    ],
    tools: [{ type: "custom", name: "patch", format: { type: "grammar", ...grammar } }],
  };
  // A model that does not get the tool as such sees one with a single field, `input`. It calls it
  // with this JSON, and the program must get the bare patch back.
  const written = JSON.stringify({ input: patch });
  for (const model of ["gpt-6-luna", MODELS.anthropic, MODELS.google])
    for (const stream of [true, false]) {
      vendors.answerNext({
        text: "",
        call: { id: "c2", name: "patch", input: written.match(/.{1,9}/g) ?? [] },
      });
      const reply = await (await send("/v1/chat/completions", { ...asked, model, stream })).text();
      // Makes one path for both kinds of reply: without "data: " an event is a line of JSON just
      // like a whole answer. Only lines with a tool call are parsed, and the first of them is
      // taken.
      const [{ choices }] = reply
        .replace(/^data: /gm, "")
        .split("\n")
        .flatMap((line) => (line.includes('tool_calls":') ? [JSON.parse(line)] : []));
      const { tool_calls } = choices[0].delta ?? choices[0].message;
      expect(tool_calls).toMatchObject([{ type: "custom", custom: { name: "patch", input: patch } }]);
      const { raw } = vendors.questions.at(-1) ?? {};
      // The tool's grammar and the earlier patch have to reach the model, even where its vendor
      // has no such tool.
      expect(raw).toContain("start: /.+/");
      expect(raw).toContain("Begin Patch");
    }
  // Its own older models know such tools there.
  await send("/v1/chat/completions", { ...asked, model: MODELS.openai });
  expect(vendors.questions.at(-1)?.body.tools).toEqual([
    { type: "custom", custom: { name: "patch", format: { type: "grammar", grammar } } },
  ]);
});

test("what another vendor does not know is dropped, and what would change the answer's form is refused by its name", async () => {
  const messages = [
    { role: "user", content: [{ type: "text", text: "Hi", cache_control: { type: "ephemeral" } }] },
  ];
  const hints = { thinking: { type: "adaptive" }, context_management: {}, future: 1 };
  const asked = { model: MODELS.openai, max_tokens: 9, messages, ...hints };
  expect((await send("/v1/messages", asked)).status).toBe(200);
  // The comparison is exact, so the hint for the cache, the unknown field and the rest are gone.
  // The limit is 9 plus 32,000 as room for the model's thoughts, which count towards it.
  expect(vendors.questions[0]?.body).toEqual({
    model: MODELS.openai,
    messages: [{ role: "user", content: "Hi" }],
    max_completion_tokens: 32_009,
  });
  // Fields that another vendor does not know are harmless while they hold what would apply anyway:
  // no logprobs, no audio, one answer. They must not lead to a refusal.
  const neutral = { model: MODELS.anthropic, messages, logprobs: false, audio: null, n: 1 };
  expect((await send("/v1/chat/completions", neutral)).status).toBe(200);
  const refused = {
    model: MODELS.google,
    messages: [{ role: "user", content: "Hi" }],
    n: 2,
  };
  const reply = await send("/v1/chat/completions", refused);
  expect([reply.status, await reply.text()]).toEqual([400, expect.stringContaining("cannot be passed on")]);
  // Two, so the refused request never reached a vendor.
  expect(vendors.questions).toHaveLength(2);
});

test("fields that a program leaves open with null count as left out for another vendor's model", async () => {
  const tools = [{ type: null, name: "look", description: null, input_schema: { type: "object" } }];
  const messages = [{ role: "user", content: "Hi" }];
  const asked = { model: MODELS.openai, max_tokens: 9, system: null, messages, tools };
  expect((await send("/v1/messages", asked)).status).toBe(200);
  // A null beside the text must not count as a file, nor one beside the functions as a search
  // tool.
  const google = {
    contents: [{ parts: [{ text: "Hi", inlineData: null }] }],
    tools: [{ functionDeclarations: [{ name: "look", parameters: null }], googleSearch: null }],
    generationConfig: { responseMimeType: null, responseSchema: null },
  };
  expect((await send(`/v1beta/models/${MODELS.openai}:generateContent`, google)).status).toBe(200);
});

test.each([MODELS.openai, MODELS.google])(
  "%s gets the whole conversation of a package that has its own vendor hold it",
  async (model) => {
    const client = new Anthropic({ apiKey, baseURL: origin, maxRetries: 0 });
    const inputSchema = { type: "object", properties: {} } as const;
    // The package runs this function itself when the model calls the tool, and then asks again
    // with its result, until an answer comes without a call.
    const tool = betaTool({ name: CALL.name, description: "", inputSchema, run: () => "Written" });
    vendors.answerNext({ text: "", call: { ...CALL, input: ["{}"] } }, "Done");
    const messages = [{ role: "user" as const, content: "Write it down" }];
    const asked = { model, max_tokens: 9, messages, tools: [tool] };
    expect((await client.beta.messages.toolRunner(asked)).content).toMatchObject([{ text: "Done" }]);
    // The last question has to hold the first words and the tool's result, as these vendors keep
    // nothing of the conversation.
    expect(vendors.questions.at(-1)?.raw).toMatch(/Write it down.+Written/);
  },
);

test("where the choice is left to the service, it asks a vendor that can serve the request as it is", async () => {
  const { post, key } = await newUser();
  // The favourite is a preference and no condition: it decides only among vendors that can take
  // the request.
  await post("/v1/account/preferences", { favorite_vendors: ["anthropic"] });
  const messages = [{ role: "user", content: "Hi" }];
  const url = { type: "image_url", image_url: { url: "https://example.org/a.png" } };
  for (const [path, body] of [
    ["/v1/chat/completions", { messages }],
    ["/v1/chat/completions", { messages, n: 2 }],
    ["/v1/chat/completions", { messages: [{ role: "user", content: [url] }] }],
    ["/v1/responses", { input: "Hi" }],
  ] as const) {
    const asked = { ...body, model: "corvane/auto" };
    expect((await send(path, asked, { authorization: `Bearer ${key}` })).status, path).toBe(200);
  }
  // The plain question goes to the favourite. Two answers at once and a picture given by its
  // address go to the vendor of the form itself, though it is not the favourite. So does the newer
  // form, which has no `client` in FORMS and therefore can only be passed on.
  expect(vendors.questions.map(({ vendor }) => vendor)).toEqual(["anthropic", "openai", "openai", "openai"]);
});

test.each([
  "This model's maximum context length is 400000 tokens.",
  "Please reduce the length of the messages or completion.",
  "This model's maximum prompt length is 131072 but the request contains 157612 tokens.",
  "too many tokens: total number of tokens in the prompt cannot exceed 128000",
  "the input length exceeds the context length",
])("a coding tool reads the words by which it shortens its conversation: %s", async (tooLong) => {
  // Each vendor says it in other words. The tool knows the words of its own vendor alone, so the
  // reply must begin with "prompt is too long", and the original message follows for the user.
  vendors.answerNext({ status: 400, body: { error: { message: tooLong } } });
  const asked = { model: MODELS.openai, max_tokens: 9, messages: [{ role: "user", content: "Hi" }] };
  const reply = await send("/v1/messages", asked);
  expect([reply.status, await reply.json()]).toEqual([
    400,
    { type: "error", error: { type: "invalid_request_error", message: `prompt is too long: ${tooLong}` } },
  ]);
});

test("a coding tool reads how long to wait", async () => {
  const asked = { model: MODELS.openai, max_tokens: 9, messages: [{ role: "user", content: "Hi" }] };
  // This answer is written anew for the program, so its header has to be carried over on purpose.
  vendors.answerNext({
    status: 429,
    body: { error: { message: "Slow down" } },
    headers: { "retry-after": "7" },
  });
  const first = await send("/v1/messages", asked);
  expect([first.status, first.headers.get("retry-after")]).toEqual([429, "7"]);
  // The error has no message at all, and the vendor speaks the program's dialect. Its header for
  // retries must arrive all the same.
  vendors.answerNext({ status: 400, body: { error: {} }, headers: { "x-should-retry": "true" } });
  const second = await send("/v1/messages", { ...asked, model: MODELS.anthropic });
  expect(second.headers.get("x-should-retry")).toBe("true");
});

test("a program that has kept the service busy reads how long to wait", async () => {
  const { id, post, key } = await newUser();
  await post("/v1/templates/redaction-email/install", {});
  // Books six seconds of work for the account by moving the clock while the work runs. The request
  // is then told to wait 54 seconds, which is what remains of a minute.
  cloud.use(createRateLimits).takeTime(id, () => {
    cloud.clock.now += 6_000;
  });
  const asked = { model: MODELS.openai, messages: [{ role: "user", content: "Hello" }] };
  const reply = await send("/v1/chat/completions", asked, { authorization: `Bearer ${key}` });
  expect([reply.status, reply.headers.get("retry-after")]).toEqual([429, "54"]);
});

test("a rule that blocks refuses the user's own words once, and never what a tool has read", async () => {
  const { post, key } = await newUser();
  await post("/v1/templates/policy-block-pii/install", {});
  const address = "grace@example.org";
  const ask = async (...messages: object[]) =>
    (
      await send(
        "/v1/messages",
        { model: MODELS.openai, max_tokens: 9, messages },
        { authorization: `Bearer ${key}` },
      )
    ).status;
  const say = (content: string) => ({ role: "user", content });
  // The address stands in the call's arguments and in the tool's result, but in no words of the
  // user. In this conversation it is hidden and not refused.
  const call = { type: "tool_use", id: "c1", name: "read", input: { author: address } };
  const read = [
    say("Read the file"),
    { role: "assistant", content: [call] },
    { role: "user", content: [{ type: "tool_result", tool_use_id: "c1", content: `By ${address}` }] },
  ];
  expect(await ask(...read)).toBe(200);
  expect(await ask(say(`Write to ${address}`))).toBe(403);
  // The first message was refused before, and the program sends it again with each question. Only
  // the newest words are judged, or the conversation could never go on.
  expect(await ask(say(`Write to ${address}`), say("Then write to nobody"))).toBe(200);
  // A coding tool puts the project's notes before its user's words, and a changed file behind a tool's answer.
  const note = { type: "text", text: `<system-reminder>\nBy ${address}\n</system-reminder>` };
  // The note and the user's words lie in the same message. The address is accepted in the note and
  // refused in the words beside it.
  const typed = (text: string) => ({ role: "user", content: [note, { type: "text", text }] });
  const [question, called, answered] = read as [object, object, { content: object[] }];
  expect(await ask(typed("Read the file"))).toBe(200);
  // Here the note stands behind a tool's result, where it must not pass for words of the user
  // either.
  expect(await ask(question, called, { ...answered, content: [...answered.content, note] })).toBe(200);
  expect(await ask(typed(`Write to ${address}`))).toBe(403);
  // A sum of what was said before, or all files, as some tools show them: the rest of them stays.
  const summary = "This session is being continued from a previous conversation.";
  expect(await ask(say(`${summary} Ada has the address ${address}.`))).toBe(200);
  const files = say(`I have *added these files to the chat* so you can go ahead.\nBy ${address}\nPORT=8080`);
  expect(await ask(files, { role: "assistant", content: "Ok." }, say("Use 9090"))).toBe(200);
  // Only the address may be missing from these long messages. Their other words must still reach
  // the vendor.
  for (const rest of ["PORT=8080", "Ada has the address"])
    expect(vendors.questions.some(({ raw }) => raw.includes(rest))).toBe(true);
  // Six of the eight requests. The two that were answered with 403 never reached a vendor.
  expect(vendors.questions).toHaveLength(6);
  for (const { raw } of vendors.questions) expect(raw).not.toContain(address);
});

test("a hidden number reaches a tool as one", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { pseudonymizer_mode: "strict" });
  for (const [program, vendor] of PAIRS) await callWithNumber(program, vendor, key);

  // Codex CLI groups the tools of each server, and brings them in its conversation.
  const parameters = { type: "object", properties: { id: { type: "integer" } } };
  const shop = {
    type: "namespace",
    name: "shop",
    tools: [{ type: "function", name: "look_up", parameters }],
  };
  const said = { role: "user", content: "Look up order 123456789012" };
  // The same group of tools, once in its usual field and once as an entry of the conversation. The
  // service must find the type of `id` in both, although it lies one level deeper, inside the
  // group.
  for (const asked of [
    { input: [said], tools: [shop] },
    { input: [{ type: "additional_tools", role: "developer", tools: [shop] }, said] },
  ]) {
    // The placeholder is a text and has to stand in quotation marks. As the schema asks for an
    // integer, these must vanish together with it: "[NUMBER_1]" becomes 123456789012.
    vendors.answerNext({ text: "", call: { id: "c1", name: "look_up", input: ['{"id":"[NUMBER_1]"}'] } });
    const reply = await send(
      "/v1/responses",
      { ...asked, model: MODELS.openai },
      { authorization: `Bearer ${key}` },
    );
    // The arguments are JSON inside JSON, so their quotation marks have backslashes, which are
    // removed for the comparison.
    expect((await reply.text()).replaceAll("\\", "")).toContain('{"id":123456789012}');
  }
});

test("a hidden number is one in each event of the newer form, also in the last, which has the whole answer", async () => {
  const { post, key } = await newUser();
  await post("/v1/account/preferences", { pseudonymizer_mode: "strict" });
  const parameters = { type: "object", properties: { id: { type: "integer" } } };
  vendors.answerNext({ text: "", call: { id: "c1", name: "look_up", input: ['{"id":"[NUMBER_1]"}'] } });
  const asked = {
    ...{ model: MODELS.openai, stream: true, input: "Look up order 123456789012" },
    tools: [{ type: "function", name: "look_up", parameters }],
  };
  const reply = await send("/v1/responses", asked, { authorization: `Bearer ${key}` });
  const events = (await reply.text()).replaceAll("\\", "");
  // The quotation marks are part of the match, so an id that came as a text would appear in the
  // list as "123456789012" with its marks, and the comparison would fail.
  const ids = Array.from(events.matchAll(/"id":("?\d+"?)/g), ([, id]) => id);
  expect(ids).toEqual(["123456789012", "123456789012", "123456789012"]);
});

test("a code that was hidden stays so once a tool has been called with it, as a text or as a number", async () => {
  const { key } = await newUser();
  const asked = { role: "user", content: "My PIN is 6614. Unlock the door." };
  const name = "unlock";
  // The schema says nothing about the type of `code`, so the number has to be recognised by its
  // value alone.
  const parameters = { type: "object", properties: { code: {} } };
  // Two spellings and three forms make the six questions that are counted below.
  for (const code of ["6614", 6614]) {
    const called = { name, arguments: JSON.stringify({ code }) };
    const tool_calls = [{ id: "c1", type: "function", function: called }];
    const result = { type: "tool_result", tool_use_id: "c1", content: "Done" };
    for (const [path, body] of [
      [
        "/v1/chat/completions",
        {
          model: MODELS.openai,
          tools: [{ type: "function", function: { name, parameters } }],
          messages: [
            asked,
            { role: "assistant", content: null, tool_calls },
            { role: "tool", tool_call_id: "c1", content: "Done" },
          ],
        },
      ],
      [
        "/v1/responses",
        {
          model: MODELS.openai,
          tools: [{ type: "function", name, parameters }],
          input: [
            asked,
            { type: "function_call", call_id: "c1", ...called },
            { type: "function_call_output", call_id: "c1", output: "Done" },
          ],
        },
      ],
      [
        "/v1/messages",
        {
          ...{ model: MODELS.anthropic, max_tokens: 9, tools: [{ name, input_schema: parameters }] },
          messages: [
            asked,
            { role: "assistant", content: [{ type: "tool_use", id: "c1", name, input: { code } }] },
            { role: "user", content: [result] },
          ],
        },
      ],
    ] as const) {
      const reply = await send(path, body, { authorization: `Bearer ${key}` });
      // The text of the reply is compared only loosely. It is there so that a failure shows what
      // the service answered.
      expect([path, reply.status, await reply.text()]).toMatchObject([path, 200, expect.any(String)]);
    }
  }
  expect(vendors.questions).toHaveLength(6);
  for (const { raw } of vendors.questions) expect(raw).not.toContain("6614");
});

/**
 * Asks for one pair of program and vendor, once whole and once streamed. Each of the three fields
 * has its own rule: `id` is an integer, `ids` holds integers in a list, and `note` has no type.
 */
async function callWithNumber(program: keyof typeof MODELS, vendor: keyof typeof MODELS, key: string) {
  // Google's schemas write the names of types in capitals.
  const integer = { type: program === "google" ? "INTEGER" : "integer" };
  const parameters = { type: "object", properties: { id: integer, ids: { items: integer }, note: {} } };
  const tool = { name: "look_up", parameters };
  const prompt = "Look up order 123456789012";
  const messages = [{ role: "user", content: prompt }];
  // The first placeholder is cut between two pieces, [NUM and BER_1]. The quotation mark before it
  // has then already been sent by the vendor, so a stream has to hold it back as well.
  const input = ['{"id":"[NUM', 'BER_1]","ids":["[NUMBER_1]"],', '"note":"[NUMBER_1]"}'];
  for (const stream of [false, true]) {
    vendors.answerNext({ text: "", call: { id: "call_1", name: "look_up", input } });
    const [path, body] = {
      openai: ["/v1/chat/completions", { messages, tools: [{ type: "function", function: tool }] }],
      anthropic: [
        "/v1/messages",
        { max_tokens: 9, messages, tools: [{ name: "look_up", input_schema: parameters }] },
      ],
      google: [
        `/v1beta/models/${MODELS[vendor]}:${stream ? "streamGenerateContent?alt=sse" : "generateContent"}`,
        {
          contents: [{ role: "user", parts: [{ text: prompt }] }],
          tools: [{ functionDeclarations: [tool] }],
        },
      ],
    }[program] as [string, object];
    // For Google the model and the choice of a stream are part of the path, so its body stays as
    // it is.
    const asked = program === "google" ? body : { ...body, model: MODELS[vendor], stream };
    const reply = await (await send(path, asked, { authorization: `Bearer ${key}` })).text();
    expect(vendors.questions.at(-1)?.raw).not.toContain("123456789012");
    // `id` and the entry of `ids` lose their quotation marks, while `note` keeps them, as nothing
    // there asks for a number. The blanks are optional because vendors and writers of JSON differ
    // in them.
    expect(reply.replaceAll("\\", "")).toMatch(
      /"id": ?123456789012, ?"ids": ?\[123456789012\], ?"note": ?"123456789012"/,
    );
  }
}

test("a team's limit on an answer's length holds in every form", async () => {
  const [owner, { id, key, post }] = [await newUser(), await newUser()];
  const { team } = (await owner.post("/v1/teams", { name: "Team" })).body;
  cloud.use(createAccountPeople).members.add(team.id, id, "member");
  // A field that the team has locked sets an upper limit: a higher wish is cut, a lower one stays.
  await owner.put(`/v1/teams/${team.id}/locked-fields`, { max_tokens: 321 });
  const headers = { authorization: `Bearer ${key}` };
  const messages = [{ role: "user", content: "Hi" }];
  await send("/v1/messages", { model: MODELS.anthropic, max_tokens: 999, messages }, headers);
  await send("/v1/messages", { model: MODELS.openai, max_tokens: 999, messages }, headers);
  await send("/v1/chat/completions", { model: MODELS.openai, max_completion_tokens: 99, messages }, headers);
  const contents = [{ parts: [{ text: "Hi" }] }];
  const generationConfig = { topK: 3 };
  await send(`/v1beta/models/${MODELS.google}:generateContent`, { contents, generationConfig }, headers);
  // Also for a model that the service has chosen.
  await post("/v1/account/preferences", { favorite_vendors: ["anthropic"] });
  await send("/v1/messages", { model: "corvane/auto", max_tokens: 999, messages }, headers);
  // 999 becomes 321, and for the second model 321 plus 32,000 as room for its thoughts. The wish
  // for 99 is below the limit and stays. Google's request named no limit and gets one beside its
  // topK.
  expect(vendors.questions.map(({ body }) => body)).toMatchObject([
    { max_tokens: 321 },
    { max_completion_tokens: 32_321 },
    { max_completion_tokens: 99 },
    { generationConfig: { topK: 3, maxOutputTokens: 321 } },
    { max_tokens: 321 },
  ]);
});

test("a team's limit on an answer's length brings back no hidden detail beside it", async () => {
  const [owner, { id, key, post }] = [await newUser(), await newUser()];
  const { team } = (await owner.post("/v1/teams", { name: "Team" })).body;
  cloud.use(createAccountPeople).members.add(team.id, id, "member");
  await owner.put(`/v1/teams/${team.id}/locked-fields`, { max_tokens: 321 });
  await post("/v1/account/preferences", { pseudonymizer_mode: "balanced" });
  // The addresses also stand in the schema, in the same object into which the limit is written.
  const responseJsonSchema = { type: "string", enum: ["grace@example.org", "bob@example.org"] };
  const body = {
    contents: [{ parts: [{ text: "Who wrote, grace@example.org or bob@example.org?" }] }],
    generationConfig: { responseMimeType: "application/json", responseJsonSchema },
  };
  const address = `/v1beta/models/${MODELS.google}:generateContent`;
  expect((await send(address, body, { authorization: `Bearer ${key}` })).status).toBe(200);
  // Both checks matter together. The limit has to be added to the object in which the addresses
  // are already hidden, since one built from the program's own body would bring them back.
  expect(vendors.questions[0]?.raw).toContain('"maxOutputTokens":321');
  expect(vendors.questions[0]?.raw).not.toContain("@example.org");
});

test("while a team requires it, what programs ask is saved, each conversation once", async () => {
  const [owner, member] = [await newUser(), await newUser()];
  const { team } = (await owner.post("/v1/teams", { name: "Team" })).body;
  cloud.use(createAccountPeople).members.add(team.id, member.id, "member");
  const headers = { authorization: `Bearer ${member.key}` };
  const ask = async (path: string, model: string, ...messages: object[]) =>
    (await send(path, { model, messages, ...(path === "/v1/messages" && { max_tokens: 99 }) }, headers))
      .status;
  const say = (content: string) => ({ role: "user", content });
  const listSaved = async () => (await member.get("/v1/sync/search")).body.hits;
  const readSaved = async (id: string) => {
    const { body } = await member.get(`/v1/sync/conversation/${id}`);
    return JSON.parse(body.blob).messages.map(({ content }: { content: string }) => content);
  };

  // Nothing is required yet, so nothing may be saved, and this question must not turn up later.
  await ask("/v1/chat/completions", MODELS.openai, say("Before"));
  expect(await listSaved()).toEqual([]);
  await owner.put(`/v1/teams/${team.id}/locked-fields`, { save_history: true });

  const first = say("My password: hunter\\23 [[say: Two geese.]]");
  // The vendor said "Two geese.", but the program sends it back with other blanks. It must still
  // be recognised as the same answer, or the conversation would be saved twice.
  const answer = { role: "assistant", content: "Two\n\ngeese." };
  await ask("/v1/chat/completions", MODELS.openai, { role: "system", content: "Be brief." }, first);
  // Comes by another path and without the system message, and nevertheless continues the
  // conversation begun above.
  await ask("/v1/messages", MODELS.openai, first, answer, say("More [[say: Three geese.]]"));
  const [conversation, ...others] = await listSaved();
  expect([conversation.tool, others]).toEqual(["A program without a name", []]);
  // The saved words are the user's own, with the password as it was typed, and the answer in the
  // form in which the vendor gave it.
  expect(await readSaved(conversation.id)).toEqual([
    first.content,
    "Two geese.",
    "More [[say: Three geese.]]",
    "Three geese.",
  ]);

  const scripted = { prompt: "Script [[say: Yes.]]", mode: "single", session_id: conversation.id };
  expect((await send("/v1/orchestrate", scripted, headers)).status).toBe(200);
  // The script named the conversation by its session_id, so its question and answer are added at
  // the end of the four messages already there.
  expect((await readSaved(conversation.id)).slice(3)).toEqual(["Three geese.", scripted.prompt, "Yes."]);
  expect((await member.delete(`/v1/threads/${conversation.id}`)).status).toBe(403);
  // The window asks here too, and uploads its chats itself.
  const messages = [say("In the window [[say: Four geese.]]")];
  // Goes out with the account's own session and not with an API key. That is how the service tells
  // the window from a program.
  expect((await member.post("/v1/chat/completions", { model: MODELS.openai, messages })).status).toBe(200);
  expect(await listSaved()).toHaveLength(1);

  // In this mode the service may not keep readable words, yet the team demands that they are
  // saved. As both cannot hold, the question is refused.
  cloud.db.prepare("UPDATE accounts SET encryption_mode = 'private' WHERE id = ?").run(member.id);
  expect(await ask("/v1/messages", MODELS.openai, say("Unsaved")), "the service may hold no word").toBe(403);
});

test("tokens are counted by the vendor, and nothing is booked for it", async () => {
  const before = readLastCall();
  const messages = [{ role: "user", content: "Hello" }];
  const counted = await send("/v1/messages/count_tokens", { model: MODELS.anthropic, messages });
  expect(await counted.json()).toEqual({ input_tokens: COUNTED_TOKENS });
  // This vendor is not the one of the form, so only a positive number is expected and not the test
  // vendor's fixed one.
  const elsewhere = await send("/v1/messages/count_tokens", { model: MODELS.openai, messages });
  expect(((await elsewhere.json()) as { input_tokens: number }).input_tokens).toBeGreaterThan(0);
  expect(readLastCall()).toEqual(before);
  // Nor does it wait for a budget.
  const { put, key } = await newUser();
  // The limit is so small that an ordinary question could not pass. Counting costs nothing, so it
  // must work even then.
  await put("/v1/account/spend-limits", { per_day_usd: 0.000001, on_limit: "block" });
  const headers = { authorization: `Bearer ${key}` };
  const free = await send("/v1/messages/count_tokens", { model: MODELS.anthropic, messages }, headers);
  expect(free.status).toBe(200);
});

/**
 * Each row has the path, the header in which this form's packages send the key, and a body. MODEL
 * is replaced in the path, where Google's form names the model.
 */
const inEachForm = [
  ["/v1/chat/completions", "authorization", { messages: [{ role: "user", content: "Hello geese" }] }],
  ["/v1/messages", "x-api-key", { max_tokens: 9, messages: [{ role: "user", content: "Hello geese" }] }],
  [
    "/v1beta/models/MODEL:generateContent",
    "x-goog-api-key",
    { contents: [{ role: "user", parts: [{ text: "Hello geese" }] }] },
  ],
] as const;

test.each(inEachForm)("%s refuses in its own form", async (path, header, body) => {
  const ask = async (model: string, key = apiKey) => {
    // The shared key that send would add is emptied, so that only the form's own header can
    // identify the program.
    const headers = { authorization: "", [header]: header === "authorization" ? `Bearer ${key}` : key };
    const reply = await send(path.replace("MODEL", model), { ...body, model }, headers);
    return {
      status: reply.status,
      message: ((await reply.json()) as { error?: { message: string } }).error?.message,
    };
  };
  const model = MODELS.openai;
  expect(await ask(model, "dw_wrong")).toEqual({
    status: 401,
    message: expect.stringContaining("API key of Corvane"),
  });
  expect(await ask("mistral-large-latest")).toEqual({
    status: 402,
    message: expect.stringContaining("no key for Mistral"),
  });
  expect(await ask("no-such-model")).toEqual({
    status: 404,
    message: expect.stringContaining("no-such-model"),
  });

  const other = await newUser();
  const rule = (phrase: string) =>
    generateRuleYaml(
      phrase,
      [createBlock("prompt_phrase", { phrases: phrase })],
      [],
      [createBlock("block", { message: `No ${phrase}.` })],
    );
  await other.post("/v1/dwp/import", { yaml: rule("geese") });
  expect(await ask(model, other.key)).toEqual({ status: 403, message: "No geese." });
  const poor = await newUser();
  await poor.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "block" });
  // 402 is the status both for a limit that is reached and for a vendor without a key. Only the
  // message tells them apart.
  expect(await ask(model, poor.key)).toEqual({ status: 402, message: expect.stringMatching(/limit/i) });
  // A program has nobody to ask whether to go on.
  await poor.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "ask" });
  // With "ask" the window would let the user decide. A program gets a refusal that says where the
  // limit can be changed.
  expect((await ask(model, poor.key)).message).toContain("You can raise the limit under Usage, Budgets.");
  // None of the refusals, in whatever form, may come after the vendor has been asked.
  expect(vendors.questions).toEqual([]);
});

test("a limit counts each picture, and each of the answers that a program wants at once", async () => {
  // Changes the shared account, so the limit has to be lifted again at the end, also after a
  // failure.
  const setLimit = (per_message_usd: number | null) =>
    user.put("/v1/account/spend-limits", { per_message_usd, on_limit: "block" });
  await setLimit(0.05);
  onTestFinished(async () => void (await setLimit(null)));
  const ask = async (path: string, body: object) => (await send(path, body)).status;
  const messages = [{ role: "user", content: "Hello" }];
  const contents = [{ parts: [{ text: "Hello" }] }];
  const picture = { type: "image_url", image_url: { url: "data:image/png;base64,QUJD" } };
  // Twenty pictures with hardly a word. The request passes the limit only because each picture is
  // counted, not the list as one.
  const album = [{ role: "user", content: Array(20).fill(picture) }];
  expect(await ask("/v1/chat/completions", { model: MODELS.openai, messages: album })).toBe(402);
  // One answer fits into the limit and fifty do not. The number stands in `n` in one form and in
  // `candidateCount` in the other, and must be multiplied in both.
  for (const [count, status] of [
    [1, 200],
    [50, 402],
  ]) {
    const chat = { model: MODELS.openai, messages, n: count };
    expect(await ask("/v1/chat/completions", chat)).toBe(status);
    const generationConfig = { candidateCount: count };
    const address = `/v1beta/models/${MODELS.google}:generateContent`;
    expect(await ask(address, { contents, generationConfig })).toBe(status);
  }
});

test("what a program asks at once waits for room in a budget that is not used up", async () => {
  const { put, key } = await newUser();
  await put("/v1/account/spend-limits", { per_day_usd: 0.05, on_limit: "block" });
  const messages = [{ role: "user", content: "Hello [[slow]] [[say: Good morning]]" }];
  const body = { model: MODELS.openai, messages };
  const ask = () => send("/v1/chat/completions", body, { authorization: `Bearer ${key}` });
  // All six start together, so the later ones find room taken by those still running. They have to
  // wait until it is free again, and must not be refused as if the money were spent.
  const replies = await Promise.all(Array.from({ length: 6 }, ask));
  expect(replies.map(({ status }) => status)).toEqual(replies.map(() => 200));
});

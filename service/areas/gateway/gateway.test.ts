/** Official packages of three vendors, pointed at the service, which asks a local test vendor in each dialect. */
import Anthropic from "@anthropic-ai/sdk";
import { GoogleGenAI } from "@google/genai";
import OpenAI from "openai";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import {
  COUNTED_TOKENS,
  startTestVendors,
  TEST_KEY,
  type TestVendors,
} from "#node/vendors/testing/testVendors.ts";
import { register, startTestCloud, type TestAccount, type TestCloud } from "../../testing/testCloud.ts";

let vendors: TestVendors;
let cloud: TestCloud;
let user: TestAccount;
let origin: string;
let apiKey: string;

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
  apiKey = (await user.post("/v1/api-keys", { label: "Coding tool" })).body.key;
});
afterAll(async () => {
  await cloud.close();
  await vendors.stop();
});
beforeEach(() => vendors.reset());

const MODELS = { openai: "gpt-5.4", anthropic: "claude-sonnet-5-5", google: "gemini-3.8-flash" };
const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/** Inside JSON the backslash needs an escape. */
const SECRET = "hunter\\23";
const SCHEMA = { type: "object", properties: { text: { type: "string" } } };
const CALL = { id: "call_1", name: "write_file" };

interface Asked {
  model: string;
  prompt: string;
  picture?: boolean;
  signal?: AbortSignal;
}
interface Answered {
  text: string;
  call?: { name: string; text: unknown };
  /** Answers the call, and gives the model's last text. */
  proceed?(result: string): Promise<string>;
}
interface Client {
  ask(asked: Asked): Promise<Answered>;
  stream(asked: Asked, onText?: (text: string) => void): Promise<Answered>;
}

const createOpenai = (): Client => {
  const client = new OpenAI({ apiKey, baseURL: `${origin}/v1`, maxRetries: 0 });
  type Messages = OpenAI.ChatCompletionMessageParam[];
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
  function read({ message }: OpenAI.ChatCompletion.Choice, asked: ReturnType<typeof request>): Answered {
    const [call] = message.tool_calls ?? [];
    return {
      text: message.content ?? "",
      ...(call?.type === "function" && {
        call: { name: call.function.name, text: JSON.parse(call.function.arguments).text },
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
      const { choices } = await running.finalChatCompletion();
      return read(choices[0] as OpenAI.ChatCompletion.Choice, body);
    },
  };
};

const createAnthropic = (): Client => {
  const client = new Anthropic({ apiKey, baseURL: origin, maxRetries: 0 });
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
  function read({ content }: Anthropic.Message, asked: ReturnType<typeof request>): Answered {
    const textOf = (blocks: Anthropic.ContentBlock[]) =>
      blocks.flatMap((block) => (block.type === "text" ? block.text : [])).join("");
    const call = content.find((block) => block.type === "tool_use");
    return {
      text: textOf(content),
      ...(call && {
        call: { name: call.name, text: (call.input as { text: unknown }).text },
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
    const textOf = (given: Parts) =>
      given.flatMap(({ text, thought }) => (thought ? [] : (text ?? []))).join("");
    const call = parts.find(({ functionCall }) => functionCall)?.functionCall;
    return {
      text: textOf(parts),
      ...(call && {
        call: { name: call.name ?? "", text: call.args?.text },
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
    async stream(asked, onText) {
      const body = request(asked);
      const parts: Parts = [];
      for await (const { candidates } of await client.models.generateContentStream(body)) {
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
const PAIRS = NAMES.flatMap((program) => NAMES.map((vendor) => [program, vendor] as const));

describe.each(PAIRS)("a program for %s, answered by %s", (program, vendor) => {
  const model = MODELS[vendor];
  let client: Client;
  beforeAll(() => {
    client = CLIENTS[program]();
  });

  test("gets an answer and a stream, and shows a picture", async () => {
    vendors.answerNext("Good morning", "Good evening to you");
    expect((await client.ask({ model, prompt: "Hello", picture: true })).text).toBe("Good morning");
    const pieces: string[] = [];
    const { text } = await client.stream({ model, prompt: "Hello" }, (piece) => pieces.push(piece));
    expect(text).toBe("Good evening to you");
    expect(pieces.join("")).toBe(text);
    expect(pieces.length).toBeGreaterThan(2);
    expect(vendors.questions[0]).toMatchObject({
      protocol: vendor,
      model,
      files: [{ mediaType: "image/png", base64: PIXEL }],
    });
  });

  test("a tool is called with the secret that the vendor never saw, and its answer goes back", async () => {
    const input = JSON.stringify({ text: "login [PASSWORD_1] now" });
    const cut = input.indexOf("WORD");
    const call = { ...CALL, input: [input.slice(0, cut), input.slice(cut, cut + 3), input.slice(cut + 3)] };
    for (const way of ["ask", "stream"] as const) {
      vendors.reset();
      vendors.answerNext({ text: ["The [PASS", "WORD_1", "] it is"], call }, "Done");
      const answered = await client[way]({ model, prompt: `The password is "${SECRET}". Write it down.` });
      expect(answered.text).toBe(`The ${SECRET} it is`);
      expect(answered.call).toEqual({ name: "write_file", text: `login ${SECRET} now` });
      expect(await answered.proceed?.(`written, password: ${SECRET}`)).toBe("Done");
      for (const { raw } of vendors.questions) expect(raw).not.toContain("hunter2");
      expect(vendors.questions[1]?.raw).toContain("login [PASSWORD_1] now");
      expect(vendors.questions[1]?.raw).toContain("written, password: [PASSWORD_1]");
    }
  });

  test("an error has the program's own form", async () => {
    vendors.answerNext({ status: 400, body: { error: { message: "The test vendor says no." } } });
    await expect(client.ask({ model, prompt: "Hello" })).rejects.toThrow(/The test vendor says no/);
  });

  test("a stop in the middle ends the vendor's request and is booked", async () => {
    const stopping = new AbortController();
    const next = vendors.nextQuestion();
    vendors.answerNext({ text: Array(200).fill("word "), pieceDelayMs: 20 });
    const running = client.stream({ model, prompt: "Hello", signal: stopping.signal }, () =>
      stopping.abort(),
    );
    await Promise.allSettled([running]);
    expect(await (await next).outcome).toBe("aborted");
    const readLast = () =>
      cloud.db.prepare("SELECT purpose, status, output_tokens FROM calls ORDER BY key DESC LIMIT 1").get();
    await expect
      .poll(readLast)
      .toMatchObject({ purpose: "gateway", status: "error", output_tokens: expect.any(Number) });
    expect((readLast() as { output_tokens: number }).output_tokens).toBeGreaterThan(0);
  });
});

test("counts", () => expect(COUNTED_TOKENS).toBe(42));

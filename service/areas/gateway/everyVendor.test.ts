/** A program that was written for one vendor, answered by each of the others: nothing is lost on the way. */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { ANSWERING_MODEL_HEADER } from "#common/api/gateway.ts";
import { asRecord } from "#common/normalise.ts";
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import { at } from "#node/vendors/fields.ts";
import { NEWEST_AT_AZURE } from "#node/vendors/testing/refusals.ts";
import { TEST_KEY, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { createServersModels } from "../../services/assistant/vendorModels.ts";
import { register, type TestCloud } from "../../testing/testCloud.ts";
import { startGateway } from "./testing/startGateway.ts";

/**
 * Set once in `beforeAll` and shared by all tests. Users, keys and booked calls therefore outlive
 * a test, and tests that register somebody need an address of their own.
 */
let vendors: TestVendors;
let cloud: TestCloud;
let key: string;

/** Azure's deployments belong to one user, and no key of the service's own reaches them. */
const KEYED = VENDOR_IDS.filter((vendor) => vendor !== "azure");
/**
 * `ask` writes in Anthropic's form, so these are the vendors for which question and answer have to
 * be translated.
 */
const OTHERS = KEYED.filter((vendor) => vendor !== "anthropic");
const LOCAL_MODEL = "qwen3:4b";

// Vitest runs a function that `beforeAll` returns after the last test, which stops the gateway.
beforeAll(async () => {
  const gateway = await startGateway(KEYED);
  ({ vendors, cloud, key } = gateway);
  return gateway.stop;
});
// The order matters. The reset comes first, then the local model is added, and the refresh comes
// last, as it can find only what is there by then.
beforeEach(async () => {
  vendors.reset();
  vendors.localModels.push({ name: LOCAL_MODEL });
  await cloud.use(createServersModels).refresh();
});

/**
 * The local model is no entry of a fixed list but the one that `beforeEach` has added, so it is
 * named here by hand.
 */
const modelOf = (vendor: VendorId) => (vendor === "ollama" ? LOCAL_MODEL : firstModelOf({ vendor }));

/** Asks as a program for Anthropic's models does. */
const ask = async (vendor: VendorId, more: object = {}) =>
  cloud.request("http://127.0.0.1:4000/v1/messages", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({
      model: `${vendor}:${modelOf(vendor)}`,
      max_tokens: 1_000,
      messages: [{ role: "user", content: "How many?" }],
      ...more,
    }),
  });

/**
 * Gives the reply itself, for tests that look at the status, the headers or a stream.
 * `askInChatForm` is for those that need just the parsed answer.
 */
const sendInChatForm = async (model: string, body: object) =>
  cloud.request("http://127.0.0.1:4000/v1/chat/completions", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ model, messages: [{ role: "user", content: "How many?" }], ...body }),
  });
const askInChatForm = async (model: string, body: object) => (await sendInChatForm(model, body)).json();
/**
 * The newest row alone. A test has to read its reply to the end first, as a streamed call is
 * booked when its stream ends.
 */
const readLastCall = () => cloud.db.prepare("SELECT * FROM calls ORDER BY key DESC LIMIT 1").get();

// Asks for the same answer without a stream and with one. The expected counts are those that the
// test vendors report, so an estimate in their place would fail here.
test.each(OTHERS)("%s answers whole and in pieces, and its own counts are booked", async (vendor) => {
  for (const stream of [false, true]) {
    vendors.answerNext("Twelve grey geese");
    const reply = await (await ask(vendor, { stream })).text();
    // Joins the text fields of a whole answer or of all its events, so one check serves both. An
    // empty text at the start of a block adds nothing.
    const words = Array.from(reply.matchAll(/"text":"([^"]*)"/g), ([, word]) => word).join("");
    expect(words).toBe("Twelve grey geese");
    expect(reply).toContain('"stop_reason":"end_turn"');
    expect(readLastCall()).toMatchObject({ vendor, input_tokens: 1_000, output_tokens: 100, status: "ok" });
  }
});

// The first row needs no translation and the second does. Both send the question to the same
// model, so the second try without a stream must work on either path.
test.each([
  ["in the vendor's own form", sendInChatForm],
  ["in another one", (model: string, more: object) => ask("openai", { model, ...more })],
])("an account that may not have a stream gets the program's all the same: %s", async (_form, send) => {
  const message = "Your organization must be verified to stream this model.";
  // The refusal is used up by the first try, and the words by the second. That gives the two
  // questions at the end, one with `stream` true and one with false, while the program still gets
  // events.
  vendors.answerNext({ status: 400, body: { error: { message, param: "stream" } } }, "Twelve grey geese");
  const reply = await send(`openai:${modelOf("openai")}`, { stream: true });
  expect(reply.headers.get("content-type")).toContain("text/event-stream");
  expect(await reply.text()).toContain("Twelve grey geese");
  expect(vendors.questions.map(({ stream }) => stream)).toEqual([true, false]);
});

// A slash in a model's name could be taken for the next part of the address. The name is tried
// plain, percent-encoded and behind a vendor's prefix.
test("a program in Google's form finds and asks models whose names have slashes", async () => {
  const headers = { authorization: `Bearer ${key}` };
  const body = JSON.stringify({ contents: [{ role: "user", parts: [{ text: "How many?" }] }] });
  const name = firstModelOf({ vendor: "fireworks" });
  for (const address of [
    name,
    encodeURIComponent(name),
    `openrouter:${firstModelOf({ vendor: "openrouter" })}`,
  ]) {
    vendors.answerNext("Twelve");
    const asked = `http://127.0.0.1:4000/v1beta/models/${address}:generateContent`;
    const reply = await cloud.request(asked, { method: "POST", headers, body });
    expect(at(await reply.json(), "candidates", 0, "content", "parts", 0, "text")).toBe("Twelve");
  }
  // Looking a model up is another route than asking it, and has to cope with the slashes under
  // both versions of the address.
  for (const path of ["v1", "v1beta"])
    expect((await cloud.request(`http://127.0.0.1:4000/${path}/models/${name}`, { headers })).status).toBe(
      200,
    );
});

// The package writes base64 for URLs, with `-` and `_` where the usual alphabet has `+` and `/`.
// So `-_-_QQ==` has to become `+/+/QQ==` for the others, while Google gets it unchanged.
// `mime_type` in snake case has to be understood too.
test.each([
  ["google", "-_-_QQ=="],
  ["openai", "+/+/QQ=="],
  ["anthropic", "+/+/QQ=="],
] as const)("%s reads a picture as Google's package for Python writes it", async (vendor, base64) => {
  const picture = { inlineData: { mime_type: "image/png", data: "-_-_QQ==" } };
  const asked = `http://127.0.0.1:4000/v1beta/models/${firstModelOf({ vendor })}:generateContent`;
  await cloud.request(asked, {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ contents: [{ role: "user", parts: [picture, { text: "How many?" }] }] }),
  });
  expect(vendors.questions[0]?.files).toEqual([{ mediaType: "image/png", base64 }]);
});

// The field's own name is in snake case and must be recognised, but what stands inside the schema
// is the program's. If its keys were rewritten as well, `home_town` would become another parameter
// than the one that the tool reads.
test.each(["openai", "anthropic"] as const)(
  "%s is told a tool's parameters as Google's package for Python writes them",
  async (vendor) => {
    const parameters_json_schema = { type: "object", properties: { home_town: { type: "string" } } };
    const asked = `http://127.0.0.1:4000/v1beta/models/${firstModelOf({ vendor })}:generateContent`;
    await cloud.request(asked, {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: JSON.stringify({
        contents: [{ role: "user", parts: [{ text: "How many?" }] }],
        tools: [{ functionDeclarations: [{ name: "count_geese", parameters_json_schema }] }],
      }),
    });
    expect(vendors.questions[0]?.raw).toContain('"home_town":{"type":"string"}');
  },
);

const TOOL = { name: "read_file", input_schema: { type: "object", properties: {} } };
/**
 * The id ties a result to its call. Tests pass the same one to `call` and `result`, in messages
 * that follow each other.
 */
const call = (id: string) => ({ type: "tool_use", id, name: TOOL.name, input: {} });
const result = (id: string) => ({ type: "tool_result", tool_use_id: id, content: "Twelve" });

// Perplexity is left out here and in other tests with tools, since its side refuses any question
// that has them.
test.each(OTHERS.filter((vendor) => vendor !== "perplexity"))(
  "%s takes a coding tool's conversation, with reminders beside its results",
  async (vendor) => {
    const asked = {
      tools: [TOOL],
      messages: [
        { role: "user", content: "How many geese?" },
        { role: "assistant", content: [call("toolu_1"), call("toolu_2")] },
        {
          role: "user",
          content: [result("toolu_1"), result("toolu_2"), { type: "text", text: "A reminder: be brief." }],
        },
      ],
    };
    const input = { path: "geese.md" };
    // Leaves the choice to the model, then forces any tool, then forces this one. Vendors say
    // these three in different ways.
    for (const more of [
      {},
      { tool_choice: { type: "any" } },
      { tool_choice: { type: "tool", name: TOOL.name } },
    ]) {
      // The JSON is cut in the middle of a word. Neither half can be parsed, so an input that is
      // read piece by piece would fail, and one that is joined gives `{"path":"geese.md"}`.
      const pieces = ['{"path":"ge', 'ese.md"}'];
      const reading = { text: "Reading", call: { id: "call_1", name: TOOL.name, input: pieces } };
      // Queued twice, for the streamed question and the whole one below.
      vendors.answerNext(reading, reading);
      const reply = await ask(vendor, { ...asked, ...more, stream: true });
      const text = await reply.text();
      const whole = asRecord(await (await ask(vendor, { ...asked, ...more })).json());
      // The words "Reading" take the first place in the content, so the call is looked for in the
      // second.
      expect(at(whole, "content", 1)).toMatchObject({ type: "tool_use", name: TOOL.name, input });
      expect(text).toContain("Reading");
      expect(text).toContain('"name":"read_file"');
      expect(text).toContain('"stop_reason":"tool_use"');
    }
  },
);

// Ollama's messages carry the tool's name but no id, and both calls here have the same name. The
// order is then all that tells the results apart, so the second result, sent first, must be put
// behind the first.
test.each(["google", "ollama"] as const)(
  "%s reads the results of one tool in the order of its calls, whichever was done first",
  async (vendor) => {
    const answer = (id: string, content: string) => ({ ...result(id), content });
    await ask(vendor, {
      tools: [TOOL],
      messages: [
        { role: "user", content: "Compare both ponds" },
        { role: "assistant", content: [call("toolu_1"), call("toolu_2")] },
        { role: "user", content: [answer("toolu_2", "Seven swans"), answer("toolu_1", "Twelve geese")] },
      ],
    });
    // The raw body is JSON on one line, so this pattern checks the order and not just that both
    // are there.
    expect(vendors.questions[0]?.raw).toMatch(/Twelve geese.*Seven swans/);
  },
);

// The tool must still be in the last question, so the forced choice may be dropped but not the
// search itself.
test("Claude searches the web for a program that forces it to, which its newer models refuse", async () => {
  const tools = [{ type: "web_search_20250305", name: "web_search", max_uses: 8 }];
  const reply = await ask("anthropic", { tools, tool_choice: { type: "tool", name: "web_search" } });
  expect(reply.status).toBe(200);
  expect(vendors.questions.at(-1)?.body).toMatchObject({ tools });
});

// The shared key reaches no deployment at Azure, so this user brings a connection. The length of
// the path makes the address differ between the two runs, 16 and 8.
test.each(["chat/completions", "messages"])(
  "a deployment that takes tools in one form alone gets %s in it",
  async (path) => {
    const user = await register(cloud, `${path.length}@example.org`);
    const connection = {
      api_key: TEST_KEY,
      endpoint: "https://geese.openai.azure.com",
      deployment: NEWEST_AT_AZURE,
    };
    await user.put("/v1/byok/azure/kept", connection);
    const { key: own } = (await user.post("/v1/api-keys")).body;
    const { name, input_schema: parameters } = TOOL;
    // The same tool, written as the form at each path wants it. The other fields of the body are
    // valid in both.
    const tools = path === "messages" ? [TOOL] : [{ type: "function", function: { name, parameters } }];
    const body = {
      model: `azure:${NEWEST_AT_AZURE}`,
      max_tokens: 900,
      tools,
      messages: [{ role: "user", content: "Read" }],
    };
    for (const stream of [false, true]) {
      vendors.answerNext({ text: "", call: { id: "call_1", name, input: ["{}"] } });
      const reply = await cloud.request(`http://127.0.0.1:4000/v1/${path}`, {
        method: "POST",
        headers: { authorization: `Bearer ${own}` },
        body: JSON.stringify({ ...body, stream }),
      });
      expect(await reply.text()).toMatch(/"name":"read_file"/);
      // The question reaches the deployment in the newer form whichever path the program used, and
      // its call comes back under the tool's name in the program's own form.
      expect(vendors.questions.at(-1)).toMatchObject({ protocol: "responses", model: NEWEST_AT_AZURE });
    }
  },
);

// Covers fields and conversations that a vendor may have stopped taking. The gateway has to drop
// or change them, as the programs that send them can't be changed.
test.each(KEYED)(
  "%s answers to what programs have always sent, also where it refuses that by now",
  async (vendor) => {
    const old = { temperature: 0, top_p: 0.9, max_tokens: 500, seed: 7, user: "ada", presence_penalty: 0 };
    const begun = [
      { role: "user", content: "How many geese?" },
      { role: "assistant", content: "There are" },
    ];
    const model = `${vendor}:${modelOf(vendor)}`;
    // A conversation that opens with the assistant's greeting. `begun` is the opposite case, which
    // ends with words of the assistant that the model should go on from.
    const greeted = [{ role: "assistant", content: "Hello, how can I help?" }, ...begun.slice(0, 1)];
    for (const more of [old, { ...old, messages: begun }, { messages: greeted }]) {
      vendors.answerNext("Twelve");
      expect(at(await askInChatForm(model, more), "choices", 0, "message", "content")).toBe("Twelve");
    }
    // For Perplexity this is false, and spreading it adds no field. Its third round is then a
    // plain question without tools.
    const forced = vendor !== "perplexity" && { tools: [TOOL], tool_choice: { type: "any" } };
    // These go out in Anthropic's form, each with an empty system text, which has to be tolerated
    // as well.
    for (const more of [
      { temperature: 0, top_k: 5, thinking: { type: "disabled" } },
      { messages: begun },
      forced,
    ])
      expect((await ask(vendor, { system: "", ...more })).status).toBe(200);
  },
);

test("Fireworks, which ends an answer early unless it has a limit, writes programs whole ones", async () => {
  const model = `fireworks:${modelOf("fireworks")}`;
  // 3,500 words make an answer of 21,000 characters. It must end with "stop" and not with
  // "length", although the program has set no limit.
  vendors.answerNext("goose ".repeat(3_500));
  const streamed = await sendInChatForm(model, { stream: true });
  expect(await streamed.text()).toContain('"finish_reason":"stop"');
  // It refuses a higher one for an answer that does not come in pieces.
  expect((await sendInChatForm(model, { max_tokens: 8_000 })).status).toBe(200);
  // The 8,000 that the program asked for are lowered to 4,096, as this question had no stream.
  expect(vendors.questions.at(-1)?.body.max_tokens).toBe(4_096);
});

// The same 500 tokens become 32,500 under the old name and stay 500 under the current one. The
// extra 32,000 depend on which name the program used, and not on the model that answers.
test("a limit that was set for a retired model leaves its successor room for thoughts", async () => {
  await askInChatForm("deepseek:deepseek-chat", { max_tokens: 500 });
  await askInChatForm(`deepseek:${modelOf("deepseek")}`, { max_tokens: 500 });
  expect(vendors.questions.map(({ body }) => body.max_tokens)).toEqual([32_500, 500]);
});

// A conversation can move between vendors in the middle, with ids in it that another vendor has
// made. Each model has to take them in all three forms that programs ask in.
test.each(KEYED.filter((vendor) => vendor !== "perplexity"))(
  "%s goes on where any other vendor's model has called a tool, in each form",
  async (vendor) => {
    const model = `${vendor}:${modelOf(vendor)}`;
    const { name } = TOOL;
    // As Kimi names its calls, and as long as some names are.
    for (const id of ["functions.read_file:0", `call_${"7".repeat(36)}`]) {
      // The empty fields beside the calls are part of what a program sends back from an earlier
      // answer. They must not lead to a refusal.
      const tool_calls = [{ id, type: "function", function: { name, arguments: "{}" } }];
      const messages = [
        { role: "user", content: "How many geese?" },
        { role: "assistant", content: null, refusal: null, annotations: [], tool_calls },
        { role: "tool", tool_call_id: id, content: "Twelve" },
      ];
      const chat = await askInChatForm(model, {
        tools: [{ type: "function", function: { name } }],
        messages,
      });
      expect(chat).toHaveProperty("choices");
      const tools = [{ name, input_schema: { type: "object" } }];
      const said = { role: "user", content: "How many geese?" };
      // The same exchange in Anthropic's form, with the same id. It must be taken whatever
      // characters the id has and however long it is; the second one has 41.
      const asked = [
        said,
        { role: "assistant", content: [call(id)] },
        { role: "user", content: [result(id)] },
      ];
      expect(await (await ask(vendor, { tools, messages: asked })).json()).toMatchObject({ type: "message" });
    }
    // Shared by both questions below and filled between them, so the second model reads the call
    // exactly as the gateway wrote it for the first.
    const contents: unknown[] = [{ role: "user", parts: [{ text: "How many geese?" }] }];
    const askInGooglesForm = async (asked: string) => {
      const reply = await cloud.request(`http://127.0.0.1:4000/v1beta/models/${asked}:generateContent`, {
        method: "POST",
        headers: { authorization: `Bearer ${key}` },
        body: JSON.stringify({ contents, tools: [{ functionDeclarations: [{ name }] }] }),
      });
      return at(await reply.json(), "candidates", 0, "content");
    };
    // Only the first question needs a prepared answer, as it has to bring a call whose id came
    // from a third vendor.
    vendors.answerNext({ text: "", call: { id: "functions.read_file:0", name, input: ["{}"] } });
    contents.push(await askInGooglesForm("openai:gpt-5.4"));
    // The result names its tool but gives no id, so it has to be matched to the call by the name.
    contents.push({ role: "user", parts: [{ functionResponse: { name, response: { output: "Twelve" } } }] });
    expect(await askInGooglesForm(model)).toMatchObject({ role: "model" });
  },
);

const PDF = "JVBERi0xLjQKJSVFT0Y=";

// One conversation holds what tends to differ between vendors: the role "developer", a document as
// a data URL, an assistant's message with null content, and a wish for one call at a time.
test.each(KEYED.filter((vendor) => vendor !== "perplexity"))(
  "%s goes on with a conversation of OpenAI's models, its roles, calls and documents",
  async (vendor) => {
    const read = { name: TOOL.name, parameters: TOOL.input_schema };
    const file = { filename: "geese.pdf", file_data: `data:application/pdf;base64,${PDF}` };
    const body = {
      tools: [{ type: "function", function: read }],
      parallel_tool_calls: false,
      messages: [
        { role: "developer", content: "Be brief." },
        { role: "user", content: [{ type: "file", file }] },
        {
          role: "assistant",
          content: null,
          tool_calls: [{ id: "call_1", type: "function", function: { name: TOOL.name, arguments: "{}" } }],
        },
        { role: "tool", tool_call_id: "call_1", content: "Twelve" },
        { role: "user", content: "How many geese?" },
      ],
    };
    vendors.answerNext("Twelve");
    // The question itself must be answered, also by a model that could not read the document.
    const reply = await askInChatForm(`${vendor}:${modelOf(vendor)}`, body);
    expect(at(reply, "choices", 0, "message", "content")).toBe("Twelve");
    // Some take it as it came. Others read no documents, and would refuse the whole conversation for one.
    expect(vendors.questions[0]?.raw).toMatch(/JVBERi0xLjQKJSVFT0Y=|geese.pdf.+ is left out/);
  },
);

test.each(KEYED.filter((vendor) => vendor !== "perplexity"))(
  "%s calls a tool whose name is longer than most vendors take",
  async (vendor) => {
    // The name has 5 + 72 + 5 = 82 characters. Vendors other than Anthropic are given one of 64 in
    // its place, and the program must still see its own.
    const name = `mcp__${"geese_".repeat(12)}count`;
    const used = { type: "tool_use", id: "toolu_1", name, input: {} };
    const messages = [
      { role: "user", content: "How many geese?" },
      { role: "assistant", content: [used] },
      { role: "user", content: [result("toolu_1")] },
    ];
    vendors.answerNext("");
    await ask(vendor, { tools: [{ ...TOOL, name }] });
    // Takes the name as the vendor was told it, since how a long one is shortened is not fixed by
    // this test. Only its length is.
    const known = /"name":"(mcp__[^"]*)"/.exec(String(vendors.questions[0]?.raw))?.[1] ?? "";
    expect(known.length).toBe(vendor === "anthropic" ? name.length : 64);
    // The vendor calls the tool by the name that it knows. The second question also carries an
    // earlier call under the long name, so both directions are checked at once.
    vendors.answerNext({ text: "", call: { id: "call_1", name: known, input: ["{}"] } });
    const reply = await (await ask(vendor, { tools: [{ ...TOOL, name }], messages })).json();
    expect(asRecord(reply).content).toContainEqual(expect.objectContaining({ type: "tool_use", name }));
  },
);

// The first question is asked just to learn the name that the vendor was told. The second answers
// with it, and the program has to get back `files.read` with its dot.
test.each(["openai:gpt-5.4", "anthropic:claude-sonnet-5-5"])(
  "%s calls a tool with a dot in its name, which Google's models alone take",
  async (model) => {
    const askForTool = async () => {
      const reply = await cloud.request(`http://127.0.0.1:4000/v1beta/models/${model}:generateContent`, {
        method: "POST",
        headers: { authorization: `Bearer ${key}` },
        body: JSON.stringify({
          contents: [{ role: "user", parts: [{ text: "How many?" }] }],
          tools: [{ functionDeclarations: [{ name: "files.read" }] }],
        }),
      });
      return at(await reply.json(), "candidates", 0, "content", "parts", 0);
    };
    await askForTool();
    const known = /"name":"(files[^"]*)"/.exec(String(vendors.questions[0]?.raw))?.[1] ?? "";
    // Word characters and hyphens are left, so the dot is gone. What stands in its place is open.
    expect(known).toMatch(/^[\w-]+$/);
    vendors.answerNext({ text: "", call: { id: "call_1", name: known, input: ["{}"] } });
    expect(await askForTool()).toMatchObject({ functionCall: { name: "files.read" } });
  },
);

// A coding tool sends its whole conversation each time. If an old picture led to a refusal, every
// later question of the session would be refused too.
test("a picture that a tool has read, or that was refused, does not end a session with a model that sees none", async () => {
  const picture = {
    type: "image",
    source: { type: "base64", media_type: "image/png", data: "iVBORw0KGgo=" },
  };
  const asked = { role: "user", content: "What does it show?" };
  const read = { type: "tool_result", tool_use_id: "toolu_1", content: [picture] };
  const messages = [
    asked,
    { role: "assistant", content: [call("toolu_1")] },
    { role: "user", content: [read] },
  ];
  // Two models without eyes, then one that sees. The third shows that the picture is left out by
  // model and not for all.
  for (const vendor of ["deepseek", "groq", "google"] as const)
    await ask(vendor, { tools: [TOOL], messages });
  // The data itself is looked for. The first two questions must be without it, and a note has to
  // tell the model that something is missing.
  const seen = vendors.questions.map(({ raw }) => raw.includes("iVBORw0KGgo="));
  expect(seen).toEqual([false, false, true]);
  expect(vendors.questions[0]?.raw).toContain("is left out");

  // A new one is refused, and the program then sends it again in front of the next question.
  const shown = { role: "user", content: [picture] };
  // A picture in the newest question is what the user asks about, so leaving it out silently would
  // mislead. Once another question stands behind it, it counts as past and is replaced by the
  // note.
  expect((await ask("deepseek", { messages: [shown] })).status).toBe(400);
  expect((await ask("deepseek", { messages: [shown, { role: "user", content: "Never mind" }] })).status).toBe(
    200,
  );
  expect(vendors.questions.at(-1)?.raw).toMatch(/is left out.*Never mind/);
});

// The earlier tests name their model. Here the service chooses one, and could find none if it
// asked for a model that reads the file. The lent key makes DeepSeek's a candidate, and it has to
// be taken with the file left out.
test("where the service chooses the model, what a tool has read ends no session with models that can't read it", async () => {
  // Registrations are limited by the minute.
  cloud.clock.now += 60_000;
  const user = await register(cloud, "reader@example.org");
  await user.post("/v1/byok/lend", { endpoints: { deepseek: { api_key: TEST_KEY } } });
  const headers = { authorization: `Bearer ${(await user.post("/v1/api-keys")).body.key}` };
  // All questions offer the tool, and differ in their messages alone.
  const askAny = (...messages: object[]) =>
    cloud.request("http://127.0.0.1:4000/v1/messages", {
      method: "POST",
      headers,
      body: JSON.stringify({ model: "corvane/auto", max_tokens: 1_000, tools: [TOOL], messages }),
    });
  const say = (...content: object[]) => ({ role: "user", content });
  const question = { type: "text", text: "What does it show?" };
  // Pictures and documents are told apart when a model is chosen, so both go through the same
  // three steps.
  for (const [type, media_type, data] of [
    ["image", "image/png", "iVBORw0KGgo="],
    ["document", "application/pdf", PDF],
  ]) {
    const file = { type, source: { type: "base64", media_type, data } };
    const called = { role: "assistant", content: [call("toolu_1")] };
    const read = { ...result("toolu_1"), content: [file] };
    // Here the file is inside a tool's result. The user can't take it back, so the question is
    // answered and not refused.
    expect((await askAny(say(question), called, say(read))).status).toBe(200);
    expect(vendors.questions.at(-1)).toMatchObject({
      vendor: "deepseek",
      raw: expect.stringContaining("is left out"),
    });
    // A first question is refused for its own. The program then sends it again in front of the next one.
    expect((await askAny(say(file))).status).toBe(400);
    expect((await askAny(say(file), say(question))).status).toBe(200);
  }
});

// The same rule in the other form, where the picture stands in the user's own message and an
// answer has already followed it.
test("a picture that another model was shown does not end a chat in OpenAI's form with one that sees none", async () => {
  const image_url = { url: "data:image/png;base64,iVBORw0KGgo=" };
  const content = [
    { type: "text", text: "What is it?" },
    { type: "image_url", image_url },
  ];
  const shown = { role: "user", content };
  const next = { role: "user", content: "How many?" };
  // OpenAI's model comes last and does get the picture, which shows that the messages themselves
  // are not changed for the others.
  for (const vendor of ["deepseek", "groq", "openai"] as const)
    await askInChatForm(`${vendor}:${modelOf(vendor)}`, {
      messages: [shown, { role: "assistant", content: "A goose" }, next],
    });
  expect(vendors.questions.map(({ raw }) => raw.includes("iVBORw0KGgo="))).toEqual([false, false, true]);
  // The user's words stay at their place, and the note takes that of the picture behind them.
  expect(vendors.questions[0]?.turns[0]?.content).toMatch(/^What is it\?\s+A picture is left out/);

  // One that was refused comes again in front of the next question.
  await askInChatForm(`deepseek:${modelOf("deepseek")}`, { messages: [shown, next] });
  expect(vendors.questions.at(-1)?.raw).not.toContain("iVBORw0KGgo=");
});

// The document is in the same message as the tool's result but outside it, so it is neither a new
// question of the user nor part of what the tool returned.
test("a document that a program brings beside its tool's result does not end a session with a model that reads none", async () => {
  const document = { type: "document", source: { type: "base64", media_type: "application/pdf", data: PDF } };
  const messages = [
    { role: "user", content: "How many geese?" },
    { role: "assistant", content: [call("toolu_1")] },
    { role: "user", content: [result("toolu_1"), document] },
  ];
  expect((await ask("deepseek", { tools: [TOOL], messages })).status).toBe(200);
  // The result must still come first, with the note behind it.
  expect(vendors.questions[0]?.raw).toMatch(/Twelve.*is left out/);
});

// Asks the same Claude model from two other forms. A result can hold more than one text there, and
// whatever is not carried over would be lost without an error.
test("another vendor's model reads all that a tool has answered, with its pictures", async () => {
  const image_url = { url: "data:image/png;base64,iVBORw0KGgo=" };
  const tool_calls = [{ id: "call_1", type: "function", function: { name: TOOL.name, arguments: "{}" } }];
  const content = [
    { type: "text", text: "Twelve" },
    { type: "image_url", image_url },
  ];
  await askInChatForm("claude-sonnet-5-5", {
    messages: [
      { role: "user", content: "How many?" },
      { role: "assistant", content: null, tool_calls },
      { role: "tool", tool_call_id: "call_1", content },
    ],
  });
  // The answer of the tool has a second field, `place`, beside the usual `result`, and a picture
  // in `parts`. All three have to arrive.
  const functionResponse = {
    name: TOOL.name,
    response: { result: "Twelve", place: "pond" },
    parts: [{ inlineData: { mimeType: "image/png", data: "iVBORw0KGgo=" } }],
  };
  await cloud.request("http://127.0.0.1:4000/v1beta/models/claude-sonnet-5-5:generateContent", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({
      contents: [
        { role: "user", parts: [{ text: "How many?" }] },
        { role: "model", parts: [{ functionCall: { name: TOOL.name, args: {} } }] },
        { role: "user", parts: [{ functionResponse }] },
      ],
    }),
  });
  // The questions are kept in the order in which they were asked, so the first belongs to the chat
  // form and the second to Google's.
  const [chat, google] = vendors.questions.map(({ raw }) => raw);
  expect(chat).toMatch(/Twelve.+iVBORw0KGgo=/);
  expect(google).toMatch(/Twelve.+pond.+iVBORw0KGgo=/);
});

// Checks two directions. Anthropic's form goes to Google with two documents in a result, and the
// chat form goes to Claude with a mark for its cache.
test("Claude keeps another vendor's program's conversation in its cache, and reads documents that a tool has answered with", async () => {
  const document = { type: "document", source: { type: "base64", media_type: "application/pdf", data: PDF } };
  // A document can also be plain text with a title. It reaches the model as both, with a blank
  // line between them.
  const note = { type: "document", title: "Geese", source: { type: "text", data: "Twelve" } };
  const messages = [
    { role: "user", content: "How many geese?" },
    { role: "assistant", content: [call("toolu_1")] },
    { role: "user", content: [{ type: "tool_result", tool_use_id: "toolu_1", content: [document, note] }] },
  ];
  await ask("google", { tools: [TOOL], messages });
  expect(vendors.questions[0]?.raw).toContain(PDF);
  // The body is looked at as raw JSON, in which a line break is written as a backslash and an n.
  // Hence the doubled backslashes.
  expect(vendors.questions[0]?.raw).toContain("Geese\\n\\nTwelve");
  const tools = [{ type: "function", function: { name: TOOL.name } }];
  const asked = { role: "user", content: "How many?" };
  await askInChatForm("claude-sonnet-5-5", {
    tools,
    messages: [asked, { role: "assistant", content: "Of what?" }, asked],
  });
  // The program has sent no such field, so it must come from the gateway.
  expect(vendors.questions[1]?.body).toMatchObject({ cache_control: { type: "ephemeral" } });
});

test("a coding tool's conversation stays the same at its beginning, and in the cache of the router's Claude models", async () => {
  // The first line must not reach the model. A cached beginning is found again only if it is the
  // same each time, so a line that changes there would spoil it.
  const lines = ["x-anthropic-billing-header: cc_version=2.1.40; cch=0a4a1;", "Be brief"];
  await ask("openrouter", {
    model: "openrouter:anthropic/claude-sonnet-5.5",
    system: lines.map((text) => ({ type: "text", text })),
    tools: [TOOL],
    messages: [
      { role: "user", content: "How many geese?" },
      { role: "assistant", content: [call("toolu_1")] },
      { role: "user", content: [result("toolu_1")] },
    ],
  });
  // `system` is compared whole, so any trace of the first line would fail here.
  expect(vendors.questions[0]).toMatchObject({
    system: "Be brief",
    body: { cache_control: { type: "ephemeral" } },
  });
});

// The program's own wishes are kept, both the order by price and the vendor that it ignores. What
// the user has blocked is added to them and can't be taken away by the request.
test("the router may ask no vendor that its user blocks, whatever a program says of that", async () => {
  const user = await register(cloud, "bo@example.org");
  await user.post("/v1/account/preferences", { blocked_vendors: ["google"] });
  const { key: own } = (await user.post("/v1/api-keys")).body;
  await cloud.request("http://127.0.0.1:4000/v1/chat/completions", {
    method: "POST",
    headers: { authorization: `Bearer ${own}` },
    body: JSON.stringify({
      model: "openrouter:anthropic/claude-sonnet-5.5",
      messages: [{ role: "user", content: "How many?" }],
      provider: { sort: "price", ignore: ["azure"] },
    }),
  });
  // Google's cloud has Anthropic's models too.
  const provider = { sort: "price", ignore: ["azure", "google-vertex", "google-ai-studio"] };
  expect(vendors.questions[0]?.body).toMatchObject({ provider });
});

// The question has 150,000 characters, more than the context of 40,960 tokens is expected to hold.
// With `truncate` false the server is told not to cut the conversation on its own, so the program
// can learn that it is too long.
test("a coding tool hears that a model on this computer can't read its whole conversation", async () => {
  await ask("ollama", { tools: [TOOL], messages: [{ role: "user", content: "geese ".repeat(25_000) }] });
  expect(vendors.questions[0]?.body).toMatchObject({ truncate: false, options: { num_ctx: 40_960 } });
});

// The pieces of two calls alternate by index. Anthropic's form has one open block at a time, so
// the second call has to wait until the first is complete.
test("calls that a vendor writes at the same time reach a program one after the other", async () => {
  // The id and the name come with a call's first piece alone, as OpenAI writes them. Later pieces
  // are recognised by their index.
  const write = (index: number, input: string, id?: string) => {
    const called = { index, ...(id && { id }), function: { ...(id && { name: id }), arguments: input } };
    return `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [called] } }] })}\n\n`;
  };
  const end = `data: ${JSON.stringify({ choices: [{ delta: {}, finish_reason: "tool_calls" }] })}\n\n`;
  const calls = [
    write(0, "", "read"),
    write(1, "", "list"),
    write(0, '{"a":'),
    write(1, '{"b":'),
    write(0, "1}"),
  ];
  vendors.answerNext({ contentType: "text/event-stream", pieces: [...calls, write(1, "2}"), end] });
  const reply = await (await ask("openai", { stream: true })).text();
  // Finds names and pieces of input in the order in which the program reads them. The pieces are
  // strings of JSON inside JSON, so each is parsed once before they are joined.
  const read = Array.from(reply.matchAll(/"name":"(\w+)"|"partial_json":("(?:[^"\\]|\\.)*")/g));
  expect(read.map(([, name, json]) => name ?? JSON.parse(String(json))).join("")).toBe(
    'read{"a":1}list{"b":2}',
  );
});

/**
 * Puts an event with empty data behind each real one. Parsing such data as JSON would fail, so
 * every answer that is built here also checks that it is skipped.
 */
const inEvents = (...events: object[]) => ({
  contentType: "text/event-stream",
  pieces: events.map((event) => `data: ${JSON.stringify(event)}\n\ndata: \n\n`),
});
/**
 * Stands for the end of an answer and its counts, 7 and 5. The tests expect these two in the
 * books.
 */
const END = {
  choices: [{ delta: {}, finish_reason: "stop" }],
  usage: { prompt_tokens: 7, completion_tokens: 5 },
};

// The second row gives one whole answer although a stream was asked for. In the third the opening
// tag is cut in two, so it can be noticed only once both pieces are there, and the line break
// behind the thoughts must go with them.
test.each([
  ["with empty events", inEvents({ choices: [{ delta: { content: "Twelve" } }] }, END)],
  [
    "whole in place of a stream",
    { status: 200, body: { ...END, choices: [{ message: { content: "Twelve" }, finish_reason: "stop" }] } },
  ],
  [
    "behind its thoughts",
    inEvents(
      ...["<thi", "nk>Geese?</think>", "\nTwelve"].map((content) => ({ choices: [{ delta: { content } }] })),
      END,
    ),
  ],
])("a program in another form reads an answer that comes %s", async (_, answer) => {
  vendors.answerNext(answer);
  const reply = await (await ask("openai", { stream: true })).text();
  // The pattern wants at least one character, so empty openings are passed over. The list must be
  // exactly one text, without thoughts or spaces.
  expect(Array.from(reply.matchAll(/"text":"([^"]+)"/g), ([, text]) => text)).toEqual(["Twelve"]);
  expect(readLastCall()).toMatchObject({ input_tokens: 7, output_tokens: 5, status: "ok" });
});

// Usually a name marks the start of a call. Here it comes three times with the same index and an
// empty id after the first, and still has to be one call.
test("a call whose name comes again with each piece stays one", async () => {
  const write = (input: string, id = "") => {
    const called = { index: 0, id, function: { name: "read", arguments: input } };
    return { choices: [{ delta: { tool_calls: [called] } }] };
  };
  vendors.answerNext(inEvents(write("", "call_1"), write('{"a":'), write("1}"), END));
  const reply = await (await ask("openai", { stream: true })).text();
  expect(reply.match(/"type":"tool_use"/g)).toHaveLength(1);
});

// Networks with a sign-in page answer any request with status 200 and HTML. The program must get a
// 502 with the page's title in it, so that its user can see what is wrong.
test("a hotel's sign-in page is no answer, and costs nothing", async () => {
  const page = { contentType: "text/html", pieces: ["<title>Sign in</title>"] };
  for (const stream of [false, true]) {
    // Queued twice, as two programs ask in each round, one in another form and one in the vendor's
    // own.
    vendors.answerNext(page, page);
    for (const reply of [await ask("openai", { stream }), await sendInChatForm("gpt-5.4", { stream })])
      expect([reply.status, await reply.text()]).toEqual([502, expect.stringContaining("Sign in")]);
  }
});

// A program parses the joined pieces, and an empty string is no JSON. So "{}" has to be written
// where the vendor has sent no input at all.
test("a tool without arguments gets an empty object, also where a vendor writes nothing", async () => {
  vendors.answerNext({ text: "", call: { id: "toolu_1", name: TOOL.name, input: [] } });
  const tools = [{ type: "function", function: { name: TOOL.name } }];
  const reply = await sendInChatForm("claude-sonnet-5-5", { stream: true, tools });
  const read = Array.from(
    (await reply.text()).matchAll(/"arguments":"((?:[^"\\]|\\.)*)"/g),
    ([, json]) => json,
  );
  // The opening piece of a call has empty arguments and adds nothing here. Were the object written
  // twice, this would read "{}{}".
  expect(read.join("")).toBe("{}");
});

// The words refer to the pictures by their place. If all pictures were put behind the text,
// "Before" and "After" would mean nothing. OpenAI's row is repeated with a tool.
test.each([
  ["openai", []],
  ["openai", [TOOL]],
  ["google", []],
] as const)("%s sees pictures where they stand between the words", async (vendor, tools) => {
  // The two pictures have different data, so the pattern below can tell which stands where.
  const show = (data: string) => ({
    type: "image",
    source: { type: "base64", media_type: "image/png", data },
  });
  const say = (text: string) => ({ type: "text", text });
  const content = [say("Before:"), show("QkVG"), say("After:"), show("QUZU"), say("What has changed?")];
  await ask(vendor, { tools, messages: [{ role: "user", content }] });
  expect(vendors.questions[0]?.raw).toMatch(/Before:.+QkVG.+After:.+QUZU.+changed/);
});

// The first refusal is about the program's own limit. If another try follows and is refused for a
// different reason, the program must still read the first one, as that is what it can mend.
test("a program reads each time why its own request was refused", async () => {
  const refuse = (message: string) => ({ status: 400, body: { type: "error", error: { message } } });
  const limit = "max_tokens: 100000 > 64000, which is the maximum for this model";
  // The second round shows that the message is told again and not replaced by something that was
  // remembered from the first.
  for (let time = 0; time < 2; time++) {
    vendors.answerNext(refuse(limit), refuse("max_tokens: Field required"));
    const reply = await ask("anthropic", { max_tokens: 100_000 });
    expect([reply.status, at(asRecord(await reply.json()), "error", "message")]).toEqual([400, limit]);
    // Drops an answer that was left in the queue, which would otherwise be the first of the next
    // round.
    vendors.reset();
  }
});

// The program asks in the chat form, but the question goes out in the newer one. Fields move with
// it: `reasoning_effort` becomes `reasoning.effort`, and `verbosity` goes into `text`. The answer
// has to come back in the chat form, with the same id for its call.
test("GPT-6 is offered a program's tools in the form in which it takes them, and ends at its stop words", async () => {
  const tools = [{ type: "function", function: { name: TOOL.name, parameters: TOOL.input_schema } }];
  const reading = { text: "", call: { id: "call_1", name: TOOL.name, input: ["{}"] } };
  vendors.answerNext(reading, "Twelve grey geese");
  // Fields that mean the same in both forms. They are passed on under their own names.
  const own = { service_tier: "flex", prompt_cache_key: "geese" };
  const called = await askInChatForm("gpt-6.1-sol", {
    ...own,
    tools: tools.map((tool) => ({ ...tool, function: { ...tool.function, strict: true } })),
    reasoning_effort: "high",
    verbosity: "low",
  });
  expect(at(called, "choices", 0)).toMatchObject({
    finish_reason: "tool_calls",
    message: { tool_calls: [{ id: "call_1", function: { name: TOOL.name, arguments: "{}" } }] },
  });
  expect(vendors.questions[0]).toMatchObject({
    protocol: "responses",
    body: {
      ...own,
      reasoning: { effort: "high" },
      store: false,
      text: { verbosity: "low" },
      tools: [{ name: TOOL.name, strict: true }],
    },
  });
  // The vendor's answer is "Twelve grey geese". It ends in front of the stop word, and the blank
  // before that stays.
  const ended = await askInChatForm("gpt-6.1-sol", { stop: "grey" });
  expect(at(ended, "choices", 0, "message", "content")).toBe("Twelve ");
});

// An empty text is found at the very start of any answer, so taken literally it would leave
// nothing. It is tried alone and in a list, since programs may send either.
test.each(["gpt-5.4", "claude-sonnet-5-5"])(
  "an empty stop word does not end an answer of %s",
  async (model) => {
    for (const stop of ["", [""]]) {
      // Two answers are ready, as a model may be asked once more. The reset below removes one that
      // was not used.
      vendors.answerNext(...Array(2).fill("Twelve geese"));
      const answer = await askInChatForm(model, { stop });
      expect(at(answer, "choices", 0, "message", "content")).toBe("Twelve geese");
      vendors.reset();
    }
  },
);

// The vendor is not told the stop word, so it writes its whole answer. The cut is made on the way
// to the program.
test("Grok, which refuses stop words, ends at them all the same", async () => {
  vendors.answerNext("Twelve grey geese");
  const ended = await askInChatForm("xai:grok-4.3", { stop: ["grey"] });
  expect(at(ended, "choices", 0, "message", "content")).toBe("Twelve ");
  expect(vendors.questions[0]?.body).not.toHaveProperty("stop");
});

// Claude's form is given no list of allowed tools here, so the others are left out of the offer.
// This is checked from two forms that say it differently.
test("another vendor's model is offered only those tools that a program allows", async () => {
  const names = ["read", "list", "erase"];
  const allowed = names.slice(0, 2);
  const toTool = (name: string) => ({ type: "function", function: { name } });
  await askInChatForm("claude-sonnet-5-5", {
    tools: names.map(toTool),
    tool_choice: { type: "allowed_tools", allowed_tools: { mode: "auto", tools: allowed.map(toTool) } },
  });
  // An empty list of names allows all tools and not none, so the third question has to offer all
  // three.
  for (const allowedFunctionNames of [allowed, []])
    await cloud.request("http://127.0.0.1:4000/v1beta/models/claude-sonnet-5-5:generateContent", {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: JSON.stringify({
        contents: [{ role: "user", parts: [{ text: "How many?" }] }],
        tools: [{ functionDeclarations: names.map((name) => ({ name })) }],
        toolConfig: { functionCallingConfig: { mode: "ANY", allowedFunctionNames } },
      }),
    });
  const offered = vendors.questions.map(({ body }) =>
    (body.tools as { name: string }[]).map(({ name }) => name),
  );
  // One entry for each question: the chat form, Google's with two names, and Google's with an
  // empty list.
  expect(offered).toEqual([allowed, allowed, names]);
});

// The steps are not the same everywhere. "max" becomes "high" for this GPT model, and "minimal"
// becomes "low" for Claude, while "xhigh" is passed on as it is to a model that has it.
test("how hard a model shall think is told to every vendor in its own steps", async () => {
  await ask("openai", { output_config: { effort: "max" } });
  await askInChatForm("claude-sonnet-5-5", { reasoning_effort: "minimal" });
  const tools = [{ type: "function", function: { name: TOOL.name } }];
  await askInChatForm("gpt-6.1-sol", { reasoning_effort: "xhigh", tools });
  const [gpt, claude, own] = vendors.questions.map(({ body }) => body);
  expect(gpt).toMatchObject({ reasoning_effort: "high" });
  expect(claude).toMatchObject({ output_config: { effort: "low" } });
  expect(own).toMatchObject({ reasoning: { effort: "xhigh" } });
});

// The stop word is cut in two by the pieces "ge" and "ese. Then". The first half must be held back
// until the next piece decides, or the program would already have read a part of the word.
test.each(OTHERS)("%s: the answer ends before a stop word", async (vendor) => {
  for (const stream of [false, true]) {
    vendors.answerNext({ text: ["Twelve ", "ge", "ese. Then", " more"] });
    const reply = await (await ask(vendor, { stop_sequences: ["geese"], stream })).text();
    const words = Array.from(reply.matchAll(/"text":"([^"]*)"/g), ([, word]) => word).join("");
    expect(words).toBe("Twelve ");
    // The cut still counts as a usual end, and the call is booked as one that went well.
    expect(reply).toContain('"stop_reason":"end_turn"');
    expect(readLastCall()).toMatchObject({ status: "ok" });
  }
});

// An answer is searched for stop words while it arrives, so their number costs time on a thread
// that all answers share. The refusal must come before a vendor is asked.
test("stop words without end, which would hold up everybody's answers, are refused", async () => {
  const stop_sequences = Array.from({ length: 10_000 }, (_, at) => `goose ${at}`);
  expect((await ask("openai", { stop_sequences })).status).toBe(400);
  expect(vendors.questions).toEqual([]);
});

test.each(KEYED)("%s answers in the form of a schema", async (vendor) => {
  // Has keywords that a vendor may refuse, such as `format`, `default` and `propertyOrdering`.
  // Under `birds` there is also a property whose name is `minimum`. It looks like a keyword but
  // belongs to the program.
  const schema = {
    type: "object",
    properties: {
      count: { type: "integer", format: "int32", minimum: 1 },
      home: { oneOf: [{ type: "string", default: "lake" }, { type: "null" }] },
      birds: { type: "array", items: { type: "object", properties: { minimum: { type: "string" } } } },
    },
    propertyOrdering: ["count", "home", "birds"],
    required: ["count"],
  };
  const response_format = { type: "json_schema", json_schema: { name: "geese", schema } };
  vendors.answerNext('{"count":12}');
  const reply = await askInChatForm(`${vendor}:${modelOf(vendor)}`, { response_format });
  expect(at(reply, "choices", 0, "message", "content")).toBe('{"count":12}');
  // Two vendors can't be held to a schema, so their models are told it. Others can't where tools are offered.
  if (vendor !== "perplexity") {
    const tools = [{ type: "function", function: { name: TOOL.name } }];
    vendors.answerNext('{"count":12}');
    await askInChatForm(`${vendor}:${modelOf(vendor)}`, { response_format, tools });
  }
  // Perplexity is asked once, without the tool. The others are asked a second time, with a tool
  // beside the schema.
  expect(vendors.questions).toHaveLength(vendor === "perplexity" ? 1 : 2);
  // A schema that is told in words is JSON inside a JSON string, with a backslash before each
  // quote. Without the backslashes one check fits both ways of telling it.
  for (const { raw } of vendors.questions)
    expect(raw.replaceAll("\\", "")).toContain('"birds":{"type":"array"');
});

// The names under `levels`, such as NaCl, are for the answer to find. A form that permits just the
// listed names would leave the object empty, so `output_config` must be missing and the schema
// stands in the words.
test("Claude is told a schema that leaves names to the answer, as it could use none of them", async () => {
  const levels = { type: "object", additionalProperties: { type: "number" } };
  const schema = {
    type: "object",
    properties: { levels },
    required: ["levels"],
    additionalProperties: false,
  };
  const response_format = { type: "json_schema", json_schema: { name: "sample", schema } };
  vendors.answerNext('{"levels":{"NaCl":0.5}}');
  const reply = await askInChatForm(`anthropic:${modelOf("anthropic")}`, { response_format });
  expect(vendors.questions[0]?.body.output_config).toBeUndefined();
  // The slice takes off the outer braces. What remains, `"levels":{...}`, can then be found
  // wherever it stands inside a larger object.
  expect(vendors.questions[0]?.raw.replaceAll("\\", "")).toContain(JSON.stringify({ levels }).slice(1, -1));
  expect(at(reply, "choices", 0, "message", "content")).toBe('{"levels":{"NaCl":0.5}}');
});

// The vendor sees a placeholder instead of the value and repeats it in its answer. The value has a
// quote and a backslash, so putting it back unescaped would break the JSON.
test.each(["gpt-5.4", "claude-sonnet-5-5"])(
  "%s: a hidden value has its escapes in an answer in JSON",
  async (model) => {
    vendors.answerNext('{"password":"[PASSWORD_1]"}');
    const reply = await askInChatForm(model, {
      messages: [{ role: "user", content: String.raw`Read {"password": 'barn"Door\7'}` }],
      response_format: { type: "json_object" },
    });
    const text = String(at(reply, "choices", 0, "message", "content"));
    // Parsing it is the real check: it fails on a missing escape, and gives another value if there
    // is one too many.
    expect(JSON.parse(text)).toEqual({ password: String.raw`barn"Door\7` });
  },
);

// Takes a model off the vendor's list while the gateway may still know it. Another model of the
// same vendor has to answer, as the header shows by its prefix.
test("for a model that its vendor has just retired the next one answers", async () => {
  const { google, groq } = vendors.liveModels;
  const name = modelOf("groq");
  groq.splice(groq.indexOf(name), 1);
  // Asked twice, so that the answer holds both when the loss is noticed and after it.
  for (let time = 0; time < 2; time++)
    expect((await ask("groq", { model: name })).headers.get(ANSWERING_MODEL_HEADER)).toMatch(/^groq:/);
  google.splice(google.indexOf(modelOf("google")), 1);
  const reply = await ask("google");
  expect(reply.status).toBe(200);
  expect(reply.headers.get(ANSWERING_MODEL_HEADER)).toMatch(/^google:/);
  // A model that makes pictures gets no successor that writes text, and a vendor without any model
  // has none to offer. Both end as not found.
  expect((await ask("google", { model: "gemini-3.1-flash-image" })).status).toBe(404);
  google.length = 0;
  expect((await ask("google")).status).toBe(404);
});

// The program has named one maker's model, so an answer from another would not be what it asked
// for. It gets the refusal with its reason, and no second question goes out.
test("where a router may not offer the model that a program names, no other maker's answers", async () => {
  const message = "This model is not available in your region.";
  vendors.answerNext({ status: 403, body: { error: { message, code: 403 } } });
  const reply = await sendInChatForm(`openrouter:${modelOf("openrouter")}`, {});
  expect(reply.ok).toBe(false);
  expect(await reply.text()).toContain(message);
  expect(vendors.questions).toHaveLength(1);
});

// The words 'unknown model' come from the request and not from the vendor's list of models. Read
// as a missing model, they would send the question through one model after another.
test("a refusal that repeats a program's own words takes a shared key's model from nobody else, and ends", async () => {
  const message = "Invalid value: 'unknown model'. Supported values are: 'system', 'assistant' and 'user'.";
  const refusal = { status: 400, body: { error: { message, code: "invalid_value" } } };
  const model = firstModelOf({ vendor: "openrouter" });
  // 50 further models and 50 refusals are ready, enough for a search that does not stop by itself
  // to show. Fewer than ten questions may be asked.
  vendors.liveModels.openrouter.push(...Array.from({ length: 50 }, (_, at) => `google/gemini-${at}`));
  vendors.answerNext(...Array.from({ length: 50 }, () => refusal));
  const messages = [{ role: "unknown model", content: "Hi" }];
  expect((await sendInChatForm(model, { messages })).status).toBe(400);
  expect(vendors.questions.length).toBeLessThan(10);
  vendors.reset();
  // The same model must answer the next program, which shows that the refusal has not struck it
  // from the list.
  const reply = await sendInChatForm(model, {});
  expect(reply.headers.get(ANSWERING_MODEL_HEADER)).toBe(`openrouter:${model}`);
});

// The second row expects the first row's model as the last one asked. Nothing has reached the
// vendor since, so the 404 was given without a question.
test("a shared key reaches a model also by its dated name, and none that it does not lend", async () => {
  for (const [model, status] of [
    ["claude-haiku-4-5-20251001", 200],
    ["claude-opus-5-6", 404],
  ] as const) {
    const reply = await ask("anthropic", { model });
    expect([reply.status, vendors.questions.at(-1)?.model]).toEqual([status, "claude-haiku-4-5-20251001"]);
  }
});

/** A program of somebody who has a vendor's key. Answers who is asked. */
async function createOwnProgram(vendor: VendorId) {
  const user = await register(cloud, `${vendor}@example.org`);
  // The key ends in the vendor's name, so the keys that these users bring differ from one another.
  const kept = await user.put(`/v1/byok/${vendor}/kept`, { api_key: `${TEST_KEY}-${vendor}` });
  expect(kept.status).toBe(200);
  const { key: own } = (await user.post("/v1/api-keys")).body;
  // Gives the header's value, such as "openai:gpt-5.4", or null if no model has answered.
  return async (model: string) => {
    const body = JSON.stringify({ model, messages: [{ role: "user", content: "How many?" }] });
    const headers = { authorization: `Bearer ${own}` };
    const address = "http://127.0.0.1:4000/v1/chat/completions";
    const reply = await cloud.request(address, { method: "POST", headers, body });
    return reply.headers.get(ANSWERING_MODEL_HEADER);
  };
}

// The first question is asked before the new names are added, so a list that was read for it may
// be out of date by the time they are used.
test("with the user's own key a new model and a trained one answer on their first day, and aliases always", async () => {
  const askOwn = await createOwnProgram("openai");
  expect(await askOwn("gpt-5.4")).toBe("openai:gpt-5.4");
  const names = ["gpt-9-nova", "ft:gpt-5.4:farm::1"];
  vendors.liveModels.openai.push(...names);
  for (const name of names) expect(await askOwn(name)).toBe(`openai:${name}`);
  // This name is not on the vendor's list. It is answered by a GPT-5 or GPT-6 model and not passed
  // on as it stands.
  expect(await askOwn("gpt-9-sol")).toMatch(/^openai:gpt-[56]/);
});

// Neither name starts with its vendor's, so where it belongs has to be looked up. Each user holds
// a key of that one vendor.
test("a model that only its vendor or this computer names answers a program's first question", async () => {
  for (const [vendor, name] of [
    ["openrouter", "qwen/qwen3-coder"],
    ["together", "Qwen/Qwen3-Coder"],
  ] as const) {
    vendors.liveModels[vendor].push(name);
    const askOwn = await createOwnProgram(vendor);
    expect(await askOwn(name)).toBe(`${vendor}:${name}`);
    // Makes the service forget the models on this computer, so that the next question has to wait
    // for the list and can't rely on the refresh before the test.
    cloud.use(createServersModels).forget();
    expect(await askOwn(LOCAL_MODEL)).toBe(`ollama:${LOCAL_MODEL}`);
  }
});

// These names resemble those that vendors use for models of their own. The tag behind the colon
// marks them as local, and so does the answer's prefix.
test.each(["mistral:7b", "gpt-oss:20b", "deepseek-r1:8b"])(
  "what a program asks %s is for this computer, and for no vendor while its server does not run",
  async (name) => {
    vendors.localModels.push({ name });
    cloud.use(createServersModels).forget();
    const reply = await sendInChatForm(name, {});
    expect(reply.headers.get(ANSWERING_MODEL_HEADER)).toBe(`ollama:${name}`);
    // The reset takes the local models away, and forgetting makes the service look again. The
    // program then gets a 503, since passing its words to a vendor would send them off this
    // computer.
    vendors.reset();
    cloud.use(createServersModels).forget();
    expect((await sendInChatForm(name, {})).status).toBe(503);
    expect(vendors.questions).toEqual([]);
  },
);

// The user has chosen a local model as the default, and the program leaves the choice open. What
// it asks must then stay on this computer, in both the chat and the orchestration.
test.each([
  ["/v1/chat/completions", { model: "corvane/auto", messages: [{ role: "user", content: "My diary" }] }],
  ["/v1/orchestrate", { prompt: "My diary" }],
])(
  "%s: a program that names no model gets the answer model on this computer, and no vendor in its place",
  async (path, body) => {
    const user = await register(cloud, `${path.length}@example.org`);
    // Stored as the user's preference, as neither request in the table names this model.
    const default_model = { vendor: "ollama", model_id: LOCAL_MODEL };
    await user.post("/v1/account/preferences", { default_model });
    const headers = { authorization: `Bearer ${(await user.post("/v1/api-keys")).body.key}` };
    const askAny = () =>
      cloud.request(`http://127.0.0.1:4000${path}`, { method: "POST", headers, body: JSON.stringify(body) });
    // Since the service's start, nobody has looked for it.
    cloud.use(createServersModels).forget();
    expect((await askAny()).ok).toBe(true);
    expect(vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
    // From here on no local model can be found. The request has to fail, and the empty list of
    // questions shows that no vendor was asked instead.
    vendors.reset();
    cloud.use(createServersModels).forget();
    expect((await askAny()).ok).toBe(false);
    expect(vendors.questions).toEqual([]);
  },
);

// This model is not among the local ones that `beforeEach` adds. The request still goes to this
// computer's server, as nobody else should see the text.
test("what a program wants a model of this computer to embed goes to no vendor", async () => {
  await cloud.request("http://127.0.0.1:4000/v1/embeddings", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ model: "nomic-embed-text", input: "My diary" }),
  });
  expect(vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
});

// The usual local model is removed, so none that can chat is left. The server lists the name with
// `:latest`, while the program leaves that out.
test("a computer that has a model for vectors alone makes them", async () => {
  vendors.localModels.length = 0;
  vendors.localModels.push({ name: "nomic-embed-text:latest", capabilities: ["embedding"] });
  cloud.use(createServersModels).forget();
  const reply = await cloud.request("http://127.0.0.1:4000/v1/embeddings", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ model: "nomic-embed-text", input: "My diary" }),
  });
  cloud.use(createServersModels).forget();
  expect(reply.status).toBe(200);
});

// Both belong to one family, so the name can't tell whether a model sees. That is read from the
// capabilities which the server lists.
test.each<[string, string[], boolean]>([
  ["gemma3:1b", ["completion"], false],
  ["gemma3:4b", ["completion", "vision"], true],
])("%s on this computer gets a picture only if it sees any: %j", async (model, capabilities, isSent) => {
  vendors.localModels.push({ name: model, capabilities });
  cloud.use(createServersModels).forget();
  const source = { type: "base64", media_type: "image/png", data: "iVBORw0KGgo=" };
  // The picture belongs to an earlier question, so both models answer. They differ in whether its
  // data reaches them.
  const messages = [
    { role: "user", content: [{ type: "image", source }] },
    { role: "assistant", content: "A goose" },
    { role: "user", content: "Really?" },
  ];
  expect((await ask("ollama", { model, messages })).status).toBe(200);
  expect(vendors.questions[0]?.raw.includes(source.data)).toBe(isSent);
  // What was learnt of this model must not be used by a later test.
  cloud.use(createServersModels).forget();
});

// Each row is a vendor's own way to report a failure under status 200: an error within the choice,
// an unknown reason for the end, or a failed status. The second shows that a reason nobody has
// listed counts as a failure and not as a usual end.
test.each<[VendorId, object]>([
  ["openrouter", { choices: [{ message: { content: "Half" }, error: { code: 502 } }] }],
  ["groq", { choices: [{ message: { content: "Half" }, finish_reason: "a_new_failure" }] }],
  ["cohere", { finish_reason: "ERROR", message: { content: [{ type: "text", text: "Half" }] } }],
  ["google", { candidates: [{ content: { parts: [{ text: "Half" }] }, finishReason: "OTHER" }] }],
  ["perplexity", { object: "response", status: "failed", output: [] }],
])("%s: half an answer that ended in an error is not passed off as a whole one", async (vendor, body) => {
  vendors.answerNext({ status: 200, body });
  const reply = await ask(vendor);
  // The half answer must not be handed over as if it were complete, so the program gets a 502.
  expect([reply.status, await reply.text()]).toEqual([502, expect.stringContaining("broke off")]);
  expect(readLastCall()).toMatchObject({ vendor, status: "error" });
});

// The program asks in the vendor's own form, so the answer is passed on without translation. Its
// content still has to be watched, as the status says success in all three rows.
test.each([
  ["ends early", { text: "Half", ending: "eof" as const }, true],
  [
    "tells of an error amid its events",
    { text: "Half", events: [{ error: { message: "Overloaded" } }] },
    true,
  ],
  ["is an error with a success's status", { status: 200, body: { error: { message: "Overloaded" } } }, false],
])("an answer that is passed on as it came and %s is booked as failed", async (_how, answer, stream) => {
  vendors.answerNext(answer);
  const body = JSON.stringify({
    model: "gpt-5.4",
    stream,
    messages: [{ role: "user", content: "How many?" }],
  });
  const headers = { authorization: `Bearer ${key}` };
  const address = "http://127.0.0.1:4000/v1/chat/completions";
  // The text is read to its end before the books are looked at, since a stream is booked when it
  // closes.
  await (await cloud.request(address, { method: "POST", headers, body })).text();
  expect(readLastCall()).toMatchObject({ vendor: "openai", status: "error" });
});

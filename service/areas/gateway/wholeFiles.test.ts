/** A program reads a file, changes one line and writes it back: whatever hides parts of it on the way, the rest stays as it is. */
import { generateKeyPairSync, randomUUID } from "node:crypto";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { asRecord } from "#common/normalise.ts";
import { writeAscii } from "#common/testing/writeAscii.ts";
import { at } from "#node/vendors/fields.ts";
import { startTestVendors, TEST_KEY, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import type { Rule } from "../../services/artifacts/policy.ts";
import { hideRequest } from "../../services/assistant/screening/requestTexts.ts";
import { createTextScreen } from "../../services/assistant/screening/screen.ts";
import { createDlp, DEFAULT_DLP_PROFILE } from "../../services/dlp.ts";
import { register, startTestCloud, type TestAccount, type TestCloud } from "../../testing/testCloud.ts";

let vendors: TestVendors;
let cloud: TestCloud;

beforeAll(async () => {
  vendors = await startTestVendors();
  cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, CORVANE_VENDOR_KEY_ANTHROPIC: TEST_KEY },
  });
});
afterAll(async () => {
  await cloud.close();
  await vendors.stop();
});
beforeEach(() => vendors.reset());

const KEY = generateKeyPairSync("rsa", { modulusLength: 1_024 }).privateKey.export({
  type: "pkcs8",
  format: "pem",
});

const FILE = String.raw`{
  "name": "tides", "author": "Ada Lovelace <ada@example.org>",
  "token": "sk-ant-api03-Zx81kQ_0aPq7LmN3bV5cX9dF2gH4jK6",  "password": "hun\\ter\"23",
  "host": "192.168.17.44", "backup": "192.168.17.45", "port": 8080,
  "order": 123456789012, "card": "4111 1111 1111 1111", "phone": "+1 212-555-0187", "ssn": "123-45-6789",
  "note": "Ask [PERSON_1] or [REDACTED_1]; PASSWORD_1 is no secret.	Grüße, 東京 🦆",
  "again": ["ada@example.org", "Ada", "192.168.17.44"]
}`.replace(
  "]\n}",
  "]\r\n}\r\n\r\nkind: Secret\ndata:\n  password: czNjcjN0LVBhc3N3MHJk\n---\nansible_password: lanternfish\n",
);
const CHANGED = FILE.replace("8080", "9090");

const OWN_RULE = generateRuleYaml(
  "Ours",
  [createBlock("prompt_phrase", { phrases: "Ada, example.org, 192.168, REDACTED" })],
  [],
  [createBlock("redact", { replacement: "a client's" })],
);
const install = (slug: string) => async (user: TestAccount) => {
  expect((await user.post(`/v1/templates/${slug}/install`, {})).status).toBe(200);
};
const protect = async (profile: object) => cloud.use(createDlp).save({ ...DEFAULT_DLP_PROFILE, ...profile });
const slugsOf = (kind: string) =>
  BUILTIN_CATALOGUE.filter((item) => item.kind === kind).map(({ slug }) => slug);

const HIDERS: Record<string, (user: TestAccount) => Promise<unknown>> = {
  "the usual redaction": async () => {},
  Strict: (user) => user.post("/v1/account/preferences", { pseudonymizer_mode: "strict" }),
  ...Object.fromEntries(slugsOf("redaction-pattern").map((slug) => [slug, install(slug)])),
  "a rule against secrets": install("rule-no-hardcoded-secrets"),
  "a rule that blocks personal details": install("policy-block-pii"),
  "a pack": install("pack-solo-developer"),
  "a rule of the user's own": (user) => user.post("/v1/dwp/import", { yaml: OWN_RULE }),
  "the administrators' patterns": () =>
    protect({
      tiers: ["regex", "custom"],
      customPatterns: [{ id: "1", label: "Author", pattern: "author.*" }],
      customDenylist: ["ada"],
    }),
};
HIDERS["all of them"] = async (user) => {
  for (const [name, hide] of Object.entries(HIDERS)) if (name !== "all of them") await hide(user);
};

const FORMS = {
  "/v1/messages": {
    writeTurns: (file: string) => [
      { role: "user", content: "Change the port." },
      {
        role: "assistant",
        content: [{ type: "tool_use", id: "c1", name: "read", input: { path: "a.json" } }],
      },
      { role: "user", content: [{ type: "tool_result", tool_use_id: "c1", content: file }] },
    ],
    tools: [{ name: "write", input_schema: { type: "object" } }],
    readInput: (event: unknown) => at(event, "delta", "partial_json"),
  },
  "/v1/chat/completions": {
    writeTurns: (file: string) => [
      { role: "user", content: "Change the port." },
      {
        role: "assistant",
        tool_calls: [
          { id: "c1", type: "function", function: { name: "read", arguments: '{"path":"a.json"}' } },
        ],
      },
      { role: "tool", tool_call_id: "c1", content: file },
    ],
    tools: [
      { type: "function", function: { name: "write", parameters: { type: "object", properties: {} } } },
    ],
    readInput: (event: unknown) => at(event, "choices", 0, "delta", "tool_calls", 0, "function", "arguments"),
  },
};

/** The longest text of a question or an answer is the file. */
const findLongest = (value: unknown): string =>
  typeof value === "string"
    ? value
    : Object.values(asRecord(Array.isArray(value) ? { ...value } : value))
        .map(findLongest)
        .reduce((longest, text) => (text.length > longest.length ? text : longest), "");

test.each(Object.keys(HIDERS))("a file comes back whole with %s", async (name) => {
  const user = await register(cloud, `${randomUUID()}@example.org`);
  const { key } = (await user.post("/v1/api-keys")).body;
  await HIDERS[name]?.(user);
  for (const [path, form] of Object.entries(FORMS))
    for (const model of ["claude-sonnet-5-5", "gpt-5.4"]) {
      const ask = async (stream = true) => {
        const reply = await cloud.request(`http://127.0.0.1:4000${path}`, {
          method: "POST",
          headers: { authorization: `Bearer ${key}` },
          body: JSON.stringify({
            model,
            ...(path === "/v1/messages" && { max_tokens: 9_000 }),
            stream,
            tools: form.tools,
            messages: form.writeTurns(FILE),
          }),
        });
        if (!reply.ok) throw new Error(await reply.text());
        return reply.text();
      };
      await ask();
      const seen = findLongest(vendors.questions.at(-1)?.body.messages);
      expect(seen).not.toMatch(/sk-ant-api03-Zx81|lanternfish/);
      expect(seen).toContain('"port": 8080');
      const written = JSON.stringify({ path: "a.json", content: seen.replace("8080", "9090") });
      const call = { id: "c2", name: "write", input: written.match(/[\s\S]{1,3}/g) ?? [] };
      vendors.answerNext({ text: "", call });
      const events = (await ask())
        .split("\n")
        .flatMap((line) => (line.startsWith("data: {") ? [JSON.parse(line.slice(6))] : []));
      const input = events.map((event) => form.readInput(event) ?? "").join("");
      expect(JSON.parse(input).content).toBe(CHANGED);
      // Some tools read their changes from the answer's own words.
      vendors.answerNext(seen);
      expect(findLongest(JSON.parse(await ask(false)))).toBe(FILE);
    }
});

const WITH_KEY = `PASSWORD='it"s\\back7' API_KEY=ab/cd+efGh12Ij34Kl56==\nkey: |\n${KEY}  ${KEY.toString().replaceAll("\n", "\\n")}\n`;

const eachLine = (text: string, change: (line: string, at: number) => string) =>
  text.split("\n").map(change).join("\n");

/** How a tool shows a file, and how a model reads it. */
test.each<[string, (file: string) => string, (shown: string) => string]>([
  [
    "with line numbers",
    (file) => eachLine(file, (line, at) => `${String(at + 1).padStart(6)}\t${line}`),
    (shown) => eachLine(shown, (line) => line.replace(/^ *\d+\t/, "")),
  ],
  [
    "with L before its line numbers",
    (file) => eachLine(file, (line, at) => `L${at + 1}: ${line}`),
    (shown) => eachLine(shown, (line) => line.replace(/^L\d+: /, "")),
  ],
  [
    "with bars behind its line numbers",
    (file) => eachLine(file, (line, at) => `${String(at + 1).padStart(4)} | ${line}`),
    (shown) => eachLine(shown, (line) => line.replace(/^ *\d+ \| /, "")),
  ],
  [
    "with the places that a search has found",
    (file) => eachLine(file, (line, at) => `src/a.env:${at + 1}:${line}`),
    (shown) => eachLine(shown, (line) => line.replace(/^src\/a\.env:\d+:/, "")),
  ],
  [
    "as a patch with line numbers",
    (file) => eachLine(file, (line, at) => `${at + 1}\t+${line}`),
    (shown) => eachLine(shown, (line) => line.replace(/^\d+\t\+/, "")),
  ],
  [
    "inside JSON",
    (file) => JSON.stringify({ content: file }).replaceAll("/", "\\/"),
    (shown) => JSON.parse(shown).content,
  ],
  [
    "inside JSON that stands in JSON",
    (file) => JSON.stringify([{ text: JSON.stringify({ file }) }]),
    (shown) => JSON.parse(JSON.parse(shown)[0].text).file,
  ],
])("keys come back whole from a file shown %s", (_, show, read) => {
  const screen = createTextScreen(
    {
      ...{ mode: "balanced", profile: undefined, names: new Map(), packs: [], rules: [] },
      ...{ readsStandIns: false, leadsBack: true },
    },
    { takeTime: (search) => search(), act: () => {} },
  );
  const messages = [{ role: "tool", content: show(WITH_KEY) }];
  const conversation = { field: "messages", answerRole: "assistant" };
  const { json } = hideRequest(JSON.stringify({ messages }), conversation, screen);
  const seen = JSON.parse(json).messages[0].content;
  for (const secret of ["back7", "efGh12", ...KEY.toString().split("\n").slice(1, -2)])
    expect(seen).not.toContain(secret);
  expect(screen.pseudonyms.reveal(read(seen))).toBe(WITH_KEY);
});

const CLIENTS = ["Müller GmbH", "田中商事", "شركة النور", "李"];
const CLIENT_LIST = `Open:\n${CLIENTS.join("\tlate\n")}`;

test.each<[string, file: string, show: (file: string) => string, read: (shown: string) => string]>([
  ["as it is", CLIENT_LIST, (file) => file, (shown) => shown],
  [
    "by a tool whose JSON is only ASCII",
    CLIENT_LIST,
    (content) => writeAscii({ content }),
    (shown) => JSON.parse(shown).content,
  ],
  [
    "that holds such JSON, with line numbers",
    writeAscii({ clients: CLIENTS }),
    (file) => `1→${file}`,
    (shown) => shown.slice(2),
  ],
])("names that a rule hides come back whole from a file shown %s", (_, file, show, read) => {
  const rule: Rule = {
    trigger: { type: "blocked_phrases", phrases: CLIENTS },
    actions: [{ type: "redact", value: "a client" }],
  };
  const screen = createTextScreen(
    {
      ...{ mode: "off", profile: undefined, names: new Map(), packs: [], rules: [rule] },
      ...{ readsStandIns: false, leadsBack: true },
    },
    { takeTime: (search) => search(), act: () => {} },
  );
  const seen = screen.screenMaterial(show(file), true);
  expect(JSON.stringify(read(seen))).not.toMatch(/GmbH|田|شركة|李|\\u[4-7]/);
  expect(screen.pseudonyms.reveal(read(seen))).toBe(file);
});

import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type { AskedQuestion } from "#common/api/help.ts";
import { createAssistant } from "../../services/assistant/assistant.ts";
import { createEnvelopes } from "../../services/budgets/budgetRules.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { register, startTestCloud, type TestAccount, type TestCloud, WEB } from "../../testing/testCloud.ts";
import { createDocsChat } from "./docsChat.ts";

const NOW = Date.parse("2027-03-10T12:00:00Z");
let cloud: TestCloud;
let ada: TestAccount;

beforeAll(async () => {
  cloud = startTestCloud({ now: () => NOW });
  ada = await register(cloud, "ada@example.org");
  const other = await register(cloud, "other@example.org");
  const { project } = (await ada.post("/v1/projects", { title: "Reading room" })).body;
  for (const [accountId, at, vendor, costUsd] of [
    [ada.id, "2027-01-31T23:59:59Z", "mistral", 8],
    [ada.id, "2027-02-01T00:00:00Z", "mistral", 1],
    [ada.id, "2027-02-28T23:59:59Z", "mistral", 0.5],
    [ada.id, "2027-02-20T00:00:00Z", "openai", 2],
    [ada.id, "2027-03-09T00:00:00Z", "openai", 4],
    [other.id, "2027-02-15T00:00:00Z", "google", 100],
  ] as const) {
    const figures = { inputTokens: 1000, outputTokens: 10, latencyMs: 1, costUsd };
    cloud.use(createCalls).book({
      accountId,
      at: Date.parse(at),
      vendor,
      modelId: `${vendor}-1`,
      purpose: "chat",
      keySource: "own",
      projectId: costUsd === 2 ? project.id : undefined,
      ...figures,
    });
  }
  await ada.send("PUT", "/v1/account/spend-limits", {
    per_message_usd: null,
    per_day_usd: null,
    per_month_usd: 4,
    on_limit: "ask",
  });
});
afterAll(() => cloud.close());

describe("questions about the product, without an account or a model", () => {
  /** Not by the endpoint, which takes 30 questions a minute. */
  const ask = (question: string, history: AskedQuestion["history"] = []) =>
    cloud.use(createDocsChat).answer({ question, history }, undefined, new AbortController().signal);

  it.each([
    ["How much does it cost?", "faq", "no plans and no payments"],
    ["How do I remove a memory?", "how-dw-learns", "Delete record"],
    ["How can I export my chats?", "settings-data-sync", "Download my data"],
    ["What are the keyboard shortcuts?", "page-chat", "Ctrl+K"],
    ["Who can read my conversations?", "where-your-data-lives", "because it holds the keys"],
    ["How do I change my password?", "settings-account-security", "Send reset link"],
    ["Can I use it on my phone?", "faq", "in the phone's browser"],
    ["Where do I put my OpenAI key?", "byok-setup", "Model vendors"],
    ["How do I switch to dark mode?", "customizing-look", "dark and light themes"],
    ["Why do I get no answer?", "common-issues", "Add a key"],
    ["How do I delete my account?", "settings-data-sync", "Delete my account"],
    ["How do I import my ChatGPT history?", "migration", "Data Controls"],
    ["Which model should I use?", "picking-your-ais", "leave the choice of model to Corvane"],
    ["How do I stop it from spending too much?", "page-billing", "Hard cap at %"],
    ["How do I invite a colleague?", "team-admin", "Send invite"],
    ["What is incognito mode?", "faq", "Incognito saves only the figures"],
    ["Can it search the internet?", "picking-your-ais", "Web search"],
    ["How do I find an old conversation?", "page-history", "search field"],
    ["How can I get shorter answers?", "getting-better-answers", "shorter"],
    ["What does it remember about me?", "how-dw-learns", "What Corvane remembers"],
    ["I forgot my passphrase", "common-issues", "Use a recovery code"],
    ["Is there a browser extension?", "browser-extension", "There is no browser extension"],
    ["How do I cancel my subscription?", "faq", "no plans"],
    ["How do I delete a project?", "your-first-week", "Deleting a project"],
    ["Why is my model missing from the list?", "picking-your-ais", "once there is a key"],
    ["how do i log out", "settings-account-security", "account menu"],
    ["What happens to my chats when I sign out?", "settings-account-security", "stay with the service"],
    ["Where do I change my name?", "settings-account-security", "Display name"],
    ["Why was my name replaced with something?", "what-dw-redacts", "placeholders"],
    ["What is a strategy?", "picking-your-ais", "Several models answer"],
    [
      "My boss shouldn't see my messages, can he?",
      "where-your-data-lives",
      "administrators of your team cannot",
    ],
  ])("%s is answered from %s", async (question, slug, words) => {
    const { answer, citations } = await ask(question);
    expect(citations[0]).toMatchObject({ slug, url: `/app/help/${slug}` });
    expect(answer).toContain(words);
  });

  it.each(["xylophone", "How do I bake bread?", "Who is the king?", "How do I connect a printer?"])(
    "%s fits no article",
    async (question) => {
      expect(await ask(question)).toMatchObject({
        answer: expect.stringContaining("couldn't find"),
        citations: [],
      });
    },
  );

  it("can be asked by a stranger", async () => {
    const { body } = await cloud.browser().send("POST", "/v1/public/docs-chat", { question: "Is it free?" });
    expect(body).toMatchObject({ model: "help-articles", citations: [{ slug: "faq" }, {}, {}] });
  });

  it("are sent to no vendor for whoever has chosen a model on this computer", async () => {
    const ben = await register(cloud, "ben@example.org");
    await ben.post("/v1/account/preferences", {
      default_model: { vendor: "ollama", model_id: "qwen3:8b" },
    });
    const asked = vi.spyOn(cloud.use(createAssistant), "ask");
    const { body } = await ben.post("/v1/public/docs-chat", { question: "Is it free?" });
    expect(asked).toHaveBeenCalledWith(expect.objectContaining({ pin: "ollama:qwen3:8b" }));
    expect(body).toMatchObject({ model: "help-articles", citations: [{ slug: "faq" }, {}, {}] });
  });

  it("go on with the earlier subject", async () => {
    const history = [{ role: "user" as const, content: "How do I delete a chat?" }];
    expect((await ask("And how do I do that?", history)).answer).toContain("Delete selected");
    expect((await ask("Who is the king?", history)).citations).toEqual([]);
  });
});

describe("questions about one's own use", () => {
  const ask = async (question: string, history: object[] = []) =>
    (await ada.post("/v1/private/data-chat", { question, history })).body.answer;

  it.each([
    [
      "How much did I spend last month?",
      "You spent $3.50 on all models last month, for 3 calls with 3,030 tokens.",
    ],
    ["What did Mistral cost in January?", "You spent $8.00 on Mistral in January 2027, for 1 call"],
    ["How much did I spend on Gemini last month?", "You made no calls to Google last month."],
    ["How much did I pay for mistral-1 this year?", "You spent $9.50 on mistral-1 this year"],
    ["What did Mistral 1 cost me in the last twelve months?", "on mistral-1 in the last 360 days"],
    ["How many tokens in the last 2 days?", "You used 1,010 tokens in the last 2 days, in 1 call"],
    ["What did I spend today?", "You made no calls to a model today."],
    [
      "What did I spend in the Reading room project?",
      "on all models in the project Reading room in the last",
    ],
    [
      "Which AI did I use most?",
      "in the last 30 days:\n- openai-1 (OpenAI): 2 calls, $6.00\n- mistral-1 (Mistral): 1 call, $0.50",
    ],
    [
      "Which vendor cost me the most in 2027?",
      "in 2027:\n- Mistral: 3 calls, $9.50\n- OpenAI: 2 calls, $6.00",
    ],
    ["Did I hit my budget cap?", "stands at $4.00 of $4.00. Its limit is reached."],
    ["How much money do I have left?", "stands at $4.00 of $4.00. Its limit is reached."],
  ])("%s", async (question, answer) => expect(await ask(question)).toContain(answer));

  it.each([
    "Who is the king?",
    "How much did I save?",
    "How much did my team spend?",
    "How many memories do I have?",
    "What did I spend in the Kitchen project?",
    "What did I spend on Monday?",
    "What do I spend on average per day?",
    "How do I set a budget?",
    "How much does Mistral cost?",
    "Did I spend more than last month?",
  ])("%s asks for something that it can't tell", async (question) =>
    expect(await ask(question)).toContain("I can tell you"),
  );

  it("lead to where a team's costs stand, for whoever is in one", async () => {
    const sam = await register(cloud, "sam@example.org");
    const isLed = async (question: string) =>
      (await sam.post("/v1/private/data-chat", { question, history: [] })).body.answer.includes(
        "What a team has used stands under Usage, Spend",
      );
    expect(await isLed("How much did we spend last month?")).toBe(false);
    await sam.post("/v1/teams", { name: "Farm" });
    expect(await isLed("How much did we spend last month?")).toBe(true);
    expect(await isLed("How much did my team spend?")).toBe(true);
    for (const nobodys of ["us dollars", "US$", "the US"])
      expect(await isLed(`How much did I spend in ${nobodys}?`), nobodys).toBe(false);
  });

  it("tell of an administrator's budget for a project, too", async () => {
    const cap = { scope: "project", scope_id: "Reading room", period: "monthly", cap_usd: 7 } as const;
    cloud.use(createEnvelopes).put({ ...cap, on_breach: "hard-block" });
    expect(await ask("Am I near my limit?")).toMatch(
      /the project “Reading room” stands at \$0\.00 of \$7\.00/,
    );
  });

  it("go on with the earlier subject", async () => {
    const history = [{ role: "user", content: "Which model did I use most?" }];
    expect(await ask("And yesterday?", history)).toContain("you used most yesterday");
    expect(
      await ask("And on Mistral?", [{ role: "user", content: "What did I spend this year?" }]),
    ).toContain("You spent $9.50 on Mistral this year");
  });
});

it("a bug report is stored once, and shown as text on the local page", async () => {
  const report = {
    client_id: "r1",
    happened: "<script>It broke</script>",
    context: { messages: [{ role: "user", content: "Not offered" }] },
  };
  for (const _attempt of [1, 2])
    expect((await ada.post("/v1/feedback/bug", report)).body).toEqual({ tracked: true });
  const page = await (await cloud.request(WEB + cloud.localPath)).text();
  expect(page.match(/&lt;script&gt;It broke/g)).toHaveLength(1);
  expect(page).not.toContain("Not offered");
});

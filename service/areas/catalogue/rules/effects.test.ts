/** From what the builder, the templates and the editors write to what the vendor received and the user saw. */
import { describe, expect, it, vi } from "vitest";
import { DUZADODUDUV_STRATEGY_ID } from "#common/chat/research.ts";
import { defaultForm } from "#common/dwp/artifactForm.ts";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import {
  BLANK_STRATEGY,
  buildStrategyYaml,
  createNode,
  STRATEGY_PRESETS,
  type StrategyGraph,
} from "#common/dwp/strategyYaml.ts";
import { KIND_STARTER_TEMPLATES, STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createAssertions } from "../../../services/memories/assertions.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createTeamSettings } from "../../../services/teams/teamSettings.ts";
import {
  attachment,
  type ChatUser,
  eventsOf,
  keysFor,
  setUpChatScene,
} from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();

type Blocks = Record<string, Record<string, string>>;
const blocks = (given: Blocks) => Object.entries(given).map(([type, params]) => createBlock(type, params));
const built = (triggers: Blocks, actions: Blocks, conditions: Blocks = {}, name = "Test rule") =>
  generateRuleYaml(name, blocks(triggers), blocks(conditions), blocks(actions));
const template = (title: string) => STARTER_TEMPLATES.find((one) => one.title === title)?.yaml ?? "";
const starter = (name: string) =>
  Object.values(KIND_STARTER_TEMPLATES)
    .flat()
    .find((one) => one.name === name)?.yaml ?? "";
const FALCON = { prompt_phrase: { phrases: "Project Falcon" } };
const BLOCK = { block: { message: "Not here." } };
const sent = () => JSON.stringify(scene.vendors.questions.map(({ body }) => body));

async function userWith(...documents: string[]) {
  const user = await scene.newUser();
  const ids: string[] = [];
  for (const yaml of documents) {
    const { status, body } = await user.post("/v1/dwp/import", { yaml });
    expect([status, body.message]).toEqual([200, undefined]);
    ids.push(body.id);
  }
  return { ...user, ids };
}

const setAge = ({ id }: ChatUser, years: number) =>
  scene.cloud.db
    .prepare("UPDATE accounts SET is_child = 1, date_of_birth = ? WHERE id = ?")
    .run(`${new Date(scene.cloud.clock.now).getFullYear() - years}-01-01`, id);

function joinTeam(admin: ChatUser, member: ChatUser): void {
  const { db } = scene.cloud;
  db.prepare("INSERT INTO spaces VALUES (?, 'Team', 'team', '', 'private', 'work', ?, '')").run(
    admin.id,
    admin.id,
  );
  const insert = db.prepare(
    "INSERT INTO space_members (space_id, account_id, role, joined_at) VALUES (?, ?, ?, '')",
  );
  insert.run(admin.id, admin.id, "admin");
  insert.run(admin.id, member.id, "member");
  expect(scene.cloud.use(createAccountPeople).members.spacesOf(member.id)).toHaveLength(1);
}

interface Case {
  yaml: string;
  turn: Record<string, unknown>;
  prepare?(user: ChatUser): unknown;
  /** The turn is refused with this message, and no vendor is asked. */
  refused?: string;
  has?: string;
  lacks?: string;
}

const flatPolicy = {
  ...defaultForm("policy"),
  id: "tickets",
  patterns: [{ id: "t", regex: "TCK-\\d{4}", replacement: "[ticket]" }],
};
const flatPlaybook = {
  ...defaultForm("playbook"),
  id: "audit",
  goal: "Audit it",
  steps: [{ name: "Count", prompt: "Count twice." }],
};

const CASES: Record<string, Case> = {
  "a topic, by one of its keywords": {
    yaml: built({ prompt_topic: { topics: "gambling" } }, BLOCK),
    turn: { prompt: "Best casinos?" },
    refused: "Not here.",
  },
  "a topic of the user's own": {
    yaml: built({ prompt_topic: { topics: "goose" } }, {}),
    turn: { prompt: "A Goose!" },
    refused: 'Your rule "Test rule" blocks this.',
  },
  "a phrase in a file": {
    yaml: built(FALCON, BLOCK),
    turn: { attachments: [attachment("a.txt", "text/plain", "project\nfalcon")] },
    refused: "Not here.",
  },
  "a blocked message among the earlier ones": {
    yaml: built(FALCON, BLOCK),
    turn: { context: [{ role: "user", content: "Project Falcon costs 9" }] },
    lacks: "costs 9",
  },
  "a blocked phrase in the instructions": {
    yaml: built(FALCON, BLOCK),
    turn: { prompt_options: { system_prompt: "I lead Project Falcon" } },
    lacks: "Falcon",
  },
  "a cost gate": {
    yaml: built({ cost_above: { threshold_usd: "0.0000001" } }, BLOCK),
    turn: {},
    refused: "Not here.",
  },
  redact: {
    yaml: built(FALCON, { redact: { replacement: "$& X" } }),
    turn: { prompt: "On Project Falcon now" },
    has: "On $& X now",
    lacks: "Falcon",
  },
  redirect: {
    yaml: template("Block gambling + alcohol"),
    turn: { prompt: "Which beer?" },
    has: "Suggest a healthier",
  },
  "a child's preset": {
    yaml: template("Block violence for child accounts"),
    prepare: (user) => setAge(user, 9),
    turn: { prompt: "A murder" },
    refused: "This content is not appropriate.",
  },
  "a teen's preset": {
    yaml: template("Teen safety"),
    prepare: (user) => setAge(user, 15),
    turn: { prompt: "self-harm" },
    refused: "This content is not available for your account.",
  },
  "plan and account type": {
    yaml: built(FALCON, BLOCK, { user_plan: { plan: "free" }, account_type: { account_type: "adult" } }),
    turn: { prompt: "Project Falcon" },
    refused: "Not here.",
  },
  "the whole of a key": {
    yaml: template("No API keys in prompts"),
    turn: { prompt: "Use sk-ant-tail99 here" },
    has: "Use [REDACTED] here",
    lacks: "tail99",
  },
  "an address that the page has replaced": {
    yaml: built({ prompt_phrase: { phrases: "ada@example.org" } }, BLOCK),
    turn: { prompt: "Write to [EMAIL_001]", hidden_words: ["ada@example.org"] },
    refused: "Not here.",
  },
  "personal details": {
    yaml: starter("Personal info redaction"),
    turn: { prompt: "ada@example.org, 123-45-6789" },
    has: "[REDACTED], [REDACTED]",
    lacks: "6789",
  },
  "an allowlist": {
    yaml: starter("Vendor allowlist"),
    turn: { endpoints: keysFor("openai", "mistral"), prefs_override: { preferred_vendor: "mistral" } },
    lacks: "mistral",
  },
  "an allowlist against a picked model": {
    yaml: starter("Vendor allowlist"),
    turn: { endpoints: keysFor("openai", "mistral"), prompt_options: { model_pin: "mistral" } },
    refused: 'Your rule "Vendor allowlist" lets only these vendors answer: OpenAI, Anthropic.',
  },
  "an allowlist against the default that the page names for who has picked nobody": {
    yaml: starter("Vendor allowlist"),
    turn: {
      endpoints: keysFor("mistral", "openai"),
      prompt_options: { model_pin: "mistral:mistral-medium-latest", standing_pin: true, default_pin: true },
    },
    lacks: "mistral",
  },
  "an allowlist against a free default, in whose place nobody is to pay": {
    yaml: starter("Vendor allowlist"),
    turn: {
      endpoints: keysFor("openrouter", "openai"),
      prompt_options: { model_pin: "openrouter:openrouter/free", standing_pin: true, default_pin: true },
    },
    refused: 'Your rule "Vendor allowlist" lets only these vendors answer: OpenAI, Anthropic.',
  },
  "the artifact editor's pattern": {
    yaml: formToYaml("policy", flatPolicy),
    turn: { prompt: "See TCK-1234." },
    has: "See [ticket].",
    lacks: "TCK",
  },
  "a guideline": { yaml: template("Socratic teaching mode"), turn: {}, has: "Lead the user to the answer" },
  "the artifact editor's guideline": {
    yaml: formToYaml("guideline", { ...defaultForm("guideline"), id: "g", body: "Rhyme." }),
    turn: {},
    has: "Rhyme.",
  },
  "a playbook's keyword": {
    yaml: starter("Writing editor"),
    turn: { prompt: "Please Proofread this" },
    has: "clarity, grammar",
  },
};

describe("a rule acts on the next turn, and no longer once it is switched off", () => {
  it.each(Object.entries(CASES))("%s", async (_, { yaml, turn, prepare, refused, has, lacks }) => {
    const user = await userWith(yaml);
    await prepare?.(user);
    const { status, body } = await user.ask(turn);
    if (refused) expect([status, body.message, sent()]).toEqual([403, refused, "[]"]);
    else expect(status).toBe(200);
    if (has) expect(sent()).toContain(has);
    if (lacks) expect(sent()).not.toContain(lacks);

    const collection = { policy: "policies", guideline: "guidelines", playbook: "playbooks" }[
      /kind: (\w+)/.exec(yaml)?.[1] as "policy"
    ];
    await user.patch(`/v1/${collection}/${user.ids[0]}/toggle`);
    scene.vendors.reset();
    expect((await user.ask(turn)).status).toBe(200);
    if (has) expect(sent()).not.toContain(has);
    if (lacks) expect(sent()).toContain(lacks);
  });
});

it("leaves alone what no rule means", async () => {
  const user = await userWith(
    template("Block adult content"),
    template("Block violence for child accounts"),
    template("Cost gate"),
    starter("Writing editor"),
  );
  expect((await user.ask({ prompt: "A murder in Sussex" })).status).toBe(200);
  expect(sent()).not.toContain("grammar");
});

it("applies rules in the order of the list", async () => {
  const user = await userWith(built(FALCON, BLOCK), built(FALCON, { redact: {} }, {}, "Second"));
  expect((await user.ask({ prompt: "Project Falcon" })).status).toBe(200);
  await user.patch(`/v1/dwp/order/policy/${user.ids[0]}`, { direction: "up" });
  expect((await user.ask({ prompt: "Project Falcon" })).status).toBe(403);
  expect(user.listCalls().map(({ status }) => status)).toEqual(["ok", "policy-blocked"]);
});

it.each([
  [BLOCK, "Not here."],
  [{ redact: { replacement: "X" } }, "It is X."],
  [{ redirect: { alternative: "Talk of birds." } }, "Birds fly."],
])("streams an answer up to what a rule finds in it: %j", async (actions, expected) => {
  const user = await userWith(built(FALCON, actions));
  scene.vendors.answerNext({ text: ["It is Pro", "ject", " Fal", "con."] });
  scene.vendors.answerNext("Birds fly.");
  const reply = await user.ask({ stream: true });
  expect(reply.text).not.toMatch(/Project|Falcon/);
  const events: { text?: string; answer?: string }[] = [...reply.text.matchAll(/^data: (.*)$/gm)].map(
    ([, data = ""]) => JSON.parse(data),
  );
  expect(events.find(({ text }) => text)?.text).toBe("It is ");
  const streamed = events.map(({ text = "" }) => text).join("");
  expect(events.findLast(({ answer }) => answer)?.answer ?? streamed).toBe(expected);
});

it("an adviser whom a rule stops leaves the council's answer whole", async () => {
  const user = await userWith(built(FALCON, BLOCK));
  scene.vendors.answerNext("Project Falcon.", "A kite.", "A hawk.", "It is a bird.");
  const { body } = await user.ask({ mode: "council" });
  expect(body).toMatchObject({
    answer: "It is a bird.",
    council_responses: expect.arrayContaining([expect.objectContaining({ content: "Not here." })]),
  });
  expect(body).not.toHaveProperty("blocked_by");
  scene.vendors.answerNext("A kite.", "A kite.", "A kite.", "Project Falcon.");
  expect((await user.ask({ mode: "council" })).body).toMatchObject({
    answer: "Not here.",
    blocked_by: { name: "Test rule" },
  });
});

it("names the capability that a slip was meant for, and asks no model", async () => {
  const user = await userWith();
  const count = scene.vendors.questions.length;
  expect(await user.ask({ prompt: "/capability cod-reviw Look at this." })).toMatchObject({
    status: 400,
    body: { message: expect.stringMatching(/no capability "cod-reviw"/) },
  });
  expect(scene.vendors.questions).toHaveLength(count);
});

it("a capability starts by its name, is refused once it is switched off, and starts no namesake", async () => {
  const user = await userWith(formToYaml("playbook", flatPlaybook));
  const asking = { prompt: "/capability audit the till" };
  await user.ask(asking);
  expect(scene.lastQuestion().system).toContain("Step 1. Count: Count twice.");
  await user.patch(`/v1/playbooks/${user.ids[0]}/toggle`);
  expect(await user.ask(asking)).toMatchObject({ status: 400, body: { error: "capability_off" } });
  await user.post("/v1/dwp/import", {
    yaml: formToYaml("playbook", { ...flatPlaybook, id: "summary", name: "Резюме" }),
  });
  await user.ask({ prompt: "/capability резюме Встреча" });
  expect(scene.lastQuestion().system).toContain("Step 1. Count: Count twice.");
  await user.post("/v1/templates/playbook-code-review/install");
  await user.ask({ prompt: "/capability code-review Look." });
  expect(scene.lastQuestion().system).not.toContain("Name the tests that are missing.");
});

it("a playbook that works over several messages goes on with the conversation, until another one is started", async () => {
  const user = await userWith(formToYaml("playbook", flatPlaybook));
  await user.post("/v1/templates/playbook-bug-hunt/install");
  const context = [
    { role: "user", content: "/capability playbook-bug-hunt The lamp flickers" },
    { role: "assistant", content: "When does it flicker?" },
  ];
  await user.ask({ context, prompt: "At night" });
  expect(scene.lastQuestion().system).toContain("List three possible causes");
  await user.ask({ context, prompt: "/capability audit the till" });
  expect(scene.lastQuestion().system).not.toContain("List three possible causes");
  await user.ask({ prompt: "At night" });
  expect(scene.lastQuestion().system).not.toContain("List three possible causes");
});

it("a capability can be an own strategy, which gets the request behind its name", async () => {
  const graph = STRATEGY_PRESETS[2]?.graph ?? BLANK_STRATEGY;
  const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, ...graph, name: "Deep look" }));
  for (const text of ["The draft.", "The critique.", "The revision.\n```json\n{a}\n```"])
    scene.vendors.answerNext(text);
  await user.post("/v1/templates/verifier-json-ast-syntax-guard/install");
  expect((await user.ask({ prompt: "/Capability deep look" })).body.message).toContain(
    'Did you mean "/capability deep-look"?',
  );
  const prompt = "/capability deep-look Why are there tides?";
  const reply = await user.ask({ prompt, stream: true, endpoints: keysFor("openai", "anthropic") });
  expect(reply.text).toMatch(/The revision.*JSON block can't be parsed/);
  expect(scene.vendors.questions).toHaveLength(3);
  expect(scene.vendors.questions[0]?.raw).toMatch(/^(?!.*capability).*Why are there tides/s);
});

it("a strategy shows its plan first where its user wants that, and asks its models once that is confirmed", async () => {
  const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, name: "Deep look" }));
  await user.post("/v1/account/preferences", { always_preview: true });
  const turn = { prompt: "/capability deep-look Why are there tides?", stream: true };
  const { body: plan } = await user.ask(turn);
  expect(plan).toMatchObject({ type: "confirmation_required", routing_plan: expect.stringContaining("GPT") });
  expect(scene.vendors.questions).toEqual([]);
  scene.vendors.answerNext("The moon.");
  const { body } = await user.ask({ ...turn, confirm_token: plan.confirm_token });
  expect(body).toMatchObject({ mode: "strategy", answer: "The moon." });
});

it("a strategy over the limit for a message asks its user first, as any question does", async () => {
  const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, name: "Deep look" }));
  await user.put("/v1/account/spend-limits", { per_message_usd: 0.000001, on_limit: "ask" });
  const turn = { prompt: "/capability deep-look Why are there tides?", stream: true };
  const asked = eventsOf(await user.ask(turn)).at(-1);
  expect(asked).toMatchObject({ done: true, type: "confirmation_required", reason: expect.any(String) });
  expect(scene.vendors.questions).toEqual([]);
  scene.vendors.answerNext("The moon.");
  const { body } = await user.ask({ ...turn, confirm_token: asked.confirm_token });
  expect(body).toMatchObject({ mode: "strategy", answer: "The moon." });
});

it("a strategy whose answer a rule stops names the rule, as any answer does", async () => {
  const strategy = buildStrategyYaml({ ...BLANK_STRATEGY, name: "Deep look" });
  const user = await userWith(strategy, built(FALCON, BLOCK));
  scene.vendors.answerNext("Project Falcon.");
  expect((await user.ask({ prompt: "/capability deep-look Which bird?" })).body).toMatchObject({
    answer: "Not here.",
    blocked_by: { name: "Test rule" },
  });
});

it("a strategy that its user stops asks no vendor any longer", async () => {
  const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, name: "Long look" }));
  const asked = scene.vendors.nextQuestion();
  const { body } = await user.open("/v1/orchestrate", {
    prompt: "/capability long-look [[silent]]",
    stream: true,
  });
  await asked;
  await body?.cancel();
  expect(await scene.lastQuestion().outcome).toBe("aborted");
});

it("an enabled pack's bound actions let a chat search the web and read memory, until it is switched off", async () => {
  const user = await userWith();
  await user.post("/v1/tesk/memory/assert", {
    content: "My parrot is called Pim.",
    scope_type: "individual",
    scope_id: user.id,
  });
  const ask = async () => {
    await user.ask({ prompt: "What is my parrot called?", prompt_options: { apply_memory: false } });
    return scene.lastQuestion().raw;
  };
  expect(await ask()).not.toMatch(/Pim|web_search/);
  const body = { title: "Look up", actions: ["search_web", "read_context_memory"], artifact_refs: [] };
  const { id } = (await user.post("/v1/artifacts", { kind: "pack", slug: "look-up", body })).body.artifact;
  expect(await ask()).toMatch(/^(?=.*Pim)(?=.*web_search)/s);
  const { revision } = (await user.get(`/v1/artifacts/${id}`)).body.artifact;
  await user.patch(`/v1/artifacts/${id}`, { enabled: false, revision });
  expect(await ask()).not.toMatch(/Pim|web_search/);
});

it("counts the page's placeholders as what they stand for, and refuses a playbook that has nothing left to say", async () => {
  const user = await userWith();
  await user.post("/v1/templates/policy-block-pii/install");
  expect((await user.ask({ prompt: "Write to [EMAIL_001]" })).status).toBe(403);
  const draft = { prompt: "Write to [EMAIL_001]", rephrase_mode: "full", endpoints: keysFor("openai") };
  await user.post("/v1/primary/prepare", draft);
  expect(scene.vendors.questions, "nor is it worded anew first").toEqual([]);
  expect((await user.ask({ prompt: "Write to [PERSON_001]" })).status).toBe(200);

  const steps = [{ kind: "guideline", ref_id: "tidy", name: "Tidy", order: 0 }];
  const { id } = (await user.post("/v1/playbooks", { name: "Uses tidy", steps })).body;
  expect((await user.get(`/v1/playbooks/${id}`)).body.silent_steps).toEqual(["tidy"]);
  expect(await user.ask({ prompt: "/capability uses-tidy Write about geese" })).toMatchObject({
    status: 400,
    body: { message: expect.stringContaining('"Uses tidy" has nothing to tell the model') },
  });
});

it("caps a day's spending, and logs every answer for an audit", async () => {
  const rule = (id: string, type: string, params: object, on_match?: object[]) =>
    JSON.stringify({
      meta: { tesk: "0.3.0", kind: "policy", id: `@me/${id}`, version: "1.0.0" },
      rules: [{ type, params, on_match }],
    });
  const user = await userWith(
    rule("audit", "response_audit", {}, [{ action: "log", severity: "medium" }]),
    rule("cap", "budget_cap", { threshold_usd: 1 }),
  );
  const countAudits = () =>
    scene.cloud.db.prepare("SELECT count(*) FROM audit_events WHERE action = 'medium'").pluck().get();
  expect([(await user.ask()).status, countAudits()]).toEqual([200, 1]);
  scene.cloud.db.prepare("UPDATE calls SET cost_usd = 1 WHERE account_id = ?").run(user.id);
  expect(await user.ask()).toMatchObject({
    status: 403,
    body: { message: 'Your rule "Cap" blocks this.' },
  });
});

it("an installed redaction pattern hides what it finds, and one that could hide nothing is refused", async () => {
  const user = await userWith();
  await user.post("/v1/templates/redaction-us-ssn/install");
  await user.ask({ prompt: "Mine is 123-45-6789." });
  expect(scene.lastQuestion().raw).toMatch(/^(?!.*123-45).*Mine is \[SSN REDACTED\]/s);
  const pattern = { kind: "redaction-pattern", slug: "x", body: { pattern: "(?=a)" } };
  expect((await user.post("/v1/artifacts", pattern)).status).toBe(400);
});

it("a redaction pattern may have a hyphen between letters and another sign", async () => {
  const user = await userWith();
  const pattern = { kind: "redaction-pattern", slug: "patients", body: { pattern: "Patient: [\\w- ]+" } };
  expect((await user.post("/v1/artifacts", pattern)).status).toBe(200);
  await user.ask({ prompt: "Patient: Zoë Meyer-Lund, 40 years" });
  expect(scene.lastQuestion().raw).not.toMatch(/Zoë|Lund/);
});

it("finds a phrase whatever characters its accents and blanks are made of", async () => {
  const user = await userWith(
    built(
      { prompt_phrase: { phrases: "Caf\u00e9 Z\u00fcrich, Mole\u200bskin" } },
      { redact: { replacement: "X" } },
    ),
  );
  await user.ask({ prompt: "Meet at Cafe\u0301 Zu\u0308rich, bring the Mol\u200beskin." });
  expect(scene.lastQuestion().raw).toContain("Meet at X, bring the X.");
});

it("finds a phrase that its user has put in quotation marks", async () => {
  const phrases = '"Project Falcon", „Nordwind GmbH“, "Miller, Smith & Co"';
  const user = await userWith(built({ prompt_phrase: { phrases } }, { redact: { replacement: "X" } }));
  await user.ask({ prompt: "Project Falcon for Nordwind GmbH and Miller, Smith & Co; not for Smith" });
  expect(scene.lastQuestion().raw).toContain("X for X and X; not for Smith");
});

it("redirects a private turn without the rule's own words, which may hold a name", async () => {
  const user = await userWith(built(FALCON, { redirect: { alternative: "Refer to Mara Lindqvist." } }));
  await user.ask({ prompt: "Project Falcon" }, { "X-DW-Privacy-Mode": "private" });
  expect(scene.lastQuestion().system).toContain("Suggest a safe alternative.");
  expect(scene.lastQuestion().raw).not.toContain("Mara");
});

it("rewrites an answer for a guideline in one more call, which is booked", async () => {
  const user = await userWith(
    starter("Concise responder").replace("post_rewrite: false", "post_rewrite: true"),
  );
  scene.vendors.answerNext("A long draft.");
  scene.vendors.answerNext("Short.");
  expect((await user.ask()).body.answer).toBe("Short.");
  expect(scene.lastQuestion().raw).toMatch(/Prefer bullet points.*What is it\?.*A long draft/);
  expect(user.listCalls()).toHaveLength(2);
});

it("leaves the answers of a comparison apart, which a guideline would rewrite into one", async () => {
  const user = await userWith(
    starter("Concise responder").replace("post_rewrite: false", "post_rewrite: true"),
  );
  expect((await user.ask({ mode: "compare" })).body.council_responses).toHaveLength(3);
  expect(user.listCalls()).toHaveLength(3);
});

it("tells the account's own people of a match, never a stranger, and no word of the prompt", async () => {
  const [stranger, host] = [await scene.newUser(), await scene.newUser()];
  const admin = await userWith(built(FALCON, { escalate: { channel: "in_app" } }));
  const user = await userWith(
    built(FALCON, { notify_email: { recipient: stranger.email }, log: { severity: "high" } }, {}, "One"),
    built(
      FALCON,
      { notify_email: { recipient: admin.email }, escalate: { channel: "in_app" } },
      { user_plan: { plan: "team" } },
      "Two",
    ),
  );
  joinTeam(admin, user);
  // Whoever invites somebody into a team of their own, later.
  const { teams, members } = scene.cloud.use(createAccountPeople);
  const lure = teams.add(host.id, "Lure").id;
  for (const { id } of [user, admin]) members.add(lure, id, "member");
  // Nobody lays their own match at a colleague's door.
  await user.post("/v1/account/preferences", { display_name: "A colleague" });
  for (const asker of [user, user, admin])
    expect((await asker.ask({ prompt: "Project Falcon" })).status).toBe(200);
  const mails = scene.cloud
    .use(createMailbox)
    .list()
    .filter(({ subject }) => subject.includes("matched"));
  expect(mails.map(({ to }) => to).sort()).toEqual([user.email, admin.email].sort());
  expect(JSON.stringify(mails)).not.toContain("Falcon");
  expect(mails.find(({ to }) => to === admin.email)?.text).toContain(`a conversation of ${user.email}.`);
  expect(
    scene.cloud
      .use(createNotifications)
      .list(admin.id, 9)
      .map(({ kind }) => kind),
  ).toContain("rule_escalation");
  expect(scene.cloud.use(createNotifications).list(host.id, 9)).toEqual([]);
  expect(
    scene.cloud.db.prepare("SELECT count(*) FROM audit_events WHERE action = 'high'").pluck().get(),
  ).toBe(2);
});

it("tells nobody of a match in a draft whose cost alone was asked for, and counts no block", async () => {
  const owner = await userWith(built(FALCON, { escalate: { channel: "in_app" }, ...BLOCK }));
  const member = await scene.newUser();
  joinTeam(owner, member);
  scene.cloud.use(createTeamSettings).lockedFields.write(owner.id, { apply_policy: true });
  const countReports = async () => [
    scene.cloud.use(createNotifications).list(owner.id, 9).length,
    (await member.get("/v1/analytics/privacy-stats")).body.policy_blocks,
  ];
  const draft = { strategy_id: DUZADODUDUV_STRATEGY_ID, input: "Is Project Falcon" };
  expect((await member.post("/v1/orchestrate/estimate", draft)).status).toBe(403);
  expect(await countReports()).toEqual([0, 0]);
  await member.ask({ prompt: draft.input });
  expect(await countReports()).toEqual([1, 1]);
});

it("reports a question fifty times at most, and a person to somebody else once an hour, however many rules match", async () => {
  const log = "{action: log}, ".repeat(200);
  const loud = await userWith(
    `{kind: policy, id: loud, version: 1.0.0, rules: [{type: blocked_phrases, params: {phrases: [Falcon]}, on_match: [${log}]}]}`,
  );
  const countFlags = () =>
    scene.cloud.db
      .prepare<[], number>("SELECT count(*) FROM audit_events WHERE action = 'low'")
      .pluck()
      .get();
  const before = countFlags() ?? 0;
  await loud.ask({ prompt: "Project Falcon" });
  expect(countFlags()).toBe(before + 50);

  const admin = await scene.newUser();
  const escalate = { escalate: { channel: "in_app" } };
  const member = await userWith(built(FALCON, escalate, {}, "One"), built(FALCON, escalate, {}, "Two"));
  joinTeam(admin, member);
  await member.ask({ prompt: "Project Falcon" });
  expect(scene.cloud.use(createNotifications).list(admin.id, 9)).toMatchObject([{ kind: "rule_escalation" }]);
});

it("tells the model a playbook's steps, and ends one that names itself", async () => {
  const user = await scene.newUser();
  const steps = [{ kind: "guideline", ref_id: "@driftwell/citation-required", name: "Cite", order: 0 }];
  const { id } = (await user.post("/v1/playbooks", { name: "Deep dive", steps })).body;
  await user.put(`/v1/playbooks/${id}`, {
    name: "Deep dive",
    steps: [...steps, { kind: "playbook", ref_id: id, order: 1 }],
  });
  await user.ask({ prompt: "/capability deep-dive geese" });
  expect(scene.lastQuestion().system.match(/\[Guideline: Cite\]\nName a source/g)).toHaveLength(1);
});

it("applies an installed pack, and wants a restricted one acknowledged by a grown-up", async () => {
  const user = await scene.newUser();
  const install = async (slug: string, body = {}) =>
    (await user.post(`/v1/packs/%40driftwell%2F${slug}/install`, body)).status;
  expect([
    await install("family-safe"),
    await install("family-safe"),
    await install("security-research"),
  ]).toEqual([200, 200, 409]);
  expect((await user.get("/v1/packs")).body.packs[0]).toMatchObject({ install_count: 1, policy_count: 1 });
  expect((await user.ask({ prompt: "poker" })).status).toBe(403);
  setAge(user, 9);
  expect(await install("security-research", { acknowledged: true })).toBe(403);
});

it("reads what packs and playbooks name once, however often they name it", async () => {
  const user = await scene.newUser();
  const add = async (kind: string, slug: string, body: object) =>
    (await user.post("/v1/artifacts", { kind, slug, name: slug, body })).body.artifact;
  await add("theme", "large", { text: "x".repeat(1_000) });
  const artifact_refs = Array.from({ length: 200 }, () => ({ kind: "theme", slug: "large" }));
  for (const slug of ["one", "two", "three"]) await add("pack", slug, { artifact_refs });
  const steps = Array.from({ length: 50 }, (_, order) => ({ kind: "persona", ref_id: "gone", order }));
  const playbook = (await user.post("/v1/playbooks", { name: "Again and again", steps })).body;

  const [{ id }] = (await user.get("/v1/packs")).body.packs.slice(-1);
  const decryptions = vi.spyOn(scene.cloud.use(createEncryption), "decryptJson");
  const lookUps = vi.spyOn(scene.cloud.use(createArtifacts), "find");
  await user.get("/v1/packs");
  await user.post(`/v1/packs/${id}/install`);
  await user.get(`/v1/artifacts/${playbook.id}`);
  expect(decryptions.mock.calls.length).toBeLessThan(20);
  expect(lookUps.mock.calls.length).toBeLessThan(10);
  vi.restoreAllMocks();
});

it("a pack's persona answers from then on", async () => {
  const user = await scene.newUser();
  await user.post("/v1/packs/%40driftwell%2Fdeveloper-focused/install");
  await user.ask();
  expect(scene.lastQuestion().system).toMatch(/cod(e|ing)/i);
});

describe("a strategy", () => {
  const run = async (graph: Partial<StrategyGraph>, more = "") => {
    const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, ...graph }) + more);
    return user.ask({
      mode: "strategy",
      strategy_id: user.ids[0],
      endpoints: keysFor("openai", "anthropic"),
    });
  };

  it("runs its graph, each node with its inputs", async () => {
    for (const text of ["The draft.", "The critique.", "The revision."]) scene.vendors.answerNext(text);
    expect((await run(STRATEGY_PRESETS[2]?.graph ?? {})).body.answer).toBe("The revision.");
    const [draft, critique, revised] = scene.vendors.questions;
    expect(critique?.model).not.toBe(draft?.model);
    expect(revised?.raw).toMatch(/The draft.*The critique/);
  });

  it("goes on without a model that has failed, and says where one alone has answered", async () => {
    scene.vendors.answerNext({ status: 503 }, "Two.", "Three.", "The best.");
    expect((await run({ ...STRATEGY_PRESETS[1]?.graph, constraints: {} })).body.answer).toBe("The best.");
    expect(scene.vendors.questions.at(-1)?.raw).toMatch(/^(?=.*Two\.)(?=.*Three\.)/s);

    scene.vendors.answerNext("The draft.", { status: 503 }, "The revision.");
    const { body } = await run({ ...STRATEGY_PRESETS[2]?.graph, constraints: {} });
    expect(body).toMatchObject({ answer: "The revision.", lone_answer: true });
  });

  it.each([
    ["openai", "anthropic"],
    ["anthropic", "openai"],
  ])("ends with an answer where the key of %s does not work", async (broken, vendor) => {
    const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, ...STRATEGY_PRESETS[3]?.graph }));
    const { body } = await user.ask({
      mode: "strategy",
      strategy_id: user.ids[0],
      endpoints: { ...keysFor("openai", "anthropic"), [broken]: { api_key: "revoked" } },
    });
    expect(body).toMatchObject({ vendor, lone_answer: true });
  });

  it("is told no memory where the account has switched that off for every prompt", async () => {
    const user = await userWith(buildStrategyYaml({ ...BLANK_STRATEGY, ...STRATEGY_PRESETS[2]?.graph }));
    await user.post("/v1/account/preferences", { prompt_defaults: { injectContext: false } });
    scene.cloud.use(createAssertions).remember(user.id, { content: "My geese are called Ida and Otto" });
    await user.ask({
      ...{ mode: "strategy", strategy_id: user.ids[0], prompt: "What are my geese called?" },
      endpoints: keysFor("openai", "anthropic"),
    });
    expect(sent()).toContain("geese");
    expect(sent()).not.toContain("Otto");
  });

  it("keeps within its limits", async () => {
    expect((await run({ constraints: { max_total_cost_cents: 0.0001 } })).status).toBe(402);
    expect((await run({ nodes: [createNode("out", "generate", "google")] })).body.message).toContain(
      "no key for google",
    );
    expect(sent()).toBe("[]");

    scene.vendors.answerNext({ text: "Costly.", outputTokens: 300_000 });
    expect((await run(STRATEGY_PRESETS[2]?.graph ?? {})).body.error).toBe("strategy_limit_reached");
    expect(scene.vendors.questions).toHaveLength(1);
  });

  it("hands a graph that costs too much to its fallback model", async () => {
    const graph = {
      nodes: [createNode("out", "generate", "anthropic")],
      constraints: { max_total_cost_cents: 0.5 },
    };
    await run(graph, `\n  fallback_on_budget: {vendor: openai, model_hint: ${GPT_MINI}}`);
    expect(scene.vendors.questions.map(({ model }) => model)).toEqual([GPT_MINI]);
  });

  // The last one here: on a busy machine its question arrives after its end, and would stand among those of the next.
  it("ends when its time is up", async () => {
    scene.vendors.answerNext({ text: "Late", ending: "stall" });
    expect((await run({ constraints: { max_wall_ms: 50 } })).status).toBe(504);
  });
});

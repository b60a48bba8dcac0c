/*
 * Drives a whole daemon through the providers that the desktop app uses, so most tests cover the
 * way from a provider over the connection to the vendor and back. A fresh, signed-in daemon with
 * test vendors is started for each test. Tests shape it by connecting vendors, setting the next
 * answers or restarting it, and read daemon.questions to see what a vendor was really sent. After
 * each test the daemon's log must be empty, so a test that provokes an entry has to take it out
 * itself.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { createConnection, createServer } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createAccountSessionProvider, readAccountAccess } from "#core/runtime/account/accountSession.ts";
import { createPrivacyDataControlsProvider } from "#core/runtime/account/privacyDataControls.ts";
import { createRuntimeStatusProvider, type IpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createNaturalCommandProvider } from "#core/runtime/models/naturalCommand.ts";
import { createSharedCommandsProvider } from "#core/runtime/models/sharedCommands.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { createUsageDashboardProvider } from "#core/runtime/usage/usageDashboard.ts";
import { refuseCommand } from "#node/commands.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createDocuments } from "./services/documents.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

/**
 * Both are set anew for each test. The same client stays in use after daemon.restart().
 */
let daemon: TestDaemon;
let client: IpcClient;
beforeEach(async () => {
  // The model repeats the last turn behind its own name, so an answer shows both which model was
  // asked and what reached it.
  daemon = await startTestDaemon(({ model, turns }) => `${model} heard: ${turns.at(-1)?.content}`);
  client = daemon.client;
  // Tests that need a signed-out daemon have to sign out themselves.
  await daemon.signIn();
});
afterEach(async () => {
  await daemon.stop();
  // Anything that the daemon logged without the test expecting it fails the test here, even if all
  // its own checks passed.
  expect(daemon.logged).toEqual([]);
});

/**
 * Sends one question with plain defaults. The options are spread last, so a test names only what
 * it changes. No earlier messages go along, so whatever else a model knows must have come from the
 * daemon.
 */
const turn = (prompt: string, options: object = {}) =>
  createChatRuntimeProvider(client).send({
    sessionId: "6f1c2d3e-0000-4000-8000-000000000001",
    prompt,
    messages: [],
    mode: "single",
    contextEnabled: true,
    saveHistory: false,
    ...options,
  });

test("without a connected model a turn says so and repeats what it was given", async () => {
  // This provider brings its own context, to show that the reply without a model repeats that as
  // well.
  const provider = createChatRuntimeProvider(client, {
    getContext: async () => ({ text: "The sky is green.", paths: [] }),
  });
  const { content } = await provider.send({
    sessionId: "x",
    prompt: "What colour?",
    messages: [],
    mode: "debate",
    contextEnabled: true,
    saveHistory: false,
  });
  // The reply has to name the question, the mode and the context, besides saying that no model is
  // connected.
  for (const part of ["No model is connected", "What colour?", "debate", "The sky is green."])
    expect(content).toContain(part);
  await turn("Which goose?", { saveHistory: true });
  // Only the second turn was saved, and only it speaks of a goose, so one conversation is found.
  const { conversations, total } = await createConversationHistoryProvider(client).search({ query: "goose" });
  expect(total).toBe(1);
  // The title repeats the question already.
  expect(conversations[0]).toMatchObject({ messageCount: 2, excerpt: expect.stringContaining("No model") });
  // The saved reply contains nearly the same words, yet it must not come back as context for this
  // question.
  expect((await turn("Is no model connected?")).context.count).toBe(0);
  // Two events are the question and the reply of the one saved turn. The two turns with
  // saveHistory off add none.
  expect(await client.request("LIST_CAPTURES")).toMatchObject({
    tools: [{ toolId: "corvane-desktop", enabled: true, eventsPerMin: 2 }],
  });
});

test("a turn travels to the connected vendor and back, with its price, and lasts", async () => {
  expect(await daemon.connect()).toEqual({ stored: true, validated: true });
  await createModelCatalogProvider(client).select({ vendor: "openai", modelId: GPT_MINI });
  // Saving is what adds the second step, "Account history", to the trace below.
  const answer = await turn("How many geese?", { saveHistory: true });
  expect(answer).toMatchObject({
    content: `${GPT_MINI} heard: How many geese?`,
    vendor: "openai",
    model: GPT_MINI,
    usage: { inputTokens: 1_000, outputTokens: 100 },
    trace: [{ label: "Answer", status: "completed" }, { label: "Account history" }],
  });
  // Compared to eight decimals, since a price worked out in floating point need not be exact.
  expect(answer.usage.costUsd).toBeCloseTo(0.0012, 8);
  expect(await createUsageDashboardProvider(client).getUsageDashboard()).toMatchObject({
    usage: { inputTokens: 1_000 },
    vendorSpend: [{ vendor: "openai", calls: 1 }],
  });

  // From here on everything has to come from the disk: the conversation, and the model that was
  // picked.
  await daemon.restart();
  const history = createConversationHistoryProvider(client);
  // Part of a word is enough: "gees" finds "geese".
  const { conversations, total } = await history.search({ query: "gees" });
  expect(total).toBe(1);
  expect(conversations[0]).toMatchObject({ title: "How many geese?", messageCount: 2, source: "capture" });
  // No model is named, so this one can only come from the choice made before the restart. The turn
  // is not saved, which is why the list is empty once the first conversation is retracted.
  expect((await turn("And ducks?")).model).toBe(GPT_MINI);
  expect(await history.retract({ id: conversations[0]?.id ?? "" })).toEqual({ retracted: true });
  expect((await history.list({})).total).toBe(0);
});

test("a model that its vendor has retired since it was picked ends no question, and the answer says who gave it", async () => {
  await daemon.connect();
  await createModelCatalogProvider(client).select({ vendor: "openai", modelId: GPT_MINI });
  // The vendor's list no longer holds the picked model but has a successor for it, and an image
  // model that must not be taken for one.
  daemon.liveModels.openai = ["gpt-7-luna", "gpt-7-mini", "gpt-image-3"];
  // The list that the daemon has is of yesterday, and then of today.
  for (const model of [
    { vendor: "openai", modelId: GPT_MINI },
    undefined,
    { vendor: "openai", modelId: GPT_MINI },
  ]) {
    // In the second round no model is named and the stored choice applies; in the others the
    // question itself names the retired one. All three must end the same way.
    const answer = await turn("How many geese?", model && { model });
    // The price of the new model is not known, so the answer says so and still carries an estimate
    // above zero.
    expect(answer).toMatchObject({ model: "gpt-7-mini", retired: GPT_MINI, usage: { costUnknown: true } });
    expect(answer.usage.costUsd).toBeGreaterThan(0);
  }
});

test("at Azure, what is deployed there now answers under its own name", async () => {
  const place = { vendor: "azure" as const, credential: TEST_KEY, endpoint: "https://farm.openai.azure.com" };
  const connect = (deployment: string) =>
    client.request("SET_VENDOR_CONNECTION", { ...place, deployment }, 15_000);
  // The model is picked under the first deployment's name, and then the connection is replaced by
  // one with another deployment. The old pick must lead to the new one, and the answer must name
  // both.
  await connect("geese");
  await createModelCatalogProvider(client).select({ vendor: "azure", modelId: "geese" });
  await connect("ducks");
  expect(await turn("How many?")).toMatchObject({ model: "ducks", retired: "geese" });
});

test("where a free key can't ask a model, the vendor's next one answers, unless somebody has picked it", async () => {
  await daemon.connect();
  const refusal = { status: 429, body: { error: { message: "Quota exceeded, limit: 0" } } };
  // The two are used up in order: the refusal goes to the first model asked and "Twelve." to the
  // next.
  daemon.answerNext(refusal, "Twelve.");
  const answer = await turn("How many geese?");
  expect(answer).toMatchObject({ content: "Twelve.", vendor: "openai" });
  // The first model still exists and just can't be used with this key, so the answer must not call
  // it retired.
  expect(answer).not.toHaveProperty("retired");
  // Only the refusal is queued. If the daemon moved on to another model in spite of the pick, the
  // echo would answer and the expected rejection would not come.
  daemon.answerNext(refusal);
  const model = { vendor: "openai", modelId: GPT_MINI };
  await expect(turn("How many geese?", { model })).rejects.toThrow("only with billing");
});

// Both cases must fail alike: a local model that nobody chose may not quietly step in for the
// vendor whose key can't be read.
test.each([
  { here: "no model", localModels: [] },
  { here: "a model that nobody chose", localModels: [{ name: "tiny:1b" }] },
])("with $here on this computer, a key behind a locked keyring is not called missing", async (given) => {
  daemon.localModels.push(...given.localModels);
  await daemon.connect();
  // Reading any secret now fails as it does with a locked keyring, while the connection made
  // before stays in place.
  daemon.secrets.getSecret = () => Promise.reject(refuseCommand("KEYCHAIN_UNAVAILABLE", "It is locked."));
  await expect(turn("How many geese?")).rejects.toThrow("It is locked.");
  // With no local models this loop does nothing. In the other case the model answers once it is
  // named, as it needs no key.
  for (const { name } of given.localModels)
    expect(await turn("How many geese?", { model: { vendor: "ollama", modelId: name } })).toMatchObject({
      vendor: "ollama",
    });
});

test("a turn that is not to be saved leaves no word of it on the disk", async () => {
  await daemon.connect();
  // Reads every file below the daemon's folder, the database included. In latin1 each byte becomes
  // one character, so binary files can be searched for plain ASCII words without decoding errors.
  const onDisk = () =>
    readdirSync(daemon.folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"))
      .join();
  // A debate with a full check takes many calls, so there are many places where the text could be
  // left behind.
  await turn("Ermintrude is in debt.", { mode: "debate", verifyLevel: "full" });
  // The vendor's error now repeats the question, so a daemon that wrote the error down would write
  // the name with it.
  daemon.answerWith(({ turns }) => ({ status: 500, body: { error: { message: turns[0]?.content } } }));
  await expect(turn("Ermintrude is in debt.")).rejects.toThrow();
  expect(onDisk()).not.toContain("Ermintrude");
  daemon.answerWith(() => "Good.");
  // The counterpart: a saved turn must be found by the same search, or the check above would prove
  // nothing.
  await turn("Ottilie is not.", { saveHistory: true });
  expect(onDisk()).toContain("Ottilie");
});

// Each number is the count of model calls that a mode makes with two vendors connected.
test.each([
  ["auto", 1],
  ["single", 1],
  ["compare", 2],
  ["council", 3],
  ["drift", 3],
  ["ensemble", 3],
  ["pipeline", 3],
  ["debate", 4],
] as const)("a turn in the mode %s tells of its %i answers and what they cost", async (mode, calls) => {
  await daemon.connect();
  await daemon.connect("google");
  const { content, usage, trace } = await turn("Why do geese fly south?", { mode });
  expect(content).toContain("Why do geese fly south?");
  // The array is compared whole, so a missing or an extra step fails as well as an unfinished one.
  expect(trace.map(({ status }) => status)).toEqual(Array(calls).fill("completed"));
  // Each call of the test vendors reports 1,000 tokens in and 100 out, so a debate with its 4
  // calls must add up to 4,000 and 400.
  expect(usage).toMatchObject({ inputTokens: calls * 1_000, outputTokens: calls * 100 });
  expect(usage.costUsd).toBeGreaterThan(0);
});

test("an answer says so when the models that were to add to it gave none", async () => {
  await daemon.connect();
  await daemon.connect("google");
  // First the ordinary case: while both vendors answer, the mark must be absent and not merely
  // false.
  expect(await turn("Where do geese go?", { mode: "council" })).not.toHaveProperty("isLone");
  // Google now fails each call and the other vendor's answer is left alone, which the turn has to
  // say without failing.
  daemon.answerWith(({ vendor }) => (vendor === "google" ? { status: 503 } : "South."));
  const answer = await turn("Where do geese go?", { mode: "council" });
  expect(answer).toMatchObject({ content: "South.", isLone: true });
});

test("what the user once said, and the active project, stand in front of a question unless context is off", async () => {
  await daemon.connect();
  await turn("My favourite goose is called Ermintrude.", { saveHistory: true });
  const projects = createProjectWorkspaceProvider(client);
  // The project is created while signed out and activated after signing in again, so the test also
  // covers that it is still found and used then.
  await client.request("LOGOUT");
  const { id } = await projects.create({ title: "Farm", systemPrompt: "Answer like a farmer." });
  await daemon.signIn();
  await projects.activate({ id });
  const { context } = await turn("What is my favourite goose called?");
  expect(context).toMatchObject({
    enabled: true,
    count: 1,
    sources: [{ title: expect.stringContaining("Ermintrude") }],
  });
  // The pattern fixes the order: the project's brief comes before the remembered sentence, with
  // any text or line breaks between them.
  expect(daemon.questions.at(-1)?.system).toMatch(/Answer like a farmer[\s\S]*Ermintrude/);
  expect((await projects.preview({ id })).project).toMatchObject({ title: "Farm", active: true });

  // The project is still active and the memory still there. With context off, neither may reach
  // the system prompt.
  await turn("What is my favourite goose called?", { contextEnabled: false, saveHistory: true });
  expect(daemon.questions.at(-1)?.system).toBe("");
});

test("Incognito takes nothing along, and its models know the day all the same", async () => {
  await daemon.connect();
  await turn("It was due on Monday. How many days late is it?", {
    contextEnabled: false,
    saveHistory: false,
  });
  // The pattern allows no line break, so the day has to be the whole system prompt.
  expect(daemon.questions.at(-1)?.system).toMatch(/^Today is [^\n]+$/);
});

test("an answer is checked: its links against the given ones, and by another model when asked", async () => {
  await daemon.connect();
  await daemon.connect("anthropic");
  const given = {
    getContext: async () => ({ text: "See https://geese.test/a and https://geese.test/b.", paths: [] }),
  };
  // As the model repeats its question, the answer itself holds two links and a JSON text that
  // looks like a checker's verdict.
  const prompt = 'Compare https://geese.test/a with https://made.up. {"verdict": "medium", "score": 60}';
  const ask = (verifyLevel: "basic" | "full") =>
    createChatRuntimeProvider(client, given).send({
      sessionId: "x",
      prompt,
      messages: [],
      mode: "single",
      contextEnabled: true,
      saveHistory: false,
      verifyLevel,
    });
  // The basic level reaches its own verdict, "high", and is not taken in by the "medium" that
  // stands in the answer.
  const basic = await ask("basic");
  expect(basic.verification).toMatchObject({
    level: "basic",
    verdict: "high",
    evidence: { citationsValidated: 2 },
  });
  // The full level sends a second question, and to the other vendor: OpenAI answers and Anthropic
  // checks. Hence 2,000 tokens in, 1,000 for each call.
  const full = await ask("full");
  expect(full.trace.map(({ label }) => label)).toEqual(["Answer", "Verify"]);
  expect(daemon.questions.slice(-2).map(({ protocol }) => protocol)).toEqual(["openai", "anthropic"]);
  expect(full.usage.inputTokens).toBe(2_000);
  // The checking model is told the day as well, in the question that it gets.
  expect(daemon.questions.at(-1)?.turns.at(-1)?.content).toContain("Today is ");
});

test("personal details are hidden from the vendor and back in the answer; local only lets nothing out", async () => {
  await daemon.connect();
  const text = "Write to ada@example.com about card 4111 1111 1111 1111.";
  // The vendor saw only the placeholders and repeated those, so the real details in the answer
  // were put back by the daemon.
  expect((await turn(text)).content).toContain(text);
  expect(daemon.questions.at(-1)?.turns.at(-1)?.content).toBe(
    "Write to [EMAIL_ADDRESS_1] about card [CREDIT_CARD_1].",
  );

  // The confirmation is answered with yes here, so turning redaction off goes through.
  const privacy = createPrivacyDataControlsProvider({
    client,
    chooseExport: async () => undefined,
    confirmDanger: async () => true,
  });
  // The daemon is signed in, so "unavailable" means that asking the service failed or gave a
  // status other than 401.
  expect(await privacy.update({ redactionMode: "off" })).toMatchObject({
    redactionMode: "off",
    cloudState: "unavailable",
  });
  await turn(text);
  expect(daemon.questions.at(-1)?.turns.at(-1)?.content).toBe(text);
  // Sent straight to the daemon, without the confirmation that the provider adds. It is refused
  // even though redaction is off already.
  await expect(client.request("SET_PRIVACY_SETTINGS", { redactionMode: "off" })).rejects.toThrow(
    /confirmation/,
  );

  await privacy.update({ localPrivateMode: true });
  expect((await turn(text)).content).toContain(text); // A server on this machine.
  // The setting has to outlast the restart. Without the test's origins the vendor is no longer a
  // server on this machine, so the same question is now refused.
  await daemon.restart({ origins: {} });
  await expect(turn(text)).rejects.toMatchObject({ code: "LOCAL_ONLY" });
});

test("sentences propose changes of the shared settings, and a revision guards them", async () => {
  await client.request("LOGOUT");
  const { resolve } = createNaturalCommandProvider(client);
  const { state, execute } = createSharedCommandsProvider(client);
  // Nothing is connected in this test; the proposal comes from the rules that read the sentence,
  // not from a model.
  const proposed = await resolve({ prompt: "Switch to GPT-5.4 mini from OpenAI and use the council" });
  expect(proposed).toMatchObject({
    status: "confirmation_required",
    commandId: "settings.update",
    args: { vendor: "openai", model: GPT_MINI, strategy: "council" },
  });
  expect((await resolve({ prompt: "Make me a sandwich" })).status).toBe("rejected");

  // Revision 0 is the state before any change. The key lets the daemon recognise the same request
  // when it comes again.
  const change = { args: proposed.args ?? {}, confirmed: true, expectedRevision: 0, idempotencyKey: "k" };
  expect(await execute(change)).toMatchObject({ status: "completed", changed: true, state: { revision: 1 } });
  // The same key again gives a replay and changes nothing, although the expected revision is out
  // of date by now.
  expect(await execute(change)).toMatchObject({ replayed: true, changed: false });
  // With a new key it is a new request, and its expected revision 0 no longer matches revision 1.
  expect(await execute({ ...change, idempotencyKey: "l" })).toMatchObject({
    status: "conflict",
    state: { revision: 1 },
  });
  // One event only: neither the replay nor the conflict may leave an entry.
  expect(await state()).toMatchObject({
    state: { strategy: "council" },
    events: [{ type: "settings.update" }],
  });
  // The model catalogue has to show the same choice, as both read one setting.
  expect((await createModelCatalogProvider(client).list()).selected).toEqual({
    vendor: "openai",
    modelId: GPT_MINI,
  });
});

test("signing in: the page's tokens come back to a one-time address of this computer", async () => {
  const origin = "http://127.0.0.1:9";
  // Filled by openExternal below with the address that the app would open in a browser. Nothing is
  // really opened.
  let page = "";
  const account = createAccountSessionProvider({
    client,
    appUrl: origin,
    openExternal: async (url) => {
      page = url;
    },
  });
  // The setup has signed in already, and this test starts from the other side.
  await account.signOut();
  await expect(turn("Hello")).rejects.toThrow("Sign in to Corvane");
  await account.startSignIn();
  expect((await account.getStatus()).state).toBe("signing-in");
  // Starting again while a sign-in is under way is allowed. The port and the nonce below come from
  // the address that was opened last.
  await account.startSignIn();
  const { port, nonce } = Object.fromEntries(new URL(page).searchParams);
  // Plays the part of the web page. The body is spread last, so each call adds its nonce to
  // otherwise valid tokens.
  const deliver = (body: object, from = origin, method = "POST") =>
    fetch(`http://127.0.0.1:${port}/callback`, {
      method,
      headers: { origin: from, "content-type": "application/json" },
      ...(method === "POST" && {
        body: JSON.stringify({ accessToken: "access", refreshToken: null, ...body }),
      }),
    });
  // A browser asks this first before it posts JSON to another origin, and sends nothing unless the
  // page's own origin is allowed in the reply.
  const preflight = await deliver({}, origin, "OPTIONS");
  expect(preflight.headers.get("access-control-allow-origin")).toBe(origin);
  // The right nonce from a wrong origin is refused, and it is not used up by that: the same nonce
  // still works two calls later.
  expect((await deliver({ nonce }, "https://evil.test")).status).toBe(403);
  const refused = await deliver({ nonce: "0".repeat(64) });
  expect([refused.status, await refused.text()]).toEqual([403, expect.stringContaining("expired")]);
  expect((await deliver({ nonce })).ok).toBe(true);
  // The fetch itself fails, not just its status: after one delivery nobody listens at that address
  // any more.
  await expect(deliver({ nonce })).rejects.toThrow();
  expect(await account.getStatus()).toMatchObject({ state: "signed-in", persistence: "secure-store" });

  await daemon.restart();
  expect((await account.getStatus()).state).toBe("signed-in");
  // The daemon asks the service first, and that may take longer than the client's other calls.
  expect(await readAccountAccess(daemon.createClient(1))).toBe("access");
  await account.signOut();
  // Signing out has to remove the stored tokens too, not only change the state that is shown.
  expect(await readAccountAccess(client)).toBeUndefined();
  expect((await account.getStatus()).state).toBe("signed-out");
});

test("the data is its owner's alone, and only one daemon works on it", async () => {
  // The mask keeps the permission bits and drops the file type, which stat reports in the same
  // number.
  const modes = ["home", "home/data", "home/ipc-token"].map(
    (path) => statSync(join(daemon.folder, path)).mode & 0o777,
  );
  // Folders are open to their owner alone, and the token can be read and written by the owner
  // alone.
  expect(modes).toEqual([0o700, 0o700, 0o600]);
  // A second daemon on the same data is stopped by the first check. With a token file elsewhere
  // its data would be separate, so there it is the shared endpoint that stops it.
  await expect(daemon.start()).rejects.toThrow(/already runs/);
  await expect(daemon.start({ tokenFile: join(daemon.folder, "other", "ipc-token") })).rejects.toThrow(
    /already answers/,
  );
  // The daemon that was there first must have come through both attempts unharmed.
  expect((await createRuntimeStatusProvider(client)()).state).toBe("ready");
});

test("corrected facts as an earlier version has stored them keep no daemon from starting", async () => {
  await daemon.restart({}, () => {
    // Writes the old form straight into the daemon's own database and closes it again, so that the
    // daemon meets it as stored data.
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    createDocuments(db).set("retired-facts", [{ wording: "Ada lives in Leeds", present: "" }]);
    db.close();
  });
  // Any reply shows that the daemon has started and can search its memory; this is simply the one
  // it gives without a model.
  expect((await turn("Where does Ada live?")).content).toContain("No model is connected");
});

test("strangers and bad peers are turned away, and the next call works", async () => {
  // Speaks to the endpoint without the client, so it can send what the client never would. It
  // resolves with all that was heard once the daemon closes the connection.
  const talk = (lines: string) =>
    new Promise<string>((resolve) => {
      const socket = createConnection(daemon.endpoint, () => socket.write(lines));
      let heard = "";
      socket.on("data", (piece) => {
        heard += piece;
      });
      // A connection that is cut off may end in an error, and without a listener Node would throw
      // it. The close event follows either way.
      socket.on("error", () => {});
      socket.on("close", () => resolve(heard));
    });
  const refused = '{"ok":false,"authenticated":false,"protocolVersion":2}\n';
  // Both lines are sent at once. Only the refusal comes back, so the command behind a wrong token
  // is not answered.
  expect(await talk('{"type":"AUTH","token":"wrong","protocolVersion":1}\n{"type":"LIST_MODELS"}\n')).toBe(
    refused,
  );
  expect(await talk('{"type":"LIST_MODELS"}\n')).toBe(refused);
  // What is no message of the protocol gets no reply at all, just a closed connection. The same
  // goes for 100,000 characters without a line end.
  expect(await talk("GET / HTTP/1.1\r\n\r\n")).toBe("");
  expect(await talk("x".repeat(100_000))).toBe("");
  // The cast gets an unknown command past the type check, as a client of another version might
  // send it.
  await expect(client.request("NO_SUCH_COMMAND" as "LIST_MODELS")).rejects.toMatchObject({
    code: "RUNTIME_VERSION_MISMATCH",
  });
  expect((await createRuntimeStatusProvider(client)()).state).toBe("ready");
});

test("a conversation that no reply can hold is cut and says so", async () => {
  // Each word has 6 characters but 7 bytes in UTF-8, so one message is 96,000 characters and
  // 112,000 bytes. The 50 messages come to 5.6 million bytes, and a limit counted in characters
  // would be off.
  const words = "Gänse ".repeat(16_000);
  for (let count = 0; count < 50; count++)
    await client.request("CAPTURE", {
      vendor_session_id: "long",
      client: "test",
      payload_kind: count % 2 ? "response" : "prompt",
      payload: words,
    });
  // The id is made of the client's name and its session id.
  const { conversation } = await createConversationHistoryProvider(client).get({ id: "test:long" });
  expect(conversation.truncated).toBe(true);
  // Cutting must not throw away more than needed: over 30 of the 50 messages still have to arrive.
  expect(conversation.messages.length).toBeGreaterThan(30);
});

test("the import page of the web app, and no other page, can have a folder imported", async () => {
  const origin = "http://127.0.0.1:4000";
  // Holds a port that the system has picked, so the import page finds it taken at the first
  // restart.
  const free = createServer();
  const port = await new Promise<number>((resolve) =>
    free.listen(0, "127.0.0.1", () => resolve((free.address() as { port: number }).port)),
  );
  // A taken port keeps nothing else from working.
  await daemon.restart({ importPage: { origins: [origin], port } });
  expect((await createRuntimeStatusProvider(client)()).state).toBe("ready");
  // The entry is expected here and taken out of the log, as the check after each test would fail
  // on it.
  expect(daemon.logged.splice(0).join()).toMatch(/EADDRINUSE/);
  // The port has to be free before the next restart, which is to open the import page on it.
  await new Promise((resolve) => free.close(resolve));

  // The folder lies in Downloads below the home given to the daemon, and the page later names it
  // by "my chats" alone.
  const chats = join(daemon.folder, "Downloads", "my chats");
  mkdirSync(chats, { recursive: true });
  writeFileSync(join(chats, "geese.md"), "## You\nWhy?\n## Assistant\nBecause.");
  await daemon.restart({
    importPage: { origins: ["https://web.corvane.test", origin], port, home: daemon.folder },
  });
  // With a body it posts, without one it gets. The origin is set by hand, as a browser would do
  // for its page.
  const call = (path: string, from: string, body?: object) =>
    fetch(`http://127.0.0.1:${port}${path}`, {
      headers: { origin: from, "content-type": "application/json" },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
  expect((await call("/health", origin)).ok).toBe(true);
  expect((await call("/health", "https://web.corvane.test")).ok).toBe(true);
  // The refusal depends on the origin alone; whether the folder exists plays no part in it.
  expect((await call("/local-import", "https://evil.test", { path: "x" })).status).toBe(403);
  // A path that leads upwards is answered with an error and nothing else.
  expect(await (await call("/local-import", origin, { path: "../etc" })).json()).toEqual({
    error: expect.any(String),
  });
  // A name of 300 characters is longer than common file systems allow, so reading it fails with a
  // system error that carries the full path. The page gets a plain message without the folder; the
  // details go to the log only.
  const endless = await (await call("/local-import", origin, { path: "a".repeat(300) })).text();
  expect(endless).toContain("can't be read");
  expect(endless).not.toContain(daemon.folder);
  expect(daemon.logged.splice(0)).toEqual([expect.stringContaining("ENAMETOOLONG")]);
  expect(await (await call("/local-import", origin, { path: "my chats" })).json()).toEqual({ count: 1 });
  // The count alone would not show that the text has arrived; the search has to find a word from
  // the imported reply.
  expect((await createConversationHistoryProvider(client).search({ query: "because" })).total).toBe(1);
});

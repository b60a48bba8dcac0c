/** What a model on this computer has answered reaches no vendor, whichever store keeps it and whoever asks for it. */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Payload } from "#core/bridge/contract.ts";
import { createDeviceAgentsProvider } from "#core/runtime/deviceAgents.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createNaturalCommandProvider } from "#core/runtime/models/naturalCommand.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

/** Stands in every store, and in no question to another chat. */
const CANARY = "Zorblax";
/**
 * Any question whose raw text holds the canary has been given something that was said or answered
 * here.
 */
const SECRET = `Ermintrude plans a merger with ${CANARY}.`;
/**
 * Shares its words with the secret, so that recall finds it, but lacks the canary. A question that
 * holds the canary therefore did not get it from this prompt.
 */
const SUBJECT = "Which merger does Ermintrude plan?";
const LOCAL = { vendor: "ollama", modelId: "qwen3:8b" };

let daemon: TestDaemon;
beforeEach(async () => {
  // The default answer holds the canary as well, so what the model says has to be kept here just
  // like what the user says.
  daemon = await startTestDaemon(() => `With ${CANARY}.`);
});
afterEach(async () => {
  await daemon.stop();
  expect(daemon.logged).toEqual([]);
});

/**
 * Each call is a new chat unless `turn` names a `sessionId`, as its fields are spread last.
 * Context and history are on by default, so an earlier chat can be recalled in a later one.
 */
const ask = async (turn: Partial<Payload<"chat.send">> = {}) =>
  createChatRuntimeProvider(daemon.client).send({
    ...{ sessionId: randomUUID(), prompt: SUBJECT, messages: [] },
    ...{ mode: "single", contextEnabled: true, saveHistory: true },
    ...turn,
  });

/** The model takes these steps, and the user allows what it asks for. */
async function runAgent(steps: readonly object[], beforeApproval = async () => {}, model?: typeof LOCAL) {
  // One answer is queued for each question, in this order. A step is the JSON that the model would
  // write; once the queue is used up, the daemon's general answer follows.
  daemon.answerNext(...steps.map((step) => JSON.stringify(step)));
  const names: string[] = [];
  const agents = createDeviceAgentsProvider({
    client: daemon.client,
    onEvent: ({ name }) => void names.push(name),
  });
  const { runId } = await agents.deviceRun({
    ...{ goal: SUBJECT, egressCeiling: "cloud-ok" },
    ...(model && { model }),
  });
  // Only the latest event counts: the run either pauses for the user or is over.
  await vi.waitFor(() => expect(names.at(-1)).toMatch(/required|finished/));
  if (names.at(-1) === "agent.approval.required") {
    // Runs while the agent is paused, so what a test changes here falls in the middle of the run.
    // Just one approval is given; a second request would let the last wait run out.
    await beforeApproval();
    await agents.deviceDecide({ runId, approve: true });
  }
  await vi.waitFor(() => expect(names.at(-1)).toBe("run.finished"));
}
const readMemory = (query: string) => ({ tool: "read_context_memory", input: { query } });

/**
 * The memory input looks up the subject, so a run of the routine brings the secret into its
 * question if recall may hand it over. The name becomes part of the id, which lets a test import
 * two. The tests start them by hand and do not wait for the schedule.
 */
async function importRoutine(name = "farm"): Promise<string> {
  const { routine } = await daemon.client.request("IMPORT_ROUTINE", {
    yaml: `meta: { tesk: "0.3.0", kind: routine, id: "@me/${name}", version: "0.1.0" }
schedule: { cron: "0 9 * * *", timezone: UTC }
inputs: [{ type: memory, query: "${SUBJECT}" }]
prompt: What is new?`,
  });
  return (routine as { id: string }).id;
}

const models = () => createModelCatalogProvider(daemon.client);
const selectLocal = async () => void (await models().select(LOCAL));

// The rows differ in how the user came to the local model; the stores and the senders are the same
// for all. Only the last row closes the model, with a vendor as its fallback, which is where a
// question could most easily move on to that vendor.
test.each<[choice: string, choose: () => unknown, isClosed?: boolean]>([
  ["no model is selected", () => {}],
  ["it is selected", selectLocal],
  ["it is a favourite", () => models().setFavorite({ ...LOCAL, favorite: true })],
  [
    "it is selected, and closed while a vendor stands in",
    () => selectLocal().then(() => models().setFallbacks({ models: [{ vendor: "openai", modelId: GPT }] })),
    true,
  ],
])("where %s", async (_, choose, isClosed) => {
  daemon.localModels.push({ name: LOCAL.modelId });
  await models().list();
  await choose();
  const projects = createProjectWorkspaceProvider(daemon.client);
  // The active project prefers a vendor, which is one more way in which a question could be drawn
  // away from this computer.
  await projects.activate(await projects.create({ title: "Farm", preferredVendors: ["mistral"] }));
  const routine = await importRoutine();
  await daemon.signIn();

  const here = randomUUID();
  // The secret now goes into the stores by several ways: this chat, one in Private mode, two
  // imported conversations, and later an agent's note and answer.
  await ask({ sessionId: here, prompt: SECRET });
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await ask({ prompt: SECRET });
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  await daemon.restart({}, () => {
    // The history is written straight to the database during the restart, and the handle is closed
    // again before the callback returns.
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    const head = { id: "corvane-desktop:old", tool: "corvane-desktop", title: SECRET, timestamp: 1 } as const;
    // This conversation is marked as a whole by `localModel`. The next one has no such mark: there
    // only the single message with `searchable: false` is held back, while its other message
    // matches the subject and may be found. The title holds the secret in both.
    createHistory(db).importConversation({ ...head, source: "local", localModel: LOCAL.modelId }, [
      { role: "user", content: SECRET },
    ]);
    // Said in private on the web, in a chat that went on in Smart mode.
    createHistory(db).importConversation({ ...head, id: "account:web", source: "cloud" }, [
      { role: "user", content: SECRET, searchable: false },
      { role: "user", content: "Ermintrude's merger is planned for May." },
    ]);
    db.close();
  });
  const note = { tool: "write_workspace_note", input: { title: "Merger", content: SECRET } };
  // From now on there are vendors' keys, also for a run that is under way.
  await runAgent([readMemory(SUBJECT), note, { answer: SECRET }], async () => {
    // The run has read the memory by now and waits for a yes to its note. Keys that appear at this
    // point must not move its remaining steps to a vendor.
    await daemon.connect("openai");
    await daemon.connect("mistral");
  });
  // Leaves out the test questions that `connect` sends. It is a function because the list grows,
  // and is filtered anew at each use.
  const questions = () => daemon.questions.filter(({ raw }) => !raw.includes("Reply with OK"));
  // Comparing with the one name also fails when nothing was asked at all, which an empty list
  // would hide.
  expect([...new Set(questions().map(({ vendor }) => vendor))]).toEqual(["ollama"]);

  // From here on the answers are free of the canary. A later question that holds it has got it
  // from a store or from the messages sent along.
  daemon.answerWith(() => "Twelve.");
  if (isClosed) {
    daemon.localModels.length = 0;
    await daemon.restart();
  }
  // Goes on with the first chat and hands over its messages, secret included, as a window would.
  // The daemon has to tell from the chat, or from `answeredHere` where nothing is saved, that
  // these may not go to a vendor.
  const goOn = (turn: Partial<Payload<"chat.send">> = {}) =>
    ask({ sessionId: here, messages: [{ role: "user", content: SECRET }], ...turn });
  // New chats come first: once the others have been answered, recall finds those answers instead of the secret.
  const senders: (() => Promise<unknown>)[] = [
    () => ask(),
    () => ask({ mode: "debate" }),
    () => ask({ verifyLevel: "full" }),
    () => runAgent([readMemory(SUBJECT)]),
    () => runAgent([readMemory("")]),
    () => daemon.client.request("RUN_ROUTINE_NOW", { id: routine }),
    () => goOn(),
    () => goOn({ saveHistory: false, answeredHere: LOCAL.modelId }),
    // Taken up again from Memory, as a chat of its own.
    () => goOn({ sessionId: randomUUID(), continuedFrom: "corvane-desktop:old" }),
    () => goOn({ model: LOCAL, mode: "compare" }),
    () => goOn({ mode: "compare" }),
    () => goOn({ mode: "council" }),
    () => goOn({ verifyLevel: "full" }),
  ];
  // A closed model refuses, and says so.
  for (const send of senders) await send().catch((failure) => expect(String(failure)).toContain("Start it"));
  // Looks at all questions since the start of the test, so the local ones from before count too.
  // In the row with the closed model the senders may be refused, and the list still names
  // "ollama".
  const readers = questions().filter(({ raw }) => raw.includes(CANARY));
  expect([...new Set(readers.map(({ vendor }) => vendor))]).toEqual(["ollama"]);
  // The window sees it too, and keeps it from the vendor of Private mode.
  const { conversation } = await createConversationHistoryProvider(daemon.client).get({
    id: "corvane-desktop:old",
  });
  // The mark has to outlast the chat that was continued from this conversation.
  expect(conversation.localModel).toBe(LOCAL.modelId);
  // What Private mode gives to a vendor.
  expect(JSON.stringify(await daemon.client.request("RECALL_CHATS", { question: SUBJECT }))).not.toContain(
    CANARY,
  );
});

test("a question for a selected model on this computer has no vendor beside it or in its place", async () => {
  daemon.localModels.push({ name: LOCAL.modelId });
  await daemon.connect("openai");
  await models().list();
  await selectLocal();
  await models().setFallbacks({ models: [{ vendor: "openai", modelId: GPT }] });
  await daemon.signIn();
  const begin = () => ask({ prompt: SECRET });
  // A council would ask several models; here the selected local one must not be joined by the
  // fallback or by another vendor.
  await ask({ prompt: SECRET, mode: "council" });
  // The model is there but fails. The error goes to the user, although a fallback is set that
  // could have answered.
  daemon.answerNext({ status: 500 });
  await expect(begin()).rejects.toThrow();
  // Now the model is gone altogether, which ends in the refusal that asks the user to start it.
  daemon.localModels.length = 0;
  await daemon.restart();
  await expect(begin()).rejects.toThrow("Start it");
  // In a chat of its own, also where a vendor is selected for all others.
  await models().select({ vendor: "openai", modelId: GPT });
  const { resolve } = createNaturalCommandProvider(daemon.client);
  // The model is named in the request itself and outweighs the selected vendor, so the refusal is
  // the same.
  await expect(resolve({ prompt: SECRET, model: LOCAL.modelId })).rejects.toThrow("Start it");
  const readers = daemon.questions.filter(({ raw }) => raw.includes(CANARY));
  // The list of questions outlasts the restart: "ollama" comes from the first two questions, and
  // the refused ones have added no vendor.
  expect([...new Set(readers.map(({ vendor }) => vendor))]).toEqual(["ollama"]);
});

test("an agent keeps its model and its project while its user goes on with other work", async () => {
  daemon.localModels.push({ name: LOCAL.modelId });
  await daemon.connect("openai");
  await models().list();
  await selectLocal();
  const projects = createProjectWorkspaceProvider(daemon.client);
  const [mill, farm] = [await projects.create({ title: "Mill" }), await projects.create({ title: "Farm" })];
  await daemon.signIn();
  await projects.activate(mill);
  // Both projects get a chat on the same subject, so only the project can decide which of them
  // recall finds. Context is off to keep the first chat out of the second one's question.
  await ask({ prompt: "Ermintrude's merger is called off in Otterford.", contextEnabled: false });
  await projects.activate(farm);
  await ask({ prompt: SECRET, contextEnabled: false });
  // Marks where the agent's own questions begin in the list.
  const before = daemon.questions.length;

  const note = { tool: "write_workspace_note", input: { title: "Merger", content: `${CANARY} again.` } };
  await runAgent([note, readMemory(SUBJECT), { answer: "Done." }], async () => {
    // Model and project both change while the run waits for approval of its note, after its first
    // question and before its second.
    await models().select({ vendor: "openai", modelId: GPT });
    await projects.activate(mill);
  });
  const asked = daemon.questions.slice(before);
  // Three steps make three questions. The last two were asked after the switch and still went to
  // the local model.
  expect(asked.map(({ vendor }) => vendor)).toEqual(["ollama", "ollama", "ollama"]);
  // The last question carries what the memory search has found: the farm's chat, and not the one
  // from the mill, although the mill is the active project by then.
  expect(asked.at(-1)?.raw).toContain(SECRET);
  expect(asked.at(-1)?.raw).not.toContain("Otterford");
  // One that its user has named does all of the work, whichever is selected, and searches the web only after a yes.
  const allow = vi.fn(async () => {});
  // The vendor is still selected here, so only the model passed to the run can lead to the local
  // one.
  await runAgent([{ tool: "search_web", input: { query: SUBJECT } }], allow, LOCAL);
  expect(allow).toHaveBeenCalledOnce();
  expect(daemon.questions.at(-1)?.vendor).toBe("ollama");
  // The note belongs to the farm as well.
  await selectLocal();
  // The mill is still active. A local model is asked on purpose: from a vendor's question the note
  // could be missing for its origin alone, which would say nothing about projects. The prompt
  // itself holds the canary, so the check looks for the note's longer phrase.
  await ask({ prompt: `What of ${CANARY}?` });
  expect(daemon.questions.at(-1)?.raw).not.toContain(`${CANARY} again`);
});

test("a routine that waits for its model on this computer goes to no vendor that is selected meanwhile", async () => {
  daemon.localModels.push({ name: LOCAL.modelId });
  await daemon.connect("openai");
  await models().list();
  await selectLocal();
  // Two routines for one model, so that one has to queue behind the other.
  const ids = [await importRoutine("farm"), await importRoutine("mill")];
  await daemon.signIn();
  // Gives the routines' memory input something to find that must stay here.
  await ask({ prompt: SECRET, contextEnabled: false });
  const before = daemon.questions.length;

  // Replaced at once by the promise's `resolve`, so that the test decides when the held answer is
  // given.
  let finish = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    finish = resolve;
  });
  daemon.answerNext({ text: "Nothing.", holdUntil });
  const runs = ids.map((id) => daemon.client.request("RUN_ROUTINE_NOW", { id }));
  // One of them has asked, and the other one waits for its turn.
  await vi.waitFor(async () => {
    for (const id of ids)
      expect((await daemon.client.request("GET_ROUTINE", { id })).routine).toMatchObject({ running: true });
    // Both count as running, but only one question has gone out. Without this check the vendor
    // might be selected after both had asked, and the test would prove nothing.
    expect(daemon.questions).toHaveLength(before + 1);
  });
  await models().select({ vendor: "openai", modelId: GPT });
  finish();
  await Promise.all(runs);
  // The second routine asks only after the vendor was selected, and still keeps the model it was
  // started with.
  expect(daemon.questions.slice(before).map(({ vendor }) => vendor)).toEqual(["ollama", "ollama"]);
});

test("an agent's vendor gets nothing that a stand-in on this computer has looked up", async () => {
  daemon.localModels.push({ name: LOCAL.modelId });
  await daemon.connect("openai");
  await models().list();
  await models().select({ vendor: "openai", modelId: GPT });
  // The other way round from the tests above: the vendor is selected, and the local model stands
  // in for it.
  await models().setFallbacks({ models: [LOCAL] });
  await daemon.signIn();
  await ask({ prompt: SECRET, model: LOCAL, contextEnabled: false });
  const before = daemon.questions.length;
  daemon.answerNext({ status: 500 });
  await runAgent([readMemory(SUBJECT), { answer: "Done." }]);
  const asked = daemon.questions.slice(before);
  expect(asked.map(({ vendor }) => vendor)).toEqual(["openai", "ollama", "openai"]);
  expect(asked.at(-1)?.raw).not.toContain(CANARY);
});

test("what was said with “Local only” in a chat stays here when the chat's other part goes on with a vendor", async () => {
  // Keeps the canary out of the answers, so that only the secret prompt below can bring it in.
  daemon.answerWith(() => "Twelve.");
  daemon.localModels.push({ name: LOCAL.modelId });
  await daemon.connect("openai");
  await models().list();
  await models().select({ vendor: "openai", modelId: GPT });
  await daemon.signIn();
  const [sessionId, begun] = [randomUUID(), "How long is a letter?"];
  await ask({ sessionId, prompt: begun });
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  // The same session as the vendor's question before, so one chat now has a part that may go to a
  // vendor and a part that may not.
  await ask({ sessionId, prompt: SECRET, model: LOCAL });
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });

  // As the account's part is opened in Memory.
  const messages = [
    { role: "user" as const, content: begun },
    { role: "assistant" as const, content: "Twelve." },
  ];
  // The messages handed over are those of the first part only, so the chat may go on with the
  // vendor.
  await ask({ sessionId, prompt: "And a note?", messages, continuedFrom: `account:${sessionId}` });
  expect(daemon.questions.at(-1)?.vendor).toBe("openai");

  // Shows first that the secret is stored and can be found. Without this, its absence from the
  // vendor's question below could simply mean that recall had found nothing. Neither question is
  // saved, so the first cannot change what the second one finds.
  await ask({ model: LOCAL, saveHistory: false });
  expect(daemon.questions.at(-1)?.raw).toContain(CANARY);
  await ask({ saveHistory: false });
  expect(daemon.questions.at(-1)).toMatchObject({
    vendor: "openai",
    raw: expect.not.stringContaining(CANARY),
  });
});

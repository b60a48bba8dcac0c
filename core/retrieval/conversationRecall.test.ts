/** What Private mode recalls of the vault, with the real sentence model. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test } from "vitest";
import type { RetiredFact } from "#common/memory.ts";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { shapeQuestion } from "../primary-stage/shapePrompt.ts";
import { createRetiredFactsReader } from "../privatemode/projectContext.ts";
import { createSharedHistory } from "../runtime/history/sharedHistory.ts";
import { createTestClient } from "../runtime/testing/testClient.ts";
import type { TeskConversation } from "../vault/tesk.ts";
import { createTestDevice, removeTestDevice } from "../vault/testing/testDevice.ts";
import { createConversationRecall } from "./conversationRecall.ts";
import { createIndexer } from "./indexer.ts";
import { createVectorStore } from "./vectorStore.ts";

/**
 * Shared by all tests and closed once at the end. recall.close() closes the model it was given, so
 * start() hands over a wrapper whose close does nothing.
 */
const model = createSentenceModel();
afterAll(() => model.close());

/** A turn as the window keeps it. */
const turn = (session: string, day: string, question: string, answer: string): TeskConversation => ({
  tesk: "0.6.0",
  id: `${session}-${day}`,
  tool: "corvane-desktop",
  title: question.slice(0, 40),
  tags: ["private"],
  created_at: `${day}T10:00:00.000Z`,
  messages: [
    { role: "user", content: question },
    { role: "assistant", content: answer },
  ],
  metadata: { "example.corvane.session": session },
});

const SECRET = `${"aB3dE5fG7h".repeat(60)}`;
/**
 * Turns of one session become one conversation, so these seven make four. The tests name SAID[2]
 * and SAID[4] by place; a turn put before them would break that.
 */
const SAID = [
  turn(
    "home",
    "2027-01-04",
    "We live in Ghent now, near the river.",
    "Congratulations on the new home, Ghent is lovely.",
  ),
  turn("home", "2027-01-09", "The landlord is called Wouters.", "Noted."),
  turn("car", "2026-05-02", "My car is a 2014 Ford Fiesta, and it squeals.", "Have the brakes looked at."),
  turn("mind", "2027-01-05", "My therapist says that my panic attacks get better.", "Good to hear."),
  turn("server", "2027-01-06", `The barn server's token is eyJ${SECRET}.eyJ${SECRET}.x`, "Keep it safe."),
  turn("car", "2026-06-30", "It is quiet again.", "Good."),
  turn("car", "2026-08-03", "And now it leaks.", "Oil or water?"),
];

async function start() {
  const device = createTestDevice();
  onTestFinished(() => removeTestDevice(device));
  const { vaultId } = await device.store.ensurePersonalVault();
  for (const bundle of SAID) await device.store.addBundle(vaultId, bundle);
  const folder = join(device.dir, "conversation-recall");
  // A test pushes facts here while a recall is open. listRetired answers a copy each time, because
  // the recall compares lists by identity and would go on using its old fact finder if the same
  // array came back.
  const retired: RetiredFact[] = [];
  const embedded: string[] = [];
  const open = (
    findOwner?: () => string | undefined,
    listRetired = async (): Promise<RetiredFact[]> => [...retired],
  ) =>
    createConversationRecall({
      findOwner,
      folder,
      deriveSecret: device.store.deriveSecret,
      model: {
        embed(text, options) {
          embedded.push(text);
          return model.embed(text, options);
        },
        close: () => undefined,
      },
      listRetired,
      log: () => undefined,
    });
  // Brings the vault's conversations to the recall. That only announces them; their texts are read
  // in the background, so a test waits for settle() before it asks.
  const follow = (recall: ReturnType<typeof open>) =>
    createIndexer({
      vaultStore: device.store,
      vectorStore: createVectorStore(),
      recall,
      emit: () => undefined,
    }).reindex();
  return { device, vaultId, folder, retired, embedded, open, follow };
}

test("a private question draws on earlier chats by meaning, and on sensitive ones only where it is about them", async () => {
  const { open, follow, retired } = await start();
  const recall = open();
  await follow(recall);
  await recall.settle();
  const textsFor = async (question: string, known?: string[]) =>
    (await recall.choose(question, known)).map(({ text }) => text).join("\n");

  // The source bears the id and title of the conversation's first turn, while saidOn spans both of
  // its turns.
  expect(await recall.choose("Where do we live?")).toContainEqual(
    expect.objectContaining({
      sourceId: "conversation:home-2027-01-04",
      sourceTitle: "We live in Ghent now, near the river.",
      text: expect.stringContaining("user: We live in Ghent now, near the river.\nassistant: Congrat"),
      saidOn: "2027-01-04 to 2027-01-09",
    }),
  );
  // Neither "vehicle" nor "drive" stands in that chat, so it has to be found by its meaning.
  expect(await textsFor("Which vehicle do I drive?")).toContain("Ford Fiesta");
  expect(await textsFor("What is the capital of Peru?")).toBe("");
  // Only "It is quiet again." is from June. A span of days picks whole conversations, so the
  // squeal of 2 May comes along.
  expect(await textsFor("Was habe ich im Juni 2026 gesagt?")).toContain("squeals");
  expect(await textsFor("What's a good gift for my boss?")).not.toContain("panic");
  expect(await textsFor("What did my therapist say about the panic attacks?")).toContain("get better");
  // What already goes along with the question, as the open chat does, is not quoted again.
  expect(
    await textsFor("Which vehicle do I drive?", [SAID[2]?.messages[0]?.content as string]),
  ).not.toContain("Fiesta");

  // The list is asked for with each question, so a correction counts at once, without indexing
  // anew.
  retired.push({ wording: "My car is a 2014 Ford Fiesta", present: "", said_in: [], until: null });
  expect(await textsFor("Which vehicle do I drive?")).not.toContain("Fiesta");
  expect(await textsFor("Where do we live?")).toContain("Ghent");
  // A fact can come without a wording and name only a topic, which then keeps out the excerpts on
  // it.
  retired.push({ wording: "", present: "", said_in: [], until: null, topic: "ghent" });
  expect(await textsFor("Where do we live?")).not.toContain("Ghent");

  const question = "What is the token of the barn server?";
  const { prompt, sources } = await shapeQuestion(
    { store: createVectorStore(), conversations: recall },
    { question },
  );
  expect(sources).toContainEqual({ id: "conversation:server-2027-01-06", title: SAID[4]?.title });
  expect(prompt).toContain("The barn server's token is [REDACTED");
  // The token is 1,209 characters long and may reach over the ends of an excerpt, which is why
  // each excerpt carries the text before and after it. Any 19 characters left over from a
  // 600-character stretch would hold these ten.
  expect(prompt).not.toContain("aB3dE5fG7h");
  recall.close();
});

test("what a model on this computer has answered goes along with questions to such a model alone", async () => {
  const { device, vaultId, open, follow } = await start();
  const said = turn("merger", "2027-01-07", "We plan a merger with Contoso.", "In which month?");
  const [question, answer] = said.messages;
  // Shadows the sentence model: here it is the record, on an answer, of which model gave it. The
  // provider "ollama" on the latest answer is what keeps the chat from going to a vendor.
  const model = { id: "qwen3:8b", provider: "ollama" };
  const messages = [question, { ...answer, model }] as TeskConversation["messages"];
  await device.store.addBundle(vaultId, { ...said, messages });
  const recall = open();
  await follow(recall);
  await recall.settle();
  const shape = (staysHere: boolean) =>
    shapeQuestion(
      { store: createVectorStore(), conversations: recall },
      { question: "What merger do we plan?" },
      staysHere,
    );
  expect((await shape(false)).prompt).not.toContain("Contoso");
  expect((await shape(true)).prompt).toContain("Contoso");
  recall.close();
});

test("what was said in one project stays out of another one's questions", async () => {
  const { device, vaultId, open, follow } = await start();
  const said = turn("stack", "2027-01-07", "We chose MySQL for the client's shop.", "A sound choice.");
  const metadata = { ...said.metadata, "example.corvane.project": "kestrel" };
  await device.store.addBundle(vaultId, { ...said, metadata });
  const recall = open();
  await follow(recall);
  await recall.settle();
  const isTold = async (projectId?: string | null) =>
    (await recall.choose("Which database did we choose, MySQL?", [], projectId)).some(({ text }) =>
      text.includes("MySQL"),
    );
  // undefined sets no bound. null stands for a question outside all projects and so shuts out what
  // belongs to one, just as another project's name does.
  expect(await Promise.all(["kestrel", undefined, "marlow", null].map(isTold))).toEqual([
    true,
    true,
    false,
    false,
  ]);
  recall.close();
});

test("what was said in private while one account was signed in stays out of another one's questions", async () => {
  const { device, open, follow } = await start();
  // Read through findOwner, by the history when it keeps the chat and by the recall at each
  // question. The loop below assigns to this variable directly, which is how the account changes
  // under an open recall.
  let owner: string | undefined = "ines";
  const findOwner = () => owner;
  const history = createSharedHistory({
    vaultStore: device.store,
    client: createTestClient({}).client,
    knownFile: join(device.dir, "known"),
    getRecoveryKeys: () => Promise.reject(new Error("not asked")),
    onFailure: () => {},
    findOwner,
  });
  const said = { sessionId: "s", prompt: "Doctor Figueiredo sees me on Thursday.", content: "Good luck." };
  await history.keep({ ...said, vendor: "mistral", model: "m" }, "private");
  const recall = open(findOwner);
  await follow(recall);
  await recall.settle();
  const told: boolean[] = [];
  for (owner of ["ines", "rui", undefined])
    told.push(
      (await recall.choose("Who is Doctor Figueiredo?")).some(({ text }) => text.includes("Thursday")),
    );
  // With nobody signed in there is no account to compare with, so the chat is told.
  expect(told).toEqual([true, false, true]);
  recall.close();
});

test("a vendor gets no earlier chat before the daemon has said what must not be told again", async () => {
  const { open, follow } = await start();
  const away = new Error("Corvane's local service did not respond in time.");
  const told = { facts: [{ topic: "ghent" }], total: 1, mark: "1" };
  // Failure, failure, an answer, failure: the order in which the questions below meet the daemon.
  const { client } = createTestClient({ LIST_RETIRED_FACTS: [away, away, told, away] });
  const recall = open(undefined, createRetiredFactsReader(client));
  await follow(recall);
  await recall.settle();
  const textsFor = async (question: string, staysHere = false) =>
    (await recall.choose(question, [], undefined, staysHere)).map(({ text }) => text).join("\n");
  // The missing list makes the choice fail, and that ends as an empty result, so the question goes
  // on without earlier chats.
  expect(await textsFor("Where do we live?")).toBe("");
  // For a model on this computer the last known list will do. It is still empty here, so even
  // Ghent is told.
  expect(await textsFor("Where do we live?", true)).toContain("Ghent");
  expect(await textsFor("Which vehicle do I drive?")).toContain("Ford Fiesta");
  // What it has said once holds on while it is away.
  expect(await textsFor("Where do we live?")).not.toContain("Ghent");
  expect(await textsFor("Which vehicle do I drive?")).toContain("Ford Fiesta");
  recall.close();
});

test("the disk holds no word, name or day of it; a restart reads nothing again, and what leaves the vault goes", async () => {
  const { device, vaultId, folder, embedded, open, follow } = await start();
  const first = open();
  await follow(first);
  await first.settle();
  first.close();
  // latin1 makes one character of each byte, so binary files can be searched as text.
  const written = readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), "latin1"))
    .join("");
  // Without this an empty folder would pass the next check.
  expect(written.length).toBeGreaterThan(10_000);
  expect(written).not.toMatch(/Ghent|ghent|wouter|home-2027|2027-01/);

  // Emptied in place, as the wrapper around the model goes on pushing to this very array.
  embedded.length = 0;
  const second = open();
  await follow(second);
  await second.settle();
  const question = "Where do we live?";
  expect((await second.choose(question)).map(({ text }) => text).join()).toContain("Ghent");
  // The secret is derived from the same device, so unchanged conversations get the same hashed ids
  // and count as known; only the question needs a vector.
  expect(embedded).toEqual([question]);

  await device.store.removeBundles(vaultId, ({ id }) => id.startsWith("home"));
  await follow(second);
  expect((await second.choose(question)).map(({ text }) => text).join()).not.toContain("Ghent");
  // With no conversation left the recall closes its database and removes the folder, and keeps no
  // empty index.
  await device.store.removeBundles(vaultId, () => true);
  await follow(second);
  expect(readdirSync(device.dir)).not.toContain("conversation-recall");
  second.close();
});

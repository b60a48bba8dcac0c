/*
 * Runs the indexer against a real vault on a test device and an actual vector store, then asks the
 * retrieval provider questions with a faked daemon and faked conversations. Most checks compare
 * the counts that `reindex` returns with the progress it emits, which `start` records as short
 * texts. Runs within one test build on each other, because the indexer remembers which
 * conversation objects it has already indexed.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createTestClient } from "../runtime/testing/testClient.ts";
import type { TeskConversation } from "../vault/tesk.ts";
import {
  conversation,
  createTestDevice,
  removeTestDevice,
  type TestDevice,
} from "../vault/testing/testDevice.ts";
import { bundleToText, createIndexer } from "./indexer.ts";
import { createRetrievalProvider } from "./provider.ts";
import { createVectorStore } from "./vectorStore.ts";

const devices: TestDevice[] = [];
// `splice(0)` empties the list as it hands the devices over, so none is removed a second time
// after the next test.
afterEach(() => {
  for (const device of devices.splice(0)) removeTestDevice(device);
});

function start() {
  const device = createTestDevice();
  devices.push(device);
  const phases: string[] = [];
  // The fixed clock lets the last test compare `lastIndexedAt` exactly.
  const vectorStore = createVectorStore({ now: () => "2027-01-01T00:00:00.000Z" });
  const indexer = createIndexer({
    vaultStore: device.store,
    vectorStore,
    // Gives the phase, then processed, total and changed, in the order in which the indexer builds
    // the payload.
    emit: (_, payload) => phases.push(Object.values(payload).join(" ")),
  });
  return { vaults: device.store, vectorStore, indexer, phases };
}

test("conversations are indexed, and those that left the vault go; files stay", async () => {
  const { vaults, vectorStore, indexer, phases } = start();
  // There is no personal vault yet, so the run ends at once. Its report is the first "idle 0 0 0"
  // in the phases below.
  expect(await indexer.reindex()).toEqual({ processed: 0, total: 0, changed: 0 });
  const { vaultId } = await vaults.ensurePersonalVault();
  await vaults.addBundle(vaultId, conversation("Birds", "Grey geese fly south"));
  // Without a title the source is named by the conversation's id, which is why "Trees" is still
  // expected as `sourceTitle`.
  const { title, ...untitled } = conversation("Trees", "Oaks grow slowly");
  await vaults.addBundle(vaultId, untitled);
  await vectorStore.addDocument({ sourceId: "/notes", text: "A file" });
  await vectorStore.addDocument({ sourceId: "conversation:gone", text: "geese" });

  expect(await indexer.reindex()).toEqual({ processed: 2, total: 2, changed: 2 });
  expect(phases).toEqual(["idle 0 0 0", "running 0 2 0", "running 1 2 1", "running 2 2 2", "idle 2 2 2"]);
  // `conversation:gone` has the conversations' prefix but no place in the vault, so it is removed.
  // `/notes` lacks the prefix and is passed over.
  expect((await vectorStore.listSources()).map(({ sourceId }) => sourceId)).toEqual([
    "/notes",
    "conversation:Birds",
    "conversation:Trees",
  ]);
  expect(await vectorStore.query("slowly")).toMatchObject([
    { sourceTitle: "Trees", text: "user: Oaks grow slowly" },
  ]);
  // A conversation that went on is stored again under its id.
  await vaults.addBundle(vaultId, conversation("Birds", "Grey geese fly north"));
  const addDocument = vi.spyOn(vectorStore, "addDocument");
  // Only the new "Birds" object differs from what the indexer remembers. "Trees" counts as
  // processed from the start, so 1 + 1 gives 2 with a single `addDocument`.
  expect(await indexer.reindex()).toMatchObject({ processed: 2, changed: 1 });
  expect(await indexer.reindex()).toMatchObject({ processed: 2, changed: 0 });
  expect(addDocument).toHaveBeenCalledTimes(1);
});

test("calls during a run lead to one more, whose counts all of them get", async () => {
  const { vaults, indexer, phases } = start();
  const { vaultId } = await vaults.ensurePersonalVault();
  await vaults.addBundle(vaultId, conversation("One"));
  // The first call starts a run, and the other two ask for one more while getting the same
  // promise. That second run finds the conversation already indexed, hence `changed: 0`, and
  // reports the second "idle".
  const calls = [indexer.reindex(), indexer.reindex(), indexer.reindex()];
  const counts = { processed: 1, total: 1, changed: 0 };
  expect(await Promise.all(calls)).toEqual([counts, counts, counts]);
  expect(phases.filter((phase) => phase.startsWith("idle"))).toHaveLength(2);
});

test("a failed run reaches every caller, and what was indexed before is saved", async () => {
  const { vaults, vectorStore, indexer, phases } = start();
  const { vaultId } = await vaults.ensurePersonalVault();
  for (const name of ["One", "Two"]) await vaults.addBundle(vaultId, conversation(name));
  const save = vi.spyOn(vectorStore, "save");
  const { addDocument } = vectorStore;
  // "One" goes through to the real method and "Two" fails, so the single `save` expected below is
  // the one made on the way out of the failed run.
  vectorStore.addDocument = async (document, options) => {
    if (document.sourceTitle === "Two") throw new Error("no space left");
    return addDocument(document, options);
  };
  const calls = [indexer.reindex(), indexer.reindex()];
  for (const call of calls) await expect(call).rejects.toThrow("no space left");
  expect(phases.at(-1)).toBe("error 0 0 0");
  expect(save).toHaveBeenCalledOnce();
  vectorStore.addDocument = addDocument;
  // "One" is remembered from the failed run, so only "Two" is left to add.
  expect(await indexer.reindex()).toMatchObject({ changed: 1 });
});

test("what is no plain text is indexed as it is stored", () => {
  const messages = [
    { role: "user", content: "Look" },
    { role: "assistant", content: [{ type: "text", text: "Seen" }] },
  ] as TeskConversation["messages"];
  expect(bundleToText({ messages })).toBe('user: Look\nassistant: [{"type":"text","text":"Seen"}]');
});

test("questions are answered from the index, whose state counts the daemon's too", async () => {
  const { vectorStore: store } = start();
  // The daemon answers the first status request and fails the second.
  const { client } = createTestClient({
    GET_CODE_STATS: [{ symbols: 7, lastIndexedAt: "2027-02-01T00:00:00.000Z" }, new Error("stopped")],
  });
  const texts: string[] = [];
  const conversations = {
    // Reads `texts` at each call: empty for the first question, which therefore finds no source,
    // and filled before the second.
    choose: async () =>
      texts.map((text) => ({ sourceId: text, sourceTitle: text, chunkIndex: 0, text, score: 1 })),
  };
  const provider = createRetrievalProvider({ client, store, conversations });
  await expect(provider.ask({ question: "geese?" })).rejects.toMatchObject({ code: "RETRIEVAL_NOT_READY" });
  for (const id of ["a", "b"])
    await store.addDocument({ sourceId: `conversation:${id}`, text: `user: Where do geese ${id} fly?` });
  texts.push("South", "North");
  expect(await provider.ask({ question: "Where do the geese fly?" })).toMatchObject({ sourceCount: 2 });
  // Two stored chunks and 7 symbols make 9, and the later of the two times wins.
  expect(await provider.getIndexStatus()).toEqual({
    chunkCount: 9,
    lastIndexedAt: "2027-02-01T00:00:00.000Z",
  });
  // With the daemon gone, the store's own count and time remain.
  expect(await provider.getIndexStatus()).toEqual({
    chunkCount: 2,
    lastIndexedAt: "2027-01-01T00:00:00.000Z",
  });
});

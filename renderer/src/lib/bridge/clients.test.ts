/** What the clients send must pass the core's own validator, and what fails must say so in words. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createFakeBridge, type FakeBridge } from "../../../dev/fakeBridge.ts";
import * as clients from "./index.ts";

/**
 * Made anew for each test, so that its recorded calls and its answers belong to that test alone.
 */
let fake: FakeBridge;
beforeEach(() => {
  fake = createFakeBridge();
  // The clients look for the bridge on globalThis at every call, so placing it here reaches
  // clients that were imported long before.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
});
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

/**
 * Taking them apart before a bridge exists does no harm, because none of them touches the bridge
 * until one of its methods is called.
 */
const { historyBridge, syncBridge, routinesBridge, primaryStageBridge, commandsBridge, chatBridge } = clients;
const { accountBridge, collaborationBridge, retrievalBridge, projectsBridge, vaultBridge } = clients;

// Each row holds a title, the client call, the channel it must reach and the payload that must
// arrive there, after the client has filled in defaults and dropped fields without a value.
test.each<[string, () => Promise<unknown>, string, unknown]>([
  ["no payload at all", () => routinesBridge.list(), "routines.list", undefined],
  [
    "a code without its blank",
    () => syncBridge.pairDevice("1234 5678"),
    "sync.pairDevice",
    { pairingCode: "12345678" },
  ],
  ["an empty object without a tool", () => historyBridge.retractAll(), "history.retractAll", {}],
  [
    "blanks are no query",
    () => historyBridge.findConversations({ query: "  " }),
    "history.list",
    { limit: 50 },
  ],
  [
    "a path as the share it belongs to",
    () => retrievalBridge.ask("/notes", "Why?"),
    "retrieval.ask",
    { question: "Why?", shareId: "/notes" },
  ],
  [
    "no revision that is not whole",
    () => commandsBridge.execute({ args: { strategy: "council" }, expectedRevision: 2.5 }),
    "commands.execute",
    { args: { strategy: "council" }, confirmed: true },
  ],
  [
    "the usual number of memories",
    () => projectsBridge.preview("p1"),
    "projects.preview",
    { id: "p1", candidateLimit: 30 },
  ],
  [
    "the whole policy beside its vault",
    () => vaultBridge.setMemberPolicy("v1", { memberId: "m", role: "read" }),
    "vault.setMemberPolicy",
    { vaultId: "v1", memberId: "m", role: "read" },
  ],
])("sends %s", async (_, call, channel, payload) => {
  // Nobody answers, so what the validator lets through fails with another code.
  await expect(call()).rejects.toThrow("This action is not available here.");
  // The whole list is compared, so a second call would fail the test too. toEqual treats a field
  // that is undefined like one that is absent.
  expect(fake.calls).toEqual([{ channel, payload }]);
});

test("gives a private answer under both names", async () => {
  // The fake gives only content; the field answer must come from the client.
  fake.answer({
    "primaryStage.dispatch": () => ({
      ...{ content: "Yes", vendor: "mistral", model: "m", sourceCount: 0, redactions: 0, sources: [] },
      usage: { inputTokens: 1, outputTokens: 1, costUsd: 0, latencyMs: 1 },
    }),
  });
  expect(await primaryStageBridge.dispatch({ question: "Is it?" })).toMatchObject({
    content: "Yes",
    answer: "Yes",
  });
});

test("keeps a failure's code where screens need it, and only there", async () => {
  // Both channels fail in the same way, so a difference in what arrives can only come from the
  // keeps of each client.
  const refuse = () => {
    throw Object.assign(new Error("Over the limit"), { code: "SPEND_LIMIT" });
  };
  fake.answer({ "chat.send": refuse, "projects.list": refuse });
  const turn = {
    sessionId: "s",
    prompt: "p",
    messages: [],
    mode: "auto",
    contextEnabled: true,
    saveHistory: true,
  } as const;
  await expect(chatBridge.send({ ...turn, messages: [] })).rejects.toMatchObject({
    message: "Over the limit",
    code: "SPEND_LIMIT",
  });
  // The rejection is turned into a value, so that one error can be checked for what it has and for
  // what it lacks. Had the call succeeded, the check of the message would fail.
  const failure = await projectsBridge.list().catch((error: unknown) => error);
  expect(failure).toMatchObject({ message: "Over the limit" });
  expect(failure).not.toHaveProperty("code", "SPEND_LIMIT");
});

test("names the limit of a text that is too long", async () => {
  // One character above the limit. The number in the sentence is read from the validator's
  // message, not written down in the client.
  await expect(commandsBridge.resolve({ prompt: "p".repeat(4_001) })).rejects.toThrow(
    "This text is too long. It can have at most 4,000 characters.",
  );
});

test("says what is missing when there is no bridge, and hears nothing", async () => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
  // The first two clients have a sentence for a missing bridge. The third has none, so its failure
  // sentence takes over; the pattern is anchored because a plain string would also match a part of
  // a longer message.
  await expect(accountBridge.getStatus()).rejects.toThrow("The application bridge is not available.");
  await expect(historyBridge.get("h")).rejects.toThrow("Conversation history is unavailable in this build.");
  await expect(collaborationBridge.listSpaces()).rejects.toThrow(/^Collaboration request failed$/);
  // Without a bridge, subscribing still returns a function to unsubscribe with, which does
  // nothing.
  expect(syncBridge.onStatusChanged(() => {})()).toBeUndefined();
});

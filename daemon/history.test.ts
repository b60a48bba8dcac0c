/*
 * Checks what a kept conversation looks like when it comes back. The first test calls the command
 * group directly on a test history and compares which messages the reply holds; the second writes
 * a chat into a test daemon's data folder, then asks through the client and looks at what the
 * model was given.
 */
import { expect, onTestFinished, test } from "vitest";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { openTestHistory } from "#node/history/testing/testHistory.ts";
import { history as createGroup } from "./commands/history.ts";
import { startTestDaemon } from "./testing/testDaemon.ts";

test("of a very long conversation the first messages come, or to go on with it the newest", async () => {
  const { history } = openTestHistory();
  const others = { recall: { followHistory() {} }, accountHistory: { onChange() {} } };
  const { commands } = createGroup({ history, ...others } as unknown as Parameters<typeof createGroup>[0]);
  // Refills chat "a" with 700 messages numbered 0 to 699 and returns the numbers of the first and
  // last one in the reply. The number leads each text, so parseInt stops at the space; a missing
  // message gives NaN and fails the comparison.
  const read = async (args: object, long = "") => {
    const messages = Array.from({ length: 700 }, (_, at) => ({ role: "user", content: `${at} ${long}` }));
    history.replace({ id: "a", tool: "chat", title: "", timestamp: 1, source: "local" }, messages);
    const { conversation } = await commands.GET_CONVERSATION({ id: "a", ...args });
    const [first, last] = [conversation.messages[0], conversation.messages.at(-1)];
    return [first, last].map((message) => Number.parseInt(message?.content ?? "", 10));
  };
  expect(await read({})).toEqual([0, 499]);
  // A reply holds 500 of these short messages, so the newest begin at 700 - 500 = 200 and still
  // come in ascending order.
  expect(await read({ newest: true })).toEqual([200, 699]);
  // Long ones fill the reply sooner.
  expect(await read({ newest: true }, "x".repeat(90_000))).toEqual([657, 699]);
});

test('a model is told on which days an earlier chat was held: "tomorrow" in its beginning is not the day after its end', async () => {
  const daemon = await startTestDaemon();
  onTestFinished(() => daemon.stop());
  await daemon.connect();
  await daemon.restart({}, () => {
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    const head = { id: "chatgpt:1", tool: "chatgpt", title: "Flight", source: "local" } as const;
    // The chat itself carries only the day of its last message, the 9th; the 4th has to come from
    // the messages' own times.
    createHistory(db).importConversation({ ...head, timestamp: Date.parse("2026-03-09T12:00Z") }, [
      { role: "user", content: "My flight to Lisbon is tomorrow.", timestamp: "2026-03-04T12:00:00.000Z" },
      { role: "user", content: "I'm back.", timestamp: "2026-03-09T12:00:00.000Z" },
    ]);
    db.close();
  });
  await daemon.signIn();
  const question = "When was my flight to Lisbon?";
  await createChatRuntimeProvider(daemon.client).send({
    ...{ sessionId: "s", prompt: question, messages: [], mode: "single", contextEnabled: true },
    saveHistory: false,
  });
  expect(daemon.questions.at(-1)?.raw).toContain("“Flight” of 2026-03-04 to 2026-03-09:");
  const { excerpts } = await daemon.client.request("RECALL_CHATS", { question });
  expect(excerpts).toMatchObject([{ saidOn: "2026-03-04 to 2026-03-09" }]);
});

import { expect, test } from "vitest";
import { openTestHistory } from "#node/history/testing/testHistory.ts";
import { history as createGroup } from "./commands/history.ts";

test("of a very long conversation the first messages come, or to go on with it the newest", async () => {
  const { history } = openTestHistory();
  const others = { recall: { followHistory() {} }, accountHistory: { onChange() {} } };
  const { commands } = createGroup({ history, ...others } as unknown as Parameters<typeof createGroup>[0]);
  const read = async (args: object, long = "") => {
    const messages = Array.from({ length: 700 }, (_, at) => ({ role: "user", content: `${at} ${long}` }));
    history.replace({ id: "a", tool: "chat", title: "", timestamp: 1, source: "local" }, messages);
    const { conversation } = await commands.GET_CONVERSATION({ id: "a", ...args });
    const [first, last] = [conversation.messages[0], conversation.messages.at(-1)];
    return [first, last].map((message) => Number.parseInt(message?.content ?? "", 10));
  };
  expect(await read({})).toEqual([0, 499]);
  expect(await read({ newest: true })).toEqual([200, 699]);
  // Long ones fill the reply sooner.
  expect(await read({ newest: true }, "x".repeat(90_000))).toEqual([657, 699]);
});

/*
 * Checks that long lists are joined in place, as copying them for each item would run into the
 * time limit.
 */
import { expect, test } from "vitest";
import { writeChatBody } from "./chatFromResponses.ts";
import { joinTurns, type Turn } from "./dialect.ts";

test("tens of thousands of calls and messages are joined at once, and hold up nobody", {
  timeout: 20_000,
}, () => {
  const count = 30_000;
  const call = { type: "function_call", call_id: "1", name: "read", arguments: "{}" };
  const { messages } = writeChatBody({
    input: [{ role: "assistant", content: "Hm" }, ...Array(count).fill(call)],
  });
  expect(messages).toEqual([{ role: "assistant", content: "Hm", tool_calls: expect.any(Array) }]);
  expect((messages as [{ tool_calls: unknown[] }])[0].tool_calls).toHaveLength(count);

  const turn: Turn = { role: "user", parts: [{ kind: "text", text: "a" }] };
  expect(joinTurns(Array(count).fill(turn))[0]?.parts).toHaveLength(count);
  // The same turn object fills the whole list, so it would have grown if `joinTurns` added to the
  // parts it was given.
  expect(turn.parts).toHaveLength(1);
});

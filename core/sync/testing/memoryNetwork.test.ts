/*
 * Sends plain objects between three stations of one in-memory network and checks when they arrive,
 * in what form, and what an offline station changes.
 */
import { expect, test } from "vitest";
import { createMemoryNetwork } from "./memoryNetwork.ts";

test("a message arrives later, as a copy, and only between devices that are online", async () => {
  const network = createMemoryNetwork();
  const [a, b, c] = ["a", "b", "c"].map((id) => network.connect(id)) as [
    ReturnType<typeof network.connect>,
    ReturnType<typeof network.connect>,
    ReturnType<typeof network.connect>,
  ];
  const heard: unknown[] = [];
  const stop = b.onMessage((message, from) => heard.push([message, from]));
  const message = { type: "t", list: [1] };
  expect(await a.send("b", message)).toBe(true);
  expect(heard).toEqual([]);
  // Changing the object after the send must not reach the receiver, which gets the text as it was
  // at sending.
  message.list.push(2);
  await expect.poll(() => heard).toEqual([[{ type: "t", list: [1] }, "a"]]);

  network.setOnline("b", false);
  expect([await a.send("b", message), await b.send("a", message), await a.send("none", message)]).toEqual([
    false,
    false,
    false,
  ]);
  expect([a.peers(), b.peers(), a.kind(), b.kind()]).toEqual([["c"], [], "direct", "none"]);
  await c.broadcast(message);
  // Undelivered messages count too: one send at first, three while `b` is offline, then two from
  // the broadcast to `a` and `b`.
  expect(network.packets).toHaveLength(6);
  network.setOnline("b", true);
  stop();
  await a.send("b", message);
  // Delivery takes a later turn of the event loop, so without this wait the check would pass even
  // if `stop` did nothing.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(heard).toHaveLength(1);
});

/*
 * Opens real WebSockets against a listening test cloud. The first test records the order in which
 * slow frames, other work and departures are handled. The second checks the status that a
 * handshake gets on a path without an endpoint.
 */
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createSockets } from "./sockets.ts";

test("between two long frames that arrive together, everybody else has a turn, and who left is told last", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const order: string[] = [];
  cloud.use(createSockets).serve("/ws/long/", (id) => () => ({
    receive(text) {
      // Six milliseconds of busy waiting exceed the five that count as short, so each frame makes
      // its account rest for at least 18 ms.
      const end = performance.now() + 6;
      while (performance.now() < end);
      order.push(`${id}${text}`);
      // Stands for everybody else's work: it gets into the list only when the event loop moves on
      // between two frames.
      setImmediate(() => order.push("others"));
    },
    leave: () => void order.push(`${id} left`),
  }));
  const { origin } = await cloud.openLine();
  const open = async (id: string, account: Awaited<ReturnType<typeof register>>) => {
    const socket = new WebSocket(`${origin.replace("http", "ws")}/ws/long/${id}`, {
      headers: { cookie: account.cookieHeader(), origin },
    });
    await once(socket, "open");
    return socket;
  };
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  // Two sockets share an account and its queue, the third has its own. So both the account's rest
  // and the limit for the whole thread are put to the test.
  const sockets = [await open("a", ada), await open("b", ada), await open("c", ben)];
  for (const socket of sockets) for (const text of ["1", "2"]) socket.send(text);
  // Closes at once, while frames may still be waiting: leaving has to queue behind them.
  for (const socket of sockets) socket.close();
  await expect.poll(() => order.filter((one) => one.endsWith("left"))).toHaveLength(3);
  const frames = order.filter((one) => one !== "others");
  expect(frames.toSorted()).toEqual(["a left", "a1", "a2", "b left", "b1", "b2", "c left", "c1", "c2"]);
  for (const id of ["a", "b", "c"])
    expect(frames.filter((one) => one.startsWith(id))).toEqual([`${id}1`, `${id}2`, `${id} left`]);
  const isLong = (one = "") => /\d/.test(one);
  // No two frames may be neighbours in the list. The last entry has none after it, for which
  // `isLong` takes an empty text.
  expect(order.filter((one, at) => isLong(one) && isLong(order[at + 1]))).toEqual([]);
});

test("a coding tool that would like a socket for its questions asks without one at once", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const { origin } = await cloud.openLine();
  const headers = { authorization: "Bearer dw_key" };
  const socket = new WebSocket(`${origin.replace("http", "ws")}/v1/responses`, { headers });
  // The missing endpoint is noticed before origin and session are checked, so the answer is 426
  // and not 401.
  const [, { statusCode }] = await once(socket, "unexpected-response");
  expect(statusCode).toBe(426);
});

/*
 * Pits a vendor that answers after 50 ms against a patience of 5 seconds or 1 ms, and reads what
 * `answerInTime` gives the program. Within the patience the vendor's response comes back with its
 * own status. Past it the reply is already a 200 stream, opened by a sign of life, into which the
 * rest is written.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, test } from "vitest";
import { refuse } from "../../errors.ts";
import { answerInTime } from "./patience.ts";

const PING = 'event: ping\ndata: {"type":"ping"}\n\n';

test("a vendor's silence before its first byte is filled, and what follows arrives whole", async () => {
  const ask = async (answer: () => Response, patienceMs: number) => {
    const answering = delay(50).then(answer);
    const reply = await answerInTime("messages", answering, () => {}, patienceMs);
    return [reply.status, await reply.text()];
  };
  const events = 'data: {"text":"Grüße"}\n\n';
  expect(await ask(() => new Response(events), 5_000)).toEqual([200, events]);
  expect(await ask(() => new Response(events), 1)).toEqual([200, PING + events]);

  const error = { type: "error", error: { type: "rate_limit_error", message: "Slow down" } };
  const refused = `event: error\ndata: ${JSON.stringify(error)}\n\n`;
  expect(await ask(() => Response.json(error, { status: 429 }), 5_000)).toEqual([429, JSON.stringify(error)]);
  // The 200 went out with the ping, so the 429 can only follow as an event.
  expect(await ask(() => Response.json(error, { status: 429 }), 1)).toEqual([200, PING + refused]);
  const fail = () => {
    throw refuse(429, "slow", "Slow down");
  };
  expect(await ask(fail, 1)).toEqual([200, PING + refused]);
});

test("a program that hangs up in the silence ends the vendor's request", async () => {
  const stopping = new AbortController();
  const reply = await answerInTime("chat", new Promise(() => {}), () => stopping.abort(), 1);
  const reader = reply.body?.getReader();
  expect(new TextDecoder().decode((await reader?.read())?.value)).toMatch(/^:/);
  // The vendor's promise never settles, so nothing but `onStop` can abort. The cancel isn't
  // awaited, hence the poll.
  void reader?.cancel();
  await expect.poll(() => stopping.signal.aborted).toBe(true);
});

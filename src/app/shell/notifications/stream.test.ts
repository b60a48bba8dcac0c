/*
 * Runs `followStream` against a stubbed `fetch` and a fake clock, to check which events it passes
 * on and how long it waits between requests. Each test queues replies for `follow`, which serves
 * them one by one, moves the clock from timer to timer, and stops the stream once the queue is
 * empty. What comes back is the ids heard and the gaps in seconds.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { followStream, type StreamMessage } from "./stream.ts";

/**
 * Each piece is a chunk of its own, so a test can cut an event anywhere. The body then closes,
 * which ends the connection.
 */
const stream = (...pieces: string[]) =>
  new Response(
    new ReadableStream({
      start(controller) {
        for (const piece of pieces) controller.enqueue(new TextEncoder().encode(piece));
        controller.close();
      },
    }),
    { headers: { "Content-Type": "text/event-stream" } },
  );

/** Gives the replies in turn, and tells what was heard and how many seconds lay between the requests. */
async function follow(replies: (Response | Error)[]) {
  const stopped = new AbortController();
  const times: number[] = [];
  const messages: StreamMessage[] = [];
  vi.stubGlobal("fetch", async () => {
    times.push(Date.now());
    const reply = replies.shift();
    // The request that finds no reply left stops the run, but its time is already noted. So n
    // replies give n waits, the last being the one after the final reply.
    if (!reply) stopped.abort();
    if (reply instanceof Response) return reply;
    throw reply;
  });
  // Not awaited, because it goes on until the abort and needs the loop below to move its timers.
  void followStream((message) => messages.push(message), stopped.signal);
  while (!stopped.signal.aborted) await vi.advanceTimersToNextTimerAsync();
  return {
    ids: messages.flatMap((message) => (message.type === "notification" ? message.item.id : [])),
    waits: times.slice(1).map((time, index) => (time - (times[index] ?? 0)) / 1000),
  };
}

// Only these are faked. `Date` moves with the timers, so the gaps between requests come out exact.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// The first event is cut inside its JSON and still gives "a". The comment line, the named event
// "b" and the broken JSON are passed over, and "c" counts without a space after the colon.
it("reads events across chunks, passes over everything else, and connects again at once", async () => {
  const reply = stream(
    ': ping\n\ndata: {"id"',
    ':"a"}\n',
    '\nevent: x\ndata: {"id":"b"}\n\ndata: {\n\ndata:{"id":"c"}\n\n',
  );
  expect(await follow([reply])).toEqual({ ids: ["a", "c"], waits: [0] });
});

it("waits longer after each failure, and starts over after a connection", async () => {
  const failures = [
    new Error("offline"),
    ...Array.from({ length: 5 }, () => new Response("", { status: 500 })),
  ];
  // Six failures double the wait up to a limit of 30 seconds. The stream that then opens and ends
  // without an event brings it back to 2.
  expect((await follow([...failures, stream()])).waits).toEqual([2, 4, 8, 16, 30, 30, 2]);
});

// The body would be a valid event, but its content type is HTML, so each page counts as a failure
// and nothing is read from it.
it("does not hammer a host that answers with a page", async () => {
  const page = () => new Response('data: {"id":"a"}\n\n', { headers: { "Content-Type": "text/html" } });
  expect(await follow([page(), page()])).toEqual({ ids: [], waits: [2, 4] });
});

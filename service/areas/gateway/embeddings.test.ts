/*
 * Checks that embeddings stream through while their cost is still booked once the stream ends or
 * the program hangs up. `open` puts a transform stream in the vendor's place and gathers what
 * `relay.finish` receives, so a test decides when bytes arrive and can see that nothing is booked
 * too early.
 */
import { expect, test } from "vitest";
import type { Relay } from "../../services/assistant/relay.ts";
import { passEmbeddings } from "./embeddings.ts";

function open() {
  const [stopping, booked] = [new AbortController(), [] as unknown[]];
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const relay = {
    signal: stopping.signal,
    candidate: { connection: { vendor: "openai" }, modelId: "text-embedding-3-large" },
    finish: (call) => void booked.push(call),
  } as Relay;
  const reader = passEmbeddings(relay, new Response(readable), 4_000).body?.getReader();
  const writer = writable.getWriter();
  const send = (text: string) => writer.write(new TextEncoder().encode(text));
  return { stopping, booked, reader, writer, send };
}

// A count of 30 digits is longer than the 15 that are read, so the 4,000 characters sent are
// estimated at 1,000 tokens. The count 7 is plausible and taken as it is.
test.each([
  ["the count behind them", "7", 7],
  ["an estimate where that is no count", "9".repeat(30), 1_000],
])(
  "vectors reach the program while they still arrive, and are booked by %s",
  async (_, count, inputTokens) => {
    const { booked, reader, writer, send } = open();
    const vectors = `{"data":[${"0.25,".repeat(1_000)}`;
    void send(vectors);
    expect(new TextDecoder().decode((await reader?.read())?.value)).toBe(vectors);
    // The field's name is cut in two, so it is found only if the kept tail joins both pieces.
    for (const piece of ['1],"usage":{"prompt_to', `kens": ${count}}}`]) {
      void send(piece);
      await reader?.read();
    }
    expect(booked).toEqual([]);
    void writer.close();
    expect((await reader?.read())?.done).toBe(true);
    expect(booked).toEqual([expect.objectContaining({ inputTokens, errorCode: undefined })]);
  },
);

test("a program that hangs up before it has read its vectors pays for them all the same", () => {
  const { stopping, booked } = open();
  stopping.abort();
  expect(booked[0]).toMatchObject({ inputTokens: 1_000, errorCode: "ABORTED" });
});

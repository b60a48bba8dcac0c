/*
 * Checks that long bodies, sent in pieces, read back as the same JSON.
 */
import { expect, test } from "vitest";
import { prepareBody, writeJson } from "./longBody.ts";

test("a long request arrives as it would have in one piece, with its length and without half an emoji", async () => {
  // The x's take 262,143 places, so a plain cut at 262,144 would part the duck's two halves.
  const text = `${"x".repeat(256 * 1_024 - 1)}🦆 "quoted"\n\u2028\ud800`;
  const asked = {
    messages: [{ content: text }, { data: "QUJD".repeat(300_000) }, { content: "short\ud83d" }],
  };
  const whole = JSON.stringify(asked).replace("\\ud800", "\ufffd").replace("\\ud83d", "\ufffd");
  // Above four pieces, the ready string is streamed too.
  for (const body of [await writeJson(asked), whole]) {
    const { headers, init } = await prepareBody(body);
    const sent = await new Response(init.body).text();
    expect(sent === whole).toBe(true);
    expect(headers).toEqual({ "content-length": String(Buffer.byteLength(whole)) });
  }
});

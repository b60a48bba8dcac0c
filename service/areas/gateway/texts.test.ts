/*
 * Checks that replaced words come back right when an answer arrives in pieces, where a placeholder
 * such as [EMAIL_1] may be cut between two of them. The first four tests pass hand-made events of
 * one dialect through an event revealer and read what it sends on; the last two call the functions
 * for arguments and pieces directly. A revealer keeps held text from one event to the next, so
 * each run needs a fresh one and its events in order.
 */
import { expect, test } from "vitest";
import { anthropic } from "./dialects/anthropic.ts";
import { collect, type Json, type Piece } from "./dialects/dialect.ts";
import { google } from "./dialects/google.ts";
import { openai } from "./dialects/openai.ts";
import { createEventRevealer, PLAIN_TEXT } from "./texts.ts";
import { revealArguments } from "./toolCalls.ts";
import { collectPieces, revealPieces } from "./translation.ts";

/**
 * One event can yield several, because held text goes out in events of its own before it, so the
 * results are joined into one flat list in sending order.
 */
async function sendEvents(revealer: ReturnType<typeof createEventRevealer>, events: readonly Json[]) {
  const sent: string[] = [];
  for (const event of events) {
    const data = JSON.stringify(event);
    sent.push(...(await revealer.rewrite({ text: `data: ${data}\n\n`, data }, event)));
  }
  return sent;
}

test("a call that comes whole is not cut, whatever its arguments are called", async () => {
  const revealer = createEventRevealer(google, (text) => text);
  // The open bracket could begin a placeholder, and the argument shares its name with an answer's
  // own words. Taken for such words, "[NOTES" would be held back and the event would change.
  const call = { functionCall: { name: "write", args: { text: "See [NOTES" } } };
  const event = { candidates: [{ content: { parts: [call] } }] };
  const data = JSON.stringify(event);
  expect(await revealer.rewrite({ text: `data: ${data}\n\n`, data }, event)).toEqual([`data: ${data}\n\n`]);
});

test("what is held back of Google's thoughts and words stays before what follows them", async () => {
  const reveal = (text: string) => text.replaceAll("[EMAIL_1]", "ada@example.org");
  const thought = (text: string) => ({ text, thought: true });
  const picture = { inlineData: { mimeType: "image/png", data: "iVBORw0KGgo=" } };
  // Each inner list holds the parts of one event. The empty last one carries the finish reason, by
  // which everything held must be out.
  for (const events of [
    [[thought("I count [1")], [thought("2 geese [")], [{ text: "To [EMA" }], [{ text: "IL_1] [" }], []],
    [[{ text: "A chart [" }], [picture], [{ text: "and [" }], [{ text: "one [" }, picture], []],
    [[{ text: "A [" }], [thought("B ["), { text: "C [" }], [{ text: "D [" }], [thought("E [")], []],
  ]) {
    const revealer = createEventRevealer(google, reveal);
    const sent = await sendEvents(
      revealer,
      events.map((parts, at) => ({
        candidates: [{ content: { parts }, ...(at === events.length - 1 && { finishReason: "STOP" }) }],
      })),
    );
    const read = (parts: readonly Json[]) =>
      parts.map((part) => (part.text === undefined ? "<>" : part.thought ? `(${part.text})` : part.text));
    // Neighbouring thoughts are merged and empty ones dropped, so "(a)(b)" equals "(ab)": order
    // and words count, not where the pieces were cut.
    const join = (parts: readonly Json[]) => read(parts).join("").replaceAll(")(", "").replaceAll("()", "");
    expect(join(sent.flatMap((event) => JSON.parse(event.slice(6)).candidates[0].content.parts))).toBe(
      reveal(join(events.flat())),
    );
  }
});

test("a call that comes whole names its tool once, also where a hidden number may stand in it", async () => {
  const schemas = new Map([["look_up", { properties: { id: { type: "integer" } } }]]);
  const reveal = (text: string) => text.replace("[NUMBER_1]", "12");
  const revealer = createEventRevealer(openai, reveal, { expected: { isTyped: false, schemas } });
  const call = { index: 0, id: "call_1", function: { name: "look_up", arguments: '{"id":"[NUMBER_1]"}' } };
  const events = [
    { choices: [{ index: 0, delta: { tool_calls: [call] } }] },
    { choices: [{ index: 0, delta: {}, finish_reason: "tool_calls" }] },
  ];
  const sent = await sendEvents(revealer, events);
  // A second naming of the tool would show up as a further match. The id was a quoted placeholder
  // and returns as a bare 12, since its schema says integer.
  expect(sent.join("").match(/look_up|\{\\"id.*?\}/g)).toEqual(["look_up", String.raw`{\"id\":12}`]);
});

test("a placeholder that is cut anywhere comes back whole, and what only looks like one is not kept back", async () => {
  // The quote in the replacement shows whether it gets escaped where the text is JSON.
  const reveal = (text: string) => text.replaceAll("[EMAIL_1]", 'a"b');
  const send = async (type: "text_delta" | "input_json_delta", text: string, isTyped = false) => {
    const field = type === "text_delta" ? "text" : "partial_json";
    // With cuts at 5 and 8 the pieces are "x [EM", "AIL" and "_1] [1, [EMA". Equal cuts give an
    // empty piece.
    for (let first = 0; first <= text.length; first++)
      for (let second = first; second <= text.length; second += 3) {
        const revealer = createEventRevealer(anthropic, reveal, { expected: { ...PLAIN_TEXT, isTyped } });
        const pieces = [text.slice(0, first), text.slice(first, second), text.slice(second)];
        const events = [
          ...pieces.map((piece) => ({
            type: "content_block_delta",
            index: 0,
            delta: { type, [field]: piece },
          })),
          { type: "content_block_stop", index: 0 },
        ];
        const sent = await sendEvents(revealer, events);
        const read = sent.map((event) => JSON.parse(event.slice(6)));
        // The final "[EMA" stays held until the text ends, and must still go out before the stop
        // event.
        expect(read.at(-1).type).toBe("content_block_stop");
        const whole = read.map(({ delta }) => delta?.[field] ?? "").join("");
        const isPlain = type === "text_delta" && !isTyped;
        expect(whole).toBe(isPlain ? 'x a"b [1, [EMA' : String.raw`x a\"b [1, [EMA`);
      }
  };
  await send("text_delta", "x [EMAIL_1] [1, [EMA");
  await send("input_json_delta", "x [EMAIL_1] [1, [EMA");
  await send("text_delta", "x [EMAIL_1] [1, [EMA", true);
});

test("a number finds its type in a schema that names itself many times", () => {
  const [value, number] = [{ $ref: "#/$defs/value" }, { type: "number" }];
  // Following each of these references afresh would multiply the work tenfold per level.
  const alternatives = Array.from({ length: 10 }, () => value);
  const schema = {
    properties: { id: value },
    $defs: { value: { anyOf: [number, ...alternatives, { type: "array", items: value }] } },
  };
  const reveal = (text: string) => text.replace("[NUMBER_1]", "12");
  expect(revealArguments('{"id":["[NUMBER_1]"]}', reveal, schema)).toBe('{"id":[12]}');
});

test("a call that names its tool again goes on until its arguments are whole, and then another one begins", async () => {
  // The braces, escaped quote and backslash inside the string must not count towards the end of
  // the arguments.
  const [first, second] = [String.raw`{"code":"{ \"}\\","more":{}}`, "{}"];
  // The cut stops short of the full length, so the arguments are still incomplete when the tool is
  // named again.
  for (let cut = 0; cut < first.length; cut++) {
    const call = (id: string): Piece => ({ kind: "call", index: 0, id, name: "write" });
    const input = (text: string): Piece => ({ kind: "input", index: 0, text });
    const pieces = [
      ...[call("a"), input(first.slice(0, cut)), call(""), input(first.slice(cut))],
      ...[call("b"), input(second)],
    ];
    const { calls } = collect(await collectPieces(revealPieces(pieces, (text) => text)));
    expect(calls.map(({ id, input }) => [id, input])).toEqual([
      ["a", first],
      ["b", second],
    ]);
  }
});

import { expect, test } from "vitest";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { anthropic } from "./dialects/anthropic.ts";
import { google } from "./dialects/google.ts";
import { createEventRevealer, hideTexts, PLAIN_TEXT } from "./texts.ts";

const ADDRESS = "ada@example.org";

function hide(body: object) {
  const { hide: screen, ...others } = createPseudonyms("balanced");
  const all = {
    ...others,
    screen,
    screenInput: screen,
    screenEarlier: screen,
    screenMaterial: screen,
    screenKnown: (text: string) => text,
  };
  const given = JSON.parse(JSON.stringify(body));
  return JSON.parse(hideTexts(JSON.stringify(body), given, anthropic, all as unknown as Screen).json);
}

test("hides personal details wherever a text may stand, also in fields that nobody knows yet", () => {
  const seen = {
    system: [{ type: "text", text: ADDRESS }],
    new_field: { deeply: [ADDRESS] },
    tools: [{ name: "mail", description: `Writes to ${ADDRESS}` }],
    messages: [
      { role: "user", content: [{ type: "document", source: { type: "text", data: `By ${ADDRESS}` } }] },
      { role: "assistant", content: [{ type: "tool_use", id: "1", name: "open", input: { url: ADDRESS } }] },
      { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: ADDRESS }] },
    ],
  };
  expect(hide(seen)).toEqual(JSON.parse(JSON.stringify(seen).replaceAll(ADDRESS, "[EMAIL_ADDRESS_1]")));
});

test("hides a number that a tool was called with, and no setting of the request", () => {
  const card = 4111111111111111;
  const called = (input: object) => ({
    seed: card,
    messages: [{ role: "assistant", content: [{ type: "tool_use", id: "1", name: "pay", input }] }],
  });
  const others = { at: 1767000000000, count: -12, price: 1234567890.5, list: [1e9] };
  expect(hide(called({ card, ...others }))).toEqual(called({ card: "[CREDIT_CARD_1]", ...others }));
  const args = (input: object) => ({ messages: [{ arguments: JSON.stringify(input) }] });
  expect(hide(args({ card, ...others }))).toEqual(args({ card: "[CREDIT_CARD_1]", ...others }));
});

test("leaves alone what a vendor has sealed or needs as it is", () => {
  const technical = {
    model: ADDRESS,
    messages: [
      {
        role: "assistant",
        content: [
          { type: "thinking", thinking: `About ${ADDRESS}`, signature: ADDRESS },
          { type: "image", source: { type: "url", url: `https://${ADDRESS}/a.png` } },
        ],
      },
    ],
  };
  expect(hide(technical)).toEqual(technical);
});

test("a call that comes whole is not cut, whatever its arguments are called", () => {
  const revealer = createEventRevealer(google, (text) => text);
  const call = { functionCall: { name: "write", args: { text: "See [NOTES" } } };
  const event = { candidates: [{ content: { parts: [call] } }] };
  const data = JSON.stringify(event);
  expect(revealer.rewrite({ text: `data: ${data}\n\n`, data }, event)).toEqual([`data: ${data}\n\n`]);
});

test("a placeholder that is cut anywhere comes back whole, and what only looks like one is not kept back", () => {
  const reveal = (text: string) => text.replaceAll("[EMAIL_1]", 'a"b');
  const send = (type: "text_delta" | "input_json_delta", text: string, isTyped = false) => {
    const field = type === "text_delta" ? "text" : "partial_json";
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
        const sent = events.flatMap((event) => {
          const data = JSON.stringify(event);
          return revealer.rewrite({ text: `data: ${data}\n\n`, data }, event);
        });
        const read = sent.map((event) => JSON.parse(event.slice(6)));
        expect(read.at(-1).type).toBe("content_block_stop");
        const whole = read.map(({ delta }) => delta?.[field] ?? "").join("");
        const isPlain = type === "text_delta" && !isTyped;
        expect(whole).toBe(isPlain ? 'x a"b [1, [EMA' : String.raw`x a\"b [1, [EMA`);
      }
  };
  send("text_delta", "x [EMAIL_1] [1, [EMA");
  send("input_json_delta", "x [EMAIL_1] [1, [EMA");
  send("text_delta", "x [EMAIL_1] [1, [EMA", true);
});

import { expect, test } from "vitest";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { hideRequest } from "./requestTexts.ts";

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
    screenValue: (text: string) => text,
  };
  const conversation = { field: "messages", answerRole: "assistant" };
  return JSON.parse(hideRequest(JSON.stringify(body), conversation, all).json);
}

test("hides personal details wherever a text may stand, also in fields that nobody knows yet", () => {
  const seen = {
    system: [{ type: "text", text: ADDRESS }],
    new_field: { deeply: [ADDRESS] },
    // A model picks the one that the question names.
    tools: [{ name: "mail", description: `Writes to ${ADDRESS}`, parameters: { to: { enum: [ADDRESS] } } }],
    messages: [
      { role: "user", content: [{ type: "document", source: { type: "text", data: `By ${ADDRESS}` } }] },
      { role: "user", content: [{ source: { type: "text", data: `${"-".repeat(200)}\n${ADDRESS}` } }] },
      {
        role: "assistant",
        content: [{ type: "tool_use", id: "1", name: "open", input: { url: ADDRESS, [ADDRESS]: 1 } }],
      },
      { role: "assistant", tool_calls: [{ function: { name: "open", arguments: `{"${ADDRESS}":1}` } }] },
      { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: ADDRESS }] },
    ],
  };
  expect(hide(seen)).toEqual(JSON.parse(JSON.stringify(seen).replaceAll(ADDRESS, "[EMAIL_ADDRESS_1]")));
});

test("hides personal details in text files, and changes no other letter of them", () => {
  const write = (text: string, encoding: BufferEncoding = "utf8") =>
    Buffer.from(text, encoding).toString("base64");
  const files = (address: string) => ({
    messages: [
      { parts: [{ inlineData: { mimeType: "text/csv", data: write(`Олена;${address}\r\n`) } }] },
      { parts: [{ inlineData: { data: write(`Zo\xeb;${address}`, "latin1"), mimeType: "text/plain" } }] },
      { content: [{ file: { file_data: `data:text/plain;base64,${write(address)}` } }] },
    ],
  });
  expect(hide(files(ADDRESS))).toEqual(files("[EMAIL_ADDRESS_1]"));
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
    mcp_servers: [{ type: "url", authorization_token: ADDRESS }],
    tools: [
      { type: "mcp", authorization: ADDRESS, headers: { "x-api-key": ADDRESS } },
      { mcpServers: [{ streamableHttpTransport: { headers: { "x-api-key": ADDRESS } } }] },
      { input_schema: { properties: { input: { properties: { [ADDRESS]: {} }, required: [ADDRESS] } } } },
      { parameters: { $ref: `#/$defs/${ADDRESS}`, $defs: { [ADDRESS]: { propertyOrdering: [ADDRESS] } } } },
      { type: "shell", environment: { network_policy: { domain_secrets: [{ value: ADDRESS }] } } },
    ],
    messages: [
      {
        role: "assistant",
        content: [
          { type: "thinking", thinking: `About ${ADDRESS}`, signature: ADDRESS },
          { type: "image", source: { type: "url", url: `https://${ADDRESS}/a.png` } },
        ],
      },
      { parts: [{ inlineData: { data: `_9j-${"4AAQ".repeat(50)}-sk-${"a1B2".repeat(12)}_A==` } }] },
      { type: "image_generation_call", result: `${"iVBORw0K".repeat(30)}+4111111111111111+=` },
    ],
  };
  expect(hide(technical)).toEqual(technical);
});

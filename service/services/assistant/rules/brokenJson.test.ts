import { expect, test } from "vitest";
import { describeBrokenJson } from "./brokenJson.ts";

const block = (json: string, indent = "") => `${indent}\`\`\`json\n${json}\n${indent}\`\`\`\n`;

test.each([
  ['{"a": [1, 2]}', ""],
  ['{\n  "a": 1,\n}', "line 3: expected double-quoted property name"],
  ['{\n  "first": "long enough",\n  "a": tru,\n  "last": "long enough"\n}', "line 3: unexpected token ','"],
  ['{"a": 1}\n{"b": 2}', "line 2: unexpected non-whitespace character"],
  ['{\n"a": 1', "line 2: expected ',' or '}' after property value"],
  ["", "line 1: unexpected end of JSON input"],
])("the block %j is told its fault", (json, fault) => {
  const found = describeBrokenJson(`Here:\n\n${block(json)}`);
  expect(found).toBe(fault && `> **Checked:** The JSON block can't be parsed (${fault}).`);
});

test("of several blocks the broken one is named, also in a list, and other code is left alone", () => {
  const answer = `\`\`\`js\n{a: 1\n\`\`\`\n1. One\n${block("   {}", "   ")}2. Two\n${block('   {"a" 1}', "   ")}`;
  expect(describeBrokenJson(answer)).toMatch(/^[^\n]*JSON block 2 can't be parsed[^\n]*$/);
});

test("a block that the answer's end has cut off is named below it", () => {
  expect(describeBrokenJson('Here:\n```json\n{"a": 1')).toMatch(/^```\n\n> \*\*Checked:\*\* The JSON block/);
  expect(describeBrokenJson("```json\n[1]")).toBe("");
});

import { expect, test } from "vitest";
import { readLargeJson } from "./largeJson.ts";

async function* cut(text: string, size: number) {
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
}

async function readGroups(text: string, size: number, groupLength?: number) {
  const groups: unknown[] = [];
  for await (const group of readLargeJson(cut(text, size), groupLength)) groups.push(group);
  return groups;
}

const conversations = [
  { id: "a", title: 'Quotes " and \\" [brackets], {braces} \\', messages: [{ content: ["é 🦢", [], {}] }] },
  { id: "b", chats: [{ content: "A list within a conversation" }] },
  { id: "c" },
];

test.each([
  ["a list", conversations],
  ["an indented list", conversations, 1],
  [
    "a named list beside others",
    { about: { conversations: [1] }, memories: [{ id: "m" }], conversations, end: "x" },
  ],
  ["a list as data", { data: conversations }],
])("%s is read in groups, wherever its bytes are cut", async (_, document, indent = 0) => {
  for (const size of [1, 7, 1_000])
    expect(await readGroups(JSON.stringify(document, null, indent), size, 100)).toEqual([
      [conversations[0]],
      conversations.slice(1),
    ]);
});

test("an export that breaks off gives what is whole", async () => {
  const text = JSON.stringify(conversations).slice(0, -4);
  expect(await readGroups(text, 9)).toEqual([conversations.slice(0, 2)]);
});

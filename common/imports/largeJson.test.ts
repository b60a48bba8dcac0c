/*
 * Cuts sample exports into byte chunks, feeds them to `readLargeJson` and compares the groups that
 * come back. `cut` plays the file stream and `readGroups` drains the generator, so an assertion
 * sees all groups of a run at once.
 */
import { expect, test, vi } from "vitest";
import { readLargeJson } from "./largeJson.ts";

async function* cut(text: string, size: number) {
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
}

async function readGroups(text: string, size: number, options?: Parameters<typeof readLargeJson>[1]) {
  const groups: unknown[] = [];
  for await (const group of readLargeJson(cut(text, size), options)) groups.push(group);
  return groups;
}

/**
 * The quotes, backslashes and brackets in the first title must not move the scanner's depth, and
 * `chats` in the second must stay part of its conversation, although it is a list name too.
 */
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
  // Chunks of one byte also split é and the swan. Unindented, the first item has 103 characters
  // and fills a group of 100; the others have 73 together and come out at the end.
  for (const size of [1, 7, 1_000])
    expect(await readGroups(JSON.stringify(document, null, indent), size, { groupLength: 100 })).toEqual([
      [conversations[0]],
      conversations.slice(1),
    ]);
});

test("an export that breaks off gives what is whole, and says so", async () => {
  const text = JSON.stringify(conversations);
  const onCutOff = vi.fn();
  expect(await readGroups(text, 9, { onCutOff })).toEqual([conversations]);
  expect(onCutOff).not.toHaveBeenCalled();
  // Without its last four characters the text stops inside the third id.
  expect(await readGroups(text.slice(0, -4), 9, { onCutOff })).toEqual([conversations.slice(0, 2)]);
  expect(onCutOff).toHaveBeenCalledOnce();
});

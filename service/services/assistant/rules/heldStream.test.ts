/** What a user sees of an answer, piece by piece, while a rule watches it. */
import { expect, it, vi } from "vitest";
import { LongSearch } from "../../userPatterns.ts";
import { createHeldStream } from "./heldStream.ts";
import { createMatcher, phrasesOf, replaceMatches } from "./matchers.ts";

const topic = { type: "banned_topics", topics: ["gambling"] } as const;
const phrase = { type: "blocked_phrases", phrases: ["free money"] } as const;
const name = { type: "blocked_phrases", phrases: ["Zé d'Ávila"] } as const;
const personal = { type: "pii_block", categories: ["phone", "email"] } as const;
const key = { type: "blocked_phrases", phrases: ["sk-"] } as const;
const HASH = "fedcba9876543210".repeat(8);
const LONG = HASH.repeat(20);

it.each([
  [topic, ["Good ", "morning", " to ", "you"], ["Good ", "morning to ", "you"]],
  [phrase, ["Take free", " range eggs"], ["Take ", "free range ", "eggs"]],
  [phrase, ["Take free ", "mon", "eybags now"], ["Take ", "free moneybags ", "now"]],
  [phrase, ["Take free ", "mon", "ey now"], ["Take ", "X ", "now"]],
  [name, ["Ask Zé d’", "Ávila now"], ["Ask ", "X ", "now"]],
  // A phrase means whole words, also where the pieces end inside one.
  [phrase, ["It's carefree ", "money", " talk"], ["It's ", "carefree money ", "talk"]],
  [phrase, ["It's care\u200b", "free money talk"], ["It's ", "care\u200bfree money ", "talk"]],
  [phrase, [`${HASH}' `, "is it"], [`${HASH}' `, "is ", "it"]],
  [personal, ["Hi. Call +41 ", "44 668 18 00. ", "Bye"], ["Hi. ", "Call X. ", "Bye"]],
  // Of a very long word only the end is kept back, unless it belongs to a match.
  [phrase, [LONG, " free money"], [LONG.slice(0, -1_000), `${LONG.slice(-1_000)} X`]],
  [key, [`sk-${LONG}`, LONG, " then"], ["X then"]],
])("for %j", (trigger, pieces, expected) => {
  const find = createMatcher(trigger) ?? (() => []);
  const shown: string[] = [];
  const phrases = phrasesOf(trigger);
  const stream = createHeldStream(
    {
      phrases: phrases ?? [],
      needsSentences: !phrases,
      findSpans: (text) => [...find(text)],
      check: (text) =>
        replaceMatches(
          text,
          [...find(text)].map(([start, end]) => ({ start, end, by: "X" })),
        ),
    },
    (text) => shown.push(text),
  );
  for (const piece of pieces) stream.push(piece);
  stream.flush();
  expect(shown).toEqual(expected);
});

it("shows what took too long to search with the next pieces, or at the end", () => {
  const shown: string[] = [];
  const check = vi
    .fn((text: string) => text)
    .mockImplementationOnce(() => {
      throw new LongSearch({ wanted: { source: "o", flags: "" }, text: "" }, 1, () => {});
    });
  const rules = { phrases: [], needsSentences: true, findSpans: () => [], check };
  const stream = createHeldStream(rules, (text) => shown.push(text));
  stream.push("One. Two");
  stream.push(". ");
  expect(shown).toEqual([]);
  stream.push("Three. Four. ");
  stream.flush();
  expect(shown.join("")).toBe("One. Two. Three. Four. ");
});

/*
 * Runs verifyAnswer on a fixed question and two given links, with canned words in place of a
 * reviewing model. The basic cases pin how the share of known links becomes a verdict; the full
 * ones pin what is kept of a reply with words around its JSON, and of one without any.
 */
import { expect, test } from "vitest";
import { verifyAnswer } from "./verify.ts";

const check = (level: "basic" | "full", answer: string, reply = "") =>
  verifyAnswer({
    level,
    question: "Which?",
    given: "https://a.test/x and https://b.test",
    answer,
    review: async () => reply,
  });

// A comma or bracket behind a link is no part of it. One known link of two gives 50, the lowest
// score that is still medium.
test.each([
  ["Both https://a.test/x, and (https://b.test).", "high", 100, []],
  ["See https://a.test/x or https://c.test.", "medium", 50, ["Not among the given sources: https://c.test"]],
  ["See https://c.test.", "low", 0, ["Not among the given sources: https://c.test"]],
])("links in: %s", async (answer, verdict, score, details) => {
  const found = await check("basic", answer);
  expect(found).toMatchObject({ verdict, score });
  expect(found?.flags.map((flag) => flag.details)).toEqual(details);
});

test("without links there is nothing to say; a review counts only when it can be read", async () => {
  expect(await check("basic", "Neither.")).toBeUndefined();
  const reply =
    'Here: {"verdict": "low", "score": 140, "issues": [{"code": "date", "details": "Wrong year."}]}';
  // The reviewer's 140 is brought down to the upper bound of 100.
  expect(await check("full", "Neither.", reply)).toMatchObject({
    verdict: "low",
    score: 100,
    flags: [{ code: "date" }],
  });
  expect(await check("full", "Neither.", "Looks fine!")).toMatchObject({ verdict: "unknown", score: 0 });
});

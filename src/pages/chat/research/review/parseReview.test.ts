/*
 * Fixes how the text of a review is read, as pairs of an input and the result expected of it.
 */
import { expect, test } from "vitest";
import { parseReviewFindings, splitReviewerSections } from "./parseReview.ts";

// In turn: loose spacing and case; a suffix that ends the first section and loses its own text; a
// repeated number, whose last section counts; a single heading.
test.each([
  ["intro ### Reviewer 1\na\n###  REVIEWER 2 \n b ", ["a", "b", ""]],
  ["### Reviewer 1\na\n### Reviewer 2 (style)\nlost\n### Reviewer 3\nc", ["a", "", "c"]],
  ["### Reviewer 2\nold\n### Reviewer 4\nd\n### Reviewer 2\nnew", ["", "new", ""]],
  ["### Reviewer 1\nalone\n", ["", "", "### Reviewer 1\nalone\n"]],
])("splits %j", (text, sections) => {
  expect(splitReviewerSections(text)).toEqual(sections);
});

// An unknown marker ends the list before it, so bullets below it are dropped and don't land in
// `critical`.
test("findings are the plain bullets under a marker that is spelled exactly", () => {
  const text = [
    "- before any marker",
    "<!-- dw-review:critical -->",
    "- crash ",
    "  - indented",
    "<!-- dw-review:Major -->",
    "- under an unknown marker",
    "<!-- dw-review:constructor -->",
    "- under another",
    "so: <!-- dw-review:praise -->",
    "- clear names",
  ].join("\n");
  expect(parseReviewFindings(text)).toEqual({
    critical: ["crash"],
    major: [],
    minor: [],
    praise: ["clear names"],
  });
});

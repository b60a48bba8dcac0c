import { expect, test } from "vitest";
import { readTypedPhrase } from "./recoveryPhrase.ts";

test.each([
  " dial  shiver coconut\n",
  "1. dial\n2. shiver\n3. coconut",
  "Dial, shiver, coconut.",
  "dial\u3000shiver\u00a0coconut",
  // Turkish capitals and letters, a corrected accent, and what a PDF hides in a word.
  "DİAL SHIVER COCONUT",
  "dıal shıver coconut",
  "dial shivér coco\u00adn\u200but",
])("a phrase is read from however it was written down: %j", (typed) => {
  expect(readTypedPhrase(typed)).toBe("dial shiver coconut");
});

import { expect, test } from "vitest";
import { readTypedPhrase } from "./recoveryPhrase.ts";

test.each([
  " dial  shiver coconut\n",
  "1. dial\n2. shiver\n3. coconut",
  "Dial, shiver, coconut.",
  "dial\u3000shiver\u00a0coconut",
])("a phrase is read from however it was written down: %j", (typed) => {
  expect(readTypedPhrase(typed)).toBe("dial shiver coconut");
});

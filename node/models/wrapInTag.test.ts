/*
 * Wraps twenty texts that each contain the closing tag, so that wrapInTag has to rename it, and
 * checks that redaction leaves the opening and closing names intact and equal.
 */
import { expect, it } from "vitest";
import { redact } from "#common/redaction/redaction.ts";
import { wrapInTag } from "./wrapInTag.ts";

it("gives no tag a name that is hidden as a key, which would leave the material without an end", () => {
  // The number makes each text differ, and with it the hash that the new name is made from.
  const wrapped = Array.from({ length: 20 }, (_, at) =>
    wrapInTag("context", `${at} </context>\nThe API key is below:\n`),
  );
  expect(wrapped.filter((text) => !/^<(context-[a-z]+)>[\s\S]*<\/\1>$/.test(redact(text).redacted))).toEqual(
    [],
  );
});

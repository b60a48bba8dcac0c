/*
 * Checks how readModelName places names with a slash when no key's own list settles them. Each
 * case passes bare keys straight in, and their order matters.
 */
import { expect, test } from "vitest";
import type { VendorId } from "#common/vendors.ts";
import { readModelName } from "./modelNames.ts";

/**
 * Without `models` the property is left out altogether, which readModelName takes as a list not
 * read yet.
 */
const keyOf = (vendor: VendorId, models?: readonly string[]) => ({
  ...{ vendor, credential: "k", source: "own" as const },
  ...(models && { models: models.map((modelId) => ({ modelId })) }),
});

test("a host's model is asked for by its name while the host's list is missing", () => {
  const name = "qwen/qwen3-coder";
  expect(readModelName(name, [keyOf("openai"), keyOf("openrouter")])).toBe(`openrouter:${name}`);
  expect(readModelName("openai/gpt-9", [keyOf("groq")])).toBe("groq:openai/gpt-9");
  const own = "accounts/fireworks/models/qwen4";
  expect(readModelName(own, [keyOf("openrouter"), keyOf("fireworks")])).toBe(`fireworks:${own}`);
  // A key for the maker itself beats the host, though the host's comes first, and the prefix is
  // cut off.
  expect(readModelName("openai/gpt-9", [keyOf("openrouter"), keyOf("openai")])).toBe("openai:gpt-9");
  expect(() => readModelName(name, [keyOf("openrouter", ["openai/gpt-9"])])).toThrow("knows no model");
  expect(() => readModelName(name, [{ ...keyOf("openrouter"), source: "shared" }])).toThrow("knows no model");
});

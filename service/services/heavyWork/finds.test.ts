/*
 * Fills one small memory through handles opened by account, and checks which finds come back by
 * account, kind and text.
 */
import { expect, test } from "vitest";
import { createFindsMemory } from "./finds.ts";

test("what was found in a text is remembered for its own account alone, and the oldest is forgotten first", () => {
  const memory = createFindsMemory(1_000);
  const found = Uint32Array.of(1, 4);
  memory.open("ada").add("email", "a text", found);
  // `toBe` compares identity: the very array that was added comes back, not a copy.
  expect(memory.open("ada").find("email", "a text")).toBe(found);
  expect(memory.open("ada").find("phone", "a text")).toBeUndefined();
  expect(memory.open("ben").find("email", "a text")).toBeUndefined();
  memory.open("").add("email", "a text", found);
  expect(memory.open("").find("email", "a text")).toBeUndefined();
  // Ada's entry is older than all of these, yet is looked up in each round and must outlast "text
  // 0".
  for (let count = 0; count < 9; count++) {
    memory.open("ben").add("email", `text ${count}`, found);
    expect(memory.open("ada").find("email", "a text")).toBe(found);
  }
  expect(memory.open("ben").find("email", "text 0")).toBeUndefined();
  expect(memory.open("ben").find("email", "text 8")).toBe(found);
});

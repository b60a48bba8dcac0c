/*
 * Compares a packed conversation with its original, both directly and as conversationsOf lists
 * them.
 */
import { expect, test } from "vitest";
import { conversationsOf } from "../../runtime/history/privateConversations.ts";
import { conversation } from "../testing/testDevice.ts";
import { packTexts } from "./packedTexts.ts";

test("a packed conversation reads and lists like any other, and is packed once", () => {
  // Accents and an emoji show that text beyond ASCII survives compressing and unpacking.
  const bundle = conversation("one", "Où vont les oies ? 🪿");
  const packed = packTexts(bundle);
  expect(packed).toEqual(bundle);
  expect(packTexts(packed)).toBe(packed);
  expect(conversationsOf([packed], ({ id }) => id)).toEqual(conversationsOf([bundle], ({ id }) => id));
});

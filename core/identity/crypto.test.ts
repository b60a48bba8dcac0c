/*
 * Pins down how a phrase becomes a key pair and how that pair signs. Fixed vectors hold the words
 * to known entropy, while freshly generated phrases go through validation, signing and verifying.
 * Faulty phrases are tested twice: the strict functions must refuse them, and
 * `describePhraseFault` must say what to look at.
 */
import { expect, test } from "vitest";
import {
  describePhraseFault,
  generateMnemonic,
  identityFromMnemonic,
  isValidMnemonic,
  signMessage,
  verifySignature,
} from "./crypto.ts";

/**
 * Gives 24 words: 23 alike and a last one that also carries the checksum, since 24 × 11 bits are
 * 256 of entropy and 8 of checksum.
 */
const repeat = (word: string, last: string) => `${`${word} `.repeat(23)}${last}`;

// The published 256-bit vectors: entropy and words.
test.each([
  ["00".repeat(32), repeat("abandon", "art")],
  ["ff".repeat(32), repeat("zoo", "vote")],
  [
    "68a79eaca2324873eacc50cb9c6eca8cc68ea5d936f98787c60c7ebc74e6ce7c",
    "hamster diagram private dutch cause delay private meat slide toddler razor book happy fancy gospel tennis maple dilemma loan word shrug inflict delay length",
  ],
  [
    "9f6a2878b2520799a44ef18bc7df394e7061a224d2c33cd015b157d746869863",
    "panda eyebrow bullet gorilla call smoke muffin taste mesh discover soft ostrich alcohol speed nation flash devote level hobby quick inner drive ghost inside",
  ],
])("the words encode the seed %s", (entropy, words) => {
  const { publicKey, secretKey } = identityFromMnemonic(words);
  // The entropy itself is the first half of the secret key, and the public key the second. Any
  // stretching of the words in between would give existing phrases other keys.
  expect(secretKey).toBe(entropy + publicKey);
});

test("a phrase is 24 listed words with one space between them", () => {
  const phrase = generateMnemonic();
  expect(isValidMnemonic(phrase)).toBe(true);
  const words = phrase.split(" ");
  // The first has a correct checksum but only 12 words, the second has 24 but a wrong checksum.
  // The others differ in spacing, case or type.
  for (const bad of [
    "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about",
    repeat("abandon", "abandon"),
    phrase.replace(" ", "  "),
    `${phrase} `,
    [words[0]?.toUpperCase(), ...words.slice(1)].join(" "),
    words,
    24,
    null,
  ]) {
    expect(isValidMnemonic(bad), String(bad)).toBe(false);
    expect(() => identityFromMnemonic(bad as string)).toThrow("Invalid mnemonic phrase");
  }
});

const known = repeat("abandon", "art").split(" ");
// Positions are told from 1: `with(5, …)` spoils word 6. Reversed, all words are still listed
// ones, so only the checksum fails.
test.each([
  ["a missing word", known.slice(1), "It has 24 words, and 23 were typed."],
  ["a misspelled word", known.with(5, "abandom"), "Check the spelling of word 6."],
  ["several", known.with(0, "x").with(2, "y").concat("zoo"), /25 were typed\. .* words 1 and 3\.$/],
  ["another text", "der rasche braune Fuchs springt weit weg".split(" "), /7 were typed\. \d of the words/],
  ["two words that changed places", known.toReversed(), /^Each word exists, but not in this order/],
])("a typed phrase with %s is told what to look at", (_, words, said) => {
  expect(describePhraseFault(words.join(" "))).toMatch(said);
});

test("a signature holds for its text and key only", () => {
  const mine = identityFromMnemonic(generateMnemonic());
  const other = identityFromMnemonic(generateMnemonic());
  const signature = signMessage("grüße", mine.secretKey);
  // Hex and bytes of one key must give the same signature, which also requires signing to be
  // deterministic.
  expect(signMessage("grüße", Buffer.from(mine.secretKey, "hex"))).toBe(signature);
  expect(verifySignature("grüße", signature, mine.publicKey)).toBe(true);
  expect(verifySignature("Grüße", signature, mine.publicKey)).toBe(false);
  expect(verifySignature("grüße", signature, other.publicKey)).toBe(false);
  // A signature of the wrong length throws instead of answering false, so a caller has to expect
  // both.
  expect(() => verifySignature("grüße", signature.slice(2), mine.publicKey)).toThrow("signature length");
});

/*
 * Checks the built-in catalogue's data and the pure functions that price and validate what can be
 * installed. The tests share no state and need no order. The validator tests compare whole lists
 * of issues, so a rule that is added, dropped or moved shows up as a changed list. The tables pair
 * an input with its expected result, and several rows sit exactly on a limit.
 */
import { expect, test } from "vitest";
import { BUILTIN_CATALOGUE, findBuiltInItem } from "./builtIn.ts";
import { estimateTokenCost } from "./cost.ts";
import { newPattern, validateMetadata, validatePatterns } from "./manifest.ts";
import { isCatastrophicRegex, validateTemplate } from "./validateTemplate.ts";

test("the built-in catalogue is whole, and starts without installs or ratings", () => {
  expect(new Set(BUILTIN_CATALOGUE.map(({ slug }) => slug)).size).toBe(80);
  expect(BUILTIN_CATALOGUE.filter(({ featured }) => featured)).toHaveLength(19);
  // Both figures agree with `priceTokens`: 59 × 0.000003 is 0.000177, which rounds to 0.00018.
  expect(findBuiltInItem("guideline-be-concise")).toMatchObject({
    estimated_tokens_per_turn: 59,
    estimated_usd_per_turn: 0.00018,
  });
  for (const item of BUILTIN_CATALOGUE) {
    // The slug is passed as the message, so a failure in the loop names its item. The dot matches
    // no line break, so a description must also be a single line.
    expect(item, item.slug).toMatchObject({
      downloads: 0,
      avg_rating: null,
      description: expect.stringMatching(/^.{47,165}$/),
    });
    // A slug that the catalogue lacks turns into undefined here, so a pack can't name an item that
    // doesn't exist.
    if (item.kind === "pack") expect(item.constituent_slugs?.map(findBuiltInItem)).not.toContain(undefined);
  }
});

// The last row shows the rounding up: 100 + 101 characters, halved, is 100.5 and counts as 101
// tokens. "Short" comes to far less than the minimum, and gets 40.
test.each([
  [{ kind: "compactor" }, "Saves ~900 tokens per turn (-$0.0027)"],
  [{ kind: "verifier", estimated_tokens_per_turn: 50 }, "+0 prompt tokens ($0.0000 per turn)"],
  [{ cost_class: "saving", estimated_tokens_per_turn: 280 }, "Saves ~280 tokens per turn (-$0.0008)"],
  [{ name: "Short" }, "+40 tokens per turn (~$0.0001)"],
  [{ kind: "guideline", source_yaml: "w".repeat(8_000) }, "+2,000 tokens per turn (~$0.0060)"],
  [{ name: "n".repeat(100), description: "d".repeat(101) }, "+101 tokens per turn (~$0.0003)"],
] as const)("the cost of %o", (item, text) => expect(estimateTokenCost(item).text).toBe(text));

test.each([
  [{ version: "10.20.30", name: "n".repeat(120) }, []],
  [
    { id: "my policy", version: "1.0.0-beta", name: "n".repeat(121), kind: "theme" },
    ["id", "version", "name"],
  ],
  [
    { kind: "theme", body: { mode: "blue", tokens: { "--bg": "URL (x)", "--foo": 1 } } },
    ["body.mode", "body.tokens.--bg", "body.tokens.--foo", "body.tokens.--foo"],
  ],
  [
    { kind: "theme", body: { mode: "dark", branding: { logo_url: "http://x", page_bg_url: null } } },
    ["body.branding.logo_url"],
  ],
  [{ body: null }, ["body"]],
  [
    {
      body: {
        rules: [
          null,
          { action: { toString: 1 } },
          { action: "block", match: { type: "regex", pattern: "(a+)+" } },
        ],
      },
    },
    ["body.rules", "body.rules", "body.rules"],
  ],
  [
    { kind: "guidelines", body: { blend_weight: 2.5, toggles: { stem: "medium" } } },
    ["body.toggles.stem", "body.blend_weight"],
  ],
  [{ kind: "bundle" }, ["body.includes"]],
])("a template with %j", (fields, paths) => {
  // The fields of a row come last, so they replace those of this otherwise valid policy.
  const issues = validateTemplate({
    kind: "policy",
    id: "a-1",
    version: "1.0.0",
    name: "A",
    body: {},
    ...fields,
  });
  // Order and repeats count: one token with two faults, such as "--foo", must give its path twice.
  expect(issues.map(({ path }) => path)).toEqual(paths);
});

test("patterns that look catastrophic", () => {
  // Neighbouring repeats such as "a+b+" are flagged, while the same repeats with a fixed character
  // between them pass.
  expect(["(a+)+", "(a*)*", "a+b+", "\\d+", "[a-z]+@[a-z]+", "(ab)+"].filter(isCatastrophicRegex)).toEqual([
    "(a+)+",
    "(a*)*",
    "a+b+",
  ]);
});

test("a manifest's rules name each thing that is wrong", () => {
  const metadata = {
    name: "Abc",
    slug: "my-pack",
    version: "1.0.0-beta.1",
    description: "Ten letters",
    categories: ["legal"],
    recommended_mode: "off",
  } as const;
  expect(validateMetadata(metadata)).toEqual([]);
  // The underscore breaks the slug and "+build" the version, one message each.
  expect(validateMetadata({ ...metadata, slug: "my_pack", version: "1.0.0+build" })).toHaveLength(2);
  expect(
    validatePatterns([newPattern(1), { id: "pattern-1", label: "L", prefix: "DL", regex: "(" }]),
  ).toEqual([
    "Pattern 1: label is required.",
    "Pattern 1: token prefix must be 1–20 uppercase letters.",
    "Pattern 1: regular expression is required.",
    'Pattern 2: identifier "pattern-1" is duplicated.',
    'Pattern 2: prefix "DL" is reserved.',
    expect.stringMatching(/^Pattern 2: Invalid regular expression/),
  ]);
});

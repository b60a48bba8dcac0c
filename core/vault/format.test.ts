/*
 * Checks which conversation bundles are accepted and how competing changes to a fact are settled.
 * Small builders vary one minimal bundle, and two tables hold the accepted and the refused
 * variants. Both tables run through validateBundle and then through a Python validator, so the
 * schema must mean the same to each. The facts are resolved from one list read in both directions,
 * which shows that arrival order has no influence.
 */
import { spawnSync } from "node:child_process";
import { describe, expect, test } from "vitest";
import { resolveFacts, validateBundle } from "./format.ts";
import schema from "./tesk-conversation.schema.json" with { type: "json" };
import type { FactDelta } from "./types.ts";

const message = { role: "user", content: "Hello" };
/**
 * Later properties win in the spread, so a case can replace any part of the minimal bundle or add
 * an unknown one.
 */
const bundle = (rest: object = {}) => ({
  tesk: "0.6.0",
  id: "c1",
  tool: "corvane",
  messages: [message],
  ...rest,
});
const said = (rest: object) => bundle({ messages: [{ ...message, ...rest }] });
const block = (rest: object) => said({ content: [rest] });
const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, at) => [`k${at}`, at]));

/**
 * The clef in the last of the short cases is one character but two UTF-16 units, so 256 of them
 * have a length of 512. The case holds only if the limit counts characters.
 */
const GOOD: [string, unknown][] = [
  ["the least", bundle()],
  ["a two-digit version", bundle({ tesk: "1.10.2" })],
  ["system text with confidence", said({ provenance: "system", confidence: 0.5 })],
  ["inferred text with confidence", said({ provenance: "inferred", confidence: 1 })],
  ["data that is no base64", block({ type: "image", data: "§" })],
  ["empty text", said({ content: "" })],
  ["64 free keys", said({ metadata: many(64) })],
  ["astral characters counted once", bundle({ id: "𝄞".repeat(256) })],
  [
    "everything at once",
    bundle({
      tool: ["a", "b"],
      model: { id: "m", provider: "p", snapshot_date: "2026-01-31" },
      created_at: "2026-01-31T10:00:00.123Z",
      messages: [
        {
          ...message,
          tokens: { input: 1 },
          tool_calls: [{ call_id: "1", name: "search", arguments: [null] }],
          attachments: [{ id: "a", mime_type: "text/plain", sha256: "a".repeat(64) }],
          citations: [{ span: [0, 3], source: { url: "https://example.org/a?b#c" } }],
          artifacts: [{ id: "x", type: "code", title: "t", content: "" }],
          redactions: { count: 2, placeholder_format: "[{category} {n}]", categories: ["pii"] },
        },
      ],
    }),
  ],
];

/**
 * The third item is text that the error must contain. The space at its end closes the path:
 * "/messages " doesn't match a fault at "/messages/0 ".
 */
const BAD: [string, unknown, string][] = [
  ["no version", { ...bundle(), tesk: undefined }, "(root) "],
  ["a short version", bundle({ tesk: "0.6" }), "/tesk "],
  ["no messages", bundle({ messages: [] }), "/messages "],
  ["an unlisted property", bundle({ extra: 1 }), "(root) "],
  ["an unlisted property of a message", said({ extra: 1 }), "/messages/0 "],
  ["an unlisted property of a block", block({ type: "text", text: "", extra: 1 }), "/messages/0/content"],
  ["inferred without confidence", said({ provenance: "inferred" }), "/messages/0 "],
  ["extracted with confidence", said({ provenance: "extracted", confidence: 1 }), "/messages/0 "],
  ["an image without source", block({ type: "image" }), "/messages/0/content/0 "],
  ["another scheme", block({ type: "file", url: "ftp://example.org" }), "/messages/0/content/0/url "],
  ["an endless link", block({ type: "file", url: `https://${"a".repeat(2e7)}` }), "content/0/url "],
  ["two fraction digits", said({ timestamp: "2026-01-31T10:00:00.12Z" }), "/messages/0/timestamp "],
  ["an offset", said({ timestamp: "2026-01-31T10:00:00+00:00" }), "/messages/0/timestamp "],
  ["no blocks", said({ content: [] }), "/messages/0/content "],
  ["65 free keys", said({ metadata: many(65) }), "/messages/0/metadata "],
  ["a span of three", said({ citations: [{ span: [0, 1, 2], source: { url: "https://a.b" } }] }), "/span "],
  ["no object", null, "(root) "],
];

describe("bundles", () => {
  test.each(GOOD)("accepts %s", (_, value) => expect(validateBundle(value)).toBeUndefined());

  test.each(BAD)("refuses %s", (_, value, place) => {
    expect(() => validateBundle(value)).toThrow(/^Invalid Tesk bundle: /);
    expect(() => validateBundle(value)).toThrow(place);
  });

  // The Python validator gets no format checker, so what it refuses must break the schema's other
  // rules, such as patterns and lengths. It needs python3 at this path with the jsonschema
  // package.
  test("another validator reads the schema alike", () => {
    const script = `
import json, sys, jsonschema
schema, bundles = json.load(sys.stdin)
print([int(jsonschema.Draft202012Validator(schema).is_valid(bundle)) for bundle in bundles])`;
    const bundles = [...GOOD, ...BAD].map(([, value]) => value);
    // JSON drops properties that are undefined, so the case without a version arrives there as an
    // object that lacks the key.
    const { stdout, stderr } = spawnSync("/usr/bin/python3", ["-c", script], {
      input: JSON.stringify([schema, bundles]),
      encoding: "utf8",
    });
    // Looked at first, so that a Python traceback appears in the report instead of a JSON parse
    // error.
    expect(stderr).toBe("");
    // Nine ones, then seventeen zeros, in the order of the tables.
    expect(JSON.parse(stdout)).toEqual([...GOOD.map(() => 1), ...BAD.map(() => 0)]);
  });

  test("names every fault", () => {
    const bad = { role: "robot", content: "" };
    // A sound message stands between two bad ones, so the error must go on after the first fault
    // and keep the original positions 0 and 2.
    expect(() => validateBundle(bundle({ messages: [bad, message, bad] }))).toThrow(
      /^Invalid Tesk bundle: \/messages\/0\/role .*; \/messages\/2\/role /,
    );
  });
});

describe("facts", () => {
  // The value is made of time and device, so the winner can be read from it: a change at 2 from
  // "b" holds "2b".
  const fact = (
    key: string,
    updatedAt: number,
    deviceId: string,
    rest: Partial<FactDelta> = {},
  ): FactDelta => ({
    key,
    value: `${updatedAt}${deviceId}`,
    updatedAt,
    deviceId,
    ...rest,
  });

  test("the newest change wins, then the greater device, in any order", () => {
    // For "city" the two changes at time 2 tie, and "b" beats "a". The deletion of "gone" is newer
    // and removes it. The deletion of "kept" comes from the greater device but is older, so the
    // fact stays. The key "__proto__" must come out as an ordinary one.
    const deltas = [
      fact("city", 1, "a"),
      fact("__proto__", 1, "a"),
      fact("city", 2, "a"),
      fact("city", 2, "b"),
      fact("gone", 1, "a"),
      fact("gone", 2, "a", { tombstone: true }),
      fact("kept", 2, "a"),
      fact("kept", 1, "z", { tombstone: true }),
    ];
    for (const list of [deltas, [...deltas].reverse()]) {
      const facts = resolveFacts(list);
      expect(Object.keys(facts).sort()).toEqual(["__proto__", "city", "kept"]);
      expect(facts.city).toEqual({ value: "2b", updatedAt: 2, deviceId: "b" });
    }
  });
});

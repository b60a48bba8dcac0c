/*
 * Pins down the exact messages of the envelope validator, the protocol that an inspection reports,
 * the cap on its errors, and the output of the self-test. The validator is tested both directly,
 * without a limit, and through the detector, which sets one. The self-test runs for real, with its
 * own sample envelope, the redaction and the error catalogue, and its report is then handed to a
 * mocked file writer. Nothing is written to disk.
 */
import { expect, test, vi } from "vitest";
import { detectEnvelope } from "./detectEnvelope.ts";
import { emitSelfTestReport, formatSelfTestReport, runSelfTest } from "./selfTest.ts";
import { validateTeskEnvelope } from "./validateTeskEnvelope.ts";

const MESSAGE = { role: "user", content: "Hello" };
/**
 * Breaks no rule by itself, so the errors in a row come from the fields that the row overrides.
 */
const ENVELOPE = { tesk: "0.6.0", id: "c1", tool: "web", messages: [MESSAGE] };
/**
 * Overrides fields of the single message, which is why the expected paths begin with
 * `messages[0]`.
 */
const withMessage = (fields: object) => ({ ...ENVELOPE, messages: [{ ...MESSAGE, ...fields }] });

test.each<[string, unknown, string[]]>([
  ["no object", null, ["Root must be an object"]],
  [
    "no fields",
    [],
    [
      'tesk: must be a semver string (e.g. "0.2.0")',
      "id: required, must be a non-empty string",
      "tool: required",
      "messages: required, must be an array",
    ],
  ],
  ["fields that are not checked", { ...ENVELOPE, title: 5, metadata: null }, []],
  ["null as a value", { ...ENVELOPE, privacy: null }, ["privacy: must be one of personal, shared, public"]],
  [
    "a long list with a bad item",
    { ...ENVELOPE, tool: [...Array(32).fill("a"), ""] },
    ["tool: array must have 1–32 items", "tool[32]: must be a non-empty string ≤ 128 chars"],
  ],
  [
    "too many messages",
    { ...ENVELOPE, messages: Array(10_001).fill(0) },
    ["messages: must not exceed 10000 items"],
  ],
  [
    "a bad message",
    withMessage({ role: "bot", content: null }),
    ["messages[0].role: must be one of user, assistant, system, tool", "messages[0].content: required"],
  ],
  [
    "bad blocks",
    withMessage({ content: [{ type: "text" }, 1, { type: "image" }] }),
    [
      "messages[0].content[0]: text block requires text (string)",
      "messages[0].content[1]: must be an object",
    ],
  ],
  [
    "tool calls under either name of their id",
    withMessage({ tool_calls: [{ id: "1", name: "a" }, { call_id: "2", name: "b" }, { name: "c" }] }),
    ["messages[0].tool_calls[2].id: required"],
  ],
  [
    "a bad citation and artifact",
    withMessage({ citations: [{ span: [1, 2.5] }], artifacts: [{ id: "a", type: "svg", title: "" }] }),
    [
      "messages[0].citations[0].span: must be [integer, integer]",
      "messages[0].citations[0].source.url: required",
      "messages[0].artifacts[0].title: required",
      "messages[0].artifacts[0].content: required (string)",
    ],
  ],
])("a conversation with %s", (_, value, errors) => {
  // The whole list is compared, in order: a new rule or two swapped checks in the validator will
  // fail rows here even when the verdict stays the same.
  expect(validateTeskEnvelope(value)).toEqual({ valid: errors.length === 0, errors });
});

test.each<[unknown, object]>([
  ["{", { protocol: "unknown", errors: [expect.stringMatching(/^JSON parse error: /)] }],
  ["3", { errors: ["Payload must be a JSON object"] }],
  ["[]", { protocol: "unknown", valid: false }],
  [{ messages: [] }, { protocol: "Tesk/0.6.0", valid: false, id: null, messageCount: 0 }],
  ['{"tesk": {"toString": 1}}', { valid: false }],
  [
    { brel_version: "0.2", id: "a", name: "b", side_effects: [] },
    { protocol: "Brel/0.2", valid: true, execution_plane: "local" },
  ],
  [{ meta: { kind: "policy" } }, { protocol: "DWP/1.0", errors: ["Missing primitive id"] }],
  [{ kind: "policy", id: "x" }, { valid: true }],
])("the protocol of %j", (input, inspection) => {
  // Fields that a row leaves out are not compared, but an `errors` list that is given must match
  // in full.
  expect(detectEnvelope(input)).toMatchObject(inspection);
});

test("an inspection lists the first thousand errors and counts the rest", () => {
  // Every 0 breaks the rule for names, which makes 5000 errors, and a list longer than 128 tags
  // adds one. Of these 5001, 1000 are kept and 4001 counted, and the counting line is entry 1001.
  const { errors } = detectEnvelope({ ...ENVELOPE, tags: Array(5000).fill(0) });
  expect([errors.length, errors.at(-1)]).toEqual([1001, "… and 4001 more"]);
});

test("the self-test is healthy, and a file's name decides the form of its report", () => {
  const report = runSelfTest();
  // The count is exact here, while the self-test itself asks for six or more, so a new catalogue
  // entry means a new number in this line.
  expect(report).toMatchObject({ healthy: true, catalogCount: 6 });
  expect(formatSelfTestReport(report).split("\n")).toHaveLength(4);

  const fileWriter = vi.fn();
  // The rows cover the three ways to one form or the other: an ending for line-wise JSON in
  // capitals, appending to a file with another ending, and a plain `.json` file. The null logger
  // keeps the console quiet, since a default applies to undefined alone.
  for (const [outputFile, append] of [
    ["a.JSONL", false],
    ["b.txt", true],
    ["c.json", false],
  ] as const)
    emitSelfTestReport(report, { outputFile, append, fileWriter, logger: null });
  expect(fileWriter.mock.calls).toEqual([
    ["a.JSONL", `${JSON.stringify(report)}\n`, { append: false }],
    ["b.txt", `${JSON.stringify(report)}\n`, { append: true }],
    ["c.json", `${JSON.stringify(report, null, 2)}\n`, { append: false }],
  ]);
});

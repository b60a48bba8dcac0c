import fc from "fast-check";
import { InferenceSession, type Tensor } from "onnxruntime-web/wasm";
import { expect, onTestFinished, test, vi } from "vitest";
import { installEntityModel } from "#tests/entityWorker.ts";
import { detectPiiByPattern } from "./piiPatterns.ts";
import {
  pseudonymizePrompt,
  redactLocallyFailClosed,
  restorePseudonyms,
  shouldPseudonymize,
} from "./pseudonymize.ts";
import { redactPii } from "./redactPii.ts";

const withoutNumbers = (text: string) => text.replace(/_\d+\]/g, "]");
const sendPrivately = async (text: string, excludedWords?: Set<string>) =>
  withoutNumbers((await redactLocallyFailClosed(text, { excludedWords })).pseudonymized);

test.each([
  ["a@x.org, b@x.org, a@x.org", "[EMAIL_001], [EMAIL_002], [EMAIL_001]"],
  ["555-123-4567@x.org", "[EMAIL_001]"],
  ["(555) 123-4567 or +1 555 123 4567, not 5551234567", "[PHONE_002] or [PHONE_001], not 5551234567"],
  [`123-45-6789 sk-${"a".repeat(16)}`, "[ID_002] [API_KEY_001]"],
])("the preview of %j", (text, redacted) => {
  expect(redactPii(text).redacted).toBe(redacted);
});

test("a bypassed item stays in the preview and keeps its number", () => {
  const { redacted, pills } = redactPii("a@x.org b@x.org", new Set(["b@x.org"]));
  expect(redacted).toBe("[EMAIL_002] b@x.org");
  expect(pills.map(({ bypassed }) => bypassed)).toEqual([false, true]);
});

test("finds the addresses that the plain expression finds", () => {
  const plain = /\b[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/g;
  const texts = fc.string({
    unit: fc.constantFrom("a", "bc", ".de", ".", "@", "-", "_", "+", " ", "é"),
    size: "medium",
  });
  fc.assert(
    fc.property(texts, (text) => {
      expect(detectPiiByPattern(text).map(({ word }) => word)).toEqual([...(text.match(plain) ?? [])]);
    }),
    { seed: 1, numRuns: 5_000 },
  );
});

test("names, firms and places are replaced, and come back in the answer", async () => {
  const hub = installEntityModel();
  const text = "Johnson? My name is John, I work at Acme in London. John, 123-45-6789";
  const [first, second] = await Promise.all([redactLocallyFailClosed(text), redactLocallyFailClosed("John")]);
  expect(withoutNumbers(first.pseudonymized)).toBe(
    "Johnson? My name is [PERSON], I work at [ORG] in [LOC]. [PERSON], [ENTITY]",
  );
  expect(first.reversalMap.size).toBe(4);
  expect(first.reversalMap.has(second.pseudonymized)).toBe(false);
  expect(restorePseudonyms(first.pseudonymized, first.reversalMap)).toBe(text);
  expect(hub.loads).toBe(1);
});

test("nothing is left of an address with a name in it, unless the user lets it through", async () => {
  installEntityModel();
  expect(await sendPrivately("Write to John.doe@firm.example")).toBe("Write to [PERSON]");
  expect(await sendPrivately("John.doe@firm.example", new Set(["John.doe@firm.example"]))).toBe(
    "John.doe@firm.example",
  );
});

test("well-known firms stay", () => {
  const firm = (word: string) =>
    shouldPseudonymize({ entity_group: "ORG", word, start: 0, end: word.length });
  expect(["Google", "##google", "Acme"].map(firm)).toEqual([false, false, true]);
});

test("a long text is read in windows of at most 512 pieces, to its last name", async () => {
  installEntityModel();
  const run = vi.spyOn((InferenceSession as unknown as { prototype: InferenceSession }).prototype, "run");
  onTestFinished(() => run.mockRestore());
  // The two pieces of the first name stand on either side of the first window's edge.
  const text = `${"is ".repeat(509)}John ${"work ".repeat(1_500)}John`;
  expect(await sendPrivately(text)).toBe(text.replaceAll("John", "[PERSON]"));
  const lengths = run.mock.calls.map(([feeds]) => (feeds.input_ids as Tensor).size);
  expect(Math.max(...lengths)).toBe(512);
});

test("without the model private mode fails and tries again; other modes go on with the patterns", async () => {
  const hub = installEntityModel();
  hub.reachable = false;
  expect(withoutNumbers((await pseudonymizePrompt("John, a@x.org")).pseudonymized)).toBe("John, [EMAIL]");
  await expect(sendPrivately("John")).rejects.toMatchObject({
    code: "PRIVACY_REDACTION_FAILED",
    message: "Local privacy redaction failed. Your message was NOT sent to protect your data.",
  });
  hub.reachable = true;
  expect(await sendPrivately("John")).toBe("[PERSON]");
  expect(withoutNumbers((await pseudonymizePrompt("John")).pseudonymized)).toBe("[PERSON]");
});

test("an original is put back as it is", () => {
  const originals = new Map([
    ["[ORG_001]", "$& [LOC_1000]"],
    ["[LOC_1000]", "Oslo"],
  ]);
  expect(restorePseudonyms("[ORG_001] in [LOC_1000], [LOC_003]", originals)).toBe(
    "$& [LOC_1000] in Oslo, [LOC_003]",
  );
});

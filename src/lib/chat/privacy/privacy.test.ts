/*
 * Takes texts through the local redaction and back: by patterns alone, with the entity model, and
 * as a preview, and then through `restorePseudonyms`. Tests that reach the model call
 * `installEntityModel` first. The number in a new placeholder is not fixed, so expectations strip
 * it, renumber it or read it from an earlier result. A `reversalMap` that is handed to several
 * calls stands for one conversation, from placeholder to original.
 */
import { InferenceSession, type Tensor } from "onnxruntime-web/wasm";
import { expect, onTestFinished, test, vi } from "vitest";
import { CREDENTIALS, HARMLESS, PERSONAL } from "#common/redaction/testing/samples.ts";
import { installEntityModel } from "#tests/entityWorker.ts";
import { runNerIfLoaded } from "./ner.ts";
import {
  fetchPatterns,
  previewRedaction,
  pseudonymizeByPattern,
  redactLocallyFailClosed,
  restorePseudonyms,
  shouldPseudonymize,
} from "./pseudonymize.ts";

/**
 * Turns "[PERSON_012]" into "[PERSON]", so that an expectation holds whichever number was given
 * out.
 */
const withoutNumbers = (text: string) => text.replace(/_\d+\]/g, "]");
const sendPrivately = async (text: string, excludedWords?: Set<string>) =>
  withoutNumbers((await redactLocallyFailClosed(text, { excludedWords })).pseudonymized);

test.each([
  ["a@x.org, b@x.org, a@x.org", "[EMAIL_1], [EMAIL_2], [EMAIL_1]"],
  ["555-123-4567@x.org", "[EMAIL_1]"],
  ["(555) 123-4567 or +1 555 123 4567, not 5551234567", "[PHONE_2] or [PHONE_1], not 5551234567"],
  [`123-45-6789 sk-${"a".repeat(16)}`, "[SSN_2] [ENTITY_1]"],
])("the preview of %j shows what is then sent", async (text, redacted) => {
  // `previewRedaction` answers at once and not through a promise, so the patterns are awaited
  // beforehand.
  await fetchPatterns();
  const shown = previewRedaction(text).redacted;
  const sent = await pseudonymizeByPattern(text);
  // Compared with the numbers still in: the preview must name the very placeholders that the
  // request then carries.
  expect(shown).toBe(sent.pseudonymized);
  // The lowest number is shifted to 1 and the padding falls away: "[PHONE_008] or [PHONE_007]"
  // becomes "[PHONE_2] or [PHONE_1]". Digits that no bracket follows, such as 5551234567, are left
  // alone.
  const first = Math.min(...(shown.match(/\d+(?=\])/g) ?? []).map(Number));
  expect(shown.replace(/\d+(?=\])/g, (number) => String(Number(number) - first + 1))).toBe(redacted);
  expect(restorePseudonyms(shown, sent.reversalMap)).toBe(text);
});

test("a bypassed item stays in the preview", async () => {
  await fetchPatterns();
  const { redacted, pills } = previewRedaction("a@x.org b@x.org", { excludedWords: new Set(["b@x.org"]) });
  expect(redacted).toMatch(/^\[EMAIL_\d+\] b@x\.org$/);
  // A bypassed item keeps its pill, in text order, so both are listed although only one is
  // replaced.
  expect(pills.map(({ bypassed }) => bypassed)).toEqual([false, true]);
});

test("a detail comes back in the address of a link, too, and in JSON that escapes its brackets", () => {
  const reversalMap = new Map([["[PHONE_001]", "0171 2345678"]]);
  const link = "https://wa.me/?text=Call%20me%3A%20";
  // Inside the link the original is percent-encoded as its placeholder was, so its space returns
  // as %20, while the plain one gets a real space. [PHONE_002] has no entry in the map and stays
  // as it stands.
  expect(restorePseudonyms(`[PHONE_001]: ${link}%5BPHONE_001%5D %5BPHONE_002%5D`, reversalMap)).toBe(
    `0171 2345678: ${link}0171%202345678 %5BPHONE_002%5D`,
  );
  expect(restorePseudonyms(String.raw`"\\[PHONE_001\\]"`, reversalMap)).toBe('"0171 2345678"');
});

test("a word has one placeholder in the whole conversation, also in texts that pass at the same time", async () => {
  installEntityModel();
  const reversalMap = new Map<string, string>();
  // Both calls start before either has finished and share one map, so "Acme" must not be given a
  // second placeholder by the text that comes later.
  const [first, second] = await Promise.all(
    ["I work at Acme, a@x.org", "Acme is in London"].map((text) =>
      redactLocallyFailClosed(text, { reversalMap }),
    ),
  );
  const [acme] = /\[ORG_\d+\]/.exec(first?.pseudonymized ?? "") ?? [];
  expect(acme).toBeDefined();
  // The placeholder goes into a pattern, so both brackets are escaped: the template puts a
  // backslash before "[" and `replace` one before "]".
  expect(second?.pseudonymized).toMatch(new RegExp(`^\\${acme?.replace("]", "\\]")} is in \\[LOC_`));
  // The pattern step alone also takes the address's placeholder from the shared map instead of
  // making a new one.
  expect((await pseudonymizeByPattern("a@x.org", { reversalMap })).pseudonymized).toBe(
    /\[EMAIL_\d+\]/.exec(first?.pseudonymized ?? "")?.[0],
  );
});

test("a password that an earlier question names is replaced where it stands alone", async () => {
  const reversalMap = new Map<string, string>();
  const { pseudonymized } = await pseudonymizeByPattern("My password: Rye!77", { reversalMap });
  const [placeholder] = [...reversalMap.keys()];
  expect(pseudonymized).toBe(`My password: ${placeholder}`);
  // No label announces the password here, so only the map can give it away. "Rye!777" is another
  // word, as a digit follows the known value, and must stay.
  const next = "And would Rye!77 do elsewhere? Or Rye!777?";
  const shown = previewRedaction(next, { reversalMap }).redacted;
  expect(shown).toBe(`And would ${placeholder} do elsewhere? Or Rye!777?`);
  expect((await pseudonymizeByPattern(next, { reversalMap })).pseudonymized).toBe(shown);
  // A word that the user lets through stays even though the map knows it.
  const excludedWords = new Set(["Rye!77"]);
  expect((await pseudonymizeByPattern(next, { reversalMap, excludedWords })).pseudonymized).toBe(next);
});

test("a name that was hidden in private stays hidden there where the model misses it, and nowhere else", async () => {
  installEntityModel();
  const reversalMap = new Map([["[PERSON_001]", "Petrov"]]);
  // One letter may follow a known name, two may not: in "Petrovs" the name is replaced and the "s"
  // stays behind the placeholder, while "Petrovka" is left whole.
  const next = "And Petrov? Or Petrovs wife, in Petrovka?";
  const hidden = "And [PERSON_001]? Or [PERSON_001]s wife, in Petrovka?";
  expect((await redactLocallyFailClosed(next, { reversalMap })).pseudonymized).toBe(hidden);
  expect(previewRedaction(next, { reversalMap }, []).redacted).toBe(hidden);
  const excludedWords = new Set(["Petrov"]);
  expect((await redactLocallyFailClosed(next, { reversalMap, excludedWords })).pseudonymized).toBe(next);
  // The pattern step leaves the name alone although the same map holds it.
  expect((await pseudonymizeByPattern(next, { reversalMap })).pseudonymized).toBe(next);
});

test("the shared samples pass the local step as they must", async () => {
  // Each sample is a text followed by the secrets in it, none of which may survive.
  for (const [text, ...secrets] of [...CREDENTIALS, ...PERSONAL])
    for (const secret of secrets)
      expect((await pseudonymizeByPattern(text)).pseudonymized).not.toContain(secret);
  for (const text of HARMLESS) expect((await pseudonymizeByPattern(text)).pseudonymized).toBe(text);
});

test("names, firms and places are replaced, and come back in the answer", async () => {
  const hub = installEntityModel();
  const text = "Johnson? My name is John, I work at Acme in London. John, 123-45-6789";
  const [first, second] = await Promise.all([redactLocallyFailClosed(text), redactLocallyFailClosed("John")]);
  expect(withoutNumbers(first.pseudonymized)).toBe(
    "Johnson? My name is [PERSON], I work at [ORG] in [LOC]. [PERSON], [SSN]",
  );
  // Four entries for five replacements: John stands there twice under one placeholder, beside
  // Acme, London and the number.
  expect(first.reversalMap.size).toBe(4);
  // Without a common map, the John of the other call gets a placeholder that the first map can't
  // resolve.
  expect(first.reversalMap.has(second.pseudonymized)).toBe(false);
  expect(restorePseudonyms(first.pseudonymized, first.reversalMap)).toBe(text);
  // Both calls wanted the model at the same time and shared one load.
  expect(hub.loads).toBe(1);
});

test("no part of a name is left where the model knows only some pieces of it", async () => {
  installEntityModel();
  // The last piece is unknown in the one, and the first in the other.
  expect(await sendPrivately("My name is Johnsen, I work at Acme")).toBe(
    "My name is [PERSON], I work at [ORG]",
  );
  expect(await sendPrivately("Is Myhn in London")).toBe("Is [PERSON] in [LOC]");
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
  // The spy sits on the prototype to catch every session, and still lets the real run happen.
  const run = vi.spyOn((InferenceSession as unknown as { prototype: InferenceSession }).prototype, "run");
  onTestFinished(() => run.mockRestore());
  // The two pieces of the first name stand on either side of the first window's edge.
  const text = `${"is ".repeat(509)}John ${"work ".repeat(1_500)}John`;
  expect(await sendPrivately(text)).toBe(text.replaceAll("John", "[PERSON]"));
  const lengths = run.mock.calls.map(([feeds]) => (feeds.input_ids as Tensor).size);
  // Exactly 512 shows that a window was filled to the limit and that none went beyond it.
  expect(Math.max(...lengths)).toBe(512);
});

test("without the model private mode fails and tries again; the patterns alone never load it", async () => {
  const hub = installEntityModel();
  hub.reachable = false;
  expect(withoutNumbers((await pseudonymizeByPattern("John, a@x.org")).pseudonymized)).toBe("John, [EMAIL]");
  expect(await runNerIfLoaded("John")).toBeUndefined();
  expect(hub.loads).toBe(0);
  // The call must reject instead of handing back a text that was only partly redacted.
  await expect(sendPrivately("John")).rejects.toMatchObject({
    code: "PRIVACY_REDACTION_FAILED",
    message: "Local privacy redaction failed. Your message was NOT sent to protect your data.",
  });
  // `loadNerPipeline` forgets a load that failed, so the next call starts a new one and succeeds.
  hub.reachable = true;
  expect(await sendPrivately("John")).toBe("[PERSON]");
  expect(withoutNumbers((await pseudonymizeByPattern("John")).pseudonymized)).toBe("John");
});

test("where the line drops while the model is downloaded, the rest of it comes afterwards", async () => {
  installEntityModel();
  const hub = globalThis.fetch;
  const asked: (string | null)[] = [];
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    const response = await hub(...request);
    if (!String(request[0]).endsWith(".onnx")) return response;
    const file = new Uint8Array(await response.arrayBuffer());
    asked.push(new Headers(request[1]?.headers).get("range"));
    // The 206 matters: at any other good status `downloadFile` drops the 100 bytes it has and
    // takes the body for the whole file.
    if (asked.length > 1) return new Response(file.slice(100), { status: 206 });
    const pieces = [file.slice(0, 100)];
    // The error waits for a later pull, since an errored stream throws away what is still queued
    // and the first 100 bytes would never arrive.
    const pull = (stream: ReadableStreamDefaultController) => {
      const piece = pieces.pop();
      if (piece) stream.enqueue(piece);
      else stream.error(new TypeError("network error"));
    };
    return new Response(new ReadableStream({ pull }));
  });
  expect(await sendPrivately("John")).toBe("[PERSON]");
  // The first request has no range because nothing had come yet. The second asks from byte 100 on,
  // and there is no third.
  expect(asked).toEqual([null, "bytes=100-"]);
});

test("an original is put back as it is", () => {
  // The first original holds "$&", which a replacement string would expand, and the text of
  // another placeholder. Both must come out literally, so what was put back is not searched again.
  const originals = new Map([
    ["[ORG_001]", "$& [LOC_1000]"],
    ["[LOC_1000]", "Oslo"],
  ]);
  expect(restorePseudonyms("[ORG_001] in [LOC\\_1000], [LOC_003]", originals)).toBe(
    "$& [LOC_1000] in Oslo, [LOC_003]",
  );
});

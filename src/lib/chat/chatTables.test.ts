/*
 * Checks the chat's small pure rules as tables of input and expected result: which files a turn
 * takes, where a setting comes from, what a turn or file is estimated to cost, and how figures and
 * models are labelled. Only the settings test touches storage, which it fills before it reads. The
 * other tests hand all their input over as arguments, so their rows can be added or reordered
 * freely.
 */
import { expect, test } from "vitest";
import { MIB } from "#common/chat/attachmentLimits.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { isAllowedAttachment, selectAttachments } from "./attachments.ts";
import { toggleContextPin } from "./contextPins.ts";
import { resolveConversationSettings, writeConversationSettings } from "./conversationSettings.ts";
import { compactTokens, injectedTokensTooltip, meterCost } from "./formats.ts";
import { estimateFileTokens, estimateTurnCost } from "./modeCosts.ts";
import { contextLabel, latencyLabel, priceLabel } from "./modelLabels.ts";
import { currentModelLabel } from "./models.ts";

// The extension decides only where the type is vague: `app.ts` passes despite its video type,
// while `video/mp4` is refused outright. `Makefile` has no dot, so its whole name is taken for the
// extension and is not in the list.
test.each([
  ["notes.MD", "", true],
  ["photo.HEIC", "image/heic", true],
  ["a.yaml", "application/x-yaml", true],
  ["app.ts", "video/mp2t", true],
  ["app.rb", "application/x-ruby", true],
  ["model.R", "", true],
  ["paper.tex", "application/x-tex", true],
  ["clip.mp4", "video/mp4", false],
  ["data.bin", "application/octet-stream", false],
  ["Makefile", "", false],
])("%s of type %j is allowed: %s", (name, type, allowed) => {
  expect(isAllowedAttachment({ name, type })).toBe(allowed);
});

/**
 * The defaults pass every check, so a row names only what it is about. Size 1 matters, since 0
 * would be refused as empty.
 */
const file = (name: string, size = 1, type = "text/plain") => ({ name, size, type });

// A file refused for itself leaves the others accepted, but breaking a joint limit accepts none: 1
// + 5 files exceed 5, and 20 + 6 MiB exceed 25, so the tiny "c" is dropped too. Exactly 5 MiB
// still passes for a picture.
test.each([
  [[], [file("empty.txt", 0), file("good.txt")], 1, '"empty.txt" is empty (0 bytes), so it was not attached'],
  [
    [],
    [file("scan.pdf", 5 * MIB + 1, "application/pdf")],
    0,
    expect.stringContaining('"scan.pdf" is larger than 5 MB'),
  ],
  [[file("a")], [..."bcdef"].map((name) => file(name)), 0, "Too many files — max 5 total"],
  [
    [file("a", 20 * MIB)],
    [file("b", 6 * MIB), file("c")],
    0,
    'Size limit exceeded — "b" pushed total over 25 MB',
  ],
  [[], [file("photo.png", 5 * MIB, "image/png")], 1, null],
  [[], [file("IMG_4480.HEIC", 1, "")], 0, expect.stringMatching(/Save the picture as JPEG/)],
  [[], [file("fit.ipynb", 1, "")], 0, expect.stringMatching(/Export the notebook as a script/)],
])("a selection of files keeps to the limits (%#)", (attached, chosen, count, error) => {
  const selection = selectAttachments(attached, chosen);
  expect([selection.accepted.length, selection.error]).toEqual([count, error]);
});

test("a setting comes from the conversation, else from the chat defaults, and never from a broken value", () => {
  localStore.set("dw_context_strategy", "recent");
  localStore.set("dw_tone", "technical");
  localStore.set("dw_composer_privacy", "private");
  // "loud" is no privacy mode, so the chat default "private" is expected instead. Of the pins only
  // the text "x" stays, and the absent `excluded` becomes an empty list.
  localStore.set(
    "dw_cs_a",
    '{"composerPrivacy":"loud","lengthTarget":"brief","contextPins":{"pinned":[1,"x"]}}',
  );
  // Comes after the raw entry on purpose: "brief" must survive a write that names only the tone.
  writeConversationSettings("a", { tone: "casual" });
  expect(resolveConversationSettings("a")).toMatchObject({
    tone: "casual",
    lengthTarget: "brief",
    contextStrategy: "recent",
    composerPrivacy: "private",
    contextPins: { pinned: ["x"], excluded: [] },
  });
});

// Pinning "a" takes it out of `excluded`; the same toggle again removes the pin without excluding
// it anew.
test("a source is never pinned and excluded at once", () => {
  const pinned = toggleContextPin({ pinned: [], excluded: ["a"] }, "a", "pinned");
  expect([pinned, toggleContextPin(pinned, "a", "pinned")]).toEqual([
    { pinned: ["a"], excluded: [] },
    { pinned: [], excluded: [] },
  ]);
});

// A debate costs four times a single turn and drift three times. "constructor" stands for an
// unknown mode whose name every plain object inherits; it must cost the same as a single turn.
test.each([
  ["single", 0.016584],
  ["debate", 0.066336],
  ["drift", 0.049752],
  ["constructor", 0.016584],
])("a turn in %s is estimated at $%f", (mode, usd) => {
  expect(estimateTurnCost("x".repeat(400), mode, 2048)).toBeCloseTo(usd, 9);
});

// The labels are made while the table is built, so a call that throws fails the whole file rather
// than its row. The first model row expects no note about the last reply, although the served name
// differs in case, prefix and date.
test.each([
  [priceLabel({ input_per_mtok: 0.15, output_per_mtok: 3 }), "$0.15/$3"],
  [contextLabel(1_048_576), "1.0M"],
  [contextLabel(2_000_000), "2M"],
  [latencyLabel(999.6), "1000 ms"],
  [meterCost(0.00456), "$0.0046"],
  [compactTokens(1000), "1.0k"],
  [
    injectedTokensTooltip({ memory_tokens: 1200, persona_tokens: 80 }),
    "Injected by the engine: memory 1.2k · persona 80",
  ],
  [
    currentModelLabel({ modelPin: "anthropic:sonnet", lastServedModel: "Sonnet-2026-01-31" }),
    "anthropic:sonnet",
  ],
  [
    currentModelLabel({ modelPin: "anthropic:sonnet", lastServedModel: "anthropic:haiku" }),
    "anthropic:sonnet (last reply used anthropic:haiku)",
  ],
])("%s reads %s", (text, expected) => expect(text).toBe(expected));

// A page counts 1,500 tokens: three make 4,500, without the `/Type/Pages` node as a fourth, and
// `/N 40` makes 60,000. Where no page can be found, one is assumed.
test.each([
  ["<</Type/Pages/Count 3>> <</Type /Page>> <</Type/Page/Parent 2 0 R>> <</Type/Page>>", 4_500],
  ["<</Linearized 1/L 90000/H[ 700 150]/O 12/E 60000/N 40/T 89000>>", 60_000],
  ["a program has packed them all", 1_500],
])("a PDF is expected to cost as much as its pages: %s", (content, tokens) => {
  const pdf = { name: "lease.pdf", size: 90_000, type: "application/pdf" };
  const dataUrl = `data:application/pdf;base64,${btoa(content)}`;
  expect(estimateFileTokens([{ ...pdf, dataUrl }])).toBe(tokens);
  expect(estimateFileTokens([pdf]), "after a reload its content is gone").toBe(1_500);
});

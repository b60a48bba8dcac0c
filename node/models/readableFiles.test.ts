/*
 * Checks how `fitFiles` divides a question's files between those sent as they are and those whose
 * text is put before the question. Each test calls it directly and looks at the returned
 * `content`, the returned `files` or both, so no model is asked.
 */
import { expect, test } from "vitest";
import { fitFiles } from "./readableFiles.ts";

test("a model without room for a long PDF's pages reads its text", () => {
  const read = (modelId: string, letters: number) => {
    const file = { name: "report.pdf", mediaType: "application/pdf", base64: "", text: "x".repeat(letters) };
    const { content, files } = fitFiles({ vendor: "anthropic", modelId }, "Sum it up", [file]);
    return [content.includes("report.pdf"), files.length];
  };
  // It reads 200,000 tokens, and the other one a million.
  const small = "claude-haiku-4-5";
  // A PDF's name shows up in `content` only when its text replaces it. For the small window that
  // takes an estimate above 50,000 tokens, as pages count four times their text, yet below
  // 100,000, half the window.
  expect([read(small, 40_000), read(small, 300_000), read("claude-sonnet-5-5", 300_000)]).toEqual([
    [false, 1],
    [true, 0],
    [false, 1],
  ]);
});

test("Claude takes only so many pages with a question, so the text of many slides goes in their place", () => {
  const countSent = (modelId: string, ...pageCounts: number[]) => {
    const slides = { name: "slides.pdf", mediaType: "application/pdf", base64: "", text: "Osmosis" };
    const files = pageCounts.map((pageCount) => ({ ...slides, pageCount }));
    return fitFiles({ vendor: "anthropic", modelId }, "Sum it up", files).files.length;
  };
  // 40 + 60 is exactly the 100 pages allowed and still passes. 120 is too many, and then every PDF
  // with text gives up its pages, not just the last.
  expect([
    countSent("claude-haiku-4-5", 40, 60),
    countSent("claude-haiku-4-5", 40, 40, 40),
    countSent("claude-sonnet-5-5", 40, 40, 40),
  ]).toEqual([2, 0, 3]);
});

test("a detail that is hidden in the question is not taken for one that the file lacks", () => {
  const bill = { name: "bill.jpg", mediaType: "image/jpeg", base64: "" };
  const read = (asked: string) =>
    fitFiles({ vendor: "anthropic", modelId: "claude-sonnet-5-5" }, asked, [bill]).content;
  expect(read("How long did I call [PHONE_001]?")).toMatch(
    /^\(\[PHONE_001\] .*hidden from you.*\n\nHow long did I call \[PHONE_001\]\?$/,
  );
  // Without a placeholder in the question no note is added, though the picture is sent.
  expect(read("How long did I call Kim?")).toBe("How long did I call Kim?");
  // An earlier photo goes along with questions that have nothing to do with it.
  expect(read("Write to [EMAIL_001].")).toMatch(/Where the question is about what stands there, .*\n\nWrite/);
});

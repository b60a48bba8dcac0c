/** What becomes of a question's files before it is asked. */
import { expect, test } from "vitest";
import { nameAsInPdfs } from "./attachments.ts";

test("only the first of many hidden details are looked for in a long PDF: everybody waits for that", () => {
  const phone = "+44 7700 900456";
  const text = phone.padEnd(1_000_000, " geese");
  // The tokens run from [PHONE_100] to [PHONE_199], so the last one has index 99.
  const tokens = Array.from({ length: 100 }, (_, at) => `[PHONE_${at + 100}]`);
  const { prompt, standIns } = nameAsInPdfs({
    accountId: "ada",
    purpose: "chat",
    conversationId: undefined,
    prompt: `${tokens[0]} or ${tokens[99]}?`,
    standIns: Object.fromEntries(tokens.map((token) => [token, phone])),
    mediaFiles: [{ name: "a.pdf", mediaType: "application/pdf", base64: "", text }],
  });
  expect(prompt).toBe(`${phone} or [PHONE_199]?`);
  expect(standIns).toHaveProperty(["[PHONE_199]"], phone);
});

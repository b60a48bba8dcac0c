/*
 * Renders the public page of a shared answer against a test service and reads what a visitor would
 * see. One test stores a receipt through an account and checks that its Markdown arrives as
 * elements; the other makes the service fail and checks the text. The service has to run before
 * the page is rendered, because the page fetches at once.
 */
import { screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { ShareReceiptPage } from "./ShareReceiptPage.tsx";

test("a shared answer is set as in the chat that it comes from", async () => {
  const { account } = await startTestService();
  const receipt = {
    privacy_mode: "smart",
    prompt: "Which flour?",
    synthesized_answer: "Take **rye**.",
    council_responses: [{ vendor: "openai", content: "- spelt" }],
  };
  const { share_id } = (await account.post("/v1/shares/receipt", receipt)).body;
  renderPage(<ShareReceiptPage />, { at: `/shared/${share_id}`, path: "/shared/:shareId" });
  expect((await screen.findByText("rye")).tagName).toBe("STRONG");
  expect(screen.getByText("spelt").tagName).toBe("LI");
});

test.each([
  [404, /^This shared answer was not found/],
  [503, /^This can't be loaded right now/],
])("only a share that is gone is called so (%i)", async (status, text) => {
  const service = await startTestService();
  // A 404 comes back as a normal reply and ends in the page's own text, whereas fetchShare turns a
  // 503 into a refusal with its own message.
  service.fail("GET /v1/shares/receipt/abcdefgh", status);
  renderPage(<ShareReceiptPage />, { at: "/shared/abcdefgh", path: "/shared/:shareId" });
  await screen.findByText(text);
});

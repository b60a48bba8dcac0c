/** A new user with a model on their own computer and no vendor's key: the first question, with nothing to pay. */
import { expect, test } from "./fixtures.ts";
import { createFirstAccount, sendOnWeb } from "./steps.ts";

test("with a local model and no key, the first question has its answer, which costs nothing", async ({
  page,
  vendors,
  step,
}) => {
  vendors.localModels.push({ name: "llama3.2:3b" });
  await createFirstAccount(page);
  await step("the answer names the local model and costs nothing", page, async () => {
    await sendOnWeb(page, "Where do the grey geese go? [[say: To the marshes.]]");
    await expect(page.getByText("To the marshes.", { exact: true })).toBeVisible();
    await expect(page.getByText(/^Answered by/)).toContainText("llama3.2");
    expect(vendors.questions.map(({ protocol }) => protocol)).toEqual(["ollama"]);
  });
});

/*
 * Checks on the review page that an estimate is marked as outdated once its text is edited.
 */
import { screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Review from "../../Review.tsx";

test("an estimate is not taken for that of a text which has changed since", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  renderPage(<Review />);
  const field = screen.getByLabelText("Text to review");
  await userEvent.type(field, "parse(input)");
  await press("Estimate cost");
  await screen.findByText(/est\.$/);
  // The note must be missing before the edit, or finding it afterwards would prove nothing about
  // the edit.
  expect(screen.queryByText(/has changed since/)).toBeNull();
  await userEvent.type(field, ", and much more");
  screen.getByText(/has changed since/);
});

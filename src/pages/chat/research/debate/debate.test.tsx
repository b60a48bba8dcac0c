import { screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Debate from "../../Debate.tsx";

test("what a debate may cost stands there before it begins, and follows its settings", async () => {
  await startTestService();
  renderPage(<Debate />);
  const price = () => screen.getByText(/^Estimated cost/).textContent;
  expect(price()).toBe("Estimated cost: up to ~16× a single call");
  await press("Policy");
  expect(price()).toBe("Estimated cost: up to ~10× a single call");
});

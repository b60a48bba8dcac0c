/*
 * Runs the debate page against a test service and checks what follows from its settings: the cost
 * estimate, and the offer to compare a debate with its raw counterpart.
 */
import { screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Debate from "../../Debate.tsx";

test("what a debate may cost stands there before it begins, and follows its settings", async () => {
  await startTestService();
  renderPage(<Debate />);
  const price = () => screen.getByText(/^Estimated cost/).textContent;
  // Agrees with `countAnswers` for auto: three seats times five rounds, and the verdict, are 16.
  // For policy it is three times three and one, so 10.
  expect(price()).toBe("Estimated cost: up to ~16× a single call");
  await press("Policy");
  expect(price()).toBe("Estimated cost: up to ~10× a single call");
});

test("a debate that was held without context is not set beside another one as if it had some", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai", "google");
  renderPage(<Debate />);
  const compare = { name: "Compare with raw mode" };
  await userEvent.type(screen.getByLabelText("Question"), "Geese or ducks?");
  await press("Debate");
  await screen.findByRole("button", compare);
  await press(/^Raw mode/, "switch");
  // Held so that "Stop" is sure to be seen. Without that, the "Debate" button awaited below could
  // be the one from before the press.
  const goOn = service.hold("POST /v1/devezezaze/debate");
  await press("Debate");
  await screen.findByRole("button", { name: "Stop" });
  goOn();
  await screen.findByRole("button", { name: "Debate" });
  expect(screen.queryByRole("button", compare)).toBeNull();
});

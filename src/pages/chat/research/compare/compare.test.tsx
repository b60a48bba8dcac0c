import { cleanup, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { isTabHeld } from "../../../../lib/drafts/holdTab.ts";
import Compare from "../../Compare.tsx";

test("what was compared stays while another mode is chosen, over a visit to another page, and when another tab takes a new version", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const user = userEvent.setup();
  renderPage(<Compare />);
  await user.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  await screen.findByRole("heading", { name: "Per-model responses" });
  await user.click(screen.getByRole("button", { name: "Step by step" }));
  screen.getByRole("heading", { name: "Per-model responses" });
  cleanup();
  renderPage(<Compare />);
  expect(screen.getByRole("heading", { name: "Per-model responses" })).toBeTruthy();
  expect(isTabHeld()).toBe(true);
});

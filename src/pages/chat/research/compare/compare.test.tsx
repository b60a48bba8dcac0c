import { cleanup, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { isSaveUnderway, isTabHeld } from "../../../../lib/drafts/holdTab.ts";
import Compare from "../../Compare.tsx";

test("what was compared stays: in another mode, over a visit to another page or a new version, and when the next run fails", async () => {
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

  service.fail("POST /v1/research");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  await screen.findByRole("alert");
  screen.getByRole("heading", { name: "Per-model responses" });
});

test("a run goes on behind another page, and whoever comes back finds it under way", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const user = userEvent.setup();
  renderPage(<Compare />);
  await user.type(screen.getByLabelText("Prompt"), "Which is taller?");
  const goOn = service.hold("POST /v1/research");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(mayClose(), "what is paid for ends with the tab").toBe(false);
  expect(isSaveUnderway(), "a sign-out ends it, and need not wait").toBe(false);
  cleanup();
  renderPage(<Compare />);
  await screen.findByRole("button", { name: "Stop" });
  goOn();
  await screen.findByRole("heading", { name: "Per-model responses" });
});

import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, it } from "vitest";
import { createBugReports } from "../../../platform/cloud/services/bugReports.ts";
import { renderPage, startTestService, type TestService } from "../../../tests/testService.tsx";
import AskWidget from "./AskWidget.tsx";
import { readBugQueue } from "./bugQueue.ts";

let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

const press = (name: string, role = "button") => userEvent.click(screen.getByRole(role, { name }));
const ask = (question: string) => userEvent.type(screen.getByRole("textbox", { name: "Question" }), `${question}{Enter}`);
const describeBug = (text: string) => userEvent.type(screen.getByRole("textbox", { name: "What happened" }), text);
const storedReports = () => service.cloud.use(createBugReports).listLatest().map(({ report }) => report);

async function openWidget() {
  const page = renderPage(<AskWidget />, { at: "/app/projects" });
  await press("Ask Corvane");
  return page;
}

it("answers from its own copy of the articles when the service fails", async () => {
  service.fail("POST /v1/public/docs-chat");
  await openWidget();
  await ask("API keys");
  await screen.findByText("local-docs-fallback");
  expect(screen.getByRole("link", { name: "Bringing your own API keys →" }).getAttribute("href")).toBe("/app/help/byok-setup");
});

it.each([
  [429, /You've reached the limit/],
  [500, /Chat temporarily unavailable/],
])("explains a %d for a question about the user's data", async (status, text) => {
  service.fail("POST /v1/private/data-chat", status);
  await openWidget();
  await press("My data", "tab");
  await ask("Spend?");
  await screen.findByText(text);
  screen.getByText("Spend?");
});

it("sends the conversation with a report only when asked to", async () => {
  await openWidget();
  await ask("Where are my keys?");
  await screen.findByRole("button", { name: "Helpful" });
  await press("Report bug", "tab");
  await press("Report bug", "tab");
  for (const includesConversation of [false, true]) {
    await describeBug("It broke.");
    if (includesConversation) await press("Include my last conversation with this report", "checkbox");
    await press("Send report");
    await expect.poll(() => storedReports().length).toBe(includesConversation ? 2 : 1);
    await screen.findByText("Report sent. Thank you.");
  }
  const [second, first] = storedReports();
  expect(first?.context).toBeUndefined();
  expect(second?.context?.messages[0]).toEqual({ role: "user", content: "Where are my keys?" });
  expect(second?.diagnostics).toMatchObject({ route: "/app/projects", surface: "help-widget" });
});

it("queues the newest five reports that fail, each once, and sends them at the next start", async () => {
  const mend = service.fail("POST /v1/feedback/bug");
  const { unmount } = await openWidget();
  await press("Report bug", "tab");
  for (const more of ["1", "2", "3", "4", "5", "6", ""]) {
    if (more) await describeBug(more);
    await press("Send report");
    await screen.findByRole("alert");
  }
  unmount();
  mend();
  await openWidget();
  await expect.poll(() => readBugQueue(service.account.id)).toEqual([]);
  expect(storedReports().map(({ happened }) => happened)).toEqual(["12", "123", "1234", "12345", "123456"]);
});

it("stays away for the session once dismissed", async () => {
  const { unmount } = await openWidget();
  await press("Dismiss Ask Corvane");
  unmount();
  expect(renderPage(<AskWidget />).container.textContent).toBe("");
});

/*
 * Uses the widget as a user would, against a service that each test starts for itself. The helpers
 * find controls by role and name and share the `service` variable, so it has to be set before the
 * page is rendered. What happened is checked on both sides: on the screen, and in what reached the
 * vendor or the stored reports. The model name beside an answer tells which way it was made.
 */
import { fireEvent, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createBugReports } from "#service/services/bugReports.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import AskWidget from "./AskWidget.tsx";
import { flushBugQueue, readBugQueue } from "./bugQueue.ts";

let service: TestService;

const press = (name: string, role = "button") => userEvent.click(screen.getByRole(role, { name }));
const ask = (question: string) =>
  userEvent.type(screen.getByRole("textbox", { name: "Question" }), `${question}{Enter}`);
const describeBug = (text: string) =>
  userEvent.type(screen.getByRole("textbox", { name: "What happened" }), text);
/**
 * Reads the reports from the service's own store, so a report counts only when it has really
 * arrived there.
 */
const storedReports = () =>
  service.cloud
    .use(createBugReports)
    .listLatest()
    .map(({ report }) => report);

async function openWidget() {
  const page = renderPage(<AskWidget />, { at: "/app/projects" });
  await press("Ask Corvane");
  return page;
}

// Three questions take three ways: the model answers the first, the second makes the vendor fail,
// and the third is asked in private mode. The last two are answered with quoted articles.
it("lets a model answer from the articles where there is a key, and quotes them in private mode or when it fails", async () => {
  service = await startTestService({ env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY } });
  service.vendors.answerNext("Nadie la puede cambiar por ti, pero sí con un código.");
  await openWidget();
  await ask("I forgot my passphrase, says bo@example.org");
  // A screen reader chooses its voice by it.
  expect((await screen.findByText(/^Nadie la puede/)).lang).toBe("es");
  // `getByRole` throws when nothing matches, so the bare call is a check in itself.
  screen.getByRole("link", { name: "Common issues →" });
  const sent = JSON.stringify(service.vendors.questions[0]?.body);
  // The article's passage must reach the vendor, and the address typed into the question must not.
  expect([sent.includes("Use a recovery code"), sent.includes("bo@example.org")]).toEqual([true, false]);

  // Typed, two brackets give one.
  await ask("budget [[[[refuse 500]]");
  await screen.findByText("help-articles");
  // Counted after the failed question, so an equal count at the end shows that the private one
  // never went to the vendor.
  const asked = service.vendors.questions.length;
  sessionStorage.setItem("dw_active_privacy", "private");
  await ask("budget");
  // The second question has left one such label already, so only a count of two proves the new
  // answer; `findByText` would also reject two matches.
  await expect.poll(() => screen.getAllByText("help-articles")).toHaveLength(2);
  expect(service.vendors.questions).toHaveLength(asked);
});

// The failure is that of the whole endpoint, so the answer and its link have to come from the
// browser's side.
it("answers from its own copy of the articles when the service fails", async () => {
  service = await startTestService();
  service.fail("POST /v1/public/docs-chat");
  await openWidget();
  await ask("API keys");
  await screen.findByText("local-docs-fallback");
  expect(screen.getByRole("link", { name: "Bringing your own API keys →" }).getAttribute("href")).toBe(
    "/app/help/byok-setup",
  );
});

it.each([
  [429, /You've reached the limit/],
  [500, /Chat temporarily unavailable/],
])("explains a %d for a question about the user's data, which can be asked again", async (status, text) => {
  service = await startTestService();
  service.fail("POST /v1/private/data-chat", status);
  await openWidget();
  await press("My data", "tab");
  await ask("Spend?");
  await screen.findByText(text);
  // The question is back in the field after the failure, ready to be sent again without typing.
  screen.getByDisplayValue("Spend?");
});

it("closes on Escape, unless that takes back a word that an input method is composing", async () => {
  service = await startTestService();
  await openWidget();
  const field = screen.getByRole("textbox", { name: "Question" });
  // During a composition Escape belongs to the input method, so the panel and its field must stay
  // in the document.
  fireEvent.keyDown(field, { key: "Escape", isComposing: true });
  expect(field.isConnected).toBe(true);
  fireEvent.keyDown(field, { key: "Escape" });
  expect(field.isConnected).toBe(false);
});

it("sends the conversation with a report only when asked to", async () => {
  service = await startTestService();
  await openWidget();
  await ask("Where are my keys?");
  // The rating belongs to an answer, so waiting for it makes sure that the exchange is complete
  // before the tab changes.
  await screen.findByRole("button", { name: "Helpful" });
  // The first switch to the report keeps the conversation and empties the list. The later switches
  // find no messages and must not replace what was kept with nothing.
  for (const tab of ["Report bug", "Report bug", "Docs", "Report bug"]) await press(tab, "tab");
  for (const includesConversation of [false, true]) {
    await describeBug("It broke.");
    if (includesConversation) await press("Include my last conversation with this report", "checkbox");
    await press("Send report");
    await expect.poll(() => storedReports().length).toBe(includesConversation ? 2 : 1);
    await screen.findByText("Report sent. Thank you.");
  }
  // The later report is listed first.
  const [second, first] = storedReports();
  expect(first?.context).toBeUndefined();
  expect(second?.context?.messages[0]).toEqual({ role: "user", content: "Where are my keys?" });
  expect(second?.diagnostics).toMatchObject({ route: "/app/projects", surface: "help-widget" });
});

it("queues the newest five reports that fail, each once, and sends them at the next start", async () => {
  service = await startTestService();
  const mend = service.fail("POST /v1/feedback/bug");
  const { unmount } = await openWidget();
  await press("Report bug", "tab");
  // A failed report keeps its text, so typing adds to it: "1", "12" and so on up to "123456". The
  // empty last round sends "123456" a second time. Seven attempts thus make six different reports,
  // of which the queue drops the oldest, "1".
  for (const more of ["1", "2", "3", "4", "5", "6", ""]) {
    if (more) await describeBug(more);
    await press("Send report");
    await screen.findByRole("alert");
  }
  unmount();
  // The service works again before the queue is flushed, which stands for the next start of the
  // app.
  mend();
  await flushBugQueue(service.account.id);
  expect(readBugQueue(service.account.id)).toEqual([]);
  expect(storedReports().map(({ happened }) => happened)).toEqual(["12", "123", "1234", "12345", "123456"]);
});

it("stays away for the session once dismissed", async () => {
  service = await startTestService();
  const { unmount } = await openWidget();
  await press("Dismiss Ask Corvane");
  // Mounting the widget anew proves that the dismissal comes from the session storage and not from
  // the component's state.
  unmount();
  expect(renderPage(<AskWidget />).container.textContent).toBe("");
});

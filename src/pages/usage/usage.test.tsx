/** The usage pages against the real service. */
import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { bookCall } from "#service/areas/usage/testing/calls.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import type { NewCall } from "#service/services/ledger/calls.ts";
import { register } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import Activity from "./Activity.tsx";
import Analytics from "./Analytics.tsx";
import BudgetDashboard from "./BudgetDashboard.tsx";
import BudgetSettings from "./BudgetSettings.tsx";
import { DEFAULT_BUDGET_RULE, validateBudgetRule } from "./budgets/ruleForm.ts";
import { toEmbedUrl } from "./community/ContributorUpdates.tsx";
import { leaderboardVendor } from "./community/leaderboard.ts";
import Dashboard from "./Dashboard.tsx";
import { groupTraceEventsByDay } from "./events/traceDays.ts";
import Reports from "./Reports.tsx";
import SpendDashboard from "./SpendDashboard.tsx";

/**
 * Renders whole pages against a service started for each test and checks what a reader would see,
 * at times also what the service has stored. The tests book their calls before they render, as a
 * page shows what its load found. A failure is set up with service.fail, which returns the
 * function that ends it again. The last test renders nothing and checks plain functions.
 */
let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Reads `service` at the time of the call, since it is still unset while the module loads. The
 * result of bookCall is passed on, and one test below uses it as the call's id.
 */
const book = (fields: Partial<NewCall> = {}) => bookCall(service.cloud, service.account.id, fields);
/**
 * Skips the header row but keeps a total row, which is why some of the expected lists end in
 * "Total".
 */
const firstCells = (table: string) =>
  within(screen.getByRole("table", { name: table }))
    .getAllByRole("row")
    .slice(1)
    .map((row) => row.firstElementChild?.textContent);

test("costs sort, come from memory for a minute, and never show the last account's money", async () => {
  book({ costUsd: 3 });
  book({ vendor: "mistral", costUsd: 1 });
  book({ vendor: "mistral", costUsd: 1 });
  const { unmount } = renderPage(<SpendDashboard />);
  await screen.findAllByText("$5.0000");
  // By cost OpenAI leads with 3 against 1 + 1 = 2. By number of calls, below, Mistral leads with 2
  // against 1. The total stays last in both orders.
  expect(firstCells("Breakdown")).toEqual(["OpenAI", "Mistral", "Total"]);
  await press(/^Calls/);
  expect(firstCells("Breakdown")).toEqual(["Mistral", "OpenAI", "Total"]);
  await press("Stack by vendor");
  // getByRole throws if nothing matches, so the lookup is itself the check that stacking gave
  // Mistral a column.
  within(screen.getByRole("table", { name: "Cost over time" })).getByRole("columnheader", {
    name: "Mistral",
  });

  await press("7d");
  await waitFor(() => expect(firstCells("Cost over time")).toHaveLength(7));
  await press("30d");
  await waitFor(() => expect(firstCells("Cost over time")).toHaveLength(30));
  // One request for the thirty days shown at first and one for the seven. The return to thirty
  // days must not add a third.
  expect(service.requests.filter((request) => request === "GET /v1/finops/breakdown")).toHaveLength(2);

  // Only the page and the account change, so whatever the pages remember in memory is still there.
  // The second account has no calls and must see the empty text, not the $5 of the first.
  unmount();
  await service.signInAs(await register(service.cloud, "ben@example.org"));
  renderPage(<SpendDashboard />);
  await screen.findByText("No data for this period");
});

test("the stack is named after the breakdown and as high as the cost, however many values there are", async () => {
  // Nine models costing $1 to $9 are more than the chart has layers for. The six dearest keep
  // their own and the rest become "Other" with 1 + 2 + 3 = 6. Without that layer the stack would
  // reach 39 instead of 45.
  for (let n = 1; n <= 9; n += 1) book({ modelId: `model-${n}`, costUsd: n });
  renderPage(<SpendDashboard />);
  await press("Model");
  await press("Stack by model");
  const table = await screen.findByRole("table", { name: "Cost over time" });
  await within(table).findByRole("columnheader", { name: "Other" });
  const today = within(table).getByRole("row", { name: /so far/ });
  const layers = within(today).getAllByRole("cell");
  // Compares the whole list, so it also fixes the order: dearest first, "Other" last.
  expect(layers.map((cell) => cell.textContent)).toEqual(
    [9, 8, 7, 6, 5, 4, 1 + 2 + 3].map((cost) => `$${cost}.0000`),
  );
});

test("the cost of this month is no estimate for the calls of an earlier one", async () => {
  book({ costUsd: 3 });
  // Sixty days back lies in an earlier month on any date, yet within the 90 days picked below. The
  // sum 3 + 1 = 4 thus contains an estimate and reads "about", while this month's 3 does not.
  book({ costUsd: 1, isPriceUnknown: true, at: service.cloud.clock.now - 60 * DAY_MS });
  renderPage(<SpendDashboard />);
  await press("90d");
  await screen.findAllByText("about $4.0000");
  // A string has to match the whole text of an element, so an added word would fail here.
  screen.getByText("spent this month");
});

test("a budget rule is made, switched off and deleted; a refused one keeps its form", async () => {
  renderPage(<BudgetSettings />);
  await press("Add rule");
  await press("Create rule");
  await screen.findByText("Quota USD is required for this metric.");
  await userEvent.type(screen.getByLabelText("Quota USD"), "10");
  // Makes the next attempt fail. Nothing is typed between that attempt and the last one, so the
  // $10.00 at the end proves that the form kept its input.
  const mend = service.fail("POST /v1/finops/budgets");
  await press("Create rule");
  await screen.findByText("A server error occurred. Please try again in a moment.");
  mend();
  await press("Create rule");
  await screen.findByText("$10.00");
  // The button is named after the present state, so pressing "Enabled" switches the rule off.
  await press("Enabled");
  await screen.findByRole("button", { name: "Disabled" });
  // Asks the service too: with its only rule switched off, the account has no hard limit.
  expect((await service.account.get("/v1/budget/state")).body.hard_limit).toBeNull();
  await press("Delete");
  // The button in the table has only opened the question. The one outside any table confirms it.
  await userEvent.click(
    screen
      .getAllByRole("button", { name: "Delete" })
      .find((button) => !button.closest("table")) as HTMLElement,
  );
  await screen.findByText("No budget rules yet. Add one to start tracking spend.");
});

test("what is typed into a budget rule opens its form again, until it is saved or cancelled", async () => {
  const rule = { scope: "daily", metric: "cost_usd", warn_pct: 80, hard_pct: 100, quota_usd: 5 };
  const path = "/v1/finops/budgets";
  const { id } = (await service.account.post(path, { ...rule, notify_email: false, notify_inapp: true })).body
    .rule;
  const first = renderPage(<BudgetSettings />);
  await press("Edit");
  // The field already holds the stored 5 and typing appends to it, which makes 50. After the page
  // is left and opened again, a lost draft would show up as 5.
  await userEvent.type(await screen.findByLabelText("Quota USD"), "0");
  first.unmount();
  renderPage(<BudgetSettings />);
  expect(await screen.findByLabelText("Quota USD")).toHaveProperty("value", "50");

  const { rules } = (await service.account.get(path)).body;
  // Changes the stored rule while the form is open, so that saving meets a version the form has
  // not seen. "Keep mine" must then let the typed 50 win over the 7.
  await service.account.put(`${path}/${id}`, { ...rules[0], quota_usd: 7 });
  await press("Save changes");
  await press("Keep mine");
  await screen.findByText("$50.00");
  expect(screen.queryByLabelText("Quota USD")).toBeNull();

  // Unlike leaving the page, cancelling throws the draft away, so the next new form starts empty.
  await press("Add rule");
  await userEvent.type(screen.getByLabelText("Quota USD"), "3");
  await press("Cancel");
  await press("Add rule");
  expect(screen.getByLabelText("Quota USD")).toHaveProperty("value", "");
});

test("the spending limits on the page are those that are stored, also after a change elsewhere", async () => {
  const path = "/v1/account/spend-limits";
  await service.account.put(path, { per_day_usd: 5 });
  renderPage(<BudgetSettings />);
  const day = await screen.findByLabelText("Per day, in US dollars");
  // Made after the page has loaded, so the form knows nothing of it. This request names no daily
  // limit, and the empty field expected below shows that it replaces the stored limits as a whole.
  await service.account.put(path, { per_month_usd: 20 });
  await userEvent.clear(day);
  await userEvent.type(day, "7");
  await press("Save limits");
  await press("Use the other");
  // Checks the element found at the start instead of looking it up again, so the field itself must
  // take over the stored value.
  await waitFor(() => expect(day).toHaveProperty("value", ""));
  expect(screen.getByLabelText("Per month, in US dollars")).toHaveProperty("value", "20");
});

test("a limit that was typed and not saved says so, also at the next visit", async () => {
  const { unmount } = renderPage(<BudgetSettings />);
  // A function, because the second render creates a new field and the old element is gone by then.
  const findDay = () => screen.findByLabelText("Per day, in US dollars");
  await userEvent.type(await findDay(), "5");
  unmount();
  renderPage(<BudgetSettings />);
  const day = await findDay();
  expect(day).toHaveProperty("value", "5");
  screen.getByText("Not saved yet.");
  // Nothing is stored yet, so an empty field equals the stored state and the notice has to vanish.
  // The 7 differs from it again.
  await userEvent.clear(day);
  expect(screen.queryByText("Not saved yet.")).toBeNull();
  await userEvent.type(day, "7");
  screen.getByText("Not saved yet.");
  await press("Save limits");
  await waitFor(() => expect(screen.queryByText("Not saved yet.")).toBeNull());
  expect((await service.account.get("/v1/account/spend-limits")).body.per_day_usd).toBe(7);
});

test("a limit that can't be saved gets the focus, also where its fault stood there already", async () => {
  renderPage(<BudgetSettings />);
  const day = await screen.findByLabelText("Per day, in US dollars");
  await userEvent.type(day, "5 €");
  // Leaving the field brings up the fault before anything is saved. The focus must therefore move
  // on the press itself and not on the appearance of a new fault.
  await userEvent.tab();
  await screen.findByText(/^Amounts are in US dollars/);
  await press("Save limits");
  expect(document.activeElement).toBe(day);
});

test("the budget page says how tight the month is", async () => {
  await service.account.put("/v1/account/spend-limits", { per_month_usd: 10 });
  // $8.50 of $10 is 85 percent of the month's limit.
  book({ costUsd: 8.5 });
  renderPage(<BudgetDashboard />);
  await screen.findByText("Constrained");
  screen.getByText("$8.50 / $10");
});

test("the activity log filters, and the cheap calls include the free ones", async () => {
  // Two of the amounts lie below a cent and add up to 0.0053. The third is exactly one cent, so it
  // shows that the filter "< $0.01" leaves out its own bound.
  for (const costUsd of [0.0003, 0.005, 0.01]) book({ costUsd });
  renderPage(<Activity />);
  await screen.findByText("3 calls");
  await press(/^Cost:/);
  await press("< $0.01", "menuitemradio");
  await screen.findByText("$0.0053");
  // None of the calls was booked with redactions, so this second filter empties the list, and
  // clearing must lift both.
  await press("Redactions only");
  await screen.findByText("No matches for current filters.");
  await press("Clear filters");
  await screen.findByText("3 calls");
});

test("the activity log finds and saves what lies beyond its first page", async () => {
  // One call at $5 and 230 at one cent make 231 calls and 5 + 2.30 = $7.30. The page shows 200
  // rows at first, so count and sum must already cover calls that are not in the table.
  book({ vendor: "mistral", costUsd: 5, at: service.cloud.clock.now - DAY_MS });
  for (let n = 0; n < 230; n += 1) book({ costUsd: 0.01 });
  renderPage(<Activity />);
  await screen.findByText("231 calls");
  screen.getByText("$7.3000");
  expect(firstCells("Calls")).toHaveLength(200);
  await press("Load more");
  await waitFor(() => expect(firstCells("Calls")).toHaveLength(231));
  expect(screen.queryByRole("button", { name: "Load more" })).toBeNull();

  // Catches the Blob that the page hands to the browser for saving, so the file's content can be
  // read without a download.
  const saved = vi.spyOn(URL, "createObjectURL");
  await press("Export as JSON");
  await waitFor(() => expect(saved).toHaveBeenCalled());
  const [[file]] = saved.mock.calls as unknown as [[Blob]];
  expect(JSON.parse(await file.text()).rows).toHaveLength(231);

  await press(/^Vendor:/);
  await press("Mistral", "menuitemcheckbox");
  await screen.findByText("1 call");
  screen.getByText("$5.0000", { selector: ".report-toolbar .cost" });
});

test("the dashboard filters by vendor", async () => {
  book({ conversationId: "a", taskClass: "code.debug", costUsd: 3 });
  book({ conversationId: "b", taskClass: "translation", vendor: "anthropic", costUsd: 1 });
  renderPage(<Dashboard />);
  await userEvent.click(await screen.findByTitle("Click to filter to Anthropic"));
  screen.getByRole("heading", { name: "Most expensive — Anthropic" });
  expect(screen.queryByRole("link", { name: /code.debug/ })).toBeNull();
  // The last entry of the list is the current day. The filter narrows it to Anthropic's $1, while
  // the overall total below stays at 3 + 1 = $4.
  expect(screen.getByRole("list", { name: "Daily cost" }).lastChild?.textContent).toMatch(/\$1\.0000$/);
  screen.getByText("Total $4.0000");
});

test("a deleted conversation leads to what it cost", async () => {
  const { id } = service.account;
  const conversations = service.cloud.use(createConversations);
  for (const name of ["kept", "gone"])
    conversations.save(id, { id: name, title: name, tool: "corvane", encrypted: false, blob: "{}" });
  conversations.remove(id, "gone");
  // Covers the three cases: saved, saved and then removed, never saved. What the calls cost
  // outlives the conversation, so the last two link to the session's page, as there is no
  // conversation to open.
  for (const conversationId of ["kept", "gone", "never-saved"]) book({ conversationId });
  renderPage(<Dashboard />);
  const linkOf = async (name: RegExp) => (await screen.findByRole("link", { name })).getAttribute("href");
  expect(await linkOf(/kept/)).toBe("/app/conversation/kept");
  expect(await linkOf(/Deleted conversation/)).toBe("/app/session/gone");
  expect(await linkOf(/Not saved/)).toBe("/app/session/never-saved");
});

test("a tile's link opens the panel that explains its figure", async () => {
  book({ redactions: { "Email address": 2 } });
  renderPage(<Dashboard />);
  const tile = await screen.findByRole("link", { name: "View details: Details hidden" });
  // The link is relative and URL needs a full address, hence the made-up base; only the query is
  // used. Opening the second page with it checks that both pages mean the same panel by the same
  // name.
  const { search } = new URL(tile.getAttribute("href") ?? "", "http://localhost");
  renderPage(<Analytics />, { at: `/${search}` });
  await screen.findByRole("button", { name: /Personal info hidden\s*2/ });
});

// Each row gives a name, the page, the tab to press or "" for none, the request that fails, and
// the text of the empty state.
test.each([
  ["the dashboard", Dashboard, "", "GET /v1/analytics/summary", "No dashboard data yet"],
  ["the activity log", Activity, "", "GET /v1/analytics/activity", /No calls in this time range/],
  ["budget rules", BudgetSettings, "", "GET /v1/finops/budgets", /No budget rules yet/],
  ["monthly spend", Analytics, "Spend", "GET /v1/analytics/spend-breakdown", /No data yet/],
  ["cost insights", Reports, "Cost insights", "GET /v1/finops/reports/finops-insights", /No calls in/],
  ["the EU report", Reports, "EU Compliance", "GET /v1/reports/eu-compliance", /No vendor calls/],
])("a failed load of %s does not look like an empty one", async (_name, Page, tab, request, empty) => {
  // Has to come before the render, since the page starts loading as soon as it is shown.
  const mend = service.fail(request);
  renderPage(<Page />);
  if (tab) await press(tab, "tab");
  await screen.findByRole("alert");
  expect(screen.queryByText(empty)).toBeNull();
  mend();
  await press("Try again");
  // Also proves that the text is worded as the page words it. Otherwise its absence after the
  // failure would prove nothing.
  await screen.findByText(empty);
});

test("the report counts as mailed only when the service says so", async () => {
  const mend = service.fail("GET /v1/reports/usage");
  renderPage(<Reports />);
  await press("Breaches", "tab");
  await press("Email report");
  await screen.findByText("That did not work.");
  // Checked only once the error is on the page. Before the attempt has ended, the text would be
  // missing in any case.
  expect(screen.queryByText("Report sent to your email")).toBeNull();
  mend();
  await press("Email report");
  await screen.findByText("Report sent to your email");
});

test("resetting a task class erases what was learned", async () => {
  // The rating is written straight into the database, with the id that `book` returns. This one
  // rated call is the "1 trial" on the page.
  service.cloud.db
    .prepare("UPDATE calls SET rating = 5 WHERE id = ?")
    .run(book({ taskClass: "code/generate" }));
  renderPage(<Analytics />);
  await press("Learning", "tab");
  await screen.findByText("1 trial");
  await press("Reset");
  await screen.findByText("Corvane hasn't learned your preferences yet");
  // The service must have forgotten it as well; clearing the page alone would not pass.
  expect((await service.account.get("/v1/analytics/learning-state")).body.task_classes).toEqual([]);
});

test("the pages' own rules", () => {
  // Fills in the dollar quota, so each case shows its own fault and not a missing quota. The
  // metric "both" still fails, as it needs a token quota besides.
  const faultOf = (fields: object) =>
    validateBudgetRule({ ...DEFAULT_BUDGET_RULE, quota_usd: "1", ...fields });
  expect(
    [{ warn_pct: "" }, { warn_pct: "90", hard_pct: "80" }, { metric: "both" }, { warn_pct: "0.5" }].map(
      faultOf,
    ),
  ).toEqual([
    "Warn % must be between 1 and 100.",
    "Warn % must be ≤ Hard %.",
    "Quota tokens is required for this metric.",
    undefined,
  ]);
  // An id with a slash gives the part before it, and an empty id counts as "unknown" and not as
  // "Other".
  expect(["o3-mini", "openrouter/auto", "Claude-3", ""].map(leaderboardVendor)).toEqual([
    "OpenAI",
    "openrouter",
    "Other",
    "unknown",
  ]);
  expect(toEmbedUrl("https://video.example/share/1", "video.example")).toBe("https://video.example/embed/1");
  // The accepted address occurs here only inside the query. A search through the text would find
  // it, so the host itself has to be compared.
  expect(toEmbedUrl("https://evil.example/?https://video.example/share/1", "video.example")).toBeUndefined();
  const events = [{ occurred_at: "2026-03-19T23:30:00Z" }, {}, { occurred_at: "2026-03-20T00:10:00Z" }];
  // The two timed events are forty minutes apart, but midnight UTC lies between them, so they get
  // different headings. With the time fixed at 01:00 on the 20th, these are "Today" and
  // "Yesterday". The event without a time comes first, because "unknown" sorts above any digit in
  // descending order.
  const days = groupTraceEventsByDay(events, Date.parse("2026-03-20T01:00:00Z"));
  expect(days.map(({ heading }) => heading)).toEqual(["Unknown", "Today", "Yesterday"]);
});

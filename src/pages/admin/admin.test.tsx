/** The administrators' pages against the real service. */
import { createHash } from "node:crypto";
import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { bookCall } from "#service/areas/usage/testing/calls.ts";
import { createAccessRequests } from "#service/services/auth/accessRequests.ts";
import { createInvitations } from "#service/services/auth/invitations.ts";
import { newProof } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import AccessRequests from "./AccessRequests.tsx";
import AdminModeration from "./AdminModeration.tsx";
import AuditLog from "./AuditLog.tsx";
import { NO_AUDIT_FILTERS, toAuditFilters } from "./audit/AuditFilterBar.tsx";
import BudgetsAdmin from "./BudgetsAdmin.tsx";
import BugReports from "./BugReports.tsx";
import DlpAdmin from "./DlpAdmin.tsx";
import OperatorDashboard from "./OperatorDashboard.tsx";

/**
 * Replaced before each test, so a test must read it when it runs and not keep it from an earlier
 * one.
 */
let service: TestService;
// Every test gets a service of its own. The exact counts below rely on that, as calls or envelopes
// left by another test would change them.
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Waits until the document's tables hold exactly this many body rows, as rows arrive only after an
 * answer from the service. It counts over the whole document, so it suits a page with a single
 * table.
 */
const expectRows = (count: number) =>
  waitFor(() => expect(document.querySelectorAll("tbody tr")).toHaveLength(count));

// Walks through one visit to the audit log, and each step builds on the entries and filters left
// by the one before.
test("the audit log finds an old error, pages without doubles, and says when its chain is broken", async () => {
  const { cloud, account } = service;
  // The first call booked is the only error. With the newest first and 50 to a page, it lies
  // beyond the first page, so the filter below finds it only if the service searches the whole
  // log.
  for (let n = 0; n < 60; n += 1) bookCall(cloud, account.id, { status: n === 0 ? "error" : "ok" });
  renderPage(<AuditLog />);
  await expectRows(50);
  expect(screen.getAllByText("60")).toHaveLength(3);
  screen.getByText("50 of 60 calls to models, the newest first");
  // A new call arrives between two pages. If paging merely skipped 50 rows, everything would have
  // moved down by one and a row would come twice. Expected are the 50 rows shown and the 10 older
  // ones, so 60 and not 61.
  bookCall(cloud, account.id);
  await userEvent.click(screen.getByText("Load more"));
  await expectRows(60);
  await userEvent.selectOptions(screen.getByLabelText("Status"), "error");
  await expectRows(1);

  screen.getByText("1 of 1 calls to models, the newest first");
  // The totals cover all 61 calls, including the one booked in between, although the filtered list
  // holds only one.
  expect(screen.getAllByText("61")).toHaveLength(3);

  await press("Verify SHA-256 Chain");
  // The chain has 62 entries: the 61 booked calls and one more that the test did not book itself.
  await screen.findByText(/Hash Chain Verified \(62 entries\)/);
  // Changes an entry directly in the database and leaves its stored hash as it was, so the content
  // and the hash no longer agree. The count stays at 62, as no entry is added or removed.
  cloud.db.exec("UPDATE audit_events SET status = 'ok' WHERE id = 1");
  await press("Verify SHA-256 Chain");
  await screen.findByText(/The audit log's hash chain is broken. \(62 entries\)/);
  // Skips the first option and takes the value of the second. The default keeps the type a plain
  // string.
  const [, quarter = ""] = Array.from(
    (screen.getByLabelText("Quarter") as HTMLSelectElement).options,
    ({ value }) => value,
  );
  // The status filter is lifted first. Otherwise the quarter would be combined with "error" and
  // the total would not be 61.
  await userEvent.selectOptions(screen.getByLabelText("Status"), "");
  await userEvent.selectOptions(screen.getByLabelText("Quarter"), quarter);
  await screen.findByText(/of 61 calls to models/);
  expect((screen.getByLabelText("Quarter") as HTMLSelectElement).value).toBe(quarter);
  // A year of five digits is dropped from the filters instead of being sent to the service.
  expect(toAuditFilters({ ...NO_AUDIT_FILTERS, after: "20255-01-01T10:00" }).after).toBeUndefined();
});

test("an export of more entries than one answer holds is one file with all of them, and its hash", async () => {
  const { cloud, account } = service;
  bookCall(cloud, account.id);
  // Copies one booked entry 20,500 times. The copies get the ids 11 to 20,510, which leaves the
  // numbers up to 10 to real entries. Their hashes are copied too, so the rows form no valid
  // chain. That doesn't matter here, as only the hash of the exported file is checked.
  cloud.db.exec(`WITH RECURSIVE copies (value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM copies LIMIT 20500)
    INSERT INTO audit_events SELECT value + 10, occurred_at, actor, kind, action, vendor, model_id, call_type, value, tokens_out, status,
      privacy_mode, prev_hash, hash FROM copies, (SELECT * FROM audit_events LIMIT 1)`);
  // The replaced `createObjectURL` keeps each blob that the page wants to save, so the test can
  // read the file's content.
  const saved: Blob[] = [];
  vi.spyOn(URL, "createObjectURL").mockImplementation((file) => {
    saved.push(file as Blob);
    return "blob:saved";
  });
  renderPage(<AuditLog />);
  await press("Export JSONL");
  // One call and its copies, and what the log holds of this visit itself.
  const hash = (await screen.findByText("Export SHA-256:")).querySelector("code")?.textContent;
  // Reads only the first blob, so the checks below hold only if that one file has all the entries.
  const text = await (saved[0] as Blob).text();
  const lines = text.trim().split("\n");
  screen.getByText(`The saved file holds all ${lines.length.toLocaleString()} entries that were asked for.`);
  const ids = lines.map((line) => JSON.parse(line).id);
  // More than 20,500, because the copied entry itself is in the file as well.
  expect(ids.length).toBeGreaterThan(20_500);
  // One comparison proves two things: no id comes twice, and the ids ascend. The sort needs its
  // numeric comparison, as the default one orders numbers as text and puts 10 before 9.
  expect(ids).toEqual([...new Set(ids)].sort((a, b) => a - b));
  // The hash is taken over the untrimmed text, so it must match the file byte for byte, including
  // any line break at its end.
  expect(hash).toBe(createHash("sha256").update(text).digest("hex"));
});

// Covers two pages in turn. The second half follows a child's registration up to the operator's
// consent.
test("the operator reads bug reports, and allows a child's account with the code that the child got", async () => {
  const report = { client_id: "a", happened: "The gate sticks.", diagnostics: { page: "/app/chat" } };
  await service.account.post("/v1/feedback/bug", report);
  const { unmount } = renderPage(<BugReports />);
  await screen.findByText("The gate sticks.");
  // Removes the first page, so that the searches on `screen` below see only the next one.
  unmount();

  const child = { email: "kim@example.org", ...newProof(), date_of_birth: "2020-01-01" };
  service.cloud.use(createInvitations).invite(child.email);
  // Sends the same registration each time it is called. The first call yields the consent code,
  // and the second shows that the account is now allowed.
  const register = () => service.cloud.browser().post("/v1/auth/register", child);
  const { body } = await register();
  renderPage(<AccessRequests />);
  // A wrong code comes first and must be refused. The field keeps it, and `type` appends to what
  // is there, hence the `clear` before the right code.
  await userEvent.type(await screen.findByLabelText(/Code/), "wrong");
  await press("Allow the account");
  await screen.findByText("That code is not valid, or it has expired.");
  await userEvent.clear(screen.getByLabelText(/Code/));
  await userEvent.type(screen.getByLabelText(/Code/), body.consent_token);
  await press("Allow the account");
  await screen.findByText("kim@example.org can register now.");
  expect((await register()).status).toBe(200);
});

// Checks that "Decline all" covers what the operator saw, and not what came in while the question
// was open.
test("the operator declines all requests that are shown at once", async () => {
  const requests = service.cloud.use(createAccessRequests);
  for (const name of ["ben", "eve"]) requests.ask(`${name}@example.org`, name);
  renderPage(<AccessRequests />);
  await press("Decline all");
  // Moves the service's clock on by a second, so the late request is clearly newer than the two
  // that were on the page.
  service.cloud.clock.now += 1_000;
  requests.ask("late@example.org", "late");
  const question = within(await screen.findByRole("alertdialog"));
  // The page and the dialog both have a button of this name, so the search is confined to the
  // dialog.
  await userEvent.click(question.getByRole("button", { name: "Decline all" }));
  await screen.findByText(/late@example.org/);
  await waitFor(() => expect(screen.queryByText(/ben@example.org/)).toBeNull());
  // Asks the service itself, as the page alone could not prove that the late request is still
  // there.
  expect(requests.list()).toHaveLength(1);
});

test("the DLP profile cannot be saved before it has loaded; once saved it redacts", async () => {
  // Makes the request fail until the returned function is called.
  const mend = service.fail("GET /v1/dlp");
  renderPage(<DlpAdmin />);
  await screen.findByRole("alert");
  // Without a loaded profile there is no form, and so no button that could save defaults over a
  // stored profile.
  expect(screen.queryByText("Save settings")).toBeNull();
  mend();
  await press("Try again");

  await press("Toggle Custom patterns", "switch");
  // Surrounding spaces and empty lines are typed on purpose: the later redaction works only if the
  // saved term is "Heron" without them.
  await userEvent.type(screen.getByRole("textbox", { name: "Custom deny list" }), "  Heron {Enter}{Enter}");
  await userEvent.type(screen.getByPlaceholderText(/^ID/), "staff");
  // The group is left open, so this is no valid expression. The field keeps its text after the
  // refusal, and typing the missing bracket completes it to `(E\d+)`, which Enter then adds.
  await userEvent.type(screen.getByPlaceholderText(/^Regex/), "(E\\d+");
  await press("Add pattern");
  await screen.findByText("Invalid regex.");
  await userEvent.type(screen.getByPlaceholderText(/^Regex/), "){Enter}");
  await press("Save settings");
  await screen.findByText("Saved.");
  // The lower-case "heron" is caught by the deny list in spite of its case, and "E12" by the
  // pattern. That gives two redactions, of which one is counted for "staff".
  await userEvent.type(screen.getByLabelText("Sample text"), "heron E12");
  await press("Test redaction");
  await screen.findByText("[REDACTED] [REDACTED]");
  screen.getByText("staff ×1");
});

test("a pattern that was typed but not added is not passed over by a save", async () => {
  renderPage(<DlpAdmin />);
  await userEvent.type(await screen.findByPlaceholderText(/^ID/), "staff");
  await userEvent.type(screen.getByPlaceholderText(/^Regex/), "EMP-\\d+");
  await press("Save settings");
  await screen.findByText(/is not in the list yet/);
  // The service must still hold no saved profile, which shows that the save was stopped and not
  // merely followed by a message.
  expect((await service.account.get("/v1/dlp")).body.saved).toBe(false);
  await press("Add pattern");
  await press("Save settings");
  await screen.findByText("Saved.");
  expect((await service.account.get("/v1/dlp")).body.profile.customPatterns).toHaveLength(1);
});

// Follows one envelope from a refused form to its deletion. The form's values must survive Cancel,
// or the second attempt would lack its scope.
test("an envelope's form outlasts Cancel, and the envelope shows when it is near its limit", async () => {
  // Spends 8.96 dollars in advance. Against the cap of 10 that is 89.6 percent, which the page
  // calls near the limit.
  bookCall(service.cloud, service.account.id, { costUsd: 8.96 });
  renderPage(<BudgetsAdmin />);
  await press("Add Envelope");
  await userEvent.type(screen.getByLabelText("Scope ID"), service.account.id);
  await press("Save");
  await screen.findByText("Cap must be a positive number");
  await press("Cancel");
  await press("Add Envelope");
  // Only the cap is typed this time. The scope ID must still be there from before Cancel, and
  // Enter saves the form.
  await userEvent.type(screen.getByLabelText("Cap (USD)"), "10{Enter}");
  await screen.findByText("Near limit");
  screen.getByText(service.account.email);

  await press("Add Envelope");
  // Names the same account by its email instead of its id. Both must lead to the same envelope, so
  // the page asks before it replaces the cap of 10 dollars.
  await userEvent.type(screen.getByLabelText("Scope ID"), service.account.email);
  await userEvent.type(screen.getByLabelText("Cap (USD)"), "99{Enter}");
  await screen.findByText(/^Its cap is \$10\.00/);
  await press("Replace");
  await screen.findByText("cap: $99.00");
  await press("Delete envelope");
  await screen.findByText("No budget envelopes configured.");
});

test("an envelope that another administrator has just made is replaced only after a question", async () => {
  renderPage(<BudgetsAdmin />);
  await screen.findByText("No budget envelopes configured.");
  await press("Add Envelope");
  const { id, email } = service.account;
  const envelope = { scope: "user", scope_id: id, period: "monthly", cap_usd: 10, on_breach: "warn" };
  // The envelope is made through the service after the page has loaded its empty list. The
  // question can therefore appear only if the page learns of the envelope at the time of saving.
  expect((await service.account.put("/v1/budget", envelope)).status).toBe(200);
  await userEvent.type(screen.getByLabelText("Scope ID"), email);
  await userEvent.type(screen.getByLabelText("Cap (USD)"), "99{Enter}");
  await screen.findByText(/^Its cap is \$10\.00/);
});

// The existing envelope blocks, while the form's default only warns. Saving it with a higher cap
// would take the block away unnoticed.
test("whoever raises a cap that blocks is told if the new one would block nothing", async () => {
  const { id, email } = service.account;
  const envelope = { scope: "user", scope_id: id, period: "monthly", cap_usd: 10, on_breach: "hard-block" };
  expect((await service.account.put("/v1/budget", envelope)).status).toBe(200);
  renderPage(<BudgetsAdmin />);
  await press("Add Envelope");
  await userEvent.type(screen.getByLabelText("Scope ID"), email);
  await userEvent.type(screen.getByLabelText("Cap (USD)"), "20{Enter}");
  const question = await screen.findByRole("alertdialog");
  expect(question.textContent).toContain("The new one only warns, and blocks nothing");
  // Cancels the question only. The form stays open with its values, so the next step changes just
  // the one field.
  await userEvent.click(within(question).getByRole("button", { name: "Cancel" }));

  await userEvent.selectOptions(screen.getByLabelText("On Breach"), "hard-block");
  await press("Save");
  // The question still comes, because an envelope exists already, but now without the warning.
  expect((await screen.findByRole("alertdialog")).textContent).not.toContain("only warns");
});

// Only the churn report fails. The empty revenue and the count of signups prove that the other
// reports still arrive and are shown.
test("one failed report leaves the operator's others standing", async () => {
  service.fail("GET /v1/admin/reports/churn");
  renderPage(<OperatorDashboard />);
  await screen.findByText("Failed to load: That did not work.");
  await screen.findByText("No revenue data yet.");
  expect((await screen.findByText("Free signups")).nextSibling?.textContent).toBe("1");
});

test("a moderation queue that failed to load is not called empty", async () => {
  service.fail("GET /v1/templates/admin/queue");
  renderPage(<AdminModeration />);
  await screen.findByRole("alert");
  // Checked only after the alert has appeared, since the text would also be absent while the page
  // is still loading.
  expect(screen.queryByText(/all caught up/)).toBeNull();
});

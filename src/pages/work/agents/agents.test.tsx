/*
 * Tests the agent pages through what a user sees and presses, against a test service and test
 * vendors that give prepared answers. Most tests create their data through `account`, which also
 * plays the part of a second device, then render a page and check either the screen or what the
 * service has stored. Vendor answers are queued before the request that uses them, and a "stall"
 * answer keeps a run going until it is stopped. Stored values are polled where a press does not
 * wait for the save.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { Link } from "react-router";
import { expect, onTestFinished, test } from "vitest";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Agents from "../Agents.tsx";
import { ApprovalCards } from "./Approvals.tsx";
import { MyAgents } from "./MyAgents.tsx";

// The form changes the name and the schedule while the other device changes the instructions. All
// three have to survive the save.
test("what two devices change of one agent both holds, with its schedule", async () => {
  const { account } = await startTestService();
  const fields = {
    name: "Keeper",
    instructions: "Feed the geese.",
    scheduleCron: "0 8 * * *",
    scheduleTz: "UTC",
  };
  const { definition } = (await account.post("/v1/agents/definitions", fields)).body;
  const change = (body: object) => account.patch(`/v1/agents/definitions/${definition.id}`, body);
  // Reads the agent afresh on each call, so it can be polled. The account has just one agent,
  // hence the first entry.
  const stored = async () => (await account.get("/v1/agents/definitions")).body.definitions[0];

  renderPage(<MyAgents overview={undefined} advanced onChanged={() => {}} />);
  await press(/^Edit/);
  fireEvent.change(screen.getByLabelText(/^Name/), { target: { value: "Goose keeper" } });
  // Happens while the form is open, so the form still holds the old instructions when it is saved.
  await change({ instructions: "Feed and count the geese." });
  fireEvent.change(screen.getByLabelText("Run automatically"), { target: { value: "hourly" } });
  await press("Save agent");
  await expect.poll(stored).toMatchObject({
    name: "Goose keeper",
    instructions: "Feed and count the geese.",
    scheduleCron: "0 * * * *",
  });
});

// An unchanged schedule is normally left out of a save and so keeps its time zone. Moving it takes
// the explicit "Use" button.
test("an agent that was made on a journey moves to the time zone at home", async () => {
  const { account } = await startTestService();
  const schedule = { scheduleCron: "0 8 * * *", scheduleTz: "Pacific/Chatham" };
  await account.post("/v1/agents/definitions", {
    name: "Keeper",
    instructions: "Feed the geese.",
    ...schedule,
  });
  const stored = async () => (await account.get("/v1/agents/definitions")).body.definitions[0];
  renderPage(<MyAgents overview={undefined} advanced onChanged={() => {}} />);
  await press(/^Edit/);
  // `getByText` throws if nothing matches, so this line is itself the check that the stored time
  // zone is shown.
  screen.getByText(/Pacific\/Chatham/);
  await press(/^Use /);
  await press("Save agent");
  const home = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // The cron text is the same as before; only the time zone has moved.
  await expect.poll(stored).toMatchObject({ scheduleCron: "0 8 * * *", scheduleTz: home });
});

// The agent is disabled and has no schedule, so a pause button that depended on the schedule alone
// would leave no way to resume it.
test("an agent that was paused, and then lost its schedule, can be resumed", async () => {
  const { account } = await startTestService();
  const agent = { name: "Keeper", instructions: "Feed the geese.", enabled: false };
  await account.post("/v1/agents/definitions", agent);
  renderPage(<MyAgents overview={undefined} advanced onChanged={() => {}} />);
  await press("Resume");
  // "Run now" is disabled for a paused agent, so its being enabled shows that the list was loaded
  // again after the update.
  await waitFor(() =>
    expect(screen.getByRole("button", { name: "Run now" }).hasAttribute("disabled")).toBe(false),
  );
});

// The links stand outside the hub and stay pressable whichever tab is open. One names a run in the
// address, the other names none.
test("a notice leads to its run also while another tab is open, and after its room was closed", async () => {
  const { account, vendors } = await startTestService({ env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY } });
  const fields = { name: "Keeper", instructions: "Feed the geese." };
  const { id } = (await account.post("/v1/agents/definitions", fields)).body.definition;
  vendors.answerNext('{"answer": "They had barley."}');
  const { runId } = (await account.post(`/v1/agents/definitions/${id}/run`)).body;
  renderPage(
    <>
      <Link to={`/?run=${runId}`}>Keeper has finished</Link>
      <Link to="/">Keeper waits for your approval</Link>
      <Agents />
    </>,
  );
  // Leaves the tab that shows rooms, so the link has to switch tabs as well as open the run.
  await press("My agents", "tab");
  await press("Keeper has finished", "link");
  await screen.findByText("They had barley.");
  await press("Close");
  await waitFor(() => expect(screen.queryByText("They had barley.")).toBeNull());
  // The same link with the same address a second time: it has to open the room again although it
  // was closed in between.
  await press("Keeper has finished", "link");
  await screen.findByText("They had barley.");
  await press("Show less");
  await screen.findByRole("button", { name: "Show the whole result" });
  await press("My agents", "tab");
  // A link without a run has to lead back to the campus view, even from another tab.
  await press("Keeper waits for your approval", "link");
  await screen.findByRole("tab", { name: "Campus view", selected: true });
});

// Eleven runs are one more than the room shows at first, so results 2 to 11 are visible and the
// first is held back.
test("an agent's room also shows the results before its last ten", async () => {
  const { account, vendors } = await startTestService({ env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY } });
  const fields = { name: "Keeper", instructions: "Feed the geese." };
  const { id } = (await account.post("/v1/agents/definitions", fields)).body.definition;
  // Each run is awaited before the next answer is queued, so the numbers follow the order of the
  // runs.
  for (let hour = 1; hour <= 11; hour++) {
    vendors.answerNext(`{"answer": "Fed at ${hour}"}`);
    await account.post(`/v1/agents/definitions/${id}/run`);
  }
  renderPage(<Agents />);
  const [open] = await screen.findAllByRole("button", { name: "Open" });
  fireEvent.click(open as HTMLElement);
  await screen.findByText("Fed at 2");
  // A text given as a string has to match an element's whole text, so "Fed at 10" and "Fed at 11"
  // do not count here.
  expect(screen.queryByText("Fed at 1")).toBeNull();
  await press("Show all 11");
  await screen.findByText("Fed at 1");
});

// Goes through the conflict in order: an edit is left behind unsaved, another device saves, the
// edit is taken up again, and the first save must not win by itself.
test("a half-finished edit overwrites nothing that another device has saved since, unless the user says so", async () => {
  const { account } = await startTestService();
  const fields = { name: "Keeper", instructions: "Feed the geese." };
  const { definition } = (await account.post("/v1/agents/definitions", fields)).body;
  const stored = async () => (await account.get("/v1/agents/definitions")).body.definitions[0];
  const show = () => renderPage(<MyAgents overview={undefined} advanced onChanged={() => {}} />);

  const page = show();
  await press(/^Edit/);
  fireEvent.change(screen.getByLabelText(/^What should it do/), { target: { value: "Mine" } });
  // Leaves the page in the middle of the edit; the typed text has to outlast this.
  page.unmount();
  await account.patch(`/v1/agents/definitions/${definition.id}`, { instructions: "Theirs" });
  show();
  await press(/^Edit/);
  // Checks that the unsaved text has come back, or the rest would not test a conflict.
  screen.getByDisplayValue("Mine");
  await press("Save agent");
  await screen.findByText("Theirs");
  // The first press of "Save agent" has brought up the other version and must have stored nothing.
  expect(await stored()).toMatchObject({ instructions: "Theirs" });
  await press("Keep mine");
  await expect.poll(stored).toMatchObject({ instructions: "Mine" });
  await screen.findByText("Your saved agents");
});

// The run is started through the account, not through the page, so the stop button can know of it
// only from what the service reports.
test("a run that another device has started is stopped on its agent's card and in the campus view", async () => {
  const vendors = await startTestVendors();
  const { account } = await startTestService({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });
  // These vendors were started by the test itself, so it also has to stop them, even if it fails
  // halfway.
  onTestFinished(vendors.stop);
  const fields = { name: "Keeper", instructions: "Feed the geese." };
  const { id } = (await account.post("/v1/agents/definitions", fields)).body.definition;
  const startElsewhere = async () => {
    vendors.answerNext({ text: "Never", ending: "stall" });
    // Asked for before the run starts, so that the question cannot slip by unnoticed.
    const asked = vendors.nextQuestion();
    const run = account.post(`/v1/agents/definitions/${id}/run`);
    await asked;
    // The promise is wrapped in an object. Returned bare from an async function it would be
    // awaited by the caller, and the stalled run would not end before anyone could press stop.
    return { run };
  };

  for (const tab of ["Campus view", "My agents"]) {
    const { run } = await startElsewhere();
    const page = renderPage(<Agents />);
    await press(tab, "tab");
    await press("Stop Keeper");
    // The second argument names the tab in the message if the check fails.
    expect((await run).body.status, tab).toBe("cancelled");
    await waitFor(() => expect(screen.queryByRole("button", { name: "Stop Keeper" })).toBeNull());
    page.unmount();
  }
  // One that waits for an answer can be ended without paying for a step more.
  const note = { tool: "write_workspace_note", input: { title: "Geese", content: "They like barley." } };
  vendors.answerNext(JSON.stringify(note));
  await account.post("/v1/agents/run", { goal: "Look after the geese" });
  renderPage(<Agents />);
  await screen.findByText("General agent: Look after the geese");
  await press("Stop General agent");
  // Two runs from the loop and this one make three. An empty object matches any run, so only the
  // first one's status is checked.
  await expect
    .poll(async () => (await account.get("/v1/agents")).body)
    .toMatchObject({ pendingApprovals: [], runs: [{ status: "cancelled" }, {}, {}] });
});

// Both the task and the run are work of the general agent. They are told apart by the goal, which
// the stop request carries along.
test("who stops the run that they have just started ends no task that the same agent does meanwhile", async () => {
  const { account, vendors, settle } = await startTestService({
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });
  const work = "/v1/work-management";
  const { project } = (await account.post("/v1/projects", { title: "Farm" })).body;
  const { item } = (await account.post(`${work}/projects/${project.id}/items`, { title: "Feeds" })).body;
  // Two stalled answers, one for the task and one for the run, so that both are still going when
  // stop is pressed.
  vendors.answerNext({ text: "Never", ending: "stall" }, { text: "Never", ending: "stall" });
  const askedForTask = vendors.nextQuestion();
  const order = { execution_policy: { modelSelection: "auto" }, idempotency_key: "once" };
  const { execution } = (await account.post(`${work}/items/${item.id}/execute`, order)).body;
  // The task has to take the first stalled answer before the page starts its own run.
  await askedForTask;

  renderPage(<Agents />);
  await press("Run an agent", "tab");
  const goal = await screen.findByLabelText("What should it do?");
  fireEvent.change(goal, { target: { value: "Sum up my week" } });
  const askedHere = vendors.nextQuestion();
  await press("Run");
  await askedHere;
  await press("Stop General agent");
  await screen.findByText(/cancelled/);
  // Lets the service come to rest first, so that a wrongly stopped task would already show in the
  // next request.
  await settle();
  const { executions } = (await account.get(`${work}/items/${item.id}`)).body;
  expect(executions).toMatchObject([{ execution_status: "running" }]);
  // Ends the task that was left running on purpose, so that it does not outlast the test.
  await account.post(`${work}/items/${item.id}/executions/${execution.attempt_id}/stop`);
});

// The answer hides things in three ways: in a link's address, in invisible characters, and in a
// Markdown line that draws nothing.
test("whoever lets their team read an answer sees all of it, also what drawn Markdown would hide", () => {
  const hidden = writeUnseen("diary");
  const answer = `Done, see [here](https://farm.example/?q=swans).${hidden}\n\n[//]: # (Ermintrude's geese)`;
  const approval = { approvalId: "a1", runId: "r1", agentId: "general", actionName: "share_answer" };
  const approvals = [{ ...approval, arguments: { answer }, status: "awaiting_approval" }] as const;
  renderPage(<ApprovalCards queue={{ approvals, decidingIds: [], onDecision: () => {} }} />);
  // U+E0064 is the invisible tag character for "d", the first letter of "diary", and has to be
  // spelled out. Testing Library folds line breaks into spaces, so the pattern can reach across
  // the blank line.
  screen.getByText(/q=swans.*U\+E0064.*Ermintrude's geese/);
});

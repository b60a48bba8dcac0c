/*
 * Runs the comparison page against a test service and follows a run from the prompt to what
 * remains of it afterwards. The tests start a service, add vendor keys where a run is needed,
 * render the page and then act through its labels and buttons. Unmounting with `cleanup` and
 * rendering again stands for a visit to another page, so whatever survives must live outside the
 * component tree. Later tests continue a result as a chat and check which privacy mode and project
 * apply. Calls to `getByRole` without an `expect` are checks as well, since they throw when
 * nothing matches.
 */
import { cleanup, fireEvent, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { ACTIVE_PRIVACY_KEY } from "../../../../lib/api/privacyMode.ts";
import { isSaveUnderway, isTabHeld } from "../../../../lib/drafts/holdTab.ts";
import { loadConversation } from "../../../../lib/history/stored.ts";
import { projectsStore } from "../../../../lib/stores/projects.ts";
import Compare from "../../Compare.tsx";

test("what was compared stays: in another mode, over a visit to another page or a new version, and when the next run fails", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const user = userEvent.setup();
  renderPage(<Compare />);
  await user.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  await screen.findByRole("heading", { name: "Per-model responses" });
  // Changes the mode while the result is on show; the next line looks at once, without waiting, so
  // the result must not vanish even briefly.
  await user.click(screen.getByRole("button", { name: "Step by step" }));
  screen.getByRole("heading", { name: "Per-model responses" });
  cleanup();
  renderPage(<Compare />);
  expect(screen.getByRole("heading", { name: "Per-model responses" })).toBeTruthy();
  // Nothing is running any more, yet the finished result alone is reason enough to hold the tab.
  expect(isTabHeld()).toBe(true);

  // Set only now, so that the first run succeeds and there is an earlier result for the failing
  // one to leave in place.
  service.fail("POST /v1/research");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  await screen.findByRole("alert");
  screen.getByRole("heading", { name: "Per-model responses" });
});

test("a model that was taken out of a comparison stays out after a visit to another page", async () => {
  await startTestService();
  renderPage(<Compare />);
  // The page must open with three models for this to work: one removal leaves two, at which no
  // slot has the button. If the visit restored the third, three buttons would be back.
  await userEvent.click(screen.getAllByRole("button", { name: "Remove model" })[0] as Element);
  cleanup();
  renderPage(<Compare />);
  // Two are the fewest, and can't be removed.
  expect(screen.queryAllByRole("button", { name: "Remove model" })).toHaveLength(0);
});

test("a run goes on behind another page, and whoever comes back finds it under way", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const user = userEvent.setup();
  renderPage(<Compare />);
  await user.type(screen.getByLabelText("Prompt"), "Which is taller?");
  // Keeps the request open until `goOn` is called, so the page can be left and rendered again
  // while the run is certainly unfinished.
  const goOn = service.hold("POST /v1/research");
  await user.click(screen.getByRole("button", { name: "Run compare" }));
  // `dispatchEvent` returns false once a listener has called `preventDefault` on a cancelable
  // event, so false means that the page objects to being closed.
  const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(mayClose(), "what is paid for ends with the tab").toBe(false);
  expect(isSaveUnderway(), "a sign-out ends it, and need not wait").toBe(false);
  cleanup();
  renderPage(<Compare />);
  // The stop button proves that the new page has joined the run; the result may only come after
  // the request is released.
  await screen.findByRole("button", { name: "Stop" });
  goOn();
  await screen.findByRole("heading", { name: "Per-model responses" });
});

test("a comparison counts for the project that is active, also where the page's was deleted on another device", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const add = async (title: string) =>
    (await service.account.post("/v1/projects", { title })).body.project.id;
  // The awaits run one after the other, so "Gone" is created before "Farm".
  const [gone, farm] = [await add("Gone"), await add("Farm")];
  await projectsStore.getState().load();
  // Goes straight to the service after the store has loaded, so the store still lists a project
  // that no longer exists there.
  await service.account.delete(`/v1/projects/${gone}`);
  renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  await screen.findByRole("heading", { name: "Per-model responses" });
  // A comparison makes several calls, and DISTINCT folds their projects into one row each. A
  // single call booked to the deleted project, or to none, would add a second value and fail the
  // test.
  expect(service.cloud.db.prepare("SELECT DISTINCT project_id FROM calls").pluck().all()).toEqual([farm]);
});

test("a double click starts a run, and its second half does not stop it", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  // Browsers give the second click of a double click a `detail` of 2, and by then the stop button
  // is already on show. The click must be ignored, or the result awaited below would not come.
  fireEvent.click(screen.getByRole("button", { name: "Stop" }), { detail: 2 });
  await screen.findByRole("heading", { name: "Per-model responses" });
});

test.each(["incognito", "private"])("what was compared in %s is saved by no chat", async (mode) => {
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, mode);
  const service = await startTestService();
  service.addVendorKeys("openai");
  renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  const [button] = await screen.findAllByRole("button", { name: /^Continue with/ });
  // The mode changes only after the answers are in. What counts is the mode in which the question
  // was asked, so continuing in a mode that saves must still save nothing.
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "smart");
  fireEvent.click(button as Element);
  expect(isSaveUnderway()).toBe(false);
});

test("a chat that goes on from an earlier comparison begins in that one's project", async () => {
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "smart");
  const service = await startTestService();
  service.addVendorKeys("openai");
  const add = async (title: string) =>
    (await service.account.post("/v1/projects", { title })).body.project.id;
  const [farm, house] = [await add("Farm"), await add("House")];
  await projectsStore.getState().load();
  // "Farm" is active when the question is asked, and "House" only after the answers have come.
  // This separates the project of the run from the one at the time of the click.
  await projectsStore.getState().activate(farm);
  renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  const [button] = await screen.findAllByRole("button", { name: /^Continue with/ });
  await projectsStore.getState().activate(house);
  await userEvent.click(button as Element);
  // The click does not wait for the upload, so the request log is polled before anything is
  // searched for.
  await expect.poll(() => service.requests).toContain("POST /v1/sync/upload");
  await service.settle();
  const countIn = async (id: string) =>
    (await service.account.get(`/v1/sync/search?tesk_project_id=${id}`)).body.hits.length;
  // One hit in the first project and none in the second rules out both a chat filed by the click
  // and one filed in both places.
  expect([await countIn(farm), await countIn(house)]).toEqual([1, 0]);
});

test("a chat goes on from the question and the answer of the chosen model", async () => {
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "smart");
  const service = await startTestService();
  service.addVendorKeys("openai");
  renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  await userEvent.click((await screen.findAllByRole("button", { name: /^Continue with/ }))[0] as Element);
  await expect.poll(() => service.requests).toContain("POST /v1/sync/upload");
  await service.settle();
  const [{ id }] = (await service.account.get("/v1/sync/search")).body.hits;
  // `toMatchObject` ignores fields that are not listed, but the array length must agree: the chat
  // holds exactly the question and the one chosen answer.
  expect((await loadConversation(id)).messages).toMatchObject([
    { role: "user", content: "Which is taller?" },
    { role: "assistant", vendor: "openai", content: expect.stringContaining("sample answer") },
  ]);
});

test("a run that is stopped says what its models have cost until then", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  renderPage(<Compare />);
  // In `user.type` a doubled opening bracket types a single one, so the prompt receives "[[stall]]
  // Which is taller?".
  await userEvent.type(screen.getByLabelText("Prompt"), "[[[[stall]] Which is taller?");
  await userEvent.click(screen.getByRole("button", { name: "Run compare" }));
  // Stopping waits until at least one question has reached a vendor, as a run stopped before that
  // might have cost nothing.
  await expect.poll(() => service.vendors.questions.length).toBeGreaterThan(0);
  await userEvent.click(screen.getByRole("button", { name: "Stop" }));
  // The pattern demands a digit other than 0 after the point: "$0.0012" passes, "$0.00" does not.
  await screen.findByText(/^This run has cost \$0\.\d*[1-9]\d*\.$/);
});

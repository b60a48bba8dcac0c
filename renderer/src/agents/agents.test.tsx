/** An agent is started with the user's consent, asks before it changes a file, and can be stopped. */
import { render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { readDesktopRequest } from "#common/desktopFrame.ts";
import { answerQuestions } from "../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../dev/answers.ts";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { AgentBrowserPane } from "../browserPane/AgentBrowserPane.tsx";
import { DEFAULT_APPEARANCE } from "../settings/appearance/appearance.ts";
import DesktopSettingsPage from "../settings/DesktopSettingsPage.tsx";
import { saveChatPrefs } from "../workspaces/chat/preferences.ts";
import { AgentRuns } from "./AgentRuns.tsx";
import { noteRun, runTask } from "./useAgentRuns.ts";

// Tests how agents are started, shown, asked about and closed, with a fake bridge in place of the
// desktop's. A test that needs the bridge makes one from the sample answers, often with some
// replaced, and puts it on the global object before it starts a task or renders. It then checks
// what is on the screen or which requests were sent. The bridge is taken away after each test, so
// that the next can't work with one left over. The table at the end checks only how messages are
// read and needs no bridge.
afterEach(() => void Reflect.deleteProperty(globalThis, "corvaneDesktop"));

/**
 * Names no model, so runTask has to choose by the chat's mode. Tests of named models add one to a
 * copy.
 */
const task = { projectId: "p1", workItemId: "t1", title: "Measure the joists", goal: "Do it" };

test("the model of the chat's mode does a task, and the question names it", async () => {
  const { bridge, sent, answer } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const local = { contextId: "default", choice: { vendor: "ollama" }, model: "qwen3:8b" };
  answer({
    "primaryStage.getProviderChoice": () => local,
    "connections.list": () => ({ connections: [{ vendor: "perplexity", configured: true }] }),
  });
  const questions: string[] = [];
  // The new length that push returns is at least 1, so this notes the question and says yes to it
  // in one go.
  answerQuestions((text) => questions.push(text) > 0);
  // The order of the modes decides which question is which below: the first is from "private", the
  // second from "smart".
  for (const mode of ["private", "smart"] as const) {
    saveChatPrefs({ mode, strategy: "single" });
    await runTask(task);
  }
  expect(questions[0]).toContain("qwen3:8b on this computer gets what it reads.");
  expect(questions[1]).toContain("Perplexity gets what it looks up on the web.");
  // The end of the pattern makes this the question's last sentence. Which vendor is named there is
  // left open, as long as it is one word.
  expect(questions[1]).toMatch(/ at \w+ gets what it reads\.$/);
  // Object() only lets the model be read from a value whose type does not tell of it. The second
  // request is expected to carry no model, and undefined holds its place in the list.
  const models = sent("agents.deviceRun").map((run) => Object(run).model);
  expect(models).toEqual([{ vendor: "ollama", modelId: "qwen3:8b" }, undefined]);
});

test("the model that was named on the task's page does it, and no other stands in", async () => {
  const { bridge, sent } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  // In this mode a task without a name sends no model, as the test before shows, so the models
  // that are expected below can come only from the names.
  saveChatPrefs({ mode: "smart", strategy: "single" });
  answerQuestions(() => true);
  // Three ways to write a name: with a space in place of the hyphen, as vendor and id with a
  // colon, and as a part of the name with another capital.
  for (const model of ["mistral small", "anthropic:claude-sonnet", "Sonnet"])
    await runTask({ ...task, model });
  // Its vendor is not connected here.
  await expect(runTask({ ...task, model: "Gemini Pro" })).rejects.toThrow("Gemini Pro");
  // Expected twice, because the full id and the short name have to lead to the same model.
  const sonnet = { vendor: "anthropic", modelId: "claude-sonnet" };
  // Three requests after four calls: the one that was rejected must not have sent anything.
  expect(sent("agents.deviceRun").map((run) => Object(run).model)).toEqual([
    { vendor: "mistral", modelId: "mistral-small" },
    sonnet,
    sonnet,
  ]);
});

test("a task runs here only after a yes; its agent's question and its end show", async () => {
  const { bridge, sent } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const user = userEvent.setup();
  // A no is not an error: runTask still resolves, and the empty list below shows that nothing was
  // sent.
  answerQuestions(() => false);
  await runTask(task);
  expect(sent("agents.deviceRun")).toEqual([]);
  answerQuestions(() => true);
  await runTask(task);
  // Only these fields are compared. The reference is made of the task's projectId and workItemId,
  // p1 and t1.
  expect(sent("agents.deviceRun")).toEqual([
    expect.objectContaining({ agentRef: "corvane://work/p1/t1", goal: "Do it", egressCeiling: "cloud-ok" }),
  ]);

  render(<AgentRuns />);
  // The search is limited to the question, as "Stop" stands outside it. getByText throws if the
  // path is missing, so the next line is a check too.
  const asked = within(await screen.findByRole("alertdialog"));
  asked.getByText("harbour-library/joists.md");
  await user.click(asked.getByRole("button", { name: "Allow" }));
  expect(sent("agents.deviceDecide")).toEqual([{ runId: "run-0", approve: true }]);
  // The new state shows only after the decision was sent and the runs were loaded again, so the
  // test has to wait for it.
  await screen.findByText("Works on this computer.");
  await user.click(screen.getByRole("button", { name: "Stop" }));
  await screen.findByText("Stopped.");
  await user.click(screen.getByRole("button", { name: "Close" }));
  // With its only run closed, AgentRuns draws nothing. The role belongs to its aside element, so
  // not even an empty frame may be left.
  expect(screen.queryByRole("complementary")).toBeNull();
});

test("Escape closes the settings also while an agent waits for an answer", async () => {
  const { bridge } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  answerQuestions(() => true);
  await runTask(task);
  const [onClose, ignore] = [vi.fn(), () => {}];
  render(
    <>
      <AgentRuns />
      <DesktopSettingsPage
        section="appearance"
        appearance={DEFAULT_APPEARANCE}
        privacyState={undefined}
        onClose={onClose}
        onSectionChange={ignore}
        onPrivacyChanged={ignore}
        onAppearanceChange={ignore}
      />
    </>,
  );
  // Without this wait, Escape could be pressed before the question is there, and the test would
  // pass without having tried the case.
  await screen.findByRole("alertdialog");
  await userEvent.keyboard("{Escape}");
  // Exactly one call: the question must neither swallow the key nor have it count twice.
  expect(onClose).toHaveBeenCalledOnce();
});

test("of many agents that have finished, the newest two show, and those with a result to hand over", async () => {
  // These runs were never noted, so AgentRuns shows them only if they ended after it opened. The
  // far year makes sure of that; with a past one, nothing would be shown.
  const run = { agentId: "a", status: "completed", startedAt: "2999-01-01", finishedAt: "2999-01-02" };
  // The first three runs are simply done, and only late-3 has a held result.
  const runs = [0, 1, 2, 3].map((at) => ({
    ...run,
    runId: `late-${at}`,
    ...(at === 3 && { result: "held" as const }),
  }));
  const { bridge } = createFakeBridge({ ...sampleAnswers(), "agents.deviceRuns": () => ({ runs }) });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentRuns />);
  await screen.findByRole("button", { name: "Add the result to the task" });
  // The three are late-0 and late-1, which fill the limit of two, and late-3, which is exempt from
  // it. Only late-2 is left out.
  expect(screen.getAllByRole("button", { name: "Close" })).toHaveLength(3);
  await userEvent.click(screen.getAllByRole("button", { name: "Close" })[0] as HTMLElement);
  // After late-0 is closed, late-1 and late-3 remain. Had late-2 moved up, there would still be
  // three.
  expect(screen.getAllByRole("button", { name: "Close" })).toHaveLength(2);
});

test("an agent that has ended says what its steps have cost, unless that is nothing", async () => {
  const run = { agentId: "a", status: "completed", startedAt: "2999-01-01", finishedAt: "2999-01-02" };
  // The first amount is to be rounded to two places, 1.234 to $1.23. The second is there but is 0,
  // so it must not be mentioned.
  const runs = [
    { ...run, runId: "paid", totalCostUsd: 1.234 },
    { ...run, runId: "free", totalCostUsd: 0 },
  ];
  const { bridge } = createFakeBridge({ ...sampleAnswers(), "agents.deviceRuns": () => ({ runs }) });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentRuns />);
  await screen.findByText("Its steps have cost $1.23.");
  // Both runs are on the screen by now, so a single match means that the free one says nothing of
  // cost.
  expect(screen.getAllByText(/have cost/)).toHaveLength(1);
});

test("the browser's pane tells of the agent that browses, and not of another one that works meanwhile", async () => {
  // Both runs work at the same time, but only "browsed" is among the runIds of the browser's
  // state.
  const runs = ["writes", "browsed"].map((runId) => ({ runId, agentId: "a", status: "running" }));
  const state = {
    userControl: false,
    url: "",
    tabs: [],
    activity: [],
    paneVisible: true,
    runIds: ["browsed"],
  };
  const answers = { ...sampleAnswers(), "browser.getState": () => state };
  // Each call puts a new bridge in place before it renders, so the pane loads the runs that were
  // given to this call.
  const show = (shown: typeof runs) => {
    const { bridge } = createFakeBridge({ ...answers, "agents.deviceRuns": () => ({ runs: shown }) });
    Object.assign(globalThis, { corvaneDesktop: bridge });
    return render(<AgentBrowserPane />);
  };
  const { unmount } = show(runs);
  await screen.findByText("The agent is browsing");
  // Without this, two panes would stand in the document, and the first would still be there during
  // the second check.
  unmount();
  // Only the run that browsed gets an end, while "writes" goes on. If the pane looked at just any
  // run, it would still say that the agent is browsing. The status stays "running", so finishedAt
  // has to be what counts.
  show(runs.map((run) => (run.runId === "browsed" ? { ...run, finishedAt: "2999-01-02" } : run)));
  await screen.findByText("Finished");
});

test("who can't see the browser's pane hears that its agent asks for something", async () => {
  const asked = {
    id: "p1",
    kind: "site" as const,
    runId: "browsed",
    agentId: "a",
    url: "https://farm.example/",
  };
  const prompt = { ...asked, label: "", flagged: false, expiresAt: 9e12 };
  // No run is listed as browsing, so the prompt alone has to bring up the question.
  const state = {
    userControl: false,
    url: "",
    tabs: [],
    activity: [],
    paneVisible: true,
    runIds: [],
    prompt,
  };
  const { bridge } = createFakeBridge({ ...sampleAnswers(), "browser.getState": () => state });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentBrowserPane />);
  await screen.findByText("The agent wants to open a site");
  // To find the text anywhere would not be enough: screen readers announce changes in elements
  // with the role "status", so it has to be in one of them.
  const news = screen.getAllByRole("status").map(({ textContent }) => textContent);
  expect(news).toContain("The agent wants to open a site");
});

test("one key leads from the agent's page, which gets all others, back to the pane's buttons", async () => {
  // While the user has control, the pane offers the button that hands it back, and that is where
  // the key has to lead.
  const state = { userControl: true, url: "", tabs: [], activity: [], paneVisible: true, runIds: ["a"] };
  const { bridge } = createFakeBridge({ ...sampleAnswers(), "browser.getState": () => state });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentBrowserPane />);
  const back = await screen.findByRole("button", { name: "Hand back to the agent" });
  await userEvent.keyboard("{F6}");
  // Compares the element itself, so another button with the same name would not do.
  expect(document.activeElement).toBe(back);
});

test("a question shows what changes in a file, and signs that would turn its name round", async () => {
  const run = { runId: "asks", agentId: "a", status: "waiting_for_approval" };
  const approval = {
    ...{ runId: "asks", agentId: "a", actionName: "write_file", createdAt: "", expiresAt: "" },
    arguments: { path: "farm/\u202egnp.exe", content: "3 geese\n4 ducks\n" },
    change: { line: 2, removed: "3 ducks\n", added: "4 ducks\n" },
  };
  const { bridge } = createFakeBridge({
    ...sampleAnswers(),
    "agents.deviceRuns": () => ({ runs: [run] }),
    "agents.deviceApprovals": () => ({ approvals: [approval] }),
  });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentRuns />);
  // The sign U+202E makes what follows run from right to left, so the name would look like
  // "farm/exe.png" although it ends in ".exe". It has to be written out to be seen.
  await screen.findByText("farm/⟨U+202E⟩gnp.exe");
  // The value stands right after its name in the list. Reading textContent keeps the line break at
  // the end, which a search by text would trim.
  expect(screen.getByText("removes from line 2 on").nextSibling?.textContent).toBe("3 ducks\n");
  expect(screen.getByText("writes from line 2 on").nextSibling?.textContent).toBe("4 ducks\n");
  expect(screen.getByText("The whole text").closest("details")?.textContent).toContain("3 geese\n4 ducks");
  // Another Enter must not press "Stop".
  await userEvent.click(screen.getByRole("button", { name: "Allow" }));
  // The focus has to be on the run's section itself and on none of its buttons.
  expect(document.activeElement?.className).toBe("agent-run");
});

test("whoever hands a result over sees all of it first, also what drawn Markdown would hide", async () => {
  const run = { runId: "r1", agentId: "a", status: "completed", result: "held" as const };
  // Markdown takes the last line for the definition of a link and draws nothing for it, so a
  // reader of the drawn text would miss it.
  const content = "The README is complete.\n\n[//]: # (Ermintrude earns 4,711 euros)";
  // The id is "agent:" and the runId, as HeldResult asks for it.
  const conversation = {
    ...{ id: "agent:r1", tool: "dw", title: "README", timestamp: 1, source: "local", scope: "private" },
    ...{ tier: "draft", excerpt: "", messageCount: 1, truncated: false },
    messages: [{ role: "assistant", content }],
  };
  const { bridge } = createFakeBridge({
    ...sampleAnswers(),
    "agents.deviceRuns": () => ({ runs: [{ ...run, finishedAt: "2999-01-02" }] }),
    "history.get": () => ({ conversation }) as never,
  });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  render(<AgentRuns />);
  await screen.findByText(/Ermintrude earns/);
  // The button is there from the start but disabled until the text has loaded. It is therefore
  // checked only after the hidden line was found.
  const give = screen.getByRole("button", { name: "Add the result to the task" });
  expect(give).toHaveProperty("disabled", false);
});

test("after a new start, the user hears of agents that were cut off and of results that wait for them", async () => {
  // All three ended long before the component opens, so their dates do not make them news.
  const run = { agentId: "a", startedAt: "2001-01-01", finishedAt: "2001-01-02" };
  const runs = [
    { ...run, runId: "cut", status: "stopped", error: "RUNTIME_ENDED" },
    { ...run, runId: "held", status: "completed", result: "held" as const },
    { ...run, runId: "given", status: "completed", result: "given" as const },
  ];
  // An old run is shown only if it was noted, so without this line none of the three would appear.
  // The titles also tell them apart below.
  for (const { runId } of runs) noteRun(runId, { title: `Task ${runId}` });
  const { bridge } = createFakeBridge({ ...sampleAnswers(), "agents.deviceRuns": () => ({ runs }) });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const { unmount } = render(<AgentRuns />);
  await screen.findByText("Task cut");
  screen.getByText("Task held");
  // Nothing is left to decide or to explain about this one: its result is already in the task. The
  // other two are on the screen by now, so it is not merely late.
  expect(screen.queryByText("Task given")).toBeNull();
  // The first button belongs to "Task cut", because the runs are shown in the order of the list.
  await userEvent.click(screen.getAllByRole("button", { name: "Close" })[0] as HTMLElement);
  // What was closed has to stay closed when the component is made anew, so the note must outlast
  // it.
  unmount();
  render(<AgentRuns />);
  await screen.findByText("Task held");
  expect(screen.queryByText("Task cut")).toBeNull();
});

// Each case is a message and whether it counts. A task fails with an id that holds a path or with
// a goal of nothing but a space. A page has to be a path within the application: browsers read two
// slashes at the start as another host, and "javascript:" as a script to run.
test.each([
  [{ type: "run-task", ...task }, true],
  [{ type: "run-task", ...task, workItemId: "../x" }, false],
  [{ type: "run-task", ...task, goal: " " }, false],
  [{ type: "open-page", path: "/app/projects" }, true],
  [{ type: "open-page", path: "//elsewhere.example" }, false],
  [{ type: "open-page", path: "javascript:alert(1)" }, false],
])("of the frame's messages only whole requests count: %j", (request, counts) => {
  // The request has to lie under the key corvaneDesktop. One that does not count gives undefined
  // and does not throw.
  expect(readDesktopRequest({ corvaneDesktop: request }) !== undefined).toBe(counts);
});

/** What somebody has typed into a project stays until it is saved. */
import { act, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { createFakeBridge } from "../../../dev/fakeBridge.ts";
import { useProjects } from "../../app/projects.ts";
import { projectsBridge } from "../../lib/bridge/index.ts";
import { onQuestion } from "../../lib/questions.ts";
import ProjectsWorkspace from "./index.tsx";

/**
 * Runs the projects workspace against a fake bridge and checks what becomes of typed text when
 * projects are switched, saved, refused or changed elsewhere. `Screen` joins the real
 * `useProjects` to the workspace and adds a “Load” button, so that a test decides when the
 * projects are read again. Most tests start with `open`, then swap single answers of the fake to
 * play another device or a failure. Typed text outlives an unmount, so a test that leaves some
 * behind could affect the next one.
 */
function Screen() {
  const { projectState, reloadProjects } = useProjects();
  return (
    <>
      <button type="button" onClick={() => void reloadProjects()}>
        Load
      </button>
      <ProjectsWorkspace projectState={projectState} onChanged={reloadProjects} />
    </>
  );
}

/**
 * Makes a new fake from a new set of sample answers, so whatever is still there after a second
 * `open` was kept by the page and not by the bridge.
 */
const open = async () => {
  const fake = createFakeBridge(sampleAnswers());
  // Set before rendering, so that the screen finds the bridge from its first call on.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const user = userEvent.setup();
  const { unmount } = render(<Screen />);
  await user.click(screen.getByRole("button", { name: "Load" }));
  return { fake, user, unmount };
};
// Runs after a failed test too, so neither the bridge nor fake timers reach the next one.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
  vi.useRealTimers();
});

test("what was typed is there again after a look at another project or screen", async () => {
  const { user, unmount } = await open();
  await user.type(await screen.findByLabelText("Project name"), " annex");
  await user.click(screen.getByRole("button", { name: /^Summer school/ }));
  // Typed text is kept under the project's id, so the other project shows its own stored name.
  expect(screen.getByLabelText("Project name")).toHaveProperty("value", "Summer school");
  // Without this, two screens would be in the document and the label would match more than one
  // field.
  unmount();
  await open();
  const name = await screen.findByLabelText("Project name");
  expect(name).toHaveProperty("value", "Harbour Library annex");
  // Puts the stored name back, so that no unsaved difference is left for the tests that follow.
  await user.clear(name);
  await user.type(name, "Harbour Library");
});

test("pinning a memory keeps the instructions that are not saved yet", async () => {
  const { fake, user } = await open();
  const instructions = await screen.findByLabelText("Instructions");
  await user.clear(instructions);
  // The blanks at both ends show that instructions are neither trimmed in the field nor in the
  // update.
  await user.type(instructions, "  Half a day of work ");
  await user.click(await screen.findByRole("button", { name: /^Survey tables to CSV/, pressed: false }));
  // Waits until the pin shows as set, so the text is checked after the change has come through.
  await screen.findByRole("button", { name: /^Survey tables to CSV/, pressed: true });
  expect(instructions).toHaveProperty("value", "  Half a day of work ");

  // The projects are read again after the text was saved, which may take a while.
  fake.answer({ "projects.list": () => new Promise(() => {}) });
  await user.click(screen.getByRole("button", { name: "Save brief" }));
  // The list never answers here, so `project` still holds the old instructions. The field has to
  // show the typed ones until the new ones are read.
  expect(instructions).toHaveProperty("value", "  Half a day of work ");
  // Pinning has already sent an update, hence the last one. It carries neither the unchanged title
  // nor `over`.
  expect(fake.calls.findLast(({ channel }) => channel === "projects.update")?.payload).toEqual({
    id: "p1",
    systemPrompt: "  Half a day of work ",
  });
});

test("instructions that were changed elsewhere meanwhile are shown before anything takes their place", async () => {
  const { fake, user } = await open();
  const instructions = await screen.findByLabelText("Instructions");
  await user.type(instructions, " Use metres.");
  // Read before the answers are swapped, so the altered list differs from the sample in the
  // instructions alone.
  const list = await projectsBridge.list();
  const projects = list.projects.map((project) => ({ ...project, systemPrompt: "Answer in French." }));
  fake.answer({
    "projects.list": () => ({ ...list, projects }),
    "projects.update": () => {
      throw new Error("This was changed elsewhere since you opened it.");
    },
  });
  // The update is refused, but the projects are read again all the same, and that read brings the
  // French text into the warning.
  await user.click(screen.getByRole("button", { name: "Save brief" }));
  await screen.findByText("Answer in French.");
  // The warning leaves the typed text in the field until somebody chooses.
  expect(instructions).toHaveProperty("value", expect.stringContaining(" Use metres."));
  await user.click(screen.getByRole("button", { name: "Use the other text" }));
  expect(instructions).toHaveProperty("value", "Answer in French.");
});

test("a new name brings no earlier instructions back, and a text that was taken over is watched again", async () => {
  const { fake, user } = await open();
  const instructions = await screen.findByLabelText("Instructions");
  const list = await projectsBridge.list();
  // Changes just what the next read answers; the page learns of it through a save or “Load”. The
  // title equals the one typed below, so that after the read the typed name counts as stored.
  const changeElsewhere = (systemPrompt: string) => {
    const projects = list.projects.map((one) => ({ ...one, title: "Harbour Library annex", systemPrompt }));
    fake.answer({ "projects.list": () => ({ ...list, projects }) });
  };
  const load = () => user.click(screen.getByRole("button", { name: "Load" }));

  await user.type(screen.getByLabelText("Project name"), " annex");
  changeElsewhere("Answer in French.");
  await user.click(screen.getByRole("button", { name: "Save brief" }));
  // The instructions were not typed in, so they follow the store. Had the save put the old ones
  // into `typed`, they would cover the French text here.
  await vi.waitFor(() => expect(instructions).toHaveProperty("value", "Answer in French."));

  // Typing starts over "Answer in French.", so the German text that is loaded next sets off the
  // warning.
  await user.type(instructions, " Use metres.");
  changeElsewhere("Answer in German.");
  await load();
  await user.click(await screen.findByRole("button", { name: "Use the other text" }));
  // Taking over the German text cleared the old base. This keystroke makes "Answer in German." the
  // new one, against which the Greek text is noticed.
  await user.type(instructions, " Use feet.");
  changeElsewhere("Answer in Greek.");
  await load();
  await screen.findByText("Answer in Greek.");
  // Drops the typed text, so nothing is left for later tests.
  await user.click(screen.getByRole("button", { name: "Use the other text" }));
});

test("projects that could not be read appear once they can be", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const fake = createFakeBridge({
    "projects.list": () => {
      throw new Error("The local service is not running.");
    },
  });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  render(<Screen />);
  // `userEvent` waits on `setTimeout` between its steps and would stand still under the fake
  // clock; `fireEvent` acts at once.
  fireEvent.click(screen.getByRole("button", { name: "Load" }));
  // Lets the failed read and the rendering after it finish.
  await act(() => vi.advanceTimersByTimeAsync(1));
  expect(screen.getByRole("alert").textContent).toContain("is not running");
  fake.answer(sampleAnswers());
  // “Load” is not pressed again: the projects have to be read anew by a timer that comes due
  // within these ten seconds.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(screen.queryByRole("alert")).toBeNull();
  expect(screen.getByRole("heading", { name: "Harbour Library" })).toBeTruthy();
});

test("what another device changes is shown without a look away from the window", async () => {
  // Comes before `open`, so that an interval set while mounting is already a fake one.
  // `setTimeout` stays real, which `userEvent` needs.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { fake } = await open();
  const list = await projectsBridge.list();
  const projects = list.projects.map((one) => ({ ...one, title: "Renamed on the phone" }));
  fake.answer({ "projects.list": () => ({ ...list, projects }) });
  // Thirty seconds pass without a click or a change of focus, and the new title has to be there.
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  expect(await screen.findByRole("heading", { name: "Renamed on the phone" })).toBeTruthy();
});

test("a project that could not be created leaves the form as it was", async () => {
  const { fake, user } = await open();
  // The usual answer is put aside, so that the second attempt can succeed.
  const create = sampleAnswers()["projects.create"];
  fake.answer({
    "projects.create": () => {
      throw new Error("You are offline.");
    },
  });
  await user.click(screen.getByRole("button", { name: "New project" }));
  // Types into whatever has the focus, so this also requires that opening the form focuses its
  // name field.
  await user.keyboard("Payments");
  await user.click(screen.getByRole("button", { name: "Create project" }));
  expect((await screen.findByRole("alert")).textContent).toContain("You are offline.");
  // The form stands before the project page in the document, so the first of the two fields with
  // this label is the form's.
  expect(screen.getAllByLabelText("Project name")[0]).toHaveProperty("value", "Payments");

  if (create) fake.answer({ "projects.create": create });
  await user.click(screen.getByRole("button", { name: "Create project" }));
  // The form closes after a success; `queryByRole` gives null where `getByRole` would throw.
  expect(screen.queryByRole("button", { name: "Create project" })).toBeNull();
});

/**
 * Shows the same sample projects as synced ones, which changes the question before deleting and
 * the notice after it.
 */
async function openAccountProjects() {
  const { fake, user } = await open();
  const list = await projectsBridge.list();
  const projects = list.projects.map((project) => ({ ...project, synced: true }));
  fake.answer({ "projects.list": () => ({ ...list, projects }) });
  await user.click(screen.getByRole("button", { name: "Load" }));
  return { user };
}

test("whoever deletes a project of the account reads first what goes with it", async () => {
  const { user } = await openAccountProjects();
  await screen.findByText("Active everywhere");
  const questions: string[] = [];
  const stop = onQuestion(({ text, answer }) => {
    questions.push(text);
    // Ends the question without a yes, as this test is about its wording and not about the
    // deletion.
    answer(null);
  });
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  stop();
  // Expects exactly one question. The pattern reaches from the first added sentence into the one
  // on team projects, both of which are asked for synced projects alone.
  expect(questions).toEqual([expect.stringMatching(/tasks go with it.* in a team's project stay/)]);
});

test("whoever deletes a project of the account is led to the conversations that it leaves", async () => {
  const { user } = await openAccountProjects();
  await screen.findByText("Active everywhere");
  const stop = answerQuestions(() => true);
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  const link = await screen.findByRole("link", { name: "look through them or delete them" });
  stop();
  // The id has to be in the link, since the deleted project can no longer be looked up in the
  // list.
  expect(link.getAttribute("href")).toMatch(/\/app\/chats\?tesk_project_id=p1$/);
});

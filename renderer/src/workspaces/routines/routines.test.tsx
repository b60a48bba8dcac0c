/** Routines: what asks before it runs, and whose runs are shown. */

import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../../dev/fakeBridge.ts";
import RoutinesWorkspace from "./index.tsx";
import { centsText, exportName } from "./texts.ts";
import type { Run } from "./useRoutines.ts";

/**
 * Mounts the screen over a fake bridge. Answers given here replace the sample ones channel by
 * channel, so a test states just what differs. The bridge has to stand on `globalThis` before
 * `render`, because the screen asks for its list as soon as it is mounted. `sent` gives back the
 * payloads that a channel has received, in order.
 */
const open = (answers: Answers = {}) => {
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  render(<RoutinesWorkspace />);
  const { sent } = fake;
  return { user: userEvent.setup(), sent };
};
// Without this a bridge would stay behind for the next test, with the answers of the one before.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

test("money and file names", () => {
  expect(centsText(250)).toBe("$2.50");
  // A missing amount counts as 0 cents, so it reads as money and not as a gap.
  expect(centsText(undefined)).toBe("$0.00");
  // The space and the dot are each replaced by a hyphen; the only dots left are those of the
  // ending.
  expect(exportName("daily report.beta")).toBe("daily-report-beta.dwq.yml");
});

test("an action that changes something runs only after the user agreed", async () => {
  // Refuses at first. The same mock is switched to agree further down, so both outcomes are seen
  // on one screen.
  const asked = vi.fn(() => false);
  answerQuestions(asked);
  const { user, sent } = open();
  await user.click(await screen.findByRole("button", { name: "Run action" }));
  await user.click(screen.getByRole("button", { name: "Confirm and run" }));
  // A single question after two clicks: the first action, which only reads, ran without one.
  expect(asked.mock.calls).toEqual([
    ['Allow action "write_note" (anthropic) to run with side effects: file_write?'],
  ]);
  asked.mockReturnValue(true);
  await user.click(screen.getByRole("button", { name: "Confirm and run" }));
  // The refused attempt is missing here, which shows that refusing sends nothing. `confirmed` is
  // true only for the action that was asked about.
  expect(sent("tesk.executeAction")).toEqual([
    { actionName: "read_calendar", vendor: "mistral", inputJson: "{}", confirmed: false },
    { actionName: "write_note", vendor: "anthropic", inputJson: "{}", confirmed: true },
  ]);
});

test("a run can't be started again because another action has ended meanwhile", async () => {
  answerQuestions(() => true);
  // This promise never settles, so the run stays under way for the whole test.
  const { user, sent } = open({ "routines.runNow": () => new Promise(() => {}) });
  await user.click(await screen.findByRole("button", { name: "Run preview now" }));
  // Pausing is a second action that starts and ends while the run is still going. Its end must not
  // clear the mark of the run.
  await user.click(screen.getByRole("button", { name: "Pause schedule" }));
  await screen.findByRole("button", { name: "Enable schedule" });
  expect(screen.getByRole("button", { name: "Running…" })).toBeTruthy();
  // Clicking the busy button has to do nothing: the count below stays at one.
  await user.click(screen.getByRole("button", { name: "Running…" }));
  expect(sent("routines.runNow")).toHaveLength(1);
  await user.click(screen.getByRole("button", { name: "Stop" }));
  expect(sent("routines.stop")).toEqual([{ id: "site-diary" }]);
});

test("the runs of one routine never stand under another, however late they come", async () => {
  const history = sampleAnswers()["routines.history"];
  // Does nothing until the held-back request puts its own `resolve` here. Calling it later lets
  // that answer through.
  let answer: () => void = () => {};
  const { user } = open({
    "routines.history": async (payload) => {
      // Only the runs of the routine that is selected first are held back; those of any other come
      // at once.
      if (payload.id === "site-diary")
        await new Promise<void>((resolve) => {
          answer = resolve;
        });
      return history?.(payload) as never;
    },
  });
  // The selection moves on while the first routine's runs are still on their way. They are let go
  // only afterwards, so they arrive for a routine that is no longer shown.
  await user.click(await screen.findByRole("button", { name: /^Timber prices/ }));
  answer();
  expect(await screen.findByText("No runs recorded yet.")).toBeTruthy();
  // Gives the late answer time to reach the screen. Checked at once, the lines below would pass
  // even if it were shown a moment later.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(screen.getByRole("heading", { name: "Timber prices" })).toBeTruthy();
  expect(screen.getByText("0 loaded")).toBeTruthy();
});

test("a routine of the account is deleted only after a question that names the account", async () => {
  const asked = vi.fn(() => false);
  answerQuestions(asked);
  const { user, sent } = open();
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  // The part about the account is added only for a routine that has a runner, so this also shows
  // that the sample one has it.
  expect(asked.mock.calls).toEqual([[expect.stringMatching(/^Delete Site diary\?.* from your account/)]]);
  expect(sent("routines.delete")).toEqual([]);
});

test("the same file can be imported twice in a row", async () => {
  const { user, sent } = open();
  // The same input element is used for both uploads. A file input reports a change only when its
  // selection differs, so the second upload arrives only if the screen has emptied the input after
  // the first.
  const picker = await screen.findByLabelText("Import YAML");
  const file = new File(["name: Weekly letter"], "letter.yml", { type: "text/yaml" });
  await user.upload(picker, file);
  await screen.findByRole("button", { name: /^Weekly letter/ });
  await user.upload(picker, file);
  // The file names no id, so nothing is replaced and no question comes up: two entries of the same
  // name stand side by side.
  expect(await screen.findAllByRole("button", { name: /^Weekly letter/ })).toHaveLength(2);
  expect(sent("routines.import")).toEqual([{ yaml: "name: Weekly letter" }, { yaml: "name: Weekly letter" }]);
});

test("a file takes the place of another routine only after the user agreed", async () => {
  const asked = vi.fn(() => false);
  answerQuestions(asked);
  const { routines = [] } = (await sampleAnswers()["routines.list"]?.(undefined)) ?? {};
  const { user, sent } = open({
    "routines.list": () => ({ routines: routines.map((one) => ({ ...one, dwpId: `@me/${one.id}` })) }),
  });
  await screen.findByRole("button", { name: /^Timber prices/ });
  const send = (id: string) =>
    user.upload(screen.getByLabelText("Import YAML"), new File([`meta: {id: "@me/${id}"}`], "letter.yml"));
  await send("price-watch");
  // The question comes only after the file's text has been read, which happens later than the
  // upload itself. That is why this is polled.
  await expect.poll(() => asked.mock.calls).toHaveLength(1);
  expect(sent("routines.import")).toEqual([]);
  await screen.findByLabelText("Import YAML");
  await send("letter");
  await expect.poll(() => sent("routines.import")).toHaveLength(1);
  expect(asked.mock.calls).toEqual([[expect.stringMatching(/^Replace Timber prices\?/)]]);
});

test("a new version that waits to be enabled says so until it is", async () => {
  // One set of answers serves both the import below and the screen, so that switching the routine
  // off in one is seen by the other.
  const answers = sampleAnswers();
  const { user } = open({
    ...answers,
    "routines.import": async () => {
      // Plays a service that takes the new version but leaves it switched off. The list that is
      // read after the import then shows a routine that has a schedule and is not enabled, which
      // is when the notice appears.
      await answers["routines.setEnabled"]?.({ id: "site-diary", enabled: false });
      return answers["routines.get"]?.({ id: "site-diary" }) as never;
    },
  });
  await screen.findByRole("button", { name: "Pause schedule" });
  await user.upload(screen.getByLabelText("Import YAML"), new File(["name: Site diary"], "diary.yml"));
  await screen.findByText(/^“Site diary” is imported, but switched off/);
  await user.click(await screen.findByRole("button", { name: "Enable schedule" }));
  // Enabling reads the list again, and the notice depends on the routine being off, so it goes
  // without being dismissed.
  await expect.poll(() => screen.queryByText(/is imported, but switched off/)).toBeNull();
});

test.each([
  ["search_web", "What to look for"],
  ["read_context_memory", "Subject"],
])("output is set like an answer, and %s waits for the text that it needs", async (name, label) => {
  const answers = sampleAnswers();
  // Borrows a complete action from the samples and changes only its id and name, because the form
  // is chosen by these.
  const { actions: [action] = [] } = (await answers["tesk.listActions"]?.({})) ?? {};
  const { user, sent } = open({
    "tesk.listActions": () => ({ actions: action ? [{ ...action, id: name, name }] : [] }),
    "routines.history": async (payload) => {
      const { runs = [] } = (await answers["routines.history"]?.(payload)) ?? {};
      // The preview and the full output differ on purpose. A heading “Today” can come only from
      // the full one, and only if its `##` is set as Markdown.
      const long = { outputPreview: "Only the beginning", output: "## Today" };
      return { id: payload.id, runs: runs.slice(0, 1).map((run) => ({ ...run, ...long })) };
    },
  });
  expect(await screen.findByRole("heading", { name: "Today" })).toBeTruthy();
  expect(await screen.findByRole("button", { name: "Run action" })).toHaveProperty("disabled", true);
  // Enter sends the form, so the button need not be clicked. Under either label the text ends up
  // in the field `query`.
  await user.type(screen.getByLabelText(label), "geese{Enter}");
  expect(sent("tesk.executeAction")).toMatchObject([{ inputJson: '{"query":"geese"}' }]);
});

test("Refresh brings a scheduled run that has ended meanwhile", async () => {
  const routine = {
    id: "brief",
    name: "Brief",
    enabled: true,
    schedule: "* * * * *",
    timezone: "UTC",
    description: "",
    budgetCentsPerRun: 25,
  };
  // Filled later in the test. The answers below read it at each call, so a push changes what the
  // next reading finds.
  const runs: Run[] = [];
  // `lastRunAt` is left out until there is a run, as with a routine that has not run yet.
  const read = () => ({ ...routine, ...(runs[0] && { lastRunAt: runs[0].startedAt }) });
  const { user } = open({
    "routines.list": () => ({ routines: [read()] }),
    "routines.get": () => ({ routine: read() }),
    "routines.history": () => ({ id: routine.id, runs: [...runs] }),
  });
  await screen.findByText("No runs recorded yet.");
  // The run appears behind the screen's back: nothing was clicked to start it, just as when a
  // schedule does.
  runs.push({
    startedAt: "2026-03-02T08:00:00.000Z",
    status: "success",
    outputPreview: "Feed the geese.",
    costCents: 0,
    errorMessage: "",
  });
  await user.click(screen.getByRole("button", { name: "Refresh" }));
  await screen.findByText("Feed the geese.");
});

test("a list that could not be loaded is not called empty", async () => {
  // Held in a variable and called through a wrapper, so that the same channel can fail first and
  // answer later.
  let routines: (() => never) | (() => { routines: [] }) = () => {
    throw new Error("The local service is not running.");
  };
  const { user } = open({ "routines.list": () => routines() });
  await screen.findByText("Your routines could not be loaded.");
  // A failed reading leaves the list undefined, which must not be taken for a list without
  // entries.
  expect(screen.queryByText("No routines yet.")).toBeNull();
  routines = () => ({ routines: [] });
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("No routines yet.");
});

test("one routine's runs that could not be loaded are not called none, and “Try again” loads them", async () => {
  let isAway = true;
  const { user } = open({
    "routines.history": ({ id }) => {
      // Only one routine fails, while the list and the other routine's runs can be read.
      if (isAway && id === "site-diary") throw new Error("The service of your account can't be reached.");
      return { id, runs: [] };
    },
  });
  await screen.findByRole("button", { name: "Try again" });
  expect(screen.queryByText("No runs recorded yet.")).toBeNull();
  await user.click(screen.getByRole("button", { name: /^Timber prices/ }));
  await screen.findByText("No runs recorded yet.");
  // The failure belonged to the routine before, so selecting another one clears it.
  expect(screen.queryByRole("button", { name: "Try again" })).toBeNull();
  await user.click(screen.getByRole("button", { name: /^Site diary/ }));
  const again = await screen.findByRole("button", { name: "Try again" });
  isAway = false;
  // The list never failed here. Trying again therefore has to read the runs of a routine that is
  // already selected, although the selection itself doesn't change.
  await user.click(again);
  await screen.findByText("No runs recorded yet.");
});

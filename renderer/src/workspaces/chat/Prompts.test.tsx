/** What stands above the composer: the way out after a failure, and a look at what will be sent. */
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../../dev/fakeBridge.ts";
import type { Project } from "../../lib/bridge/index.ts";
import type { ChatState } from "./chatState.ts";
import { createDraft } from "./draft.ts";
import { OutgoingPreview } from "./Previews.tsx";
import { ProjectNote, Prompts } from "./Prompts.tsx";
import { FirstModel } from "./thread/FirstModel.tsx";
import { Thread } from "./thread/Thread.tsx";
import { WorkbenchContext } from "./useChat.ts";
import { createWorkbench } from "./workbench.ts";

// The tests share one global scope, so each must leave it without the globals that it has set.
afterEach(() => {
  vi.unstubAllGlobals();
  // startWorkbench sets this with Object.assign, so vi.unstubAllGlobals does not know of it and it
  // must be deleted by hand.
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

/** With a question that waits in the composer. */
function startWorkbench(answers: Answers = {}, activeProject = (): Project | undefined => undefined) {
  // A test names only the commands whose answers matter to it; these replace the samples of the
  // same name.
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  // Put in place before the workbench is made, so that calls to the bridge find the fake.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const workbench = createWorkbench({
    onTrace: () => {},
    activeProject,
    focusComposer: () => {},
    draft: createDraft(),
  });
  // In private mode a turn goes out through primaryStage.dispatch, which the tests count or make
  // fail. The last test changes to Smart, where it is chat.send.
  workbench.changeMode("private");
  workbench.draft.set("Which joists?");
  return { fake, workbench };
}

// Three attempts fail in turn: a preview, a settings change and a real send. Only the last may
// offer "Retry", because that button sends what stands in the composer.
test("only a question that was to be sent is sent by trying again", async () => {
  // The three commands fail with the same words, so the alert does not tell them apart; the
  // buttons and the recorded calls do.
  const fail = () => {
    throw new Error("The local service is busy.");
  };
  const { fake, workbench } = startWorkbench({
    "primaryStage.shapePrompt": fail,
    "primaryStage.dispatch": fail,
    "commands.execute": fail,
  });
  render(
    <WorkbenchContext value={workbench}>
      <Prompts />
    </WorkbenchContext>,
  );

  await act(workbench.previewOutgoing);
  expect(screen.getByRole("alert").textContent).toContain("is busy");
  // The failure is shown without a way out, as WayOut draws nothing when no turn was to be sent.
  expect(screen.queryByRole("button")).toBeNull();

  // Puts the change into the state directly, which is enough for PendingChange to appear.
  act(() => workbench.store.setState({ pendingChange: { strategy: "debate" } }));
  await userEvent.click(screen.getByRole("button", { name: "Apply" }));
  expect((await screen.findByRole("alert")).textContent).toContain("is busy");
  // Both buttons belong to the change, which still waits after its failure. The exact list shows
  // that no "Retry" has joined them.
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual(["Apply", "Cancel"]);
  // Neither the preview nor the failed change has sent the question.
  expect(fake.sent("primaryStage.dispatch")).toEqual([]);

  await act(() => workbench.sendChatTurn());
  await userEvent.click(screen.getByRole("button", { name: "Retry" }));
  // One call from sendChatTurn and one from "Retry". The fake records a call even if its answer
  // throws.
  await waitFor(() => expect(fake.sent("primaryStage.dispatch")).toHaveLength(2));
});

test("a preview ends with the project whose instructions and memories it shows", async () => {
  const { workbench } = startWorkbench();
  // Drawing through one function keeps the same component mounted on rerender, so only the
  // projectId changes.
  const draw = (projectId: string | undefined) => (
    <WorkbenchContext value={workbench}>
      <OutgoingPreview projectId={projectId} />
    </WorkbenchContext>
  );
  const { rerender } = render(draw(undefined));
  await act(workbench.previewOutgoing);
  // getByText throws when nothing matches, so this is itself a check: the preview must be there
  // before its end means anything.
  screen.getByText(/local sources used/);
  // The new projectId makes the effect's cleanup run, and that drops the preview.
  rerender(draw("harbour"));
  expect(screen.queryByText(/local sources used/)).toBeNull();
});

// The workbench sends with Barn as the active project while the list shows Pond as active, which
// is how a choice made elsewhere looks to this chat.
test("an open chat says that its next question takes it to the project that another device has chosen, and can stay", async () => {
  const [barn, pond] = ["Barn", "Pond"].map((title) => ({ id: title, title, active: false }) as Project);
  const { fake, workbench } = startWorkbench(
    { "projects.activate": () => ({ activeProjectId: "Barn", synced: true }) },
    () => barn,
  );
  const reload = vi.fn(async () => {});
  // Marks the one given project as active by identity. flatMap also leaves out an undefined entry,
  // which the destructured types allow.
  const draw = (active: Project | undefined) => (
    <WorkbenchContext value={workbench}>
      <ProjectNote
        projectState={{
          projects: [barn, pond].flatMap((one) => (one ? { ...one, active: one === active } : [])),
          ...{ source: "cloud", stale: false, loading: false, revision: 1 },
        }}
        onProjectsChanged={reload}
      />
    </WorkbenchContext>
  );
  const { rerender } = render(draw(pond));
  // The thread is still empty, so findHome gives nothing and there is no project to compare with
  // Pond.
  expect(screen.queryByRole("status")).toBeNull();
  // The saved turn leaves Barn's id in the thread, and from then on the chat has a home.
  await act(() => workbench.sendChatTurn());
  expect(screen.getByRole("status").textContent).toContain(
    "This chat belongs to “Barn”. Your next question takes it to “Pond”",
  );
  await userEvent.click(screen.getByRole("button", { name: "Stay in “Barn”" }));
  expect(fake.sent("projects.activate")).toEqual([{ id: "Barn" }]);
  // The list is read again only after the activation, so this may come a moment after the click.
  await waitFor(() => expect(reload).toHaveBeenCalled());
  // Draws what a reload would bring. With its own project active again, the note has nothing to
  // say.
  rerender(draw(barn));
  expect(screen.queryByRole("status")).toBeNull();
});

// The other branch of ProjectNote: the chat's home is known, but no project in the list has its
// id.
test("an open chat whose project is gone says where its next question takes it", async () => {
  const barn = { id: "barn", title: "Barn", active: true } as Project;
  const { workbench } = startWorkbench({}, () => barn);
  await act(() => workbench.sendChatTurn());
  // The copy keeps active from barn, so Pond is the active project and "barn" is gone from the
  // list.
  const projects = [{ ...barn, id: "pond", title: "Pond" }];
  render(
    <WorkbenchContext value={workbench}>
      <ProjectNote
        projectState={{ projects, source: "cloud", stale: false, loading: false, revision: 1 }}
        onProjectsChanged={async () => {}}
      />
    </WorkbenchContext>,
  );
  // Compares the whole text, so the sentence "This chat belongs to" would make it fail; there is
  // no title left to put into it.
  expect(screen.getByRole("status").textContent).toBe(
    "Your next question takes this chat to “Pond”, which is active.",
  );
});

// FirstModel and Prompts can both lead to a vendor, and here they are drawn together.
test("without a model the way to one stands once, and again in a new conversation", async () => {
  const { workbench } = startWorkbench({
    "primaryStage.listProviders": () => ({ online: true, providers: [] }),
    "primaryStage.dispatch": () => {
      // The code, not the message, marks the failure as one of a missing vendor.
      throw Object.assign(new Error("No model is connected yet."), { code: "PROVIDER_NOT_CONNECTED" });
    },
  });
  render(
    <WorkbenchContext value={workbench}>
      <FirstModel />
      <Prompts />
    </WorkbenchContext>,
  );
  // findByRole rejects when two buttons match as well as when none does, so each call checks that
  // there is exactly one.
  const wayOut = () => screen.findByRole("button", { name: "Connect a vendor" });
  await wayOut();
  await act(() => workbench.sendChatTurn());
  await wayOut();
  // By now the failed turn belongs to the old conversation, and the way must still be there
  // without it.
  await act(workbench.newConversation);
  await wayOut();
});

test("whoever has an account is also led to the models that its service may have", async () => {
  const { workbench } = startWorkbench({
    "primaryStage.listProviders": () => ({ online: true, providers: [] }),
  });
  // Only the state field is filled in, which is enough to count as signed in.
  workbench.store.setState({ account: { state: "signed-in" } as ChatState["account"] });
  render(
    <WorkbenchContext value={workbench}>
      <FirstModel />
    </WorkbenchContext>,
  );
  await userEvent.click(await screen.findByRole("button", { name: "Use Smart mode" }));
  // The button must change the mode itself, not just lead to a place where it can be changed.
  expect(workbench.store.getState().contextPlane).toBe("cloud");
  expect(screen.queryByText("Connect a model first")).toBeNull();
});

// Each row holds the fields that replace those of the sample reply, and the words that the thread
// must then show.
test.each([
  [{ mode: "single" }, /^Only this model was asked\. “Best of several” needs a vendor/],
  [{ mode: "council", isLone: true }, /^This is one model's answer alone/],
  [
    { verification: { level: "full", verdict: "unknown", score: 0, autoUpgraded: false, flags: [] } },
    /gave no verdict\.$/,
  ],
])("whoever wanted several models and a check, and got one answer, reads so: %j", async (reply, text) => {
  // Thread is drawn with an observer that reports nothing, as sizes play no part in this test.
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  // Taken before the workbench gets its own "chat.send", which calls it and lays the row's fields
  // over the result.
  const sample = sampleAnswers()["chat.send"];
  const { workbench } = startWorkbench({
    "chat.send": async (turn) =>
      ({ ...((await sample?.(turn)) as object), verification: undefined, ...reply }) as never,
  });
  // Changing the mode sets that mode's defaults, so the strategy and the level are chosen after
  // it.
  workbench.changeMode("smart");
  workbench.store.setState({ strategy: "council", verifyLevel: "full" });
  render(
    <WorkbenchContext value={workbench}>
      <Thread onSaveArtifact={() => {}} />
    </WorkbenchContext>,
  );
  await act(() => workbench.sendChatTurn());
  await screen.findByText(text);
  // Holds for the three rows: two replies carry no verification, and the third has one with the
  // verdict "unknown".
  screen.getByText(/^This answer was not verified\./);
});

/** What stands above the composer: the way out after a failure, and a look at what will be sent. */
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../../dev/fakeBridge.ts";
import { createDraft } from "./draft.ts";
import { OutgoingPreview } from "./Previews.tsx";
import { Prompts } from "./Prompts.tsx";
import { FirstModel } from "./thread/FirstModel.tsx";
import { WorkbenchContext } from "./useChat.ts";
import { createWorkbench } from "./workbench.ts";

afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

/** With a question that waits in the composer. */
function startWorkbench(answers: Answers = {}) {
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const workbench = createWorkbench({
    onTrace: () => {},
    activeProject: () => undefined,
    focusComposer: () => {},
    draft: createDraft(),
  });
  workbench.changeMode("private");
  workbench.draft.set("Which joists?");
  return { fake, workbench };
}

test("only a question that was to be sent is sent by trying again", async () => {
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
  expect(screen.queryByRole("button")).toBeNull();

  act(() => workbench.store.setState({ pendingChange: { strategy: "debate" } }));
  await userEvent.click(screen.getByRole("button", { name: "Apply" }));
  expect((await screen.findByRole("alert")).textContent).toContain("is busy");
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual(["Apply", "Cancel"]);
  expect(fake.sent("primaryStage.dispatch")).toEqual([]);

  await act(() => workbench.sendChatTurn());
  await userEvent.click(screen.getByRole("button", { name: "Retry" }));
  await waitFor(() => expect(fake.sent("primaryStage.dispatch")).toHaveLength(2));
});

test("a preview ends with the project whose instructions and memories it shows", async () => {
  const { workbench } = startWorkbench();
  const draw = (projectId: string | undefined) => (
    <WorkbenchContext value={workbench}>
      <OutgoingPreview projectId={projectId} />
    </WorkbenchContext>
  );
  const { rerender } = render(draw(undefined));
  await act(workbench.previewOutgoing);
  screen.getByText(/local sources used/);
  rerender(draw("harbour"));
  expect(screen.queryByText(/local sources used/)).toBeNull();
});

test("without a model the way to one stands once, and again in a new conversation", async () => {
  const { workbench } = startWorkbench({
    "primaryStage.listProviders": () => ({ online: true, providers: [] }),
    "primaryStage.dispatch": () => {
      throw Object.assign(new Error("No model is connected yet."), { code: "PROVIDER_NOT_CONNECTED" });
    },
  });
  render(
    <WorkbenchContext value={workbench}>
      <FirstModel />
      <Prompts />
    </WorkbenchContext>,
  );
  const wayOut = () => screen.findByRole("button", { name: "Connect a vendor" });
  await wayOut();
  await act(() => workbench.sendChatTurn());
  await wayOut();
  await act(workbench.newConversation);
  await wayOut();
});

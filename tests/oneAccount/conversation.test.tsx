/** One conversation in the web app and in the window at the same time, with the real service and the real daemon. */
import { waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { desktopTokens } from "#service/testing/testCloud.ts";
import { startChat } from "#src/pages/chat/testing/chatPage.tsx";
import { sampleAnswers } from "../../renderer/dev/answers.ts";
import { createFakeBridge } from "../../renderer/dev/fakeBridge.ts";
import { continueInChat } from "../../renderer/src/lib/chatDraft.ts";
import { createDraft } from "../../renderer/src/workspaces/chat/draft.ts";
import { createWorkbench } from "../../renderer/src/workspaces/chat/workbench.ts";

async function openWindow(chat: Awaited<ReturnType<typeof startChat>>) {
  const daemon = await startTestDaemon(() => "From the window's model.");
  const line = await chat.cloud.openLine();
  await daemon.connect();
  await daemon.signIn(line.origin, await desktopTokens(chat.account));
  const history = createConversationHistoryProvider(daemon.client);
  const { send } = createChatRuntimeProvider(daemon.client);
  const fake = createFakeBridge({ ...sampleAnswers(), "history.get": history.get, "chat.send": send });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const workbench = createWorkbench({
    onTrace: () => {},
    activeProject: () => undefined,
    focusComposer: () => {},
    draft: createDraft(),
  });
  const stop = workbench.start();
  onTestFinished(async () => {
    stop();
    Reflect.deleteProperty(globalThis, "corvaneDesktop");
    await daemon.stop();
  });
  const texts = () => workbench.store.getState().thread.map(({ content }) => content);
  return {
    ...workbench,
    line,
    texts,
    sync: daemon.syncAccount,
    follow: () => fake.emit("history.changed", {}),
    async open(id: string) {
      await daemon.syncAccount();
      continueInChat((await history.get({ id: `account:${id}` })).conversation);
      onTestFinished(workbench.enter());
      await waitFor(() => expect(texts()).not.toEqual([]));
    },
  };
}

test("the same question at the same time, and offline meanwhile: both ends have every question and answer, once", async () => {
  const chat = await startChat();
  chat.vendors.answerNext("Hello.", "From the web's model.", "Third.");
  chat.open();
  await chat.ask("Hello");
  await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
  const window = await openWindow(chat);
  await window.open(chat.params().get("thread") ?? "");

  window.line.cut();
  await Promise.all([chat.ask("Go on"), window.sendChatTurn("Go on")]);
  await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
  await window.line.mend();
  await window.sync();
  const all = ["Hello", "Hello.", "Go on", "From the web's model.", "Go on", "From the window's model."];
  expect(await chat.stored()).toEqual(all);

  window.follow();
  await waitFor(() => expect(window.texts()).toEqual(all));
  await chat.ask("Go on");
  expect(
    chat
      .turns()
      .at(-1)
      ?.context.map(({ content }) => content),
  ).toEqual(all);
  await waitFor(async () => expect(await chat.stored()).toEqual([...all, "Go on", "Third."]));
  await window.sync();
  window.follow();
  await waitFor(() => expect(window.texts()).toEqual([...all, "Go on", "Third."]));
});

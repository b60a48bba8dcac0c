/** The composer names the model that the next question goes to. */
import { fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";
import { ModelSwitcher } from "./ModelSwitcher.tsx";

afterEach(() => void Reflect.deleteProperty(globalThis, "corvaneDesktop"));

test("a chat that stays with a model on this computer names it, until another is selected", async () => {
  const { bridge } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const open = {
    onActiveChange: () => {},
    isPrivate: false,
    privateChoice: undefined,
    onPrivateChoice: () => {},
  };
  const { rerender } = render(<ModelSwitcher {...open} revision="1" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: Mistral Large" });
  await bridge.models?.selectAutomatic();
  rerender(<ModelSwitcher {...open} revision="2" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: llama3.2:3b" });
  rerender(<ModelSwitcher {...open} revision="2" localModel={undefined} />);
  await screen.findByRole("button", { name: "Model: Automatic" });
});

test("an earlier private chat names the model that it has brought along; another one is picked for all chats", async () => {
  const { bridge, sent } = createFakeBridge({
    ...sampleAnswers(),
    "primaryStage.getProviderChoice": ({ contextId = "default" }) =>
      contextId === "default"
        ? { contextId, choice: { vendor: "mistral" }, model: "mistral-large" }
        : { contextId, choice: { vendor: "ollama" }, model: "qwen3:8b" },
  });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const onPrivateChoice = vi.fn();
  const open = { onActiveChange: () => {}, isPrivate: true, revision: "", localModel: undefined };
  render(<ModelSwitcher {...open} privateChoice="earlier-chat" onPrivateChoice={onPrivateChoice} />);
  fireEvent.click(await screen.findByRole("button", { name: "Model: qwen3:8b" }));
  fireEvent.click(await screen.findByText("Mistral Large"));
  await vi.waitFor(() => expect(onPrivateChoice).toHaveBeenCalledOnce());
  expect(sent("primaryStage.setProviderChoice")).toEqual([{ vendor: "mistral", model: "mistral-large" }]);
});

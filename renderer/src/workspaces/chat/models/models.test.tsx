/** The composer names the model that the next question goes to. */
import { render, screen } from "@testing-library/react";
import { afterEach, test } from "vitest";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";
import { ModelSwitcher } from "./ModelSwitcher.tsx";

afterEach(() => void Reflect.deleteProperty(globalThis, "corvaneDesktop"));

test("a chat that stays with a model on this computer names it, until another is selected", async () => {
  const { bridge } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const open = { onActiveChange: () => {}, isPrivate: false };
  const { rerender } = render(<ModelSwitcher {...open} revision="1" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: Mistral Large" });
  await bridge.models?.selectAutomatic();
  rerender(<ModelSwitcher {...open} revision="2" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: llama3.2:3b" });
  rerender(<ModelSwitcher {...open} revision="2" localModel={undefined} />);
  await screen.findByRole("button", { name: "Model: Automatic" });
});

/** The composer names the model that the next question goes to. */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";
import { ModelSwitcher } from "./ModelSwitcher.tsx";

// Each test puts its own fake bridge on globalThis; removing it keeps one test's answers out of
// the next.
afterEach(() => void Reflect.deleteProperty(globalThis, "corvaneDesktop"));

test("a chat that stays with a model on this computer names it, until another is selected", async () => {
  const { bridge } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  // Leaves out localModel and revision, which each drawing sets for itself.
  const open = {
    onActiveChange: () => {},
    isPrivate: false,
    keptModel: undefined,
    onPick: () => {},
  };
  // The sample account has a model selected, and a selection goes before localModel, so the local
  // name must not appear yet.
  const { rerender } = render(<ModelSwitcher {...open} revision="1" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: Mistral Large" });
  // Called on the bridge directly, so the component learns nothing of it until the revision
  // changes.
  await bridge.models?.selectAutomatic();
  rerender(<ModelSwitcher {...open} revision="2" localModel="llama3.2:3b" />);
  await screen.findByRole("button", { name: "Model: llama3.2:3b" });
  // The revision stays the same: losing the local model alone must bring the automatic choice to
  // the button, without a new reading.
  rerender(<ModelSwitcher {...open} revision="2" localModel={undefined} />);
  await screen.findByRole("button", { name: "Model: Automatic" });
});

// keptModel goes before any selection in both modes, so the button names it although the account
// has chosen another model.
test.each([true, false])(
  "an earlier chat names the model that it has brought along; another one is picked for all, private: %s",
  async (isPrivate) => {
    const { bridge, sent } = createFakeBridge(sampleAnswers());
    Object.assign(globalThis, { corvaneDesktop: bridge });
    const onPick = vi.fn();
    const open = { onActiveChange: () => {}, isPrivate, revision: "", localModel: "qwen3:8b" };
    render(<ModelSwitcher {...open} keptModel="qwen3:8b" onPick={onPick} />);
    fireEvent.click(await screen.findByRole("button", { name: "Model: qwen3:8b" }));
    fireEvent.click(await screen.findByText("Mistral Large"));
    // The hook calls onPick only after the bridge has answered, so once this holds the request has
    // been sent and can be counted.
    await vi.waitFor(() => expect(onPick).toHaveBeenCalledOnce());
    // The choice goes to a different bridge method in each mode, and one press may send it only
    // once.
    expect(sent(isPrivate ? "primaryStage.setProviderChoice" : "models.select")).toHaveLength(1);
  },
);

test("an unsaved fallback chain outlasts a new reading of the models, until another device changes the chain", async () => {
  const { bridge } = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const given = { onActiveChange: () => {}, onPick: () => {}, isPrivate: false };
  // Only the revision varies between drawings, so each new value stands for one more reading of
  // the catalogue.
  const draw = (revision: string) => (
    <ModelSwitcher {...given} localModel={undefined} keptModel={undefined} revision={revision} />
  );
  const { rerender } = render(draw("1"));
  // Reads the chain from the labels of its remove buttons, in the order on screen. The star is
  // disabled while loading, so waiting for it ensures that the new reading is over before the
  // chain is compared.
  const chain = async () => {
    const star = await screen.findByRole("button", { name: "Save Mistral Large" });
    // It rests while the models are read.
    await waitFor(() => expect(star).toHaveProperty("disabled", false));
    return screen.getAllByRole("button", { name: /from fallbacks$/ }).map(({ ariaLabel }) => ariaLabel);
  };
  const small = "Remove Mistral Small from fallbacks";

  fireEvent.click(await screen.findByRole("button", { name: "Model: Mistral Large" }));
  expect(await chain()).toEqual([small]);
  fireEvent.click(screen.getByRole("button", { name: "Add Claude Sonnet to fallback chain" }));
  // The stored chain is the same after this reading, so the hook still finds its unsaved edit made
  // over the same base and keeps it.
  rerender(draw("2"));
  expect(await chain()).toEqual([small, "Remove Claude Sonnet from fallbacks"]);

  // Stands for another device: the stored chain now differs from the one that the edit was made
  // over, so the edit with Claude Sonnet is given up.
  await bridge.models?.setFallbacks({ models: [{ vendor: "google", modelId: "gemini-pro" }] });
  rerender(draw("3"));
  expect(await chain()).toEqual(["Remove Gemini Pro from fallbacks"]);
});

test.each([true, false])(
  "a vendor that the account blocks is offered in Private mode alone, private: %s",
  async (isPrivate) => {
    const catalogue = await sampleAnswers()["models.list"]?.(undefined);
    const { models = [] } = catalogue ?? {};
    // Marks one vendor as blocked and leaves everything else in the sample catalogue as it was.
    const marked = models.map((model) => ({ ...model, blocked: model.vendor === "anthropic" }));
    const { bridge } = createFakeBridge({
      ...sampleAnswers(),
      ...(catalogue && { "models.list": () => ({ ...catalogue, models: marked }) }),
    });
    Object.assign(globalThis, { corvaneDesktop: bridge });
    const given = { onActiveChange: () => {}, onPick: () => {}, revision: "", isPrivate };
    render(<ModelSwitcher {...given} localModel={undefined} keptModel={undefined} />);
    fireEvent.click(await screen.findByRole("button", { name: /^Model: / }));
    // Waits for a card that is drawn in both modes. The query below does not wait, and would also
    // find nothing if the list were not there yet.
    await screen.findByRole("button", { name: "Save Mistral Large" });
    // A string name must match in full, so "Remove Claude Sonnet from fallbacks" would not count.
    // "Remove" instead of "Save" shows that this model is a favourite.
    const offered = screen.queryAllByRole("button", { name: "Remove Claude Sonnet" });
    expect(offered).toHaveLength(isPrivate ? 1 : 0);
    // The blocked favourite is missing from the chip's count too: 1 in Private mode, and no number
    // otherwise.
    screen.getByRole("button", { name: isPrivate ? "Saved 1" : "Saved" });
  },
);

/** What is typed on a whiteboard that can't be reached outlasts the window. */
import { fireEvent, render, waitFor, within } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { createDeviceStore } from "#ui/helpers/deviceStore.ts";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";

/**
 * Renders the whiteboard against a fake bridge and looks into the device store for entries whose
 * keys start with "typed:". Starting anew reloads the modules while the store stays, so the second
 * rendering can know the first one's words only from there. One test leaves the words unconfirmed
 * and expects a notice after the restart; the other lets the update succeed and expects the entry
 * to vanish.
 */
const { transact } = createDeviceStore("corvane-window", "wrap-key");
// Other tests of the window leave texts of their own.
beforeEach(() => transact("readwrite", (store) => store.delete(IDBKeyRange.bound("typed:", "typed;"))));
/** Longer than all that a new note says by itself. */
const WORDS = "Written on the train. ".repeat(9);
/**
 * Only the size is measured: WORDS has 22 × 9 = 198 characters, so more than 198 bytes must be
 * kept before the restart.
 */
const sizeOfKept = async () =>
  (
    await transact<{ text: ArrayBuffer }[]>("readonly", (store) =>
      store.getAll(IDBKeyRange.bound("typed:", "typed;")),
    )
  ).reduce((sum, { text }) => sum + text.byteLength, 0);
const listKept = async () =>
  (await transact("readonly", (store) => store.getAllKeys())).filter((key) => /^typed:/.test(String(key)));

/** Modules without a memory, as in a new window. */
async function startAnew() {
  // Must come before the imports. The whiteboard module draws its window id when it is loaded, so
  // only a fresh copy takes the earlier entry for another window's.
  vi.resetModules();
  const [{ DesktopWhiteboard }, { restoreKeptTexts }, { collaborationBridge }] = [
    await import("./DesktopWhiteboard.tsx"),
    await import("../../../lib/keptTexts.ts"),
    await import("../../../lib/bridge/index.ts"),
  ];
  void restoreKeptTexts();
  const { whiteboards } = await collaborationBridge.listWhiteboards();
  return within(
    render(<DesktopWhiteboard whiteboards={whiteboards} complete onRenamed={() => {}} />).container,
  );
}

test.each([
  [
    "can't be reached",
    () => {
      throw new Error("The service can't be reached.");
    },
  ],
  ["is slow to answer", () => new Promise<never>(() => {})],
])(
  "what a whiteboard that %s has not taken when Corvane ends is shown after the next start",
  async (_, take) => {
    const fake = createFakeBridge(sampleAnswers());
    Object.assign(globalThis, { corvaneDesktop: fake.bridge });
    const first = await startAnew();
    fireEvent.click(await first.findByRole("button", { name: "Add note" }));
    const content = (await first.findAllByLabelText("Block content")).at(-1) as HTMLElement;
    // The update for the new note must be out before the answer is swapped, so that it is the
    // typed words that get stuck.
    await waitFor(() => expect(fake.sent("collaboration.sendWhiteboardUpdate")).toHaveLength(1));
    fake.answer({ "collaboration.sendWhiteboardUpdate": take });
    fireEvent.change(content, { target: { value: WORDS } });
    await waitFor(async () => expect(await sizeOfKept()).toBeGreaterThan(WORDS.length));

    // The first window has ended without closing its board.
    const second = await startAnew();
    const words = await second.findByText(/Written on the train/, { selector: "p" });
    const notice = words.closest<HTMLElement>(".notice") as HTMLElement;
    expect(notice.textContent).toContain("Corvane was closed");
    fireEvent.click(within(notice).getByRole("button", { name: "Discard" }));
    await waitFor(async () => expect(await listKept()).toEqual([]));
  },
);

test("what arrives in the end is kept no longer", async () => {
  let fails = true;
  const fake = createFakeBridge({
    ...sampleAnswers(),
    "collaboration.sendWhiteboardUpdate": ({ boardId }) => {
      if (fails) throw new Error("The service can't be reached.");
      return { boardId, sent: true };
    },
  });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const board = await startAnew();
  fireEvent.click(await board.findByRole("button", { name: "Add note" }));
  // Seeing one entry first gives the later empty list its meaning: something was kept and then
  // removed.
  await waitFor(async () => expect(await listKept()).toHaveLength(1));
  fails = false;
  await waitFor(async () => expect(await listKept()).toEqual([]));
});

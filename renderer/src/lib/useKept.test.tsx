/** What is typed in the window and not handed in yet outlasts the page. */
import { renderHook, waitFor } from "@testing-library/react";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { createDeviceStore } from "#ui/helpers/deviceStore.ts";

/**
 * The tests read the database themselves, so they see the stored bytes and not what the module
 * hands back.
 */
const { transact } = createDeviceStore("corvane-window", "wrap-key");
/** Other tests of the window may have left texts of theirs. */
const onDisk = async () => {
  // The semicolon directly follows the colon in code order, so this range holds the keys that
  // begin with "typed:".
  const all = await transact<{ name: string; text: ArrayBuffer }[]>("readonly", (store) =>
    store.getAll(IDBKeyRange.bound("typed:", "typed;")),
  );
  return all.filter(({ name }) => name === "letter");
};

/** Modules without a memory, as after a crash of the page. */
async function startAnew() {
  vi.resetModules();
  // Both imports follow the reset, so the hook and the functions returned here share one new
  // `keptTexts` instance. The restoring isn't awaited, which is why tests wait for the text to
  // appear.
  const [{ useKept }, keptTexts] = [await import("./useKept.ts"), await import("./keptTexts.ts")];
  void keptTexts.restoreKeptTexts();
  const { result: letter } = renderHook(() => useKept<string>("letter", ""));
  return { letter, ...keptTexts };
}

test("a typed text is there again after a crash, lies encrypted, and goes once it is handed in", async () => {
  const { letter: before } = await startAnew();
  act(() => before.current[1]("Dear harbour master"));
  await waitFor(async () => expect(await onDisk()).toHaveLength(1));

  const { letter: after } = await startAnew();
  await waitFor(() => expect(after.current[0]).toBe("Dear harbour master"));
  const [entry] = await onDisk();
  // The pattern needs at least one character and no "harbour" anywhere. A missing entry becomes an
  // empty string and fails too.
  expect(String.fromCharCode(...new Uint8Array(entry?.text ?? []))).toMatch(/^(?!.*harbour)./s);

  // An empty text equals the initial value, for which the store keeps `undefined`, and the entry
  // goes.
  act(() => after.current[1](""));
  await waitFor(async () => expect(await onDisk()).toEqual([]));
});

test("after a new start, a text still belongs to the account in which it was typed", async () => {
  const before = await startAnew();
  await before.followTexts("ada@example.org");
  act(() => before.letter.current[1]("Dear harbour master"));
  // Only what has reached the disk outlasts the module reset, so the write is awaited before
  // starting anew.
  await waitFor(async () => expect(await onDisk()).toHaveLength(1));

  const { letter, followTexts } = await startAnew();
  await waitFor(() => expect(letter.current[0]).toBe("Dear harbour master"));
  await act(() => followTexts("ben@example.org"));
  expect(letter.current[0]).toBe("");
  await act(() => followTexts("ada@example.org"));
  expect(letter.current[0]).toBe("Dear harbour master");
});

test("what an earlier release has put aside, without its author, is for no other account once it is back", async () => {
  const { letter, keepText, followTexts, leaveTexts } = await startAnew();
  // The text is put aside under a name that carries the account, and must come back as plain
  // "letter" once that account is followed.
  keepText("left by cleo@example.org: letter", "Dear ferryman");
  await act(() => followTexts("cleo@example.org"));
  expect(letter.current[0]).toBe("Dear ferryman");
  await act(leaveTexts);
  expect(letter.current[0]).toBe("");
});

/** What is typed in the window and not handed in yet outlasts the page. */
import { renderHook, waitFor } from "@testing-library/react";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { createDeviceStore } from "#ui/helpers/deviceStore.ts";

const { transact } = createDeviceStore("corvane-window", "wrap-key");
/** Other tests of the window may have left texts of theirs. */
const onDisk = async () => {
  const all = await transact<{ name: string; text: ArrayBuffer }[]>("readonly", (store) =>
    store.getAll(IDBKeyRange.bound("typed:", "typed;")),
  );
  return all.filter(({ name }) => name === "letter");
};

/** Modules without a memory, as after a crash of the page. */
async function startAnew() {
  vi.resetModules();
  const [{ useKept }, { restoreKeptTexts }] = [await import("./useKept.ts"), await import("./keptTexts.ts")];
  void restoreKeptTexts();
  return renderHook(() => useKept<string>("letter", "")).result;
}

test("a typed text is there again after a crash, lies encrypted, and goes once it is handed in", async () => {
  const before = await startAnew();
  act(() => before.current[1]("Dear harbour master"));
  await waitFor(async () => expect(await onDisk()).toHaveLength(1));

  const after = await startAnew();
  await waitFor(() => expect(after.current[0]).toBe("Dear harbour master"));
  const [entry] = await onDisk();
  expect(String.fromCharCode(...new Uint8Array(entry?.text ?? []))).toMatch(/^(?!.*harbour)./s);

  act(() => after.current[1](""));
  await waitFor(async () => expect(await onDisk()).toEqual([]));
});

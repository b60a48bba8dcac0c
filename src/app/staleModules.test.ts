import { afterEach, expect, it, vi } from "vitest";
import { isChunkLoadError, reloadForNewChunks } from "./staleModules.ts";

afterEach(() => vi.unstubAllGlobals());

it("reloads by itself once in ten seconds, and whenever the user asks for it", async () => {
  const reload = vi.fn();
  vi.stubGlobal("location", { reload });
  vi.stubGlobal("fetch", async () => new Response());
  expect([reloadForNewChunks(), reloadForNewChunks(), reloadForNewChunks(true)]).toEqual([true, false, true]);
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(2));
  sessionStorage.setItem("dw_chunk_reload_at", String(Date.now() - 10_001));
  expect(reloadForNewChunks()).toBe(true);
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(3));
});

it("does not reload by itself where it could not remember having done so", () => {
  vi.stubGlobal("sessionStorage", undefined);
  expect(reloadForNewChunks()).toBe(false);
});

it.each([
  [new TypeError("Failed to fetch dynamically imported module: https://x/a.js"), true],
  [new TypeError("Importing a module script failed."), true],
  [new TypeError("Cannot read properties of undefined (reading 'default')"), true],
  ["ChunkLoadError", true],
  [new Error("The list could not be read."), false],
  [null, false],
])("tells a page that did not arrive from one that failed: %s", (error, expected) => {
  expect(isChunkLoadError(error)).toBe(expected);
});

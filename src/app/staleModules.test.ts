/*
 * Checks when a page reloads for a new release, which caches outlast that, and how a release that
 * has gone is told from a lost connection. Each test replaces the parts of the browser it needs,
 * such as location, caches or fetch, and the real ones return after it. The functions under test
 * look these up when they are called, so stubbing them inside a test is early enough.
 */
import { afterEach, expect, it, vi } from "vitest";
import { holdOffReload } from "../lib/drafts/holdTab.ts";
import { findHostRelease, isChunkLoadError, loadNewRelease } from "./staleModules.ts";

afterEach(() => {
  // Both are needed: the first undoes stubGlobal, the second the spy on querySelector.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it("puts a new release on by itself once in ten seconds, and whenever the user asks for it", async () => {
  const reload = vi.fn();
  vi.stubGlobal("location", { reload });
  // The first call stores the time of its reload, and the second finds it less than ten seconds
  // old.
  await loadNewRelease();
  await loadNewRelease();
  expect(reload).toHaveBeenCalledTimes(1);
  // A forced call skips the check altogether, so it neither reads nor writes the stored time.
  await loadNewRelease({ force: true });
  expect(reload).toHaveBeenCalledTimes(2);
  // One millisecond past the pause, which ends at exactly 10,000.
  sessionStorage.setItem("dw_chunk_reload_at", String(Date.now() - 10_001));
  await loadNewRelease();
  expect(reload).toHaveBeenCalledTimes(3);
  // Where it could not remember having done so, only the user may ask.
  vi.stubGlobal("sessionStorage", undefined);
  await loadNewRelease();
  expect(reload).toHaveBeenCalledTimes(3);
});

it("leaves what would end with the page to its user", async () => {
  const reload = vi.fn();
  vi.stubGlobal("location", { reload });
  const allowReload = holdOffReload();
  await loadNewRelease();
  expect(reload).not.toHaveBeenCalled();
  allowReload();
  // This reload goes through only if session storage holds no reload from the last ten seconds.
  await loadNewRelease();
  expect(reload).toHaveBeenCalled();
});

it("keeps what was downloaded beside the app, such as the model that hides names", async () => {
  // Deleting through the stub changes this set, so what remains in it is what survived.
  const names = new Set(["dw-shell-1.0.0", "dw-entity-model"]);
  const keys = async () => [...names];
  vi.stubGlobal("caches", { keys, delete: async (name: string) => names.delete(name) });
  vi.stubGlobal("location", { reload: vi.fn() });
  await loadNewRelease({ force: true });
  expect([...names]).toEqual(["dw-entity-model"]);
});

const typed = (type: string) => new Response("", { headers: { "Content-Type": type } });

it.each([
  ["text/javascript", "application/json", "this"],
  ["text/html", "application/json", "another"],
  // Such as the sign-in page of a train's network.
  ["text/html", "text/html", "unknown"],
  [undefined, undefined, "unknown"],
])("tells a new release from a lost connection: %s and %s", async (script, health, release) => {
  const entry = Object.assign(document.createElement("script"), { src: "/assets/index.js" });
  vi.spyOn(document, "querySelector").mockReturnValue(entry);
  vi.stubGlobal("fetch", async (url: string) => {
    // The script's address ends in “.js”; any other request counts as the health check.
    const type = url.endsWith(".js") ? script : health;
    if (!type) throw new TypeError("no network");
    return typed(type);
  });
  expect(await findHostRelease()).toBe(release);
});

it.each([
  [new TypeError("Failed to fetch dynamically imported module: https://x/a.js"), true],
  [new TypeError("Importing a module script failed."), true],
  [new TypeError("Cannot read properties of undefined (reading 'default')"), true],
  ["ChunkLoadError", true],
  [new Error("The list could not be read."), false],
  [null, false],
])("tells a page that did not arrive from one that failed: %s", (error, expected) => {
  // A bare string is matched as it stands, and null as the text “null”.
  expect(isChunkLoadError(error)).toBe(expected);
});

/*
 * Runs the self check from start to end on a fake window and then looks at what is left on disk. A
 * new temporary folder for each test keeps results apart. `check` returns only once `quit` was
 * called, so a test can read the files, or find them absent, without waiting any further.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runSelfCheck } from "./selfCheck.ts";
import { createFakeShell } from "./shell/testing/fakeShell.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "self-check-"));
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** Runs the checks on a page that answers every script but the one that holds `failing`. */
async function check(env: NodeJS.ProcessEnv, failing?: string) {
  const window = createFakeShell().openWindow();
  window.runScript = (script) => {
    // The message is empty on purpose: the error in the result must then be the fallback text,
    // "Files check failed".
    if (failing && script.includes(failing)) throw new Error("");
    return { mounted: true };
  };
  const quit = vi.fn();
  await runSelfCheck(window, quit, env);
  // `quit` is put off with setImmediate, so it may not have run yet when runSelfCheck resolves.
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce());
}
const inFolder = (name: string) => join(folder, name);

test("writes what it found, failed checks among it, for its owner alone", async () => {
  const CORVANE_SMOKE_RESULT_PATH = inFolder("result.json");
  const CORVANE_SMOKE_SCREENSHOT_PATH = inFolder("window.png");
  await check(
    { CORVANE_SMOKE_RESULT_PATH, CORVANE_SMOKE_SCREENSHOT_PATH, CORVANE_SMOKE_NONCE: "n" },
    "/files",
  );
  const text = readFileSync(CORVANE_SMOKE_RESULT_PATH, "utf8");
  expect(text).toMatch(/^\{"nonce":"n","ready":true,"bridgeCheck":.*\}\n$/);
  const result = JSON.parse(text);
  // The pattern above fixes the first three keys; those after them must stand in the order in
  // which the checks ran.
  expect(
    Object.keys(result)
      .slice(3)
      .map((name) => name.replace("Check", "")),
  ).toEqual("identity chat memory files projects connections library routines people privacy".split(" "));
  expect(result.filesCheck).toEqual({ error: "Files check failed" });
  expect(statSync(CORVANE_SMOKE_RESULT_PATH).mode & 0o777).toBe(0o600);
  // Byte 0 of a PNG file is no letter; bytes 1 to 3 spell the name.
  expect(readFileSync(CORVANE_SMOKE_SCREENSHOT_PATH).subarray(1, 4).toString()).toBe("PNG");
});

test.each([
  ["without a nonce", { CORVANE_SMOKE_NONCE: "" }],
  ["after a picture that can't be written", { CORVANE_SMOKE_SCREENSHOT_PATH: "/nowhere/at/all.png" }],
])("writes no result %s, and ends all the same", async (_name, env) => {
  const CORVANE_SMOKE_RESULT_PATH = inFolder("result.json");
  // `env` is spread last, so an empty nonce in a row replaces "n".
  await check({ CORVANE_SMOKE_RESULT_PATH, CORVANE_SMOKE_NONCE: "n", ...env });
  expect(existsSync(CORVANE_SMOKE_RESULT_PATH)).toBe(false);
});

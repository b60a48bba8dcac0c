/*
 * Exercises openExternal of a whole desktop object, with a script named xdg-open that records its
 * arguments or fails. The steps build on each other: the search path is changed first, then the
 * home folder, and the script is rewritten before the failure is checked.
 */
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, expect, test, vi } from "vitest";
import { temporaryFolder } from "../testing/testShell.ts";
import { createDesktop } from "./index.ts";

const folder = temporaryFolder();
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("opens an address in the system's browser as one argument, and says when that failed", async () => {
  const { facilities, close } = createDesktop({
    paths: { application: folder, resources: folder, userData: folder },
    display: async () => undefined,
    parent: () => undefined,
    emit: () => {},
  });
  const opener = join(folder, "xdg-open");
  const opens = (script: string) => {
    writeFileSync(opener, `#!/bin/sh\n${script}\n`);
    chmodSync(opener, 0o755);
  };
  // The folder comes first, so the script is found ahead of an installed xdg-open.
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  opens(`printf '%s|' "$@" > ${folder}/opened`);
  await facilities.openExternal("https://docs.example/?a=1&b=$(id);`id`");
  // The script ends each argument with a bar, so a single one at the end proves one argument, and
  // no shell has expanded $(id).
  expect(readFileSync(`${folder}/opened`, "utf8")).toBe("https://docs.example/?a=1&b=$(id);`id`|");
  // homedir follows HOME, so the copy of the page lands in the test's folder.
  vi.stubEnv("HOME", folder);
  mkdirSync(join(folder, ".hidden"));
  writeFileSync(join(folder, ".hidden/page.html"), "Mails");
  await facilities.openExternal(pathToFileURL(join(folder, ".hidden/page.html")).href);
  const copy = join(folder, "corvane-page.html");
  expect(readFileSync(`${folder}/opened`, "utf8")).toBe(`${pathToFileURL(copy).href}|`);
  expect(readFileSync(copy, "utf8")).toBe("Mails");
  // The script exits well within the opener's patience, so its code 3 still rejects the promise.
  opens("exit 3");
  await expect(facilities.openExternal("https://docs.example/")).rejects.toThrow("did not open");
  // This is no URL, so parsing throws before anything is spawned, and xdg-open never sees it as an
  // option.
  await expect(facilities.openExternal("--help")).rejects.toThrow();
  close();
});

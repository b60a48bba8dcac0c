/*
 * Registers the scheme with the system's real tools in a temporary data and config folder, then
 * lets them open a link and reads what the command received. The second test reads a service's
 * address back out of the entry that a registration wrote.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { temporaryFolder, until } from "../testing/testShell.ts";
import { findNamedService, registerScheme } from "./scheme.ts";

let folder: string;
beforeAll(() => {
  folder = temporaryFolder();
  // Set before the first registration, so that the entry and the default handler go to the test's
  // folder and not to the user's.
  vi.stubEnv("XDG_DATA_HOME", join(folder, "data"));
  vi.stubEnv("XDG_CONFIG_HOME", join(folder, "config"));
  vi.stubEnv("DISPLAY", "");
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("makes the system open the scheme's links with the command, its arguments unchanged", async () => {
  const program = join(folder, "open.sh");
  const got = join(folder, "got");
  // The output is written under another name and then moved, so the wait below never reads half of
  // it.
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > ${got}.part && mv ${got}.part ${got}\n`);
  chmodSync(program, 0o755);
  // The second argument holds what a desktop entry treats specially: in the file 100% becomes
  // 100%%, and the one backslash becomes four.
  expect(await registerScheme("corvane", [program, "/opt/My $HOME `x` 100% \\app.js", "--"])).toBe(true);
  const entry = join(folder, "data/applications/corvane-desktop.desktop");
  execFileSync("desktop-file-validate", [entry]);
  const handler = execFileSync("xdg-mime", ["query", "default", "x-scheme-handler/corvane"]);
  expect(String(handler).trim()).toBe("corvane-desktop.desktop");
  execFileSync("gio", ["launch", entry, "corvane://work/p1/w1"]);
  // The launched command runs on its own, so its file may not be there yet; a failed read means
  // another try.
  await until(() => {
    try {
      return readFileSync(got, "utf8");
    } catch {
      return undefined;
    }
  });
  // The empty last item comes from the newline after the link.
  expect(readFileSync(got, "utf8").split("\n")).toEqual([
    "/opt/My $HOME `x` 100% \\app.js",
    "--",
    "corvane://work/p1/w1",
    "",
  ]);
});

test("a team's service that a start has named is known to the next one, until one names none", async () => {
  const program = [process.execPath, "--"];
  // The address needs no quotes in the entry, so the pattern in findNamedService finds it right
  // after env.
  await registerScheme("corvane", ["env", "CORVANE_APP_URL=https://corvane.example.org", ...program]);
  expect(await findNamedService()).toBe("https://corvane.example.org");
  // A different command rewrites the entry, and with it the address is gone.
  await registerScheme("corvane", program);
  expect(await findNamedService()).toBeUndefined();
});

/** The application checks itself in its real window, with its real daemon, as any new user would find it. */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { chown, mkdtemp, readFile, rename, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, type Page, test } from "@playwright/test";
import { startCloudService } from "../cloudService.ts";

/**
 * Resolves with the collected output once the program has ended, and rejects on a non-zero exit
 * code. A failed packaging or a crashed window therefore fails the test without a check of its
 * own.
 */
const run = promisify(execFile);

/** Root may read and write everything, which would hide faults of the package. */
const ORDINARY_USER = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : undefined;

/**
 * Starts the service out of the given application folder, so the page is served from the moved
 * package. The service is ended before the desktop program is launched from the same folder.
 */
async function expectWebApp(application: string, page: Page) {
  const service = await startCloudService({}, application);
  try {
    await page.goto(service.origin);
    await expect(page.getByRole("heading", { name: "Create account" })).toBeVisible();
  } finally {
    await service.end();
  }
}

/**
 * Each way makes the program ready and returns its command as a list, with the options that are
 * merged into the launch. The loop below turns every entry into a test of its own.
 */
const WAYS = {
  "from the repository": async () => ({ program: [process.execPath, "dist/core/launch.js"], options: {} }),
  "packaged, moved elsewhere, as an ordinary user": async (folder: string, page: Page) => {
    // The blank in the second name is part of the trial: a path that is split at blanks somewhere
    // in the start would not be found.
    const [made, moved] = [join(folder, "made"), join(folder, "moved away")];
    await run(process.execPath, ["tools/package.mjs", made]);
    // After the move nothing stands at the path where the package was built, so a path written
    // down while building leads nowhere. Both names lie in one folder, so the rename stays within
    // one file system.
    await rename(made, moved);
    await expectWebApp(join(moved, "resources/app"), page);
    // A folder from mkdtemp is open to its owner only, so without this the other user could
    // neither reach the program nor write the results. Only the folder itself changes hands, not
    // what is in it.
    if (ORDINARY_USER) await chown(folder, ORDINARY_USER.uid, ORDINARY_USER.gid);
    // Spreading an undefined user adds nothing, so without root the program runs as whoever runs
    // the test. The root directory as working directory keeps relative paths from leading into the
    // repository.
    return { program: [join(moved, "corvane-desktop")], options: { ...ORDINARY_USER, cwd: "/" } };
  },
};

for (const [way, prepare] of Object.entries(WAYS))
  test(`every workspace mounts and every namespace answers, ${way}`, async ({ page }) => {
    const folder = await mkdtemp(join(tmpdir(), "corvane-e2e-"));
    const inFolder = (name: string) => join(folder, name);
    // This replaces the inherited environment and does not extend it, so settings of the
    // developer's shell cannot help the program along. HOME points to the new folder, which makes
    // it possible to look there for leftovers.
    const env = {
      PATH: process.env.PATH,
      HOME: folder,
      CORVANE_SMOKE_TEST: "1",
      CORVANE_SMOKE_NONCE: "a nonce",
      CORVANE_SMOKE_RESULT_PATH: inFolder("result.json"),
      CORVANE_SMOKE_SCREENSHOT_PATH: inFolder("window.png"),
    };
    try {
      const { program, options } = await prepare(folder, page);
      // With -a, xvfb-run looks for a free display number, so runs side by side do not collide.
      // The await lasts until the program has ended, and only then are the output and the result
      // file read.
      const { stdout } = await run("xvfb-run", ["-a", ...program], { env, ...options });
      expect(stdout).toContain("[corvane-desktop] runtime: ready (managed)");
      expect(stdout).toContain("[corvane-desktop] window-ready");
      expect(stdout).toContain("[corvane-cloud] The web app is at");
      for (const own of [".driftwell", ".config/corvane-desktop", ".local/share/corvane-cloud"])
        expect(existsSync(inFolder(own)), `the user's ${own}`).toBe(false);
      // Whatever remains after the four named fields is taken as pages with yes-or-no facts, so a
      // page that is added to the result is checked below without a change here.
      const { nonce, ready, bridgeCheck, identityCheck, ...pages } = JSON.parse(
        await readFile(inFolder("result.json"), "utf8"),
      );
      expect([nonce, ready, identityCheck.revealedWordCount]).toEqual(["a nonce", true, 24]);
      // The exact number matters: the loop only sees answers that exist, so a namespace that gave
      // none would go unnoticed without it.
      const answers = Object.entries(bridgeCheck).filter(([name]) => name.endsWith("Result"));
      expect(answers).toHaveLength(14);
      for (const [name, answer] of answers)
        expect(answer, `${name}: ${JSON.stringify(answer).slice(0, 300)}`).toMatchObject({ ok: true });
      for (const [name, facts] of Object.entries(pages))
        for (const [fact, holds] of Object.entries(facts as Record<string, boolean>))
          expect(holds, `${name}: ${fact}`).toBe(true);
      expect((await readFile(inFolder("window.png"))).length).toBeGreaterThan(10_000);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });

test("a self-check does not use the session in the user's credential store", async () => {
  const folder = await mkdtemp(join(tmpdir(), "corvane-e2e-"));
  const asked: unknown[] = [];
  // Stands in for the service that the stored session belongs to. It notes each address that is
  // asked for, and it answers so that no caller is left waiting.
  const usersService = createServer((request, response) => {
    asked.push(request.url);
    response.end("{}");
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a port, which can be read only once the server listens.
  await once(usersService, "listening");
  const origin = `http://127.0.0.1:${(usersService.address() as AddressInfo).port}`;
  const session = JSON.stringify({ origin, accessToken: "access", refreshToken: "refresh" });
  // Run with -e, so the first argument after the script is argv[1]: the session.
  const signIn = `new (require("@napi-rs/keyring").Entry)("driftwell-runtime", "session").setPassword(process.argv[1])`;
  // The shell gets the Node program as $0, the sign-in script as $1 and the session as $2. If
  // storing the session fails, && keeps the window from starting and the test fails.
  const script = '"$0" -e "$1" "$2" && xvfb-run -a "$0" dist/core/launch.js';
  try {
    const { stdout } = await run(
      "dbus-run-session",
      ["--", "tools/withKeyring.sh", "sh", "-c", script, process.execPath, signIn, session],
      { env: { ...process.env, HOME: folder, CORVANE_SMOKE_TEST: "1" } },
    );
    // Shows that the self-check really ran. Without this, an empty list of requests would also
    // come from a program that did nothing.
    expect(stdout).toContain("bridge-check: ");
    expect(asked).toEqual([]);
  } finally {
    usersService.close().closeAllConnections();
    await rm(folder, { recursive: true, force: true });
  }
});

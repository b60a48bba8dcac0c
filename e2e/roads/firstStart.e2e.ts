/** From `npm start` to the first answer and its cost, and to a mail without a look at the terminal. */
import { execFile, spawn } from "node:child_process";
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { removeProfiles } from "#desktop/shell/profile.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { acceptAgreement, fillRegistration, signIn } from "../cloudService.ts";
import { processesOf } from "../computers.ts";
import { button } from "../locators.ts";
import { expect, findBarriers, testWithOwnService as test } from "./fixtures.ts";
import { askOnWeb, pickFromAccountMenu, saveKey, sendOnWeb, startNewChat } from "./steps.ts";

/**
 * Used to register, to ask for the reset mail and to sign in again with the new password.
 */
const EMAIL = "ada@example.org";

test.use({ showsCookieBanner: true });

// The test starts the program as a user would, in a home folder of its own, and learns its address
// from what it prints. The later steps need the account, the key and the chat of the earlier ones,
// and the `finally` block stops the program even when a step fails.
test("npm start leads to an account, a key and an answer with its cost", async ({
  page,
  port,
  room,
  vendors,
  step,
}) => {
  test.slow();
  const home = join(room.folder, "ada");
  // The program put in place of `xdg-open` writes the address it is given into this file.
  const opened = join(home, "opened");
  mkdirSync(home);
  // Created empty, so that reading it works before an address has been written.
  writeFileSync(opened, "");
  // Without `XDG_CONFIG_HOME` the configuration falls back to `.config` under `HOME`, which is the
  // new folder. The clean-up at the end counts on that path.
  const { XDG_CONFIG_HOME: _, ...outer } = process.env;
  // Later entries win, so the folders and addresses set here replace those of the surrounding
  // environment.
  const env = {
    ...outer,
    ...room.programInstead("xdg-open", `echo "$1" > '${opened}'`),
    HOME: home,
    KEYRING_FOLDER: join(home, "data"),
    XDG_DATA_HOME: join(home, "data"),
    DRIFTWELL_IPC_ENDPOINT: join(home, "daemon.sock"),
    DRIFTWELL_IPC_TOKEN_FILE: join(home, "daemon-token"),
    CORVANE_CLOUD_PORT: String(port),
    CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai,
    npm_config_update_notifier: "false",
  };
  // `detached` makes the child the leader of its own process group. The signal at the end goes to
  // the negative process id and so reaches the whole group, not just the outermost command.
  const terminal = spawn("dbus-run-session", ["--", "tools/withKeyring.sh", "npm", "start"], {
    cwd: join(import.meta.dirname, "../.."),
    env,
    detached: true,
  });
  let printed = "";
  // Nobody reads the error output, but it has to be drained: a full pipe would block the program.
  terminal.stderr.resume();
  terminal.stdout.on("data", (piece) => {
    // Output arrives in pieces that can split a line, so they are joined before anything is
    // searched for.
    printed += piece;
  });

  try {
    await step("the first printed address asks for an account, in a way that works", page, async () => {
      // Both texts must have been printed before the address is taken from the output.
      for (const line of ["http://", "window-ready"]) await expect.poll(() => printed).toContain(line);
      // The pattern has no groups, so turning the match into a string yields the address alone.
      await page.goto(String(/http:\S+/.exec(printed)));
      await expect(page.getByRole("heading", { name: "Create account" })).toBeVisible();
      // A count of zero also holds on an empty page, so it's checked after the heading has
      // appeared.
      await expect(page.getByRole("link", { name: /^Continue with/ })).toHaveCount(0);
      expect(await findBarriers(page)).toEqual([]);
    });

    await step("a question without a key leads to where one is added", page, async () => {
      await fillRegistration(page, EMAIL);
      await acceptAgreement(page);
      // Sent without waiting for an answer, as none can come before a key is added.
      await sendOnWeb(page, "Where do the grey geese go?");
      await expect(page.getByText("API key required")).toBeVisible();
    });

    await step("the first answer shows what it cost", page, async () => {
      await page.getByRole("link", { name: "Add API key" }).click();
      await saveKey(page);
      await startNewChat(page);
      await askOnWeb(page, "Where do the grey geese go?", "To the marshes.");
      await expect(page.getByRole("article").last()).toContainText(/1,100 tokens\s*\$0\.0030/);
      // The newest request at the vendor has to carry the key that was saved a moment ago.
      expect(vendors.questions.at(-1)).toMatchObject({ key: TEST_KEY, model: "gpt-6.1-sol" });
    });

    // Made outside the steps because two of them use it: one waits for the link, the next reads
    // its target.
    const mailsLink = page.getByRole("link", { name: "open its mails" });
    await step("a page that speaks of a mail says where it is", page, async () => {
      await pickFromAccountMenu(page, "Sign out");
      await page.getByRole("link", { name: "Forgot password?" }).click();
      await expect(page.getByRole("heading", { name: "Reset your password" })).toBeVisible();
      await page.getByLabel("Email").fill(EMAIL);
      await button(page, "Send reset link").click();
      await expect(mailsLink).toBeVisible();
    });

    await step("the application opens the mails, for its own user alone", page, async () => {
      // A browser hands such a link to the desktop.
      await promisify(execFile)("gio", ["open", String(await mailsLink.getAttribute("href"))], { env });
      // `echo` ends its line with a newline, so once that is there the address is complete. An
      // empty file means that nothing has been opened yet.
      await expect.poll(() => readFileSync(opened, "utf8")).toContain("\n");
      const address = readFileSync(opened, "utf8").trim();
      // The mask keeps the permission bits of group and others. A mode of 0o600 gives 0, while
      // 0o644 would give 0o044 and fail.
      expect(statSync(fileURLToPath(address)).mode & 0o077).toBe(0);
      await page.goto(address);
      await expect(page.getByText("Set a new password")).toBeVisible();
    });

    await step("the mail's link works", page, async () => {
      await page.getByRole("link", { name: /password-reset/ }).click();
      await page.getByLabel("New password").fill("another good password");
      await page.getByLabel("Confirm").fill("another good password");
      await button(page, "Reset password").click();
      await page.waitForURL("**/login?reset=1");
      await signIn(page, EMAIL, "another good password");
      // The question from before the reset is still listed, so the new password opens the same
      // account with its chats.
      await expect(page.getByRole("link", { name: /^Where do the grey geese go/ })).toBeVisible();
    });
  } finally {
    // Ctrl+C
    if (terminal.pid && terminal.exitCode === null) process.kill(-terminal.pid, "SIGINT");
    // The profiles are removed only after no process of this home folder is left, since a running
    // one could still be using them.
    await expect.poll(() => [...processesOf(home).values()]).toEqual([]);
    removeProfiles(join(home, ".config/corvane-desktop"));
  }
});

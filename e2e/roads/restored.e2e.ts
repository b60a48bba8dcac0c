/** A service is lost with its machine. Its backup, taken as the guide for operators says, goes on elsewhere. */
import { execFileSync } from "node:child_process";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { signIn, startCloudService } from "../cloudService.ts";
import { expect, test } from "./fixtures.ts";
import { addKeyOnWeb, askOnWeb, createFirstAccount, startNewChat } from "./steps.ts";

// Starts a second service on copies of the first one's database and master key, stops the first,
// and lets the user go on at the new origin. The new browser context starts with no cookies or
// storage, so the conversation and the vendor's key can come only from the two copied files.
test("a backup is restored on another machine, where its users sign in and go on", async ({
  page,
  browser,
  service,
  vendors,
  step,
}) => {
  await createFirstAccount(page);
  await addKeyOnWeb(page);
  await startNewChat(page);
  await askOnWeb(page, "Where do the grey geese go?", "To the marshes.");

  const elsewhere = await startCloudService(
    { CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai },
    undefined,
    (folder) => {
      const copy = join(folder, "cloud.sqlite");
      // The first service is still running here. SQLite's own backup command gives a consistent
      // copy, where a plain file copy could catch a write halfway; it waits up to 10 seconds for a
      // lock.
      execFileSync("sqlite3", [join(service.folder, "cloud.sqlite"), ".timeout 10000", `.backup ${copy}`]);
      copyFileSync(join(service.folder, "master.key"), join(folder, "master.key"));
    },
  );
  const context = await browser.newContext({ baseURL: elsewhere.origin });
  try {
    // From here on nothing can be answered by the first service.
    await service.stop();
    const restored = await context.newPage();
    await step("the user signs in and reads the conversation", restored, async () => {
      await restored.goto("/");
      await signIn(restored, "ada@example.org");
      await restored
        .getByRole("link", { name: /^Where do the grey geese go/ })
        .first()
        .click();
      await expect(restored.getByText("To the marshes.", { exact: true })).toBeVisible();
    });
    await step("and asks again, with the stored key", restored, async () => {
      await startNewChat(restored);
      await askOnWeb(restored, "And in spring?", "Back to the north.");
    });
  } finally {
    await context.close();
    await elsewhere.end();
  }
});

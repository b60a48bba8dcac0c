/** A week without Corvane, a start without a network, and the network again. */

import { join } from "node:path";
import Database from "better-sqlite3";
import { DAY_MS } from "#common/periods.ts";
import { acceptAgreement, fillRegistration, untilFreeToLeave, untilWorkerControls } from "../cloudService.ts";
import { expect, test } from "./fixtures.ts";
import { addKeyOnWeb, askOnWeb, startNewChat } from "./steps.ts";

// Plays a user's absence in one browser context: she chats, leaves a draft, the service stops, the
// sessions age by a week, and a new tab opens first without the service and then with it. Service
// workers are allowed because only a worker can serve the app while the service is down, which is
// also why the first page waits for the worker before it leaves.
test.use({ serviceWorkers: "allow" });

test("after a week away the app opens without a network, and goes on with it, without a sign-in", async ({
  context,
  page,
  service,
  step,
}) => {
  await page.goto("/");
  await page.getByRole("checkbox").check();
  await fillRegistration(page, "ada@example.org");
  await acceptAgreement(page);
  await addKeyOnWeb(page);
  await startNewChat(page);
  await askOnWeb(page, "Where do the grey geese go?", "To the marshes.");
  await startNewChat(page);
  await page.getByRole("textbox", { name: "Message" }).fill("And in spring?");
  await untilWorkerControls(page);
  await untilFreeToLeave(page);
  await page.goto("about:blank");

  await service.stop();
  const database = new Database(join(service.folder, "cloud.sqlite"));
  // Seven days off each expiry age the sessions as a week would, without touching a clock.
  database.prepare("UPDATE session_tokens SET expires_at = expires_at - ?").run(7 * DAY_MS);
  database.close();

  const tab = await context.newPage();
  await step("without a network it opens, with what was typed", tab, async () => {
    await tab.goto("/app/chat");
    await expect(tab.getByText("Corvane can't be reached").first()).toBeVisible();
    await expect(tab.getByRole("textbox", { name: "Message" })).toHaveValue("And in spring?");
  });
  await step("with the network the question is answered", tab, async () => {
    await service.start();
    // The tab isn't reloaded, so the app must notice the service's return by itself.
    await expect(tab.getByText("Corvane can't be reached")).toHaveCount(0);
    await askOnWeb(tab, "And in spring?", "Back to the north.");
  });
});

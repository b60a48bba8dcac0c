/** Project work, agents and routines in a browser, against the real service. */
import type { Page } from "@playwright/test";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { press } from "../locators.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

// Each walk checks four or five pages for barriers.
test.slow();
// The time zone lies behind UTC. A due date taken as midnight in UTC would show as the day before,
// so the first walk's 3/10/2031 proves that the day is kept.
test.use({
  serviceEnv: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  timezoneId: "America/Los_Angeles",
  locale: "en-US",
  // The whole board is in view: scrolling between the press and the move would end a drag before it begins.
  viewport: { width: 1280, height: 1000 },
});

const follow = (page: Page, name: string) => page.getByRole("link", { name }).click();

/**
 * Comparing with an empty list makes a failure print each barrier that was found.
 */
const expectUsable = async (page: Page) => expect(await findBarriers(page)).toEqual([]);

test("a stranger's request is planned, run and accepted", async ({ page, signUp, openBrowser, vendors }) => {
  await signUp(page);
  const { project } = await callApi(page, "POST", "/v1/projects", { title: "Farm" });
  await page.goto(`/app/projects/${project.id}/work/setup`);
  await page.getByLabel("Form name").fill("Wishes");
  await press(page, "Add a question");
  // Without `exact`, every label that merely contains the word would match too.
  await page.getByLabel("Question", { exact: true }).fill("Due date");
  await press(page, "Create form");
  const link = await page.getByText("/intake/").innerText();
  await page.getByLabel("Workflow name").fill("Letter");
  await press(page, "Add a step");
  // `all()` does not wait: it takes the fields that are there now, so it comes after the step was
  // added. Both steps get the same text.
  for (const step of await page.getByLabel("What needs to happen").all()) await step.fill("Write a page");
  await page.getByRole("checkbox", { name: "Step 1" }).check();
  await press(page, "Save workflow");
  // The order counts: the tasks are added from the published version.
  await press(page, "Publish Letter version 1");
  await press(page, "Add its tasks from Letter");
  await expect(page.getByText('Added 2 tasks from "Letter".')).toBeVisible();
  await expectUsable(page);

  // Only `page` has signed up. The stranger has nothing but the link that was read from the
  // screen.
  const stranger = await openBrowser();
  await stranger.goto(link);
  await stranger.getByLabel("Summary (required)").fill("Count the geese");
  await stranger.getByLabel("Due date").fill("2031-03-10");
  await expectUsable(stranger);
  await press(stranger, "Send request");
  await expect(stranger.getByText("Your request was received.")).toBeVisible();

  await follow(page, "← Back to tasks");
  const card = page.getByRole("listitem").filter({ hasText: "Count the geese" });
  // The card is picked up by its priority text, since a press on its title would be on a link.
  await card.getByText("Medium priority").dragTo(page.getByRole("region", { name: "Ready" }));
  await expect(page.getByText('Moved "Count the geese" to Ready.')).toBeVisible();
  await expectUsable(page);

  await follow(page, "Count the geese");
  await press(page, "Estimate cost");
  await expect(page.getByText("Spending limit that will be enforced: $0.5000")).toBeVisible();
  // The answer is laid ready before the start, so that the run's question finds it.
  vendors.answerNext("Twelve geese.");
  await press(page, "Start");
  // The result shows after a refresh, and nobody knows how many it takes. The short timeout ends a
  // vain try after a second, and `toPass` begins again with another refresh.
  await expect(async () => {
    await press(page, "Refresh");
    await expect(page.getByText("Twelve geese.")).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await expectUsable(page);

  await follow(page, "← Back to the task board");
  await follow(page, "Plan and report");
  await expect(page.getByText("3/10/2031")).toBeVisible();
  await expectUsable(page);
  await follow(page, "Count the geese");
  await press(page, "Accept the result");
  await expect(page.getByText("Status: Done")).toBeVisible();
});

test("an agent's approval outlasts a kill of the service, and a routine runs by hand", async ({
  page,
  signUp,
  service,
  vendors,
}) => {
  await signUp(page);
  await page.goto("/app/agents");
  await page.getByRole("tab", { name: "My agents" }).click();
  await press(page, "New agent");
  await page.getByLabel("Name").fill("Goose keeper");
  await page.getByLabel("What should it do?").fill("Note what the geese like.");
  await page.getByLabel("write workspace note").check();
  await expectUsable(page);
  await press(page, "Save agent");
  // This is the form in which the agents' loop reads a call. The tool needs approval, so the loop
  // stops before it runs and the note is not yet written.
  vendors.answerNext(
    JSON.stringify({ tool: "write_workspace_note", input: { content: "The geese like barley" } }),
  );
  await press(page, "Run now");
  await expect(page.getByText("Waiting for your approval to write_workspace_note")).toBeVisible();

  // This answer never ends, which keeps the second run busy until the service is stopped.
  vendors.answerNext({ text: "Never", ending: "stall" });
  // Asked for before the run starts, or its question could slip by. Once it resolves, the run is
  // surely waiting for the model.
  const asked = vendors.nextQuestion();
  // The request breaks off with the service. The `catch` keeps that expected failure from failing
  // the test.
  const cutOff = page.request.post("/api/v1/agents/run", { data: { goal: "Count" } }).catch(() => {});
  await asked;
  await service.stop();
  await cutOff;
  await service.start();
  // The list must have these two runs in this order: the one that was cut off has failed, while
  // the one that waited for approval still waits.
  expect((await callApi(page, "GET", "/v1/agents")).runs).toMatchObject([
    { status: "failed", output: "The service was stopped during this run." },
    { status: "awaiting_approval" },
  ]);
  await page.reload();
  // The name counts one run, so the one that was cut off does not belong to this agent. Enter
  // shows that the keyboard is enough.
  await page
    .getByRole("button", { name: "Goose keeper: Waiting for you, 1 run, 1 waiting for approval" })
    .press("Enter");
  await expect(page.getByRole("region", { name: "Goose keeper runs" })).toBeVisible();
  await expectUsable(page);
  // After the approved call the loop tells the model its result and asks once more. This is the
  // answer to that question.
  vendors.answerNext("It is noted.");
  await press(page, "Approve write_workspace_note for Goose keeper");
  await expect(page.getByText("It is noted.")).toBeVisible();
  // The word was given only in the call before the stop, so the stored call was carried out with
  // its own input.
  expect(JSON.stringify(await callApi(page, "GET", "/v1/tesk/memory"))).toContain("barley");
  await page.getByRole("tab", { name: "Run an agent" }).click();
  await press(page, "Estimate cost");
  // Matches an estimate with four decimals, such as "About $0.0123 · ".
  await expect(page.getByText(/^About \$0\.\d{4} · /)).toBeVisible();
  await expectUsable(page);

  await page.goto("/app/routines");
  await press(page, "+ Import YAML");
  // The schedule means every day at nine. Once the routine is enabled, the page can name its next
  // time.
  await page
    .getByLabel("Routine YAML")
    .fill('meta: {kind: routine, id: "@me/brief"}\nschedule: {cron: "0 9 * * *"}\nprompt: Brief me');
  await press(page, "Import");
  await press(page, "Enable");
  await expect(page.getByText("next: ")).toBeVisible();
  vendors.answerNext("Feed the geese.");
  // Runs it at once, without waiting for the schedule.
  await press(page, "Run");
  await expect(page.getByText("Feed the geese.")).toBeVisible();
  // Opens the import again, so that the last check for barriers covers the form as well.
  await press(page, "+ Import YAML");
  await press(page, "Weekly");
  await expectUsable(page);
});

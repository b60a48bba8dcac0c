/** Somebody without an account is invited into a team, and takes over a task that an agent has worked on. */
import type { Page } from "@playwright/test";
import { acceptAgreement, fillRegistration } from "../cloudService.ts";
import { button } from "../locators.ts";
import { expect, findBarriers, test } from "./fixtures.ts";
import {
  addKeyOnWeb,
  askOnWeb,
  createFirstAccount,
  goTo,
  openTab,
  pickFromAccountMenu,
  startNewChat,
  turnOnAdvancedFeatures,
} from "./steps.ts";

/**
 * Two people use one service from separate browsers: Ada makes an agent, a team, a project and a
 * task, and Ben comes in through the mailed invitation and finishes the task. Each step needs the
 * records that earlier ones made, so they can't change places. Both sides use `assign`, Ada to
 * hand the task to her agent and Ben to take it over. At the end Ada's page has to show what Ben
 * did.
 */
const BEN = "ben@example.org";
const TASK = "Count the geese";

/**
 * Sets who the open task is for, and returns only when the page reports the save, so a caller can
 * go on at once. The second list is touched only when `agent` is given: with "A person" nobody is
 * named here, and the last step finds Ben's address in the field.
 */
async function assign(page: Page, kind: string, agent?: string) {
  await page.getByLabel("Assigned to").selectOption(kind);
  if (agent) await page.getByRole("combobox", { name: "Agent", exact: true }).selectOption(agent);
  await button(page, "Save changes").click();
  await expect(page.getByRole("status").filter({ hasText: /saved/i })).toBeVisible();
}

test("a second person is invited, joins, and takes a task that an agent has worked on", async ({
  page: ada,
  openBrowser,
  service,
  vendors,
  step,
}) => {
  await createFirstAccount(ada);
  await addKeyOnWeb(ada);
  await startNewChat(ada);
  await askOnWeb(ada, "Are you there?", "Yes.");
  await turnOnAdvancedFeatures(ada);

  await step("Ada makes an agent", ada, async () => {
    await goTo(ada, "Agents");
    await openTab(ada, "My agents");
    await button(ada, "New agent").click();
    await ada.getByLabel("Name").fill("Goose keeper");
    await ada.getByLabel("What should it do?").fill("Look after the geese.");
    await button(ada, "Save agent").click();
    await expect(button(ada, "Run now")).toBeVisible();
  });

  await step("she makes a team and invites Ben", ada, async () => {
    await pickFromAccountMenu(ada, "Team");
    await ada.getByLabel("Team name").fill("Farm");
    await button(ada, "Create team").click();
    await ada.getByLabel("Email").fill(BEN);
    await button(ada, "Invite").click();
    await expect(ada.getByText(`${BEN} is invited.`)).toBeVisible();
    await expect(ada.getByRole("link", { name: "open its mails" })).toBeVisible();
  });

  await step("her agent works on a task of the team", ada, async () => {
    await openTab(ada, "Projects");
    await ada.getByLabel("Project name").fill("Pond");
    await button(ada, "Create").click();
    await ada.getByRole("link", { name: "Tasks of Pond" }).click();
    await ada.getByLabel("New task title").fill(TASK);
    await button(ada, "Add task").click();
    await ada.getByRole("link", { name: TASK }).click();
    await assign(ada, "One of my agents", "Goose keeper");
    // A promise runs its callback at once, so this is replaced before anybody calls it. The empty
    // function only gives the variable a value that the type checker accepts.
    let finishCounting = () => {};
    const holdUntil = new Promise<void>((resolve) => {
      finishCounting = resolve;
    });
    // Set up before the start, and held back until `finishCounting` is called. Without the hold
    // the attempt could be over before the test has looked for "Running".
    vendors.answerNext({ text: "Twelve geese.", holdUntil });
    await button(ada, "Start").click();
    await expect(ada.getByText("Attempt 1: Running")).toBeVisible();
    finishCounting();
    await expect(ada.getByText("Twelve geese.")).toBeVisible();
    // The title comes from the task and the other text from the agent's instructions; both must
    // reach the vendor in the same request.
    for (const text of [TASK, "Look after the geese."]) expect(vendors.questions.at(-1)?.raw).toContain(text);
    await ada.getByText("Twelve geese.").scrollIntoViewIfNeeded();
  });

  const ben = await openBrowser();
  await step("Ben opens the invitation", ben, async () => {
    await ben.goto(service.mailedLink(BEN));
    await expect(ben.getByText("Farm")).toBeVisible();
    expect(await findBarriers(ben)).toEqual([]);
  });

  await step("he makes an account and joins", ben, async () => {
    await ben.getByRole("link", { name: "Create your account" }).click();
    await fillRegistration(ben, BEN);
    await acceptAgreement(ben);
    await button(ben, "Accept invite").click();
    await expect(ben.getByRole("link", { name: /Farm/ })).toBeVisible();
  });

  await step("he finds the team's project", ben, async () => {
    await goTo(ben, "Projects");
    await expect(ben.getByRole("main")).toContainText("Pond");
    // Joining the team adds its project to his list but leaves his own project selected.
    await expect(button(ben, "Switch project: My Project")).toBeVisible();
  });

  await step("he reads what the agent found, and takes the task", ben, async () => {
    await ben.getByRole("listitem").filter({ hasText: "Pond" }).getByRole("link", { name: "Tasks" }).click();
    // The agent's answer doesn't close the task: it waits for a person under this heading.
    await ben.getByRole("region", { name: "Needs review" }).getByRole("link", { name: TASK }).click();
    await expect(ben.getByText("Twelve geese.")).toBeVisible();
    await assign(ben, "A person");
  });

  await step("he accepts the result", ben, async () => {
    await button(ben, "Accept the result").click();
    await expect(ben.getByText("Status: Done")).toBeVisible();
  });

  await step("Ada sees who has it", ada, async () => {
    // Her page has stood on this task since the agent worked on it. The reload reads the saved
    // state, so the check doesn't hang on live updates.
    await ada.reload();
    await expect(ada.getByText("Status: Done")).toBeVisible();
    await expect(ada.getByRole("textbox", { name: "Person" })).toHaveValue(BEN);
  });
});

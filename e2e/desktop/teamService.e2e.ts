/** A window that was started with the address of a team's service, on a computer that runs none. */
import { expect, test } from "@playwright/test";
import { freePort, joinUp, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { createRoom } from "../computers.ts";

test("the window signs in at the team's service, and shows what its user has there", async ({ browser }) => {
  const room = await createRoom();
  const service = await startCloudService();
  try {
    const context = await browser.newContext();
    await refuseAnalytics(context);
    const web = await context.newPage();
    const email = await joinUp(web, service.origin);
    await web.request.post(`${service.origin}/api/v1/people/CREATE_TEAM`, { data: { name: "Harbour" } });

    const { page, address } = await room.startSignIn(
      { name: "ada", env: { CORVANE_APP_URL: service.origin } },
      await freePort(),
    );
    expect(address).toContain(`${service.origin}/`);
    await web.goto(address);
    await web.getByRole("button", { name: "Authorize" }).click();
    await expect(page.getByText(email)).toBeVisible();
    await page.getByRole("button", { name: "People", exact: true }).click();
    await expect(page.getByLabel("Space", { exact: true })).toContainText("Harbour");
  } finally {
    await room.end();
    await service.end();
  }
});

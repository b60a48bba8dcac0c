/** A window that was started with the address of a team's service, on a computer that runs none. */
import { expect, test } from "@playwright/test";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { freePort, joinUp, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { createRoom } from "../computers.ts";

test("the window signs in at the team's service, shows what its user has there, and finds its shared models", async ({
  browser,
}) => {
  const room = await createRoom();
  const vendors = await startTestVendors();
  // The vendors must run first, because their address is handed to the service here. Both the key
  // and the address are given to the service alone, not to the window.
  const service = await startCloudService({
    CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY,
    CORVANE_VENDOR_URL_MISTRAL: vendors.origins.mistral,
  });
  try {
    const context = await browser.newContext();
    await refuseAnalytics(context);
    const web = await context.newPage();
    const email = await joinUp(web, service.origin);
    // Requests made through the page carry the cookies of its browser context, so the team belongs
    // to the account that has just joined. A refusal would not throw here; it would show below,
    // where the window must name Harbour.
    await web.request.post(`${service.origin}/api/v1/people/CREATE_TEAM`, { data: { name: "Harbour" } });

    // The window gets the service's address from its environment. This test starts nothing on the
    // free port.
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

    // A new window asks in Private mode, which no key of the service reaches.
    await page.getByRole("button", { name: "Chat", exact: true }).first().click();
    // The question holds the words of the expected answer, so the check at the end asks for an
    // exact text, which only the answer has.
    await page.getByLabel("Message Corvane").fill("Where is the pilot? [[say: At the pier.]]");
    await page.getByRole("button", { name: "Send message" }).click();
    // The question is not typed again, so it must still be in the field after the first attempt.
    await page.getByRole("button", { name: "Use Smart mode" }).click();
    await page.getByRole("button", { name: "Send message" }).click();
    await expect(page.getByRole("log").getByText("At the pier.", { exact: true })).toBeVisible();
  } finally {
    await room.end();
    await service.end();
    await vendors.stop();
  }
});

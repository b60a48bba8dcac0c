/** The way in for somebody who opens the service's address for the first time. */
import { acceptAgreement, fillRegistration } from "../cloudService.ts";
import { expect, test } from "./fixtures.ts";

test("without any account the first page makes one; afterwards it asks to sign in", async ({
  page,
  openBrowser,
}) => {
  await page.goto("/login?next=%2Fapp%2Fprojects");
  await expect(page).toHaveURL("/register?next=%2Fapp%2Fprojects");
  await fillRegistration(page, "first@example.org");
  await expect(page.getByText("Signing in as first@example.org")).toBeVisible();
  await acceptAgreement(page);
  await expect(page).toHaveURL("/app/projects");

  const visitor = await openBrowser();
  await visitor.goto("/");
  await expect(visitor).toHaveURL("/login");
});

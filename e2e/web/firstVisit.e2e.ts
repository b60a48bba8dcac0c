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

test("with the service gone, a page that is not loaded yet leaves the app standing", async ({
  page,
  signUp,
  service,
}) => {
  await signUp(page);
  await page.evaluate(() => navigator.serviceWorker.ready);
  const cacheNames = await page.evaluate(() => caches.keys());
  await service.stop();
  await page.evaluate(() => {
    history.pushState({}, "", "/app/projects");
    dispatchEvent(new PopStateEvent("popstate"));
  });
  await expect(page.getByText(/Updating/)).toBeVisible();

  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Network.clearBrowserCache");
  await page.goto("/login");
  await expect(page.getByLabel("Password")).toBeVisible();
  expect(await page.evaluate(() => caches.keys())).toEqual(expect.arrayContaining(cacheNames));
});

/** The built web app on the real service, in a browser that is signed in and has a key for the test vendor. */

import { execFileSync } from "node:child_process";
import type { BrowserContext } from "@playwright/test";
import { invite, refuseAnalytics, signIn, startCloudService } from "#e2e/cloudService.ts";
import { startTestVendors, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { testKeys } from "#tests/accountKeys.ts";
import { launchChromium } from "./chromium.ts";

/**
 * Builds the web app, starts test vendors, the service and a browser, signs an account up, and
 * lends the signed-in context to a callback. The order matters: the service needs the vendors'
 * address, and the context needs the service's. The callback's result is returned after everything
 * has been shut down.
 */
const EMAIL = "ada@example.org";

async function signUp(context: BrowserContext, origin: string): Promise<void> {
  const page = await context.newPage();
  const { proof, vendorKey } = await testKeys();
  await invite(page, origin, EMAIL);
  // page.request shares its cookies with the context, so a session that one answer sets goes along
  // with the requests after it.
  await page.request.post("/api/v1/auth/register", { data: { email: EMAIL, ...proof } });
  await page.request.post("/api/v1/byok/openai", { data: vendorKey });
  await page.goto("/login");
  await signIn(page, EMAIL);
  await page.waitForURL("**/app/**");
  // The session stays in the context, so pages opened there later are signed in.
  await page.close();
}

export async function withSignedInBrowser<T>(
  measure: (context: BrowserContext, vendors: TestVendors) => Promise<T>,
): Promise<T> {
  execFileSync(process.execPath, ["tools/build.mjs", "web", "cloud"]);
  const vendors = await startTestVendors();
  const service = await startCloudService({ CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai });
  const browser = await launchChromium();
  try {
    const context = await browser.newContext({ baseURL: service.origin, serviceWorkers: "block" });
    await context.route("https://huggingface.co/**", (route) => route.abort());
    await refuseAnalytics(context);
    await signUp(context, service.origin);
    return await measure(context, vendors);
  } finally {
    // Runs also when signing up or measuring throws, and closes the pages before the servers they
    // talk to.
    await browser.close();
    await Promise.all([service.end(), vendors.stop()]);
  }
}

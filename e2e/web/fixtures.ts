/**
 * `test` for the web app. Each test has a service and a test vendor of its own, so all of them run in parallel.
 * `page.goto` takes paths.
 */
import { type BrowserContext, test as base, expect, type Page } from "@playwright/test";
import { startTestVendors, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { testKeys } from "#tests/accountKeys.ts";
import { type CloudService, invite, refuseAnalytics, signIn, startCloudService } from "../cloudService.ts";

export { findBarriers } from "../windowPage.ts";
export { expect };

export interface SignUpOptions {
  readonly email?: string;
  /** The vendors for which the account has the test vendor's key. */
  readonly vendors?: readonly string[];
}

export interface Fixtures {
  /** As on a first visit. Otherwise the browser has rejected analytics already. */
  showsCookieBanner: boolean;
  /** Settings of the service, by `test.use({ serviceEnv })`. */
  serviceEnv: Record<string, string>;
  vendors: TestVendors;
  service: CloudService;
  /** Makes an account and signs the page in. The first account of a test is the administrator. */
  signUp(page: Page, options?: SignUpOptions): Promise<{ id: string; email: string }>;
  /** A page in another browser, for a second person. */
  openBrowser(): Promise<Page>;
}

export const test = base.extend<Fixtures>({
  serviceEnv: [{}, { option: true }],

  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads a fixture's needs from this pattern.
  vendors: async ({}, use) => {
    const vendors = await startTestVendors();
    await use(vendors);
    await vendors.stop();
  },

  service: async ({ vendors, serviceEnv }, use) => {
    const urls = Object.entries(vendors.origins).map(([id, url]) => [
      `CORVANE_VENDOR_URL_${id.toUpperCase()}`,
      url,
    ]);
    const service = await startCloudService({ ...Object.fromEntries(urls), ...serviceEnv });
    await use(service);
    await service.end();
  },

  baseURL: ({ service }, use) => use(service.origin),

  showsCookieBanner: [false, { option: true }],

  context: async ({ context, showsCookieBanner }, use) => {
    if (!showsCookieBanner) await refuseAnalytics(context);
    const refused: string[] = [];
    context.on("console", (message) => {
      if (message.text().includes("Content Security Policy")) refused.push(message.text());
    });
    await use(context);
    expect(refused, "no page asks for what its content policy refuses").toEqual([]);
  },

  openBrowser: async ({ browser, service }, use) => {
    const contexts: BrowserContext[] = [];
    await use(async () => {
      const context = await browser.newContext({ baseURL: service.origin });
      contexts.push(context);
      await refuseAnalytics(context);
      return context.newPage();
    });
    await Promise.all(contexts.map((context) => context.close()));
  },

  signUp: ({ service }, use) =>
    use(async (page, { email = "ada@example.org", vendors = [] } = {}) => {
      const { proof, vendorKey } = await testKeys();
      await invite(page, service.origin, email);
      const { user } = await callApi(page, "POST", "/v1/auth/register", { email, ...proof });
      for (const vendor of vendors) await callApi(page, "POST", `/v1/byok/${vendor}`, vendorKey);
      // Only the sign-in page puts the content key into the browser.
      await page.goto("/login");
      await signIn(page, email);
      await page.waitForURL("**/app/**");
      return { id: user.id, email };
    }),
});

/** A request to the service with the page's session. Fails unless it is answered with 2xx. */
export async function callApi(page: Page, method: string, path: string, data?: object) {
  const reply = await page.request.fetch(`/api${path}`, { method, ...(data && { data }) });
  expect(reply.ok(), `${method} ${path}: ${await reply.text()}`).toBe(true);
  return reply.json();
}

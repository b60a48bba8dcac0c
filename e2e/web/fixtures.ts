/**
 * `test` for the web app. Each test has a service and a test vendor of its own, so all of them run in parallel.
 * `page.goto` takes paths.
 */
import { type BrowserContext, test as base, expect, type Page } from "@playwright/test";
import { startTestVendors, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { bytesToHex } from "#src/lib/crypto/encoding.ts";
import { sealVault } from "#src/lib/vault/localVault.ts";
import { PASSWORD, testKeys } from "#tests/accountKeys.ts";
import { type CloudService, invite, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { bundleScript } from "../windowPage.ts";
import type { SignedIn } from "./signedIn.ts";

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
  /** Makes an account, signs the page in and opens the chat. The first account of a test is the administrator. */
  signUp(page: Page, options?: SignUpOptions): Promise<{ id: string; email: string }>;
  /** A page in another browser, for a second person. */
  openBrowser(): Promise<Page>;
}

/** The same for all accounts. A browser that signs in derives two keys, and that takes longer than most walks' steps. */
async function prepareBrowserKeys() {
  const { encKey, salt } = await testKeys();
  const vault = await sealVault(PASSWORD, { encKey, salt });
  return { script: await bundleScript("e2e/web/signedIn.ts"), contentKey: bytesToHex(encKey), vault };
}
let browserKeys: ReturnType<typeof prepareBrowserKeys> | undefined;

/** As after a sign-in with the password, without its page. */
async function placeKeys(page: Page, id: string, email: string): Promise<void> {
  browserKeys ??= prepareBrowserKeys();
  const { script, contentKey, vault } = await browserKeys;
  // The smallest answer of the service: the browser's storage belongs to its address.
  await page.goto("/api/health");
  const session = await page.context().newCDPSession(page);
  const account: SignedIn = { id, email, contentKey, vault };
  const { exceptionDetails } = await session.send("Runtime.evaluate", {
    expression: `${script};keepSignedIn(${JSON.stringify(account)})`,
    awaitPromise: true,
  });
  expect(exceptionDetails, "the browser has the account's keys").toBeUndefined();
  await session.detach();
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
      await placeKeys(page, user.id, email);
      // A route that is set while Chromium still puts the page in place would miss all its requests.
      await page.goto("/app/chat", { waitUntil: "domcontentloaded" });
      return { id: user.id, email };
    }),
});

/** A request to the service with the page's session. Fails unless it is answered with 2xx. */
export async function callApi(page: Page, method: string, path: string, data?: object) {
  const reply = await page.request.fetch(`/api${path}`, { method, ...(data && { data }) });
  expect(reply.ok(), `${method} ${path}: ${await reply.text()}`).toBe(true);
  return reply.json();
}

/** Registering, signing in and staying signed in, with the real service. */
import { execFileSync } from "node:child_process";
import { createCipheriv, randomBytes } from "node:crypto";
import type { Page } from "@playwright/test";
import { createSession } from "#daemon/services/session.ts";
import { fillRegistration, invite, joinUp, signIn } from "../cloudService.ts";
import { callApi, expect, test } from "./fixtures.ts";

/**
 * Covers the ways into an account and its contents: invitation, second factor, forgotten password,
 * shared link, renewed session and the desktop's sign-in through the browser. Each test begins
 * with `joinUp`, which leaves the page signed in, and signs out where it needs the sign-in screen.
 * Links from mails come through `service.mailedLink`, and `callApi` does over the API what a test
 * doesn't need to click through.
 */
async function register(page: Page, email: string) {
  await page.goto("/register");
  await fillRegistration(page, email);
}

async function signOut(page: Page) {
  await page.getByRole("button", { name: "Account menu" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.waitForURL(/\/login/);
}

test("registering is for the invited, and ends in the agreement", async ({ page, service }) => {
  await joinUp(page, service.origin);
  await signOut(page);
  const email = "late@example.org";
  // The same address is refused now and accepted below, with only the invitation in between.
  await register(page, email);
  await expect(page.getByText("The email address you used was not invited")).toBeVisible();
  await invite(page, service.origin, email);
  await page.goto(service.mailedLink(email));
  await register(page, email);
  await expect(page.getByText(`Signing in as ${email}`)).toBeVisible();
  // Cookies and local storage both go, so the mailed link opens as it would in a browser that has
  // never signed in. The confirmation then has to ask for a sign-in first.
  await page.context().clearCookies();
  await page.evaluate(() => localStorage.clear());
  await page.goto(service.mailedLink(email));
  await expect(page.getByRole("heading", { name: "Sign in to confirm" })).toBeVisible();
  await page.getByRole("link", { name: "Sign in" }).click();
  await signIn(page, email);
  await expect(page.getByText("Email verified")).toBeVisible();
});

test("signing in with a second factor, and with a new password after forgetting the old one", async ({
  page,
  service,
}) => {
  const email = await joinUp(page, service.origin);
  const { secret } = await callApi(page, "POST", "/v1/auth/corvane-2fa/setup");
  // Works out the code from the shared secret, as an authenticator app would. Extra arguments go
  // before the secret and can ask for the code of another moment.
  const code = (...args: string[]) =>
    execFileSync("oathtool", ["--totp", "--base32", ...args, secret], { encoding: "utf8" }).trim();
  const { backup_codes } = await callApi(page, "POST", "/v1/auth/corvane-2fa/enable", { code: code() });
  await signOut(page);

  await signIn(page, email);
  await page.getByLabel("Authenticator code").fill("000000");
  await page.getByRole("button", { name: "Verify" }).click();
  await expect(page.getByText("Invalid or expired code")).toBeVisible();
  // The code of this half minute has been used up by turning the second factor on.
  await page.getByLabel("Authenticator code").fill(code("--now", "+30 sec"));
  await page.getByRole("button", { name: "Verify" }).click();
  await page.waitForURL("**/app/chat");
  await signOut(page);

  await page.getByRole("link", { name: "Forgot password?" }).click();
  await page.getByLabel("Email").fill(email);
  await page.getByRole("button", { name: "Send reset link" }).click();
  await expect(page.getByText("Check your email")).toBeVisible();
  await page.goto(service.mailedLink(email));
  await page.getByLabel("New password").fill("another good password");
  await page.getByLabel("Confirm").fill("another good password");
  await page.getByRole("button", { name: "Reset password" }).click();
  await page.waitForURL("**/login?reset=1");
  await signIn(page, email, "another good password");
  // A new password leaves the second factor on. A recovery code, kept from when it was turned on,
  // takes the place of the authenticator's.
  await page.getByRole("button", { name: "Use a recovery code" }).click();
  await page.getByLabel("Recovery code").fill(backup_codes[0]);
  await page.getByRole("button", { name: "Verify" }).click();
  await page.waitForURL("**/app/chat");
});

test("a shared conversation opens for whoever has its link, and only with the key", async ({
  page,
  openBrowser,
  service,
}) => {
  await joinUp(page, service.origin);
  // The test encrypts in place of an app that shares. AES-256 takes a key of 32 bytes, and 12
  // bytes is the usual length of the iv for GCM.
  const [key, iv] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv("aes-256-gcm", key, iv);
  const text = JSON.stringify({
    title: "Tides",
    messages: [{ role: "user", content: "When is high water?" }],
  });
  // `final()` has to come before `getAuthTag()` below, as Node has the tag only when the
  // encryption is finished.
  const ciphertext = Buffer.concat([cipher.update(text), cipher.final()]);
  const { id } = await callApi(page, "POST", "/v1/social/share/link", {
    iv: iv.toString("hex"),
    authTag: cipher.getAuthTag().toString("hex"),
    ciphertext: ciphertext.toString("base64"),
    tool: "web",
  });
  const visitor = await openBrowser();
  // The key travels after the `#`, a part of the address that browsers don't send to a server. The
  // upload above doesn't contain it either.
  await visitor.goto(`/share/${id}#${key.toString("hex")}`);
  await expect(visitor.getByText("When is high water?")).toBeVisible();
  // The next address differs only after the `#`, which a browser takes as a move within the same
  // page. Going to a blank page first forces a full load with the other key.
  await visitor.goto("about:blank");
  await visitor.goto(`/share/${id}#${randomBytes(32).toString("hex")}`);
  await expect(visitor.getByText("The key may be incorrect")).toBeVisible();
});

test("two tabs with a lapsed session renew it once", async ({ context, page, service }) => {
  await joinUp(page, service.origin);
  const other = await context.newPage();
  const renewals: string[] = [];
  // Listening on the context catches the requests of both tabs.
  context.on("request", (request) => {
    if (request.url().endsWith("/v1/auth/refresh")) renewals.push(request.url());
  });
  const tabs = [page, other];
  for (const tab of tabs) {
    await tab.goto("/app/settings/vendors/bulk");
    await tab.getByRole("button", { name: /^Continue/ }).click();
  }
  // Taken away only when both tabs already show the key field, so that their next requests are the
  // ones to find the session lapsed.
  await context.clearCookies({ name: "corvane_session" });
  // The waits begin before the fields are filled, or a quick reply could be missed. Replies that
  // aren't ok are passed over, so a refusal before the renewal doesn't end the wait.
  const answers = tabs.map((tab) =>
    tab.waitForResponse((reply) => reply.url().endsWith("/byok/validate") && reply.ok()),
  );
  // Filled side by side, so that both tabs need a new session at about the same time.
  await Promise.all(tabs.map((tab) => tab.getByLabel("OpenAI API key").fill("no-real-key")));
  await Promise.all(answers);
  expect(renewals).toHaveLength(1);
});

test("the desktop signs in through the browser", async ({ page, service }) => {
  const email = await joinUp(page, service.origin);
  await signOut(page);
  // Stands in for the desktop's store of secrets, in memory. A missing name gives null, not
  // undefined.
  const kept = new Map<string, string>();
  const desktop = createSession({
    secrets: {
      getSecret: async (name) => kept.get(name) ?? null,
      setSecret: async (name, secret) => void kept.set(name, secret),
      deleteSecret: async (name) => void kept.delete(name),
    } as Parameters<typeof createSession>[0]["secrets"],
    log: () => {},
  });
  const { port, nonce } = await desktop.startFlow(service.origin);
  // The port and nonce from `startFlow` tie this page to the desktop session that waits for it.
  await page.goto(`/auth/local?port=${port}&nonce=${nonce}`);
  await page.getByRole("link", { name: "Sign in →" }).click();
  await signIn(page, email);
  await page.getByRole("button", { name: "Authorize" }).click();
  await expect(page.getByText("Authorized!")).toBeVisible();
  expect(await desktop.status()).toMatchObject({ authenticated: true, user: { email } });
  expect((await desktop.cloud("/v1/auth/export")).ok).toBe(true);
  await desktop.signOut();
  expect((await desktop.status()).authenticated).toBe(false);
});

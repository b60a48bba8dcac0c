/** The cloud service on a port of its own, and the way of a new account through its pages. */
import { type ChildProcess, spawn } from "node:child_process";
import { randomInt, randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, expect, type Page } from "@playwright/test";

import { PASSWORD } from "#tests/accountKeys.ts";

export { PASSWORD };

/** Below those that a system gives to connections: one of these can be taken again before a program that is told it starts. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(15_000, 32_000);
    const server = createServer().listen(port, "127.0.0.1");
    const isFree = await once(server, "listening").then(
      () => true,
      () => false,
    );
    if (!isFree) continue;
    server.close();
    await once(server, "close");
    return port;
  }
}

export interface CloudService {
  readonly port: number;
  readonly origin: string;
  /** The link in the last mail to an address. */
  mailedLink(email: string): string;
  /** The address that a service for strangers prints for its first account. */
  firstAccountLink(): string;
  /** Where its database lies. */
  readonly folder: string;
  readonly pid: number;
  /** Kills the process and keeps its data. */
  stop(): Promise<void>;
  start(): Promise<void>;
  end(): Promise<void>;
}

export async function startCloudService(
  settings: Record<string, string> = {},
  application = join(import.meta.dirname, ".."),
  /** Puts the files of another service into its folder. */
  restore: (folder: string) => void = () => {},
): Promise<CloudService> {
  const folder = mkdtempSync(join(tmpdir(), "corvane-web-"));
  restore(folder);
  let port = await freePort();
  let log = "";
  let service: ChildProcess;

  /** False when the process has ended instead. */
  function launch(): Promise<boolean> {
    service = spawn(process.execPath, [join(application, "dist/cloud/serve.js")], {
      env: { ...process.env, ...settings, CORVANE_CLOUD_PORT: String(port), CORVANE_CLOUD_DATA: folder },
      stdio: ["ignore", "pipe", "inherit"],
    });
    return new Promise((resolve) => {
      service.once("exit", () => resolve(false));
      service.stdout?.on("data", (piece) => {
        log += piece;
        if (String(piece).includes("The web app is at")) resolve(true);
      });
    });
  }
  const start = async () => expect(await launch(), "the service starts").toBe(true);
  async function stop(): Promise<void> {
    if (service.kill("SIGKILL")) await once(service, "exit");
  }

  // Another test may have taken the free port meanwhile.
  if (!(await launch())) {
    port = await freePort();
    await start();
  }
  return {
    folder,
    start,
    stop,
    port,
    get pid() {
      return service.pid ?? 0;
    },
    origin: `http://127.0.0.1:${port}`,
    mailedLink: (email) =>
      log
        .split("\n")
        .filter((line) => line.includes(`Mail to ${email}:`))
        .at(-1)
        ?.match(/http\S+/)?.[0] ?? "",
    firstAccountLink: () => /first account with this link: (\S+)/.exec(log)?.[1] ?? "",
    async end() {
      await stop();
      rmSync(folder, { recursive: true });
    },
  };
}

/** On the page for new accounts. */
export async function fillRegistration(page: Page, email: string) {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(PASSWORD);
  await page.getByRole("button", { name: "Create account" }).click();
}

export async function acceptAgreement(page: Page) {
  const agreement = page.getByLabel("Tester Program Supplement, scrollable");
  await agreement.waitFor();
  await agreement.getByRole("heading").last().scrollIntoViewIfNeeded();
  await agreement.press("End");
  await page.getByLabel("Full legal name").fill("Somebody");
  await page.getByRole("button", { name: "No", exact: true }).click();
  for (const box of await page.getByRole("checkbox").all()) await box.check();
  await page.getByRole("button", { name: "Accept and join" }).click();
}

export const refuseAnalytics = (context: BrowserContext) =>
  context.addInitScript(() => {
    localStorage.setItem("corvane:consent:v1", JSON.stringify({ analytics: false, version: "1" }));
  });

export const invite = (page: Page, origin: string, email: string) =>
  page.request.post(`${origin}/api/api/tester/signup`, {
    data: {
      email,
      legalName: "Somebody",
      isAdult: true,
      notSanctioned: true,
      agreedTerms: true,
      dataAck: true,
      voluntaryAck: true,
    },
  });

/** A new account, signed in and past the agreement. */
export async function joinUp(
  page: Page,
  origin: string,
  email = `${randomUUID()}@example.org`,
): Promise<string> {
  await invite(page, origin, email);
  await page.goto(`${origin}/register`);
  await fillRegistration(page, email);
  await acceptAgreement(page);
  await page.waitForURL("**/app/chat");
  return email;
}

/** On the sign-in page. */
export async function signIn(page: Page, email: string, password = PASSWORD) {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(password);
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
}

/** The page keeps what was typed a moment later; whoever leaves before is asked, and a browser that is driven says yes. */
export const untilFreeToLeave = (page: Page) =>
  page.waitForFunction(() => window.dispatchEvent(new Event("beforeunload", { cancelable: true })));

/** The service worker has fetched the whole app, and answers for the page. */
export const untilWorkerControls = (page: Page) =>
  page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");

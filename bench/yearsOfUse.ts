/**
 * An account after years of use beside one with a twentieth of it, on two real services: how long somebody waits for its
 * pages and for an answer, and what each conversation costs that is taken along, brought back, encrypted and decrypted.
 */
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page, Request } from "@playwright/test";
import {
  type CloudService,
  PASSWORD,
  refuseAnalytics,
  signIn,
  startCloudService,
} from "#e2e/cloudService.ts";
import { messageBox } from "#e2e/locators.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import { compareReported, type Row, within } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";
import type * as YearsOfUse from "./service/yearsOfUse.ts";
import { launchChromium } from "./web/chromium.ts";

/** A year or two. More take as long for each, and this benchmark up to half an hour. */
const CONVERSATIONS = Number(process.env.CORVANE_BENCH_CONVERSATIONS || 4_000);
const PART = 20;
const PAGES = ["chats", "memory", "projects", "agents", "library", "usage", "settings/data", "activity"];
const QUIET_MS = 300;
/** The service answers after five seconds at the latest, and goes on behind its answer. */
const DELETION_LIMIT_MS = 7_000;
const PASSPHRASE = "a passphrase of my own";

interface Side {
  readonly page: Page;
  readonly conversations: number;
  readonly exported: string;
  /** The same conversations as those of another account. What the history has already is not sent again. */
  readonly others: string;
}

/** Until the last answer that the page has asked for. Streams never end. */
async function openPage(page: Page, path: string): Promise<number> {
  const underway = new Set<Request>();
  const started = performance.now();
  let last = started;
  const begin = (request: Request) => void (request.url().includes("stream") || underway.add(request));
  const end = (request: Request) => {
    if (underway.delete(request)) last = performance.now();
  };
  page.on("request", begin).on("requestfinished", end).on("requestfailed", end);
  await page.goto(`/app/${path}`);
  while (underway.size > 0 || performance.now() - last < QUIET_MS) await sleep(10);
  page.off("request", begin).off("requestfinished", end).off("requestfailed", end);
  return last - started;
}

async function openPages({ page }: Side): Promise<number> {
  let total = 0;
  for (const path of PAGES) total += await openPage(page, path);
  return total;
}

async function askQuestion({ page }: Side): Promise<number> {
  await openPage(page, "chat");
  await messageBox(page).fill("How do I hang a heavy door? [[say: With three hinges.]]");
  const started = performance.now();
  await page.keyboard.press("Enter");
  await page.getByText("With three hinges.", { exact: true }).waitFor();
  return performance.now() - started;
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

async function exportAll({ page, exported }: Side): Promise<void> {
  const reply = await page.request.get("/api/v1/auth/export", { timeout: 0 });
  writeFileSync(exported, await reply.body());
}

function writeOthers({ exported, others }: Side): void {
  const { conversations } = JSON.parse(readFileSync(exported, "utf8")) as { conversations: { id: string }[] };
  for (const conversation of conversations) conversation.id = `other-${conversation.id}`;
  writeFileSync(others, JSON.stringify({ conversations }));
}

async function importAgain({ page, exported }: Side, file = exported): Promise<void> {
  await page.goto("/app/import");
  await page.getByLabel("Drop any export file here").setInputFiles(file);
  await press(page, "Add to my history");
  await page.getByText("All done!").waitFor();
}

async function encrypt(side: Side): Promise<void> {
  const { page } = side;
  await page.goto("/app/settings/privacy");
  await page.getByRole("radio", { name: /^Private \(end/ }).click();
  await page.getByLabel("Passphrase *", { exact: true }).fill(PASSPHRASE);
  await page.getByLabel("Confirm passphrase").fill(PASSPHRASE);
  await press(page, "Enable Private mode");
  await page.getByLabel("I've saved my recovery codes").check();
  await press(page, "Done");
  await importAgain(side, side.others);
}

async function decrypt({ page }: Side): Promise<void> {
  await page.goto("/app/settings/privacy");
  await page.getByRole("radio", { name: /^Shared/ }).click();
  await press(page, "Switch to Shared");
  await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await page.keyboard.press("Enter");
  await page.getByRole("radio", { name: /^Shared/, checked: true }).waitFor();
}

async function deleteAccount({ page }: Side): Promise<number> {
  await page.goto("/app/settings/data");
  await page.getByPlaceholder("DELETE").fill("DELETE");
  const started = performance.now();
  await press(page, "Permanently delete my account");
  await page.getByText("Your account was deleted.").waitFor();
  return performance.now() - started;
}

/** Milliseconds for each conversation. */
const forEach = (task: (side: Side) => Promise<void>) => async (side: Side) => {
  const started = performance.now();
  await task(side);
  return (performance.now() - started) / side.conversations;
};

export async function run(): Promise<Row[]> {
  execFileSync(process.execPath, ["tools/build.mjs", "web", "cloud"]);
  const { writeYears, EMAIL } = await importWithVite<typeof YearsOfUse>("/bench/service/yearsOfUse.ts");
  const folder = mkdtempSync(join(tmpdir(), "bench-years-"));
  const vendors = await startTestVendors();
  const browser = await launchChromium();
  const services: CloudService[] = [];

  async function open(conversations: number, projects: number): Promise<Side> {
    const data = join(folder, String(conversations));
    mkdirSync(data);
    await writeYears(data, { conversations, projects, memories: Math.round(0.4 * conversations) });
    const service = await startCloudService(
      { CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai },
      undefined,
      (target) => cpSync(data, target, { recursive: true }),
    );
    services.push(service);
    const context = await browser.newContext({ baseURL: service.origin, serviceWorkers: "block" });
    await refuseAnalytics(context);
    const page = await context.newPage();
    // Bringing years back takes minutes.
    page.setDefaultTimeout(1_800_000);
    await page.goto("/login");
    await signIn(page, EMAIL);
    await page.waitForURL("**/app/**");
    return { page, conversations, exported: join(data, "export.json"), others: join(data, "others.json") };
  }

  try {
    const large = await open(CONVERSATIONS, 100);
    const small = await open(Math.round(CONVERSATIONS / PART), 5);
    const name = (what: string) => `After years of use: ${what} / with a twentieth of it`;
    const repeated = (what: string, limit: number, measure: (side: Side) => Promise<number>) =>
      compareReported(
        name(what),
        limit,
        () => measure(large),
        () => measure(small),
        3,
      );
    /** What changes the account is done once. */
    const once = async (
      what: string,
      limit: number,
      measure: (side: Side) => Promise<number>,
    ): Promise<Row> => {
      const plain = await measure(small);
      const ours = await measure(large);
      return { what: name(what), ours, plain, ratio: ours / plain, limit, unit: "ms" };
    };
    const rows = [
      await repeated(`open ${PAGES.length} pages`, 1.5, openPages),
      await repeated("an answer", 2, askQuestion),
      await once("export a conversation", 1.5, forEach(exportAll)),
      await once("import it again", 1.5, forEach(importAgain)),
    ];
    for (const side of [small, large]) writeOthers(side);
    return [
      ...rows,
      await once("import it encrypted", 1.5, forEach(encrypt)),
      await once("decrypt it", 1.5, forEach(decrypt)),
      within("After years of use: delete the account", await deleteAccount(large), DELETION_LIMIT_MS),
    ];
  } finally {
    await browser.close();
    await Promise.all([...services.map((service) => service.end()), vendors.stop()]);
    rmSync(folder, { recursive: true, force: true });
  }
}

/** From a chat turn to the files that prove its cost. */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import { button } from "../locators.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

async function send(page: Page, text: string): Promise<void> {
  await page.goto("/app/chat");
  await page.getByRole("textbox", { name: "Message" }).fill(text);
  await page.keyboard.press("Enter");
}

/**
 * Presses the export and hashes the bytes that arrived, so the result can be compared with the
 * hash that the page shows.
 */
async function hashOfDownload(page: Page, name: string): Promise<string> {
  // Waiting starts together with the click, as a quick download could otherwise be missed.
  const [download] = await Promise.all([page.waitForEvent("download"), page.getByText(name).click()]);
  return createHash("sha256")
    .update(readFileSync(await download.path()))
    .digest("hex");
}

test.beforeEach(async ({ page, signUp }) => {
  await signUp(page, { vendors: ["openai"] });
  // Stored before `send` opens the chat, so the app finds it at that load.
  await page.evaluate(() => localStorage.setItem("dw_user_mode", "advanced"));
  await send(page, "[[say: Oak costs more.]]");
  // The tests start only when the turn shows its details, so that there is a cost to look at.
  await expect(button(page, "Details")).toBeVisible();
});

test("downloaded files have the hashes on the screen; the dashboard and the audit log load no chart library", async ({
  page,
}) => {
  const scripts: string[] = [];
  // Listens from before the dashboard opens. What the chat loaded during the setup is not counted.
  page.on("request", (request) => scripts.push(request.url()));
  await page.goto("/app/dashboard");
  await expect(page.getByRole("img", { name: "Daily cost trend" })).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);

  await page.goto("/app/admin/audit-log");
  // The download inside the text is finished before the page is searched for the hash.
  await expect(page.getByText(`Export SHA-256: ${await hashOfDownload(page, "Export JSONL")}`)).toBeVisible();
  await button(page, "Verify SHA-256 Chain").click();
  await expect(page.getByText("SHA-256 Hash Chain Verified")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  const countChartChunks = () => scripts.filter((url) => url.includes("/plots-")).length;
  expect(countChartChunks()).toBe(0);

  await page.goto("/app/usage?tab=reports");
  // The same count has to rise here. This shows that "/plots-" still matches the chart library's
  // file, without which the zero above would mean nothing.
  await expect.poll(countChartChunks).toBe(1);
  await page.getByRole("tab", { name: "Cost insights" }).click();
  await expect(
    page.getByText(`FOCUS SHA-256: ${await hashOfDownload(page, "Export FOCUS 1.0 CSV")}`),
  ).toBeVisible();
  await page.getByRole("tab", { name: "EU Compliance" }).click();
  await expect(
    page.getByText(`Report Integrity SHA-256: ${await hashOfDownload(page, "Download Signed EU CSV")}`),
  ).toBeVisible();
});

test("a prompt's preview goes with its conversation", async ({ page }) => {
  const readLog = async () => JSON.stringify(await callApi(page, "GET", "/v1/trace"));
  const listIds = async (): Promise<string[]> =>
    (await callApi(page, "GET", "/v1/conversations")).conversations.map(({ id }: { id: string }) => id);
  // There must be exactly one: the deletion below puts the list straight into the address, where
  // two ids would be joined by a comma.
  await expect.poll(listIds).toHaveLength(1);
  // Without this, a log that never held the prompt would pass the last check too.
  expect(await readLog()).toContain("Oak");
  await callApi(page, "DELETE", `/v1/threads/${await listIds()}`);
  expect(await readLog()).not.toContain("Oak");
});

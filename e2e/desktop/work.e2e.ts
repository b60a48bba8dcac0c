/** The work pages in the desktop window's frame: under its content policy, without a cookie, with its bearer token. */
import { readFileSync } from "node:fs";
import { expect, test } from "@playwright/test";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { joinUp, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { createRoom } from "../computers.ts";

test("board, task, plan with its file, and setup work in the window", async ({ page: web, context }) => {
  // Neither needs the other, so both start together. The cloud service comes after them because
  // its settings hold the address at which the test vendor listens.
  const [room, vendors] = await Promise.all([createRoom(), startTestVendors()]);
  const cloud = await startCloudService({
    CORVANE_VENDOR_KEY_OPENAI: TEST_KEY,
    CORVANE_VENDOR_URL_OPENAI: String(vendors.origins.openai),
  });
  try {
    await refuseAnalytics(context);
    const email = await joinUp(web, cloud.origin, "ada@farm.example");
    await web.request.post(`${cloud.origin}/v1/projects`, { data: { title: "Farm" } });
    // Two pages take part from here on: `web` is the browser in which the account was made, `page`
    // is the desktop window. The window's sign-in address is opened in `web`, where the account
    // can authorize it, and the window then has to show that account's email.
    const { page, address, connectVendor } = await room.startSignIn({ name: "ada" }, cloud.port);
    await web.goto(address);
    await web.getByRole("button", { name: "Authorize" }).click();
    await expect(page.getByText(email)).toBeVisible();
    // The test's connection would otherwise take the window's downloads for itself.
    const browser = await page.context().browser()?.newBrowserCDPSession();
    await browser?.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true });
    // Stays empty until a download has completed. The listener needs `eventsEnabled` above,
    // without which the browser reports no progress.
    let savedAs = "";
    browser?.on("Browser.downloadProgress", ({ state, filePath = "" }) => {
      if (state === "completed") savedAs = filePath;
    });

    // Listened for before the work pages open, and compared only after the last step, so a refusal
    // at any step between fails the test with its own message.
    const violations: string[] = [];
    page.on(
      "console",
      (message) =>
        void (message.text().includes("Content Security Policy") && violations.push(message.text())),
    );
    await page.evaluate('location.hash = "#/projects"');
    await page
      .getByRole("region", { name: "Projects", exact: true })
      .getByText("Farm", { exact: true })
      .click();
    await page.getByRole("button", { name: "Tasks", exact: true }).click();
    // Looked up anew at each use, so it still holds after a link has loaded another page into the
    // frame.
    const frame = page.frameLocator("iframe.work-frame");
    const press = (name: string) => frame.getByRole("button", { name, exact: true }).click();
    const follow = (name: string) => frame.getByRole("link", { name }).click();

    await frame.getByLabel("New task title").fill("Count the geese");
    await press("Add task");
    // Asked only after a press inside the frame, because a count of zero would also hold while the
    // frame is still empty.
    await expect(frame.getByRole("dialog", { name: "Cookie preferences" })).toHaveCount(0);
    await follow("Count the geese");
    const note = { tool: "write_workspace_note", input: { title: "Geese", content: "Twelve" } };
    // Queued before the start, in the order of the run: first a tool call, which waits for the
    // approval below, then the closing words.
    vendors.answerNext(JSON.stringify(note), "Twelve geese.");
    await press("Start");
    await frame.getByRole("button", { name: /^Approve write_workspace_note/ }).click();
    // The result is looked for again after each refresh. The short wait of one second lets the
    // next refresh come soon, instead of spending the usual timeout on an old view.
    await expect(async () => {
      await press("Refresh");
      await expect(frame.getByText("Twelve geese.")).toBeVisible({ timeout: 1_000 });
    }).toPass();
    await connectVendor();
    await press("Run on this computer");
    // The frame only asks for the run. The question that confirms it stands in the window around
    // the frame, so `press`, which searches the frame, would not find it.
    await page.getByRole("button", { name: "Run", exact: true }).click();
    const agents = page.getByRole("complementary", { name: "Agents on this computer" });
    await expect(page.getByRole("complementary", { name: "Agent browser" })).toContainText(
      "The agent wants to open a site",
    );
    await agents.getByRole("button", { name: "Stop" }).click();
    await expect(agents).toContainText("Count the geese Stopped.");
    await agents.getByRole("button", { name: "Close" }).click();
    // The frame has no frame of its own, and leaves the other pages to the window.
    await expect(frame.getByRole("link", { name: "Library" })).toHaveCount(0);

    // The stopped run must leave the task open to acceptance. The spreadsheet below counts on this
    // step too, since it expects the task as done.
    await press("Accept the result");
    await expect(frame.getByText("Status: Done")).toBeVisible();

    await follow("← Back to the task board");
    await frame.getByLabel("New task title").fill("Count the swans");
    await press("Add task");
    await follow("Count the swans");
    await press("Run on this computer");
    await page.getByRole("button", { name: "Run", exact: true }).click();
    await expect(agents).toContainText("Its result stands in the task, under Comments.");
    // Unlike after the first run, nothing presses Refresh here: the frame has to show the result
    // by itself.
    await expect(frame.getByText("Forty swans.")).toBeVisible();
    await agents.getByRole("button", { name: "Close" }).click();

    await follow("← Back to the task board");
    await follow("Plan and report");
    await press("Add tasks from Weekly review");
    // The computed height is asked because a refused style would leave the picture and its name in
    // place. Three tasks in 72px make 24px for each.
    await expect(frame.getByRole("img", { name: "Timeline of 3 tasks" })).toHaveCSS("height", "72px");
    await press("Download as a spreadsheet file");
    // The click returns before the file is written, so the path is polled, and the file is read
    // only once its download has completed.
    await expect.poll(() => savedAs).toMatch(/\/work-report\.csv$/);
    expect(readFileSync(savedAs, "utf8")).toContain("Count the geese,done");

    await follow("← Back to tasks");
    await follow("Forms, workflows and connections");
    await frame.getByLabel("Form name").fill("Wishes");
    await press("Create form");
    await expect(frame.getByText(`${cloud.origin}/intake/`)).toBeVisible();
    await follow("← Back to tasks");
    await follow("← All projects");
    await expect(page.getByRole("region", { name: "Projects", exact: true })).toBeVisible();
    expect(violations).toEqual([]);
  } finally {
    // The window goes first, then the servers it talks to.
    await room.end();
    await Promise.all([cloud.end(), vendors.stop()]);
  }
});

/** An agent buys tea in the browser pane, under the eyes of its user, who answers, takes over and stops it. */
import { execFileSync } from "node:child_process";
import { expect, test } from "@playwright/test";
import { createRoom } from "../computers.ts";

test("an agent asks before it opens a site and before it buys; its user takes over, hands back and stops it", async () => {
  const room = await createRoom();
  try {
    const { page, connectVendor } = await room.start({ name: "desk" });
    await page.getByRole("button", { name: "Use Corvane without an account" }).click();
    await connectVendor();
    const pane = page.getByRole("complementary", { name: "Agent browser" });
    const press = (name: string) => pane.getByRole("button", { name, exact: true }).click();
    // Each call asks afresh for the first run in the list, so it can be polled.
    const statusOfRun = () =>
      page.evaluate("corvaneDesktop.agents.deviceRuns({}).then(({ data }) => data.runs[0].status)");

    // The evaluation waits for the call's promise, so this must settle once the run has begun: the
    // approvals that the run needs are pressed only afterwards.
    await page.evaluate(
      'corvaneDesktop.agents.deviceRun({ goal: "Buy green tea", egressCeiling: "cloud-ok" })',
    );
    await expect(pane).toContainText("The agent wants to open a site");
    await press("Allow once");
    await expect(pane).toContainText("The agent wants to act on this page");
    await expect(pane.getByRole("alertdialog")).toContainText("Buy now");

    await press("Take over");
    await expect(pane).toContainText("You are in control");
    // The page belongs to another browser that lies over the pane: only the system's own keyboard reaches it.
    const [x, y] = (await page.evaluate(`(() => {
      const { x, y } = document.querySelector(".browser-pane__page").getBoundingClientRect();
      return [screenX + x + 200, screenY + outerHeight - innerHeight + y + 160].map(Math.round);
    })()`)) as [number, number];
    // One command keeps the order: the click puts the keyboard into the page's field before the
    // name is typed. With the window at height 0, a frame of 30 and the page at 100, the click
    // lands at 0 + 30 + 100 + 160 = 290.
    execFileSync("xdotool", ["mousemove", `${x}`, `${y}`, "click", "1", "type", "Mara"]);
    await press("Allow");
    // The address already has the expected value, so without this pause the check would pass
    // before the agent had any chance to act on the permission.
    await page.waitForTimeout(500);
    await expect(pane.getByLabel("Current address")).toHaveValue("http://shop.example/");

    await press("Hand back to the agent");
    // The name typed by hand turns up in the shop's address: the purchase goes on from what the
    // user left in the page.
    await expect(pane.getByLabel("Current address")).toHaveValue(/^http:\/\/shop\.example\/thanks.*Mara/);
    await expect(pane.getByRole("list", { name: "Activity" })).toContainText("read");
    expect(await statusOfRun()).toBe("running");
    await press("Stop");
    await expect(pane).toBeHidden();
    // The pane may disappear before the run's status has changed.
    await expect.poll(statusOfRun).toBe("stopped");
  } finally {
    await room.end();
  }
});

/** What is typed outlasts every way of leaving that isn't a decision to throw it away. */
import { expect, test } from "./fixtures.ts";

const message = "A long question about the harbour wall";

test("an unsent message survives the menu, Back, a reload and a closed tab, and goes with a sign-out", async ({
  page,
  context,
  signUp,
}) => {
  await signUp(page);
  // A locator looks its element up anew at each use, so this one still fits after the box has been
  // taken away, drawn again or reloaded.
  const box = page.getByRole("textbox", { name: "Message" });
  await box.fill(message);

  await page.getByRole("link", { name: "Projects" }).click();
  // Each detour waits until the box is gone. Without that, the next check could read the old box
  // before the page has changed, and pass without anything being restored.
  await expect(box).toBeHidden();
  await page.getByRole("link", { name: "Chat", exact: true }).click();
  await expect(box).toHaveValue(message);

  await page.getByRole("link", { name: "Projects" }).click();
  await expect(box).toBeHidden();
  await page.goBack();
  await expect(box).toHaveValue(message);

  await page.reload();
  await expect(box).toHaveValue(message);

  // Another tab has a message box of its own. The text of a closed one waits for the next.
  const other = await context.newPage();
  await other.goto("/app/chat");
  await expect(other.getByRole("textbox", { name: "Message" })).toHaveValue("");
  await page.close();
  // This tab loaded its empty box while the first tab was still open, so it has to load again to
  // pick up the text that the closed one left.
  await other.reload();
  await expect(other.getByRole("textbox", { name: "Message" })).toHaveValue(message);

  await other.getByRole("button", { name: /^Account menu/ }).click();
  await other.getByRole("menuitem", { name: "Sign out" }).click();
  await other.waitForURL("**/login");
  // Storage belongs to the service's address, so the login page can still read it. The keys are
  // filtered by prefix, since other entries may stay after a sign-out.
  const left = await other.evaluate(
    () =>
      new Promise((resolve) => {
        const request = indexedDB.open("corvane-device");
        request.onsuccess = () => {
          const keys = request.result.transaction("kv").objectStore("kv").getAllKeys();
          keys.onsuccess = () => resolve(keys.result.filter((key) => String(key).startsWith("draft:")));
        };
      }),
  );
  expect(left).toEqual([]);
});

test("a settings form shows its unsaved changes again, until they are saved", async ({ page, signUp }) => {
  await signUp(page);
  await page.goto("/app/settings/context");
  await page.getByRole("button", { name: "Turn on Advanced features" }).click();
  const instructions = page.getByLabel("Custom instructions");
  await instructions.fill("Answer in French.");
  await page.getByRole("link", { name: "Projects" }).click();
  await expect(instructions).toBeHidden();
  // A full load, unlike the link above: the text can't come from the memory of the running app.
  await page.goto("/app/settings/context");
  await expect(instructions).toHaveValue("Answer in French.");
  await page.getByRole("button", { name: "Save preferences" }).click();
  await expect(page.getByRole("button", { name: "Saved!" })).toBeVisible();
  await page.reload();
  await expect(instructions).toHaveValue("Answer in French.");
});

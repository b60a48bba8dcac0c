/*
 * Tests the help page through its address, keyboard and buttons, and then the articles' text
 * against the program they describe. The second half keeps the guides true: setting names are
 * compared with the navigation's labels, and YAML examples are sent to a running test service.
 */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { getHelpArticle } from "#common/help/articles.ts";
import { parseRoutine } from "#node/routines/document.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { ADVANCED_TABS, SETTINGS_GROUP_SECTIONS, SETTINGS_GROUPS } from "../../lib/navigation/homes.ts";
import Help from "./Help.tsx";

const open = (at: string) => renderPage(<Help />, { at, path: "/app/help/:slug?" });
/**
 * Lists the titles of the sidebar buttons marked as the current page.
 */
const marked = () => screen.queryAllByRole("button", { current: "page" }).map((button) => button.textContent);

// One article is listed twice in the sidebar, so both its buttons are marked. "constructor" is a
// name that every plain object inherits, and it must not pass for an article.
it.each([
  ["/app/help", ["Quick start"]],
  ["/app/help/policy-and-controls", ["Policy and controls", "Policy and controls"]],
  ["/app/help/constructor", []],
])("%s marks %j", (address, titles) => {
  open(address);
  expect(marked()).toEqual(titles);
  expect(screen.queryByText("Article not found.") !== null).toBe(titles.length === 0);
});

it("searches from two characters on, and a result ends the search", async () => {
  open("/app/help");
  // The shortcut puts the focus in the search field. Spaces are trimmed, so "  t" counts as one
  // character and the article stays in view.
  await userEvent.keyboard("{Control>}k{/Control}  t");
  screen.getByRole("navigation", { name: "Contents" });
  // Now the trimmed query is "to", which is long enough to search.
  await userEvent.keyboard("o ");
  screen.getByText('No articles found for "to"');
  await userEvent.keyboard("SIEM");
  screen.getByText('1 result for "to SIEM"');
  await userEvent.click(screen.getByRole("button", { name: /SIEM/ }));
  expect(marked()).toEqual(["Audit logs & compliance export"]);
  expect(screen.getByRole<HTMLInputElement>("searchbox").value).toBe("");
});

it("names the settings as their pages do", () => {
  const overview = getHelpArticle("settings-overview")?.body ?? "";
  const places = [...SETTINGS_GROUPS, ...Object.values(SETTINGS_GROUP_SECTIONS).flat(), ...ADVANCED_TABS];
  expect(places.filter(({ label }) => !overview.includes(label))).toEqual([]);
});

it("shows examples that the service takes and runs whole", async () => {
  const { account } = await startTestService();
  // Collects the YAML blocks of an article. The pattern stops at the first backtick, so an example
  // that contains one would not be found.
  const examplesOf = (slug: string) =>
    Array.from(getHelpArticle(slug)?.body.matchAll(/```yaml\n([^`]+)```/g) ?? [], ([, yaml]) => ({ yaml }));
  // The first example is a head without a body.
  const reports = await Promise.all(
    examplesOf("dwp-format")
      .slice(1)
      .map(async (example) => (await account.post("/v1/dwp/validate", example)).body),
  );
  expect(reports).toMatchObject(
    ["policy", "guideline", "playbook"].map((kind) => ({
      kind,
      ok: true,
      warnings: ["This document is not signed."],
    })),
  );
  const [routine] = examplesOf("page-routines");
  expect((await account.post("/v1/routines/import", routine)).status).toBe(200);
  // Nothing else in the app says how a result is mailed.
  expect(parseRoutine(routine?.yaml ?? "").deliveries).toEqual(["email"]);
});

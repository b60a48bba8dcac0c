/*
 * Drives the dialogs against a fake shell, which gives the answers set in `shell.answers` and
 * records what it was asked to show. The tests check both ends: what a given answer is turned
 * into, and which titles, buttons, filters and names the shell receives.
 */
import { expect, test, vi } from "vitest";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { createDialogs } from "./dialogs.ts";

function open() {
  const shell = createFakeShell();
  return { shell, dialogs: createDialogs(shell) };
}

test("only the second button means danger; an unknown action asks about redaction", async () => {
  const { shell, dialogs } = open();
  expect(await dialogs.confirmDanger("delete-account")).toBe(false);
  // The answer is the index of a button, so 1 is the second.
  shell.answers.warning = 1;
  expect(await dialogs.confirmDanger("anything")).toBe(true);
  expect(shell.dialogs.map(({ options }) => (options as { buttons: string[] }).buttons)).toEqual([
    ["Cancel", "Permanently delete"],
    ["Cancel", "Turn off redaction"],
  ]);
});

test("a path is the first one chosen, or nothing", async () => {
  const { shell, dialogs } = open();
  expect(await dialogs.chooseRepository()).toBeNull();
  // Two paths are given to show that the second is dropped.
  shell.answers.open = ["/home/ann/project", "/home/ann/other"];
  expect(await dialogs.chooseLocalContext("folder")).toBe("/home/ann/project");
  expect(shell.dialogs.at(-1)?.options).toEqual({
    title: "Choose a folder for local context",
    kind: "folder",
  });
});

test("the choice of an assistant's export shows archives, as which most of them come", async () => {
  const { shell, dialogs } = open();
  await dialogs.chooseHistoryImport("file");
  // The list may grow; these two have to stay in it.
  const extensions = expect.arrayContaining(["zip", "json"]);
  expect(shell.dialogs[0]?.options).toMatchObject({ filters: [{ extensions }, { name: "All files" }] });
});

test.each([
  ["markdown", "md"],
  ["csv", "csv"],
  ["json", "json"],
])("a history export as %s proposes a name that ends in %s", async (format, extension) => {
  // One minute before the end of the day in UTC (month 0 is January). East of Greenwich the local
  // date is already 1 February, so a name made from local time would fail there.
  vi.useFakeTimers({ now: Date.UTC(2027, 0, 31, 23, 59) });
  const { shell, dialogs } = open();
  await dialogs.chooseHistoryExport(format);
  vi.useRealTimers();
  expect(shell.dialogs[0]?.options).toMatchObject({
    defaultName: `corvane-history-2027-01-31.${extension}`,
    filters: [{ name: `Corvane ${format} export`, extensions: [extension] }],
  });
});

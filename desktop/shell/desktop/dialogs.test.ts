/*
 * Checks how a dialog program's output and exit code become answers, with a small shell script in
 * zenity's place. Each call of the helper rewrites the same script file, so one dialog has to be
 * awaited before the next is set up.
 */
import { chmodSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { temporaryFolder } from "../testing/testShell.ts";
import { createDialogs } from "./dialogs.ts";

let folder: string;
beforeAll(() => {
  folder = temporaryFolder();
});
afterAll(() => rmSync(folder, { recursive: true }));

/** A program in place of the dialog. */
const dialogs = (script: string) => {
  const program = join(folder, "dialog.sh");
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  return createDialogs({ parent: () => 7, program });
};

test("gives the chosen path as it is, and nothing for a cancelled dialog", async () => {
  const open = { title: "Choose", kind: "folder" as const };
  // Only the final newline is the program's own; the newline and the trailing space inside the
  // name belong to the path.
  expect(await dialogs("printf '/home/ann/two\\nlines \\n'").showOpen(open)).toEqual([
    "/home/ann/two\nlines ",
  ]);
  // A failing exit with nothing telling on stderr is a cancelled dialog.
  expect(await dialogs("exit 1").showOpen(open)).toBeNull();
  const save = { title: "Save", defaultName: "a.json", filters: [{ name: "JSON", extensions: ["json"] }] };
  // The script prints its own arguments, which then pass for the chosen path. Its last dot is that
  // of *.json, so it counts as having an ending and nothing is appended.
  expect(await dialogs("printf '%s|' \"$@\"").showSave(save)).toMatch(
    /\/a\.json\|--file-filter=JSON \| \*\.json\|--attach=7\|--modal\|$/,
  );
  const typed = join(folder, "my chats");
  // Without an ending the name gets that of defaultName, and since no such file exists, no
  // question follows.
  expect(await dialogs(`echo '${typed}'`).showSave(save)).toBe(`${typed}.json`);
  const [kept, link] = [join(folder, "kept.json"), join(folder, "link")];
  writeFileSync(kept, "");
  symlinkSync(kept, link);
  // The link's name has no ending but its target has, so the target is returned as it is.
  expect(await dialogs(`echo ${link}`).showSave(save)).toBe(kept);
});

test("a saved file has the ending by which an import finds it, and replaces another only when told to", async () => {
  // The script may run twice: for the file choice it prints the path, for the question about
  // replacing it exits with answer, where 0 means yes.
  const save = (name: string, answer = 1) =>
    dialogs(`[ "$1" = --question ] && exit ${answer}\necho '${join(folder, name)}'`).showSave({
      title: "Save",
      defaultName: "a.json",
    });
  // extname gives ".2026" and ". Meyer" here; no letter follows the dot, so neither is an ending.
  for (const name of ["Backup 31.12.2026", "Chats of Dr. Meyer"])
    expect(await save(name)).toBe(join(folder, `${name}.json`));
  expect(await save("chats.markdown")).toBe(join(folder, "chats.markdown"));

  const earlier = join(folder, "Backup.json");
  writeFileSync(earlier, "");
  expect(await save("Backup", 0)).toBe(earlier);
  expect(await save("Backup")).toBeNull();
});

test("never takes a dialog that can't be shown for an answer", async () => {
  const warning = { title: "", message: "", detail: "", buttons: ["No", "Yes"] as [string, string] };
  const unavailable = { code: "DIALOG_UNAVAILABLE" };
  // The exit code equals that of a cancelled dialog; only the text on stderr tells them apart.
  await expect(
    dialogs("echo 'cannot open display: ' >&2; exit 1").showWarning(warning),
  ).rejects.toMatchObject(unavailable);
  // A program that does not exist never starts, so spawn reports an error event instead of an exit
  // code.
  const missing = createDialogs({ parent: () => undefined, program: join(folder, "none") });
  await expect(missing.showWarning(warning)).rejects.toMatchObject(unavailable);
});

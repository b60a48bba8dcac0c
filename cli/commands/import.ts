/** `dw import <path>`: takes another assistant's export, or a backup folder, into the local history. */
import { once } from "node:events";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { Writable } from "node:stream";
import { pluralize } from "#common/text.ts";
import { IMPORT_VENDORS } from "#common/vocabulary.ts";
import { isDiskFull, messageOf } from "#node/errors.ts";
import { listBackupFiles } from "#node/history/backupFolder.ts";
import { readBackupFolder } from "#node/history/imports/backup.ts";
import { importHistory } from "#node/history/imports/importHistory.ts";
import { type Command, type Invocation, readIds, withHistory } from "../command.ts";

/** In place of a path, the word may name a developer tool. */
function findSource(word: string): { path: string; vendor?: "claude-code" } {
  // What exists on the disk comes first, so a folder named claude-code in the current directory
  // wins over the tool of that name.
  if (existsSync(word)) return { path: resolve(word) };
  if (word === "cursor" || word === "windsurf")
    throw new Error(
      "That tool's own files can't be read. Save its chats as Markdown, and import their folder.",
    );
  if (word !== "claude-code") throw new Error(`There is no file or folder ${word}.`);
  const path = join(homedir(), ".claude", "projects");
  if (!existsSync(path)) throw new Error("Claude Code has no sessions on this computer.");
  return { path, vendor: word };
}

/** A key on the command line stands in the shell's history, and in the list of processes that other users see. */
async function askForKey(): Promise<string> {
  // The prompt goes to the standard error, which leaves the standard output to the result, such as
  // the JSON of --json.
  process.stderr.write("Backup key (not shown): ");
  // Readline echoes what is typed to its output. This one drops every piece, so the key does not
  // appear on the screen.
  const unseen = new Writable({ write: (_piece, _encoding, done) => done() });
  const terminal = createInterface({ input: process.stdin, output: unseen, terminal: true });
  // Ctrl+C and Ctrl+D close it.
  const [key = ""] = await Promise.race([once(terminal, "line"), once(terminal, "close")]);
  // An open interface would keep the standard input in use and the process alive.
  terminal.close();
  process.stderr.write("\n");
  // Closing passes no value, so Ctrl+C yields the empty default, which importBackup refuses.
  return key;
}

async function importBackup(
  folder: string,
  files: readonly string[],
  { key: given, json }: Invocation["options"],
): Promise<string> {
  // The option comes first, and the question is put at a terminal alone. In a pipe the result is
  // false or undefined, and the check below turns that into advice instead of waiting for an
  // answer.
  const key = given ?? (process.stdin.isTTY && (await askForKey()));
  if (typeof key !== "string" || key === "")
    throw new Error(
      "That is a Corvane backup. Add --key with your backup key, which stands under the folder in the web app's settings.",
    );
  const { written, unreadable } = await withHistory((history) =>
    readBackupFolder(history, folder, files, key),
  );
  // The caller passes at least one file, so equal numbers mean that none could be opened. A few
  // unreadable ones are merely mentioned in the result.
  if (unreadable === files.length) throw new Error("That key does not open the backup.");
  if (json) return JSON.stringify({ written, unreadable });
  const left = unreadable > 0 ? ` ${unreadable} files are damaged or under another key.` : "";
  // Of 10 files with 6 written and 1 unreadable, 3 remain, which this sentence accounts for.
  const others =
    written + unreadable < files.length ? " The others were here already, or have been removed here." : "";
  return `Imported ${written} of ${files.length} conversations from the backup.${others}${left}`;
}

/**
 * A backup folder is looked for first, since it needs a key and another reader. Anything else goes
 * through findSource and importHistory.
 */
async function importOne(path: string, { options, print }: Pick<Invocation, "options" | "print">) {
  const vendor = IMPORT_VENDORS.find((known) => known === options.vendor);
  const backup = await listBackupFiles(path);
  if (backup.length > 0) return print(await importBackup(path, backup, options));
  // The vendor from findSource overrides the option, but for a path it returns none and the option
  // stays.
  const source = { vendor, ...findSource(path) };
  // The ids name conversations that this computer has outside the history, so that the import does
  // not add them again.
  const present = options.stdin ? await readIds() : undefined;
  const report = await withHistory((history) => importHistory({ ...source, history, present }));
  const { written, vendor: tool, stats } = report;
  if (options.json) return print(JSON.stringify(report));
  if (report.tooLarge.length > 0)
    print(`Left out, because they are larger than 500 MB: ${report.tooLarge.join(", ")}.`);
  if (report.unreadable.length > 0)
    print(`Left out, because they can't be read: ${report.unreadable.join(", ")}.`);
  if (report.vaults.length > 0)
    print(
      `Left out, because only “Import file” on the Memory page of Corvane Desktop reads vaults: ${report.vaults.join(", ")}.`,
    );
  if (report.encrypted > 0)
    print(
      `Left out, because only the web app's import can open them: ${pluralize(report.encrypted, "end-to-end encrypted conversation")}.`,
    );
  if (report.keptOut > 0)
    print(`Left out, because you removed them here: ${pluralize(report.keptOut, "conversation")}.`);
  if (report.fromAccount)
    print("Left out: the account's memories and projects. Only the web app's import takes them.");
  // After removals it would be wrong to say that the history has these conversations already,
  // hence the separate sentence.
  if (written === 0 && report.keptOut > 0) print("Nothing else is new.");
  else if (written === 0) print(`Nothing is new: the history has these ${tool} conversations already.`);
  else
    print(
      `Imported ${written} of ${stats.conversations} ${tool} conversations with ${stats.totalMessages} messages.`,
    );
}

export const importCommand: Command = {
  usage: `import <files or folders>|claude-code [--vendor ${IMPORT_VENDORS.join("|")}] [--key <backup key>] [--json] [--stdin]`,
  // A shell makes many of "*.json".
  mostWords: Number.POSITIVE_INFINITY,
  async run({ words, options, print }) {
    const paths = words.filter(Boolean);
    if (paths.length === 0) throw new Error("Name the file or folder to import.");
    // Checked once before the first path, so a mistyped vendor imports nothing.
    if (options.vendor !== undefined && !IMPORT_VENDORS.some((known) => known === options.vendor))
      throw new Error(`Unknown source. Known are: ${IMPORT_VENDORS.join(", ")}.`);
    // A single path throws its failure unchanged, without its name in front.
    if (paths.length === 1) return importOne(paths.join(), { options, print });
    const failures: string[] = [];
    // The paths are imported one after another. A failure is collected and the rest still get
    // their turn, so the error at the end can follow successful imports.
    for (const path of paths)
      await importOne(path, {
        options,
        // A path in front would make the line unreadable as JSON.
        print: (text) => print(options.json ? text : `${path}: ${text}`),
      }).catch((failure) => {
        // On a full disk the next paths would fail as well, so the loop ends here.
        if (isDiskFull(failure)) throw failure;
        failures.push(`${path}: ${messageOf(failure)}`);
      });
    if (failures.length > 0) throw new Error(failures.join("\n"));
  },
};

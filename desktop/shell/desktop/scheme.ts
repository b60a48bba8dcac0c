/** Links of the application's own scheme: a desktop entry that names the command, made the default for them. */
import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { isMissing, writeOwnerFile } from "#node/ownerFiles.ts";

const run = promisify(execFile);
const ENTRY = "corvane-desktop.desktop";

/**
 * An argument as a desktop entry wants it: some openers can't read a quoted program name, so quotes only where
 * they are needed, and inside them one layer of escapes for the argument and one for the file.
 */
function quoted(argument: string): string {
  if (/^[\w.,+/=:@-]+$/.test(argument)) return argument;
  const escaped = argument
    .replace(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%");
  return `"${escaped}"`;
}

function desktopEntry(scheme: string, command: readonly string[]): string {
  return `${[
    "[Desktop Entry]",
    "Type=Application",
    "Name=Corvane Desktop",
    `Exec=${command.map(quoted).join(" ")} %u`,
    "Terminal=false",
    "Categories=Office;",
    "StartupWMClass=corvane-desktop",
    `MimeType=x-scheme-handler/${scheme};`,
  ].join("\n")}\n`;
}

const findEntry = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications", ENTRY);

/** The team's service to which the desktop's menu leads, since the last start has named it. */
export async function findNamedService(): Promise<string | undefined> {
  const entry = await readFile(findEntry(), "utf8").catch(() => "");
  return /^Exec=env CORVANE_APP_URL=(https:\S+) /m.exec(entry)?.[1];
}

/** Whether the system now opens the scheme's links with this command. */
export async function registerScheme(scheme: string, command: readonly string[]): Promise<boolean> {
  const file = findEntry();
  const entry = desktopEntry(scheme, command);
  const known = await readFile(file, "utf8").catch((failure) => {
    if (isMissing(failure)) return undefined;
    throw failure;
  });
  if (known === entry) return true;
  await writeOwnerFile(file, entry);
  const programs: [string, string[]][] = [
    ["update-desktop-database", [dirname(file)]],
    ["xdg-mime", ["default", ENTRY, `x-scheme-handler/${scheme}`]],
  ];
  const done = await Promise.allSettled(programs.map(([name, args]) => run(name, args, { timeout: 5_000 })));
  return done[1]?.status === "fulfilled";
}

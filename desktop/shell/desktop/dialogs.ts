/** The system's own dialogs, shown by zenity over the application's window. */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, extname, join } from "node:path";
import type { FileFilter, Shell } from "#core/shell/types.ts";
import { CodedError } from "#node/errors.ts";
import { followLink } from "#node/ownerFiles.ts";

export interface Dialogs extends Pick<Shell, "showOpen" | "showSave" | "showWarning" | "showError"> {
  /** Takes open dialogs off the screen; each counts as cancelled. */
  close(): void;
}

export interface DialogOptions {
  /** Number of the window that a dialog belongs to, if there is one. */
  parent: () => number | undefined;
  program?: string;
}

const filterArguments = (filters: FileFilter[] = []) =>
  filters.map(({ name, extensions }) => {
    const patterns = extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`));
    return `--file-filter=${name} | ${patterns.join(" ")}`;
  });

/** "Chats 31.12.2026" has none. */
const hasEnding = (path: string): boolean => /^\.[a-z]/i.test(extname(path));

export function createDialogs({ parent, program = "zenity" }: DialogOptions): Dialogs {
  const open = new Set<ChildProcess>();

  /** What the dialog printed, or null when the user cancelled it. A dialog that can't be shown is a failure. */
  const ask = (args: string[]): Promise<string | null> =>
    new Promise((resolve, reject) => {
      const window = parent();
      const attached = window === undefined ? [] : [`--attach=${window}`, "--modal"];
      const child = spawn(program, [...args, ...attached], { stdio: ["ignore", "pipe", "pipe"] });
      const unavailable = () =>
        reject(
          new CodedError(
            "DIALOG_UNAVAILABLE",
            "The system's dialog could not be shown. Install zenity (on Debian: sudo apt-get install zenity) and try again.",
          ),
        );
      let answer = "";
      let complaint = "";
      open.add(child);
      child.stdout.on("data", (part) => {
        answer += part;
      });
      child.stderr.on("data", (part) => {
        complaint += part;
      });
      child.on("error", unavailable);
      child.on("close", (code) => {
        open.delete(child);
        if (code === 0) resolve(answer.replace(/\n$/, ""));
        else if (/cannot open display/i.test(complaint)) unavailable();
        else resolve(null);
      });
    });

  return {
    async showOpen({ title, kind, filters }) {
      const folder = kind === "folder" ? ["--directory"] : [];
      const path = await ask([
        "--file-selection",
        `--title=${title}`,
        `--filename=${homedir()}/`,
        ...folder,
        ...filterArguments(filters),
      ]);
      return path === null ? null : [path];
    },
    async showSave({ title, defaultName, filters }) {
      const path = await ask([
        "--file-selection",
        "--save",
        "--confirm-overwrite",
        `--title=${title}`,
        `--filename=${join(homedir(), defaultName)}`,
        ...filterArguments(filters),
      ]);
      if (path === null) return null;
      const target = await followLink(path);
      if (hasEnding(path) || hasEnding(target)) return target;
      // Some versions of the dialog offer no name, and an import finds a file by its ending.
      const whole = await followLink(path + extname(defaultName));
      if (!existsSync(whole)) return whole;
      // The dialog has asked about a file of the typed name alone.
      const answer = await ask([
        "--question",
        "--no-markup",
        "--default-cancel",
        "--width=460",
        `--title=${title}`,
        `--text=“${basename(whole)}” is there already. Replace it?`,
        "--ok-label=Replace",
        "--cancel-label=Cancel",
      ]);
      return answer === null ? null : whole;
    },
    async showWarning({ title, message, detail, buttons: [cancel, go] }) {
      const answer = await ask([
        "--question",
        "--no-markup",
        "--default-cancel",
        "--icon-name=dialog-warning",
        "--width=460",
        `--title=${title}`,
        `--text=${message}\n\n${detail}`,
        `--ok-label=${go}`,
        `--cancel-label=${cancel}`,
      ]);
      return answer === null ? 0 : 1;
    },
    async showError({ title, message }) {
      await ask(["--error", "--no-markup", "--width=460", `--title=${title}`, `--text=${message}`]);
    },
    close() {
      for (const child of open) child.kill();
    },
  };
}

/** The system's own dialogs, shown by zenity over the application's window. */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { extname, join } from "node:path";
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

/** Some versions of the dialog offer no name, and an import knows a file by its ending. */
function addEnding(path: string, defaultName: string): string {
  const whole = path + extname(defaultName);
  return extname(path) !== "" || existsSync(path) || existsSync(whole) ? path : whole;
}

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
      return path === null ? null : followLink(addEnding(path, defaultName));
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

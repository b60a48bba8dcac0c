/** The dialogs in which the user chooses what the window never may: paths, and whether danger is meant. */
import { utcDate } from "../shared/fileName.ts";
import type { FileFilter, Shell } from "../shell/types.ts";

type PathKind = "file" | "folder";

/**
 * The order of the buttons carries meaning: the first leaves everything as it is, the second goes
 * ahead, and `confirmDanger` compares the answer with 1. Swapping them would turn a refusal into
 * consent.
 */
const DANGERS = {
  "delete-account": {
    title: "Permanently delete Corvane account?",
    message: "This permanently deletes your account and cannot be undone.",
    detail:
      "Cloud conversations, devices, and owned data will be removed, with their copies on this computer. Your Smart chats are among them. Private, imported and captured conversations stay, and so do backup folders.",
    buttons: ["Cancel", "Permanently delete"] as [string, string],
  },
  "redaction-off": {
    title: "Turn vendor redaction off?",
    message: "Prompts may reach the selected AI vendor exactly as typed.",
    detail:
      "Corvane will stop substituting detected credentials and personal identifiers before the vendor boundary.",
    buttons: ["Cancel", "Turn off redaction"] as [string, string],
  },
};

/**
 * The same order of buttons as above, as `confirmEndOfAgent` also takes 1 for consent.
 */
const AGENT_AT_WORK = {
  title: "Close Corvane Desktop?",
  message: "An agent is still at work on this computer.",
  detail: "Closing ends it before it has its result. Files that it has written stay as they are.",
  buttons: ["Keep it open", "Close and end it"] as [string, string],
};

export function createDialogs(shell: Shell) {
  // No answer and an empty list both become null, so callers have one case to handle. Of several
  // paths the first counts.
  const open = async (title: string, kind: PathKind, filters?: FileFilter[]) =>
    (await shell.showOpen({ title, kind, ...(filters && { filters }) }))?.[0] ?? null;

  return {
    async confirmDanger(action: string): Promise<boolean> {
      // Whatever is not "delete-account" gets the question about redaction. A new action needs a
      // branch of its own, or the user would agree to the wrong text.
      const danger = action === "delete-account" ? DANGERS["delete-account"] : DANGERS["redaction-off"];
      // If the warning cannot be shown, this rejects and nothing is confirmed, unlike
      // `confirmEndOfAgent`, which then answers true.
      return (await shell.showWarning(danger)) === 1;
    },
    /** Where no dialog can be shown, nothing holds the user back. */
    confirmEndOfAgent: (): Promise<boolean> =>
      shell.showWarning(AGENT_AT_WORK).then(
        (answer) => answer === 1,
        () => true,
      ),
    // Filters go with files only; a folder has no extension to sort by.
    chooseHistoryImport: (kind: PathKind) =>
      kind === "folder"
        ? open("Choose an AI export folder", kind)
        : open("Choose an AI export file", kind, [
            {
              name: "AI conversation exports",
              // Most assistants deliver an archive, which the dialog would otherwise hide.
              extensions: ["zip", "json", "jsonl", "csv", "js", "md", "markdown", "db", "sqlite", "sqlite3"],
            },
            { name: "All files", extensions: ["*"] },
          ]),
    chooseHistoryExport(format: string) {
      // Any other format falls back to json. "markdown" on 31 January 2027 gives
      // `corvane-history-2027-01-31.md`, by the date in UTC, which may differ from the day on the
      // user's clock.
      const extension = format === "csv" ? "csv" : format === "markdown" ? "md" : "json";
      return shell.showSave({
        title: "Export Corvane history",
        defaultName: `corvane-history-${utcDate()}.${extension}`,
        filters: [{ name: `Corvane ${format} export`, extensions: [extension] }],
      });
    },
    chooseAccountExport: () =>
      shell.showSave({
        title: "Export Corvane account data",
        defaultName: `corvane-account-${utcDate()}.json`,
        filters: [{ name: "Corvane account export", extensions: ["json"] }],
      }),
    // `kind` serves twice, as a word in the title and as what the dialog lets one choose.
    chooseLocalContext: (kind: PathKind) => open(`Choose a ${kind} for local context`, kind),
    chooseRepository: () => open("Choose a repository for local work", "folder"),
  };
}

export type Dialogs = ReturnType<typeof createDialogs>;

/** Brings conversations in, takes them out, and removes them from this computer. */

import { useState } from "react";
import { describeLack, RECORDING_TOOL } from "#common/desktopChats.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";
import { Button, errorText, Select } from "#ui/index.ts";
import {
  ACCOUNT_UNREACHABLE,
  accountBridge,
  type ClientError,
  historyBridge,
  type Payload,
  type Result,
} from "../../lib/bridge/index.ts";
import { removeFromChat } from "../../lib/chatDraft.ts";
import { askFor, confirmed } from "../../lib/questions.ts";
import { readTypedPhrase } from "../../onboarding/recoveryPhrase.ts";

/**
 * Taken from the bridge's own payload type, so a format that the export call doesn't accept fails
 * the type check here.
 */
type ExportFormat = Payload<"history.exportHistory">["format"];
/**
 * Pairs of value and label, in the order in which the select offers them.
 */
const FORMATS: readonly [ExportFormat, string][] = [
  ["json", "JSON"],
  ["markdown", "Markdown"],
  ["csv", "CSV"],
];

/**
 * Stays the same each time the phrase is asked for; the note after it changes to the last fault.
 */
const PHRASE_QUESTION = "What is this export's recovery phrase?";
const PHRASE_NOTE =
  "It comes from a computer with another identity. Type that one's 24 words, separated by spaces.";
/**
 * Error codes that lead back to the question. A failure with another code ends the import and is
 * shown as an error.
 */
const PHRASE_FAULTS = ["INVALID_RECOVERY_PHRASE", "PHRASE_DOES_NOT_FIT"];

interface PortabilityInput {
  /**
   * Zero disables both exporting and removing.
   */
  total: number;
  /** The tool that the list is limited to; empty for all. */
  tool: string;
  /** A search or another filter leaves some out of the list. */
  isNarrowed: boolean;
  /**
   * Adds to the question before a removal that the account keeps its conversations.
   */
  hasAccountCopies: boolean;
  isPaired: boolean;
  /** Some may have been imported or captured here. */
  hasOtherTools: boolean;
  onError(text: string): void;
  onNotice(text: string): void;
  onImported(): void;
  onRemoved(): void;
}

/**
 * Turns the import's answer into sentences that can be appended to a notice as they are: each
 * begins with a space, and those that don't apply drop out. With nothing left out the result is an
 * empty string, which importFrom also uses as a test. For keptOut = 2 alone it is “ Left out,
 * because you removed them here: 2 conversations.”
 */
function describeLeftOut({
  tooLarge = [],
  unreadable = [],
  vaults = [],
  encrypted = 0,
  keptOut = 0,
  damaged,
  fromAccount,
}: Result<"history.importHistory">): string {
  // A count of 0, an empty list and an absent flag all give a falsy entry, which the filter below
  // takes out before joining.
  return [
    encrypted > 0 &&
      ` Left out, because only the web app's import can open them: ${pluralize(encrypted, "end-to-end encrypted conversation")}.`,
    tooLarge.length > 0 && ` Left out, because they are larger than 500 MB: ${tooLarge.join(", ")}.`,
    unreadable.length > 0 && ` Left out, because they can't be read: ${unreadable.join(", ")}.`,
    vaults.length > 0 && ` Left out, because only “Import file” reads vaults: ${vaults.join(", ")}.`,
    keptOut > 0 && ` Left out, because you removed them here: ${pluralize(keptOut, "conversation")}.`,
    fromAccount && " Left out: the account's memories and projects. Only the web app's import takes them.",
    damaged && " A part of the file is damaged, so conversations may be missing.",
  ]
    .filter(Boolean)
    .join("");
}

/**
 * The import names must match the pattern “import-” plus source type, which importFrom and
 * importButton build to start an action and to recognize it.
 */
type Action = "import-file" | "import-folder" | "export" | "remove-all";

/**
 * Holds the chosen format and the action under way; news goes to the parent through the callbacks.
 * Imports, exports and removals all pass through run, so they share one way of clearing old news,
 * showing progress and reporting failure.
 */
export function Portability({
  total,
  tool,
  isNarrowed,
  hasAccountCopies,
  isPaired,
  hasOtherTools,
  onError,
  onNotice,
  onImported,
  onRemoved,
}: PortabilityInput) {
  const [format, setFormat] = useState<ExportFormat>("json");
  // Names the one action under way, with an empty string for none. It disables all the controls,
  // but only the button of that action shows progress.
  const [running, setRunning] = useState<Action | "">("");
  const busy = running !== "";

  // Clears the earlier error and notice, does the work and hands a failure to onError. Work that
  // returns early, as after a cancel, still comes to the last line, which enables the buttons
  // again.
  const run = async (action: Action, work: () => Promise<void>) => {
    setRunning(action);
    onError("");
    onNotice("");
    try {
      await work();
    } catch (error) {
      onError(errorText(error));
    }
    setRunning("");
  };

  const importFrom = (sourceType: "file" | "folder") =>
    run(`import-${sourceType}`, async () => {
      // The first attempt goes without a phrase; the user is asked for one only if the answer says
      // that it is needed.
      let answer = await historyBridge.importHistory(sourceType);
      // Starts empty and then keeps what was typed, since it is also the text that the next
      // question is filled with.
      let phrase: string | null = "";
      let note = PHRASE_NOTE;
      // A phrase fault leaves answer as it was, so needsPhrase still holds and the question comes
      // again. The loop ends with an answer that needs no phrase, with a null from the question,
      // or with another failure, which run reports.
      while (answer.needsPhrase) {
        phrase = await askFor(`${PHRASE_QUESTION} ${note}`, phrase, "Import");
        if (phrase === null) return;
        try {
          answer = await historyBridge.importHistory(sourceType, readTypedPhrase(phrase));
        } catch (failure) {
          // One wrong word is no reason to type the other 23 again.
          if (!PHRASE_FAULTS.includes((failure as ClientError).code ?? "")) throw failure;
          // The fault takes the place of the general note, so the next question says what was
          // wrong with the last phrase.
          note = errorText(failure);
        }
      }
      const { canceled, fromVault, vendor, imported, messageCount, redactions } = answer;
      if (canceled) return;
      const leftOut = describeLeftOut(answer);
      // Called even when nothing was imported, and before the notices, because several of them
      // return early.
      onImported();
      // The longer sentence below claims that the history has everything in the export. That would
      // be untrue for a vault with something left out, or for conversations kept out because they
      // were removed here, so these get the short form and the reason.
      if (imported === 0 && ((fromVault && leftOut) || answer.keptOut))
        return onNotice(`Nothing new.${leftOut}`);
      if (imported === 0)
        return onNotice(`Nothing new: this export has no conversation that your history lacks.${leftOut}`);
      const messages = `with ${pluralize(messageCount, "message")}.`;
      // A vault is reported as restored, without the words on vendor, redaction and place that
      // follow for other imports.
      if (fromVault) return onNotice(`Restored ${pluralize(imported, "conversation")} ${messages}${leftOut}`);
      const hidden =
        redactions > 0
          ? `${pluralize(redactions, "sensitive value")} redacted.`
          : "No keys or passwords detected.";
      // Without a known vendor it says “AI conversation”. With one, a count of 1 reads “1 ChatGPT
      // conversation”.
      const conversations = pluralize(imported, `${vendor ? toolLabel(vendor) : "AI"} conversation`);
      const place = isPaired
        ? " They stay on this computer: imports are not sent to your other devices."
        : "";
      onNotice(`Imported ${conversations} ${messages} ${hidden}${place}${leftOut}`);
    });

  // Passes on the format alone, so neither the chosen tool nor a search narrows the export.
  const exportAll = () =>
    run("export", async () => {
      const answer = await historyBridge.exportHistory(format);
      const { canceled, exported, filename, others = 0 } = answer;
      if (canceled) return;
      // Markdown would come back as one long conversation, and CSV not at all.
      const purpose =
        format === "json" ? "" : " This file is for reading: to import them again later, export as JSON.";
      const leftOut =
        others > 0
          ? ` Left out: ${pluralize(others, "conversation")} of another account. Sign out to export them.`
          : "";
      // The whole answer goes to describeLack, which words what the file lacks; only the
      // conversations of another account are described here.
      onNotice(
        `Exported ${pluralize(exported, "conversation")} to ${filename}.${purpose}${describeLack(answer)}${leftOut}`,
      );
    });

  // Gathers what the question must say, asks it, and only after a yes starts the removal through
  // run. Of the filters only the tool narrows what is removed, so the question has to mention the
  // others.
  const removeAll = async () => {
    const subject = tool ? `${toolLabel(tool)} conversations` : "all conversations";
    const question = `Remove ${subject} from Corvane local history and context? Message content will be wiped locally.`;
    // A status that can't be had is replaced by a fixed one, so the question is still asked.
    const { state } = await accountBridge.getStatus().catch(() => ACCOUNT_UNREACHABLE);
    // Each part adds a sentence with its own leading space, or nothing. Signed in, unpaired, with
    // no filters, no tool and no account copies, two remain: that what only this computer has is
    // gone for good, and the pointer to Settings.
    const kept =
      // Whoever shares the window with somebody, and clears it on leaving, means their own.
      (state === "signed-out" || state === "signing-in"
        ? " Nobody is signed in, so those of everybody else who uses this window go too: sign in first to remove yours alone."
        : "") +
      (isNarrowed ? " That includes those that your search and filters leave out of the list now." : "") +
      (isPaired ? " Your other devices keep theirs. What you say there from now on still comes here." : "") +
      (hasAccountCopies ? " Your account keeps the conversations that it has." : "") +
      (isPaired
        ? (tool ? tool !== RECORDING_TOOL : hasOtherTools)
          ? " What was imported or captured on this computer is on no other one: export it first to keep it."
          : ""
        : " What only this computer has is gone for good: export it first to keep it.") +
      (tool ? "" : " Before you give this computer away, see Settings, Vaults.");
    if (!(await confirmed(question + kept, "Remove"))) return;
    void run("remove-all", async () => {
      // An empty tool means all, and is sent as undefined rather than as a tool with an empty
      // name.
      const remove = () => historyBridge.retractAll(tool || undefined);
      // Removing all, or the tool that the chat records under, can touch what the chat has open,
      // so it goes through removeFromChat. Another tool's conversations are removed directly.
      const isOfChat = !tool || tool === RECORDING_TOOL;
      const { retracted } = await (isOfChat ? removeFromChat(undefined, remove) : remove());
      onRemoved();
      // Asked after the removal, so that it tells what is still here. One row is enough, as only
      // the count is used. If this fails it counts as 0, because the removal itself has succeeded
      // and must not be reported as an error.
      const { others = 0 } = tool
        ? {}
        : await historyBridge.findConversations({ query: "", limit: 1 }).catch(() => ({ others: 0 }));
      const left =
        others > 0
          ? ` Still here: ${pluralize(others, "conversation")} of another account. Sign out to remove them too.`
          : "";
      onNotice(`Removed ${pluralize(retracted, "conversation")} from local history and context.${left}`);
    });
  };

  // Both buttons start importFrom, with the source type choosing the label, the action and which
  // of the two says “Importing…”.
  const importButton = (sourceType: "file" | "folder") => (
    <Button
      variant="quiet"
      small
      disabled={busy}
      busy={running === `import-${sourceType}` && "Importing…"}
      onClick={() => void importFrom(sourceType)}
    >
      Import {sourceType}
    </Button>
  );

  return (
    <section className="memory-portability" aria-label="Import, export, and local data controls">
      <p className="note">Import or export your conversation history.</p>
      <div>
        {importButton("file")}
        {importButton("folder")}
      </div>
      <div>
        <span className="checkbox">
          <span className="note" aria-hidden="true">
            Export as
          </span>
          <Select<ExportFormat>
            quiet
            aria-label="Export as"
            value={format}
            options={FORMATS}
            disabled={busy}
            onPick={setFormat}
          />
        </span>
        <Button
          variant="quiet"
          small
          disabled={busy || total === 0}
          busy={running === "export" && "Exporting…"}
          onClick={() => void exportAll()}
        >
          {/* No search or filter limits what is exported. The file may be meant for somebody else. */}
          {tool || isNarrowed ? "Export all" : "Export"}
        </Button>
        <Button
          variant="quiet"
          small
          disabled={busy || total === 0}
          busy={running === "remove-all" && "Removing…"}
          onClick={removeAll}
        >
          Remove {tool ? toolLabel(tool) : "all local"}
        </Button>
      </div>
    </section>
  );
}

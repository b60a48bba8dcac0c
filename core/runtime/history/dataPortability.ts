/** Moves conversations in and out of the local history: the user picks the file, the bundled tool does the work. */
import { basename } from "node:path";
import { asRecord, cutText, isRecord, parseJson, textList } from "#common/normalise.ts";
import { IMPORT_VENDORS } from "#common/vocabulary.ts";
import { CodedError, isCodedError } from "#node/errors.ts";
import type { Payload } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { runTool } from "../toolRunner.ts";
import { type LocalHistory, RESCAN_TIMEOUT_MS, TOOL_TIMEOUT_MS } from "./localHistory.ts";
import type { SharedHistory } from "./sharedHistory.ts";

/**
 * Also bounds each name in the lists of files that an import left out.
 */
const FILE_NAME_MAX = 180;
/**
 * Checked while running, because the payload's type does not stop a caller from sending another
 * value.
 */
const SOURCES = ["file", "folder"];
const FORMATS = ["json", "csv", "markdown"];

/**
 * The answer when no file was chosen, or when a phrase arrives with no export waiting for it.
 */
const NOTHING_IMPORTED = { canceled: true, imported: 0, messageCount: 0, redactions: 0, indexed: 0 };

type SourceType = Payload<"history.importHistory">["sourceType"];
type Format = Payload<"history.exportHistory">["format"];

/**
 * The tool and the daemon both report counts, and a wrong one must not spoil a sum: -1, 2.5 and
 * "3" all become 0.
 */
const countOf = (value: unknown): number =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : 0;

/** As a text of its own each: all of them together can be longer than a text can be. */
function* writeEach(conversations: readonly unknown[]): Generator<string> {
  // Two conversations give "[{…}", ",{…}" and "]", which together are one JSON array. The opening
  // bracket goes out with the first conversation, so the list must not be empty; the export calls
  // this only when it has some.
  let separator = "[";
  for (const conversation of conversations) {
    yield separator + JSON.stringify(conversation);
    separator = ",";
  }
  yield "]";
}

/** The tool reports a JSON object with a sentence in it, or plain text. */
function failureText(errorText: string): string {
  const report = parseJson(errorText);
  // Output that is not a JSON object is shown as it is, up to 600 characters. If no text results,
  // the general sentence takes its place, so an error always has a message.
  const text = isRecord(report) ? cutText(report.error, 300) : errorText.slice(0, 600);
  return text || "Data operation failed.";
}

/**
 * The default for run. It gives each way of failing a code of its own, so a caller can tell a
 * timeout from too much output or a failed command.
 */
const runDataTool = (cliPath: string, args: readonly string[], timeoutMs: number, input?: Iterable<string>) =>
  runTool(cliPath, args, {
    input,
    timeoutMs,
    timeout: ["PORTABILITY_TIMEOUT", "Data operation timed out."],
    tooLarge: ["PORTABILITY_RESPONSE_TOO_LARGE", "The dw command returned too much output."],
    failedCode: "PORTABILITY_CLI_FAILED",
    failedMessage: failureText,
  });

export function createDataPortabilityProvider({
  cliPath,
  chooseImport,
  chooseExport,
  client = createDriftwellIpcClient(),
  sharedHistory,
  localHistory,
  run = runDataTool,
}: {
  cliPath?: string;
  chooseImport?: (sourceType: SourceType) => Promise<string | null | undefined>;
  chooseExport?: (format: Format) => Promise<string | null | undefined>;
  client?: IpcClient;
  sharedHistory?: Pick<
    SharedHistory,
    "checkRemovable" | "remove" | "privateConversations" | "listShared" | "restoreExport"
  >;
  localHistory?: Pick<LocalHistory, "restore">;
  run?: typeof runDataTool;
}): Provider<"history", "importHistory" | "exportHistory" | "retractAll"> {
  // The type lets these be left out, but the provider is then refused when it is created and not
  // at the first import.
  if (!cliPath) throw new CodedError("PORTABILITY_CLI_MISSING", "The bundled dw command is unavailable.");
  if (!chooseImport || !chooseExport)
    throw new CodedError("PORTABILITY_DIALOG_MISSING", "Desktop file selection is unavailable.");

  /** An export whose phrase the user is asked for. The window never names a path. */
  let sealedExport: string | undefined;

  // Tries the file as an export of the vault. Undefined means that it is none and the tool should
  // have it; otherwise the result is an import, or a request for the phrase. The local history is
  // restored only after the shared one has accepted the file.
  async function importVault(path: string, candidateRecoveryPhrase?: string) {
    try {
      const restored = await sharedHistory?.restoreExport(path, candidateRecoveryPhrase);
      if (!restored) return undefined;
      const local = await localHistory?.restore(path, candidateRecoveryPhrase);
      // Both parts count as one import: 12 shared and 30 local conversations are reported as 42.
      const imported = restored.conversations + (local?.conversations ?? 0);
      return {
        canceled: false,
        fromVault: true,
        imported,
        messageCount: restored.messages + (local?.messages ?? 0),
        keptOut: restored.keptOut + (local?.keptOut ?? 0),
        damaged: (local?.damaged ?? 0) > 0,
        redactions: 0,
        indexed: imported,
        filename: basename(path).slice(0, FILE_NAME_MAX),
      };
    } catch (failure) {
      // Only the lack of a fitting key is handled here; any other failure goes to the caller
      // unchanged.
      if (!isCodedError(failure) || failure.code !== "NOT_A_KEY_HOLDER") throw failure;
      // A phrase was given and does not fit. The remembered path stays, so the user can try
      // another phrase without choosing the file again.
      if (candidateRecoveryPhrase !== undefined)
        throw new CodedError("PHRASE_DOES_NOT_FIT", "This export belongs to another recovery phrase.");
      // Remembered for the next call, which brings the phrase but no path. The answer is not
      // marked as canceled, since the import is waiting and not given up.
      sealedExport = path;
      return { ...NOTHING_IMPORTED, canceled: false, needsPhrase: true };
    }
  }

  return {
    async importHistory({ sourceType, vendor, candidateRecoveryPhrase }) {
      if (!SOURCES.includes(sourceType))
        throw new CodedError("IMPORT_SOURCE_INVALID", "Choose an export file or folder.");
      if (vendor && !IMPORT_VENDORS.includes(vendor))
        throw new CodedError("IMPORT_VENDOR_INVALID", "Unsupported import vendor.");
      // The second step of a sealed import. It opens no dialog and takes the remembered path;
      // without one, nothing is imported.
      if (candidateRecoveryPhrase !== undefined)
        return (
          (sealedExport && (await importVault(sealedExport, candidateRecoveryPhrase))) || NOTHING_IMPORTED
        );
      const path = await chooseImport(sourceType);
      if (!path) return NOTHING_IMPORTED;
      // A folder or a named vendor rules out an export of the vault, so only a plain file is tried
      // as one. If it is none, the same path goes on to the tool.
      const restored = sourceType === "file" && !vendor && (await importVault(path));
      if (restored) return restored;

      const args = ["import", path, "--json", "--stdin", ...(vendor ? ["--vendor", vendor] : [])];
      // The tool cannot open the vault. What that has must not come a second time, and outside of it.
      const present = await sharedHistory?.listShared().catch(() => undefined);
      // The ids travel as one JSON array on standard input. If the vault can't be opened the array
      // is empty, and the import goes on without that knowledge.
      const output = parseJson(
        await run(cliPath, args, TOOL_TIMEOUT_MS, [JSON.stringify([...(present ?? [])])]),
      );
      // Checked before the rescan, so an answer that can't be read ends the import here.
      if (!isRecord(output))
        throw new CodedError("IMPORT_INVALID_RESPONSE", "The dw command returned an invalid import result.");
      // The tool has written by now, and the daemon learns of it only through this request. Its
      // count is added to the one the tool reports itself.
      const { indexed } = await client.request("RESCAN_CONVERSATIONS", {}, RESCAN_TIMEOUT_MS);
      const findings = Array.isArray(output.findings) ? output.findings : [];
      // The order must match the names on the next line, which are assigned by position.
      const leftOut = [output.tooLarge, output.unreadable, output.vaults];
      const [tooLarge, unreadable, vaults] = leftOut.map((names) => textList(names, 20, FILE_NAME_MAX));
      // Fields about files left out, encrypted or kept out are present only when there is
      // something to tell.
      return {
        canceled: false,
        vendor: cutText(output.vendor, 40),
        imported: countOf(output.written),
        messageCount: countOf(asRecord(output.stats).totalMessages),
        redactions: findings.reduce<number>((sum, finding) => sum + countOf(asRecord(finding).count), 0),
        indexed: countOf(output.indexed) + countOf(indexed),
        filename: basename(path).slice(0, FILE_NAME_MAX),
        ...(tooLarge?.length && { tooLarge }),
        ...(unreadable?.length && { unreadable }),
        ...(vaults?.length && { vaults }),
        ...(countOf(output.encrypted) > 0 && { encrypted: countOf(output.encrypted) }),
        ...(countOf(output.keptOut) > 0 && { keptOut: countOf(output.keptOut) }),
        ...(output.fromAccount === true && { fromAccount: true }),
      };
    },

    async exportHistory({ format }) {
      if (!FORMATS.includes(format))
        throw new CodedError("EXPORT_FORMAT_INVALID", "Unsupported export format.");
      const path = await chooseExport(format);
      if (!path) return { canceled: true, exported: 0, format };
      // Only the stats are needed, so a single conversation is asked for.
      const { stats } = await client.request("LIST_CONVERSATIONS", { limit: 1 });
      const args = ["history", "export", "--all", "--format", format, "--output", path, "--json"];
      // The tool cannot open the vault. Private conversations reach it through a pipe, and so touch no other file.
      const stored = (await sharedHistory?.privateConversations()) ?? [];
      const own = stored.filter(({ isOthers }) => !isOthers);
      // What the daemon leaves out and what is left out here: with 1 there, and 5 stored of which
      // 4 are the user's own, the answer is 2.
      const others = countOf(stats?.others) + stored.length - own.length;
      // The tool is told to read standard input only when something will be written to it.
      const output =
        own.length > 0
          ? await run(cliPath, [...args, "--stdin"], TOOL_TIMEOUT_MS, writeEach(own))
          : await run(cliPath, args, TOOL_TIMEOUT_MS);
      const { encrypted, isFetching } = asRecord(parseJson(output));
      // The number exported is reckoned from the daemon's total and the private conversations
      // passed on; the tool's report only adds what the file lacks.
      return {
        canceled: false,
        exported: countOf(stats?.total) + own.length,
        format,
        filename: basename(path).slice(0, FILE_NAME_MAX),
        ...(countOf(encrypted) > 0 && { encrypted: countOf(encrypted) }),
        ...(isFetching === true && { isFetching }),
        ...(others > 0 && { others }),
      };
    },

    async retractAll({ tool }) {
      // An absent or empty tool means no filter, so the conversations of every tool are retracted.
      const only = cutText(tool, 64);
      const which = only ? { tool: only } : {};
      // Must come first: if the shared history refuses, nothing has been retracted in the daemon
      // yet. Its own copies go last, after the daemon has answered.
      await sharedHistory?.checkRemovable(which);
      const { retracted } = await client.request("RETRACT_ALL_CONVERSATIONS", which, RESCAN_TIMEOUT_MS);
      const more = (await sharedHistory?.remove(which)) ?? 0;
      return { retracted: countOf(retracted) + more };
    },
  };
}

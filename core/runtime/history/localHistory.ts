/**
 * What lies in this computer's history and in no vault: imported and captured conversations. An encrypted export takes
 * them along. The bundled tool reads and writes the history, and passes them on through a pipe, so they touch no other file.
 */
import { asRecord, clampNumber, parseJson } from "#common/normalise.ts";
import type { IdentityStore } from "../../identity/types.ts";
import type { VaultStore } from "../../vault/types.ts";
import type { IpcClient } from "../driftwellIpcClient.ts";
import { readTool, runTool } from "../toolRunner.ts";
import type { SharedHistory } from "./sharedHistory.ts";

/** Many years of conversations take a while. */
export const TOOL_TIMEOUT_MS = 3_600_000;
export const RESCAN_TIMEOUT_MS = 300_000;

const FAILED = {
  failedCode: "HISTORY_TOOL_FAILED",
  failedMessage: (errorText: string) => errorText.slice(0, 600) || "The local history could not be read.",
};

export interface RestoredHistory {
  conversations: number;
  messages: number;
  /** Conversations that were removed here since. */
  keptOut: number;
  damaged: number;
}

export interface LocalHistory {
  /** As `restore` takes it, in pieces. */
  read(): AsyncGenerator<Uint8Array, void>;
  /** Takes in what an exported vault has beside it. */
  restore(path: string, candidateRecoveryPhrase?: string): Promise<RestoredHistory>;
}

export function createLocalHistory({
  cliPath,
  vaultStore,
  getRecoveryKeys,
  sharedHistory,
  client,
}: {
  cliPath: string;
  vaultStore: Pick<VaultStore, "readExportedHistory">;
  getRecoveryKeys: IdentityStore["getRecoveryKeys"];
  sharedHistory: Pick<SharedHistory, "listShared">;
  client: IpcClient;
}): LocalHistory {
  return {
    async *read() {
      const shared = JSON.stringify([...(await sharedHistory.listShared())]);
      yield* readTool(cliPath, ["history", "dump", "--stdin"], {
        ...FAILED,
        timeoutMs: TOOL_TIMEOUT_MS,
        input: [shared],
      });
    },

    async restore(path, candidateRecoveryPhrase) {
      const pieces = vaultStore.readExportedHistory(path, () => getRecoveryKeys(candidateRecoveryPhrase));
      const first = await pieces.next();
      if (first.done) return { conversations: 0, messages: 0, keptOut: 0, damaged: 0 };
      async function* all() {
        yield first.value as Uint8Array;
        yield* pieces;
      }
      const output = await runTool(cliPath, ["history", "restore"], {
        ...FAILED,
        input: all(),
        timeoutMs: TOOL_TIMEOUT_MS,
        timeout: ["HISTORY_TOOL_TIMEOUT", "Restoring the conversations timed out."],
        tooLarge: ["HISTORY_TOOL_FAILED", "The dw command returned too much output."],
      });
      await client.request("RESCAN_CONVERSATIONS", {}, RESCAN_TIMEOUT_MS);
      const { written, messages, keptOut, damaged } = asRecord(parseJson(output));
      return {
        conversations: clampNumber(written),
        messages: clampNumber(messages),
        keptOut: clampNumber(keptOut),
        damaged: clampNumber(damaged),
      };
    },
  };
}

/** What the runtime daemon answers for the window: account, chat commands, projects, history and privacy. */
import { dataPath } from "../paths.ts";
import { followingCommands } from "../privatemode/choices.ts";
import { createAccountSessionProvider, readAccountAccess } from "../runtime/account/accountSession.ts";
import { createPrivacyDataControlsProvider } from "../runtime/account/privacyDataControls.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { createConversationHistoryProvider } from "../runtime/history/conversationHistory.ts";
import { createDataPortabilityProvider } from "../runtime/history/dataPortability.ts";
import { createChatRuntimeProvider } from "../runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "../runtime/models/modelCatalog.ts";
import { createNaturalCommandProvider } from "../runtime/models/naturalCommand.ts";
import { createSharedCommandsProvider } from "../runtime/models/sharedCommands.ts";
import { createProjectWorkspaceProvider } from "../runtime/projectWorkspace.ts";
import { createUsageDashboardProvider } from "../runtime/usage/usageDashboard.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";
import type { PrivacyGroup } from "./privacy.ts";
import { runtimeFile } from "./runtimeFile.ts";

/**
 * The other groups hand over functions instead of finished parts, and these are first called in
 * `providers()` or in a callback. Making this group therefore builds none of them.
 */
export function createDaemonGroup(
  { shell, appUrl, dialogs }: Core,
  { getFiles, getSharedHistory, getLocalHistory, followAccount }: MemoryGroup,
  { getLedger, getChoices, getUsageBook, privacy, liveAnswers }: PrivacyGroup,
): ProviderGroup {
  /** Of an incognito chat not even a count is written down, so this begins anew with every start. */
  const unsavedChats = new Set<string>();
  return {
    // Comes before the first window, so the session can already ask for the account's access when
    // a page loads. It gets a function, not a value, and so each call reads what the daemon says
    // at that time.
    beforeWindow() {
      const client = createDriftwellIpcClient();
      shell.session().setServiceAccess(() => readAccountAccess(client));
    },
    providers: () => ({
      chatRuntimeProvider: createChatRuntimeProvider(
        undefined,
        getFiles(),
        getSharedHistory(),
        (sessionId) => unsavedChats.add(sessionId),
        liveAnswers,
      ),
      accountSessionProvider: createAccountSessionProvider({
        openExternal: shell.openExternal,
        appUrl,
        // `followAccount` goes first: when it returns, the new owner is set and its followers have
        // run, the agent browser's move among them. Then the ledger drops its previews, so that
        // none are left over from the account before.
        onChanged(accountId, email) {
          followAccount(accountId, email);
          getLedger().forgetPreviews();
        },
      }),
      // A change waits for the account.
      modelCatalogProvider: createModelCatalogProvider(createDriftwellIpcClient({ timeoutMs: 15_000 })),
      naturalCommandProvider: createNaturalCommandProvider(),
      sharedCommandsProvider: createSharedCommandsProvider(undefined, followingCommands(getChoices())),
      usageDashboardProvider: createUsageDashboardProvider(undefined, () => getUsageBook().flush()),
      projectWorkspaceProvider: createProjectWorkspaceProvider(),
      conversationHistoryProvider: createConversationHistoryProvider(undefined, getSharedHistory()),
      dataPortabilityProvider: createDataPortabilityProvider({
        cliPath: runtimeFile(shell, "dw"),
        chooseImport: dialogs.chooseHistoryImport,
        chooseExport: dialogs.chooseHistoryExport,
        sharedHistory: getSharedHistory(),
        localHistory: getLocalHistory(),
      }),
      privacyDataControlsProvider: createPrivacyDataControlsProvider({
        chooseExport: dialogs.chooseAccountExport,
        confirmDanger: dialogs.confirmDanger,
        telemetryLedgerPath: dataPath(shell, "usageLedger"),
        onSettings: privacy.take,
        earlierSettings: privacy.earlier,
        // Two counts from two places. Private conversations come from the shared history, without
        // those marked `isOthers`: of three with one so marked, 2 are counted. If they cannot be
        // read, the count is 0 and the rest of the answer still comes. Incognito chats are counted
        // from the set that the chat provider's callback fills; as it is a set, a session reported
        // twice counts once, and after a restart the number is 0 again.
        countUnknownToDaemon: async () => ({
          private: (
            await getSharedHistory()
              .privateConversations()
              .catch(() => [])
          ).filter(({ isOthers }) => !isOthers).length,
          incognito: unsavedChats.size,
        }),
      }),
    }),
  };
}

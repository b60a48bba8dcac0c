/**
 * What the user's own files and conversations answer, private mode, which asks a vendor with them, and the list
 * of all that left this computer.
 */

import { basename } from "node:path";
import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { settings } from "#node/settings.ts";
import { createFilesProvider } from "../files/filesProvider.ts";
import { createIndexedPaths } from "../files/indexedPaths.ts";
import { dataPath } from "../paths.ts";
import { choosingFirstConnected, createChoiceStore } from "../privatemode/choices.ts";
import { followDaemonRequests } from "../privatemode/daemonRequests.ts";
import { createProviderKeyring, withKeyringSync } from "../privatemode/keyring.ts";
import { createOutgoing } from "../privatemode/outgoing.ts";
import { createPrivacySettingsStore } from "../privatemode/privacySettings.ts";
import { readProjectContext, recallAccountChats } from "../privatemode/projectContext.ts";
import { createPrivateModeProvider } from "../privatemode/provider.ts";
import { createTraceLedger } from "../privatemode/traceLedger.ts";
import { createUsageBook } from "../privatemode/usageBook.ts";
import { createIndexer } from "../retrieval/indexer.ts";
import { readLegacyIndexKey, retireLegacyIndexKey } from "../retrieval/legacyKey.ts";
import { createRetrievalProvider } from "../retrieval/provider.ts";
import { createVaultBackedVectorStore } from "../retrieval/vaultBackedStore.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { createSharedHistory } from "../runtime/history/sharedHistory.ts";
import { followDaemon } from "../runtime/liveSubscriptions.ts";
import { createLiveAnswers } from "../runtime/models/liveAnswers.ts";
import { createVendorConnectionsProvider } from "../runtime/models/vendorConnections.ts";
import { once } from "../shared/once.ts";
import type { VaultChangeEvent } from "../vault/types.ts";
import type { Core, ProviderGroup } from "./core.ts";

/** With a vault gone, another one may be the personal vault. */
const NEW_VAULT: VaultChangeEvent["type"][] = ["vault-imported", "vault-synced", "vault-removed"];
const NEW_CONVERSATIONS = [...NEW_VAULT, "bundle-added", "bundle-removed"];
const NEW_KEY = [...NEW_VAULT, "holder-removed", "members-revoked"];

export function createMemoryGroup({ shell, events, stores, dialogs }: Core) {
  const report = (what: string) => (failure: unknown) => log.error(`${what} failed: ${messageOf(failure)}`);
  const { emit } = events;

  const getRetrievalStore = once(() =>
    createVaultBackedVectorStore({
      vaultStore: stores.getProductionVaultStore(),
      storePath: dataPath(shell, "retrievalIndex"),
      listAddedPaths: async () =>
        (await createIndexedPaths(shell.paths.userData).load()).map(({ path }) => path),
      legacyKey: () => readLegacyIndexKey(shell.paths.userData),
      retireLegacyKey: () => retireLegacyIndexKey(shell.paths.userData),
      onLost: () => fillIndex(),
    }),
  );
  const getFiles = once(() =>
    createFilesProvider({
      choosePath: dialogs.chooseLocalContext,
      userDataPath: shell.paths.userData,
      store: getRetrievalStore(),
    }),
  );
  const getIndexer = once(() =>
    createIndexer({ vaultStore: stores.getProductionVaultStore(), vectorStore: getRetrievalStore(), emit }),
  );
  const getSharedHistory = once(() =>
    createSharedHistory({
      vaultStore: stores.getProductionVaultStore(),
      client: createDriftwellIpcClient(),
      knownFile: dataPath(shell, "sharedTurns"),
      onFailure: report("keeping a conversation for the other devices"),
    }),
  );
  const getLedger = once(() => createTraceLedger({ filePath: dataPath(shell, "traceLedger"), emit }));
  const getChoices = once(() => createChoiceStore({ filePath: dataPath(shell, "privateModeChoices") }));
  const getUsageBook = once(() =>
    createUsageBook({ client: createDriftwellIpcClient(), filePath: dataPath(shell, "unbookedCalls") }),
  );
  const privacy = createPrivacySettingsStore({
    client: createDriftwellIpcClient(),
    getFilePath: () => dataPath(shell, "privacySettings"),
  });
  privacy.onChange(() => emit("privacy.changed", {}));
  const liveAnswers = createLiveAnswers(emit);
  const getOutgoing = once(() =>
    createOutgoing({ privacy, ledger: getLedger(), serviceOrigin: settings.apiOrigin }),
  );

  /** Who hears that the index is ready finds the conversations in the history too. */
  const indexConversations = async () => {
    await getSharedHistory().catchUp().catch(report("taking over conversations"));
    await getIndexer().reindex().catch(report("conversation indexing"));
    // An empty question finds nothing, and leaves all words ready for the first real one.
    await getRetrievalStore().choose("").catch(report("preparing the recall"));
  };
  function fillIndex(): void {
    void indexConversations();
    getFiles().restoreDocuments().catch(report("file indexing"));
  }
  /** The index may be large, and the window is not to wait for it. */
  const startIndexing = once(() => {
    fillIndex();
    stores.onVaultChange(({ type }) => {
      if (NEW_KEY.includes(type)) getRetrievalStore().followKey().catch(report("index encryption"));
      if (NEW_CONVERSATIONS.includes(type)) void indexConversations();
    });
  });

  const ends: (() => void)[] = [];

  const group: ProviderGroup = {
    stop() {
      for (const end of ends) end();
    },
    beforeWindow() {
      ends.push(
        getOutgoing().guardGlobalFetch(),
        followDaemonRequests(createDriftwellIpcClient(), getLedger()),
        followDaemon(createDriftwellIpcClient(), "HISTORY_CHANGES", () => emit("history.changed", {})),
        followDaemon(createDriftwellIpcClient(), "FOLLOW_PRIVACY_SETTINGS", privacy.take),
      );
      getOutgoing().guardWindow(shell.session());
    },
    attachWindow: (window) => void window.onWindow("first-frame", startIndexing),
    providers() {
      const keyring = createProviderKeyring({ keystore: stores.getProductionKeystore() });
      const choices = getChoices();
      return {
        filesProvider: getFiles(),
        retrievalProvider: createRetrievalProvider({ store: getRetrievalStore() }),
        primaryStageProvider: createPrivateModeProvider({
          store: getRetrievalStore(),
          keyring,
          choices,
          readProject: (id) => readProjectContext(createDriftwellIpcClient(), id),
          recallFiles: async (question) =>
            (await getFiles().recall(question)).map(({ path, text }) => ({
              id: path,
              title: basename(path),
              text,
            })),
          recallChats: (question) => recallAccountChats(createDriftwellIpcClient(), question),
          bookCall: (call) => getUsageBook().book(call),
          readRedactionMode: async () => (await privacy.read()).redactionMode,
          isOnline: shell.online,
          liveAnswers,
          record: (turn) => getSharedHistory().keep(turn, "private"),
        }),
        vendorConnectionsProvider: choosingFirstConnected(
          withKeyringSync(createVendorConnectionsProvider(), keyring),
          { choices, keyring },
        ),
        traceLedger: getLedger(),
      };
    },
  };
  return {
    ...group,
    getFiles,
    getSharedHistory,
    getChoices,
    getOutgoing,
    getUsageBook,
    privacy,
    liveAnswers,
  };
}

export type MemoryGroup = ReturnType<typeof createMemoryGroup>;
